// The typed values of documents. Values, and the records and bytes that they point to, live in
// arenas or belong to the caller: they are never freed one by one.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/common/decimal.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class Document;

// Types of values, as they are stored.
enum FIELDTYPE {
  FIELD_TYPE_EOD,  // no value yet; in a serialized document the end of a map or array
  FIELD_TYPE_NULL,
  FIELD_TYPE_BOOL,
  FIELD_TYPE_UTF8,
  FIELD_TYPE_INT8,
  FIELD_TYPE_INT16,
  FIELD_TYPE_INT32,
  FIELD_TYPE_INT64,
  FIELD_TYPE_FLOAT,
  FIELD_TYPE_DOUBLE,
  FIELD_TYPE_DECIMAL,
  FIELD_TYPE_DATE,       // int64_t, days since 1970
  FIELD_TYPE_TIME,       // int64_t, milliseconds since midnight
  FIELD_TYPE_TIMESTAMP,  // int64_t, milliseconds since 1970
  FIELD_TYPE_INTERVAL,
  FIELD_TYPE_BINARY,
  FIELD_TYPE_DOCUMENT,  // a map of named fields
  FIELD_TYPE_ARRAY,
};
constexpr int kNumFieldTypes = FIELD_TYPE_ARRAY + 1;

// What a value in an update does to the field.
enum OPTYPE {
  OP_NONE,
  OP_SET_OR_REPLACE,
  OP_SET,
  OP_DELETE,
  OP_APPEND,
  OP_INCREMENT,
  OP_MERGE,
};

struct StringValue {
  const uint8_t* data;  // UTF-8, without a final NUL; may be null when len is 0
  uint32_t len;

  StringRef Ref() const { return {reinterpret_cast<const char*>(data), len}; }
};
using BinaryValue = StringValue;

class DocValue {
 public:
  static DocValue* Alloc(Arena* arena);

  // Setters keep pointers to the bytes that they are given, which have to last.
  void Init() { type = FIELD_TYPE_EOD; }
  void SetNull() { type = FIELD_TYPE_NULL; }
  void SetBool(bool v) { Set(FIELD_TYPE_BOOL, &value.v_bool, v); }
  void SetUtf8(Arena* arena, const StringRef& s);
  void SetUtf8(const StringValue* s) { Set(FIELD_TYPE_UTF8, &value.v_utf8, s); }
  void SetInt8(int8_t v) { Set(FIELD_TYPE_INT8, &value.v_int8, v); }
  void SetInt16(int16_t v) { Set(FIELD_TYPE_INT16, &value.v_int16, v); }
  void SetInt32(int32_t v) { Set(FIELD_TYPE_INT32, &value.v_int32, v); }
  void SetInt64(int64_t v) { Set(FIELD_TYPE_INT64, &value.v_int64, v); }
  void SetFloat(float v) { Set(FIELD_TYPE_FLOAT, &value.v_float, v); }
  void SetDouble(double v) { Set(FIELD_TYPE_DOUBLE, &value.v_double, v); }
  void SetDecimal(const DecimalValue* v) { Set(FIELD_TYPE_DECIMAL, &value.v_decimal, v); }
  void SetDate(int64_t days) { Set(FIELD_TYPE_DATE, &value.v_date, days); }
  void SetTime(int64_t ms) { Set(FIELD_TYPE_TIME, &value.v_time, ms); }
  void SetTimestamp(int64_t ms) { Set(FIELD_TYPE_TIMESTAMP, &value.v_timestamp, ms); }
  void SetInterval(int64_t v) { Set(FIELD_TYPE_INTERVAL, &value.v_interval, v); }
  void SetBinary(Arena* arena, const void* bytes, uint32_t len);
  void SetBinary(const BinaryValue* v) { Set(FIELD_TYPE_BINARY, &value.v_binary, v); }
  void SetDocument(Document* doc) { Set(FIELD_TYPE_DOCUMENT, &value.v_doc, doc); }
  void SetArray(Document* array) { Set(FIELD_TYPE_ARRAY, &value.v_doc, array); }

  FIELDTYPE GetType() const { return type; }
  bool IsArray() const { return type == FIELD_TYPE_ARRAY; }
  bool IsDocument() const { return type == FIELD_TYPE_DOCUMENT || type == FIELD_TYPE_ARRAY; }
  bool IsNumber() const { return type >= FIELD_TYPE_INT8 && type <= FIELD_TYPE_DOUBLE; }
  bool IsDecimal() const { return type == FIELD_TYPE_DECIMAL; }

  // Getters are only for values of their types, which callers check first. Calling another one is a
  // programming error and ends the process.
  bool BoolValue() const;
  int64_t INT64Value() const;  // all integers
  double DoubleValue() const;  // all numbers except decimals
  int64_t DateValue() const;
  int64_t TimeValue() const;
  int64_t TimestampValue() const;
  void GetStringValue(StringValue& out) const;
  void GetBinaryValue(BinaryValue& out) const;
  Document* GetDocument() const;

  // A copy that shares nothing with this value.
  DocValue* CopyToArena(Arena* newArena) const;

  bool IsComparable() const { return type >= FIELD_TYPE_BOOL && type <= FIELD_TYPE_BINARY; }
  bool IsComparableTo(const DocValue* other) const;
  // Below 0 when this value sorts first. Only for comparable values.
  int CompareTo(const DocValue* other) const;
  int CompareNumber(const DocValue* other) const;
  int CompareDecimal(const DocValue* other) const;
  // Numbers of different types are equal when their values are.
  bool Equals(const DocValue* other) const;
  bool StronglyEquals(const DocValue* other) const {
    return other && type == other->type && Equals(other);
  }

  FIELDTYPE type = FIELD_TYPE_EOD;
  OPTYPE opType = OP_NONE;
  union {
    bool v_bool;
    const StringValue* v_utf8;
    int8_t v_int8;
    int16_t v_int16;
    int32_t v_int32;
    int64_t v_int64 = 0;
    float v_float;
    double v_double;
    const DecimalValue* v_decimal;
    int64_t v_date;
    int64_t v_time;
    int64_t v_timestamp;
    int64_t v_interval;
    const BinaryValue* v_binary;
    Document* v_doc;
  } value;

 private:
  template <typename T, typename V>
  void Set(FIELDTYPE t, T* field, V v) {
    type = t;
    *field = v;
  }
};

// The name that records and clients use for values.
using JsonValue = DocValue;
JsonValue* JsonValueAlloc(Arena* arena);

}  // namespace vexa::fs
