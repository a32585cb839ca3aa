// Reports failures of operations on accounts and buckets: in the trace, and as a text for the
// caller's user.
#pragma once

#include <algorithm>
#include <string>
#include <utility>

#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Returns `err`.
inline int Fail(std::string* why, std::string text, int err) {
  // Traces cut each argument to 63 characters, but these texts have names and paths in them.
  constexpr int kRoom = 63;
  const auto from = [&](size_t i) { return text.c_str() + std::min(i * kRoom, text.size()); };
  TRACE(Client, ERROR, "%.*s%.*s%.*s%s, err %d", kRoom, from(0), kRoom, from(1), kRoom, from(2),
        from(3), err);
  *why = std::move(text);
  return err;
}

// "Permission denied(13)"
inline std::string Describe(int err) {
  return std::string(STRERROR(err)) + '(' + std::to_string(err) + ')';
}

}  // namespace vexa::fs
