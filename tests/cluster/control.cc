/*
 * Turns lines of text from tests into calls on a cluster. Listen() accepts connections on a Unix
 * socket and gives each a thread that runs Serve(), which cuts the input into lines and passes
 * each to Obey(). The one-argument Obey() splits off the verb and frames the answer; the other
 * does the work under a mutex, so orders from several connections run one after another.
 */
#include "tests/cluster/control.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <sstream>
#include <thread>

#include "tests/cluster/cluster.h"
#include "tests/cluster/seal.h"

namespace vexa::cluster {
namespace {

// write() may take only part of the text, so the rest is tried again: if 3 of 10 bytes go out, the
// next round offers the other 7. A signal isn't a failure; any other error, or a count of 0, is.
bool WriteAll(int fd, std::string_view text) {
  while (!text.empty()) {
    const ssize_t count = write(fd, text.data(), text.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    text.remove_prefix(count);
  }
  return true;
}

}  // namespace

// False, with the reason on standard error, when the socket can't be set up. The threads use
// `this`, so after a success the object has to live as long as the process.
bool Control::Listen() {
  const std::string path = cluster_->home() + "/control";
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // With a path that is too long the condition below ends before bind() and sets no errno, so
  // perror() gets its reason from here.
  if (path.size() >= sizeof address.sun_path) errno = ENAMETOOLONG;
  // One byte less than the array is copied into a zeroed address, so the path always ends with a
  // null byte.
  strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
  if (path.size() >= sizeof address.sun_path ||
      bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener, 16) != 0) {
    perror(path.c_str());
    close(listener);
    return false;
  }
  // These threads end with the process.
  std::thread([this, listener] {
    while (true) {
      const int fd = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
      if (fd < 0) continue;
      // A thread for each connection lets one client stay idle without holding up the others. The
      // thread owns fd and closes it when Serve() returns.
      std::thread([this, fd] {
        Serve(fd, fd);
        close(fd);
      }).detach();
    }
  }).detach();
  return true;
}

// A read may end anywhere in a line. After "log on\nlog o" the first order is answered and "log o"
// waits for more. Text without a newline at the end of input is never obeyed.
void Control::Serve(int in, int out) {
  std::string waiting;
  char buffer[4096];
  while (true) {
    const ssize_t count = read(in, buffer, sizeof buffer);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return;
    waiting.append(buffer, count);
    // The finished line is erased with its newline only after the body has run, so each search
    // starts at the next order.
    for (size_t end; (end = waiting.find('\n')) != std::string::npos; waiting.erase(0, end + 1)) {
      if (!WriteAll(out, Obey(waiting.substr(0, end)))) return;
    }
  }
}

// "stop fs0" becomes the verb "stop" and the rest "fs0"; a line without a space is all verb. Lines
// told before an error are still sent, ahead of the error line.
std::string Control::Obey(const std::string& line) {
  const size_t space = line.find(' ');
  std::string answer;
  const std::string error = Obey(line.substr(0, space),
                                 space == std::string::npos ? "" : line.substr(space + 1), &answer);
  return answer + (error.empty() ? "ok\n" : "error " + error + "\n");
}

// The lock covers the whole order, because the cluster wants its servers started and stopped from
// one thread at a time.
std::string Control::Obey(const std::string& verb, const std::string& rest, std::string* answer) {
  fs::MutexLock lock(mutex_);
  Backstage& backstage = cluster_->backstage();
  const auto tell = [answer](const std::string& text) { *answer += "- " + text + "\n"; };
  std::istringstream words(rest);
  if (verb == "servers") {
    for (const auto& server : cluster_->servers()) {
      tell(server->name() + " " + std::to_string(server->port()) +
           (server->running() ? " 1" : " 0"));
    }
  } else if (verb == "start" || verb == "stop") {
    // The whole rest is the name, so a trailing space makes it unknown.
    Server* const server = cluster_->Find(rest);
    if (!server) return "no server " + rest;
    if (verb == "stop") {
      cluster_->Stop(server);
    } else if (!cluster_->Start(server)) {
      return strerror(errno);
    }
  } else if (verb == "fault") {
    Fault fault;
    std::string error = fault.Parse(rest);
    if (!error.empty()) return error;
    tell(std::to_string(backstage.faults.Add(fault)));
  } else if (verb == "unfault") {
    // Text that isn't a number counts as 0 for atoi(), which stands for all rules.
    backstage.faults.Remove(atoi(rest.c_str()));
  } else if (verb == "log" && (rest == "on" || rest == "off")) {
    // Other words after "log" match no branch and end as an unknown order.
    backstage.log.Switch(rest == "on");
  } else if (verb == "log" && rest == "read") {
    for (const RequestLog::Entry& entry : backstage.log.Read()) {
      std::string text = entry.server;
      for (const uint64_t number :
           {entry.connection, uint64_t(entry.program), uint64_t(entry.procedure),
            uint64_t{entry.callId}, uint64_t{entry.dataLen}, uint64_t{entry.hit}}) {
        text += " " + std::to_string(number);
      }
      // Hex keeps a body with newlines or other binary bytes on one line.
      tell(text + " " + Hex(entry.body));
    }
  } else if (verb == "complaints") {
    for (const std::string& complaint : backstage.log.TakeComplaints()) tell(complaint);
  } else if (verb == "spread") {
    cluster_->files().SpreadDirectories(atoi(rest.c_str()));
  } else if (verb == "volume") {
    std::string name;
    int containers = 0;
    words >> name >> containers;
    // A count that is missing or no number leaves 0 and is refused here too.
    if (containers < 1) return "a volume needs containers";
    cluster_->files().AddVolume(name, containers);
  } else if (verb == "place") {
    uint32_t container = 0;
    words >> container;
    const std::vector<std::string> names{std::istream_iterator<std::string>(words), {}};
    if (!cluster_->places().Move(container, names)) return "no such container";
  } else if (verb == "user") {
    Person person;
    words >> person.name >> person.uid;
    // Reads groups up to the first word that isn't a number: "user NAME 1000 100 200" gives the
    // groups 100 and 200. A bad uid stops the stream, so the list stays empty and the order fails
    // below.
    person.gids.assign(std::istream_iterator<uint32_t>(words), {});
    if (person.gids.empty()) return "a user needs a group";
    cluster_->users().Add(person);
  } else if (verb == "policy") {
    std::string name;
    // Stays true when the order has no second word.
    bool forFiles = true;
    words >> name >> forFiles;
    cluster_->policies().Add(name, forFiles);
  } else if (verb == "piece") {
    uint64_t cycle = 0, number = 0;
    uint32_t extent = 0;
    std::string hex, bytes;
    words >> cycle >> number >> extent >> hex;
    // Decoding comes first, so bad hex stores nothing.
    if (!FromHex(hex, &bytes)) return "bytes aren't in hex";
    cluster_->gateway().Store(cycle, number, extent, bytes);
  } else if (verb == "ticket") {
    std::string path, name;
    int64_t seconds = 0;
    words >> path >> name >> seconds;
    const std::optional<Person> person = cluster_->users().Find(name);
    if (!person || !cluster_->WriteTicket(path, *person, seconds)) return "no ticket for " + name;
  } else if (verb == "renew") {
    if (!cluster_->secrets()) return "the cluster isn't secure";
    cluster_->secrets()->RenewAll();
  } else {
    return "unknown order " + verb;
  }
  return "";
}

}  // namespace vexa::cluster
