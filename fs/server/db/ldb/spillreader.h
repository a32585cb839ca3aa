// Reads what spill files and their map entries tell (spill.h, spillwriter.h).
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

// A row's key entry, taken apart.
struct SpillKeyEntryDesc {
  std::vector<SpillFamilyValue> values;
  std::string inlineBuf;
  // By value, empty where there is none. They point into the key entry.
  std::vector<StringRef> rowIndexes, rowMetaInfos;
};

// False when the entry is damaged. Versions are 0, a message, and 1 and 2.
bool ParseKeyEntry(int fmtVersion, const StringRef& value, SpillKeyEntryDesc* out);

// The times of a row, from one of rowMetaInfos. `baseTime` is that of the spill's map entry.
bool RowMetaInfoRead(const StringRef& bytes, uint64_t baseTime, RowMetaInfo* rmi);

// Null when the spill has nothing of the family.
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

// May the spill have cells that are wanted? From the families where it may, older spills are asked
// without regard to the latest wanted time. `readFamilies` are those that the read wants at all.
bool CheckOverlapAndUpdateTimeConstraint(std::span<const int> readFamilies,
                                         const SpillMapEntry& sme, TimeConstraint* constraint);
// Are all cells of the wanted families older than the read wants?
bool CheckExpired(std::span<const int> readFamilies, const SpillMapEntry& sme,
                  const TimeConstraint& constraint);
// The times of all cells. Everything when they aren't known of one family.
DBTimeRange ComputeTimeRangeForSpillEntries(std::span<const SpillMapEntry> entries);

// Map entries are kept in a key-value store under the spill's index; a second part of one, with the
// filter, under the index with the highest bit set. Give the first part first. False when `kv`
// belongs to another spill or is damaged.
bool FillSpillMapEntry(const KvMsg& kv, uint32_t index, SpillMapEntry* e);

}  // namespace vexa::fs
