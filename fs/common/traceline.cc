/*
 * Turns stored trace entries into lines of text. TraceLinePrinter writes the head of a line, then
 * PrintTraceMessage walks the format one conversion at a time and takes its arguments from two
 * runs of words, strings and numbers. Lines are built in a TextOut, which cuts what doesn't fit
 * and keeps the text terminated. A trace point's format is not handed to snprintf as it stands:
 * conversions that need it are rebuilt with known sizes. The printer keeps the last time and the
 * converted hour between calls.
 */
#include "fs/common/traceline.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "fs/common/modules.h"
#include "fs/common/vexa_localtime.h"

namespace vexa::fs {
namespace {

// Also true for a text's end. In UTF-8, C2 begins the control characters from 80 to 9F.
bool IsControl(const char* at) {
  const auto c = static_cast<uint8_t>(*at);
  if (c >= 0x20 && c < 0x7f) return false;
  // The next byte is read only after a C2, which isn't the text's end, so the read stays inside
  // the text. A C2 right before the end counts as control too.
  return c < 0x80 || (c == 0xc2 && static_cast<uint8_t>(at[1]) < 0xa0);
}

// Writes into a buffer of fixed size and keeps the position.
class TextOut {
 public:
  // The size must be at least 1, for the terminator.
  TextOut(char* out, size_t size) : start_(out), at_(out), left_(size) { *out = 0; }

  void Add(const char* text, size_t length) {
    length = std::min(length, left_ - 1);
    memcpy(at_, text, length);
    Advance(length);
  }
  void Add(const char* text) { Add(text, strlen(text)); }
  void Add(char c) { Add(&c, 1); }
  template <typename T>
  void AddNumber(T number, int base = 10) {
    // Enough for the longest case, 20 characters for a 64-bit decimal number with its sign.
    char digits[24];
    Add(digits,
        static_cast<size_t>(std::to_chars(digits, std::end(digits), number, base).ptr - digits));
  }
  template <typename... Args>
  void Format(const char* fmt, Args... args) {
    // snprintf returns the length that the whole text would have had, so the step is limited to
    // what was really written.
    const int n = snprintf(at_, left_, fmt, args...);
    if (n > 0) Advance(std::min(static_cast<size_t>(n), left_ - 1));
  }
  // For texts that may hold users' names, which could forge lines or steer the reader's terminal.
  void AddVisible(const char* text) {
    // Copies runs of visible characters at once and escapes the byte that ends each run: "a", a
    // line feed and "b" become "a\x0ab".
    for (const char* from = text;; from = ++text) {
      while (!IsControl(text)) ++text;
      Add(from, static_cast<size_t>(text - from));
      if (*text == 0) return;
      Format("\\x%02x", static_cast<unsigned>(static_cast<uint8_t>(*text)));
    }
  }
  void EndLine() {
    // When the buffer is full, the line end takes the place of the last character, so even a cut
    // line ends properly. This needs a buffer of at least 2 bytes.
    if (left_ == 1) --at_, ++left_;
    Add("\n", 1);
  }
  char* at() const { return at_; }
  size_t left() const { return left_; }
  // Also used for text that others have written at at(); n must be less than left().
  void Advance(size_t n) {
    at_ += n;
    left_ -= n;
    *at_ = 0;
  }
  size_t length() const { return static_cast<size_t>(at_ - start_); }

 private:
  char* start_;
  char* at_;
  size_t left_;  // with the terminator, so never 0
};

// Cuts a number to the size that the format states, as printf does.
uint64_t Narrow(uint64_t word, int bytes, bool isSigned) {
  // Moves the wanted bytes to the top and back, which fills the rest with the sign or with zeros.
  // For 4 bytes, a word of 0xffffffff becomes -1 if signed and 4294967295 if not.
  const int shift = 64 - 8 * bytes;
  return isSigned ? static_cast<uint64_t>(static_cast<int64_t>(word << shift) >> shift)
                  : word << shift >> shift;
}

// Followed by a blank, or nothing.
void AddId(TextOut* text, moduleInfo::IdKind kind, uint64_t id) {
  const auto byte = [id](int shift) { return static_cast<unsigned>(id >> shift & 0xff); };
  switch (kind) {
    case moduleInfo::IdKind::kThread:
      text->Add("Thread: ");
      text->AddNumber(static_cast<int64_t>(id));
      text->Add(' ');
      break;
    case moduleInfo::IdKind::kNfsCall:
      // The upper 32 bits are the dotted part, highest byte first; the lower 32 are printed in
      // hex.
      text->Format("%u.%u.%u.%u:%#llx ", byte(56), byte(48), byte(40), byte(32),
                   id & 0xffffffffull);
      break;
    case moduleInfo::IdKind::kPeer:
      // Only ids whose top two bits are 01 hold a peer; others print nothing.
      if (id >> 62 != 1) break;
      text->Format("%u.%u.%u.%u:%u ", byte(24), byte(16), byte(8), byte(0),
                   static_cast<unsigned>(id >> 32 & 0xffff));
  }
}

struct Layout {
  int strings = 0;
  int numbers = 0;
  bool valid = true;
};

// Checks that the word count fits the type before any argument is read. Type 25 with 19 words and
// 64-byte strings has two strings of 8 words each, which leaves 3 numbers. Too few words, or more
// than 17 numbers beside strings, make it invalid.
Layout LayoutOf(uint8_t type, uint8_t length, uint32_t stringSize) {
  if (type <= TraceEntry::kMaxNumbers) return {0, type, length >= type};
  static constexpr uint8_t kStrings[] = {1, 2, 4, 3, 1, 2};
  if (type < TraceEntry::kStringNumbers || type > TraceEntry::kNumbersTwoStrings)
    return {0, 0, false};
  const int strings = kStrings[type - TraceEntry::kStringNumbers];
  const int numbers = length - strings * static_cast<int>(stringSize / 8);
  return {strings, numbers, numbers >= 0 && numbers <= TraceEntry::kMaxNumbers};
}

}  // namespace

// Finds the next conversion and splits it up without touching arguments. The text from fmt to
// `begin` is plain, and the caller goes on at `end`.
TraceConversion NextTraceConversion(const char* fmt) {
  TraceConversion c = {};
  c.width = c.precision = -1;
  c.bytes = sizeof(int);
  c.begin = strchr(fmt, '%');
  if (!c.begin) {
    c.begin = c.end = fmt + strlen(fmt);
    return c;
  }
  const char* at = c.begin + 1;
  // The test for the end is needed because strchr also finds the terminator. At most 5 flags are
  // kept, so the array stays terminated.
  for (size_t n = 0; *at && strchr("-+ #0", *at); ++at) {
    if (n + 1 < sizeof c.flags) c.flags[n++] = *at;
  }
  const auto number = [&at] {
    if (*at == '*') {
      ++at;
      return TraceConversion::kFromArg;
    }
    char* end;
    const long value = strtol(at, &end, 10);
    at = end;
    return static_cast<int>(std::min<long>(value, kMaxTraceLine));
  };
  // A leading 0 was already taken as a flag, so a width starts with 1 to 9.
  if (*at == '*' || (*at >= '1' && *at <= '9')) c.width = number();
  if (*at == '.') {
    ++at;
    // A point without digits means precision 0, as in printf.
    c.precision = *at == '*' || (*at >= '0' && *at <= '9') ? number() : 0;
  }
  for (; *at && strchr("hlqjztL", *at); ++at) {
    // The first "h" gives 2 bytes and a second one 1, so "%hhx" takes 1 byte; any other size
    // letter gives 8.
    c.bytes = *at != 'h' ? 8 : c.bytes == 2 ? 1 : 2;
  }
  // A format that ends inside a conversion yields kind 0, so its unfinished rest isn't printed.
  c.kind = *at;
  c.end = *at ? at + 1 : at;
  return c;
}

size_t PrintTraceMessage(char* out, size_t size, uint8_t type, uint8_t length, uint32_t stringSize,
                         const char* fmt, const uint64_t* words) {
  TextOut text(out, size);
  const auto* strings = reinterpret_cast<const char*>(words);
  // The text is copied as it is, so percent signs in it mean nothing.
  if (type == TraceEntry::kNoArgs) {
    text.Add(fmt, strlen(fmt));
    return text.length();
  }
  if (type == TraceEntry::kMessage) {
    // Stops at the entry's last word even if the string has no terminator.
    text.Add(strings, strnlen(strings, length * 8u));
    return text.length();
  }
  Layout left = LayoutOf(type, length, stringSize);
  if (!left.valid) return 0;
  // Numbers start after all string slots, wherever the format uses them. Slots are stepped over in
  // bytes below and counted in words here, so stringSize must be a multiple of 8.
  const uint64_t* numbers = words + left.strings * (stringSize / 8);
  // A format that asks for more numbers than were stored gets zeros and doesn't read past the
  // entry.
  const auto nextNumber = [&]() -> uint64_t { return left.numbers-- > 0 ? *numbers++ : 0; };

  for (;;) {
    TraceConversion c = NextTraceConversion(fmt);
    text.Add(fmt, static_cast<size_t>(c.begin - fmt));
    if (c.kind == 0) return text.length();
    fmt = c.end;
    // Width, precision and value are taken in this order, the one in which printf takes its
    // arguments.
    if (c.width == c.kFromArg) {
      c.width = static_cast<int>(nextNumber());
      if (c.width < 0) {
        c.width = -c.width;
        // A negative width means left-aligned, as in printf: -8 becomes width 8 with the flag "-".
        // The index is at most 4, so the last byte of flags remains the terminator.
        c.flags[strnlen(c.flags, sizeof c.flags - 2)] = '-';
      }
      c.width = std::clamp<int>(c.width, 0, kMaxTraceLine);
    }
    // A negative value counts as no precision.
    if (c.precision == c.kFromArg) c.precision = static_cast<int>(nextNumber());

    // Most conversions are plain ones.
    if (c.flags[0] == 0 && c.width < 0 && c.precision < 0 && strchr("dux", c.kind)) {
      const uint64_t number = Narrow(nextNumber(), c.bytes, c.kind == 'd');
      if (c.kind == 'd') {
        text.AddNumber(static_cast<int64_t>(number));
      } else {
        text.AddNumber(number, c.kind == 'x' ? 16 : 10);
      }
      continue;
    }
    char spec[48];
    // Builds a conversion with the numbers filled in and without the original size letters,
    // because integers are passed as long long after Narrow: "%-8.3hd" becomes "%-8.3lld". Width
    // and precision have at most four digits, so spec can't overflow.
    const auto makeSpec = [&](const char* size) {
      char width[8] = "", precision[16] = "";
      if (c.width > 0) snprintf(width, sizeof width, "%d", std::min(c.width, 9999));
      if (c.precision >= 0) snprintf(precision, sizeof precision, ".%d", c.precision % 10000);
      snprintf(spec, sizeof spec, "%%%s%s%s%s%c", c.flags, width, precision, size, c.kind);
    };
    switch (c.kind) {
      case '%':
        text.Add("%", 1);
        break;
      case 's': {
        const bool there = left.strings-- > 0;
        // Stands in for a string that the entry doesn't have.
        const char* string = there ? strings : "?";
        char padded[kMaxTraceLine];
        if (c.width > 0 || c.precision >= 0) {
          makeSpec("");
          snprintf(padded, sizeof padded, spec, string);
          string = padded;
        }
        // Escaping comes after padding, so widths count the original bytes: "a" and a line feed
        // under "%4s" give two blanks, "a" and "\x0a".
        text.AddVisible(string);
        strings += there ? stringSize : 0;
        break;
      }
      case 'd':
      case 'i':
      case 'u':
      case 'x':
      case 'X':
      case 'o': {
        makeSpec("ll");
        const bool isSigned = c.kind == 'd' || c.kind == 'i';
        text.Format(spec, static_cast<long long>(Narrow(nextNumber(), c.bytes, isSigned)));
        break;
      }
      case 'c':
        makeSpec("");
        text.Format(spec, static_cast<int>(nextNumber()));
        break;
      case 'p':
        makeSpec("");
        text.Format(spec, reinterpret_cast<void*>(nextNumber()));
        break;
      default:
        // Conversions that aren't supported, such as "%f", appear as written and take no argument.
        text.Add(c.begin, static_cast<size_t>(c.end - c.begin));
    }
  }
}

// Converts to local time only once an hour, and computes the minutes.
tm TraceLinePrinter::LocalTime(int64_t seconds) {
  // INT64_MIN means that nothing is converted yet; testing it first keeps the subtraction from
  // overflowing.
  if (hourStart_ == INT64_MIN || seconds < hourStart_ || seconds - hourStart_ >= 3600) {
    const time_t t = seconds;
    vexa_localtime_r(&t, &hour_);
    // Goes back to the start of the local hour, which also suits zones that are off by half an
    // hour. At 10:25:40 that is 1540 seconds back; 10:40:00 is then 2400 seconds after it, so
    // minute 40.
    hourStart_ = seconds - (hour_.tm_min * 60 + hour_.tm_sec);
  }
  tm now = hour_;
  now.tm_min = static_cast<int>((seconds - hourStart_) / 60);
  now.tm_sec = static_cast<int>((seconds - hourStart_) % 60);
  return now;
}

// Formats again only when the second or the 100 µs step differs: 123456 µs give 1234. The result
// points to text_, which the next new time overwrites.
const char* TraceLinePrinter::FullTime(int64_t seconds, int64_t micros) {
  const int64_t fraction = micros / 100;
  if (seconds != lastSeconds_ || fraction != lastFraction_) {
    const tm t = LocalTime(seconds);
    snprintf(text_, sizeof text_, "%04d-%02d-%02d %02d:%02d:%02d,%04d", t.tm_year + 1900,
             t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec, static_cast<int>(fraction));
    lastSeconds_ = seconds;
    lastFraction_ = fraction;
  }
  return text_;
}

size_t TraceLinePrinter::Full(char* out, size_t size, const TraceEntry& entry, const char* fmt,
                              uint32_t stringSize, const char* name) {
  TextOut text(out, size);
  // A number outside the table, as in a damaged image, prints "?" unless a name was given, and no
  // id.
  const moduleInfo* const module =
      entry.module < kTraceModules ? &ModuleInfo[entry.module] : nullptr;
  if (!name) name = module ? module->name : "?";
  text.Add(FullTime(entry.seconds, entry.micros));
  text.Add(' ');
  text.Add(entry.level < kTraceLevels ? LevelInfo[entry.level] : "?");
  text.Add(' ');
  text.Add(name);
  text.Add(' ');
  text.Add(SourceFileName(entry.fileId));
  text.Add(':');
  text.AddNumber(entry.lineNo);
  text.Add(' ');
  if (module) AddId(&text, module->idKind, entry.userDefID);
  // The message is written straight into the rest of the line, and Advance then counts it.
  text.Advance(PrintTraceMessage(text.at(), text.left(), entry.type, entry.length, stringSize, fmt,
                                 entry.Words()));
  text.EndLine();
  return text.length();
}

size_t TraceLinePrinter::Short(char* out, size_t size, const TraceEntry& entry,
                               uint32_t stringSize) {
  TextOut text(out, size);
  // Full sets the same second, so a Short line right after a Full one of that second has no time.
  if (entry.seconds != lastSeconds_) {
    const tm t = LocalTime(entry.seconds);
    text.Format("%02d:%02d:%02d ", t.tm_hour, t.tm_min, t.tm_sec);
    lastSeconds_ = entry.seconds;
    // text_ wasn't renewed here, so this makes the next FullTime format it even within the same
    // second.
    lastFraction_ = -1;
  }
  text.Format("%s:%u ", SourceFileName(entry.fileId), static_cast<unsigned>(entry.lineNo));
  text.Advance(PrintTraceMessage(text.at(), text.left(), entry.type, entry.length, stringSize,
                                 entry.fmt, entry.Words()));
  text.EndLine();
  return text.length();
}

}  // namespace vexa::fs
