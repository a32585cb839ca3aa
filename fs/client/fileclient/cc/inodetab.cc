/*
 * Keeps one inode per file id in shards that each have their own mutex, and decides when an inode
 * goes. Lookups and opens take references under the shard's lock; copies and earlier releases can
 * change the count without it, but a step between 0 and 1 needs it. The last release either leaves
 * the inode in the map as unused or removes it, and may hand its hidden name to a worker. Removed
 * inodes leave the map as owned pointers, so that they are destroyed after unlocking. A total of
 * cached bytes over all shards decides when caches are dropped.
 */
#include "fs/client/fileclient/cc/inodetab.h"

#include <algorithm>
#include <vector>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Above this total, 150 MiB by default, callers are told to cache no more. The lower limit below
// only starts the dropping of unused files' caches.
std::atomic<uint32_t> InodeTab::TABLE_CACHE_MAX_SIZE{150 << 20};
std::atomic<uint32_t> InodeTab::TABLE_CACHE_MAX_LRU_SIZE{128 << 20};

InodeTab::InodeTab(VexClient* client, UnlinkHidden unlinkHidden)
    : client_(client), unlinkHidden_(std::move(unlinkHidden)) {}

// Queued unlinks use this object, so it must outlive them.
InodeTab::~InodeTab() { WaitForUnlinks(); }

// numUnused counts the inodes in the map without references, so a new one has to be counted there
// before its first Take.
void InodeTab::Shard::Take(Inode* inode) {
  if (inode->ref_.fetch_add(1, std::memory_order_relaxed) == 0) --numUnused;
}

// Expects an inode without references that is counted as unused. The size last sent to servers
// moves to `closed`, where a later Open or FileSizeFromCache finds it.
std::unique_ptr<Inode> InodeTab::Shard::Remove(Inode* inode) {
  if (inode->ref_.load(std::memory_order_relaxed) == 0) --numUnused;
  if (const Inode::SentSize sent = inode->sentSize(); sent.ns) closed.Put(inode->primaryFid_, sent);
  return std::move(inodes.extract(inode->primaryFid_).mapped());
}

std::unique_ptr<Inode> InodeTab::Shard::MakeRoom() {
  // The limit holds per shard: 12288 / 64 = 192 inodes. If all of them are in use, the shard grows
  // beyond it. A nonzero numUnused also guarantees that the scan below finds one.
  if (inodes.size() < kMaxInodes / kShards || numUnused == 0) return nullptr;
  Inode* oldest = nullptr;
  for (const auto& [fid, inode] : inodes) {
    if (inode->ref_.load(std::memory_order_relaxed) != 0) continue;
    if (!oldest || inode->closedMs_ < oldest->closedMs_) oldest = inode.get();
  }
  return Remove(oldest);
}

// ---- Open files ------------------------------------------------------------------------------

namespace {

// Bundles a message with its time, so that Open and Refresh can treat both sources of attributes
// as one argument.
struct GivenMsg {
  const AttrMsg& msg;
  int64_t asOfNs;
};
void TakeAttrs(Inode* inode, const VexClntFileAttr& attr) { inode->SetAttrs(attr); }
void TakeAttrs(Inode* inode, const GivenMsg& attr) {
  inode->SetAttrsFromMsg(attr.msg, attr.asOfNs);
}

}  // namespace

template <typename Attr>
InodeRef InodeTab::Open(const Fid& fid, const Attr& attr, bool refresh) {
  // Half the range of the 32-bit counter. Copies of an InodeRef add to it without a check, so the
  // rest is headroom against wrapping to 0.
  constexpr uint32_t kMaxUsers = 1u << 31;
  std::unique_ptr<Inode> gone;  // freed after unlocking
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* place = shard.Find(fid);
  if (!place) {
    gone = shard.MakeRoom();
    place = &shard.inodes[fid];
    place->reset(new Inode(this, fid));
    // Has to precede TakeAttrs, which can then tell that a reply is older than our last write.
    if (const Inode::SentSize* const sent = shard.closed.Find(fid)) (*place)->SetSentSize(*sent);
    ++shard.numUnused;
    // A new inode has no attributes to keep, so CreateOrKeep fills it too.
    refresh = true;
  }
  Inode* const inode = place->get();
  if (inode->ref_.load(std::memory_order_relaxed) >= kMaxUsers) {
    TRACE(Client, ERROR,
          "itab::upd File already opened maximum number of times, failing CreateOrUpdate of fid "
          "%u.%u.%u",
          fid.cid, fid.cinum, fid.uniq);
    return {};
  }
  if (refresh) TakeAttrs(inode, attr);
  shard.Take(inode);
  return InodeRef(inode);
}

InodeRef InodeTab::CreateOrUpdate(const Fid& fid, const VexClntFileAttr& attr) {
  return Open(fid, attr, true);
}
InodeRef InodeTab::CreateOrUpdate(const Fid& fid, const AttrMsg& attr, int64_t asOfNs) {
  return Open(fid, GivenMsg{attr, asOfNs}, true);
}
InodeRef InodeTab::CreateOrKeep(const Fid& fid, const VexClntFileAttr& attr) {
  return Open(fid, attr, false);
}

InodeRef InodeTab::Lookup(const Fid& fid) {
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* const found = shard.Find(fid);
  if (!found) return {};
  shard.Take(found->get());
  return InodeRef(found->get());
}

bool InodeTab::IsOpen(const Fid& fid) {
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* const found = shard.Find(fid);
  return found && (*found)->isOpen();
}

void InodeTab::FileSizeFromCache(VexClntFileAttr* attr) {
  Shard& shard = ShardOf(attr->fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* const found = shard.Find(attr->fid);
  if (found && (*found)->ref_.load(std::memory_order_relaxed) != 0) {
    attr->fileSize = (*found)->fileSize();
    return;
  }
  const Inode::SentSize* const sent = shard.closed.Find(attr->fid);
  // If our size was sent at 700 and the server's answer is as of 500, ours wins; had it been sent
  // at 300, the answer stands.
  if (sent && sent->ns >= attr->asOfNs) attr->fileSize = sent->size;
}

void InodeTab::Release(Inode* inode) {
  // Only the last release concerns the table.
  uint32_t users = inode->ref_.load(std::memory_order_relaxed);
  // Goes from 3 to 2 without the lock, but never from 1 to 0: otherwise a Lookup could find the
  // inode while it is being removed.
  while (users > 1) {
    if (inode->ref_.compare_exchange_weak(users, users - 1, std::memory_order_release,
                                          std::memory_order_relaxed)) {
      return;
    }
  }
  std::unique_ptr<Inode> gone;
  {
    Shard& shard = ShardOf(inode->primaryFid_);
    MutexLock lock(shard.mutex);
    // Another thread may have found it in the meantime.
    if (inode->ref_.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
    ++shard.numUnused;
    if (!inode->removed_ && inode->ShouldKeep()) {
      inode->closedMs_ = clk::MonoMs();
      return;
    }
    gone = shard.Remove(inode);
  }
  // Runs after unlocking, since Unlink takes unlinkMtx_, which is never held with another lock.
  if (gone->hidden_ && gone->primary) Unlink(std::move(*gone->hidden_));
}

// ---- Attributes ------------------------------------------------------------------------------

template <typename Attr>
void InodeTab::Refresh(const Fid& fid, const Attr& attr) {
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  if (std::unique_ptr<Inode>* const found = shard.Find(fid)) TakeAttrs(found->get(), attr);
}

void InodeTab::Update(const Fid& fid, const VexClntFileAttr& attr) { Refresh(fid, attr); }
void InodeTab::Update(const Fid& fid, const AttrMsg& attr, int64_t asOfNs) {
  Refresh(fid, GivenMsg{attr, asOfNs});
}

bool InodeTab::FillFattrFromInodeCache(const Fid& fid, bool isFuse, VexClntFileAttr* attr) {
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* const found = shard.Find(fid);
  if (!found) return false;
  const bool isInUse = (*found)->ref_.load(std::memory_order_relaxed) != 0;
  // Old attributes will do only for a file in use, and never for a mount.
  return (*found)->UsableAttrs(isInUse && !isFuse, attr);
}

void InodeTab::Invalidate(const Fid& fid, bool force) {
  std::unique_ptr<Inode> gone;  // freed after unlocking
  InodeRef open;
  {
    Shard& shard = ShardOf(fid);
    MutexLock lock(shard.mutex);
    std::unique_ptr<Inode>* const found = shard.Find(fid);
    if (!found) return;
    if ((*found)->ref_.load(std::memory_order_relaxed) == 0) {
      // An unused inode is dropped even without `force`: the next open builds it anew.
      gone = shard.Remove(found->get());
    } else if (force) {
      (*found)->ForgetAttrs();
      // Keeps the inode alive for ForgetParts, which runs without the shard's lock. Releasing this
      // reference may need that lock.
      open = InodeRef::Share(found->get());
    }
  }
  if (open) open->ForgetParts();
}

// ---- Removed files ---------------------------------------------------------------------------

void InodeTab::SetHiddenName(HiddenFile file) {
  {
    Shard& shard = ShardOf(file.fid);
    MutexLock lock(shard.mutex);
    std::unique_ptr<Inode>* const found = shard.Find(file.fid);
    Inode* const inode = found ? found->get() : nullptr;
    if (inode && inode->ref_.load(std::memory_order_relaxed) != 0) {
      if (!inode->hidden_) {
        inode->removed_ = true;
        inode->hidden_ = std::make_unique<HiddenFile>(std::move(file));
        return;
      }
      // The same name reported twice is already recorded. A different one is unlinked below, while
      // the first stays for the last release.
      if (inode->hidden_->dir == file.dir && inode->hidden_->name == file.name) return;
    }
  }
  Unlink(std::move(file));
}

void InodeTab::MarkDelete(const Fid& fid) {
  std::unique_ptr<Inode> gone;  // freed after unlocking
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* const found = shard.Find(fid);
  if (!found) return;
  (*found)->removed_ = true;
  // With references left, the flag alone makes the last release remove the inode.
  if ((*found)->ref_.load(std::memory_order_relaxed) == 0) gone = shard.Remove(found->get());
}

bool InodeTab::MustHide(const Fid& fid) {
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* const found = shard.Find(fid);
  return found && (*found)->isOpen() && !(*found)->removed_;
}

bool InodeTab::IsMarkedForDelete(const Fid& fid) {
  Shard& shard = ShardOf(fid);
  MutexLock lock(shard.mutex);
  std::unique_ptr<Inode>* const found = shard.Find(fid);
  return found && (*found)->removed_;
}

void InodeTab::Unlink(HiddenFile file) {
  constexpr int kAtOnce = 16;
  // Shared by all tables and never destroyed, so workers can't outlive it at exit.
  static ContainerLanes& lanes = *new ContainerLanes(kAtOnce);
  {
    MutexLock lock(unlinkMtx_);
    // Counted before the job is queued, so that WaitForUnlinks can't miss it.
    ++numUnlinks_;
  }
  // Read first, because the capture below moves `file`, and arguments are evaluated in no fixed
  // order.
  const uint32_t cid = file.dir.cid;
  lanes.Run(client_, cid, [this, file = std::move(file)] {
    unlinkHidden_(file);
    MutexLock lock(unlinkMtx_);
    // Notifies under the lock: a waiting destructor can't go on and destroy the condition variable
    // before this is finished.
    if (--numUnlinks_ == 0) unlinksDone_.NotifyAll();
  });
}

void InodeTab::WaitForUnlinks() {
  MutexLock lock(unlinkMtx_);
  while (numUnlinks_ != 0) unlinksDone_.Wait(unlinkMtx_);
}

// ---- Memory ----------------------------------------------------------------------------------

void InodeTab::DropOldestCaches(int64_t bytes) {
  struct Unused {
    int64_t closedMs;
    Fid fid;
  };
  std::vector<Unused> unused;
  // Locks one shard at a time, so the list may be outdated when it is used.
  for (Shard& shard : shards_) {
    MutexLock lock(shard.mutex);
    for (const auto& [fid, inode] : shard.inodes) {
      if (inode->ref_.load(std::memory_order_relaxed) == 0 && inode->cachedBytes() != 0) {
        unused.push_back({inode->closedMs_, fid});
      }
    }
  }
  std::sort(unused.begin(), unused.end(),
            [](const Unused& a, const Unused& b) { return a.closedMs < b.closedMs; });
  // To free 10 MiB from caches of 6, 3 and 4 MiB, it drops all three, as 1 MiB is still wanted
  // after the second.
  for (auto it = unused.begin(); it != unused.end() && bytes > 0; ++it) {
    const InodeRef inode = Lookup(it->fid);  // without the lock: extensions have their own
    if (!inode) continue;
    bytes -= inode->cachedBytes();
    inode->DropCaches();
  }
}

void InodeTab::CheckAndReleaseCacheMemory() {
  // Negative below the limit, as the subtraction is done in signed 64 bits. At 130 MiB in total, 2
  // MiB are to go by default.
  const int64_t excess = cachedBytes_.load(std::memory_order_relaxed) - TABLE_CACHE_MAX_LRU_SIZE;
  if (excess > 0) DropOldestCaches(excess);
}

bool InodeTab::TableCacheCheckMax() {
  const auto isOver = [this] {
    return cachedBytes_.load(std::memory_order_relaxed) > TABLE_CACHE_MAX_SIZE;
  };
  if (!isOver()) return false;
  // Cached facts about data in a tier can be dropped even while the file is open.
  std::vector<InodeRef> files;
  for (Shard& shard : shards_) {
    MutexLock lock(shard.mutex);
    for (const auto& [fid, inode] : shard.inodes) {
      const InodeExtension* const tier = inode->extension(Inode::kTier);
      if (!tier || tier->cachedBytes() == 0) continue;
      // The reference lets DropCaches run after unlocking, even if the last user closes the file
      // meanwhile.
      shard.Take(inode.get());
      files.push_back(InodeRef(inode.get()));
    }
  }
  for (const InodeRef& file : files) file->extension(Inode::kTier)->DropCaches();
  if (!isOver()) return false;
  // One byte is enough to make it stop after the first file that still has something cached.
  DropOldestCaches(1);
  return true;
}

size_t InodeTab::NumInodes() {
  size_t sum = 0;
  for (Shard& shard : shards_) {
    // Shards are counted in turn, so the sum may match no single moment while others open files.
    MutexLock lock(shard.mutex);
    sum += shard.inodes.size();
  }
  return sum;
}

}  // namespace vexa::fs
