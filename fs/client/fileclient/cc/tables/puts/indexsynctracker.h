// Tells when the secondary indexes of a table have what was put into one of its tablets.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"

namespace vexa::fs {

class ApiCommonIndexSyncStateTracker;
class TabletBucketReplTimeResponse;

// Asks the tablet's server, at first soon and then every five seconds, until the indexes are up to
// date, the request fails, somebody aborts it, or the client closes. Any thread may call it.
class TabletSyncStateTracker : public std::enable_shared_from_this<TabletSyncStateTracker> {
 public:
  // For the keys from start to end that the tablet holds; `maxPutTs`: the latest put, in
  // milliseconds. Acts for the thread's user.
  //
  // When the tablet has changed, the parent gets the tracker after a pause, to follow its keys
  // elsewhere; then this one has ended. That is a call from a thread of our own. It may come until
  // Abort has returned or the tracker has ended otherwise, and must not abort this tracker itself.
  // Those that follow take over its `tries`, by which the pauses grow.
  static std::shared_ptr<TabletSyncStateTracker> Start(Inode* table,
                                                       ApiCommonIndexSyncStateTracker* parent,
                                                       const StringRef& startKey,
                                                       const StringRef& endKey, TabletRef tablet,
                                                       int64_t maxPutTs, TabletTries tries = {});

  bool IsDone();
  bool IsAborted();  // it has ended, and the indexes may not be up to date
  int err();         // 0, that of the last request, or ECANCELED
  int64_t EstimatedWaitMs();
  // Waits for a request that is under way, so hold no lock that the parent needs.
  void Abort();

  const std::string& startKey() const { return startKey_; }
  const std::string& endKey() const { return endKey_; }
  int64_t maxPutTs() const { return maxPutTs_; }

  // For the parent that has got it.
  const TabletTries& tries() const { return tries_; }
  bool IsFinal(const Fid& found) const { return verdict_.IsFinal(tablet_->fid_, found); }

 private:
  enum State : uint8_t { kWaiting, kBusy, kEnded };

  TabletSyncStateTracker(Inode* table, ApiCommonIndexSyncStateTracker* parent,
                         const StringRef& startKey, const StringRef& endKey, TabletRef tablet,
                         int64_t maxPutTs, TabletTries tries);

  void RunAfter(int64_t ms);
  void CheckTabletSyncState();
  int Ask(TabletBucketReplTimeResponse* reply);
  // When to go on; 0: it has to end.
  int64_t TakeReply(int err, const TabletBucketReplTimeResponse& reply);
  bool HasIndexes() const VEXA_REQUIRES(mtx_);
  // By the one who has made it busy.
  void End();

  ApiCommonIndexSyncStateTracker* const parent_;
  const std::string startKey_, endKey_;
  const TabletRef tablet_;
  const int64_t maxPutTs_;
  const IdentityRef user_;

  // Whoever is busy with the tracker uses these.
  InodeRef table_;         // until it ends
  TabletTries tries_;      // since the last good answer
  TabletVerdict verdict_;  // on the last answer
  GlobalDispatchWA step_;
  std::shared_ptr<TabletSyncStateTracker> self_;  // with step_

  Mutex mtx_;
  CondVar cv_;  // it isn't busy any more
  State state_ VEXA_GUARDED_BY(mtx_) = kWaiting;
  bool shouldAbort_ VEXA_GUARDED_BY(mtx_) = false;
  int64_t waitIntervalMs_ VEXA_GUARDED_BY(mtx_);
  std::optional<int64_t> minReplTs_ VEXA_GUARDED_BY(mtx_);  // the indexes have what is older
  bool replicaCaughtUp_ VEXA_GUARDED_BY(mtx_) = false;
  int err_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
