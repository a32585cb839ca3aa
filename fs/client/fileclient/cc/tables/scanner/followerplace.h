// Where a reader of a stream goes on after each reply. Without I/O.
//
// New messages come right behind the last one. But others may have written rows there, too, and a
// server may need several replies to get past them, while messages come behind the first of these.
// So the reader never leaves its place for good before it has got the next message from there.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace vexa::fs {

// What a reply has brought.
enum class Found : uint8_t {
  kRows,
  kGap,      // no messages here, but perhaps further on: ask at once
  kNothing,  // no messages, and the server doesn't say that this is the end
  kEnd,
  kLateEnd,  // the same, but messages may have come behind earlier replies meanwhile
};

class FollowerPlace {
 public:
  // Keys of rows: the reader's next message doesn't come before `begin`.
  explicit FollowerPlace(std::string begin) : begin_(std::move(begin)), next_(begin_) {}

  // From where to ask next.
  const std::string& next() const { return next_; }

  // Takes the reply to that. `first`: the key of its first message, or empty; `nextKey`: null if
  // the range has no more rows. Only after kRows, the messages count: the caller then calls MoveTo.
  Found Take(const std::string& first, const std::string* nextKey, int64_t nowMs);
  void MoveTo(std::string begin);

 private:
  std::string begin_;
  std::string next_;
  // Any message before this key had been written when the reader last asked from `begin_`.
  std::string writtenTo_;
  int replies_ = 0;         // since then
  int64_t restsUntil_ = 0;  // before, it looks only at what comes first
};

}  // namespace vexa::fs
