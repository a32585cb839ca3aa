/*
 * Decides which memory a name goes to and what has to be forgotten with it. Whole paths are kept
 * in two caches: plain ones can be found by their text when a name goes away, while the linked
 * ones can't and are dropped together. Directory entries are kept apart, and also serve to tell
 * whether a path is plain. So entries have to be stored before IsPlain can say yes.
 */
#include "fs/client/fileclient/cc/names/name_caches.h"

#include <algorithm>
#include <string>

#include "fs/client/fileclient/cc/inodetab.h"

namespace vexa::fs {
namespace {

std::string_view WithoutLeadingSlashes(std::string_view path) {
  // For "//" or an empty path the search gives npos, with which substr would throw. The minimum
  // turns it into the size, and the result is empty.
  return path.substr(std::min(path.find_first_not_of('/'), path.size()));
}

}  // namespace

NameCaches::NameCaches(InodeTab* itab, bool dontCache, bool disableDirentCache)
    : itab_(itab), disableDirentCache_(disableDirentCache) {
  fidCache_.Init(dontCache);
  linkedPaths_.Init(dontCache);
}

bool NameCaches::GetFidFromCache(std::string_view path, uint32_t uid, Fid* fid) {
  return fidCache_.GetFidFromCache(path, fid, uid) || linkedPaths_.GetFidFromCache(path, fid, uid);
}

void NameCaches::CreateFidCacheEntry(std::string_view path, const Fid& fid, uint32_t uid,
                                     bool isPlain, int64_t askedNs) {
  if (!path.starts_with('/')) return;  // it could never be found to be removed
  (isPlain ? fidCache_ : linkedPaths_).CreateFidCacheEntry(path, fid, uid, askedNs);
}

bool NameCaches::IsPlain(const Fid& root, std::string_view path, uint32_t uid) {
  Found found;
  // A path like "/a//b" would escape a purge of "/a/b". The root has no component to look up, so
  // it is accepted by itself.
  return path.find("//") == path.npos &&
         (path == "/" || (LookupDirentCache(root, path, uid, &found) && found.rest.empty()));
}

bool NameCaches::LookupDirentCache(const Fid& start, std::string_view path, uint32_t uid,
                                   Found* found) {
  if (disableDirentCache_) return false;
  return direntCache_.LookupPath(start, WithoutLeadingSlashes(path), &found->fid, &found->rest,
                                 &found->volumeLinks, uid);
}

void NameCaches::UpdateDirentCache(const Fid& dir, std::string_view name, const Fid& child,
                                   LinkType link, uint32_t uid, int64_t askedNs) {
  // ".." leads elsewhere once the directory is moved, but this removes only the entry in its old
  // parent.
  if (disableDirentCache_ || name == "." || name == "..") return;
  direntCache_.Insert(dir, name, child, link, link == VOL_LNK, uid, askedNs);
}

void NameCaches::AddNewEntry(const Fid& dir, std::string_view name, const Fid& child, LinkType link,
                             uint32_t uid, int64_t askedNs) {
  Found former;
  // `former` is only filled in if the lookup succeeds, so the ids are compared second. The same id
  // again forgets nothing.
  if (LookupDirentCache(dir, name, uid, &former) && former.fid != child) ForgetAll();
  UpdateDirentCache(dir, name, child, link, uid, askedNs);
}

void NameCaches::RemoveEntry(const Fid& dir, std::string_view name) {
  direntCache_.Remove(dir, name);
  // The empty prefix matches every linked path. Plain ones stay, and are left to
  // DeletePathFromCache and PurgeFidCacheEntries.
  linkedPaths_.PurgeFidCacheEntries({""});
}

void NameCaches::DeletePathFromCache(const Fid& start, std::string_view path) {
  if (!fidCache_.DeleteFidCacheEntry(path)) linkedPaths_.DeleteFidCacheEntry(path);
  // With the slash, this also removes the entry of the last name.
  direntCache_.RemovePath(start, std::string(WithoutLeadingSlashes(path)) + '/');
}

void NameCaches::PurgeFidCacheEntries(const Fid& root, const std::vector<std::string_view>& paths) {
  for (std::string_view path : paths) DeletePathFromCache(root, path);
  // The ids are returned after the shards are unlocked, so the inode table is called without a
  // cache lock.
  for (const Fid& fid : fidCache_.PurgeFidCacheEntries(paths)) itab_->Invalidate(fid);
}

void NameCaches::ForgetAll() {
  fidCache_.PurgeFidCacheEntries({""});
  linkedPaths_.PurgeFidCacheEntries({""});
  direntCache_.Clear();
  phantomDirs_.Clear();
}

}  // namespace vexa::fs
