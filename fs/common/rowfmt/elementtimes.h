// The times of a document's elements and of the document as a whole. Most elements were written
// together with what encloses them, so their times are stored relative to a base: the row's time
// for the root and its elements, the holding element's update time further down.
#pragma once

#include "fs/common/rowfmt/bytes.h"

namespace vexa::fs {

// How a single time is stored relative to its base. The codes are stored in another place than the
// bytes.
struct TimeCodes {
  uint8_t time = 0;  // 3 bits
  uint8_t uniq = 0;  // 2 bits

  static TimeCodes For(const TimeAndUniq& t, const TimeAndUniq& base);
  uint32_t Size() const { return kTimeBytes[time] + kUniqBytes[uniq]; }
  void Write(const TimeAndUniq& t, const TimeAndUniq& base, ByteWriter* w) const;
  uint32_t Read(const TimeAndUniq& base, ByteReader* r, TimeAndUniq* out) const;

 private:
  static constexpr uint8_t kTimeBytes[8] = {0, 1, 2, 4, 6, 4, 2, 1};
  static constexpr uint8_t kUniqBytes[4] = {0, 1, 2, 4};
};

enum TimeStampType {
  TimeStampTypeCreateTime,
  TimeStampTypeUpdateTime,
  TimeStampTypeDeleteTime,
  TimeStampTypeMax,
};

// When an element was created, when it was last updated, and when it or its former value was
// deleted.
// A time that isn't set is (0, 0).
class TimeDescriptor {
 public:
  const TimeAndUniq* GetCreateTime() const { return &times_[TimeStampTypeCreateTime]; }
  const TimeAndUniq* GetUpdateTime() const { return &times_[TimeStampTypeUpdateTime]; }
  const TimeAndUniq* GetDeleteTime() const { return &times_[TimeStampTypeDeleteTime]; }
  void SetCreateTime(const TimeAndUniq* t) { times_[TimeStampTypeCreateTime] = *t; }
  void SetUpdateTime(const TimeAndUniq* t) { times_[TimeStampTypeUpdateTime] = *t; }
  void SetDeleteTime(const TimeAndUniq* t) { times_[TimeStampTypeDeleteTime] = *t; }
  void ResetCreateTime() { times_[TimeStampTypeCreateTime] = {}; }
  void ResetUpdateTime() { times_[TimeStampTypeUpdateTime] = {}; }
  void ResetDeleteTime() { times_[TimeStampTypeDeleteTime] = {}; }
  // All three times, indexed by TimeStampType.
  TimeAndUniq* Times() { return times_; }
  const TimeAndUniq* Times() const { return times_; }

  // Without `storeFullTs`, only which times are set is written; when read back, they are equal to
  // the base. That is right for a new write, whose time the server decides.
  uint32_t GetRowColSerializedSize(const TimeAndUniq& base, bool storeFullTs) const {
    return storeFullTs ? FullSize(base) : 1;
  }
  // EINVAL when a time that differs from its base has none to refer to.
  uint32_t RowColSerialize(const TimeAndUniq& base, bool storeFullTs, ByteWriter* w) const {
    if (storeFullTs) return WriteFull(base, w);
    w->WriteByte(States());
    return 0;
  }
  // All that is written then.
  uint8_t States() const {
    return static_cast<uint8_t>(times_[0].IsValid() | times_[1].IsValid() << 2 |
                                times_[2].IsValid() << 4);
  }
  uint32_t ParseFromRowCol(const TimeAndUniq& base, ByteReader* r);

 private:
  uint32_t FullSize(const TimeAndUniq& base) const;
  uint32_t WriteFull(const TimeAndUniq& base, ByteWriter* w) const;

  TimeAndUniq times_[TimeStampTypeMax];
};

// The header at the very start of a serialized document: the row's time and some marks.
class RootTimeDescriptor {
 public:
  TimeAndUniq timeStamp_;          // the row's time
  bool hasDeletes_ = false;        // the document has a delete marker somewhere
  bool hasOndrelDeletes_ = false;  // the same for rows of streams; not stored
  bool hasCompression_ = false;    // the body is compressed
  uint8_t version_ = 0;            // 3 bits

  uint32_t GetRowColSerializedSize() const;
  void RowColSerialize(ByteWriter* w) const;
  // A header without a time leaves timeStamp_ as it is.
  uint32_t ParseFromRowCol(ByteReader* r);

  static constexpr uint8_t kCompressionBit = 0x10;
  // By the first byte of a serialized document.
  static bool HasValidTimeDescriptor(uint8_t headerByte) { return headerByte & 1; }
};

}  // namespace vexa::fs
