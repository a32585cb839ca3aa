/*
 * Carries lines from a stream or a Unix socket to an Orders object and writes back what it
 * answers. Listen() runs Serve() on one thread for each connection, so Orders::Obey() may be
 * called from several threads at once.
 */
#include "tests/cluster/control/control.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <thread>

#include "tests/cluster/control/orders.h"

namespace vexa::cluster {
namespace {

// Repeats after partial writes and signals until all is sent; false means the reader can't be
// reached.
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

bool Control::Listen(const std::string& path) {
  sockaddr_un address = {};
  address.sun_family = AF_UNIX;
  const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // No system call reports this case, as the condition below stops before bind(), so errno is set
  // for perror().
  if (path.size() >= sizeof address.sun_path) errno = ENAMETOOLONG;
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
      // Only this thread uses fd, and it closes it once the peer ends or can't be written to.
      std::thread([this, fd] {
        Serve(fd, fd);
        close(fd);
      }).detach();
    }
  }).detach();
  return true;
}

// Bytes after the last newline wait for the next read, and are dropped if the input ends. Several
// orders in one read are answered in turn.
void Control::Serve(int in, int out) {
  std::string waiting;
  char buffer[4096];
  while (true) {
    const ssize_t count = read(in, buffer, sizeof buffer);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return;
    waiting.append(buffer, count);
    for (size_t end; (end = waiting.find('\n')) != std::string::npos; waiting.erase(0, end + 1)) {
      if (!WriteAll(out, orders_->Obey(waiting.substr(0, end)))) return;
    }
  }
}

}  // namespace vexa::cluster
