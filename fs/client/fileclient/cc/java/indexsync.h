// Tells when the secondary indexes of a table have what a program has put into some key ranges.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct TabletTries;

// Any thread may call it, also when everybody else has closed the table and the client. There is a
// tracker for each tablet of the ranges; when a tablet has been split or moved, those of its
// successors take its place.
class VexaJniIndexSyncStateTracker final : public ApiCommonIndexSyncStateTracker {
 public:
  struct KeyRange {
    std::string start, end;  // an empty end: that of the table
  };

  // `maxPutTs`: the latest put, in milliseconds.
  VexaJniIndexSyncStateTracker(Inode* table, int64_t maxPutTs);
  // Waits for requests that are under way.
  ~VexaJniIndexSyncStateTracker() override;

  // Call it once. Waits until the tablets are looked up. 0 or an errno.
  int init(const std::vector<KeyRange>& ranges);
  // 0, or why some range can't be watched. `estWaitMs` means nothing when all are synced.
  int checkIndexState(bool* synced, int64_t* estWaitMs);

 private:
  using TrackerRef = std::shared_ptr<TabletSyncStateTracker>;
  // What is to be watched in one tablet.
  struct Piece {
    TabletRef tablet;
    KeyRange range;
  };
  using Pieces = std::map<std::string, Piece>;  // by where the tablet starts

  void reenqueueKeyRange(TabletSyncStateTracker* tracker) override;
  int addNewKeyRange(const KeyRange& range, Pieces* pieces);
  void StartTrackers(const Pieces& pieces, const TabletTries& tries) VEXA_REQUIRES(mtx_);

  const ClientUse client_;  // outlives the table
  const InodeRef table_;
  const int64_t maxPutTs_;

  Mutex mtx_;  // not held while a tracker is aborted, for that may wait for reenqueueKeyRange
  std::vector<TrackerRef> trackers_ VEXA_GUARDED_BY(mtx_);
  std::vector<TrackerRef> replaced_ VEXA_GUARDED_BY(mtx_);  // may still be in reenqueueKeyRange
  int err_ VEXA_GUARDED_BY(mtx_) = 0;  // a part of the ranges isn't watched any more
  bool isClosing_ VEXA_GUARDED_BY(mtx_) = false;
};

}  // namespace vexa::fs
