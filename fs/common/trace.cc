/*
 * Gives trace output its thread ids, error texts and readable bytes. STRERROR looks through the
 * library's own numbers and those of the object store before it falls back to strerror.
 * DumpPrintableString fills the caller's buffer and allocates nothing.
 */
#include "fs/common/trace.h"

#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "fs/common/errors.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::fs {

uint64_t GetMyThreadId() {
  thread_local uint64_t id = 0;
  if (id == 0) id = static_cast<uint64_t>(gettid());
  return id;
}

// Entries of the error table without a text of their own get the system's.
static const char* TextOr(const char* text, int err) { return text ? text : strerror(err); }

const char* STRERROR(int err) {
  // INT_MIN has no positive counterpart, and negating it would overflow; it goes to the default
  // case as it is.
  if (err < 0 && err != INT_MIN) err = -err;  // a server may answer anything
  switch (err) {
    case 0:
      return "Success";
    case ESTALE:
      return "Stale File handle";
// Each table entry becomes a case, so a number that is already handled in this switch doesn't
// compile.
#define VEXA_ERROR(name, number, text) \
  case name:                           \
    return TextOr(text, err);
      VEXA_ERRORS(VEXA_ERROR)
#undef VEXA_ERROR
    // The object store's index.
    case MSIErrRowNotFound:
      return "MSIErrStart";
    case MSIErrRowMarkedForPurge:
      return "MSIErrRowMarkedForPurge";
    case MSIErrDuplicateOp:
      return "MSIErrDuplicateOp";
    case MSIErrOpNotPermitted:
      return "MSIErrOpNotPermitted";
    case MSIErrAccessDenied:
      return "MSIErrAccessDenied";
    case MSIErrRetryTagUpdate:
      return "MSIErrRetryTagUpdate";
    case MSIErrRetryS3BucketVnOp:
      return "MSIErrRetryS3BucketVnOp";
    case MSIErrInvalidVersionId:
      return "MSIErrInvalidVersionId";
    case MSIErrMissingInput:
      return "MSIErrMissingInput";
    default:
      return strerror(err);
  }
}

char* DumpPrintableString(const void* bytes, size_t length, char* buf, size_t size) {
  if (!bytes || length == 0) {
    snprintf(buf, size, "(nil)");
    return buf;
  }
  constexpr char kHex[] = "0123456789abcdef";
  const auto* in = static_cast<const unsigned char*>(bytes);
  char* out = buf;
  // The last byte is kept for the terminating zero, so size must be at least 1.
  char* const end = buf + size - 1;
  for (const unsigned char* const stop = in + length; in < stop; ++in) {
    if (*in >= 0x20 && *in < 0x7f && *in != '\\') {
      if (end - out < 1) break;
      *out++ = static_cast<char>(*in);
    } else {
      // An escape is written whole or not at all. With size 5, "a" and a line feed give just "a",
      // as only 3 of the 4 characters needed are left.
      if (end - out < 4) break;
      *out++ = '\\';
      *out++ = 'x';
      *out++ = kHex[*in >> 4];
      *out++ = kHex[*in & 15];
    }
  }
  *out = 0;
  return buf;
}

}  // namespace vexa::fs
