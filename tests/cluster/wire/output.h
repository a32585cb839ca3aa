// Output of a socket. Small frames wait for each other and share a system call; data goes out
// from where it is stored.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/common/mutex.h"
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class Output {
 public:
  explicit Output(int socket) : socket_(socket) {}

  // Sends a frame that begins with `head`. One without data may wait for Flush().
  void Send(std::string_view head, const std::vector<Piece>& data) VEXA_EXCLUDES(mutex_);
  void Flush() VEXA_EXCLUDES(mutex_);
  // Each byte in a packet of its own.
  void SendBytewise(std::string_view bytes) VEXA_EXCLUDES(mutex_);

 private:
  void Write(const std::vector<Piece>& data) VEXA_REQUIRES(mutex_);

  const int socket_;
  fs::Mutex mutex_;  // one frame at a time
  std::string waiting_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
