/*
 * Creates files, devices and directories, and the missing part of a path. An operation's Prepare
 * fills the route and the request; its Finish turns the reply into attributes and updates the
 * inode table and the name caches, with beganNs as the time for which the reply holds.
 * TraverseAndCreateDirs looks up as much of the path as exists and calls EnterOrMake for the names
 * after it. That runs MkDirWA, so directories that another client has made meanwhile are entered
 * instead of failing.
 */
#include "fs/client/fileclient/cc/names/create.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// The unit of containernumblocks, in bytes: 3 blocks give a containerBytes of 24576.
constexpr uint64_t kBlock = 8192;

void RememberPath(VexClient& client, std::string_view path, const Fid& fid, uint32_t uid,
                  int64_t askedNs) {
  NameCaches& names = client.names();
  Fid root;
  client.TryGetRootFid(&root);  // an outdated one will do, and this mustn't wait
  names.CreateFidCacheEntry(path, fid, uid, names.IsPlain(root, path, uid), askedNs);
}

LinkType LinkTypeOf(const VexClntFileAttr& attr) {
  return attr.isSymboliclink() ? SYM_LNK : attr.isVolLink() ? VOL_LNK : NO_LNK;
}

}  // namespace

// The time as one number, in units of 1/10000 second: 12 s and 345 units give 120345, which
// SetStamp splits into 12 and 345 again.
uint64_t NextStamp() {
  uint32_t sec, husec;
  GetTime(&sec, &husec);
  return uint64_t{sec} * 10000 + husec;
}

void SetStamp(uint64_t stamp, FileTimeMsg* time) {
  time->set_sec(stamp / 10000);
  time->set_husec(stamp % 10000);
}

bool HasStamp(const FileTimeMsg& time, uint64_t stamp) {
  return time.sec() == stamp / 10000 && time.husec() == stamp % 10000;
}

// ---- Files and devices

int CreateOp::Prepare(VexClient& client) {
  // Sent as both times of the new file, so that TakeReply can recognise a file that this operation
  // has made.
  stamp_ = NextStamp();
  inode.reset();
  // A generic lambda, as the two request types have these fields in common but are different
  // message classes.
  const auto fill = [&](auto& request) {
    parent.CopyTo(request.mutable_parent());
    request.set_name(name);
    request.set_needrespattrs(true);
    SetattrMsg& sattr = *request.mutable_sattr();
    sattr.set_mode(attr.mode);
    SetStamp(stamp_, sattr.mutable_mtime());
    SetStamp(stamp_, sattr.mutable_atime());
    return client.AddCredentials(request.mutable_creds(), {.owner = &sattr});
  };
  route = {.procId = isDevice ? CreateDevProc : CreateProc,
           .fid = parent,
           .isUpdate = true,
           .name = isDevice ? "CreateDevProc" : "CreateProc",
           .entry = name};
  if (isDevice) {
    auto& request = Messages<CreateDevRequest, CreateDevResponse>();
    request.set_subtype(attr.filesubType);
    request.set_majornumber(static_cast<int32_t>(attr.major));
    request.set_minornumber(static_cast<int32_t>(attr.minor));
    return fill(request);
  }
  auto& request = Messages<CreateRequest, CreateResponse>();
  if (needContainerSize) request.set_needcontainersize(true);
  // Sent only if the caller has chosen a size, which the mask tells.
  if (attr.mask & ChunkSizeBit) request.mutable_sattr()->set_chunksize(attr.chunkSize);
  return fill(request);
}

int CreateOp::Finish(VexClient& client, int err) {
  // With EEXIST the reply can describe the file that has the name, and TakeReply may even find
  // that it is ours.
  if (err == 0 || err == EEXIST) {
    if (isDevice) {
      err = TakeReply(client, Reply<CreateDevResponse>(), Request<CreateDevRequest>().creds().uid(),
                      err);
    } else {
      const auto& reply = Reply<CreateResponse>();
      containerBytes = reply.containernumblocks() * kBlock;
      err = TakeReply(client, reply, Request<CreateRequest>().creds().uid(), err);
    }
  }
  // EEXIST isn't traced, as it is an ordinary answer to a create.
  if (err && err != EEXIST) {
    TRACE_FAILURE(Client, err, "%s failed for file %s, error %s(%d) fid %u.%u.%u",
                  isDevice ? "CreateDevice" : "Create", name.c_str(), STRERROR(err), err,
                  parent.cid, parent.cinum, parent.uniq);
  }
  return err;
}

template <typename ReplyMsg>
int CreateOp::TakeReply(VexClient& client, const ReplyMsg& reply, uint32_t uid, int err) {
  // Without a description, EEXIST remains what it is, but a success can't be used and becomes
  // EPROTO.
  if (!reply.has_child() || !reply.has_postchildattr()) return err ? err : EPROTO;
  const AttrMsg& given = reply.postchildattr();
  attr = {};
  GetEntryFromMsg(given, beganNs(), reply.child(), &attr);
  // An earlier try may have created it, and its answer was lost.
  if (err && mayBeDone() && given.size() == 0 && HasStamp(given.mtime(), stamp_) &&
      HasStamp(given.atime(), stamp_)) {
    // Empty and with both times equal to our stamp, the file is taken for the one from the lost
    // try. A file that has been written to since fails the test and stays EEXIST.
    err = 0;
  }
  // The name belongs to a directory. A device gets the EEXIST of mknod, a file the EISDIR of open.
  if (attr.isDirectory()) return err && isDevice ? EEXIST : EISDIR;
  if (!isDevice) {
    inode = client.itab().CreateOrUpdate(attr.fid, attr);
    if (!inode) return ENFILE;
    inode->SetName(name);
  }
  if (err == 0 && reply.has_postparentattr()) {
    client.itab().Update(parent, reply.postparentattr(), beganNs());
  }
  const LinkType link = LinkTypeOf(attr);
  // The shift leaves something if one of the three numbers has bit 31 set, that is, from
  // 2147483648 on. Such an id is traced, and no directory entry is remembered for it.
  if ((attr.fid.cid | attr.fid.cinum | attr.fid.uniq) >> 31) {
    TRACE(Client, ERROR, "%sINVALID_FID: fid %u.%u.%u for the file %s, ppath %s is invalid",
          isDevice ? "CreateDevice " : "", attr.fid.cid, attr.fid.cinum, attr.fid.uniq,
          name.c_str(), path.c_str());
  } else if (err == 0) {
    client.names().AddNewEntry(parent, name, attr.fid, link, uid, beganNs());
  } else if (link != VOL_LNK) {
    // The file was there before, so the entry is only refreshed. A volume link is left out: the id
    // here is that of the link and not of the volume's root.
    client.names().UpdateDirentCache(parent, name, attr.fid, link, uid, beganNs());
  }
  if (!path.empty() && link == NO_LNK) RememberPath(client, path, attr.fid, uid, beganNs());
  return err;
}

// ---- Directories

int MkdirOp::Prepare(VexClient& client) {
  route = {.procId = MkdirSUProc,
           .oldProcId = MkdirProc,
           .fid = parent,
           .isUpdate = true,
           .name = "MkdirProc",
           .entry = name};
  if (isBucketDir) {
    route.procId = S3CreateBucketDirProc;
    route.oldProcId = 0;
  }
  auto& request = Messages<MkdirRequest, MkdirResponse>();
  parent.CopyTo(request.mutable_parent());
  request.set_name(name);
  request.set_needrespattrs(true);
  if (needContainerSize) request.set_needcontainersize(true);
  SetattrMsg& sattr = *request.mutable_sattr();
  sattr.set_mode(attr.mode);
  if (attr.mask & CompressBit) sattr.set_cancompress(attr.canCompress);
  if (attr.mask & ChunkSizeBit) sattr.set_chunksize(attr.chunkSize);
  return client.AddCredentials(request.mutable_creds(), {.owner = &sattr});
}

int MkdirOp::Finish(VexClient& client, int err) {
  const auto& reply = Reply<MkdirResponse>();
  containerBytes = reply.containernumblocks() * kBlock;
  // EEXIST goes on, because MkDirWA and EnterOrMake need to know what has the name.
  if (err && err != EEXIST) return err;
  if (!reply.has_child() || !reply.has_postchildattr()) {
    if (err && client.isFuseClient) return err;  // the kernel needn't know what has the name
    TRACE(Client, ERROR, "Mkdir failed for %s in fid %u.%u.%u, child/attrs not found in response",
          name.c_str(), parent.cid, parent.cinum, parent.uniq);
    // Replaces even EEXIST: without attributes the callers couldn't tell a directory from
    // something else.
    return EINVAL;
  }
  child = reply.child();
  attr = {};
  GetEntryFromMsg(reply.postchildattr(), beganNs(), child, &attr);
  // `child` and `attr` are set by now, also for EEXIST. The caches are left alone then, as nothing
  // new was made.
  if (err) return err;
  if (reply.has_postparentattr()) client.itab().Update(parent, reply.postparentattr(), beganNs());
  client.names().AddNewEntry(parent, name, child, NO_LNK, Request<MkdirRequest>().creds().uid(),
                             beganNs());
  return 0;
}

namespace {

// Creates or enters one directory of a path. `dir` is its parent, and becomes the directory itself.
int EnterOrMake(VexClient& client, std::string_view name, const MkdirsOptions& options, bool isLast,
                Fid* dir, bool* isLink, int64_t* askedNs, std::string* trailPath) {
  MkDirWA mkdir;
  MkdirOp& op = mkdir.op;
  op.parent = *dir;
  op.name = name;
  op.attr = options.attr;
  if (isLast) {
    op.isBucketDir = options.isBucketDir;
  } else {
    // The owner needs to write and search here, or the next directory couldn't be made in it: 0444
    // becomes 0744.
    op.attr.mode |= 0300;
  }
  op.needContainerSize = options.containerBytes != nullptr;
  int err = mkdir.Wait(client);
  // MkDirWA has already followed links, so what remains under this name is a directory to enter or
  // an obstacle.
  if (err == EEXIST) err = op.attr.isDirectory() ? 0 : ENOTDIR;
  if (err) {
    if (trailPath) *trailPath = std::move(mkdir.trailPath);
    TRACE_FAILURE(Client, err,
                  "TraverseAndCreateDirs failed, could not create %s, error %s(%d), parentFid "
                  "%u.%u.%u",
                  op.name.c_str(), STRERROR(err), err, dir->cid, dir->cinum, dir->uniq);
    return err;
  }
  // Overwritten for each directory on the way, so the value of the last one remains.
  if (options.containerBytes) *options.containerBytes = op.containerBytes;
  *askedNs = op.beganNs();
  *isLink = !op.attr.isDirectory();
  *dir = op.child;
  return 0;
}

}  // namespace

int TraverseAndCreateDirs(VexClient& client, std::string_view parent, std::string_view name,
                          const MkdirsOptions& options, Fid* fid, std::string* trailPath) {
  // Counts the slash before `name`: 10 and 5 characters make 16, which must be less than kMaxPath.
  if (parent.size() + (name.empty() ? 0 : name.size() + 1) >= kMaxPath) {
    TRACE(Client, ERROR, "mkdirs failed, path length %zu greater than %zu", parent.size(),
          kMaxPath - 1);
    return EINVAL;
  }
  if (parent.empty() && !options.startFid) parent = "/";
  // Two rounds at most: the second has `fresh` set, and ESTALE is then returned like other errors.
  for (bool fresh = options.skipCache;; fresh = true) {
    WalkResult found;
    int err = LookupFid(client, parent, {.startFid = options.startFid, .skipCache = fresh}, &found);
    bool isLink = false;
    int64_t askedNs = 0;
    // An id together with ENOENT is the last directory that exists, and trailPath has the names
    // after it. For /a/b/c/d where only /a/b exists, the loop makes c and then d, and found.fid
    // moves down with it.
    if (err == ENOENT && found.fid != Fid() && options.createIntermediate) {
      err = 0;
      for (std::string_view missing : GetPathComponents(found.trailPath)) {
        // No trail path here, as it would lack the names after this one.
        err = EnterOrMake(client, missing, options, false, &found.fid, &isLink, &askedNs, nullptr);
        if (err) break;
      }
    } else if (err) {
      if (trailPath) *trailPath = std::move(found.trailPath);
      // The caller goes on in the other cluster with this path, so it must include the last name:
      // "x/y" and "z" give "x/y/z".
      if (trailPath && err == ErrOtherCluster && !name.empty()) (*trailPath += '/').append(name);
      return err;
    }
    if (!err && !name.empty()) {
      err = EnterOrMake(client, name, options, true, &found.fid, &isLink, &askedNs, trailPath);
    }
    // A remembered directory is gone: try again without the caches.
    if (err == ESTALE && !fresh) continue;
    if (err) return err;
    *fid = found.fid;
    uint32_t uid = 0;
    // The cache holds paths from the root, so one that begins at startFid can't be remembered, nor
    // one that ends in a link.
    if (!options.startFid && !name.empty() && !isLink && client.GetCallerUid(&uid) == 0) {
      std::string path(parent);
      // The root already ends in a slash: "/" and "a" must give "/a", not "//a".
      if (!path.ends_with('/')) path += '/';
      RememberPath(client, path.append(name), found.fid, uid, askedNs);
    }
    return 0;
  }
}

}  // namespace vexa::fs
