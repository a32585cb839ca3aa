/*
 * Collects frames in waiting_ and writes them with the data pieces in one gathered system call.
 * The mutex is held for a whole frame, so that replies from the serving thread and from the timer
 * don't mix.
 */
#include "tests/cluster/wire/output.h"

#include <limits.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <algorithm>
#include <cerrno>

namespace vexa::cluster {

void Output::Send(std::string_view head, const std::vector<Piece>& data) {
  constexpr size_t kEnough = 64 << 10;
  fs::MutexLock lock(mutex_);
  waiting_ += head;
  if (!data.empty() || waiting_.size() >= kEnough) Write(data);
}

void Output::Flush() {
  fs::MutexLock lock(mutex_);
  if (!waiting_.empty()) Write({});
}

void Output::SendBytewise(std::string_view bytes) {
  fs::MutexLock lock(mutex_);
  // Earlier frames go first, to keep the order.
  if (!waiting_.empty()) Write({});
  for (const char& byte : bytes) {
    if (send(socket_, &byte, 1, MSG_NOSIGNAL) != 1) return;
  }
}

// Ignores a broken connection, which the reading thread notices.
void Output::Write(const std::vector<Piece>& data) {
  thread_local std::vector<iovec> parts;
  parts.clear();
  parts.push_back({waiting_.data(), waiting_.size()});
  for (const Piece& piece : data) {
    parts.push_back({const_cast<char*>(piece.bytes.data()), piece.bytes.size()});
  }
  size_t next = 0;
  while (next < parts.size()) {
    msghdr message = {};
    message.msg_iov = &parts[next];
    // sendmsg() takes at most IOV_MAX parts; the loop sends the others.
    message.msg_iovlen = std::min<size_t>(parts.size() - next, IOV_MAX);
    ssize_t sent = sendmsg(socket_, &message, MSG_NOSIGNAL);
    if (sent < 0) {
      if (errno == EINTR) continue;
      break;
    }
    // After a partial send, finished parts are skipped: 150 bytes sent of parts of 100 and 80
    // leave the second at offset 50.
    while (next < parts.size() && static_cast<size_t>(sent) >= parts[next].iov_len) {
      sent -= parts[next++].iov_len;
    }
    if (next < parts.size()) {
      parts[next].iov_base = static_cast<char*>(parts[next].iov_base) + sent;
      parts[next].iov_len -= sent;
    }
  }
  waiting_.clear();
}

}  // namespace vexa::cluster
