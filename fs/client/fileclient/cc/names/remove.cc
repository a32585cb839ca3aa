/*
 * Removes and renames names on the file server and keeps the client's caches in step. The ops'
 * Prepare methods choose and fill the request; their Finish methods drop the names from the caches
 * whatever the result, and refresh or invalidate the directories if something has changed or, for
 * renames, may have. Trees are left to RmdirsWA. A file that is still open gets a hidden name
 * through MakeHidden, which UnlinkHidden removes later.
 */
#include "fs/client/fileclient/cc/names/remove.h"

#include <algorithm>
#include <cerrno>
#include <random>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/file_turn.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// ---- One name

int RemoveOp::Prepare(VexClient& client) {
  route = {.fid = parent, .isUpdate = true, .entry = name};
  // The request types have these setters in common by name only, so the lambda is compiled for
  // each of them.
  const auto fill = [&](auto& request) {
    parent.CopyTo(request.mutable_parent());
    request.set_name(name);
    return client.AddCredentials(request.mutable_creds());
  };
  // Comes first, so `isDirectory` doesn't matter for a volume link.
  if (isVolumeLink) {
    route.procId = VolLinkRemoveProc;
    route.name = "VolLinkRemoveProc";
    return fill(Messages<VolLinkRemoveRequest, VolLinkRemoveResponse>());
  }
  route.procId = isDirectory ? RmdirProc : UnlinkProc;
  route.name = isDirectory ? "RmdirProc" : "UnlinkProc";
  return isDirectory ? fill(Messages<RmdirRequest, RmdirResponse>())
                     : fill(Messages<UnlinkRequest, UnlinkResponse>());
}

int RemoveOp::Finish(VexClient& client, int err) {
  // If the answer to the first attempt was lost, the repeated one finds nothing, which is success
  // for a name known to have existed. Without `isKnown` the error stays, as the name may never
  // have been there. This comes first so that the steps below treat it as a success, too.
  if (err == ENOENT && isKnown && mayBeDone()) err = 0;
  if (isVolumeLink) {
    client.names().ForgetAll();  // the next link of this name may lead elsewhere
  } else {
    // Also after an error, which doesn't always tell what the name stands for now.
    client.names().RemoveEntry(parent, name);
  }
  if (!err) {
    // The removal changed the directory, and its new attributes aren't taken from the reply.
    client.itab().Invalidate(parent, true);
  } else {
    TRACE_FAILURE(Client, err, "%s %s, error %s(%d) %s %u.%u.%u",
                  isVolumeLink  ? "deleteVolLink failed for VolLink"
                  : isDirectory ? "Rmdir failed for dir"
                                : "Unlink failed for file",
                  name.c_str(), STRERROR(err), err, isVolumeLink ? "for fid" : "in parent",
                  parent.cid, parent.cinum, parent.uniq);
  }
  return err;
}

int Unlink(VexClient& client, const Fid& parent, const std::string& name) {
  RemoveOp op(parent, name, false);
  return op.Wait(client);
}

int Rmdir(VexClient& client, const Fid& parent, const std::string& name) {
  RemoveOp op(parent, name, true);
  return op.Wait(client);
}

// ---- Trees

static int RemoveTree(VexClient& client, const Fid& parent, const char* name, bool keepGoing) {
  RmdirsWA removal;
  removal.parent = parent;
  // A string can't be assigned from null; the name then stays empty, for the contents of `parent`
  // alone.
  if (name) removal.name = name;
  removal.keepGoing = keepGoing;
  return removal.Wait(client);
}

int Rmdirs(VexClient& client, const Fid& parent, const char* name) {
  return RemoveTree(client, parent, name, false);
}

int RmdirsBatched(VexClient& client, const Fid& parent, const char* name) {
  return RemoveTree(client, parent, name, true);
}

// ---- Renames

int RenameOp::Prepare(VexClient& client) {
  route = {.procId = RenameProc,
           .fid = askSource ? srcParent : dstParent,
           .isUpdate = true,
           .name = "RenameProc",
           .entry = srcName};
  auto& request = Messages<RenameRequest, RenameResponse>();
  srcParent.CopyTo(request.mutable_srcparent());
  dstParent.CopyTo(request.mutable_dstparent());
  request.set_srcname(srcName);
  request.set_dstname(dstName);
  // With the attributes of both directories Finish can update them without another request.
  request.set_needrespattrs(true);
  return client.AddCredentials(request.mutable_creds());
}

int RenameOp::Finish(VexClient& client, int err) {
  // Both names go, even after an error: the source may be gone, and the destination may now lead
  // to another file.
  client.names().RemoveEntry(srcParent, srcName);
  client.names().RemoveEntry(dstParent, dstName);
  // An error stops here only if the rename surely wasn't done. Otherwise the caches are treated as
  // after a rename, but the caller still gets the error.
  if (err && !mayBeDone()) return err;
  // Renaming a directory changes the paths of everything below it, so dropping single entries
  // wouldn't do.
  client.pathCache().Clear();
  const auto& reply = Reply<RenameResponse>();
  InodeTab& itab = client.itab();
  // Takes a directory's attributes from the reply if they are there; otherwise the cached ones are
  // made invalid.
  const auto refresh = [&](const Fid& dir, bool isGiven, const AttrMsg& attr) {
    if (isGiven) {
      itab.Update(dir, attr, beganNs());
    } else {
      itab.Invalidate(dir, true);
    }
  };
  refresh(srcParent, reply.has_postsrcparentattr(), reply.postsrcparentattr());
  refresh(dstParent, reply.has_postdstparentattr(), reply.postdstparentattr());
  return err;
}

int Rename(VexClient& client, const Fid& srcParent, const std::string& srcName,
           const Fid& dstParent, const std::string& dstName) {
  RenameOp op;
  op.srcParent = srcParent;
  op.dstParent = dstParent;
  op.srcName = srcName;
  op.dstName = dstName;
  return op.Wait(client);
}

// ---- Files that are removed while they are open

std::string HiddenName(const std::string& name, const Fid& file) {
  std::random_device random;
  // Two draws of 32 bits make a number of 64. The file's numbers are printed as signed, so
  // 4294967295 appears as -1.
  const std::string end = '.' + std::to_string(uint64_t{random()} << 32 | random()) + '.' +
                          std::to_string(static_cast<int32_t>(file.cinum)) + '.' +
                          std::to_string(static_cast<int32_t>(file.uniq));
  std::string hidden = ".fuse" + name;
  // Only the front is shortened, so the random part and the file's numbers stay whole and the
  // result fits into kMaxName. "a.txt" with cinum 40 and uniq 7 gives ".fusea.txt.", the random
  // number, and ".40.7".
  hidden.resize(std::min(hidden.size(), kMaxName - end.size()));
  return hidden + end;
}

int MakeHidden(VexClient& client, const Fid& parent, const std::string& name, const Fid& child) {
  MakeHiddenWA hide;
  hide.parent = parent;
  hide.name = name;
  hide.child = child;
  return hide.Wait(client);
}

static int UnlinkHiddenAs(VexClient& client, const HiddenFile& file, const IdentityRef& who) {
  // Lookup and removal both run as this user, until the function returns.
  const ActAs user(who);
  // The server has to tell what the name leads to now, so the caches are skipped; a link that has
  // taken the name isn't followed.
  const LookupOptions options = {.startFid = &file.dir, .resolveLast = false, .skipCache = true};
  WalkResult found;
  if (const int err = LookupFid(client, file.name, options, &found)) return err;
  // Another file may have the name by now. It is left alone, and ENOENT is no reason for
  // UnlinkHidden to try again.
  return found.fid == file.fid ? Unlink(client, file.dir, file.name) : ENOENT;
}

void UnlinkHidden(VexClient& client, const HiddenFile& file) {
  FileTurn turn;
  // Begins before MustHide is asked, so that the check and the removal fall into the same turn. If
  // the file is in use again, its hidden name is recorded once more and nothing is removed.
  turn.Begin(client, file.fid, FileTurn::kRemove);
  // Somebody has just opened it.
  if (client.itab().MustHide(file.fid)) return client.itab().SetHiddenName(file);
  int err = UnlinkHiddenAs(client, file, file.user);
  // The user may have lost the right since then.
  if (err == EPERM || err == EACCES) err = UnlinkHiddenAs(client, file, nullptr);
  if (err) {
    TRACE_FAILURE(Client, err, "Unlink of hidden file %s failed, error %s(%d), Fid %u.%u.%u",
                  file.name.c_str(), STRERROR(err), err, file.fid.cid, file.fid.cinum,
                  file.fid.uniq);
  }
}

}  // namespace vexa::fs
