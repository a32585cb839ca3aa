/*
 * Removes, renames, truncates and sets attributes by path. Removal and attribute changes work
 * inside a callback for RunOnPath, while a rename first finds both places and then acts on them.
 * Before a change, the object itself is mostly looked up with skipCache, because a remembered name
 * may lead to something that has moved. Remove and rename then forget the paths even if the server
 * reported an error, as part of the work may have been done.
 */
#include "fs/client/fileclient/cc/api_support/path_change.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// `entry` must not be null. It is filled once the lookup is through, so the caller has it even if
// the removal then fails. `recursive` has no effect on anything but directories and volume links,
// and `keepGoing` none without `recursive`.
int RemoveAt(PathTry& at, bool recursive, bool keepGoing, VexClntFileAttr* entry) {
  Fid dir;
  std::string name;
  if (const int err = at.LookupParent(&dir, &name)) return err;
  WalkResult found;
  // The last name isn't resolved, so removing a link leaves its target alone.
  const LookupOptions options = {.startFid = &dir,
                                 .resolveLast = false,
                                 .needAttrs = true,
                                 .skipCache = true,
                                 .staysInVolume = true};
  int err = LookupFid(at.client, name, options, &found);
  // EXDEV doesn't stop the removal; it goes on with what was found.
  if (err && err != EXDEV) {
    TRACE_FAILURE(LibHdfsApiSupport, err, "remove: File %s, LookupFid rpc error = %s(%d)",
                  at.path.c_str(), STRERROR(err), err);
    return err;
  }
  *entry = std::move(found.attr);
  const bool isDirectory = entry->isDirectory() || entry->isVolLink();
  if (isDirectory && recursive) {
    err = (keepGoing ? RmdirsBatched : Rmdirs)(at.client, dir, name.c_str());
  } else {
    RemoveOp op(dir, name, isDirectory);
    op.isKnown = true;
    err = op.Wait(at.client);
  }
  if (err) {
    TRACE_FAILURE(LibHdfsApiSupport, err, "remove: File %s, rpc error, %s(%d)", at.path.c_str(),
                  STRERROR(err), err);
  }
  // Also runs after a failure: a recursive removal may have deleted a part before it stopped.
  ForgetPath(at.client, at.path, entry->isRegular());
  at.client.itab().Invalidate(found.fid);
  at.client.pathCache().DeletePathCacheEntry(found.fid);  // the file may have other names
  return err;
}

int remove(VexClient* client, std::string_view path, bool recursive) {
  VexClntFileAttr entry;
  return RunOnPath(client, path,
                   [&](PathTry& at) { return RemoveAt(at, recursive, false, &entry); });
}

static int RemoveContents(VexClient& client, std::string_view path) {
  if (path.empty()) return EINVAL;
  LookupInTreeWA top;
  top.path = path;
  if (const int err = top.Wait(client)) return err;
  const WalkResult& found = top.result;
  // A lookup can succeed and still give an empty id, which counts as nothing found. Files are
  // refused too.
  if (found.fid == Fid() || !(found.attr.isDirectory() || found.attr.volAttr)) return EINVAL;
  // Passes the directory itself and no name, whereas RemoveAt passes the parent and the name in
  // it.
  const int err = RmdirsBatched(client, found.fid, nullptr);
  ForgetPath(client, path);
  return err;
}

// Gives the error both as the result and in errno. On success errno isn't set.
int removeRecursive(VexClient* client, std::string_view path) {
  const int err = RemoveContents(*client, path);
  if (err) errno = err;
  return err;
}

// ---- Rename ----------------------------------------------------------------------------------

namespace {

// A directory, and a name in it unless the path ends in the directory.
struct Place {
  VexClient* client = nullptr;  // of the cluster to which the path leads
  ClientUse use = {};           // keeps the client
  std::string path = {};        // in that client's cluster
  Fid dir = {};
  std::string name = {};
  bool isFile = false;  // see ForgetPath

  // Follows the path into other clusters unless `trailPath` is given.
  int Find(VexClient* start, std::string_view startPath, const Fid* startFid,
           std::string* trailPath) {
    // Sets `client` and `path` on each run, so they end up describing the cluster where the path
    // was last followed to.
    const PathOp find = [&](PathTry& at) {
      client = &at.client;
      path = at.path;
      std::string_view parent, last;
      // A path that can't be split ends in the directory itself: `dir` is then that directory and
      // `name` stays empty, which RenamePlace refuses for a source and takes as "into this
      // directory" for a target.
      if (SplitPath(path, &parent, &last)) return at.LookupParent(&dir, &name);
      name.clear();
      WalkResult found;
      const int error = at.Lookup({.skipCache = true}, &found);
      dir = found.fid;
      return error;
    };
    // Only RunOnPath can change the client, so only it fills `use`.
    return trailPath ? RunOnPathHere(*start, startPath, find, trailPath, startFid)
                     : RunOnPath(start, startPath, find, &use);
  }

  // Looks up what the name leads to now. The id is empty when there is nothing.
  int Look(bool resolveLast, WalkResult* found) const {
    const LookupOptions options = {
        .startFid = &dir, .resolveLast = resolveLast, .needAttrs = true, .skipCache = true};
    const int err = LookupFid(*client, name, options, found);
    // RenamePlace compares this id with Fid() and with the source's, so a failed lookup must not
    // leave one behind.
    if (err) found->fid = {};
    return err;
  }
};

// If an answer was lost, the second try doesn't find the name any more, or finds its id outdated.
// Then the rename is done if the file has its new name.
int Move(VexClient& client, const Fid& file, const Fid& dir, const std::string& name, const Fid& to,
         const std::string& newName) {
  RenameOp op;
  op.srcParent = dir;
  op.srcName = name;
  op.dstParent = to;
  op.dstName = newName;
  const int err = op.Wait(client);
  // Other errors are final, and so are these two if the operation can't have taken effect.
  if ((err != ENOENT && err != ESTALE) || !op.mayBeDone()) return err;
  WalkResult found;
  const LookupOptions options = {.startFid = &to, .resolveLast = false, .skipCache = true};
  // The name alone proves nothing, since another file may have it. Only the same id shows that
  // this rename was done.
  const bool hasMoved = LookupFid(client, newName, options, &found) == 0 && found.fid == file;
  return hasMoved ? 0 : err;
}

// For servers that can't replace a file. The old file keeps some name until the new one is in
// place.
int Replace(const Place& from, const Fid& file, const Place& to, const Fid& old) {
  VexClient& client = *to.client;
  // Made from the old file's id: cinum 12 and uniq 7 give ".renamed.12.7".
  const std::string aside =
      ".renamed." + std::to_string(old.cinum) + '.' + std::to_string(old.uniq);
  // If the old file can't be put aside, the new one hasn't been touched yet.
  if (const int err = Move(client, old, to.dir, to.name, to.dir, aside)) return err;
  const int err = Move(client, file, from.dir, from.name, to.dir, to.name);
  // If the new file couldn't take the name, the old one gets it back; otherwise the old one is
  // deleted. A failure of this last step is only traced, and the result stays that of the move
  // itself.
  const int last =
      err ? Move(client, old, to.dir, aside, to.dir, to.name) : Unlink(client, to.dir, aside);
  if (last) {
    TRACE(LibHdfsApiSupport, ERROR, "rename: the former %s stays as %s beside it, error %s(%d)",
          to.path.c_str(), aside.c_str(), STRERROR(last), last);
  }
  return err;
}

// Both places must be in the same cluster, as the source's client does the work. Changes `to` if
// the target is a directory, and sets `tried` just before the move is sent, so that RenamePath can
// tell a missing source from a name that vanished in between.
int RenamePlace(Place& from, Place& to, bool mayReplace, bool* tried) {
  VexClient& client = *from.client;
  if (from.name.empty()) return EINVAL;
  if (client.itab().IsMarkedForDelete(from.dir)) return ENOENT;
  WalkResult source;
  if (const int err = from.Look(false, &source)) return err;
  from.isFile = source.attr.isRegular();

  WalkResult old;
  bool isDirectory = to.name.empty();
  if (!isDirectory) {
    int err = to.Look(false, &old);
    if (err && err != ENOENT) return err;
    // Both names lead to the same file, or somebody else has just renamed it in the same way.
    if (err == 0 && old.fid == source.fid) return from.Look(false, &source);
    WalkResult behind;
    if (err == 0 && old.attr.isSymboliclink()) {
      // A link to a directory counts as that directory. A link to a file, or to nothing, is itself
      // what the new name replaces.
      err = to.Look(true, &behind);
      if (err == ErrOtherCluster) return EXDEV;
    } else {
      behind = old;
    }
    isDirectory = err == 0 && behind.attr.isDirectory();
    if (isDirectory) to.dir = behind.fid;
  }
  // As with mv, an existing directory takes the source in under its old name: renaming /a/x to the
  // directory /b gives /b/x. What is there already has to be looked up again for this new place.
  if (isDirectory) {
    to.name = from.name;
    const int err = to.Look(false, &old);
    if (err && err != ENOENT) return err;
    if (err == 0 && old.fid == source.fid) return from.Look(false, &source);
  }
  // The target counts as a file only if the source is one and it replaces nothing or another
  // regular file.
  to.isFile = from.isFile && !isDirectory && (old.fid == Fid() || old.attr.isRegular());
  // Checked this late because `to.dir` may have changed above.
  if (client.itab().IsMarkedForDelete(to.dir)) return ENOENT;
  *tried = true;
  const int err = Move(client, source.fid, from.dir, from.name, to.dir, to.name);
  // Only a regular file at the exact target name is replaced in two steps. An entry found inside a
  // target directory isn't, and EEXIST goes back to the caller.
  const bool replaces = mayReplace && err == EEXIST && !isDirectory && old.attr.isRegular();
  return replaces ? Replace(from, source.fid, to, old.fid) : err;
}

int RenamePath(VexClient* client, std::string_view from, std::string_view to, const Fid* startFid,
               std::string* trailPath) {
  // Two passes at most. Both places are found anew in each, since the ids from the first may be
  // outdated.
  for (bool again = true;; again = false) {
    Place source, target;
    if (const int err = source.Find(client, from, startFid, trailPath)) return err;
    if (const int err = target.Find(client, to, startFid, trailPath)) return err;
    // Compares clusters and not clients, as a cluster can have more than one client.
    if (source.client->clusterId() != target.client->clusterId()) return EXDEV;
    bool tried = false;
    const int err = RenamePlace(source, target, !trailPath, &tried);
    // Comes before the decision to try again, so that the second pass doesn't start from the old
    // cached names.
    ForgetPath(*source.client, source.path, source.isFile);
    ForgetPath(*target.client, target.path, target.isFile);
    // What existed a moment ago is gone; there may be something new in its place.
    if (again && (err == ESTALE || (err == ENOENT && tried))) continue;
    if (err) {
      TRACE_FAILURE(LibHdfsApiSupport, err, "rename: file %s, errno %d", source.path.c_str(), err);
    }
    return err;
  }
}

}  // namespace

int rename(VexClient* client, std::string_view from, std::string_view to) {
  return RenamePath(client, from, to, nullptr, nullptr);
}

// With a `trailPath`, both paths stay in this client's cluster, and Replace isn't used: if the
// server answers EEXIST, the caller gets that.
int RenameHere(VexClient& client, std::string_view from, std::string_view to,
               std::string* trailPath, const Fid* startFid) {
  return RenamePath(&client, from, to, startFid, trailPath);
}

// ---- Attributes ------------------------------------------------------------------------------

int TruncateAt(PathTry& at, uint64_t size) {
  WalkResult found;
  // A remembered file may have been moved away.
  if (const int err = at.Lookup({.needAttrs = true, .skipCache = true}, &found)) {
    // Not a failure of the file: the path goes on in another cluster, so this is passed on without
    // a trace.
    if (err != ErrOtherCluster) {
      TRACE_FAILURE(LibHdfsApiSupport, err, "truncate: File %s, LookupFid rpc error = %d",
                    at.path.c_str(), err);
    }
    return err;
  }
  const Fid& fid = found.fid;
  if (!found.attr.isRegular()) {
    TRACE(LibHdfsApiSupport, ERROR, "Truncate failed on %u.%u.%u, not a regular file", fid.cid,
          fid.cinum, fid.uniq);
    return found.attr.isDirectory() ? EISDIR : ENXIO;
  }
  // Files can only shrink. For a file of 100 bytes, 100 is accepted and 101 gives EPERM.
  if (size > found.attr.fileSize) {
    TRACE(LibHdfsApiSupport, ERROR,
          "Truncate to size %lu for %u.%u.%u failed, new size greater than current size %lu", size,
          fid.cid, fid.cinum, fid.uniq, found.attr.fileSize);
    return EPERM;
  }
  // Asks this client's own inode table, so the answer covers files open through this client.
  if (at.client.itab().IsOpen(fid)) {
    TRACE(LibHdfsApiSupport, ERROR, "Truncate failed on open file %u.%u.%u, resource busy", fid.cid,
          fid.cinum, fid.uniq);
    return EBUSY;
  }
  VexClntFileAttr attr;
  attr.mask = TruncateBit;
  attr.fileSize = size;
  at.usedCaches = true;
  return SetAttr(at.client, fid, attr, true, true, nullptr);
}

int truncate(VexClient* client, std::string_view path, uint64_t size) {
  return RunOnPath(client, path, [&](PathTry& at) { return TruncateAt(at, size); });
}

int SetAttrAt(PathTry& at, const VexClntFileAttr& attr, bool resolveLast) {
  WalkResult found;
  // As in TruncateAt.
  const LookupOptions options = {.resolveLast = resolveLast, .skipCache = true};
  if (const int err = at.Lookup(options, &found)) return err;
  at.usedCaches = true;
  return SetAttr(at.client, found.fid, attr, true, true, nullptr);
}

int setattr(VexClient* client, std::string_view path, const VexClntFileAttr& attr) {
  // A new mode goes to what a link leads to, as with chmod; without ModeBit, the link itself is
  // changed. If the mask has ModeBit and others, all of them go to the target.
  const bool resolveLast = (attr.mask & ModeBit) != 0;
  return RunOnPath(client, path, [&](PathTry& at) { return SetAttrAt(at, attr, resolveLast); });
}

}  // namespace vexa::fs
