// How operations on accounts and buckets tell what went wrong: in the trace, and as a text for the
// caller's user.
#pragma once

#include <string>
#include <utility>

#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Returns `err`.
inline int Fail(std::string* why, std::string text, int err) {
  TRACE(Client, ERROR, "%s, err %d", text.c_str(), err);
  *why = std::move(text);
  return err;
}

// "Permission denied(13)"
inline std::string Describe(int err) {
  return std::string(STRERROR(err)) + '(' + std::to_string(err) + ')';
}

}  // namespace vexa::fs
