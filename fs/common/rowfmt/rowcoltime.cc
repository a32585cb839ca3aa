/*
 * Packs the times of a value into a descriptor byte and the few bytes that their distance from a
 * base time needs, and compares times of writes. The descriptor has a two-bit code each for the
 * entry time, the version and the uniquifier, and their bytes follow in this order. Encode,
 * ByteSize and DecodeFrom share the size tables and must change together.
 */
#include "fs/common/rowfmt/rowcoltime.h"

#include <cstring>

namespace vexa::fs {
namespace {

// How many bytes follow for each code of the descriptor's three fields.
constexpr uint8_t kEntryTSSz[] = {0, 0, 4, 8};
// Code 0 means that the version equals the entry time.
constexpr uint8_t kCellTSSz[] = {0, 2, 4, 8};
constexpr uint8_t kMSUniqSz[] = {0, 1, 2, 4};

struct Codes {
  explicit Codes(uint8_t descriptor)
      : entry(descriptor >> 4 & 3), cell(descriptor >> 2 & 3), uniq(descriptor & 3) {}
  const uint8_t entry, cell, uniq;
};

// Times of a peer can lie any distance apart, so differences wrap around.
int64_t Minus(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
}

// Writes the low n bytes of v, which takes a little-endian machine.
void Put(char*& out, uint64_t v, uint8_t n) {
  memcpy(out, &v, n);
  out += n;
}

template <typename T>
T Take(const char*& in) {
  T v;
  memcpy(&v, in, sizeof v);
  in += sizeof v;
  return v;
}

}  // namespace

int RowColTime::CmpEntryTS(const RowColTime& o) const {
  if (!HasEntryTS() || !o.HasEntryTS()) return mergeSeq_ - o.mergeSeq_;
  if (entryTS_ != o.entryTS_) return entryTS_ < o.entryTS_ ? -1 : 1;
  return msUniq_ < o.msUniq_ ? -1 : msUniq_ > o.msUniq_ ? 1 : 0;
}

// With base 1000, entry time 1000 and version 990, the entry code is 1 without bytes, the version
// code is 1 with the 2-byte difference 10, and the descriptor is 0x14: 3 bytes in all.
int RowColTime::Encode(int64_t base, char* out) const {
  char* p = out + 1;
  uint8_t entry = 0, cell = 0, uniq = 0;
  if (entryTS_ != 0) {
    const int64_t d = Minus(base, entryTS_);
    entry = d == 0 ? 1 : d == static_cast<int32_t>(d) ? 2 : 3;
    // Code 3 stores the time itself, as a difference would be no shorter.
    Put(p, entry == 3 ? entryTS_ : d, kEntryTSSz[entry]);
  }
  if (cellTS_ != entryTS_) {
    const int64_t d = Minus(base, cellTS_);
    cell = d == static_cast<int16_t>(d) ? 1 : d == static_cast<int32_t>(d) ? 2 : 3;
    Put(p, cell == 3 ? cellTS_ : d, kCellTSSz[cell]);
  }
  if (msUniq_ != 0) {
    uniq = msUniq_ < 0x100 ? 1 : msUniq_ < 0x10000 ? 2 : 3;
    Put(p, msUniq_, kMSUniqSz[uniq]);
  }
  *out = static_cast<char>(entry << 4 | cell << 2 | uniq);
  return static_cast<int>(p - out);
}

uint32_t RowColTime::ByteSize(uint8_t descriptor) {
  const Codes c(descriptor);
  return kEntryTSSz[c.entry] + kCellTSSz[c.cell] + kMSUniqSz[c.uniq];
}

void RowColTime::DecodeFrom(int64_t base, uint8_t descriptor, const char* bytes, int32_t mergeSeq) {
  const Codes c(descriptor);
  int64_t entryTS = 0;
  if (c.entry == 1) entryTS = base;
  // Subtracting the difference from the base gives the time back, even if the difference wrapped
  // around.
  if (c.entry == 2) entryTS = Minus(base, Take<int32_t>(bytes));
  if (c.entry == 3) entryTS = Take<int64_t>(bytes);
  int64_t cellTS = entryTS;
  if (c.cell == 1) cellTS = Minus(base, Take<int16_t>(bytes));
  if (c.cell == 2) cellTS = Minus(base, Take<int32_t>(bytes));
  if (c.cell == 3) cellTS = Take<int64_t>(bytes);
  uint32_t msUniq = 0;
  memcpy(&msUniq, bytes, kMSUniqSz[c.uniq]);
  Init(entryTS, cellTS, msUniq, mergeSeq);
}

}  // namespace vexa::fs
