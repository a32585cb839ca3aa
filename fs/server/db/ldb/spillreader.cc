/*
 * Decodes the key entries and map entries of spills, and decides from the time ranges of families
 * whether a read needs a spill. ParseKeyEntry picks a parser by version, and both fill the same
 * description, so callers needn't know the format. FillSpillMapEntry builds a map entry from one
 * or two stored messages, and the time checks then look up families in it. Nothing is shared
 * between calls: results go into the caller's objects, which may be partly filled after a failure.
 */
#include "fs/server/db/ldb/spillreader.h"

#include <algorithm>
#include <cstring>

#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kExtension = 1u << 31;

// The views for row indexes and times stay empty here, but there is one for each value, so that
// callers can index them as in later versions. The inline bytes are copied because the message is
// local.
bool ParseKeyEntryV0(const StringRef& value, SpillKeyEntryDesc* out) {
  SpillKeyEntry entry;
  if (!entry.ParseFromArray(value.data(), static_cast<int>(value.size())) ||
      entry.inlinevalue().size() > kMaxSpillInline) {
    TRACE(DB, ERROR, "Invalid key entry");
    return false;
  }
  for (const SpillKeyEntry::FamilyValue& v : entry.values()) {
    // Keeps the low 30 bits of the id: 0x40000001 would become 1.
    out->values.push_back(
        {static_cast<uint32_t>(v.id()) & 0x3fffffff, 0, v.inlined(), v.offset(), v.length()});
  }
  out->rowIndexes.resize(out->values.size());
  out->rowMetaInfos.resize(out->values.size());
  out->inlineBuf = entry.inlinevalue();
  return true;
}

// Takes the lengths of some parts, and then the parts, from the front of `bytes`.
bool TakeParts(std::string_view* bytes, const std::vector<StringRef*>& parts) {
  // Two cursors: `lengths` walks the table of lengths while `bytes` moves through the parts behind
  // it. Parts of 3 and 5 bytes take 8 + 3 + 5 = 16 bytes in all.
  std::string_view lengths = *bytes;
  if (parts.size() * 4 > bytes->size()) return false;
  bytes->remove_prefix(parts.size() * 4);
  for (StringRef* const part : parts) {
    uint32_t length;
    memcpy(&length, lengths.data(), sizeof length);
    lengths.remove_prefix(sizeof length);
    // Compared with what is left after earlier parts, so the sum of the lengths can't run past the
    // end either.
    if (length > bytes->size()) return false;
    *part = bytes->substr(0, length);
    bytes->remove_prefix(length);
  }
  return true;
}

// Layout: a head of 4 bytes, n values, the inline bytes, the row indexes and then the row times,
// these last two each preceded by their lengths.
bool ParseKeyEntryV2(const StringRef& value, SpillKeyEntryDesc* out) {
  const int size = static_cast<int>(value.size());
  uint32_t head;
  // Demands room for one value even if the head then says that there are none.
  if (value.size() < sizeof head + sizeof(SpillFamilyValue)) {
    TRACE(DB, ERROR, "Invalid Key entry of sz %d", size);
    return false;
  }
  memcpy(&head, value.data(), sizeof head);
  // The low 10 bits count the values, the next 10 give the inline length: 20483 = 20 * 1024 + 3
  // means 3 values and 20 inline bytes.
  const uint32_t n = head & 1023, inlineLen = head >> 10 & 1023;
  const size_t valuesSize = n * sizeof(SpillFamilyValue);
  const size_t expected = sizeof head + valuesSize + inlineLen;
  if (value.size() < expected || inlineLen > kMaxSpillInline) {
    TRACE(DB, ERROR, "Invalid Key entry sz %d found, expectedSz at least %d", size,
          static_cast<int>(expected));
    return false;
  }
  out->values.resize(n);
  out->rowIndexes.resize(n);
  out->rowMetaInfos.resize(n);
  // An empty vector may have a null data(), which memcpy must not get even for 0 bytes.
  if (n > 0) memcpy(out->values.data(), value.data() + sizeof head, valuesSize);
  out->inlineBuf.assign(value.data() + sizeof head + valuesSize, inlineLen);

  std::string_view rest = value.view().substr(expected);
  std::vector<StringRef*> indexes, infos;
  for (uint32_t i = 0; i < n; ++i) {
    // Row indexes are stored just for the values flagged so, times for each value. The pointers
    // stay good since the vectors got their final size above.
    if (out->values[i].hasRowIndex) indexes.push_back(&out->rowIndexes[i]);
    infos.push_back(&out->rowMetaInfos[i]);
  }
  // The order matters, as the first call leaves `rest` at the times. These may be missing
  // altogether, and bytes after them are ignored.
  if (TakeParts(&rest, indexes) && (rest.empty() || TakeParts(&rest, infos))) return true;
  TRACE(DB, ERROR, "Invalid Key entry of sz %d", size);
  return false;
}

// `t` comes in as a distance back from `base` and goes out as an absolute time: with base 1000, a
// stored 30 becomes 970.
void AddDistance(const RowTime& base, RowTime* t) {
  t->set_time(base.time() - t->time());
  t->set_uniq(base.uniq() - t->uniq());
}

// The spill's entry for a family that the read wants.
const SpillMapEntry::FamilyEntry* FindWanted(std::span<const int> readFamilies,
                                             const SpillMapEntry& sme, int famId) {
  // A family that isn't read gives null, just like one that the spill lacks, so callers skip both
  // alike.
  const bool isRead =
      std::find(readFamilies.begin(), readFamilies.end(), famId) != readFamilies.end();
  return isRead ? FindFamilyEntry(sme, famId) : nullptr;
}

bool AddExtension(const KvMsg& kv, uint32_t index, SpillMapEntry* e) {
  // FillSpillMapEntry clears this flag after a good first part; while it is set there is nothing
  // to extend.
  if (e->isspillempty()) {
    TRACE(DB, ERROR, "Invalid SpillMapEntry: empty spillmap entry has extension");
    return false;
  }
  if (!e->has_fid()) {
    TRACE(DB, ERROR, "Invalid SpillMapEntry: no fid");
    return false;
  }
  SpillMapEntry extension;
  if (!extension.ParseFromString(kv.value())) {
    TRACE(DB, ERROR, "Invalid SpillMapEntry: parse failed for extn entry");
    return false;
  }
  if (!extension.has_fid()) {
    TRACE(DB, ERROR, "Invalid SpillMapEntry: no fid in extn entry");
    return false;
  }
  const FidMsg &a = extension.fid(), &b = e->fid();
  // Matching keys don't prove that both parts describe the same file; the fids do.
  if (a.cid() != b.cid() || a.cinum() != b.cinum() || a.uniq() != b.uniq()) {
    TRACE(DB, ERROR,
          "Invalid SpillMapEntries: fids mismatch smefid %u.%u.%u fid in spill entry %u.%u.%u",
          a.cid(), a.cinum(), a.uniq(), b.cid(), b.cinum(), b.uniq());
    return false;
  }
  if (!extension.has_bloom()) {
    TRACE(DB, ERROR, "Invalid SpillMapEntry: no bloom in extn entry");
    return false;
  }
  TRACE(DB, DEBUG, "merging spillMapEntry %d spillFid %u.%u.%u", index, a.cid(), a.cinum(),
        a.uniq());
  // Fields set in the extension replace single ones and are appended to repeated ones.
  e->MergeFrom(extension);
  return true;
}

}  // namespace

bool ParseKeyEntry(int fmtVersion, const StringRef& value, SpillKeyEntryDesc* out) {
  *out = {};
  if (fmtVersion < 0 || fmtVersion > 2) {
    TRACE(DB, ERROR, "Invalid fmtversion %d", fmtVersion);
    return false;
  }
  return fmtVersion == 0 ? ParseKeyEntryV0(value, out) : ParseKeyEntryV2(value, out);
}

bool RowMetaInfoRead(const StringRef& bytes, uint64_t baseTime, RowMetaInfo* rmi) {
  if (!rmi->ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) {
    TRACE(DB, ERROR, "RowMetaInfo: parse failed.");
    return false;
  }
  RowIndexHeader* const rih = rmi->mutable_rih();
  RowTime* const base = rih->mutable_baserowtime();
  // Must come before the calls below, which measure from the resolved base. With baseTime 5000 and
  // a stored 200 the base is 4800, and a creation time stored as 30 becomes 4770.
  base->set_time(baseTime - base->time());
  RowIndexNodeInfo* const root = rih->mutable_rootinfo();
  AddDistance(*base, root->mutable_createtime());
  AddDistance(*base, root->mutable_updatetime());
  AddDistance(*base, root->mutable_deletetime());
  return true;
}

const SpillMapEntry::FamilyEntry* FindFamilyEntry(const SpillMapEntry& sme, int famId) {
  for (const SpillMapEntry::FamilyEntry& f : sme.families()) {
    if (f.id() == famId) return &f;
  }
  return nullptr;
}

bool CheckOverlapAndUpdateTimeConstraint(std::span<const int> readFamilies,
                                         const SpillMapEntry& sme, TimeConstraint* constraint) {
  bool any = false;
  for (TimeConstraint::Info& info : constraint->families) {
    const auto* const f = FindWanted(readFamilies, sme, info.familyId);
    if (!f) continue;
    // Both ends are inclusive: a wanted 10..20 meets a spill with 20..30 but not one with 21..30.
    // Without a time range the spill has to be read.
    if (f->has_timerange() && (info.timeRange.maxts_ < f->timerange().mints() ||
                               f->timerange().maxts() < info.timeRange.mints_)) {
      continue;
    }
    // This outlasts the call, so pass newer spills first: after a hit, 10..20 has no upper limit,
    // and a later spill with 25..30 overlaps too.
    info.timeRange.maxts_ = INT64_MAX;
    any = info.overlaps = true;
  }
  return any;
}

bool CheckExpired(std::span<const int> readFamilies, const SpillMapEntry& sme,
                  const TimeConstraint& constraint) {
  // One family that reaches the earliest wanted time is enough to keep the spill: if 10 is wanted,
  // a latest time of 9 is expired and 10 isn't. The result is also true when the spill has none of
  // the wanted families.
  return std::none_of(constraint.families.begin(), constraint.families.end(), [&](const auto& i) {
    const auto* const f = FindWanted(readFamilies, sme, i.familyId);
    return f && (!f->has_timerange() || f->timerange().maxts() >= i.timeRange.mints_);
  });
}

DBTimeRange ComputeTimeRangeForSpillEntries(std::span<const SpillMapEntry> entries) {
  DBTimeRange range;
  for (const SpillMapEntry& entry : entries) {
    if (entry.isspillempty()) continue;
    for (const SpillMapEntry::FamilyEntry& f : entry.families()) {
      range.Add(f.has_timerange() ? f.timerange().mints() : INT64_MIN);
      range.Add(f.has_timerange() ? f.timerange().maxts() : INT64_MAX);
    }
  }
  return range;
}

bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e) {
  const uint32_t key = kv.key().intkey();
  // For index 5, key 5 is the first part and 0x80000005 the second; other keys return false and
  // leave `e` alone.
  if (key != index) return (key & ~kExtension) == index && AddExtension(kv, index, e);
  // Parsing replaces what `e` held, so a first part that came after its extension would drop the
  // filter.
  if (!e->ParseFromString(kv.value())) {
    TRACE(DB, ERROR, "Invalid SpillMapEntry: parse failed");
    return false;
  }
  if (!e->has_fid()) {
    TRACE(DB, ERROR, "Invalid SpillMapEntry: no fid");
    return false;
  }
  for (int i = 0; i < e->families_size(); ++i) {
    if (e->families(i).has_id()) continue;
    TRACE(DB, ERROR, "Invalid SpillMapEntry: no familyId, for %d FamilyEntry", i);
    return false;
  }
  // Set last, so that an entry which failed a check isn't marked as filled by this call.
  e->set_isspillempty(false);
  return true;
}

}  // namespace vexa::fs
