/*
 * Remembers names, shown files and removed directories. LookupCache spreads its entries over
 * shards by directory and name, each with its own mutex and the time of its last removal; no
 * method holds two shards at once. ShownFiles dates its entries one by one instead. Pointers into
 * the tables are used only under the lock, and callers get copies.
 */
#include "fs/client/fileclient/cc/names/lookup_cache.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/names/path_walk.h"

namespace vexa::fs {

void LookupCache::Insert(const Fid& dir, std::string_view name, const Fid& child, LinkType link,
                         bool linkResolved, User uid, int64_t askedNs) {
  const KeyRef key(dir, name);
  Shard& shard = ShardOf(key);
  MutexLock lock(shard.mutex);
  // An answer asked for before the last removal may still show the removed name. The time is kept
  // per shard, so other names in it are refused as well: after a removal at 150, an answer asked
  // for at 100 is dropped and one from 150 is kept.
  if (askedNs < shard.removedNs) return;
  shard.table.Put(key, Entry{child, link, linkResolved, uid});
}

void LookupCache::Remove(const Fid& dir, std::string_view name) {
  const KeyRef key(dir, name);
  Shard& shard = ShardOf(key);
  MutexLock lock(shard.mutex);
  // Set even when the key isn't in the table, since an answer with it may be on its way.
  shard.removedNs = clk::MonoNs();
  shard.table.Remove(key);
}

void LookupCache::RemovePath(const Fid& start, std::string_view path) {
  Fid dir = start;
  // The last component stays: of "a/b/c" the entries for a and b go. An unknown one ends the loop,
  // as the next key needs its child's id.
  while (path.find('/') != path.npos) {
    const KeyRef key(dir, TakeComponent(&path));
    Shard& shard = ShardOf(key);
    MutexLock lock(shard.mutex);
    shard.removedNs = clk::MonoNs();
    const Entry* entry = shard.table.Find(key);
    if (!entry) return;
    dir = entry->child;
    shard.table.Remove(key);
  }
}

void LookupCache::Clear() {
  for (Shard& shard : shards_) {
    MutexLock lock(shard.mutex);
    shard.removedNs = clk::MonoNs();
    shard.table.RemoveIf([](const DirentKey&, const Entry&) { return true; });
  }
}

std::optional<LookupCache::Entry> LookupCache::Find(const KeyRef& key, User uid) {
  Shard& shard = ShardOf(key);
  MutexLock lock(shard.mutex);
  const Entry* entry = shard.table.Find(key);
  if (!entry) return std::nullopt;
  // An entry made for one user isn't shown to another, but dropped. If either side has no uid, it
  // serves.
  if (uid && entry->uid && *uid != *entry->uid) {
    shard.table.Remove(key);
    return std::nullopt;
  }
  return *entry;
}

bool LookupCache::LookupPath(const Fid& start, std::string_view path, Fid* fid,
                             std::string_view* rest, int* volumeLinks, User uid) {
  Fid dir = start;
  int links = 0;
  std::string_view left = path;
  while (!left.empty()) {
    std::string_view behind = left;
    const std::optional<Entry> entry = Find({dir, TakeComponent(&behind)}, uid);
    if (!entry || entry->link == SYM_LNK) break;
    if (entry->link == VOL_LNK) {
      if (!entry->linkResolved) break;
      if (++links > kMaxVolumeLinks) return false;
    }
    dir = entry->child;
    left = behind;
  }
  // With only a and b known of "a/b/c", `left` is "c" and `dir` is b. If not even the first
  // component could be used, there is nothing to report.
  if (left.size() == path.size()) return false;
  *fid = dir;
  *rest = left;
  *volumeLinks = links;
  return true;
}

void LookupCache::ScanStaleEntries() {
  for (Shard& shard : shards_) {
    MutexLock lock(shard.mutex);
    shard.table.DropOld();
  }
}

void ShownFiles::Put(const Fid& dir, std::string_view name, const Fid& file, int64_t askedNs) {
  const DirentKey::Ref key(dir, name);
  MutexLock lock(mutex_);
  const Shown* const known = table_.Find(key);
  if (!known || known->asOfNs <= askedNs) table_.Put(key, {file, askedNs});
}

void ShownFiles::Move(const Fid& srcDir, std::string_view srcName, const Fid& dstDir,
                      std::string_view dstName) {
  const DirentKey::Ref from(srcDir, srcName), to(dstDir, dstName);
  MutexLock lock(mutex_);
  const Shown* const moved = table_.Find(from);
  if (!moved) {
    // The name now stands for a file that isn't known here, so its old entry must go.
    table_.Remove(to);
    return;
  }
  const Fid file = moved->file;
  table_.Remove(from);
  // Dated now, so that Put turns down answers asked for before the move.
  table_.Put(to, {file, clk::MonoNs()});
}

bool ShownFiles::Find(const Fid& dir, std::string_view name, Fid* file) {
  MutexLock lock(mutex_);
  const Shown* const found = table_.Find(DirentKey::Ref(dir, name));
  if (found) *file = found->file;
  return found;
}

void RemovedDirs::Put(const Fid& dir, VexClntFileAttr last) {
  last.fid = dir;
  // A removed directory has no links left, whatever its last attributes said.
  last.nlink = 0;
  MutexLock lock(mutex_);
  table_.Put(dir, std::move(last));
}

bool RemovedDirs::Find(const Fid& dir, VexClntFileAttr* last) {
  MutexLock lock(mutex_);
  const VexClntFileAttr* const found = table_.Find(dir);
  if (found && last) *last = *found;
  return found;
}

}  // namespace vexa::fs
