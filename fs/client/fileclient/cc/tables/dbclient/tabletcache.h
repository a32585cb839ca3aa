// A table is split by row key into tablets, each on the servers of its own container. Before any
// request for a row the client has to know which tablet holds its key.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// One tablet, as a server described it. Never changes once it is shared, so that a cache hit is
// one more reference and not a copy.
struct TabletEntry {
  std::string startKey_;  // inclusive; empty: from the table's beginning
  std::string endKey_;    // exclusive; empty: to the table's end
  Fid fid_;               // names the container whose servers have the tablet
  int64_t askedNs = 0;    // when the request began that told of it

  // Keys that cut the tablet into partitions, ascending. Asked for by bulk loads only.
  std::vector<std::string> partitionStartKeys_;
  bool hasPartitionKeys_ = false;

  // Of a stream's messages.
  int64_t minTime_ = 0, maxTime_ = 0;
  bool hasOndrelTimeRange_ = false;

  bool Holds(const StringRef& key) const {
    return !key.lt(startKey_) && (endKey_.empty() || key.lt(endKey_));
  }
  // The end of the partition that holds the key. `hint`, the caller's, makes ascending keys cheap.
  StringRef getPartnMax(const StringRef& key, size_t* hint) const;
};
using TabletRef = std::shared_ptr<const TabletEntry>;

// The tablets of one table that are known. Part of a Table. Any thread may call it. All caches
// together hold a limited number of tablets; those that were not used for longest go first.
class TabletCache {
 public:
  explicit TabletCache(Inode* inode);
  ~TabletCache();

  // Asks the table's server when the tablet isn't known: may wait. `withPartitions` for bulk
  // loads. 0 or an errno.
  int GetTabletEntry(const StringRef& key, TabletRef* tablet, bool withPartitions = false);
  // Null unless it is known. For threads that mustn't wait: they look it up with LookupTabletOp
  // (lookup.h), and add it.
  TabletRef Find(const StringRef& key);

  // Takes the place of all entries that it overlaps, unless one of them is newer.
  void AddTabletEntry(TabletRef tablet);
  // A server said that this tablet has moved or lost a part of its range. Leaves newer knowledge
  // alone.
  void InvalidateTabletEntry(const TabletEntry& tablet);
  void ClearTabletCache();

  static void SetLimit(int32_t tablets);  // TabletLRUlimit

 private:
  friend class AllTabletCaches;

  struct Known {
    TabletRef tablet;
    int64_t usedNs;
  };
  using Map = std::map<std::string_view, Known>;  // by start key, which the tablet owns

  Inode* const inode_;
  Mutex mtx_;  // innermost
  Map tablets_ VEXA_GUARDED_BY(mtx_);
  int64_t invalidatedNs_ VEXA_GUARDED_BY(mtx_) = 0;  // when one was, last
};

}  // namespace vexa::fs
