// Trace entries as they are stored in memory, and their text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>

#include "fs/common/modules.h"

namespace vexa::fs {

// Head of an entry. Its argument words follow: the strings first, each in a slot of the buffer's
// string size, then the numbers. Tools read images of whole buffers, so this is a format.
struct TraceEntry {
  // Which arguments there are, and how the format mixes them.
  enum Type : uint8_t {
    kNoArgs = 0,       // the format is the text
    kMaxNumbers = 17,  // types up to this one: that many numbers
    kStringNumbers = 24,
    kTwoStringsNumbers = 25,
    kFourStrings = 26,
    kThreeStrings = 27,
    kNumbersString = 28,
    kNumbersTwoStrings = 29,
    kMessage = 30,  // one long string, printed without the head of the line
  };

  uint8_t level;
  uint8_t module;
  uint8_t length;  // argument words
  uint8_t type;
  uint16_t fileId;
  uint16_t lineNo;
  uint32_t nextEntry;  // offsets in the buffer
  uint32_t prevEntry;
  int64_t seconds;
  int64_t micros;
  uint64_t userDefID;  // see moduleInfo::IdKind
  const char* fmt;

  uint64_t* Words() { return reinterpret_cast<uint64_t*>(this + 1); }
  const uint64_t* Words() const { return reinterpret_cast<const uint64_t*>(this + 1); }
};
static_assert(sizeof(TraceEntry) == 48);

constexpr size_t kMaxTraceLine = 4096;

// A conversion in a printf format, as far as trace points need it.
struct TraceConversion {
  const char* begin;  // at the percent sign
  const char* end;    // right after the conversion
  char flags[6];
  int width;      // -1: none, kFromArg: the next argument
  int precision;  // the same
  int bytes;      // size of a number
  char kind;      // the conversion character, 0 at the end of the format
  static constexpr int kFromArg = -2;
};
TraceConversion NextTraceConversion(const char* fmt);

// Writes the message of an entry, cut to size and terminated. Returns its length.
size_t PrintTraceMessage(char* out, size_t size, uint8_t type, uint8_t length, uint32_t stringSize,
                         const char* fmt, const uint64_t* words);

// Turns entries into lines. It remembers the last printed time, because neighbouring entries often
// share it. So it belongs to one buffer and is used under that buffer's lock.
class TraceLinePrinter {
 public:
  // Both write a whole line, including the line end, cut to size, and return its length. `fmt` is
  // the entry's own unless it comes from another process. Null for `name` prints the module's.
  size_t Full(char* out, size_t size, const TraceEntry& entry, const char* fmt, uint32_t stringSize,
              const char* name);
  // The time only when the second has changed, then source and message.
  size_t Short(char* out, size_t size, const TraceEntry& entry, uint32_t stringSize);

  // "2026-01-31 23:59:59,1234", the last digits in units of 100 µs.
  const char* FullTime(int64_t seconds, int64_t micros);
  const char* LastTime() const { return text_; }

 private:
  tm LocalTime(int64_t seconds);

  int64_t hourStart_ = INT64_MIN;  // of the hour that hour_ describes
  tm hour_ = {};
  int64_t lastSeconds_ = -1;
  int64_t lastFraction_ = -1;
  char text_[64] = "";
};

}  // namespace vexa::fs
