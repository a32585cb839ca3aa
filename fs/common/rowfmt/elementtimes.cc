/*
 * Encodes times relative to a base and decodes them again. A TimeDescriptor starts with a byte of
 * three 2-bit states; if a time is stored, a 16-bit word of codes follows, then the bytes of the
 * stored times. TimeCodes chooses the widths for a single time. The root header has its own layout
 * and holds the row's time, the base for the times at the top level.
 */
#include "fs/common/rowfmt/elementtimes.h"

namespace vexa::fs {
namespace {

// What the descriptor byte says about each time, in 2 bits.
enum TimeState : uint8_t { kAbsent, kInherited, kStored };

constexpr uint32_t kRowTimeBytes = 6;

uint8_t UniqCode(uint32_t uniq) {
  return uniq == 0 ? 0 : uniq < 1 << 8 ? 1 : uniq < 1 << 16 ? 2 : 3;
}

TimeState StateOf(const TimeAndUniq& t, const TimeAndUniq& base) {
  if (!t.IsValid()) return kAbsent;
  return t.IsPlaceholder() || t.Equals(&base) ? kInherited : kStored;
}

// The codes of all stored times in one word, 5 bits each.
constexpr uint32_t kCodeBits = 5;
// The time's code takes the lower 3 bits. Three times need 15 bits, which fit the 16-bit word.
uint32_t Pack(TimeCodes c) { return c.time | c.uniq << 3; }
TimeCodes Unpack(uint32_t info, int i) {
  info >>= kCodeBits * i;
  return {static_cast<uint8_t>(info & 7), static_cast<uint8_t>(info >> 3 & 3)};
}

}  // namespace

// Time code 0 is the base's time, 1 to 3 are distances forward in 1, 2 or 4 bytes, 7 to 5 the same
// backward, and 4 is the time itself in 6 bytes. With a base of 1000, 1300 gets code 2 and 700
// gets 8 - 2 = 6, both storing 300.
TimeCodes TimeCodes::For(const TimeAndUniq& t, const TimeAndUniq& base) {
  if (t.IsPlaceholder()) return {};
  const int64_t d = static_cast<int64_t>(t.time_ - base.time_);
  const uint64_t distance = d < 0 ? -static_cast<uint64_t>(d) : static_cast<uint64_t>(d);
  TimeCodes c;
  if (distance > UINT32_MAX) {
    c.time = 4;
  } else if (distance) {
    const uint8_t width = distance < 1 << 8 ? 1 : distance < 1 << 16 ? 2 : 3;
    c.time = d > 0 ? width : 8 - width;
  }
  // Code 0 already means the base's uniq_, so a 0 that differs from it is stored as one zero byte.
  if (t.uniq_ != base.uniq_) c.uniq = t.uniq_ == 0 ? 1 : UniqCode(t.uniq_);
  return c;
}

void TimeCodes::Write(const TimeAndUniq& t, const TimeAndUniq& base, ByteWriter* w) const {
  const uint64_t stored = time < 4    ? t.time_ - base.time_
                          : time == 4 ? t.time_
                                      : base.time_ - t.time_;
  w->WriteUint(stored, kTimeBytes[time]);
  w->WriteUint(t.uniq_, kUniqBytes[uniq]);
}

uint32_t TimeCodes::Read(const TimeAndUniq& base, ByteReader* r, TimeAndUniq* out) const {
  // This check covers both parts, so the reads below need none, and out is untouched on a
  // shortage.
  if (r->BytesLeft() < Size()) return r->Shortage();
  uint64_t stored = 0;
  r->ReadUint(&stored, kTimeBytes[time]);
  out->time_ = time < 4 ? base.time_ + stored : time == 4 ? stored : base.time_ - stored;
  out->uniq_ = base.uniq_;
  if (uniq) r->ReadUint(&out->uniq_, kUniqBytes[uniq]);
  return 0;
}

uint32_t TimeDescriptor::FullSize(const TimeAndUniq& base) const {
  uint32_t stored = 0;
  for (const TimeAndUniq& t : times_) {
    if (StateOf(t, base) == kStored) stored += TimeCodes::For(t, base).Size();
  }
  return stored ? 1 + sizeof(uint16_t) + stored : 1;
}

// If the create time equals the base, the update time is 300 later with the same uniq_ and the
// delete time is unset, states is 1 | 2 << 2 = 9 and info is 2 << 5 = 64. With 2 bytes for the 300
// that makes 5.
uint32_t TimeDescriptor::WriteFull(const TimeAndUniq& base, ByteWriter* w) const {
  uint32_t states = 0, info = 0;
  TimeCodes codes[TimeStampTypeMax];
  bool anyStored = false;
  for (int i = 0; i < TimeStampTypeMax; ++i) {
    const TimeState state = StateOf(times_[i], base);
    states |= state << 2 * i;
    if (state != kStored) continue;
    anyStored = true;
    codes[i] = TimeCodes::For(times_[i], base);
    info |= Pack(codes[i]) << kCodeBits * i;
  }
  w->WriteByte(static_cast<uint8_t>(states));
  if (!anyStored) return 0;
  if (!base.IsValid()) return kMalformed;
  w->WriteUint(info, sizeof(uint16_t));
  for (int i = 0; i < TimeStampTypeMax; ++i) codes[i].Write(times_[i], base, w);
  return 0;
}

uint32_t TimeDescriptor::ParseFromRowCol(const TimeAndUniq& base, ByteReader* r) {
  uint8_t states;
  if (const uint32_t err = r->ReadUint(&states)) return err;
  bool anyStored = false;
  for (int i = 0; i < TimeStampTypeMax; ++i) {
    const int state = states >> 2 * i & 3;
    // An absent time is left as it was, so the caller has to start with unset times.
    if (state == kInherited) times_[i] = base.IsValid() ? base : kPlaceholderTime;
    anyStored |= state == kStored;
  }
  if (!anyStored) return 0;
  if (!base.IsValid()) return kMalformed;
  uint16_t info;
  if (const uint32_t err = r->ReadUint(&info)) return err;
  for (int i = 0; i < TimeStampTypeMax; ++i) {
    if ((states >> 2 * i & 3) != kStored) continue;
    if (const uint32_t err = Unpack(info, i).Read(base, r, &times_[i])) return err;
  }
  return 0;
}

uint32_t RootTimeDescriptor::GetRowColSerializedSize() const {
  const TimeCodes uniq{0, UniqCode(timeStamp_.uniq_)};
  return 1 + (timeStamp_.time_ ? kRowTimeBytes : 0) + uniq.Size();
}

void RootTimeDescriptor::RowColSerialize(ByteWriter* w) const {
  const uint8_t uniq = UniqCode(timeStamp_.uniq_);
  // From the lowest bit: time present, 2 bits of uniq code, deletes, compression, 3 bits of
  // version. A time with a uniq_ of 5 and deletes gives 1 | 1 << 1 | 1 << 3 = 11 in version 0.
  w->WriteByte(static_cast<uint8_t>((timeStamp_.time_ != 0) | uniq << 1 | hasDeletes_ << 3 |
                                    (hasCompression_ ? kCompressionBit : 0) | version_ << 5));
  if (timeStamp_.time_) w->WriteUint(timeStamp_.time_, kRowTimeBytes);
  w->WriteUint(timeStamp_.uniq_, TimeCodes{0, uniq}.Size());
}

uint32_t RootTimeDescriptor::ParseFromRowCol(ByteReader* r) {
  uint8_t b;
  if (const uint32_t err = r->ReadUint(&b)) return err;
  hasDeletes_ = b & 8;
  hasCompression_ = b & kCompressionBit;
  version_ = b >> 5;
  if ((b & 7) == 0) return 0;
  // A part that is 0 isn't stored, so the former values must be cleared first.
  timeStamp_ = {};
  if (b & 1) {
    if (const uint32_t err = r->ReadUint(&timeStamp_.time_, kRowTimeBytes)) return err;
  }
  return r->ReadUint(&timeStamp_.uniq_, TimeCodes{0, static_cast<uint8_t>(b >> 1 & 3)}.Size());
}

}  // namespace vexa::fs
