// All tablets of a table at once, for those who divide work by them.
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

// Part of a Table. The tablets are kept for a limited time, and for as long as there is memory. Any
// thread may call it; what asks the server, may wait. One thread asks at a time, the others wait
// for what it finds.
class TabletMap {
 public:
  explicit TabletMap(Inode* inode) : inode_(inode) {}

  // The tablets from the one that holds `startKey` to the last that begins at `endKey` or before.
  // ENOMEM when the caches of all tables are full; there is room soon.
  int GetFullTabletMap(const StringRef& startKey, const StringRef& endKey,
                       TabletLookupResponse* tablets);
  // Asks the server, whatever is known. An empty `endKey` counts to the table's end.
  int GetNumTabletsInRange(const StringRef& startKey, const StringRef& endKey, int* count);
  // Shares the table's rows and bytes out among them.
  void PopulateTabletStats(TabletLookupResponse* tablets);

  // What is known may be older than that: it goes then.
  void ServerHas(uint64_t version);
  void ClearTabletMap();

  uint32_t cachedBytes();

  static std::atomic<int64_t> TABLET_MAP_TTL_MILLIS;

 private:
  struct Entry {
    std::string startKey;  // the next one's is the end
    Fid fid;
  };
  struct Tablets {
    std::vector<Entry> entries;  // one at least
    uint64_t version = 0;
    uint32_t bytes = 0;
  };
  using TabletsRef = std::shared_ptr<const Tablets>;

  // `known` if the server has nothing newer.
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
