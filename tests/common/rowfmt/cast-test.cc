/*
 * Checks which DocValues CastTo converts to which type, and the exact result or refusal for edge
 * values. A test builds its input with one of the fixture's makers, passes it to Cast and compares
 * the text that comes back. A refused cast shows as "none", a null value as "null". Inputs and
 * results live in the fixture's arena, which gtest creates anew for each test.
 */
#include "fs/common/rowfmt/cast.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "fs/common/arena.h"

namespace vexa::fs {
namespace {

using std::string;

constexpr int64_t kDay = 86400000;

class CastTest : public ::testing::Test {
 protected:
  // T is deduced from the setter and from the value, so both must agree exactly: SetInt8 needs
  // int8_t{-5}, as a plain -5 wouldn't compile.
  template <typename T>
  DocValue* Value(void (DocValue::*set)(T), T v) {
    DocValue* const value = DocValue::Alloc(&arena);
    (value->*set)(v);
    return value;
  }
  DocValue* Text(const char* s) {
    DocValue* const value = DocValue::Alloc(&arena);
    value->SetUtf8(&arena, s);
    return value;
  }
  DocValue* Binary(const char* s) {
    DocValue* const value = DocValue::Alloc(&arena);
    value->SetBinary(&arena, s, static_cast<uint32_t>(strlen(s)));
    return value;
  }
  DocValue* Long(int64_t v) { return Value(&DocValue::SetInt64, v); }
  DocValue* Double(double v) { return Value(&DocValue::SetDouble, v); }
  DocValue* Date(int64_t v) { return Value(&DocValue::SetDate, v); }
  DocValue* Time(int64_t v) { return Value(&DocValue::SetTime, v); }
  DocValue* Timestamp(int64_t v) { return Value(&DocValue::SetTimestamp, v); }

  // The new value as a text, or "none".
  string Cast(DocValue* v, SIndexInfo_CastType type, uint32_t maxSize = 100) {
    const DocValue* const c = CastTo(v, type, maxSize, &arena);
    // No result means that the cast isn't possible, which differs from a result whose type is
    // null.
    if (!c) return "none";
    switch (c->type) {
      case FIELD_TYPE_NULL:
        return "null";
      case FIELD_TYPE_UTF8:
        return string(c->value.v_utf8->Ref().view());
      case FIELD_TYPE_BOOL:
        return c->value.v_bool ? "true" : "false";
      case FIELD_TYPE_INT32:
        return std::to_string(c->value.v_int32);
      // std::to_string prints six decimals, so 1.25 is expected as "1.250000".
      case FIELD_TYPE_FLOAT:
      case FIELD_TYPE_DOUBLE:
        return std::to_string(c->DoubleValue());
      // Dates, times and timestamps are shown as their raw number of days or milliseconds.
      default:
        return std::to_string(c->value.v_int64);
    }
  }

  Arena arena{ArenaDbg::TagMisc};
};

TEST_F(CastTest, ToTexts) {
  const auto type = SIndexInfo_CastType_STRING;
  // maxSize counts a terminating byte: 3 leaves room for two digits, 1 for none, and with 0 there
  // is no result at all.
  EXPECT_EQ(Cast(Long(987), type, 3), "98");
  EXPECT_EQ(Cast(Long(987), type, 1), "");
  EXPECT_EQ(Cast(Long(987), type, 0), "none");
  EXPECT_EQ(Cast(Text("text"), type, 4), "tex");
  EXPECT_EQ(Cast(Binary("bytes"), type), "bytes");
  EXPECT_EQ(Cast(Value(&DocValue::SetInt8, int8_t{-5}), type), "-5");
  EXPECT_EQ(Cast(Value(&DocValue::SetFloat, 1.5f), type), "1.500000");
  EXPECT_EQ(Cast(Double(-0.1), type), "-0.1000000000000000");
  // A sign, 309 digits, the point and 16 decimals make 327.
  EXPECT_EQ(Cast(Double(-1e308), type, 500).size(), 327u);
  EXPECT_EQ(Cast(Value(&DocValue::SetBool, true), type), "true");
  EXPECT_EQ(Cast(Date(0), type), "1970-01-01");
  EXPECT_EQ(Cast(Date(-719529), type), "none") << "before the year 0";
  // Here the days still fit in 64 bits when counted in seconds, but the year is far out of range;
  // with INT64_MAX even that product overflows.
  EXPECT_EQ(Cast(Date(INT64_MAX / 86400), type), "none");
  EXPECT_EQ(Cast(Date(INT64_MAX), type), "none");
  EXPECT_EQ(Cast(Time(3723004), type), "01:02:03.004");
  // Times before 1970 must round down to the earlier day and second, not towards zero.
  EXPECT_EQ(Cast(Timestamp(-1), type), "1969-12-31T23:59:59.999Z");
  EXPECT_EQ(Cast(Timestamp(INT64_MIN), type), "none");
  EXPECT_EQ(Cast(Value(&DocValue::SetInterval, int64_t{1}), type), "none");
}

TEST_F(CastTest, ToNumbers) {
  const auto INT = SIndexInfo_CastType_INT, LONG = SIndexInfo_CastType_LONG;
  EXPECT_EQ(Cast(Text(" 42"), INT), "42");
  EXPECT_EQ(Cast(Binary("42"), INT), "42");
  EXPECT_EQ(Cast(Text("42abc"), INT), "none");
  EXPECT_EQ(Cast(Text(""), INT), "0");
  // A wider integer keeps its low 32 bits, so 2^32 + 1 becomes 1. A double out of range gives the
  // smallest integer instead, and a text out of range stops at the nearest limit.
  EXPECT_EQ(Cast(Long((int64_t{1} << 32) + 1), INT), "1");
  EXPECT_EQ(Cast(Double(-2.9), INT), "-2");
  EXPECT_EQ(Cast(Double(3e9), INT), "-2147483648");
  EXPECT_EQ(Cast(Double(3e9), LONG), "3000000000");
  EXPECT_EQ(Cast(Double(NAN), LONG), std::to_string(INT64_MIN));
  EXPECT_EQ(Cast(Text("99999999999999999999"), LONG), std::to_string(INT64_MAX));
  EXPECT_EQ(Cast(Value(&DocValue::SetBool, true), LONG), "1");
  EXPECT_EQ(Cast(Timestamp(1), LONG), "none");
  EXPECT_EQ(Cast(Text("1.25"), SIndexInfo_CastType_FLOAT), "1.250000");
  EXPECT_EQ(Cast(Long(3), SIndexInfo_CastType_DOUBLE), "3.000000");
  EXPECT_EQ(Cast(Value(&DocValue::SetBool, true), SIndexInfo_CastType_DOUBLE), "none");
}

TEST_F(CastTest, ToBooleans) {
  const auto type = SIndexInfo_CastType_BOOLEAN;
  EXPECT_EQ(Cast(Text("Yes"), type), "true");
  EXPECT_EQ(Cast(Text("OFF"), type), "false");
  EXPECT_EQ(Cast(Text("maybe"), type), "none");
  EXPECT_EQ(Cast(Binary("yes"), type), "none");
  // NaN counts as true, since it isn't equal to zero.
  EXPECT_EQ(Cast(Double(NAN), type), "true");
  EXPECT_EQ(Cast(Value(&DocValue::SetInt8, int8_t{0}), type), "false");
}

TEST_F(CastTest, ToTimes) {
  const auto DATE = SIndexInfo_CastType_DATE, TIME = SIndexInfo_CastType_TIME,
             TIMESTAMP = SIndexInfo_CastType_TIMESTAMP;
  EXPECT_EQ(Cast(Text("2020-02-29"), DATE), "18321");
  EXPECT_EQ(Cast(Text("1969-12-31"), DATE), "-1");
  EXPECT_EQ(Cast(Text("2020-02-29x"), DATE), "none");
  EXPECT_EQ(Cast(Text("-2147483648-01-01"), DATE), "none");
  EXPECT_EQ(Cast(Binary("2020-02-29"), DATE), "none");
  EXPECT_EQ(Cast(Timestamp(kDay - 1), DATE), "0");
  EXPECT_EQ(Cast(Timestamp(kDay), DATE), "1");
  // A long is taken as milliseconds, like a timestamp, not as a number of days.
  EXPECT_EQ(Cast(Long(kDay), DATE), "1");
  EXPECT_EQ(Cast(Value(&DocValue::SetInt16, int16_t{1}), DATE), "none");

  EXPECT_EQ(Cast(Text("10:20"), TIME), "37200000");
  // The digits after the point count milliseconds: 37230000 for 10:20:30, plus 5.
  EXPECT_EQ(Cast(Text("10:20:30.5"), TIME), "37230005");
  for (const char* const text : {"10:20:30", "10:20x", "10:20:", "10:20:30.5x", "10"}) {
    EXPECT_EQ(Cast(Text(text), TIME), "none") << text;
  }
  EXPECT_EQ(Cast(Date(7), TIME), "0");
  EXPECT_EQ(Cast(Timestamp(kDay + 5), TIME), "5");

  EXPECT_EQ(Cast(Text("1970-01-01T00:00:01.250Z"), TIMESTAMP), "1250");
  EXPECT_EQ(Cast(Binary("1970-01-01T00:00:01.250+01:00"), TIMESTAMP), "1250");
  EXPECT_EQ(Cast(Text("1969-12-31T23:59:59.0Z"), TIMESTAMP), "-1000");
  EXPECT_EQ(Cast(Text("1970-01-01T00:00:01.250"), TIMESTAMP), "none");
  // The year parses, but its milliseconds don't fit in 64 bits.
  EXPECT_EQ(Cast(Text("2000000000-01-01T00:00:00.0Z"), TIMESTAMP), "none");
  EXPECT_EQ(Cast(Date(1), TIMESTAMP), std::to_string(kDay));
  EXPECT_EQ(Cast(Date(INT64_MAX), TIMESTAMP), "none");
}

TEST_F(CastTest, WhatNeedsNoCastAndWhatHasNone) {
  DocValue* const number = Value(&DocValue::SetInt32, 5);
  // A value that already has the type comes back as the same pointer, and maxSize 0 doesn't
  // matter.
  EXPECT_EQ(CastTo(number, SIndexInfo_CastType_INT, 0, &arena), number);
  DocValue null;
  null.SetNull();
  EXPECT_EQ(Cast(&null, SIndexInfo_CastType_INT), "null");
  for (const auto type :
       {SIndexInfo_CastType_SHORT, SIndexInfo_CastType_BINARY, SIndexInfo_CastType_INTERVAL}) {
    // The target type is looked at before the null: a type without casts refuses even a null.
    EXPECT_EQ(Cast(&null, type), "none");
    EXPECT_EQ(Cast(number, type), "none");
  }
  const DecimalValue decimal = {};
  EXPECT_EQ(Cast(Value(&DocValue::SetDecimal, &decimal), SIndexInfo_CastType_STRING), "none");
}

}  // namespace
}  // namespace vexa::fs
