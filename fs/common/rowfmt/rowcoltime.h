// When a value of a binary row was written, and its version.
#pragma once

#include <cstdint>

namespace vexa::fs {

// Stands for "the version that the server gives" in a value's time.
constexpr int64_t kRowColDefaultVersion = INT64_MAX;

class RowColTime {
 public:
  // The longest compressed time: a descriptor, two times and a uniquifier.
  static constexpr int kMaxBufSz = 21;

  void Init(int64_t entryTS, int64_t cellTS, uint32_t msUniq, int32_t mergeSeq) {
    entryTS_ = entryTS;
    cellTS_ = cellTS;
    msUniq_ = msUniq;
    mergeSeq_ = mergeSeq;
    isInitialized_ = true;
  }
  void InitWithCellTS(int64_t cellTS) { Init(0, cellTS, 0, 0); }
  void Clear() { *this = RowColTime(); }

  int64_t CellTS() const { return cellTS_; }
  int64_t EntryTS() const { return entryTS_; }
  uint32_t MsUniq() const { return msUniq_; }
  int32_t MergeSeq() const { return mergeSeq_; }
  bool IsInitialized() const { return isInitialized_; }
  bool HasEntryTS() const { return entryTS_ != 0; }

  // Below 0, 0 or above 0: this version is older, the same or newer.
  int CmpCellTS(const RowColTime& o) const {
    return cellTS_ < o.cellTS_ ? -1 : cellTS_ > o.cellTS_ ? 1 : 0;
  }
  // The same for the times of the writes. If one isn't known, the order of the merged buffers
  // decides.
  int CmpEntryTS(const RowColTime& o) const;

  // The compressed form stores how long the times are before a base time, which the row has only
  // once. Writes up to kMaxBufSz bytes and returns their number.
  int Encode(int64_t base, char* out) const;
  // The number of bytes that follow a descriptor.
  static uint32_t ByteSize(uint8_t descriptor);
  void DecodeFrom(int64_t base, uint8_t descriptor, const char* bytes, int32_t mergeSeq);

 private:
  int64_t entryTS_ = 0;   // 0: not known
  int64_t cellTS_ = 0;    // the version
  uint32_t msUniq_ = 0;   // tells writes of the same millisecond apart
  int32_t mergeSeq_ = 0;  // never stored
  bool isInitialized_ = false;
};

}  // namespace vexa::fs
