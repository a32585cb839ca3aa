// Buffered input of a socket. Whole frames are gathered in one stretch of memory, so that handlers
// can look at them where they lie.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

namespace vexa::cluster {

class Input {
 public:
  explicit Input(int socket) : socket_(socket) {}

  size_t size() const { return end_ - begin_; }
  const uint8_t* data() const { return buffer_.get() + begin_; }
  std::string_view View(size_t offset, size_t length) const {
    return {reinterpret_cast<const char*>(data()) + offset, length};
  }

  // Waits until `count` bytes are here. False when the peer ended or the connection broke.
  bool Fill(size_t count);
  void Drop(size_t count) { begin_ += count; }

 private:
  const int socket_;
  std::unique_ptr<uint8_t[]> buffer_;
  size_t capacity_ = 0;
  size_t begin_ = 0;
  size_t end_ = 0;
};

}  // namespace vexa::cluster
