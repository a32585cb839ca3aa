// Finds out when the secondary indexes of a table contain all puts into one of its tablets.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

class ApiCommonIndexSyncStateTracker;

// Asks the tablet's server repeatedly, at first soon and later every five seconds, until the
// indexes are up to date, the request fails, somebody aborts it, or the client closes. Any thread
// may call it.
class TabletSyncStateTracker : public std::enable_shared_from_this<TabletSyncStateTracker> {
 public:
  // Tracks the tablet's keys between start and end. `maxPutTs` is the time of the latest put, in
  // milliseconds. Acts for the thread's user.
  //
  // When the tablet has changed, this tracker ends: after a pause, it is passed to the parent,
  // which continues with new trackers for its keys. They get its `tries`, so that pauses keep
  // growing. The parent is called from a thread of ours, until Abort has returned or the tracker
  // has ended otherwise. In that call, it mustn't abort this tracker.
  static std::shared_ptr<TabletSyncStateTracker> Start(Inode* table,
                                                       ApiCommonIndexSyncStateTracker* parent,
                                                       const StringRef& startKey,
                                                       const StringRef& endKey, TabletRef tablet,
                                                       int64_t maxPutTs, TabletTries tries = {});

  bool IsDone();
  bool IsAborted();  // it has ended, but the indexes may not be up to date
  int err();         // 0, the error of the last request, or ECANCELED
  int64_t EstimatedWaitMs();
  // Waits for a running request, so hold no lock that the parent needs.
  void Abort();

  const std::string& startKey() const { return startKey_; }
  const std::string& endKey() const { return endKey_; }
  int64_t maxPutTs() const { return maxPutTs_; }

  // For the parent, when the tracker is passed to it.
  const TabletTries& tries() const { return tries_; }
  bool IsFinal(const Fid& found) const { return verdict_.IsFinal(tablet_->fid_, found); }

 private:
  enum State : uint8_t { kWaiting, kBusy, kEnded };

  TabletSyncStateTracker(Inode* table, ApiCommonIndexSyncStateTracker* parent,
                         const StringRef& startKey, const StringRef& endKey, TabletRef tablet,
                         int64_t maxPutTs, TabletTries tries);

  void RunAfter(int64_t ms);
  void CheckTabletSyncState();
  void Answered(int err);
  // Returns the pause before the next request; 0: the tracker has to end.
  int64_t TakeReply(int err);
  bool HasIndexes() const VEXA_REQUIRES(mtx_);
  // To be called by the thread that has set kBusy.
  void End();

  ApiCommonIndexSyncStateTracker* const parent_;
  const std::string startKey_, endKey_;
  const TabletRef tablet_;
  const int64_t maxPutTs_;
  const IdentityRef user_;

  // Only used by the thread that has set kBusy.
  InodeRef table_;         // null after the end
  TabletTries tries_;      // since the last good answer
  TabletVerdict verdict_;  // about the last answer
  std::optional<TabletSyncStateOp> question_;
  GlobalDispatchWA step_;
  std::shared_ptr<TabletSyncStateTracker> self_;  // keeps this alive for a pause or an answer

  Mutex mtx_;
  CondVar cv_;  // signals that it isn't busy any more
  State state_ VEXA_GUARDED_BY(mtx_) = kWaiting;
  bool shouldAbort_ VEXA_GUARDED_BY(mtx_) = false;
  int64_t waitIntervalMs_ VEXA_GUARDED_BY(mtx_);
  std::optional<int64_t> minReplTs_ VEXA_GUARDED_BY(mtx_);  // the indexes have all puts until then
  bool replicaCaughtUp_ VEXA_GUARDED_BY(mtx_) = false;
  int err_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
