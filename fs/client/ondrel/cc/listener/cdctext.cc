/*
 * Builds a JSON text in one buffer that grows as needed, in the caller's arena while it is small
 * and in an arena of its own later; Finish() brings the result back to the caller's. AddValue()
 * puts a type tag around a value and leaves the rest to AddUntagged(), which picks the function
 * for strings, numbers, bytes or times. Most of these return nothing: once a text is cut or too
 * long, the callers find out by asking. Turn is apart from this and limits how much all threads
 * together unpack at once.
 */
#include "fs/client/ondrel/cc/listener/cdctext.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <type_traits>

#include "fs/common/arena.h"
#include "fs/common/cipher.h"
#include "fs/common/decimal.h"
#include "fs/common/rowfmt/docvalue.h"

namespace vexa::fs {

constexpr size_t kMaxNumber = 32;  // characters of the longest number
constexpr int64_t kMsInDay = 86400000;
// Larger buffers get an arena of their own, which goes when the text outgrows it; in the caller's
// arena, the outgrown ones would stay.
constexpr size_t kMostInArena = 16 << 10;
constexpr size_t kPiece = 4096;  // of a long value

// ---- The text -----------------------------------------------------------------------------------

CDCText::CDCText(Arena* arena, size_t expectedSize, size_t most) : arena_(arena), most_(most) {
  Grow(expectedSize);
}

// Shared by all threads.
struct CDCText::Turn::Turns {
  Mutex ofHuge, next;  // taken in this order, before mtx
  Mutex mtx;
  CondVar ended;
  size_t inWork VEXA_GUARDED_BY(mtx) = 0;

  static Turns& Get() {
    static Turns& turns = *new Turns;
    return turns;
  }
};

// Waits until the documents in work leave enough room. A size counts as kHuge at most, since one
// above kMost would never fit and would wait forever. A huge document also keeps ofHuge while its
// turn lasts, so there is only one at a time.
CDCText::Turn::Turn(size_t documentSize) : size_(std::min(documentSize, kHuge)) {
  constexpr size_t kMost = 4 * kHuge;
  Turns& turns = Turns::Get();
  if (documentSize > kHuge) huge_.emplace(turns.ofHuge);
  const MutexLock next(turns.next);  // smaller documents mustn't take the room that this one needs
  MutexLock lock(turns.mtx);
  while (turns.inWork + size_ > kMost) turns.ended.Wait(turns.mtx);
  turns.inWork += size_;
}

CDCText::Turn::~Turn() {
  Turns& turns = Turns::Get();
  MutexLock lock(turns.mtx);
  turns.inWork -= size_;
  // Waking one is enough: whoever waits holds `next`, so there is no second one.
  turns.ended.NotifyOne();
}

// At least doubles the room, so that many small additions cause few copies: with 990 of 1000 bytes
// used, 20 more give 2000. Pointers into the old text are invalid afterwards.
void CDCText::Grow(size_t n) {
  limit_ = std::max(2 * limit_, size_ + n);
  std::unique_ptr<Arena> large;
  if (limit_ > kMostInArena) large = std::make_unique<Arena>(ArenaDbg::TagMisc);
  char* const room = (large ? large.get() : arena_)->Allocate(limit_);
  if (size_) memcpy(room, data_, size_);
  data_ = room;
  // Frees the previous large buffer, so it must come after the copy.
  large_ = std::move(large);
}

StringRef CDCText::Finish() {
  Add('\0');
  --size_;
  // A text in the caller's arena can stay where it is. One in the large arena would go with this
  // object, so it is copied together with its NUL.
  if (!large_) return {data_, size_};
  char* const text = arena_->Allocate(size_ + 1);
  memcpy(text, data_, size_ + 1);
  return {text, size_};
}

// ---- Strings and bytes --------------------------------------------------------------------------

// What follows the backslash; 'u' for characters without a short form.
static char EscapeOf(char c) {
  constexpr char kControls[] = "uuuuuuuubtnufruuuuuuuuuuuuuuuuuu";
  static_assert(sizeof kControls == ' ' + 1);
  // Compared without a sign, so that the bytes of UTF-8 characters from 0x80 on don't pass for
  // control characters. Quote and backslash stand for themselves.
  return static_cast<unsigned char>(c) < ' ' ? kControls[static_cast<int>(c)] : c;
}

// True when one of eight characters needs a backslash, and sometimes also for others.
static bool MayNeedEscape(uint64_t eight) {
  constexpr uint64_t kOnes = 0x0101010101010101, kHighBits = 0x80 * kOnes;
  const uint64_t quote = eight ^ '"' * kOnes, backslash = eight ^ '\\' * kOnes;
  // Subtracting a blank sets the high bit of a smaller byte (0x0a becomes 0xea), and `~eight`
  // drops bytes that had that bit before. For the others, a match becomes 0 by the exclusive or,
  // and 0 minus 1 is 0xff; an 'a' compared with a quote gives 0x43, then 0x42, without the high
  // bit.
  const uint64_t low = (eight - ' ' * kOnes) & ~eight;
  return (low | ((quote - kOnes) & ~quote) | ((backslash - kOnes) & ~backslash)) & kHighBits;
}

// Packs one to eight characters; some of them may come twice.
static uint64_t Pack(const char* text, size_t size) {
  uint64_t eight;
  if (size == sizeof eight) {
    memcpy(&eight, text, sizeof eight);
  } else if (size >= 4) {
    uint32_t first, last;
    memcpy(&first, text, sizeof first);
    // Overlaps with the first four when there are fewer than eight: "abcde" is packed as "abcd"
    // and "bcde".
    memcpy(&last, text + size - sizeof last, sizeof last);
    eight = uint64_t{last} << 32 | first;
  } else {
    const auto at = [&](size_t i) { return uint64_t{static_cast<uint8_t>(text[i])}; };
    // One character is taken three times, and of two the second comes twice. The other five bytes
    // are filled with 'a', because zeros would look like control characters.
    eight = (at(0) | at(size / 2) << 8 | at(size - 1) << 16) + (uint64_t{0x6161616161} << 24);
  }
  return eight;
}

void CDCText::AddEscaped(const StringRef& text) {
  const std::string_view rest = text.view();
  size_t plain = 0;
  while (plain < rest.size()) {
    const size_t size = std::min(rest.size() - plain, sizeof(uint64_t));
    // Groups that need no escapes are only counted here and then copied at once. From the first
    // other group on, the characters go one by one.
    if (MayNeedEscape(Pack(rest.data() + plain, size))) break;
    plain += size;
  }
  const bool isLong = rest.size() > kPiece;
  if (isLong && CutIfTooLong(plain)) return;
  Add(rest.substr(0, plain));
  for (; plain < rest.size(); plain += kPiece) {
    // Long values are checked before each piece, as escapes can make the text up to six times as
    // long.
    if (isLong && CutIfTooLong(0)) return;
    for (const char c : rest.substr(plain, kPiece)) AddEscaped(c);
  }
}

void CDCText::AddEscaped(char c) {
  if (static_cast<unsigned char>(c) >= ' ' && c != '"' && c != '\\') return Add(c);
  const char escape = EscapeOf(c);
  Add('\\');
  Add(escape);
  if (escape != 'u') return;
  Add("00");
  Add(static_cast<char>('0' + (c >> 4)));
  Add("0123456789abcdef"[c & 15]);
}

void CDCText::AddString(const StringRef& text) {
  Add('"');
  AddEscaped(text);
  Add('"');
}

void CDCText::AddBase64(const StringRef& bytes) {
  if (bytes.size() > kPiece && CutIfTooLong(bytes.size())) return;
  const auto length = static_cast<uint32_t>(bytes.size());
  uint32_t textLength = getEncodedLength(length);
  encodeBase64(reinterpret_cast<const uint8_t*>(bytes.data()), length,
               reinterpret_cast<uint8_t*>(Room(textLength)), &textLength);
  size_ += textLength;
}

void CDCText::AddBinary(const StringRef& bytes) {
  Add("{\"$binary\":\"");
  AddBase64(bytes);
  Add("\"}");
}

// ---- Numbers ------------------------------------------------------------------------------------

void CDCText::AddNumber(int64_t number) {
  // Room for the longest number is made first; only the characters written are counted.
  char* const begin = Room(kMaxNumber);
  size_ += static_cast<size_t>(std::to_chars(begin, begin + kMaxNumber, number).ptr - begin);
}
void CDCText::AddNumber(uint64_t number) {
  char* const begin = Room(kMaxNumber);
  size_ += static_cast<size_t>(std::to_chars(begin, begin + kMaxNumber, number).ptr - begin);
}

// The shortest text that stands for this number only, in the form of printf's "%g".
template <typename Real>
static void AddReal(Real number, CDCText* text) {
  // Sizes in this range are written plainly, others with an exponent: 0.5 stays 0.5, but 1e20
  // becomes 1e+20. JSON has no numbers for NaN and the infinities, so they are strings.
  constexpr Real kLeast = Real(1e-4), kMost = std::is_same_v<Real, float> ? 1e6 : 1e15;
  if (std::isnan(number)) return text->Add("\"NaN\"");
  if (std::isinf(number)) return text->Add(number > 0 ? "\"Infinity\"" : "\"-Infinity\"");
  const Real size = std::abs(number);
  const bool isPlain = size == 0 || (size >= kLeast && size < kMost);
  const auto form = isPlain ? std::chars_format::fixed : std::chars_format::scientific;
  char digits[kMaxNumber];
  text->Add({digits, std::to_chars(digits, std::end(digits), number, form).ptr});
}

// A megabyte of long ones takes about a second, and may have been stored in a few bytes.
void CDCText::AddDecimal(const DecimalValue& value) {
  constexpr size_t kLong = 256, kLongest = 64 << 10, kMost = 1 << 20;
  if (value.len > kLong) longDecimals_ += value.len;
  // Once set, this stays set. Sixteen decimals of length 65536 just reach kMost, and the
  // seventeenth cuts the text; a single longer one does so at once.
  isCut_ |= value.len > kLongest || longDecimals_ > kMost;
  if (!isCut_) Add(Decimal(&value).ToString());
}

// ---- Times --------------------------------------------------------------------------------------

// `zeros` are two characters.
static void PutTwoDigits(uint32_t number, char* zeros) {
  zeros[0] = static_cast<char>('0' + number / 10);
  zeros[1] = static_cast<char>('0' + number % 10);
}

// `days` since 1970. The library's functions don't support all years.
void CDCText::AddDay(int64_t days) {
  // Years begin in March here, so that leap days come last; eras have 400 years and begin in the
  // year 0.
  constexpr int kEra = 146097, kUntil1970 = 719468;
  // Whole eras are split off before the offset is added, so that it can't overflow. The remainder
  // is above -146097, so the sum is positive. Day 0 ends up in era 4 with day 135080, which is
  // year 369 and day 306 of it: 1970-01-01.
  int64_t era = days / kEra;
  int day = static_cast<int>(days % kEra) + kUntil1970;
  era += day / kEra;
  day %= kEra;
  const int year = (day - day / 1460 + day / 36524 - day / (kEra - 1)) / 365;
  day -= 365 * year + year / 4 - year / 100;
  // Five months from March on have 153 days, and so do the next five.
  const int month = (5 * day + 2) / 153;  // 0 is March
  // Months 10 and 11 are January and February, which belong to the next calendar year.
  AddNumber(400 * era + year + (month >= 10));
  char rest[] = "-00-00";
  PutTwoDigits(static_cast<uint32_t>(month < 10 ? month + 3 : month - 9), rest + 1);
  PutTwoDigits(static_cast<uint32_t>(day - (153 * month + 2) / 5 + 1), rest + 4);
  Add({rest, sizeof rest - 1});
}

// Counted from any day's midnight.
void CDCText::AddTimeOfDay(int64_t ms) {
  ms %= kMsInDay;
  // Times before the starting midnight count back from the end of the day: -1 gives 23:59:59.999.
  const auto left = static_cast<uint32_t>(ms < 0 ? ms + kMsInDay : ms);
  char text[] = "00:00:00.000";
  PutTwoDigits(left / 3600000, text);
  PutTwoDigits(left / 60000 % 60, text + 3);
  PutTwoDigits(left / 1000 % 60, text + 6);
  text[9] = static_cast<char>('0' + left % 1000 / 100);
  PutTwoDigits(left % 100, text + 10);
  Add({text, sizeof text - 1});
}

void CDCText::AddInterval(int64_t ms) {
  Add("P0Y0M");
  // Years and months stay 0, as their lengths vary: 90061000 ms give P0Y0M1DT1H1M1S.
  AddNumber(ms / kMsInDay);
  Add("DT");
  AddNumber(ms / 3600000 % 24);
  Add('H');
  AddNumber(ms / 60000 % 60);
  Add('M');
  AddNumber(ms / 1000 % 60);
  Add('S');
}

// ---- Values -------------------------------------------------------------------------------------

// The text that marks a value's type; empty for the types that JSON itself has.
static std::string_view TagOf(FIELDTYPE type) {
  switch (type) {
    case FIELD_TYPE_INT8:
      return R"({"$numberByte":)";
    case FIELD_TYPE_INT16:
      return R"({"$numberShort":)";
    case FIELD_TYPE_INT32:
      return R"({"$numberInt":)";
    case FIELD_TYPE_INT64:
      return R"({"$numberLong":)";
    case FIELD_TYPE_FLOAT:
      return R"({"$numberFloat":)";
    case FIELD_TYPE_DECIMAL:
      return R"({"$decimal":)";
    case FIELD_TYPE_DATE:
      return R"({"$dateDay":)";
    case FIELD_TYPE_TIME:
      return R"({"$time":)";
    case FIELD_TYPE_TIMESTAMP:
      return R"({"$date":)";
    case FIELD_TYPE_INTERVAL:
      return R"({"$interval":)";
    // Includes binary values, whose braces come from AddBinary(), and doubles, which are JSON's
    // plain numbers here.
    default:
      return {};
  }
}

void CDCText::AddValue(const DocValue& value) {
  const std::string_view tag = TagOf(value.GetType());
  Add(tag);
  AddUntagged(value);
  if (!tag.empty()) Add('}');
}

void CDCText::AddUntagged(const DocValue& v) {
  switch (v.GetType()) {
    case FIELD_TYPE_BOOL:
      return Add(v.value.v_bool ? "true" : "false");
    case FIELD_TYPE_UTF8:
      return AddString(v.value.v_utf8->Ref());
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
      // One function serves all widths, since the tag already tells the type.
      return AddNumber(v.INT64Value());
    case FIELD_TYPE_FLOAT:
      return AddReal(v.value.v_float, this);
    case FIELD_TYPE_DOUBLE:
      return AddReal(v.value.v_double, this);
    case FIELD_TYPE_DECIMAL:
      return AddDecimal(*v.value.v_decimal);
    case FIELD_TYPE_BINARY:
      return AddBinary(v.value.v_binary->Ref());
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      return AddTime(v);
    default:
      return Add("null");
  }
}

void CDCText::AddTime(const DocValue& v) {
  Add('"');
  if (v.GetType() == FIELD_TYPE_DATE) {
    AddDay(v.value.v_date);
  } else if (v.GetType() == FIELD_TYPE_TIME) {
    AddTimeOfDay(v.value.v_time);
  } else if (v.GetType() == FIELD_TYPE_INTERVAL) {
    AddInterval(v.value.v_interval);
  } else {
    const int64_t ms = v.value.v_timestamp;
    // Division rounds toward zero, so a time before 1970 that isn't a midnight needs one day less:
    // -1 is on day -1, 1969-12-31.
    AddDay(ms / kMsInDay - (ms % kMsInDay < 0));
    Add('T');
    AddTimeOfDay(ms);
    Add('Z');
  }
  Add('"');
}

}  // namespace vexa::fs
