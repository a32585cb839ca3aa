/*
 * Finds the tablet for a row key in an ordered map per table, and asks a server when the map has
 * no answer. New answers go through AddTabletEntry, which replaces what they overlap and then lets
 * AllTabletCaches enforce the limit that all tables share. Times decide conflicts: when a request
 * was started tells which answer is newer, and the last use tells what to evict.
 */
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/common/clock.h"

namespace vexa::fs {

// The hint is the index of the first partition key above `key`. The old value and its successor
// are tried before a binary search. With keys d and m and end key t, key f moves hint 0 to 1 and
// returns m; key p then moves it to 2, which is past the keys, and returns t.
StringRef TabletEntry::getPartnMax(const StringRef& key, size_t* hint) const {
  const std::vector<std::string>& keys = partitionStartKeys_;
  if (key.lt(startKey_)) return startKey_;
  const auto endsBehind = [&](size_t i) { return i == keys.size() || key.lt(keys[i]); };
  const auto holds = [&](size_t i) {
    return i <= keys.size() && endsBehind(i) && (i == 0 || !endsBehind(i - 1));
  };
  if (!holds(*hint) && !holds(++*hint)) {
    const auto end = std::upper_bound(keys.begin(), keys.end(), key.view());
    *hint = static_cast<size_t>(end - keys.begin());
  }
  return *hint == keys.size() ? endKey_ : keys[*hint];
}

// ---- The limit ----------------------------------------------------------------------------------

// Counts the tablets in the caches of all tables. Its lock is taken before a cache's.
class AllTabletCaches {
 public:
  // Never destroyed, so caches that are destroyed while the program exits can still leave.
  static AllTabletCaches& Get() {
    static AllTabletCaches& all = *new AllTabletCaches;
    return all;
  }

  void Join(TabletCache* cache) {
    MutexLock lock(mtx_);
    caches_.insert(cache);
  }
  void Leave(TabletCache* cache) {
    MutexLock lock(mtx_);
    caches_.erase(cache);
  }

  void Count(ptrdiff_t change) { numTablets_.fetch_add(change, std::memory_order_relaxed); }
  void MakeRoom();

  std::atomic<int32_t> limit{4099};

 private:
  Mutex mtx_;
  std::unordered_set<TabletCache*> caches_ VEXA_GUARDED_BY(mtx_);
  std::atomic<ptrdiff_t> numTablets_{0};
};

// Finds the cut-off time in a first pass over all caches, and erases in a second. With the limit
// 4099 and as many tablets, the excess is 1 and 4099 / 64 adds 64, so the 65 oldest go. Must be
// called without a cache's lock.
void AllTabletCaches::MakeRoom() {
  if (numTablets_.load(std::memory_order_relaxed) < limit) return;
  std::vector<TabletRef> gone;  // freed after unlocking
  std::vector<int64_t> times;
  MutexLock lock(mtx_);
  // Counted again under the lock, because another thread may have made room meanwhile.
  const ptrdiff_t excess = numTablets_.load(std::memory_order_relaxed) - limit + 1;
  if (excess <= 0) return;
  for (TabletCache* const cache : caches_) {
    MutexLock inner(cache->mtx_);
    for (const auto& [key, known] : cache->tablets_) times.push_back(known.usedNs);
  }
  if (times.empty()) return;
  // Drops some more than necessary, so that not every look-up has to go through all tablets.
  const size_t count = std::min(times.size(), static_cast<size_t>(excess + limit / 64));
  const auto last = times.begin() + static_cast<ptrdiff_t>(count) - 1;
  std::nth_element(times.begin(), last, times.end());
  for (TabletCache* const cache : caches_) {
    MutexLock inner(cache->mtx_);
    Count(-static_cast<ptrdiff_t>(std::erase_if(cache->tablets_, [&](auto& entry) {
      // Entries that were used or added since the first pass have later times and stay. Those that
      // tie with the cut-off go too.
      if (entry.second.usedNs > *last) return false;
      gone.push_back(std::move(entry.second.tablet));
      return true;
    })));
  }
}

void TabletCache::SetLimit(int32_t tablets) { AllTabletCaches::Get().limit = tablets; }

// ---- One table ----------------------------------------------------------------------------------

TabletCache::TabletCache(Inode* inode) : inode_(inode) { AllTabletCaches::Get().Join(this); }

TabletCache::~TabletCache() {
  // Comes first: it waits for a running MakeRoom, and afterwards none can reach this cache.
  AllTabletCaches::Get().Leave(this);
  ClearTabletCache();
}

TabletRef TabletCache::Find(const StringRef& key) {
  const int64_t now = clk::MonoNs();
  MutexLock lock(mtx_);
  auto it = tablets_.upper_bound(key.view());
  // Only the last tablet that starts at or before the key can hold it. It may still end too early,
  // as the cached tablets can have gaps between them.
  if (it == tablets_.begin()) return nullptr;
  Known& known = (--it)->second;
  if (!known.tablet->Holds(key)) return nullptr;
  known.usedNs = now;
  return known.tablet;
}

int TabletCache::GetTabletEntry(const StringRef& key, TabletRef* tablet, bool withPartitions) {
  VexClient& client = *inode_->client();
  TabletRef found = Find(key);
  for (Fid stale;;) {
    if (!found) {
      LookupTabletOp lookup(inode_, key);
      const int err =
          client.cidCache().WatchGet(inode_->primaryFid().cid, [&] { return lookup.Wait(client); });
      if (err) return err;
      found = std::move(lookup.tablet);
      AddTabletEntry(found);
    }
    if (withPartitions && !found->hasPartitionKeys_) {
      // Shared entries mustn't change, so the partition keys go into a copy, which then takes the
      // entry's place.
      auto whole = std::make_shared<TabletEntry>(*found);
      if (const int err = LookupPartitionRPC(client, *inode_, whole.get())) {
        // It may have moved again since the look-up.
        if (err != ESTALE || found->fid_ == stale) return err;
        // A second ESTALE for the same fid is returned to the caller, so the loop doesn't repeat
        // for a tablet that stays stale.
        stale = found->fid_;
        InvalidateTabletEntry(*found);
        found = nullptr;
        continue;
      }
      found = std::move(whole);
      AddTabletEntry(found);
    }
    *tablet = std::move(found);
    return 0;
  }
}

void TabletCache::AddTabletEntry(TabletRef tablet) {
  std::vector<TabletRef> gone;  // freed after unlocking
  const int64_t now = clk::MonoNs();
  {
    MutexLock lock(mtx_);
    // If this answer is from before an invalidation, it may be the very entry that was wrong.
    if (tablet->askedNs && tablet->askedNs < invalidatedNs_) return;
    auto first = tablets_.upper_bound(tablet->startKey_);
    if (first != tablets_.begin()) {
      const auto before = std::prev(first);
      if (before->second.tablet->Holds(tablet->startKey_)) first = before;
    }
    // `first` to `last` is what overlaps. With a-f, f-m and m-t cached, a new c-m removes the
    // first two whole, so keys from a to c have to be looked up again.
    const auto last =
        tablet->endKey_.empty() ? tablets_.end() : tablets_.lower_bound(tablet->endKey_);
    for (auto it = first; it != last; ++it) {
      // Checked for all of them before one is touched, so a refused answer leaves the map as it
      // was.
      if (it->second.tablet->askedNs > tablet->askedNs) return;
    }
    for (auto it = first; it != last; ++it) gone.push_back(std::move(it->second.tablet));
    tablets_.erase(first, last);
    // The view points into the tablet, which stays in place when its pointer is moved.
    const std::string_view key = tablet->startKey_;
    tablets_.emplace(key, Known{std::move(tablet), now});
  }
  AllTabletCaches::Get().Count(1 - static_cast<ptrdiff_t>(gone.size()));
  AllTabletCaches::Get().MakeRoom();
}

void TabletCache::InvalidateTabletEntry(const TabletEntry& tablet) {
  TabletRef gone;  // freed after unlocking
  const int64_t now = clk::MonoNs();
  MutexLock lock(mtx_);
  // Set even if no entry is found, so that answers to requests already under way are refused.
  invalidatedNs_ = now;
  const auto it = tablets_.find(tablet.startKey_);
  if (it == tablets_.end()) return;
  // The entry may be newer than `tablet`, but goes anyway: the tablet may have moved after that.
  if (it->second.tablet->fid_ != tablet.fid_) return;
  gone = std::move(it->second.tablet);
  tablets_.erase(it);
  AllTabletCaches::Get().Count(-1);
}

void TabletCache::ClearTabletCache() {
  Map gone;  // freed after unlocking
  MutexLock lock(mtx_);
  gone.swap(tablets_);
  AllTabletCaches::Get().Count(-static_cast<ptrdiff_t>(gone.size()));
}

}  // namespace vexa::fs
