#include "fs/client/fileclient/cc/users/vexasso.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/users/https_post.h"
#include "fs/common/clock.h"
#include "fs/common/clusterconf.h"
#include "fs/common/mutex.h"
#include "fs/common/newfile.h"
#include "fs/common/ticket_store.h"
#include "fs/common/trace.h"
#include "fs/common/util.h"
#include "fs/hsm/src/common/text.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

namespace {

constexpr size_t kMaxFile = 16 << 20;
constexpr char kDefaultToken[] = "/tmp/vexaToken";
constexpr uint16_t kLoginPort = 7443;
constexpr int64_t kTimeoutMs = 30000;  // for each address
constexpr int64_t kTurnMs = 1500;      // FileLock waits long enough for a few

std::string GetLogTime() {
  const int64_t now = clk::WallMs();
  const time_t seconds = now / 1000;
  tm local;
  localtime_r(&seconds, &local);
  char text[40];
  const size_t length = strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local);
  snprintf(text + length, sizeof text - length, ",%03d", static_cast<int>(now % 1000));
  return text;
}

// ---- Files -------------------------------------------------------------------------------------

// Takes the next line from the text, without its end.
std::string_view NextLine(std::string_view* text) {
  const std::string_view line = text->substr(0, text->find('\n'));
  text->remove_prefix(std::min(line.size() + 1, text->size()));
  return line;
}

// Takes the next word from the line, with the separators of ticket files.
std::string_view NextWord(std::string_view* line) {
  line->remove_prefix(std::min(line->find_first_not_of(" \t"), line->size()));
  const std::string_view word = line->substr(0, line->find_first_of(" \t"));
  line->remove_prefix(word.size());
  return word;
}

// All lines of the file as one.
std::string ReadToken(const std::string& path) {
  std::string content, token;
  ReadFileHead(path, kMaxFile, &content);
  for (std::string_view text = content; !text.empty();) {
    const std::string_view line = NextLine(&text);
    token += line.substr(0, line.find('\r'));
  }
  return token;
}

// The same for the default file. Anybody can put one there, or a link, and this process would then
// work for him. So the result is empty unless the file is root's or the process's user's.
std::string ReadDefaultToken() {
  // O_NONBLOCK: it may be a pipe.
  const int fd = open(kDefaultToken, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (fd < 0) return "";
  struct stat st;
  const bool isTrusted = fstat(fd, &st) == 0 && IsTrustedOwner(st.st_uid) && st.st_nlink <= 1 &&
                         (st.st_mode & S_IWOTH) == 0;
  const std::string token = isTrusted ? ReadToken("/proc/self/fd/" + std::to_string(fd)) : "";
  close(fd);
  return token;
}

int ReplaceFile(const char* path, const std::string& content,
                int (*rename)(const char*, const char*) = &::rename) {
  NewFile file(path);
  const int err = file.Write(content);
  return err ? err : file.Replace(rename);
}

// Fails with EEXIST if another process has made the file meanwhile.
int RenameToNew(const char* from, const char* to) {
  if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
  return errno == EEXIST ? -1 : rename(from, to);  // some file systems can't tell
}

// Whether a line of a ticket file ends in a ticket.
bool HoldsTicket(std::string_view line) {
  NextWord(&line);
  ServerKeyType type;
  TicketAndKey ticket;
  return ParseTicketEntry(NextWord(&line), &type, &ticket) == 0;
}

// The cluster's line in a ticket file; empty without one.
std::string_view FindLine(std::string_view tickets, std::string_view cluster) {
  while (!tickets.empty()) {
    const std::string_view line = NextLine(&tickets);
    std::string_view rest = line;
    if (NextWord(&rest) == cluster) return line;
  }
  return {};
}

// ---- Threads that need tickets at the same time ------------------------------------------------

struct Answer {
  bool hasTicket = false, wasRefused = false;
  void Add(const Answer& other) {
    hasTicket |= other.hasTicket;
    wasRefused |= other.wasRefused;
  }
};

struct Question {
  Mutex mtx;
  int64_t endNs VEXA_GUARDED_BY(mtx) = 0;
  Answer answer VEXA_GUARDED_BY(mtx);
};

// Returns what `ask` returns. If another thread has asked the same since `sinceNs`, or is just
// doing so, this is its answer.
template <typename Ask>
Answer AskOnce(const std::string& what, int64_t sinceNs, Ask ask) {
  static Mutex mtx;
  static auto* const questions = new std::map<std::string, Question>;
  mtx.Lock();
  Question& question = (*questions)[what];
  mtx.Unlock();
  MutexLock l(question.mtx);
  if (question.endNs <= sinceNs) {
    question.answer = ask();
    question.endNs = clk::MonoNs();
  }
  return question.answer;
}

// ---- The exchange ------------------------------------------------------------------------------

struct SignOn {
  const char* userName;
  const char* accessTokenPath;
  const char* refreshTokenPath;
  const char* ticketPath;
  const char* trustStorePath;
  bool verbose;
  bool isDefaultToken;
  std::string formerTickets = {};             // the file when the exchange began
  std::optional<bool> isFirst = {};           // no other process had written tickets since then
  std::set<std::string> closedClusters = {};  // whose new tickets don't open

  bool SendRequestInternal(const std::string& cluster, const ZUVEHost& host, const IpAddr& address,
                           std::optional<FileLock>* turn, Answer* answer);
  Answer AskCluster(const ClusterConfEntry& cluster);
  int WriteTicket(const std::string& cluster, const std::string& ticket);
};

// Replaces the old token by the new one.
int UpdateTokens(const char* path, const GetJwtTicketResponse& response) {
  if (response.accesstoken().empty()) return -1;
  return ReplaceFile(path, response.accesstoken() + "\n") ? -1 : 0;
}

// Returns whether the server sent a ticket.
bool SignOn::SendRequestInternal(const std::string& cluster, const ZUVEHost& host,
                                 const IpAddr& address, std::optional<FileLock>* turn,
                                 Answer* answer) {
  GetJwtTicketRequest request;
  request.set_authtoken(isDefaultToken ? ReadDefaultToken() : ReadToken(accessTokenPath));
  if (refreshTokenPath) request.set_refreshtoken(ReadToken(refreshTokenPath));
  if (userName) request.set_username(userName);

  const auto endTurn = [turn](int64_t ms) {
    if (ms >= kTurnMs) turn->reset();
  };
  std::string reply, bytes, error;
  if (const int err = HttpsPost({address, kLoginPort, host.host, trustStorePath}, "/login/token",
                                hsm::base64_encode(request.SerializeAsString()), kTimeoutMs,
                                verbose, endTurn, &reply, &error)) {
    if (err == CURLE_HTTP_RETURNED_ERROR) answer->wasRefused = true;
    fprintf(stderr, "HTTP(s) Request failed with ZUVE %s: %s\n", address.toString().c_str(),
            error.c_str());
    return false;
  }
  GetJwtTicketResponse response;
  if (reply.empty() || !hsm::base64_decode(reply, &bytes) || !response.ParseFromString(bytes)) {
    fprintf(stderr, "Failed to parse response size recived %zu\n", reply.size());
    return false;
  }
  if (response.status() != 0) {
    answer->wasRefused = true;
    fprintf(stderr, "Error : %s code : %d\n", response.error().c_str(), response.status());
    return false;
  }
  // It becomes part of a line: no server may write the ticket of another cluster.
  const std::string& ticket = response.vexaticket();
  const bool good = !ticket.empty() && ticket.find_first_of(" \t\r\n") == std::string::npos;
  // First the token, which nobody would give again.
  const int tokenStatus = UpdateTokens(accessTokenPath, response);
  const int err = good ? WriteTicket(cluster, ticket) : 0;
  answer->hasTicket = good && err == 0;
  if (err) {
    fprintf(stderr, "%s unable to write to %s errno %d tid %lu\n", GetLogTime().c_str(), ticketPath,
            err, GetMyThreadId());
  }
  fprintf(stderr, "%s updateticket status %d updateToken status %d from %s %s tid %lu\n",
          GetLogTime().c_str(), answer->hasTicket ? 0 : -1, tokenStatus, cluster.c_str(),
          address.toString().c_str(), GetMyThreadId());
  return good;
}

Answer SignOn::AskCluster(const ClusterConfEntry& cluster) {
  Answer answer;
  for (const ZUVEHost& host : cluster.hosts) {
    for (const IpAddr& address : host.ips) {
      // A token may be good for one request only, so processes and threads take turns. A silent
      // cluster holds up the others only for a moment.
      std::optional<FileLock> turn(accessTokenPath);
      std::string tickets;
      ReadTicketFile(ticketPath, &tickets);
      if (!isFirst) isFirst = tickets == formerTickets;
      const std::string_view line = FindLine(tickets, cluster.name);
      answer.hasTicket = !line.empty() && line != FindLine(formerTickets, cluster.name);
      if (answer.hasTicket) return answer;  // another process has got it meanwhile
      if (SendRequestInternal(cluster.name, host, address, &turn, &answer)) return answer;
    }
  }
  return answer;
}

// Keeps the tickets of all other clusters. Those that don't open come last, because programs that
// read the file stop there.
int SignOn::WriteTicket(const std::string& cluster, const std::string& ticket) {
  const std::string added = cluster + " " + ticket;
  const bool canOpen = HoldsTicket(added);
  if (!canOpen) closedClusters.insert(cluster);
  for (bool again = false;; again = true) {
    const FileLock lock(ticketPath);  // others may be renewing tickets, too
    std::string old, open, closed;
    const int err = ReadTicketFile(ticketPath, &old);
    if (err && err != ENOENT) return err;
    for (std::string_view text = old; !text.empty();) {
      const std::string_view line = NextLine(&text);
      std::string_view rest = line;
      const std::string name(NextWord(&rest));
      if (name.empty() || name == cluster) continue;
      const bool opens = name[0] == '#' || HoldsTicket(line);
      // Damaged lines are left out. If this process lacks the key to open tickets, it can't tell
      // which ones are damaged.
      if (canOpen && !opens && !closedClusters.contains(name)) continue;
      ((opens ? open : closed) += line) += '\n';
    }
    ((canOpen ? open : closed) += added) += '\n';
    // Without a file there was no lock. The second time, the file is there, or a stranger's.
    const bool mustBeNew = err == ENOENT && !again;
    const int result = ReplaceFile(ticketPath, open + closed, mustBeNew ? &RenameToNew : &rename);
    if (!mustBeNew || result != EEXIST) return result;
  }
}

}  // namespace

int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose, const char* clusterConfPath, const char* trustStorePath,
                       const char* refreshTokenPath, const char* cluster, bool* wasRefused) {
  *wasRefused = false;
  const std::string trustStore =
      trustStorePath ? trustStorePath : VexaHome() + "/conf/ssl_truststore.pem";
  const bool isDefaultToken = !accessTokenPath;
  if (isDefaultToken) accessTokenPath = kDefaultToken;
  if (!ticketPath) ticketPath = "/tmp/vexaticket_0";
  if (access(ticketPath, R_OK | W_OK) != 0 && errno != ENOENT) {
    fprintf(stderr, "%s invalid permissions errno %d\n", ticketPath, errno);
    return -1;
  }
  if (access(accessTokenPath, R_OK | W_OK) != 0) {
    const int err = errno;
    fprintf(stderr, "%s unable to write to %s errno %d\n", GetLogTime().c_str(), accessTokenPath,
            err);
    return -1;
  }
  if (isDefaultToken && ReadDefaultToken().empty()) {
    fprintf(stderr, "%s %s is empty or may be another user's\n", GetLogTime().c_str(),
            accessTokenPath);
    return -1;
  }
  if (refreshTokenPath && access(refreshTokenPath, R_OK) != 0) {
    fprintf(stderr, "%s unable to read refreshToken %s \n", GetLogTime().c_str(), refreshTokenPath);
    refreshTokenPath = nullptr;
  }

  verbose = verbose || getenv("VEXA_SSO_LIB_DEBUG");
  SignOn signOn = {userName,           accessTokenPath, refreshTokenPath, ticketPath,
                   trustStore.c_str(), verbose,         isDefaultToken};
  ReadTicketFile(ticketPath, &signOn.formerTickets);
  const int64_t beginNs = clk::MonoNs();
  const std::string file = ticketPath;
  const auto ask = [&](const ClusterConfEntry& entry) {
    return AskOnce(file + "\n" + entry.name, beginNs, [&] { return signOn.AskCluster(entry); });
  };
  // Its options are ignored, because this process may use another list.
  ClusterConfParser list(clusterConfPath, false);
  Answer answer;
  if (const ClusterConfEntry* const own = cluster ? list.FindEntry(cluster) : nullptr) {
    answer = ask(*own);
  }
  // Without that ticket, the others are of no use to this program. If another thread or process has
  // got it, that one asks the rest.
  const bool isRefused = answer.wasRefused && !answer.hasTicket;
  if (!isRefused && signOn.isFirst.value_or(!answer.hasTicket)) {
    answer.Add(AskOnce(file, beginNs, [&] {
      Answer all;
      ClusterConfParser rest(clusterConfPath, false);
      while (const ClusterConfEntry* entry = rest.GetNextEntry()) all.Add(ask(*entry));
      return all;
    }));
  }
  *wasRefused = answer.wasRefused;
  return answer.hasTicket ? 0 : -1;
}

int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose, const char* clusterConfPath, const char* trustStorePath,
                       const char* refreshTokenPath, const char* cluster) {
  bool ignored;
  return getTicketFromToken(userName, accessTokenPath, ticketPath, verbose, clusterConfPath,
                            trustStorePath, refreshTokenPath, cluster, &ignored);
}

int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath,
                       bool verbose) {
  return getTicketFromToken(userName, accessTokenPath, ticketPath, verbose, nullptr, nullptr,
                            nullptr, nullptr);
}

int getTicketFromToken(const char* userName, const char* accessTokenPath, const char* ticketPath) {
  return getTicketFromToken(userName, accessTokenPath, ticketPath, false);
}

}  // namespace vexa::fs
