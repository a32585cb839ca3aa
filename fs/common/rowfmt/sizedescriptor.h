// How the lengths inside serialized documents are stored: small ones in a few bits of one byte,
// others in 1 to 4 bytes after it.
#pragma once

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/docvalue.h"

namespace vexa::fs {

// How many bytes hold `n`: 1, 2 or 4; in the second function also 8.
inline uint32_t BytesFor32(uint32_t n) { return n < 1u << 8 ? 1 : n < 1u << 16 ? 2 : 4; }
inline uint32_t BytesFor64(uint64_t n) {
  return n > UINT32_MAX ? 8 : BytesFor32(static_cast<uint32_t>(n));
}

// The length of an element's name, and that of its value if the type doesn't determine it. The
// first byte has the value's length in its high bits and the name's in the others.
class KeyValueSizeDescriptor {
 public:
  // `valueBits`: how many bits belong to the value.
  KeyValueSizeDescriptor(uint32_t valueBits, uint32_t keySize, uint32_t valueSize)
      : valueBits_(valueBits),
        key_(valueBits == 8 ? Field{} : Field(keySize, 8 - valueBits)),
        value_(valueBits <= 1 ? Field{static_cast<uint8_t>(valueSize)}
                              : Field(valueSize, valueBits)) {}

  static uint32_t ValueBits(FIELDTYPE type, bool isArrayElement) {
    if (isArrayElement) return 8;
    if (type == FIELD_TYPE_BOOL) return 1;  // the value itself
    return type == FIELD_TYPE_NULL || (type >= FIELD_TYPE_INT8 && type <= FIELD_TYPE_DOUBLE) ? 0
                                                                                             : 4;
  }

  uint32_t GetSerializedSize() const { return 1 + key_.extra + value_.extra; }
  uint32_t FirstByte() const {
    return (uint32_t{value_.bits} << (8 - valueBits_) | key_.bits) & 0xff;
  }
  void Serialize(ByteWriter* w) const {
    w->WriteByte(static_cast<uint8_t>(FirstByte()));
    if (key_.extra) w->WriteUint(key_.size, key_.extra);
    if (value_.extra) w->WriteUint(value_.size, value_.extra);
  }
  static uint32_t Deserialize(uint32_t valueBits, ByteReader* r, uint32_t* keySize,
                              uint32_t* valueSize) {
    uint8_t b;
    if (const uint32_t err = r->ReadUint(&b)) return err;
    const uint32_t keyBits = 8 - valueBits;
    *keySize = b & ((1u << keyBits) - 1);
    *valueSize = static_cast<uint32_t>(b) >> keyBits;
    if (*keySize > Limit(keyBits)) {
      if (const uint32_t err = r->ReadUint(keySize, *keySize - Limit(keyBits))) return err;
    }
    if (valueBits > 1 && *valueSize > Limit(valueBits)) {
      return r->ReadUint(valueSize, *valueSize - Limit(valueBits));
    }
    return 0;
  }

 private:
  // The largest size that fits into `bits` bits. The four numbers above it tell how many bytes
  // follow.
  static constexpr uint32_t Limit(uint32_t bits) { return (1u << bits) - 5; }

  struct Field {
    uint8_t bits = 0;
    uint8_t extra = 0;
    uint32_t size = 0;

    Field() = default;
    explicit Field(uint8_t b) : bits(b) {}
    Field(uint32_t s, uint32_t numBits) : bits(static_cast<uint8_t>(s)), size(s) {
      if (s <= Limit(numBits)) return;
      extra = static_cast<uint8_t>(BytesFor32(s));
      bits = static_cast<uint8_t>(Limit(numBits) + extra);
    }
  };

  uint32_t valueBits_;
  Field key_, value_;
};

// The bytes of a decimal.
struct DecimalSizeDescriptor {
  static size_t GetSerializedSize(const DecimalValue& v);
  static void Serialize(const DecimalValue& v, ByteWriter* w);
  // *v points into the reader's buffer.
  static uint32_t Deserialize(ByteReader* r, DecimalValue* v);
};

}  // namespace vexa::fs
