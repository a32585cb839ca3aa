// Output to a socket. Small frames are collected and share a system call; data is sent without
// being copied.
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

  // Sends a frame that begins with `head`. A frame without data may wait for Flush().
  void Send(std::string_view head, const std::vector<Piece>& data) VEXA_EXCLUDES(mutex_);
  void Flush() VEXA_EXCLUDES(mutex_);
  // Sends each byte in a packet of its own.
  void SendBytewise(std::string_view bytes) VEXA_EXCLUDES(mutex_);

 private:
  void Write(const std::vector<Piece>& data) VEXA_REQUIRES(mutex_);

  const int socket_;
  fs::Mutex mutex_;  // one frame at a time
  std::string waiting_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
