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

Mutex exchangeMtx;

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

int ReplaceFile(const char* path, const std::string& content) {
  NewFile file(path);
  const int err = file.Write(content);
  return err ? err : file.Replace();
}

// When the file was last changed; false after a message. For a missing file, the time is 0.
bool GetChangeTime(const char* path, int64_t* ns) {
  struct stat status;
  *ns = 0;
  if (stat(path, &status) == 0) {
    *ns = status.st_mtim.tv_sec * 1000000000 + status.st_mtim.tv_nsec;
  } else if (errno != ENOENT) {
    fprintf(stderr, "unable to stat %s errno %d\n", path, errno);
    return false;
  }
  return true;
}

// Whether a line of a ticket file ends in a ticket.
bool HoldsTicket(std::string_view line) {
  NextWord(&line);
  ServerKeyType type;
  TicketAndKey ticket;
  return ParseTicketEntry(NextWord(&line), &type, &ticket) == 0;
}

// ---- The exchange ------------------------------------------------------------------------------

struct SignOn {
  const char* userName;
  const char* accessTokenPath;
  const char* refreshTokenPath;
  const char* trustStorePath;
  bool verbose;
  bool isDefaultToken;
  // The tickets so far: the clusters' names, and the lines for the ticket file. Those that don't
  // open are apart: they come last, because programs that read the file stop there.
  std::set<std::string> clusters = {};
  std::string tickets = {}, closedTickets = {};
  bool wasRefused = false;

  bool SendRequestInternal(const std::string& cluster, const ZUVEHost& host, const IpAddr& address);
  void AskCluster(const ClusterConfEntry& cluster);
  int WriteTickets(const char* path) const;
};

// Replaces the old token by the new one.
int UpdateTokens(const char* path, const GetJwtTicketResponse& response) {
  if (response.accesstoken().empty()) return -1;
  const FileLock lock(path);
  return ReplaceFile(path, response.accesstoken() + "\n") ? -1 : 0;
}

// Returns whether the server sent a ticket.
bool SignOn::SendRequestInternal(const std::string& cluster, const ZUVEHost& host,
                                 const IpAddr& address) {
  GetJwtTicketRequest request;
  request.set_authtoken(isDefaultToken ? ReadDefaultToken() : ReadToken(accessTokenPath));
  if (refreshTokenPath) request.set_refreshtoken(ReadToken(refreshTokenPath));
  if (userName) request.set_username(userName);

  std::string reply, bytes, error;
  if (const int err = HttpsPost({address, kLoginPort, host.host, trustStorePath}, "/login/token",
                                hsm::base64_encode(request.SerializeAsString()), kTimeoutMs,
                                verbose, &reply, &error)) {
    if (err == CURLE_HTTP_RETURNED_ERROR) wasRefused = true;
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
    wasRefused = true;
    fprintf(stderr, "Error : %s code : %d\n", response.error().c_str(), response.status());
    return false;
  }
  // It becomes part of a line: no server may write the ticket of another cluster.
  const std::string& ticket = response.vexaticket();
  const bool good = !ticket.empty() && ticket.find_first_of(" \t\r\n") == std::string::npos;
  if (good) {
    const std::string line = cluster + " " + ticket;
    clusters.insert(cluster);
    (HoldsTicket(line) ? tickets : closedTickets) += line + "\n";
  }
  const int tokenStatus = good ? UpdateTokens(accessTokenPath, response) : -1;
  fprintf(stderr, "%s updateticket status %d updateToken status %d from %s %s tid %lu\n",
          GetLogTime().c_str(), good ? 0 : -1, tokenStatus, cluster.c_str(),
          address.toString().c_str(), GetMyThreadId());
  return good;
}

void SignOn::AskCluster(const ClusterConfEntry& cluster) {
  for (const ZUVEHost& host : cluster.hosts) {
    for (const IpAddr& address : host.ips) {
      if (SendRequestInternal(cluster.name, host, address)) return;
    }
  }
}

// The old tickets of all other clusters, and the new ones.
int SignOn::WriteTickets(const char* path) const {
  // Others may be renewing tickets, too. The ticket file may not be there yet; the token is.
  const FileLock lock(accessTokenPath);
  std::string content, closed, old;
  const int err = ReadTicketFile(path, &old);
  if (err && err != ENOENT) return err;
  // Programs that read the file stop at a damaged line. If this process lacks the key to open
  // tickets, it can't tell which lines are damaged.
  const bool canOpen = !tickets.empty();
  for (std::string_view text = old; !text.empty();) {
    const std::string_view line = NextLine(&text);
    std::string_view rest = line;
    const std::string_view name = NextWord(&rest);
    if (name.empty() || clusters.contains(std::string(name))) continue;
    const bool opens = name[0] == '#' || HoldsTicket(line);
    if (canOpen && !opens) continue;
    std::string& lines = opens ? content : closed;
    lines += line;
    lines += '\n';
  }
  return ReplaceFile(path, content + tickets + closed + closedTickets);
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

  int64_t before, now;
  if (!GetChangeTime(ticketPath, &before)) return -1;
  MutexLock l(exchangeMtx);
  if (!GetChangeTime(ticketPath, &now)) return -1;
  if (now != 0 && now != before) {  // another thread has just written it
    *wasRefused = true;             // maybe not by all clusters
    return 0;
  }

  verbose = verbose || getenv("VEXA_SSO_LIB_DEBUG");
  SignOn signOn = {userName,           accessTokenPath, refreshTokenPath,
                   trustStore.c_str(), verbose,         isDefaultToken};
  // Its options are ignored, because this process may use another list.
  ClusterConfParser list(clusterConfPath, false);
  while (const ClusterConfEntry* entry = list.GetNextEntry()) signOn.AskCluster(*entry);
  *wasRefused = signOn.wasRefused;
  if (signOn.clusters.empty()) return -1;
  const int err = signOn.WriteTickets(ticketPath);
  if (err == 0) return 0;
  fprintf(stderr, "%s unable to write to %s errno %d numTickets %zu tid %lu\n",
          GetLogTime().c_str(), ticketPath, err, signOn.clusters.size(), GetMyThreadId());
  return -1;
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
