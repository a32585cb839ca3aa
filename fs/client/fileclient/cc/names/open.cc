/*
 * Sends requests for attributes, container roots and path walks, and turns the answers into open
 * inodes. Opening by path goes through LookupFid and opening by id through GetAttr. Both hand the
 * attributes to OpenAs, which checks the type and gets the inode from the client's table.
 * GetAttrOp and PathWalkOp fill their request in Prepare, and in Finish pass the attributes they
 * receive to the same table. OpenFidWithParams goes neither way, as its caller supplies the
 * attributes.
 */
#include "fs/client/fileclient/cc/names/open.h"

#include <cerrno>
#include <cstring>
#include <optional>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// ---- Requests

int GetAttrOp::Prepare(VexClient& client) {
  route = {
      .procId = GetattrProc, .fid = fid, .forceSoftMount = forceSoftMount, .name = "GetattrProc"};
  auto& request = Messages<GetattrRequest, GetattrResponse>();
  fid.CopyTo(request.mutable_node());
  if (g_clientSettings.isNfs4Client) request.set_fromnfs(true);
  return client.AddCredentials(request.mutable_creds());
}

int GetAttrOp::Finish(VexClient& client, int err) {
  if (err) return err;
  const auto& reply = Reply<GetattrResponse>();
  if (!reply.has_attr()) return EPROTO;
  // This has to come before the id is copied to `attr` and used for the inode table, or both would
  // get the incomplete one.
  if (fid.uniq == 0) fid.uniq = reply.attr().childuniq();
  // An operation that is used again must not keep values from its former reply.
  attr = {};
  GetAttrFromMsg(reply.attr(), beganNs(), &attr);
  attr.fid = fid;
  client.itab().Update(fid, attr);
  return 0;
}

int PathWalkOp::Prepare(VexClient& client) {
  route = {.procId = PathWalkPlusProc, .fid = walk->directory(), .name = "PathWalkPlusProc"};
  auto& request = Messages<PathWalkPlusRequest, PathWalkPlusResponse>();
  walk->FillRequest(&request);
  // Without credentials from the caller, those of the client are added. This can fail, and the
  // error then ends the request before it is sent.
  if (!creds) return client.AddCredentials(request.mutable_creds());
  *request.mutable_creds() = *creds;
  return 0;
}

int PathWalkOp::Finish(VexClient& client, int err) {
  const auto& reply = Reply<PathWalkPlusResponse>();
  // Only a completed walk has its target as the last result. If it stopped earlier, that result is
  // for some component on the way. The size check keeps the index from becoming -1 for an empty
  // reply.
  if (err == 0 && reply.pstatus() == WalkDone && reply.presult_size() > 0) {
    const PathWalkComponentResult& last = reply.presult(reply.presult_size() - 1);
    if (last.has_attr()) client.itab().Update(last.node(), last.attr(), beganNs());
  }
  walk->TakeNames(err, reply);
  for (const auto& [snapCid, rwCid] : walk->TakeSnapMap()) {
    client.cidCache().AddSnapMapEntry(snapCid, rwCid);
  }
  return err;
}

// ---- Lookup

PathWalk::Options WalkOptions(VexClient& client, const Fid& root, uint32_t uid,
                              const LookupOptions& options) {
  // The user name and credentials in `options` aren't passed on. Credentials for such a walk are
  // set in PathWalkOp. The walk gets a pointer to the client's names, so it must not outlive the
  // client.
  return {.root = root,
          .start = options.startFid ? *options.startFid : Fid(),
          .clusterPath = client.clusterPath(),
          .names = &client.names(),
          .uid = uid,
          .skipCache = options.skipCache,
          .resolveLast = options.resolveLast,
          .needAttrs = options.needAttrs,
          .abortAtS3Bucket = options.abortAtS3Bucket,
          .staysInVolume = options.staysInVolume};
}

int GetAttr(VexClient& client, const Fid& fid, VexClntFileAttr* attr, bool skipCacheRead) {
  if (!skipCacheRead && client.itab().FillFattrFromInodeCache(fid, client.isFuseClient, attr)) {
    return 0;
  }
  GetAttrOp op(fid);
  const int err = op.Wait(client);
  // Assigned only on success, so an error from the server doesn't overwrite the caller's
  // attributes with empty ones.
  if (!err) *attr = std::move(op.attr);
  return err;
}

// Neither reads nor refreshes the inode table. The size is 0 after any failure.
int GetFileSize(VexClient& client, const Fid& fid, uint64_t* size) {
  *size = 0;
  GetattrRequest request;
  GetattrResponse reply;
  fid.CopyTo(request.mutable_node());
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  const int err = CallFileServer(client, {.procId = GetattrProc, .fid = fid, .name = "GetattrProc"},
                                 request, &reply);
  if (!err) *size = reply.attr().size();
  return err;
}

VolumeLink VolumeLinkOf(const VexClntFileAttr& link, const Fid& dir) {
  // `volAttr` is used without a check, so the attributes must be those of a volume link.
  return {.name = link.volAttr->volName,
          .type = link.volAttr->volLinkAttrType,
          .mtimeMs = static_cast<int64_t>(link.mtime),
          .parentCid = dir.cid};
}

int GetRootInfo(VexClient& client, uint32_t cid, Fid* fid) {
  GetRootRequest request;
  GetRootResponse reply;
  request.set_cid(cid);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  const int err =
      CallFileServer(client, {.procId = GetRootProc, .fid = Fid(cid, 0, 0), .name = "GetRootProc"},
                     request, &reply);
  if (err) {
    TRACE(Client, ERROR, "GetRoot rpc failed, error %d for container %u", err, cid);
    return err;
  }
  // A reply without an id reads as container 0, so it is refused here and `fid` stays as it was.
  if (reply.fid().cid() == 0) return EPROTO;
  *fid = reply.fid();
  return 0;
}

// ---- Open

namespace {

bool IsFile(const VexClntFileAttr& attr) { return attr.isRegular() || attr.isSymboliclink(); }

const char* TypeName(const VexClntFileAttr& attr) {
  switch (attr.fileType) {
    case FTRegular:
      return "regular file";
    case FTDirectory:
      return "directory";
    case FTSymlink:
      return "symbolic link";
    case FTVolLink:
      return "volume link";
    case FTKvstore:
      return "kvstore file";
    default:
      return "unknown";
  }
}

// The inode table already has these attributes if it knows the file.
InodeRef OpenAs(VexClient& client, const VexClntFileAttr& attr, bool isRightType, std::string name,
                int* err) {
  // The type is checked before the inode table is touched, so a refused open leaves no inode
  // behind. On success `err` isn't written. The callers that look up the file first have already
  // stored 0 there.
  if (!isRightType) {
    TRACE(Client, ERROR, "Open failed for file %s, attempt to open a %s", name.c_str(),
          TypeName(attr));
    *err = EINVAL;
    return {};
  }
  InodeRef inode = client.itab().CreateOrKeep(attr.fid, attr);
  if (inode) {
    inode->SetName(std::move(name));
    client.fidmap().ForgetHoles(attr.fid);
  } else {
    *err = ENFILE;
  }
  return inode;
}

void TraceFailedLookup(std::string_view path, int err) {
  // A missing file is nothing special.
  if (err == ENOENT || err == ErrOtherCluster) return;
  // A string_view needn't end in a null character, so the length is passed along, as the int that
  // the format demands.
  TRACE_FAILURE(Client, err, "Open failed for file %.*s, LookupFid error %s(%d)",
                static_cast<int>(path.size()), path.data(), STRERROR(err), err);
}

}  // namespace

InodeRef Open(VexClient& client, const Fid& fid, bool failIfNotRegular, int* err) {
  VexClntFileAttr attr;
  *err = GetAttr(client, fid, &attr, true);
  // The attributes come from the server and not from the inode table, so the type check in
  // OpenWith doesn't rest on remembered ones.
  return *err ? InodeRef() : OpenWith(client, attr, failIfNotRegular, err);
}

InodeRef OpenWith(VexClient& client, const VexClntFileAttr& attr, bool failIfNotRegular, int* err) {
  return OpenAs(client, attr, !failIfNotRegular || IsFile(attr), attr.fid.ToString(), err);
}

InodeRef Open(VexClient& client, std::string_view path, const Fid* startFid, bool failIfNotRegular,
              std::string* trailPath, int* err, bool skipCache) {
  WalkResult found;
  const LookupOptions options = {.startFid = startFid, .needAttrs = true, .skipCache = skipCache};
  *err = LookupFid(client, path, options, &found);
  if (*err) {
    TraceFailedLookup(path, *err);
    if (trailPath) *trailPath = std::move(found.trailPath);
    return {};
  }
  // The inode is named by the path as the caller gave it, which may be relative to `startFid`.
  return OpenAs(client, found.attr, !failIfNotRegular || IsFile(found.attr), std::string(path),
                err);
}

InodeRef OpenFid(VexClient& client, const Fid& dir, const std::string& name,
                 const KnownServers& servers, int* err) {
  // Has to come before the lookup, whose request goes to this container and would otherwise need
  // its servers from elsewhere.
  client.cidCache().AddEntriesForCid(dir.cid, servers.ips, servers.ports, "OpenFid");
  WalkResult found;
  *err =
      LookupFid(client, name, {.startFid = &dir, .resolveLast = false, .needAttrs = true}, &found);
  if (*err) {
    TraceFailedLookup(name, *err);
    return {};
  }
  // Stricter than the other ways to open: the lookup doesn't follow a link in the last component,
  // so a symbolic link arrives here as such and gives EINVAL.
  return OpenAs(client, found.attr, found.attr.isRegular(), name, err);
}

InodeRef OpenFidWithParams(VexClient& client, const Fid& fid, const KnownServers& servers,
                           uint64_t chunkSize, uint64_t fileSize, int* err) {
  if (!servers.ips.empty()) {
    client.cidCache().AddEntriesForCid(fid.cid, servers.ips, servers.ports, "OpenFidWithParams");
  }
  VexClntFileAttr attr;
  // No server is asked, so the type can't be checked and the file is taken to be regular. The size
  // and chunk size are the caller's word, dated now. The fields not set here keep their defaults.
  attr.fileType = FTRegular;
  attr.fid = fid;
  attr.chunkSize = chunkSize;
  attr.fileSize = fileSize;
  attr.asOfNs = clk::MonoNs();
  *err = 0;
  InodeRef inode = client.itab().CreateOrKeep(fid, attr);
  if (inode) {
    inode->openedWithFileletFid = true;
  } else {
    *err = ENFILE;
  }
  return inode;
}

void NewFidPath(VexClient& client, const Fid& fid, std::string_view path, bool forceUpdate) {
  std::string known;
  // A known path is left alone and its lifetime isn't extended. The lock is released between this
  // check and the insertion, so two threads may both store a path for the same file, and the later
  // one stays.
  if (!forceUpdate && client.pathCache().GetPathFromCache(fid, &known)) return;
  client.pathCache().CreatePathCacheEntry(fid, path);
}

}  // namespace vexa::fs
