// A table is split by row key into tablets, each on the servers of its own container. Before any
// request for a row, the client has to find the tablet that holds its key.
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

// One tablet, as described by a server. Never changes once it is shared, so that cache hits needn't
// copy it.
struct TabletEntry {
  std::string startKey_;  // inclusive; empty: from the table's beginning
  std::string endKey_;    // exclusive; empty: to the table's end
  Fid fid_;               // names the container whose servers have the tablet
  int64_t askedNs = 0;    // when the request for it was started

  // Keys that divide the tablet into partitions, ascending. Only bulk loads ask for them.
  std::vector<std::string> partitionStartKeys_;
  bool hasPartitionKeys_ = false;

  // For a stream's messages.
  int64_t minTime_ = 0, maxTime_ = 0;
  bool hasOndrelTimeRange_ = false;

  bool Holds(const StringRef& key) const {
    return !key.lt(startKey_) && (endKey_.empty() || key.lt(endKey_));
  }
  // The end of the partition that holds the key. `hint` belongs to the caller, and makes this cheap
  // for ascending keys.
  StringRef getPartnMax(const StringRef& key, size_t* hint) const;
};
using TabletRef = std::shared_ptr<const TabletEntry>;

// The known tablets of one table. Part of a Table. Any thread may call it. The caches of all tables
// together hold a limited number of tablets; the least recently used ones are dropped first.
class TabletCache {
 public:
  explicit TabletCache(Inode* inode);
  ~TabletCache();

  // Asks the table's server when the tablet isn't known, so it may wait. `withPartitions` is for
  // bulk loads. 0 or an errno.
  int GetTabletEntry(const StringRef& key, TabletRef* tablet, bool withPartitions = false);
  // Null when the tablet isn't known. For threads that mustn't wait: they look it up with
  // LookupTabletOp (lookup.h) and add it.
  TabletRef Find(const StringRef& key);

  // Replaces all entries that overlap with it, unless one of them is newer.
  void AddTabletEntry(TabletRef tablet);
  // To be called when a server has said that the tablet has moved or lost a part of its range.
  // Keeps the entry if it is another tablet's by now.
  void InvalidateTabletEntry(const TabletEntry& tablet);
  void ClearTabletCache();

  static void SetLimit(int32_t tablets);  // of all tables together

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
  int64_t invalidatedNs_ VEXA_GUARDED_BY(mtx_) = 0;  // time of the last invalidation
};

}  // namespace vexa::fs
