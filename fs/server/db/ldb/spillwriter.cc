/*
 * Computes where each part of a spill goes in its file, and gathers the bytes as lists of iovecs
 * instead of one buffer. The constructor builds the key table and the filter, whose sizes then
 * decide between a new file and the rest of an old one. Once the file is known, UpdateSpillFid
 * places the families, serializes the map entry and lines up the index regions; each step uses
 * offsets or lengths from the one before. GetSpillMapEntry finally copies the entry and adds usage
 * and the filter for the server.
 */
#include "fs/server/db/ldb/spillwriter.h"

#include <algorithm>
#include <cerrno>

#include "fs/server/common/murmur.h"
#include "fs/server/db/ldb/spill.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kHeaderSize = 12;
// The most that a serialized map entry may take in the file. ChoosePlace reserves all of it,
// because the real size isn't known until the families are placed.
constexpr uint32_t kMapEntrySpace = 2016;
constexpr uint64_t kFamiliesStart = 512 << 10;
constexpr uint64_t kCompressedBlock = 64 << 10;
constexpr size_t kMinFilter = 1000;  // a filter up to this size is sent with the map entry
constexpr size_t kMaxFilter = 512 << 10;
constexpr uint32_t kThisContainer = ~0u;

// 70000 becomes 131072 with the default block; 0 and exact multiples stay as they are.
uint64_t RoundUp(uint64_t offset, uint64_t block = kCompressedBlock) {
  return (offset + block - 1) / block * block;
}

}  // namespace

// One hash gives the first bit and a hash of that hash the step to the next ones. The seed, the
// filter's size and `bitsPerKey` all have to match on the reading side, or present keys would seem
// absent. The filter must not be empty, as its size is a divisor.
void AddToBloomFilter(const StringRef& key, uint32_t bitsPerKey, std::string* filter) {
  constexpr uint64_t kSeed = 0xdeadf00d;
  uint64_t hash = MurmurHash64A(key.data(), static_cast<int>(key.size()), kSeed);
  const uint64_t delta = MurmurHash64A(&hash, sizeof hash, kSeed);
  // 7 bits per key give 4 probes. The clamp keeps one probe even for 0 bits.
  const int probes = std::clamp(static_cast<int>(bitsPerKey * 0.69), 1, 30);
  for (int i = 0; i < probes; ++i, hash += delta) {
    const uint64_t bit = hash % (8 * filter->size());
    (*filter)[bit / 8] |= static_cast<char>(1 << bit % 8);
  }
}

SpillWriter::SpillWriter(const Spill& spill, bool isSortedBucket, const StringRef& uuid,
                         const SpillPlace& place)
    : spill_(spill), isSortedBucket_(isSortedBucket), place_(place) {
  if (!uuid.empty()) spillEntry_.set_uuid(uuid.data(), uuid.size());
  // Has to run first: ChoosePlace needs the finished sizes of the table and the filter.
  BuildKeyIndex();
  ChoosePlace();
}

void SpillWriter::BuildKeyIndex() {
  const size_t n = spill_.rows().size();
  // Incremental loads fix the bits per key and let the filter grow: 8000 rows take 7000 bytes.
  // Otherwise the size is fixed and the bits are shared out: 500 rows get 16 each, and more than
  // 8000 rows get 0.
  const size_t bitsPerKey = isSortedBucket_ ? 7 : 8 * kMinFilter / std::max<size_t>(n, 1);
  bloom_.resize(isSortedBucket_ ? std::clamp(7 * n / 8, kMinFilter, kMaxFilter) : kMinFilter);
  for (const Spill::Row& row : spill_.rows()) {
    AddToBloomFilter(row.key, static_cast<uint32_t>(bitsPerKey), &bloom_);
    // The table needs ascending keys, so rows() has to yield them in order.
    ldbTable_.Add(row.key, row.data);
  }
  ldbTable_.Finish();
  spillEntry_.set_bloombitsperkey(static_cast<uint32_t>(bitsPerKey));
}

void SpillWriter::ChoosePlace() {
  constexpr uint64_t kMaxOldFile = 4 << 20, kIndexBlock = 8192;
  const uint64_t header = place_.addSpillHeader ? kHeaderSize : 0;
  const uint64_t size = ldbTable_.index().CurrentOffset() + ldbTable_.data().CurrentOffset() +
                        (place_.addSpillHeader ? kHeaderSize + kMapEntrySpace : 0) +
                        (isSortedBucket_ ? bloom_.size() : 0);
  const uint64_t indexStart = RoundUp(place_.oldKeyIdxEnd, kIndexBlock);
  const uint64_t dataStart = RoundUp(place_.oldCFEnd);
  // An old file is reused if it is in the segment's container, its data stays within 4 MB, and the
  // new key index still fits below the area for families. An old index end of 10000 gives a start
  // at 16384, or 16396 for the key index behind a header.
  if (place_.oldSpillFid && place_.segFid && place_.oldSpillFid->cid() == place_.segFid->cid() &&
      place_.spillId != 1 && dataStart + spill_.size() <= kMaxOldFile &&
      indexStart + size <= kFamiliesStart) {
    createNewSpill_ = false;
    keyIndexOffset_ = indexStart + header;
    familiesStart_ = dataStart == 0 ? kFamiliesStart : dataStart;
  } else {
    keyIndexOffset_ = header;
    // A large key index pushes the families back: 600000 bytes move them to 655360.
    familiesStart_ = std::max(kFamiliesStart, RoundUp(size));
  }
}

// Compares with spillFid_ for incremental loads, so that must be set before, and must keep its
// real container; only copies in the entry are changed.
void SpillWriter::Localize(FidMsg* fid) const {
  const bool isLocal = isSortedBucket_ ? fid->cid() == spillFid_.cid()
                                       : place_.shouldLocalize && place_.segFid &&
                                             fid->cid() == place_.segFid->cid();
  if (isLocal) fid->set_cid(kThisContainer);
}

// Regions are appended, so a second call would list them twice. After an error index() is still
// empty, though families() may not be.
int SpillWriter::UpdateSpillFid(const FidMsg& fid) {
  spillFid_ = fid;
  *spillEntry_.mutable_fid() = fid;
  Localize(spillEntry_.mutable_fid());
  if (place_.backingBucketFid) {
    *spillEntry_.mutable_backingbucketfid() = *place_.backingBucketFid;
    Localize(spillEntry_.mutable_backingbucketfid());
  }
  spillEntry_.set_keyidxfmtversion(static_cast<uint32_t>(spill_.fmtVersion()));
  if (spill_.maxOndrelSeq() >= 0) spillEntry_.set_maxondrelseq(spill_.maxOndrelSeq());
  if (spill_.hasRowMetaInfo()) {
    spillEntry_.set_hasrowmetainfo(true);
    spillEntry_.set_basetime(spill_.baseTime());
  }
  if (const int err = PlaceFamilies()) return err;
  if (const int err = SerializeMapEntry()) return err;

  // The header sits right before the key index. Without one spillHdr_ is empty and nothing is
  // subtracted.
  indexEnd_ = keyIndexOffset_ - spillHdr_.size();
  if (place_.addSpillHeader) AddIndexRegion(spillHdr_, &shIov_);
  AddIndexRegion(ldbTable_.index().vecs());
  AddIndexRegion(ldbTable_.data().vecs());
  if (place_.addSpillHeader) AddIndexRegion(sme_, &smeIov_);
  if (isSortedBucket_) {
    // Without a header the map entry isn't written, yet the filter's offset counts its size, so
    // the position must be taken from there.
    indexEnd_ = static_cast<uint64_t>(spillEntry_.bloomoffset());
    AddIndexRegion(bloom_, &bloomIov_);
  }
  return 0;
}

int SpillWriter::PlaceFamilies() {
  const uint64_t idxSize = ldbTable_.index().CurrentOffset();
  const uint64_t keyIndexSize = idxSize + ldbTable_.data().CurrentOffset();
  uint64_t offset = familiesStart_;
  for (const Spill::FamilyWriter& f : spill_.families()) {
    if (f.size == 0) continue;
    SpillMapEntry::FamilyEntry* const entry = spillEntry_.add_families();
    entry->set_id(f.family.id);
    // A missing range makes readers assume any time, so it is left out unless all times are known.
    if (!f.anyTime && spill_.fmtVersion() != 0) {
      entry->mutable_timerange()->set_mints(f.timeRange.mints_);
      entry->mutable_timerange()->set_maxts(f.timeRange.maxts_);
    }
    // The values are already in the bucket: the entry points there, and no region is queued for
    // writing.
    if (place_.backingBucketFid) {
      if (f.bucketOffset > UINT32_MAX || f.size > UINT32_MAX) return EFBIG;
      entry->set_offset(static_cast<uint32_t>(f.bucketOffset));
      entry->set_length(static_cast<uint32_t>(f.size));
      continue;
    }
    const uint64_t size = f.data.CurrentOffset();
    if (size == 0) continue;  // all values are inline
    const bool canCompress = f.family.compressorType != 31;
    if (canCompress) offset = RoundUp(offset);
    // Compressed data fills whole blocks: 100000 bytes at 524288 end at 655360, with 31072 bytes
    // of padding.
    const uint64_t end = canCompress ? RoundUp(offset + size) : offset + size;
    if (end > UINT32_MAX) return EFBIG;
    entry->set_offset(static_cast<uint32_t>(offset));
    entry->set_length(static_cast<uint32_t>(size));
    families_.push_back({offset, static_cast<uint32_t>(size),
                         static_cast<uint32_t>(end - offset - size), f.family.compressorType,
                         f.data.vecs()});
    offset = end;
  }
  // Also covers a start beyond 32 bits when no family was placed. The key index lies below that
  // start, so the casts that follow lose nothing.
  if (offset > UINT32_MAX) return EFBIG;
  spillEntry_.set_keyidxoffset(static_cast<uint32_t>(keyIndexOffset_));
  spillEntry_.set_keyidxlength(static_cast<uint32_t>(keyIndexSize));
  spillEntry_.set_ldbidxlength(static_cast<uint32_t>(idxSize));
  return 0;
}

int SpillWriter::SerializeMapEntry() {
  if (isSortedBucket_) {
    spillEntry_.set_bloomlength(static_cast<uint32_t>(bloom_.size()));
    spillEntry_.set_bloomoffset(0);  // a placeholder, which has the same size as any value
  }
  SpillMapEntry stored = spillEntry_;
  if (stored.ByteSizeLong() > kMapEntrySpace) {
    // Just the file's copy loses its time ranges; the entry for the server keeps them.
    for (SpillMapEntry::FamilyEntry& f : *stored.mutable_families()) f.clear_timerange();
  }
  const size_t size = stored.ByteSizeLong();
  if (size > kMapEntrySpace) return EFBIG;
  if (isSortedBucket_) {
    const size_t offset = keyIndexOffset_ + spillEntry_.keyidxlength() + size;
    spillEntry_.set_bloomoffset(static_cast<int32_t>(offset));
    stored.set_bloomoffset(static_cast<int32_t>(offset));
  }
  sme_ = stored.SerializeAsString();

  if (!place_.addSpillHeader) return 0;
  // The last word holds the entry's size above the low 8 bits of the spill's id: size 100 and id 3
  // give 25603.
  const uint32_t rest[] = {spillEntry_.keyidxlength(),
                           static_cast<uint32_t>(size) << 8 | (place_.spillId & 0xff)};
  spillHdr_ = "SPIL";
  spillHdr_.append(reinterpret_cast<const char*>(rest), sizeof rest);
  return 0;
}

void SpillWriter::AddIndexRegion(std::span<const iovec> iovs) {
  uint64_t len = 0;
  for (const iovec& v : iovs) len += v.iov_len;
  // Keeps a view of the iovecs, not a copy, so they have to be members or belong to the spill.
  index_.push_back({indexEnd_, static_cast<uint32_t>(len), 0, 31, iovs});
  indexEnd_ += len;
}

void SpillWriter::AddIndexRegion(const std::string& bytes, iovec* iov) {
  *iov = {const_cast<char*>(bytes.data()), bytes.size()};
  AddIndexRegion({iov, 1});
}

SpillMapEntry SpillWriter::GetSpillMapEntry(int64_t numPhysicalBlocks, int64_t numLogicalBlocks,
                                            std::optional<SpillMapEntry>* extension) const {
  SpillMapEntry entry = spillEntry_;
  SpaceUsage* const usage = entry.mutable_usage();
  usage->set_numlogicalblocks(numLogicalBlocks);
  usage->set_numphysicalblocks(numPhysicalBlocks);
  usage->set_numrows(static_cast<int64_t>(spill_.rows().size()));
  usage->set_numrowswithdelete(spill_.nKeysWithDelete());
  usage->set_numrowswithhasdeletes(spill_.nKeysWithHasDeletes());
  usage->set_numremoteblocks(0);
  usage->set_numspills(0);
  usage->set_numsegments(0);
  if (place_.addSpillHeader) entry.set_smesize(static_cast<uint32_t>(sme_.size()));
  SpillMapEntry* filterEntry = &entry;
  if (extension) {
    extension->reset();
    // From 1016 bytes on, the entry has no room left for a filter of 1000. The extension repeats
    // the fid because FillSpillMapEntry checks it against the first part.
    if (spill_.fmtVersion() != 0 && entry.ByteSizeLong() + kMinFilter >= kMapEntrySpace) {
      filterEntry = &extension->emplace();
      *filterEntry->mutable_fid() = entry.fid();
    }
  }
  filterEntry->set_bloom(bloom_.data(), kMinFilter);
  return entry;
}

}  // namespace vexa::fs
