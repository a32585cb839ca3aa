// Buffered input from a socket. Headers and messages of frames are put into a buffer, where they
// can be read in one piece. Data is received directly at its destination.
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

  // Waits until `count` bytes are buffered. False when the peer ended or the connection broke.
  bool Fill(size_t count);
  // The dropped bytes stay valid until the next Fill().
  void Drop(size_t count) { begin_ += count; }
  // Reads the data of a frame, which may be empty, and drops it. False as above.
  bool Read(char* to, size_t count);

 private:
  static constexpr size_t kManyFrames = 16 << 10, kOneHead = 512;

  const int socket_;
  std::unique_ptr<uint8_t[]> buffer_;
  size_t capacity_ = 0;
  size_t begin_ = 0;
  size_t end_ = 0;
  size_t ahead_ = kManyFrames;  // how much may be read beyond what is needed
};

}  // namespace vexa::cluster
