// Reads spill files and their map entries (spill.h, spillwriter.h).
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs/common/rowfmt/rowreducer.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/server/db/ldb/spill.h"

namespace vexa::fs {

class KvMsg;

// The parts of a row's key entry.
struct SpillKeyEntryDesc {
  std::vector<SpillFamilyValue> values;
  std::string inlineBuf;
  // One for each value, or empty. They point into the key entry.
  std::vector<StringRef> rowIndexes, rowMetaInfos;
};

// False when the entry is damaged. Versions are 0, a message, and 1 and 2.
bool ParseKeyEntry(int fmtVersion, const StringRef& value, SpillKeyEntryDesc* out);

// The times of a row, from one of rowMetaInfos. `baseTime` is that of the spill's map entry.
bool RowMetaInfoRead(const StringRef& bytes, uint64_t baseTime, RowMetaInfo* rmi);

// Null when the spill has nothing from the family.
const SpillMapEntry::FamilyEntry* FindFamilyEntry(const SpillMapEntry& sme, int famId);

// The times that a read wants, by family.
struct TimeConstraint {
  struct Info {
    int familyId = 0;
    DBTimeRange timeRange;
    bool overlaps = false;
  };
  std::vector<Info> families;
};

// Whether the spill may have wanted cells. For families where it may, the latest wanted time is
// then ignored in older spills. `readFamilies` are all families that the read wants.
bool CheckOverlapAndUpdateTimeConstraint(std::span<const int> readFamilies,
                                         const SpillMapEntry& sme, TimeConstraint* constraint);
// Whether all cells of the wanted families are older than the read wants.
bool CheckExpired(std::span<const int> readFamilies, const SpillMapEntry& sme,
                  const TimeConstraint& constraint);
// The times of all cells; an unlimited range when they aren't known for one of the families.
DBTimeRange ComputeTimeRangeForSpillEntries(std::span<const SpillMapEntry> entries);

// Map entries are kept in a key-value store under the spill's index; an entry may have a second
// part with the filter, under the index with the highest bit set. Pass the first part first. False
// when `kv` belongs to another spill or is damaged.
bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e);

}  // namespace vexa::fs
