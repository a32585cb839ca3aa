/*
 * Receives into one growing buffer, whose unread part lies between begin_ and end_. Fill() reads
 * somewhat ahead to save system calls, and Read() empties the buffer before it receives the rest
 * straight into the caller's memory.
 */
#include "tests/cluster/wire/input.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace vexa::cluster {

bool Input::Fill(size_t count) {
  while (size() < count) {
    if (begin_ == end_) begin_ = end_ = 0;
    // Without enough room behind begin_, the unread bytes move to the front, of a larger buffer if
    // needed. Pointers from data() and View() end here.
    if (begin_ + count + ahead_ > capacity_) {
      if (count + ahead_ > capacity_) {
        capacity_ = std::max(2 * capacity_, count + ahead_);
        std::unique_ptr<uint8_t[]> larger(new uint8_t[capacity_]);
        if (size() > 0) memcpy(larger.get(), data(), size());
        buffer_ = std::move(larger);
      } else {
        memmove(buffer_.get(), data(), size());
      }
      end_ -= begin_;
      begin_ = 0;
    }
    const size_t room = std::min(capacity_ - end_, count - size() + ahead_);
    const ssize_t got = recv(socket_, buffer_.get() + end_, room, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    end_ += got;
  }
  return true;
}

bool Input::Read(char* to, size_t count) {
  // After large data, more of it is likely: then read little in advance, as that has to be copied.
  ahead_ = count > kManyFrames ? kOneHead : kManyFrames;
  // Part of the data may have been read ahead; it has to come first.
  const size_t here = std::min(count, size());
  if (here > 0) memcpy(to, data(), here);
  Drop(here);
  for (size_t done = here; done < count;) {
    const ssize_t got = recv(socket_, to + done, count - done, MSG_WAITALL);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    done += got;
  }
  return true;
}

}  // namespace vexa::cluster
