/*
 * Converts a document's value to the type of an index key. CastTo maps the index's type to a field
 * type, lets values of that type through unless they are texts, and otherwise has Cast pick the
 * converter for the target, which decides by the source's type. Converters return false for what
 * they can't convert, and CastTo turns that into null. Texts are read with C parsers, dates and
 * times with UTC calendar functions. No state is kept between calls; new values and their texts
 * live in the arena.
 */
#include "fs/common/rowfmt/cast.h"

#include <strings.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "fs/common/arena.h"
#include "fs/common/vexa_localtime.h"

namespace vexa::fs {
namespace {

constexpr int64_t kSecondsPerDay = 86400;

bool IsText(const DocValue& v) { return v.type == FIELD_TYPE_UTF8 || v.type == FIELD_TYPE_BINARY; }
bool IsInteger(const DocValue& v) {
  return v.type >= FIELD_TYPE_INT8 && v.type <= FIELD_TYPE_INT64;
}
bool IsFloating(const DocValue& v) {
  return v.type == FIELD_TYPE_FLOAT || v.type == FIELD_TYPE_DOUBLE;
}
// Wide enough to be a time in milliseconds.
bool IsMilliseconds(const DocValue& v) {
  return v.type == FIELD_TYPE_INT32 || v.type == FIELD_TYPE_INT64;
}

// A text ends at its first NUL.
std::string TextOf(const DocValue& v) {
  const StringRef text = v.value.v_utf8->Ref();
  return text.empty() ? "" : std::string(text.data(), strnlen(text.data(), text.size()));
}

// All of the text has to be a number; none is 0.
template <typename T, typename Parse>
bool ParseNumber(const DocValue& v, Parse parse, T* out) {
  const std::string text = TextOf(v);
  // The parser leaves end at the first character it didn't use, so "12x" fails. An empty text
  // leaves it at the NUL, with 0 as the number. Too large an integer isn't an error here: strtol
  // stops at the limits of long.
  char* end;
  *out = parse(text.c_str(), &end);
  return *end == '\0';
}
bool ParseInteger(const DocValue& v, int64_t* out) {
  return ParseNumber(v, [](const char* s, char** end) { return strtol(s, end, 10); }, out);
}

// A number that doesn't fit becomes the lowest one, as processors convert it. Stored keys rely on
// that.
template <typename T>
T Truncate(double d) {
  // For int32_t the limit is 2147483648.0, which a double holds exactly, unlike the largest
  // int64_t. -2147483648.9 still fits after trunc, 2147483648.0 doesn't, and NaN fails both
  // comparisons; a plain cast of the last two would be undefined.
  const double limit = std::ldexp(1.0, sizeof(T) * 8 - 1);
  const double whole = std::trunc(d);
  return whole >= -limit && whole < limit ? static_cast<T>(whole) : std::numeric_limits<T>::min();
}

// Years before 0 have no text.
bool BreakDown(int64_t seconds, tm* out) {
  *out = {};
  vexa_localtime_r("UTC", &seconds, out);
  return out->tm_mday != 0 && out->tm_year >= -1900;
}

// Seconds since 1970 of a date with a month from 1 on.
bool ToSeconds(tm date, int64_t* seconds) {
  // tm counts years from 1900 and months from 0. The builtins catch parsed numbers near INT_MIN,
  // where a plain subtraction would overflow.
  if (__builtin_sub_overflow(date.tm_year, 1900, &date.tm_year) ||
      __builtin_sub_overflow(date.tm_mon, 1, &date.tm_mon)) {
    return false;
  }
  date.tm_isdst = -1;
  date.tm_wday = -1;  // is set on success; the result alone doesn't tell
  *seconds = vexa_mktime("UTC", &date);
  return date.tm_wday != -1;
}

// The length of the text, or -1.
int Print(const DocValue& v, char* out, size_t size) {
  int64_t seconds = v.value.v_int64 / 1000, midnight;
  int ms = static_cast<int>(v.value.v_int64 % 1000);
  // Division rounds toward zero, so times before 1970 need a borrow: -1 ms is first 0 s and -1 ms,
  // then -1 s and 999 ms, and prints as 23:59:59.999. Only TIME and TIMESTAMP use these two.
  if (ms < 0) {
    --seconds;
    ms += 1000;
  }
  tm t;
  switch (v.type) {
    case FIELD_TYPE_BOOL:
      return snprintf(out, size, "%s", v.value.v_bool ? "true" : "false");
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
      return snprintf(out, size, "%ld", v.INT64Value());
    case FIELD_TYPE_FLOAT:
      return snprintf(out, size, "%.6f", v.value.v_float);
    case FIELD_TYPE_DOUBLE:
      return snprintf(out, size, "%.16f", v.value.v_double);
    case FIELD_TYPE_DATE:
      if (__builtin_mul_overflow(v.value.v_date, kSecondsPerDay, &midnight)) return -1;
      if (!BreakDown(midnight, &t)) return -1;
      return snprintf(out, size, "%04ld-%02d-%02d", t.tm_year + 1900L, t.tm_mon + 1, t.tm_mday);
    case FIELD_TYPE_TIME:
      if (!BreakDown(seconds, &t)) return -1;
      return snprintf(out, size, "%02d:%02d:%02d.%03d", t.tm_hour, t.tm_min, t.tm_sec, ms);
    case FIELD_TYPE_TIMESTAMP:
      if (!BreakDown(seconds, &t)) return -1;
      return snprintf(out, size, "%04ld-%02d-%02dT%02d:%02d:%02d.%03dZ", t.tm_year + 1900L,
                      t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec, ms);
    default:
      return -1;
  }
}

bool ToString(const DocValue& v, uint32_t maxSize, Arena* arena, DocValue* out) {
  // maxSize counts one byte more than the text may have: with 5, "false" becomes "fals", and with
  // 1 it becomes empty. 0 has to fail here, or maxSize - 1 below would wrap to the largest
  // uint32_t and cut nothing.
  if (maxSize == 0) return false;
  char buf[400];  // the longest double has 326 characters
  StringRef text;
  if (IsText(v)) {
    text = v.value.v_utf8->Ref();
    text.size_ = text.empty() ? 0 : strnlen(text.data(), text.size());
  } else {
    const int len = Print(v, buf, sizeof buf);
    if (len < 0) return false;
    text = {buf, static_cast<size_t>(len)};
  }
  text.size_ = std::min<size_t>(text.size(), maxSize - 1);
  StringRef copy;
  copy.CopyMem(text, arena);
  out->SetUtf8(arena, copy);
  return true;
}

bool ToLong(const DocValue& v, int64_t* out) {
  if (IsText(v)) return ParseInteger(v, out);
  if (v.type == FIELD_TYPE_BOOL) {
    *out = v.value.v_bool;
  } else if (IsInteger(v)) {
    *out = v.INT64Value();
  } else if (IsFloating(v)) {
    *out = Truncate<int64_t>(v.DoubleValue());
  } else {
    return false;
  }
  return true;
}

bool ToInt(const DocValue& v, int32_t* out) {
  // Integers and texts keep their low 32 bits, so 3000000000 becomes -1294967296. Floating values
  // are converted again from the double, since going through int64_t would give that result too,
  // where 3e9 has to become the lowest int32_t.
  int64_t wide = 0;
  if (!ToLong(v, &wide)) return false;
  *out = IsFloating(v) ? Truncate<int32_t>(v.DoubleValue()) : static_cast<int32_t>(wide);
  return true;
}

bool ToDouble(const DocValue& v, double* out) {
  if (IsText(v)) return ParseNumber(v, strtod, out);
  if (!v.IsNumber()) return false;
  *out = v.DoubleValue();
  return true;
}

bool ToBool(const DocValue& v, bool* out) {
  if (v.IsNumber()) {
    *out = v.DoubleValue() != 0;
    return true;
  }
  if (v.type != FIELD_TYPE_UTF8) return false;
  const std::string text = TextOf(v);
  // The whole text has to match, regardless of case. An empty text matches neither list and can't
  // be converted, whereas it is 0 for numbers.
  for (const char* const yes : {"true", "yes", "on", "y", "t", "1"}) {
    if (strcasecmp(text.c_str(), yes) == 0) return *out = true;
  }
  for (const char* const no : {"false", "no", "off", "n", "f", "0"}) {
    if (strcasecmp(text.c_str(), no) == 0) {
      *out = false;
      return true;
    }
  }
  return false;
}

bool ToDate(const DocValue& v, int64_t* days) {
  if (v.type == FIELD_TYPE_TIMESTAMP || IsMilliseconds(v)) {
    const int64_t ms = v.type == FIELD_TYPE_TIMESTAMP ? v.value.v_timestamp : v.INT64Value();
    *days = timestamp_to_date(ms, "UTC");
    return true;
  }
  if (v.type != FIELD_TYPE_UTF8) return false;
  tm date = {};
  char rest;
  int64_t seconds;
  // The %c catches anything after the day: "2024-01-15x" yields 4 conversions and fails. The time
  // of day is 0, so the seconds divide evenly by a day, also before 1970: "1969-12-31" is -86400
  // s, day -1.
  if (sscanf(TextOf(v).c_str(), "%d-%d-%d%c", &date.tm_year, &date.tm_mon, &date.tm_mday, &rest) !=
          3 ||
      !ToSeconds(date, &seconds)) {
    return false;
  }
  *days = seconds / kSecondsPerDay;
  return true;
}

// hh:mm or hh:mm:ss.ms, where ms is a number of milliseconds.
bool ParseTime(const std::string& text, int64_t* out) {
  int h, m, s = 0, ms = 0, shortEnd = -1, end = -1;
  const char* const t = text.c_str();
  // %n stores how far the scan came and isn't counted in n. "12:30" gives 2, while "12:30:15"
  // gives 3 and is refused. The digits after the dot are a count, not a fraction: "12:30:15.5" is
  // 45015005 ms.
  const int n = sscanf(t, "%d:%d%n:%d.%d%n", &h, &m, &shortEnd, &s, &ms, &end);
  if (!(n == 2 && t[shortEnd] == '\0') && !(n == 4 && t[end] == '\0')) return false;
  // The numbers' ranges aren't checked, and they overflow as in stored keys.
  const uint32_t seconds = h * 3600u + m * 60u + s;
  *out = static_cast<int32_t>(seconds * 1000u + ms);
  return true;
}

bool ToTime(const DocValue& v, int64_t* ms) {
  if (v.type == FIELD_TYPE_UTF8) return ParseTime(TextOf(v), ms);
  if (IsMilliseconds(v)) {
    *ms = v.INT64Value();
  } else if (v.type == FIELD_TYPE_TIMESTAMP) {
    *ms = timestamp_to_time(v.value.v_timestamp, "UTC");
  } else if (v.type == FIELD_TYPE_DATE) {
    *ms = 0;
  } else {
    return false;
  }
  return true;
}

// There has to be a zone after the milliseconds, but it is always treated as UTC.
bool ParseTimestamp(const std::string& text, int64_t* out) {
  tm t = {};
  int ms;
  char zone;
  int64_t seconds;
  // The eighth conversion is the zone's first character; what follows it isn't looked at. The
  // milliseconds can't be left out, and ".5" means 5 of them.
  return sscanf(text.c_str(), "%d-%d-%dT%d:%d:%d.%d%c", &t.tm_year, &t.tm_mon, &t.tm_mday,
                &t.tm_hour, &t.tm_min, &t.tm_sec, &ms, &zone) == 8 &&
         ToSeconds(t, &seconds) && !__builtin_mul_overflow(seconds, 1000, out) &&
         !__builtin_add_overflow(*out, ms, out);
}

bool ToTimestamp(const DocValue& v, int64_t* ms) {
  if (IsText(v)) return ParseTimestamp(TextOf(v), ms);
  if (v.type == FIELD_TYPE_DATE) {
    return !__builtin_mul_overflow(v.value.v_date, kSecondsPerDay * 1000, ms);
  }
  if (!IsMilliseconds(v)) return false;
  *ms = v.INT64Value();
  return true;
}

FIELDTYPE TypeOf(SIndexInfo_CastType castType) {
  switch (castType) {
    case SIndexInfo_CastType_STRING:
      return FIELD_TYPE_UTF8;
    case SIndexInfo_CastType_INT:
      return FIELD_TYPE_INT32;
    case SIndexInfo_CastType_LONG:
      return FIELD_TYPE_INT64;
    case SIndexInfo_CastType_FLOAT:
      return FIELD_TYPE_FLOAT;
    case SIndexInfo_CastType_DOUBLE:
      return FIELD_TYPE_DOUBLE;
    case SIndexInfo_CastType_BOOLEAN:
      return FIELD_TYPE_BOOL;
    case SIndexInfo_CastType_DATE:
      return FIELD_TYPE_DATE;
    case SIndexInfo_CastType_TIME:
      return FIELD_TYPE_TIME;
    case SIndexInfo_CastType_TIMESTAMP:
      return FIELD_TYPE_TIMESTAMP;
    default:
      return FIELD_TYPE_EOD;
  }
}

bool Cast(const DocValue& v, FIELDTYPE type, uint32_t maxTextSize, Arena* arena, DocValue* out) {
  out->type = type;
  auto& to = out->value;
  double d;
  switch (type) {
    case FIELD_TYPE_UTF8:
      return ToString(v, maxTextSize, arena, out);
    case FIELD_TYPE_INT32:
      return ToInt(v, &to.v_int32);
    case FIELD_TYPE_INT64:
      return ToLong(v, &to.v_int64);
    case FIELD_TYPE_FLOAT:
      if (!ToDouble(v, &d)) return false;
      to.v_float = static_cast<float>(d);
      return true;
    case FIELD_TYPE_DOUBLE:
      return ToDouble(v, &to.v_double);
    case FIELD_TYPE_BOOL:
      return ToBool(v, &to.v_bool);
    case FIELD_TYPE_DATE:
      return ToDate(v, &to.v_date);
    case FIELD_TYPE_TIME:
      return ToTime(v, &to.v_time);
    // Only TIMESTAMP is left, since TypeOf gives no other type and CastTo has dealt with EOD.
    default:
      return ToTimestamp(v, &to.v_timestamp);
  }
}

}  // namespace

DocValue* CastTo(DocValue* value, SIndexInfo_CastType castType, uint32_t castStringLength,
                 Arena* arena) {
  const FIELDTYPE type = TypeOf(castType);
  if (type == FIELD_TYPE_EOD) return nullptr;
  // A text goes on even when it has the type already, since it may have to be cut.
  if (value->type == type && type != FIELD_TYPE_UTF8) return value;
  // Built here first, so that a failed cast, which may leave it half set, never reaches the
  // caller.
  DocValue result;
  result.SetNull();
  if (value->type != FIELD_TYPE_NULL && !Cast(*value, type, castStringLength, arena, &result)) {
    return nullptr;
  }
  return arena->New<DocValue>(result);
}

}  // namespace vexa::fs
