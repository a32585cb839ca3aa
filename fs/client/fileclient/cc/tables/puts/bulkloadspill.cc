/*
 * Collects the rows of one tablet in memory, writes them to a file in the tablet's container, and
 * fills in the request by which the server takes over that file. The usual path is Create,
 * AppendRow for each row, WriteToFile, FlushFile, and then one of the two functions that add
 * import info. These use the block count and the map entry that WriteToFile leaves behind, so they
 * must come after it. If the tablet has changed meanwhile, RefreshTablet finds its successor, or
 * Split spreads the rows over two new spills.
 */
#include "fs/client/fileclient/cc/tables/puts/bulkloadspill.h"

#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/mutex.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/server/db/ldb/spillwriter.h"

namespace vexa::fs {

namespace {

// The weak pointer lets the stock go with its last user, while the mutex keeps two loads that
// start together from making one each. The pointer itself is never deleted, so it stays usable
// while the process exits.
std::shared_ptr<PageStock> SharedPages() {
  static Mutex mtx;
  static std::weak_ptr<PageStock>& current = *new std::weak_ptr<PageStock>;
  MutexLock lock(mtx);
  std::shared_ptr<PageStock> pages = current.lock();
  if (!pages) current = pages = std::make_shared<PageStock>();
  return pages;
}

// Holds one more reference for five seconds. A load that starts three seconds after the last one
// ended still finds the old stock in SharedPages, and then keeps it alive by its own reference.
void FreeLater(std::shared_ptr<PageStock> pages) {
  struct Held {
    // The work area must live until the pool has called it, so it shares an allocation with the
    // reference, and the callback deletes both.
    GlobalDispatchWA step;
    std::shared_ptr<PageStock> pages;
  };
  constexpr int64_t kKeptMs = 5000;
  auto* const held = new Held{{}, std::move(pages)};
  held->step.cb = [](void* arg, int) { delete static_cast<Held*>(arg); };
  held->step.arg = held;
  WorkerPool::RunAfter(kKeptMs, &held->step);
}

}  // namespace

BulkLoad::BulkLoad() : creds(std::make_unique<CredentialsMsg>()), pages(SharedPages()) {}
BulkLoad::~BulkLoad() { FreeLater(std::move(pages)); }

// ---- Rows

int BulkLoadSpill::Create(BulkLoad* load, const StringRef& key,
                          std::unique_ptr<BulkLoadSpill>* spill) {
  TabletRef tablet;
  const int err =
      Table::Of(*load->table).tablets().GetTabletEntry(key, &tablet, load->isIncremental);
  if (err) {
    TRACE(BulkLoadClient, ERROR, "Failed to get the tablet entry for table %s, err %d",
          load->table->name()->c_str(), err);
    return err;
  }
  // The key only selects the tablet and the limit; its row isn't added. Until AppendRow has been
  // called, firstKey and lastKey have no row to refer to.
  spill->reset(new BulkLoadSpill(load, *tablet, key));
  return 0;
}

// Borrows the load and its page stock by plain pointers, so the load must outlive its spills.
BulkLoadSpill::BulkLoadSpill(BulkLoad* load, const TabletEntry& tablet, const StringRef& key)
    : load_(load),
      spill_(load->families, load->isJson, load->pages.get()),
      tabletFid_(tablet.fid_),
      mapEntry_(std::make_unique<SpillMapEntry>()) {
  // For a tablet that ends at "m" and has a partition ending at "f", a spill created for "c" takes
  // keys below "f" if the load is incremental, otherwise keys below "m". The limit is copied, so
  // it doesn't depend on the cached entry.
  size_t hint = 0;
  maxAllowedKey_ = load->isIncremental ? tablet.getPartnMax(key, &hint).view() : tablet.endKey_;
}

// Defined here because the header only declares SpillMapEntry, and deleting one needs the full
// type.
BulkLoadSpill::~BulkLoadSpill() = default;

// Doesn't compare the key with the limit or with the row before; callers have to check
// IsKeyInSpill first.
int BulkLoadSpill::AppendRow(const BulkLoadRow& row) {
  spill_.StartRow(row.key);
  for (const BulkLoadRow::FamilyInfo& family : row.famInfos) {
    const int err = spill_.AddData(family.id, family.data, family.timeRange, nullptr);
    if (err) {
      const Fid& fid = load_->table->primaryFid();
      TRACE(BulkLoadClient, ERROR,
            "GetSchemaFamily failed to get entry for table %s, error %d for familyid %d fid "
            "%u.%u.%u",
            load_->table->name()->c_str(), err, family.id, fid.cid, fid.cinum, fid.uniq);
      return err;
    }
  }
  spill_.FinishRow({});
  return 0;
}

// With rows "a", "c" and "f" and the key "d", the first half gets "a" and "c", the second "f".
// Each half is created at its first row, so it looks up the tablet for that row. If no row reaches
// the key, the second half stays null.
int BulkLoadSpill::Split(const StringRef& key, Halves* halves) const {
  std::vector<BulkLoadRow::FamilyInfo> families;
  for (const Spill::Row& row : spill_.rows()) {
    std::unique_ptr<BulkLoadSpill>& half = (*halves)[row.key.lt(key) ? 0 : 1];
    if (!half) {
      if (const int err = Create(load_, row.key, &half)) return err;
    }
    half->spill_.StartRow(row.key);
    int family;
    StringRef value;
    for (SpillKeyFamilyDataIterator values(spill_, row); values.GetNext(&family, &value);) {
      DBTimeRange times;  // the halves' own times aren't all known, so they get those of the whole
      // If the whole has times from 10 to 90, both halves get 10 to 90, even if one only has cells
      // up to 40. That is wider than needed, but still covers them.
      for (const Spill::FamilyWriter& f : spill_.families()) {
        if (f.family.id == family && !f.anyTime) times = f.timeRange;
      }
      half->spill_.AddData(family, value, times, nullptr);
    }
    half->spill_.FinishRow({});
  }
  // The rows are in order, so only the first half can hold the first row of the load. It exists
  // because the key is greater than this spill's first one.
  halves->front()->isFirstSpill = isFirstSpill;
  return 0;
}

// ---- Its file

int BulkLoadSpill::Failed(const char* what, int err) const {
  // Passes the error through and logs only a real one, so callers can wrap a result without
  // testing it.
  if (err) {
    TRACE(BulkLoadClient, ERROR,
          "Failed to %s with error %s(%d) for spillfid %u.%u.%u tabletfid %u.%u.%u, table %s", what,
          STRERROR(err), err, spillFid_.cid, spillFid_.cinum, spillFid_.uniq, tabletFid_.cid,
          tabletFid_.cinum, tabletFid_.uniq, load_->table->name()->c_str());
  }
  return err;
}

int BulkLoadSpill::WriteToFile() {
  VexClient& client = *load_->table->client();
  SpillWriter writer(spill_, load_->isIncremental, load_->uuid);

  const int64_t beganMs = clk::MonoMs();
  int err = CreateDanglingWithTimeout(client, tabletFid_.cid,
                                      load_->isIncremental ? FSTRegSortedBucket : FSTRegSpill, 0,
                                      &load_->table->primaryFid(), load_->creds.get(), &spillFid_);
  if (err) {
    // Failed isn't used here, because spillFid_ doesn't name a new file yet.
    TRACE(BulkLoadClient, ERROR,
          "Failed to create dangling spill with error %s(%d) for tablet fid %u.%u.%u, incr=%d",
          STRERROR(err), err, tabletFid_.cid, tabletFid_.cinum, tabletFid_.uniq,
          load_->isIncremental);
    return err;
  }
  // Workers share these counts. Only successful creates are counted and timed.
  ++load_->counts.creates;
  load_->counts.createMs += static_cast<uint64_t>(clk::MonoMs() - beganMs);

  FidMsg fid;
  spillFid_.CopyTo(&fid);
  // The layout takes the fid, so the file must have been created before, and regions are written
  // only afterwards.
  if ((err = writer.UpdateSpillFid(fid))) return Failed("lay out spillfile", err);
  spillInode_ = OpenFidWithParams(client, spillFid_, {}, 0, 0, &err);
  if (err) return Failed("open dangling spill", err);
  // A spill may be written again to another file, whose blocks are counted from zero.
  totalNumLogicalBlocks_ = 0;
  for (const auto regions : {writer.families(), writer.index()}) {
    if ((err = WriteRegions(regions))) return Failed("write to spillfile", err);
  }
  // Only starts writing what is still buffered. Errors of these writes show up in FlushFile, so
  // the file mustn't be imported before that has returned 0.
  spillInode_->writes().FlushBuffersNoWait();
  *mapEntry_ = writer.GetSpillMapEntry(totalNumLogicalBlocks_);
  return 0;
}

// Writes adjacent regions with the same compression together.
int BulkLoadSpill::WriteRegions(std::span<const SpillWriteRegion> regions) {
  constexpr uint64_t kBlock = 8192;
  for (size_t next = 0; next < regions.size();) {
    const SpillWriteRegion& first = regions[next];
    std::vector<iovec> iov;
    uint64_t end = first.offset;
    // The first region always fits its own group, so each round of the outer loop makes progress.
    for (; next < regions.size(); ++next) {
      const SpillWriteRegion& region = regions[next];
      if (region.offset != end || region.compressorType != first.compressorType) break;
      iov.insert(iov.end(), region.iovs.begin(), region.iovs.end());
      end += region.len;
    }
    const int64_t written =
        spillInode_->writes().WriteBuffered({.startOff = first.offset,
                                             .iov = iov.data(),
                                             .numIov = static_cast<int>(iov.size()),
                                             .length = static_cast<uint32_t>(end - first.offset),
                                             .compressorType = first.compressorType});
    if (written < 0) return static_cast<int>(-written);
    // Counts the blocks that the group touches. Regions at 0 and 5000, each 5000 long, make one
    // write that ends at 10000: 2 blocks. A region of 100 bytes at 16384 starts another group and
    // adds 3 - 2 = 1.
    totalNumLogicalBlocks_ +=
        static_cast<int64_t>((end + kBlock - 1) / kBlock - first.offset / kBlock);
  }
  return 0;
}

int BulkLoadSpill::FlushFile() {
  // Without an open file there is nothing to wait for. The inode is released even after an error,
  // so a second call returns 0 and the first result is the one to keep.
  if (!spillInode_) return 0;
  const int err = spillInode_->writes().FlushBuffers();
  spillInode_.reset();
  return Failed("flush/close spillfile", err);
}

// ---- Its tablet

int BulkLoadSpill::RefreshTablet(const TabletVerdict& why) {
  TabletCache& tablets = Table::Of(*load_->table).tablets();
  TabletRef tablet;
  int err = tablets.GetTabletEntry(firstKey(), &tablet, load_->isIncremental);
  // If the cache already has another tablet, that one is taken without asking again. Only an entry
  // with the fid that has just been refused is dropped and looked up anew.
  if (!err && tablet->fid_ == tabletFid_) {
    tablets.InvalidateTabletEntry(*tablet);
    err = tablets.GetTabletEntry(firstKey(), &tablet, load_->isIncremental);
  }
  // The verdict compares the old and the new tablet to decide whether the server's error stands.
  // After any error tabletFid_ keeps its old value.
  if (!err && why.IsFinal(tabletFid_, tablet->fid_)) err = why.error;
  if (err) return Failed("refresh tablet for spillfile", err);
  tabletFid_ = tablet->fid_;
  return 0;
}

// The end key is that of the last row itself, unlike maxAllowedKey_, which lies beyond the rows.
void BulkLoadSpill::AddSpillImportInfo(ImportSegment* segment) const {
  *segment->mutable_smentry() = *mapEntry_;
  segment->set_startkey(firstKey().data(), firstKey().size());
  segment->set_endkey(lastKey().data(), lastKey().size());
  segment->set_numlogicalblocks(totalNumLogicalBlocks_);
  if (isFirstSpill) segment->set_isfirstsegment(true);
}

// Names the file by its fid instead of a map entry, and doesn't pass on isFirstSpill.
void BulkLoadSpill::AddBucketImportInfo(ImportBucketRequest* request) const {
  spillFid_.CopyTo(request->mutable_bucketfid());
  request->set_startkey(firstKey().data(), firstKey().size());
  request->set_endkey(lastKey().data(), lastKey().size());
  request->set_numlogicalblocks(totalNumLogicalBlocks_);
}

}  // namespace vexa::fs
