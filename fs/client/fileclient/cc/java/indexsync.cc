#include "fs/client/fileclient/cc/java/indexsync.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/indexsynctracker.h"

namespace vexa::fs {

static VexClient* Retained(VexClient* client) {
  RetainClient(client);
  return client;
}

VexaJniIndexSyncStateTracker::VexaJniIndexSyncStateTracker(Inode* table, int64_t maxPutTs)
    : client_(Retained(table->client())), table_(InodeRef::Share(table)), maxPutTs_(maxPutTs) {}

VexaJniIndexSyncStateTracker::~VexaJniIndexSyncStateTracker() {
  std::vector<TrackerRef> all;
  {
    MutexLock lock(mtx_);
    isClosing_ = true;
    all = std::move(trackers_);
    all.insert(all.end(), replaced_.begin(), replaced_.end());
  }
  for (const TrackerRef& tracker : all) tracker->Abort();
}

// The later one of two ends.
static const std::string& LaterEnd(const std::string& a, const std::string& b) {
  return a.empty() || (!b.empty() && b < a) ? a : b;
}

int VexaJniIndexSyncStateTracker::addNewKeyRange(const KeyRange& range, Pieces* pieces) {
  std::string start = range.start;
  for (;;) {
    TabletRef tablet;
    if (const int err = Table::Of(*table_).tablets().GetTabletEntry(start, &tablet)) return err;
    const std::string& tabletEnd = tablet->endKey_;
    const bool goesOn = !tabletEnd.empty() && (range.end.empty() || tabletEnd < range.end);
    const std::string& end = goesOn ? tabletEnd : range.end;
    const auto [known, isNew] = pieces->try_emplace(tablet->startKey_, Piece{tablet, {start, end}});
    if (!isNew) {
      KeyRange& watched = known->second.range;
      watched = {std::min(watched.start, start), LaterEnd(watched.end, end)};
    }
    if (!goesOn) return 0;
    start = tabletEnd;
  }
}

void VexaJniIndexSyncStateTracker::StartTrackers(const Pieces& pieces, const TabletTries& tries) {
  for (const auto& [start, piece] : pieces) {
    trackers_.push_back(TabletSyncStateTracker::Start(
        table_.get(), this, piece.range.start, piece.range.end, piece.tablet, maxPutTs_, tries));
  }
}

int VexaJniIndexSyncStateTracker::init(const std::vector<KeyRange>& ranges) {
  Pieces pieces;
  for (const KeyRange& range : ranges) {
    if (const int err = addNewKeyRange(range, &pieces)) return err;
  }
  MutexLock lock(mtx_);
  StartTrackers(pieces, {});
  return 0;
}

void VexaJniIndexSyncStateTracker::reenqueueKeyRange(TabletSyncStateTracker* tracker) {
  Pieces pieces;
  int err = addNewKeyRange({tracker->startKey(), tracker->endKey()}, &pieces);
  for (const auto& [start, piece] : pieces) {
    if (!err && tracker->IsFinal(piece.tablet->fid_)) err = ESTALE;
  }
  MutexLock lock(mtx_);
  if (isClosing_) return;
  const auto old = std::find_if(trackers_.begin(), trackers_.end(),
                                [&](const TrackerRef& t) { return t.get() == tracker; });
  std::erase_if(replaced_, [](const TrackerRef& t) { return t->IsAborted(); });
  replaced_.push_back(std::move(*old));
  trackers_.erase(old);
  if (err) {
    err_ = err;
  } else {
    StartTrackers(pieces, tracker->tries());
  }
}

int VexaJniIndexSyncStateTracker::checkIndexState(bool* synced, int64_t* estWaitMs) {
  MutexLock lock(mtx_);
  if (err_) return err_;
  *synced = true;
  *estWaitMs = INT64_MAX;
  for (const TrackerRef& tracker : trackers_) {
    if (tracker->IsDone()) continue;
    if (tracker->IsAborted()) return tracker->err();
    *synced = false;
    *estWaitMs = std::min(*estWaitMs, tracker->EstimatedWaitMs());
  }
  return 0;
}

}  // namespace vexa::fs
