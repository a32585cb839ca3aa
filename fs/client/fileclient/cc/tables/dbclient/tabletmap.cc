/*
 * Keeps a table's complete tablet list and answers range queries from it. GetFullTabletMap serves
 * a fresh list at once; otherwise one thread runs Fetch without holding the lock while others
 * wait, and Fill copies the wanted range out. Lists are immutable once shared, so they are read
 * without the lock. Changes in size are passed on to Table::CachesChanged.
 */
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// One hour.
std::atomic<int64_t> TabletMap::TABLET_MAP_TTL_MILLIS{3'600'000};

namespace {
constexpr uint32_t kPage = 1000;
constexpr uint64_t kBlock = 8192;
}  // namespace

int TabletMap::GetFullTabletMap(const StringRef& startKey, const StringRef& endKey,
                                TabletLookupResponse* tablets) {
  tablets->Clear();
  TabletsRef known;
  int clears;
  {
    MutexLock lock(mtx_);
    while (fetching_) fetched_.Wait(mtx_);
    known = tablets_;
    if (known && clk::MonoMs() - lastUpdateMs_ <= TABLET_MAP_TTL_MILLIS) {
      lock.Unlock();
      Fill(*known, startKey, endKey, tablets);
      return 0;
    }
    fetching_ = true;
    clears = numClears_;
  }
  TabletsRef found;
  const int err = Fetch(known, &found);
  {
    MutexLock lock(mtx_);
    fetching_ = false;
    fetched_.NotifyAll();
    // If the map was cleared meanwhile, this result may already be outdated.
    tablets_ = clears == numClears_ ? found : nullptr;
    lastUpdateMs_ = clk::MonoMs();
  }
  if (known != found) Table::Of(*inode_).CachesChanged();
  if (err) {
    const Fid& fid = inode_->primaryFid();
    TRACE(Client, ERROR, "GetFullTabletMap failed for fid %u.%u.%u, error = %d", fid.cid, fid.cinum,
          fid.uniq, err);
    return err;
  }
  Fill(*found, startKey, endKey, tablets);
  return 0;
}

int TabletMap::Fetch(const TabletsRef& known, TabletsRef* tablets) {
  VexClient& client = *inode_->client();
  if (client.itab().TableCacheCheckMax()) return ENOMEM;
  auto found = std::make_shared<Tablets>();
  std::vector<Entry>& entries = found->entries;
  std::string key;
  for (bool isFirst = true; isFirst || !key.empty(); isFirst = false) {
    TabletLookupResponse page;
    if (const int err = GetTabletsRPC(client, inode_->primaryFid(), key, kPage, &page)) return err;
    if (isFirst) {
      // If the table changes between two pages, its version is higher than this, so the result
      // counts as old.
      found->version = page.version();
      // The table is unchanged, so the remaining pages aren't needed. The caller renews the list's
      // time.
      if (known && known->version == found->version) {
        *tablets = known;
        return 0;
      }
    }
    for (TabletDesc& tablet : *page.mutable_desc()) {
      // Since the last page, tablets at its end may have been merged with the next one.
      while (!entries.empty() && tablet.startkey() <= entries.back().startKey) entries.pop_back();
      entries.push_back({std::move(*tablet.mutable_startkey()), tablet.fid()});
    }
    key = page.desc().rbegin()->endkey();
  }
  for (const Entry& entry : entries) {
    found->bytes += static_cast<uint32_t>(entry.startKey.size() + sizeof entry);
  }
  *tablets = std::move(found);
  return 0;
}

void TabletMap::Fill(const Tablets& tablets, const StringRef& startKey, const StringRef& endKey,
                     TabletLookupResponse* answer) {
  const std::vector<Entry>& entries = tablets.entries;
  // The search skips the first entry, so that stepping back is valid for any key. With tablets at
  // the beginning, g and p, the range h to p gives g and p: a tablet that starts exactly at
  // `endKey` is included.
  auto it = std::upper_bound(
      entries.begin() + 1, entries.end(), startKey,
      [](const StringRef& key, const Entry& entry) { return key.lt(entry.startKey); });
  for (--it; it != entries.end(); ++it) {
    if (!endKey.empty() && endKey.lt(it->startKey)) break;
    TabletDesc& tablet = *answer->add_desc();
    it->fid.CopyTo(tablet.mutable_fid());
    tablet.set_startkey(it->startKey);
    tablet.set_endkey(it + 1 == entries.end() ? std::string() : (it + 1)->startKey);
  }
  answer->set_status(0);
  // Counts the whole table, not the range; PopulateTabletStats divides by it.
  answer->set_numtotaltablets(static_cast<uint32_t>(entries.size()));
  answer->set_version(tablets.version);
}

int TabletMap::GetNumTabletsInRange(const StringRef& startKey, const StringRef& endKey,
                                    int* count) {
  *count = 0;
  std::string key(startKey.view());
  do {
    TabletLookupResponse page;
    if (const int err = GetTabletsRPC(*inode_->client(), inode_->primaryFid(), key, kPage, &page))
      return err;
    for (const TabletDesc& tablet : page.desc()) {
      // Tablets come in key order, so the first one behind the range ends the count. The bounds
      // are those of Fill.
      if (!endKey.empty() && endKey.lt(tablet.startkey())) return 0;
      ++*count;
    }
    key = page.desc().rbegin()->endkey();
  } while (!key.empty());
  return 0;
}

void TabletMap::PopulateTabletStats(TabletLookupResponse* tablets) {
  TableBasicStats stats;
  Table::Of(*inode_).schema().getStats(&stats);
  const uint64_t count = tablets->numtotaltablets();
  if (count == 0) return;
  for (TabletDesc& tablet : *tablets->mutable_desc()) {
    // Shares are rounded down: 1000 rows and 81920 bytes in 4 tablets give each 250 rows and 2
    // blocks.
    tablet.mutable_spaceusage()->set_numrows(static_cast<int64_t>(stats.numrows() / count));
    tablet.mutable_spaceusage()->set_numlogicalblocks(
        static_cast<int64_t>(stats.size() / (count * kBlock)));
  }
}

void TabletMap::DropOlderThan(uint64_t version) {
  {
    MutexLock lock(mtx_);
    if (!tablets_ || tablets_->version >= version) return;
  }
  ClearTabletMap();
}

void TabletMap::ClearTabletMap() {
  TabletsRef gone;  // freed after unlocking
  {
    MutexLock lock(mtx_);
    // Counted even when nothing is kept, so that a Fetch under way doesn't store its result.
    ++numClears_;
    gone.swap(tablets_);
  }
  // Called after unlocking, because CachesChanged takes the table's `sizeMtx_` first and then this
  // lock.
  if (gone) Table::Of(*inode_).CachesChanged();
}

uint32_t TabletMap::cachedBytes() {
  MutexLock lock(mtx_);
  return tablets_ ? tablets_->bytes : 0;
}

}  // namespace vexa::fs
