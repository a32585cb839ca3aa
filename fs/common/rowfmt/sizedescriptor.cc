/*
 * Stores decimals and array indexes in few bytes: a first byte with codes for the widths, then the
 * fields in just those widths. For each kind, the size method, the writer and the parser repeat
 * the same decisions, so a change to one needs the same change in the others. Times inside an
 * array index are left to TimeCodes, which stores them relative to the row's time.
 */
#include "fs/common/rowfmt/sizedescriptor.h"

#include <cstring>

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {
namespace {

// The length has four bits in the first byte, so 0 to 14 fit there and 15 is free as a mark.
constexpr uint32_t kLongDecimal = 15;  // a length of its own follows
constexpr uint32_t kWidths[4] = {0, 1, 2, 4};

// The bytes of an associative index: a byte with a set bit, the codes of index_ and the length of
// uniq_; index_; uniq_. This code says that a length of another kind follows, behind its own
// length.
constexpr uint32_t kExplicitUniqSize = 3;

// Has to agree with BytesFor32, which sets how many bytes are written, while readers go by this
// code and kWidths. 0 takes one byte, 300 takes two.
uint32_t WidthCode(uint32_t n) { return n < 1u << 8 ? 1 : n < 1u << 16 ? 2 : 3; }

}  // namespace

size_t DecimalSizeDescriptor::GetSerializedSize(const DecimalValue& v) {
  return 1 + (v.len < kLongDecimal ? 0 : sizeof v.len) + BytesFor32(v.precision) +
         BytesFor32(v.scale) + size_t{v.len};
}

void DecimalSizeDescriptor::Serialize(const DecimalValue& v, ByteWriter* w) {
  const bool isLong = v.len >= kLongDecimal;
  // A length of 5, scale 2 and precision 10 give 0x55. The precision's bytes come first all the
  // same, then the scale's.
  w->WriteByte(static_cast<uint8_t>((isLong ? kLongDecimal : v.len) << 4 | WidthCode(v.scale) << 2 |
                                    WidthCode(v.precision)));
  if (isLong) w->WriteUint(v.len, sizeof v.len);
  w->WriteUint(v.precision, BytesFor32(v.precision));
  w->WriteUint(v.scale, BytesFor32(v.scale));
  w->WriteBytes(v.data, v.len);
}

uint32_t DecimalSizeDescriptor::Deserialize(ByteReader* r, DecimalValue* v) {
  uint8_t b;
  if (const uint32_t err = r->ReadUint(&b)) return err;
  v->len = b >> 4;
  if (v->len == kLongDecimal) {
    if (const uint32_t err = r->ReadUint(&v->len)) return err;
  }
  if (const uint32_t err = r->ReadUint(&v->precision, kWidths[b & 3])) return err;
  if (const uint32_t err = r->ReadUint(&v->scale, kWidths[b >> 2 & 3])) return err;
  v->data = reinterpret_cast<const int8_t*>(r->ReadGetDataPtrForSize(v->len));
  if (v->data) return 0;
  // With too few bytes left, the value is made empty, so that its length never promises data that
  // isn't there.
  v->len = 0;
  return r->Shortage();
}

ArrayIndexDescriptor ArrayIndexDescriptor::AsStored(uint32_t numElements) const {
  if (!assocIndexAsAbsIndex_) return *this;
  // The position becomes the identity, with as many bytes as all positions need, highest first, so
  // that identities sort like positions.
  ArrayIndexDescriptor stored;
  stored.type_ = type_;
  // The width depends on the number of elements, not on this position, so all identities of an
  // array are equally long.
  stored.uniqSize_ = numElements < 1u << 8    ? 1
                     : numElements < 1u << 16 ? 2
                     : numElements < 1u << 24 ? 3
                                              : 4;
  // Position 5 of 300 elements has a width of 2: shifted it is 0x00050000, and swapped it lies in
  // memory as 00 05 00 00, of which the first two bytes count.
  const uint32_t highestFirst =
      __builtin_bswap32(static_cast<uint32_t>(index_.time_) << 8 * (4 - stored.uniqSize_));
  memcpy(stored.uniq_, &highestFirst, sizeof highestFirst);
  return stored;
}

// numElements must be the same here as in RowColSerialize, since it can change the width of the
// identity.
uint32_t ArrayIndexDescriptor::GetRowColSerializedSize(const TimeAndUniq& rowTs,
                                                       uint32_t numElements) const {
  if (type_ == ArrayIndexTypeAbsolute) return 1 + sizeof(uint32_t);
  const ArrayIndexDescriptor d = AsStored(numElements);
  // Two bits hold the lengths 1 to 3 as 0 to 2. Length 0 and those above 3 take two more bytes.
  const bool isExplicit = d.uniqSize_ == 0 || d.uniqSize_ > kExplicitUniqSize;
  return 1 + TimeCodes::For(d.index_, rowTs).Size() + (isExplicit ? 2 : 0) + d.uniqSize_;
}

void ArrayIndexDescriptor::RowColSerialize(const TimeAndUniq& rowTs, uint32_t numElements,
                                           ByteWriter* w) const {
  if (type_ == ArrayIndexTypeAbsolute) {
    w->WriteByte(0);
    w->WriteUint(index_.time_, sizeof(uint32_t));
    return;
  }
  const ArrayIndexDescriptor d = AsStored(numElements);
  const bool isExplicit = d.uniqSize_ == 0 || d.uniqSize_ > kExplicitUniqSize;
  const uint32_t width = isExplicit ? kExplicitUniqSize : d.uniqSize_ - 1u;
  const TimeCodes codes = TimeCodes::For(d.index_, rowTs);
  // Bit 0 tells this form from an absolute index, whose first byte is 0. The time code has bits 1
  // to 3, the uniquifier's code 4 and 5, the width 6 and 7.
  w->WriteByte(static_cast<uint8_t>(1 | codes.time << 1 | codes.uniq << 4 | width << 6));
  codes.Write(d.index_, rowTs, w);
  if (isExplicit) {
    w->WriteByte(1);
    w->WriteByte(d.uniqSize_);
  }
  w->WriteBytes(d.uniq_, d.uniqSize_);
}

uint32_t ArrayIndexDescriptor::ParseFromRowCol(const TimeAndUniq& rowTs, ByteReader* r) {
  uint8_t b;
  if (const uint32_t err = r->ReadUint(&b)) return err;
  if ((b & 1) == 0) {
    type_ = ArrayIndexTypeAbsolute;
    return r->ReadUint(&index_.time_, sizeof(uint32_t));
  }
  type_ = ArrayIndexTypeAssociative;
  const TimeCodes codes{static_cast<uint8_t>(b >> 1 & 7), static_cast<uint8_t>(b >> 4 & 3)};
  if (const uint32_t err = codes.Read(rowTs, r, &index_)) return err;
  // 1 to 3 is the length itself; 4 means that an explicit one follows.
  uint32_t size = (b >> 6) + 1u;
  if (size > kExplicitUniqSize) {
    uint8_t sizeOfSize;
    if (const uint32_t err = r->ReadUint(&sizeOfSize)) return err;
    // Both limits are checked before the read they protect: the length has to fit into size, and
    // the identity into uniq_.
    if (sizeOfSize > sizeof size) return kMalformed;
    if (const uint32_t err = r->ReadUint(&size, sizeOfSize)) return err;
    if (size > sizeof uniq_) return kMalformed;
  }
  uniqSize_ = static_cast<uint8_t>(size);
  return r->ReadBytes(uniq_, size);
}

}  // namespace vexa::fs
