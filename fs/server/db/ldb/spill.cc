/*
 * Builds rows one at a time: StartRow clears the row's buffers, AddData or AddDataPointer records
 * values, and FinishRow packs their places into a key entry and appends the row. A value's bytes
 * go to the inline area, to the data of its family, or first to a staging buffer from which
 * FinishRow moves them to one of these. The per-row buffers are shared by these steps, so the
 * calls have to come in this order. SpillKeyFamilyDataIterator does the reverse and finds the
 * values through a key entry.
 */
#include "fs/server/db/ldb/spill.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/clock.h"
#include "fs/common/rowfmt/rowindex.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/server/db/ldb/blockbuilder.h"

namespace vexa::fs {
namespace {

constexpr size_t kMaxStaged = 32;  // the size of a value

// The distance of a time from the row's. False when there is none.
bool SetDistance(const RowTime& base, const RowTime& t, RowTime* out) {
  if (t.time() != base.time()) out->set_time(base.time() - t.time());
  if (t.uniq() != base.uniq()) out->set_uniq(base.uniq() - t.uniq());
  return out->has_time() || out->has_uniq();
}

RowMetaInfo RelativeTo(uint64_t baseTime, const RowIndexHeader& row) {
  RowMetaInfo info;
  const RowTime& base = row.baserowtime();
  RowTime* const rowTime = info.mutable_rih()->mutable_baserowtime();
  // Stored as a distance: with a base time of 1000, a row from 990 gets 10.
  rowTime->set_time(baseTime - base.time());
  if (base.uniq() != 0) rowTime->set_uniq(base.uniq());

  RowIndexNodeInfo root;
  const RowIndexNodeInfo& from = row.rootinfo();
  // The mutable_ call has already made the field present, so a time equal to the row's has to be
  // cleared again. Its absence then means "same as the row".
  if (!SetDistance(base, from.createtime(), root.mutable_createtime())) root.clear_createtime();
  if (!SetDistance(base, from.updatetime(), root.mutable_updatetime())) root.clear_updatetime();
  if (!SetDistance(base, from.deletetime(), root.mutable_deletetime())) root.clear_deletetime();
  if (root.has_createtime() || root.has_updatetime() || root.has_deletetime()) {
    *info.mutable_rih()->mutable_rootinfo() = root;
  }
  return info;
}

template <typename T>
char* Append(char* to, const std::vector<T>& items) {
  // An empty vector may have a null data(), which memcpy doesn't allow.
  if (!items.empty()) memcpy(to, items.data(), items.size() * sizeof(T));
  return to + items.size() * sizeof(T);
}

char* Append(char* to, const std::string& bytes) {
  memcpy(to, bytes.data(), bytes.size());
  return to + bytes.size();
}

}  // namespace

Spill::Spill(std::span<const SpillFamily> families, bool isJson, PageStock* pages, int fmtVersion)
    : isJson_(isJson), fmtVersion_(fmtVersion), baseTime_(static_cast<uint64_t>(clk::WallMs())) {
  // A deque builds its elements in place and never moves them; a FamilyWriter can be neither
  // copied nor moved.
  for (const SpillFamily& f : families) families_.emplace_back(f, pages);
}

void Spill::StartRow(const StringRef& key, int64_t ondrelSeq) {
  maxOndrelSeq_ = std::max(maxOndrelSeq_, ondrelSeq);
  key_.CopyMem(key, &arena_);
  values_.clear();
  inline_.clear();
  staged_.clear();
  rowIndexes_.ReleaseMem();
  rowIndexSizes_.clear();
  rowMetaInfos_.clear();
  rowMetaInfoSizes_.clear();
  // Otherwise StartValue would take the last row's values for duplicates in this one.
  for (FamilyWriter& f : families_) f.lastValue = f.stagedOffset = -1;
}

// Null for a family that can't take one.
Spill::FamilyWriter* Spill::StartValue(int family, uint32_t size, const DBTimeRange& times) {
  const auto f = std::find_if(families_.begin(), families_.end(),
                              [&](const FamilyWriter& w) { return w.family.id == family; });
  // Nothing has been changed yet, so a refused value leaves no trace in the row.
  if (f == families_.end() || f->lastValue >= 0) return nullptr;
  f->lastValue = static_cast<int>(values_.size());
  // A reversed range is the empty one: the times aren't known, and the family's range no longer
  // covers every cell.
  if (times.mints_ <= times.maxts_) {
    f->timeRange.Add(times.mints_);
    f->timeRange.Add(times.maxts_);
  } else {
    f->anyTime = true;
  }
  totCFSize_ += size;
  // Starts with both flags at 0. AddDataPointer and Place find the entry through values_.back().
  values_.push_back({});
  values_.back().id = static_cast<uint32_t>(family);
  values_.back().length = size;
  return &*f;
}

int Spill::AddData(int family, const StringRef& value, const DBTimeRange& times,
                   const RowIndexInfo* index) {
  if (value.empty()) return 0;
  FamilyWriter* const f = StartValue(family, static_cast<uint32_t>(value.size()), times);
  if (!f) return EINVAL;
  f->size += value.size();
  // Adds exactly one size for the value, even if it is 0, so that the sizes stay parallel to
  // values_.
  AddRowMetaInfo(value, index);
  Place(f, value, index);
  return 0;
}

int Spill::AddDataPointer(int family, uint64_t bucketOffset, uint32_t size,
                          const DBTimeRange& times) {
  if (size == 0) return 0;
  for (const FamilyWriter& f : families_) {
    if (f.family.id != family || f.size == 0) continue;
    // Values may leave gaps but not overlap or go back.
    if (bucketOffset < f.bucketOffset + f.size) return EINVAL;
    // The end of the value, counted from the family's first one, has to fit in 32 bits. Written as
    // a subtraction so that the check itself can't overflow.
    if (bucketOffset - f.bucketOffset > UINT32_MAX - size) return EFBIG;
  }
  FamilyWriter* const f = StartValue(family, size, times);
  if (!f) return EINVAL;
  if (f->size == 0) f->bucketOffset = bucketOffset;
  // If the first value has 50 bytes at 1000 and the next has 20 at 1100, the next gets offset 100
  // and the family's size becomes 120, with the gap.
  values_.back().offset = static_cast<uint32_t>(bucketOffset - f->bucketOffset);
  f->size = values_.back().offset + uint64_t{size};
  rowMetaInfoSizes_.push_back(0);
  return 0;
}

void Spill::Place(FamilyWriter* family, const StringRef& value, const RowIndexInfo* index) {
  SpillFamilyValue* const v = &values_.back();
  // A value with an index goes to the family's data whatever its size, even for an in-memory
  // family.
  if (index && !index->rowIdxKeys_.empty() && fmtVersion_ != 0) {
    AddRowIndex(*index);
    v->hasRowIndex = 1;
    PutIntoData(family, v, value);
  } else if (family->family.inMemory) {
    // In-memory families take inline room at once, ahead of the staged values, which wait for what
    // is left.
    if (inline_.size() + value.size() <= kMaxSpillInline) {
      PutInline(v, value);
    } else {
      PutIntoData(family, v, value);
    }
  } else if (value.size() <= kMaxStaged &&
             inline_.size() + staged_.size() + value.size() <= kMaxSpillInline) {
    // Kept as an offset because staged_ may move its bytes when it grows.
    family->stagedOffset = static_cast<int>(staged_.size());
    staged_ += value.view();
  } else {
    PutIntoData(family, v, value);
  }
}

void Spill::PutInline(SpillFamilyValue* value, const StringRef& bytes) {
  value->inlined = 1;
  value->offset = static_cast<uint32_t>(inline_.size());
  inline_ += bytes.view();
}

void Spill::PutIntoData(FamilyWriter* family, SpillFamilyValue* value, const StringRef& bytes) {
  // Taken before CopyIn, which moves the end of the stream.
  value->offset = static_cast<uint32_t>(family->data.CurrentOffset());
  family->data.CopyIn(bytes.data(), bytes.size());
}

void Spill::AddRowIndex(const RowIndexInfo& index) {
  const uint64_t start = rowIndexes_.CurrentOffset();
  std::string bytes = index.rowIdxHeader.SerializeAsString();
  PutFixed32(&rowIndexes_, static_cast<uint32_t>(bytes.size()));
  rowIndexes_.CopyIn(bytes.data(), bytes.size());
  LDBBlockBuilder block(&rowIndexes_);
  for (size_t i = 0; i < index.rowIdxKeys_.size(); ++i) {
    index.rowIdx_[i].SerializeToString(&bytes);
    block.Add(index.rowIdxKeys_[i], bytes);
  }
  block.Finish();
  // Covers the header's length field, the header and the block. Several indexes can follow each
  // other in one row, so this size is what separates them.
  rowIndexSizes_.push_back(static_cast<uint32_t>(rowIndexes_.CurrentOffset() - start));
}

void Spill::AddRowMetaInfo(const StringRef& value, const RowIndexInfo* index) {
  rowMetaInfoSizes_.push_back(0);
  if (!isJson_ || fmtVersion_ == 0) return;
  RowIndexHeader header;
  if (index) {
    header = index->rowIdxHeader;
  } else if (DecodeRowIndexHeader(value.data(), static_cast<uint32_t>(value.size()), &header)) {
    return;
  }
  const size_t start = rowMetaInfos_.size();
  RelativeTo(baseTime_, header).AppendToString(&rowMetaInfos_);
  rowMetaInfoSizes_.back() = static_cast<uint32_t>(rowMetaInfos_.size() - start);
  // Never reset: from this row on, key entries have the section about documents, even where its
  // sizes are all 0.
  hasRowMetaInfo_ = true;
}

void Spill::FinishRow(const RowMeta& meta) {
  if (values_.empty()) return;
  for (FamilyWriter& f : families_) {
    if (f.stagedOffset < 0) continue;
    SpillFamilyValue* const value = &values_[static_cast<size_t>(f.lastValue)];
    const StringRef bytes(staged_.data() + f.stagedOffset, value->length);
    // Room is checked again because in-memory values may have come after the staging. With 30
    // bytes staged and then 140 inlined, 170 exceeds 160, so the staged value goes to the family's
    // data.
    if (inline_.size() + bytes.size() <= kMaxSpillInline) {
      PutInline(value, bytes);
    } else {
      PutIntoData(&f, value, bytes);
    }
  }
  // Only now do the staged values have their final offsets, which the key entry copies.
  rows_.push_back({key_, fmtVersion_ == 0 ? KeyEntryV0() : KeyEntry()});
  totKeySize_ += key_.size();
  nKeysWithDelete_ += meta.isDelete_;
  nKeysWithHasDeletes_ += meta.hasDeletes_;
}

StringRef Spill::KeyEntryV0() {
  SpillKeyEntry entry;
  for (const SpillFamilyValue& v : values_) {
    SpillKeyEntry::FamilyValue* const to = entry.add_values();
    to->set_id(static_cast<int32_t>(v.id));
    to->set_offset(v.offset);
    to->set_length(v.length);
    to->set_inlined(v.inlined);
  }
  if (!inline_.empty()) entry.set_inlinevalue(inline_);
  StringRef bytes;
  bytes.CopyMem(entry.SerializeAsString(), &arena_);
  return bytes;
}

StringRef Spill::KeyEntry() {
  const uint64_t indexes = rowIndexes_.CurrentOffset();
  // Has to match the parts appended below, which are written without further checks. Two values
  // with 10 inline bytes and nothing else take 4 + 24 + 10 = 38 bytes.
  size_t size = 4 + values_.size() * sizeof(SpillFamilyValue) + inline_.size() +
                4 * rowIndexSizes_.size() + indexes;
  if (hasRowMetaInfo_) size += 4 * rowMetaInfoSizes_.size() + rowMetaInfos_.size();
  char* const entry = arena_.Allocate(size);
  // Both numbers have to stay below 1024. 3 values with 100 inline bytes give 3 + 100 * 1024 =
  // 102403.
  const auto head = static_cast<uint32_t>(values_.size() | inline_.size() << 10);
  memcpy(entry, &head, sizeof head);
  char* to = Append(Append(entry + sizeof head, values_), inline_);
  to = Append(to, rowIndexSizes_);
  rowIndexes_.CopyOut(to, 0, indexes);
  // CopyOut doesn't move `to`, so the length of the indexes is added here.
  if (hasRowMetaInfo_) Append(Append(to + indexes, rowMetaInfoSizes_), rowMetaInfos_);
  return {entry, size};
}

// Reads the layout that KeyEntry writes, so the row can't be of format 0. Its values have to come
// from AddData, as those of AddDataPointer aren't in the families' data.
bool SpillKeyFamilyDataIterator::GetNext(int* family, StringRef* value) {
  uint32_t head;
  memcpy(&head, entry_.data(), sizeof head);
  const uint32_t n = head & 1023;
  if (familyIndex_ == n) return false;
  SpillFamilyValue v;
  // Copied out, so the entry needs no alignment.
  memcpy(&v, entry_.data() + sizeof head + familyIndex_++ * sizeof v, sizeof v);
  *family = static_cast<int>(v.id);
  if (v.inlined) {
    *value = {entry_.data() + sizeof head + n * sizeof v + v.offset, v.length};
    return true;
  }
  // The value may span several pages, so it is gathered in a buffer that the next call reuses.
  // Inline values point into the entry instead.
  buf_.resize(v.length);
  for (const Spill::FamilyWriter& f : spill_.families()) {
    if (f.family.id == *family) f.data.CopyOut(buf_.data(), v.offset, v.length);
  }
  *value = buf_;
  return true;
}

}  // namespace vexa::fs
