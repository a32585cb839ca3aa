// Where a reader of a stream goes on after each reply. Without I/O.
//
// New messages come right behind the last one. But others may have written rows there, too, and a
// server may need several replies to get past them, while messages come behind the first of these.
// So the reader only looks ahead, and goes back to its place once it sees a message. From then on,
// none can come before that one any more, so the place moves up to it, past all that has expired.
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
  std::string seen_;        // the message that it last saw ahead
  int replies_ = 0;         // since it last asked from `begin_`
  int64_t restsUntil_ = 0;  // before, it looks only at what comes first
};

}  // namespace vexa::fs
