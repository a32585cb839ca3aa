// For tools: reads the trace buffer of another process from a file, such as a piece of a core
// dump, and prints its lines.
#pragma once

#include <cstdint>
#include <cstdio>
#include <map>
#include <memory>
#include <string>

#include "fs/common/traceline.h"

namespace vexa::fs {

class TraceImage {
 public:
  explicit TraceImage(uint32_t stringSize = 64) : stringSize_(stringSize) {}

  // Reads `size` bytes, of which `current` are in use. 0 or EINVAL, with a message on standard
  // output.
  int SetBuffer(const char* file, uint32_t size, uint32_t current);

  // Prints the entries, oldest first. Formats are addresses in the other process: the file gives
  // them line by line, as "%p" prints an address, a blank and the text. 0 or EINVAL.
  int Dump(const char* formatFile, uint32_t lines, FILE* out = stdout);

 private:
  int ReadFormats(const char* file, uint32_t lines, std::map<uint64_t, std::string>* formats);

  const uint32_t stringSize_;
  std::unique_ptr<char[]> area_;
  uint32_t current_ = 0;
};

}  // namespace vexa::fs
