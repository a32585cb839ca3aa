/*
 * Holds the reading, copying and comparing of DocValue, a type tag with a union that has either
 * the value itself or a pointer to a record. The tag decides which union member may be read, so
 * getters check it and end the process on a mismatch. CopyToArena follows the pointers, down into
 * nested documents. Equals takes two values of whatever types, while CompareTo expects a pair that
 * IsComparableTo accepts.
 */
#include "fs/common/rowfmt/docvalue.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "fs/common/arena.h"
#include "fs/common/decimal.h"
#include "fs/common/rowfmt/document.h"

namespace vexa::fs {
namespace {

void Require(bool accepted, const char* getter, FIELDTYPE type) {
  if (accepted) return;
  fprintf(stderr, "DocValue: %s of a value of type %d\n", getter, type);
  abort();
}

template <typename T>
int Order(T a, T b) {  // NaN is equal to all
  return a < b ? -1 : b < a;
}

// The bytes decide first and the length only breaks a tie: for ab and abc the 2 common bytes are
// equal, and Order(2, 3) gives -1. The data of an empty value may be null, so memcmp isn't called
// without common bytes.
int OrderOfBytes(const StringValue& a, const StringValue& b) {
  const uint32_t common = std::min(a.len, b.len);
  const int d = common ? memcmp(a.data, b.data, common) : 0;
  return d ? d : Order(a.len, b.len);
}

template <typename T>
const T* CopyBytes(const T* bytes, uint32_t len, Arena* arena) {
  if (len == 0) return nullptr;
  return static_cast<const T*>(memcpy(arena->Allocate(len), bytes, len));
}

}  // namespace

DocValue* DocValue::Alloc(Arena* arena) { return arena->New<DocValue>(); }
JsonValue* JsonValueAlloc(Arena* arena) { return DocValue::Alloc(arena); }

// Only the record is new in the arena; it points to the bytes of s. The length is capped because a
// plain cast would turn 2^32 + 5 into 5, and that short text could be written.
void DocValue::SetUtf8(Arena* arena, const StringRef& s) {
  // Longer text isn't cut: no document that holds this much can be written.
  const uint32_t len = static_cast<uint32_t>(std::min<size_t>(s.size(), UINT32_MAX));
  SetUtf8(arena->New<StringValue>(StringValue{reinterpret_cast<const uint8_t*>(s.data()), len}));
}

void DocValue::SetBinary(Arena* arena, const void* bytes, uint32_t len) {
  SetBinary(arena->New<BinaryValue>(BinaryValue{static_cast<const uint8_t*>(bytes), len}));
}

bool DocValue::BoolValue() const {
  Require(type == FIELD_TYPE_BOOL, "BoolValue", type);
  return value.v_bool;
}

// Each case reads the member of its own type, because Set writes no other: after SetInt8 the upper
// bytes of v_int64 may be left from an earlier value.
int64_t DocValue::INT64Value() const {
  switch (type) {
    case FIELD_TYPE_INT8:
      return value.v_int8;
    case FIELD_TYPE_INT16:
      return value.v_int16;
    case FIELD_TYPE_INT32:
      return value.v_int32;
    default:
      Require(type == FIELD_TYPE_INT64, "INT64Value", type);
      return value.v_int64;
  }
}

double DocValue::DoubleValue() const {
  if (type == FIELD_TYPE_DOUBLE) return value.v_double;
  if (type == FIELD_TYPE_FLOAT) return value.v_float;
  return static_cast<double>(INT64Value());
}

int64_t DocValue::DateValue() const {
  Require(type == FIELD_TYPE_DATE, "DateValue", type);
  return value.v_date;
}

int64_t DocValue::TimeValue() const {
  Require(type == FIELD_TYPE_TIME, "TimeValue", type);
  return value.v_time;
}

int64_t DocValue::TimestampValue() const {
  Require(type == FIELD_TYPE_TIMESTAMP, "TimestampValue", type);
  return value.v_timestamp;
}

void DocValue::GetStringValue(StringValue& out) const {
  Require(type == FIELD_TYPE_UTF8, "GetStringValue", type);
  out = *value.v_utf8;
}

void DocValue::GetBinaryValue(BinaryValue& out) const {
  Require(type == FIELD_TYPE_BINARY, "GetBinaryValue", type);
  out = *value.v_binary;
}

Document* DocValue::GetDocument() const {
  Require(IsDocument(), "GetDocument", type);
  return value.v_doc;
}

DocValue* DocValue::CopyToArena(Arena* newArena) const {
  // This takes over the type, opType and plain values. The branches below then replace the
  // pointers, which still lead to the old memory.
  DocValue* const copy = newArena->New<DocValue>(*this);
  if (type == FIELD_TYPE_UTF8 || type == FIELD_TYPE_BINARY) {
    StringValue* const v = newArena->New<StringValue>(*value.v_utf8);
    v->data = CopyBytes(v->data, v->len, newArena);
    copy->value.v_utf8 = v;
  } else if (type == FIELD_TYPE_DECIMAL) {
    DecimalValue* const v = newArena->New<DecimalValue>(*value.v_decimal);
    v->data = CopyBytes(v->data, v->len, newArena);
    copy->value.v_decimal = v;
  } else if (IsDocument()) {
    copy->value.v_doc = value.v_doc->CopyToArena(newArena);
  }
  return copy;
}

bool DocValue::IsComparableTo(const DocValue* other) const {
  if (!IsComparable()) return false;
  return !other || type == other->type || (IsNumber() && other->IsNumber());
}

// The other value is read by this value's type without a check, so except for numbers both types
// must be the same. Null sorts first.
int DocValue::CompareTo(const DocValue* other) const {
  if (!other) return 1;
  switch (type) {
    case FIELD_TYPE_BOOL:
      return Order(value.v_bool, other->value.v_bool);
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY:
      return OrderOfBytes(*value.v_utf8, *other->value.v_utf8);
    case FIELD_TYPE_DECIMAL:
      return CompareDecimal(other);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      return Order(value.v_int64, other->value.v_int64);
    default:
      Require(IsNumber(), "CompareTo", type);
      return CompareNumber(other);
  }
}

int DocValue::CompareNumber(const DocValue* other) const {
  const auto isFloating = [](const DocValue* v) { return v->type >= FIELD_TYPE_FLOAT; };
  // Two integers are compared as int64_t, because as doubles 2^53 and 2^53 + 1 would be equal.
  if (isFloating(this) || isFloating(other)) return Order(DoubleValue(), other->DoubleValue());
  return Order(INT64Value(), other->INT64Value());
}

int DocValue::CompareDecimal(const DocValue* other) const {
  const Decimal a(value.v_decimal), b(other->value.v_decimal);
  return a.CompareTo(&b, nullptr);
}

// Numbers come first, so that an INT8 of 5 equals a DOUBLE of 5.0. The rest need the same type
// before the unions are read, so a map never equals an array.
bool DocValue::Equals(const DocValue* other) const {
  if (!other) return false;
  if (IsNumber()) return other->IsNumber() && CompareNumber(other) == 0;
  if (type != other->type) return false;
  if (IsDocument()) return value.v_doc->Equals(other->value.v_doc);
  return type <= FIELD_TYPE_NULL || (IsComparable() && CompareTo(other) == 0);
}

}  // namespace vexa::fs
