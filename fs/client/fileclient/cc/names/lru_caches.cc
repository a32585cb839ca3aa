/*
 * Answers lookups of paths, ids and volumes from tables in memory. The path table is split by hash
 * into shards with a mutex each, and the other two tables have one mutex each. Results are copied
 * out under the lock, as another thread may change the table afterwards. Removing paths stamps the
 * shard with the time, and CreateFidCacheEntry drops answers asked for before that stamp.
 */
#include "fs/client/fileclient/cc/names/lru_caches.h"

#include <algorithm>

namespace vexa::fs {

const FidCache::Entry* FidCache::Shard::Find(std::string_view path) {
  // Recently used entries stay when room is needed.
  const Entry* const entry = table.FindAndRenew(path);
  // FindAndRenew has just renewed the entry's place in the table, so its age is taken from madeMs.
  // One made at 1000 ms and used at 3500 is still dropped at 4000, as 3000 isn't below the
  // lifetime.
  if (!entry || clk::MonoMs() - entry->madeMs < kLifetimeMs) return entry;
  table.Remove(path);
  return nullptr;
}

bool FidCache::GetFidFromCache(std::string_view path, Fid* fid, User uid) {
  if (dontCache_) return false;
  Shard& shard = ShardOf(path);
  MutexLock lock(shard.mutex);
  const Entry* entry = shard.Find(path);
  if (!entry) return false;
  if (uid && entry->uid && *uid != *entry->uid) {
    // The user who asks now will soon bring an entry of their own.
    shard.table.Remove(path);
    return false;
  }
  *fid = entry->fid;
  return true;
}

void FidCache::CreateFidCacheEntry(std::string_view path, const Fid& fid, User uid,
                                   int64_t askedNs) {
  if (dontCache_) return;
  Shard& shard = ShardOf(path);
  MutexLock lock(shard.mutex);
  // The stamp belongs to the shard, so an answer that was on its way is also dropped when a
  // different path was removed.
  if (path.size() >= kMaxCachedText || askedNs < shard.removedNs) return;
  const Entry* entry = shard.Find(path);
  // If user 7 brings the id that an entry for everybody already has, it stays open to everybody.
  // If the id differs, or the entry was user 5's, the new one is for 7 alone.
  const bool answersUser = entry && (!uid || !entry->uid || *uid == *entry->uid);
  // An entry that answers everybody still does so afterwards.
  if (answersUser && entry->fid == fid) uid = entry->uid;
  shard.table.Put(path, Entry{fid, uid, clk::MonoMs()});
}

bool FidCache::DeleteFidCacheEntry(std::string_view path, Fid* fid) {
  if (dontCache_) return false;
  Shard& shard = ShardOf(path);
  MutexLock lock(shard.mutex);
  // Stamped even if nothing is found, as an answer with the old id may still be on its way.
  shard.removedNs = clk::MonoNs();
  const Entry* entry = shard.Find(path);
  if (!entry) return false;
  if (fid) *fid = entry->fid;
  return shard.table.Remove(path);
}

std::vector<Fid> FidCache::PurgeFidCacheEntries(const std::vector<std::string_view>& prefixes) {
  std::vector<Fid> purged;
  if (dontCache_) return purged;
  // A prefix doesn't tell the shard, so all are searched. The empty text matches every path.
  for (Shard& shard : shards_) {
    MutexLock lock(shard.mutex);
    shard.removedNs = clk::MonoNs();
    shard.table.RemoveIf([&](const std::string& path, const Entry& entry) {
      const bool drop = std::any_of(prefixes.begin(), prefixes.end(),
                                    [&](std::string_view p) { return path.starts_with(p); });
      if (drop) purged.push_back(entry.fid);
      return drop;
    });
  }
  return purged;
}

void PathCache::CreatePathCacheEntry(const Fid& fid, std::string_view path) {
  MutexLock lock(mutex_);
  if (path.size() < kMaxCachedText) {
    table_.Put(fid, std::string(path));
  } else {
    // Otherwise the former path would still be given out for this id.
    table_.Remove(fid);
  }
}

bool PathCache::GetPathFromCache(const Fid& fid, std::string* path) {
  MutexLock lock(mutex_);
  const std::string* found = table_.Find(fid);
  if (found) *path = *found;
  return found;
}

bool PathCache::DeletePathCacheEntry(const Fid& fid) {
  MutexLock lock(mutex_);
  return table_.Remove(fid);
}

void PathCache::Clear() {
  MutexLock lock(mutex_);
  table_.RemoveIf([](const Fid&, const std::string&) { return true; });
}

void VolumeCache::CreateVolumeCacheEntry(uint32_t volId, const Fid& mountPoint,
                                         std::string_view name, bool isClusterRoot) {
  MutexLock lock(mutex_);
  if (name.size() < kMaxCachedText) {
    table_.Put(volId, Entry{std::string(name), mountPoint, isClusterRoot});
  } else {
    table_.Remove(volId);
  }
}

bool VolumeCache::GetVolNameFromCache(uint32_t volId, std::string* name) {
  MutexLock lock(mutex_);
  const Entry* entry = table_.Find(volId);
  if (entry) *name = entry->name;
  return entry;
}

bool VolumeCache::GetMountPathFromCache(uint32_t volId, Fid* mountPoint, bool* isClusterRoot) {
  MutexLock lock(mutex_);
  const Entry* entry = table_.Find(volId);
  if (!entry) return false;
  *mountPoint = entry->mountPoint;
  *isClusterRoot = entry->isClusterRoot;
  return true;
}

bool VolumeCache::DeleteVolCacheEntry(uint32_t volId) {
  MutexLock lock(mutex_);
  return table_.Remove(volId);
}

}  // namespace vexa::fs
