// Small helpers for trace lines and messages to operators.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vexa::fs {

// The kernel's id of the calling thread; asked for once per thread.
uint64_t GetMyThreadId();

// The text of an errno value or of one of the library's own error numbers, whatever its sign.
// Don't free it; it is valid until the thread's next call.
const char* STRERROR(int err);

// Writes bytes as readable text, such as row keys: what isn't printable, and the backslash, as
// \x and two hex digits. Cut to `size`, which includes the terminating zero; "(nil)" for no
// bytes. Returns buf.
char* DumpPrintableString(const void* bytes, size_t length, char* buf, size_t size);
inline char* DumpPrintableString(std::string_view bytes, char* buf, size_t size) {
  return DumpPrintableString(bytes.data(), bytes.size(), buf, size);
}

}  // namespace vexa::fs
