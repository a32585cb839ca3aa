// Collects sorted rows for a spill file, the form in which tables store rows and take over those of
// bulk loads. Each row has a key entry, which tells where its values are:
//
//   number of values, length of the inline area: 10 bits each, in 4 bytes
//   values: SpillFamilyValue
//   inline area: small values
//   for each value with an index of its document: length 4; the indexes
//   for each value, what is known about the whole document: length 4; then these
//
// The last part is missing in the rows before the first one that has it. Other values are in the
// data of their families. The first format of key entries, 0, is a message, SpillKeyEntry, and has
// nothing about documents.
#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <string>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/rowreducer.h"
#include "fs/server/common/coding.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class RowIndexHeader;
class RowIndexInfo;

struct SpillFamilyValue {
  uint32_t id : 30;
  uint32_t hasRowIndex : 1;
  uint32_t inlined : 1;
  uint32_t offset;  // in the inline area or the family's data
  uint32_t length;
};
static_assert(sizeof(SpillFamilyValue) == 12);

constexpr uint32_t kMaxSpillInline = 160;

struct SpillFamily {
  int id = 0;
  bool inMemory = false;        // its values are kept with the keys if they fit
  uint8_t compressorType = 31;  // CompressionType; 31 also when the values are compressed already
};

// For one thread at a time.
class Spill {
 public:
  // The most that table servers accept.
  static constexpr size_t kMaxFamilies = 64;

  struct FamilyWriter {
    FamilyWriter(const SpillFamily& f, PageStock* pages) : family(f), data(pages) {}

    const SpillFamily family;
    FixedIOVWriter data;
    uint64_t size = 0;  // of all values, including inline ones; in a bucket also of the gaps
    uint64_t bucketOffset = 0;  // of the first value in the bucket
    DBTimeRange timeRange;      // of all cells, unless
    bool anyTime = false;       // the time of one isn't known
    int lastValue = -1;         // which of the row's values belongs to this family
    int stagedOffset = -1;      // in staged_
  };
  struct Row {
    StringRef key, data;
  };

  // `pages` may be null. The format is 0 or 2.
  Spill(std::span<const SpillFamily> families, bool isJson, PageStock* pages = nullptr,
        int fmtVersion = 2);

  // Keys have to ascend. For streams, pass the sequence number of the message.
  void StartRow(const StringRef& key, int64_t ondrelSeq = -1);
  // Adds an encoded value and the times of its cells; the range is empty when they aren't known.
  // `index` may be null. Empty values are skipped. EINVAL for a family that the spill doesn't have,
  // or that already has a value.
  int AddData(int family, const StringRef& value, const DBTimeRange& times,
              const RowIndexInfo* index);
  // The same for a value that is already in a bucket, where a family's values have to be in the
  // order of the rows. A spill has either only such values or only values of its own.
  int AddDataPointer(int family, uint64_t bucketOffset, uint32_t size, const DBTimeRange& times);
  // Rows without values are skipped.
  void FinishRow(const RowMeta& meta);

  const std::deque<Row>& rows() const { return rows_; }
  const std::deque<FamilyWriter>& families() const { return families_; }
  int64_t nKeysWithDelete() const { return nKeysWithDelete_; }
  int64_t nKeysWithHasDeletes() const { return nKeysWithHasDeletes_; }
  // The size of the rows, including keys.
  uint64_t size() const { return totCFSize_ + totKeySize_; }
  int64_t maxOndrelSeq() const { return maxOndrelSeq_; }  // -1: none
  bool hasRowMetaInfo() const { return hasRowMetaInfo_; }
  uint64_t baseTime() const { return baseTime_; }
  int fmtVersion() const { return fmtVersion_; }

 private:
  FamilyWriter* StartValue(int family, uint32_t size, const DBTimeRange& times);
  void Place(FamilyWriter* family, const StringRef& value, const RowIndexInfo* index);
  void PutInline(SpillFamilyValue* value, const StringRef& bytes);
  static void PutIntoData(FamilyWriter* family, SpillFamilyValue* value, const StringRef& bytes);
  void AddRowIndex(const RowIndexInfo& index);
  void AddRowMetaInfo(const StringRef& value, const RowIndexInfo* index);
  StringRef KeyEntry();
  StringRef KeyEntryV0();

  const bool isJson_;
  const int fmtVersion_;
  const uint64_t baseTime_;  // row times are stored as their distance from it
  Arena arena_{ArenaDbg::TagSpill};
  std::deque<FamilyWriter> families_;
  std::deque<Row> rows_;  // a growing vector would allocate fresh memory again and again
  int64_t nKeysWithDelete_ = 0, nKeysWithHasDeletes_ = 0;
  uint64_t totCFSize_ = 0, totKeySize_ = 0;
  int64_t maxOndrelSeq_ = -1;
  bool hasRowMetaInfo_ = false;

  // The row that is being built.
  StringRef key_;
  std::vector<SpillFamilyValue> values_;
  std::string inline_;
  // Small values, which become inline ones if there is room when the row is complete.
  std::string staged_;
  FixedIOVWriter rowIndexes_{512};
  std::vector<uint32_t> rowIndexSizes_;
  std::string rowMetaInfos_;
  std::vector<uint32_t> rowMetaInfoSizes_;
};

// Goes through the values of a row, for example to give them to another spill.
class SpillKeyFamilyDataIterator {
 public:
  SpillKeyFamilyDataIterator(const Spill& spill, const Spill::Row& row)
      : spill_(spill), entry_(row.data) {}

  // False when there are no more. The value is valid until the next call.
  bool GetNext(int* family, StringRef* value);

 private:
  const Spill& spill_;
  const StringRef entry_;
  uint32_t familyIndex_ = 0;
  std::string buf_;
};

}  // namespace vexa::fs
