// All tablets of a table at once, for callers that divide work by tablet.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class TabletLookupResponse;

// Part of a Table. The tablets are kept for a limited time, and only while there is memory. Any
// thread may call it; functions that ask the server may wait. One thread asks at a time, and the
// others wait for its result.
class TabletMap {
 public:
  explicit TabletMap(Inode* inode) : inode_(inode) {}

  // The tablets from the one that holds `startKey` to the last one that starts at or before
  // `endKey`. ENOMEM when the caches of all tables are full; there will be room soon.
  int GetFullTabletMap(const StringRef& startKey, const StringRef& endKey,
                       TabletLookupResponse* tablets);
  // Always asks the server. An empty `endKey` means the table's end.
  int GetNumTabletsInRange(const StringRef& startKey, const StringRef& endKey, int* count);
  // Gives each tablet an equal share of the table's rows and bytes.
  void PopulateTabletStats(TabletLookupResponse* tablets);

  // To be called with the version that the server has.
  void DropOlderThan(uint64_t version);
  void ClearTabletMap();

  uint32_t cachedBytes();

  static std::atomic<int64_t> TABLET_MAP_TTL_MILLIS;

 private:
  struct Entry {
    std::string startKey;  // the end is the start key of the next entry
    Fid fid;
  };
  struct Tablets {
    std::vector<Entry> entries;  // at least one
    uint64_t version = 0;
    uint32_t bytes = 0;
  };
  using TabletsRef = std::shared_ptr<const Tablets>;

  // Returns `known` if the server has nothing newer.
  int Fetch(const TabletsRef& known, TabletsRef* tablets);
  static void Fill(const Tablets& tablets, const StringRef& startKey, const StringRef& endKey,
                   TabletLookupResponse* answer);

  Inode* const inode_;
  Mutex mtx_;  // innermost
  CondVar fetched_;
  bool fetching_ VEXA_GUARDED_BY(mtx_) = false;
  TabletsRef tablets_ VEXA_GUARDED_BY(mtx_);
  int64_t lastUpdateMs_ VEXA_GUARDED_BY(mtx_) = 0;
  int numClears_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
