// The baseline for file data: a plain connection to a process that just moves bytes to and from its
// memory.
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <csignal>
#include <cstdint>
#include <vector>

namespace vexa::fs::bench {

class BareConnection {
 public:
  enum Way : uint32_t { kRead, kWrite };

  // Forks the other process, so there must not be threads yet.
  BareConnection() {
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    bind(listener, reinterpret_cast<sockaddr*>(&address), length);
    listen(listener, 1);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    if (fork() == 0) {
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      Serve(accept(listener, nullptr, nullptr));
      _exit(0);
    }
    close(listener);
    socket_ = socket(AF_INET, SOCK_STREAM, 0);
    if (connect(socket_, reinterpret_cast<sockaddr*>(&address), length) != 0) _exit(1);
    NoDelay(socket_);
  }

  // Moves `bytes` in requests of `size`, with up to `outstanding` of them unanswered.
  void Move(Way way, size_t bytes, uint32_t size, size_t outstanding) {
    const size_t requests = bytes / size;
    size_t sent = 0;
    for (size_t answered = 0; answered < requests; ++answered) {
      for (; sent < requests && sent - answered < outstanding; ++sent) {
        const Header header = {way, size};
        Send(socket_, &header, sizeof header);
        if (way == kWrite) Send(socket_, Place(sent, size), size);
      }
      uint32_t done;
      if (way == kRead) {
        Receive(socket_, Place(answered, size), size);
      } else {
        Receive(socket_, &done, sizeof done);
      }
    }
  }

 private:
  static constexpr size_t kMemory = 64 << 20;
  struct Header {
    Way way;
    uint32_t size;
  };

  char* Place(size_t request, uint32_t size) { return &memory_[request % (kMemory / size) * size]; }

  void Serve(int peer) {
    NoDelay(peer);
    Header header;
    for (size_t n = 0; recv(peer, &header, sizeof header, MSG_WAITALL) == sizeof header; ++n) {
      if (header.way == kRead) {
        Send(peer, Place(n, header.size), header.size);
      } else {
        Receive(peer, Place(n, header.size), header.size);
        Send(peer, &header.size, sizeof header.size);
      }
    }
  }

  static void NoDelay(int fd) {
    const int on = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  }
  static void Send(int fd, const void* bytes, size_t count) {
    for (size_t done = 0; done < count;) {
      const ssize_t n =
          send(fd, static_cast<const char*>(bytes) + done, count - done, MSG_NOSIGNAL);
      if (n <= 0) _exit(1);
      done += static_cast<size_t>(n);
    }
  }
  static void Receive(int fd, void* bytes, size_t count) {
    if (recv(fd, bytes, count, MSG_WAITALL) != static_cast<ssize_t>(count)) _exit(1);
  }

  std::vector<char> memory_ = std::vector<char>(kMemory, 'x');
  int socket_ = -1;
};

}  // namespace vexa::fs::bench
