/*
 * Mounts and unmounts volumes, manages links to them, and translates between containers, volume
 * ids, names, roots and paths. The calls to file servers share one pattern: fill in a message, add
 * credentials, and send it by CallFileServer, routed by the fid it concerns. What is known of
 * volumes and paths is remembered in the client's caches. Lookups that may rest on outdated memory
 * check the result or try again without it, and mounting or unmounting clears the remembered
 * paths.
 */
#include "fs/client/fileclient/cc/names/volumes.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {

// ---- Entries in directories ------------------------------------------------------------------

// Whether the entry is this mount. Users' links to the volume are of another type.
static bool MountExists(VexClient& client, const VolumeMount& mount) {
  WalkResult found;
  // The last name isn't resolved, so the attributes are those of the link and not of the volume's
  // root behind it. The cache is skipped because the question is what the server holds now, just
  // after a mount request.
  LookupFid(client, mount.name,
            {.startFid = &mount.parent,
             .resolveLast = false,
             .skipCache = true,
             .staysInVolume = true,
             .username = mount.username},
            &found);
  const auto& volume = found.attr.volAttr;
  // An entry without `volAttr` is no volume link at all. One that has it must also name the same
  // volume, or it is somebody else's mount under this name.
  return volume && volume->volName == mount.volName &&
         volume->volLinkAttrType == VolLinkAttrTypeDefault;
}

int MountVolume(VexClient& client, const VolumeMount& mount) {
  VolMountRequest request;
  VolMountResponse reply;
  mount.parent.CopyTo(request.mutable_parent());
  request.set_name(mount.name);
  request.set_volname(mount.volName);
  request.set_pathname(mount.mountPath);
  request.set_needrespattrs(true);
  request.mutable_sattr()->set_mode(mount.mode);
  int err = client.AddCredentials(request.mutable_creds(),
                                  {.username = mount.username, .owner = request.mutable_sattr()});
  if (err) return err;
  bool mayBeDone = false;
  err = CallFileServer(client,
                       {.procId = VolMountProc,
                        .fid = mount.parent,
                        .isUpdate = true,
                        .mayBeDone = &mayBeDone,
                        .name = "VolMountProc"},
                       request, &reply);
  // If an answer was lost, an earlier try may have made the entry, and the repeated one then meets
  // it as EEXIST. The entry is looked up to tell that from a name that was already taken. Without
  // a lost answer, EEXIST stands.
  if (err == EEXIST && mayBeDone && MountExists(client, mount)) err = 0;
  client.pathCache().Clear();  // the volume may have been mounted elsewhere before
  if (err) {
    TRACE(Client, ERROR,
          "Volume mount failed for volume %s, Path %s, error %d, for parent fid %u.%u.%u",
          mount.volName.c_str(), mount.mountPath.c_str(), err, mount.parent.cid, mount.parent.cinum,
          mount.parent.uniq);
  }
  return err;
}

// Of the mount's description, only the parent, the entry's name and the user go to the server.
// `volName` serves to drop the volume from the client's memory afterwards.
int UnmountVolume(VexClient& client, const VolumeMount& mount) {
  VolUnmountRequest request;
  VolUnmountResponse reply;
  mount.parent.CopyTo(request.mutable_parent());
  request.set_name(mount.name);
  int err = client.AddCredentials(request.mutable_creds(), {.username = mount.username});
  if (err) return err;
  bool hasNoServer = false, mayBeDone = false;
  err = CallFileServer(client,
                       {.procId = VolUnmountProc,
                        .fid = mount.parent,
                        .isUpdate = true,
                        .hasNoServer = &hasNoServer,
                        .mayBeDone = &mayBeDone,
                        .name = "VolUnmountProc"},
                       request, &reply);
  // After a lost answer, ENOENT can mean that an earlier try has already removed the entry, which
  // is what was wanted. It stays an error if `hasNoServer` is set, as it then doesn't tell that
  // the entry is gone.
  if (err == ENOENT && mayBeDone && !hasNoServer) err = 0;
  // The caches have names that lead into the volume, and paths of files in it.
  client.names().ForgetAll();
  // The caches are cleared after a failure too, since an error doesn't prove that the entry is
  // still there.
  client.pathCache().Clear();
  if (!err) {
    client.volumes().RemoveVolume(mount.volName);
    return 0;
  }
  TRACE(Client, ERROR,
        "Unmount volume failed, could not unmount volume DirEntry %s, error %s(%d), for parent fid "
        "%u.%u.%u",
        mount.name.c_str(), STRERROR(err), err, mount.parent.cid, mount.parent.cinum,
        mount.parent.uniq);
  return err;
}

int createVolLink(VexClient& client, const std::string& volName, const Fid& parent,
                  const std::string& name, bool writeable, bool hidden) {
  VolLinkAddRequest request;
  VolLinkAddResponse reply;
  parent.CopyTo(request.mutable_parent());
  request.set_volname(volName);
  request.set_name(name);
  request.set_needrespattrs(true);
  SetattrMsg* const attr = request.mutable_sattr();
  // Both types differ from VolLinkAttrTypeDefault, by which MountExists and IsMount recognize a
  // mount. A link made here is therefore not mistaken for one when those check the type.
  attr->mutable_vollinkattr()->set_type(writeable ? VolLinkAttrTypeWritable
                                                  : VolLinkAttrTypeMirror);
  attr->mutable_vollinkattr()->set_hidden(hidden);
  attr->set_mode(0666);
  int err = client.AddCredentials(request.mutable_creds(), {.owner = attr});
  if (err) return err;
  err = CallFileServer(
      client, {.procId = VolLinkAddProc, .fid = parent, .isUpdate = true, .name = "VolLinkAddProc"},
      request, &reply);
  if (err) {
    TRACE_FAILURE(Client, err, "createVolLink failed for VolLink %s, error %s(%d) for fid %u.%u.%u",
                  name.c_str(), STRERROR(err), err, parent.cid, parent.cinum, parent.uniq);
  }
  return err;
}

int deleteVolLink(VexClient& client, const Fid& parent, const std::string& name) {
  RemoveOp op(parent, name, false);
  // The flag makes this a removal of a volume link; the constructor's `false` only says that the
  // entry is no directory.
  op.isVolumeLink = true;
  return op.Wait(client);
}

// ---- Names and paths -------------------------------------------------------------------------

std::string GetVolumeName(VexClient& client, uint32_t volId, bool useCache) {
  std::string name;
  // `useCache` governs both directions here: without it, the name is neither taken from the cache
  // nor stored there.
  if (useCache && client.volumeCache().GetVolNameFromCache(volId, &name)) return name;
  VolumeProps props;
  if (client.volumes().GetVolumeProp(volId, &props) != 0) {
    TRACE(Client, ERROR, "Could not get VolumeName for volid %u", volId);
    return {};
  }
  if (useCache) {
    client.volumeCache().CreateVolumeCacheEntry(volId, props.mountDir, props.name,
                                                props.isClusterRoot);
  }
  return props.name;
}

// Goes from the container to the volume's id, from there to its name, and from the name to the
// root. Failures in the first two steps leave `*root` untouched.
int GetVolumeRoot(VexClient& client, uint32_t cid, Fid* root) {
  int err = 0;
  const auto volId = static_cast<uint32_t>(client.cidCache().GetVolIdForCid(cid, &err));
  if (err) return err;
  const std::string name = GetVolumeName(client, volId, true);
  // GetVolumeName reports a failure only by an empty name, so the cause is lost and each one
  // becomes ENOENT.
  if (name.empty()) return ENOENT;
  VolumeRoot found;
  err = client.volumes().GetCidForVolume({.name = name, .type = VolLinkAttrTypeWritable}, &found);
  *root = found.fid;
  return err;
}

// Finds where a volume is mounted. The cluster's root volume has no such place.
static int FindMountPoint(VexClient& client, uint32_t volId, bool useCache, VolumeProps* props) {
  VolumeCache& cache = client.volumeCache();
  // A hit fills in only `mountDir` and `isClusterRoot`, which is all that FindMountPath reads. The
  // volume's name isn't set then.
  if (useCache && cache.GetMountPathFromCache(volId, &props->mountDir, &props->isClusterRoot)) {
    return 0;
  }
  if (const int err = client.volumes().GetVolumeProp(volId, props)) return err;
  // What the lookup returned is stored even without `useCache`, unlike in GetVolumeName.
  cache.CreateVolumeCacheEntry(volId, props->mountDir, props->name, props->isClusterRoot);
  return 0;
}

// Goes from volume to volume, up to the root. Each of them adds its part to the front of the path.
static int FindMountPath(VexClient& client, const Fid& fid, GetPathForFidRequest* request,
                         bool useCache, std::string* path) {
  path->clear();
  // For a file "/a/b" in a volume mounted as "/x/v" in the cluster's root volume, the first round
  // yields "/a/b" and the second puts "/x/v" before it, giving "/x/v/a/b". Only the node changes
  // between rounds; the credentials in the request are used again.
  for (Fid at = fid;;) {
    at.CopyTo(request->mutable_node());
    GetPathForFidResponse reply;
    if (const int err = CallFileServer(
            client, {.procId = GetPathForFidProc, .fid = at, .name = "GetPathForFidProc"}, *request,
            &reply)) {
      return err;
    }
    // The root of a volume adds nothing to the path.
    if (reply.pathname() != "/") path->insert(0, reply.pathname());
    // This also ends the walk if mounts form a ring. The EPROTO check below makes sure that each
    // turn of a ring adds at least one name, so the path grows until it reaches the limit.
    if (path->size() >= kMaxPath) {
      TRACE(Client, ERROR, "mount path longer than %zu characters", kMaxPath);
      return ENAMETOOLONG;
    }
    VolumeProps volume;
    if (const int err = FindMountPoint(client, reply.volid(), useCache, &volume)) {
      TRACE(Client, ERROR, "could not get mount-point of volid %u, status %d fid %u.%u.%u",
            reply.volid(), err, at.cid, at.cinum, at.uniq);
      // Any failure becomes ENOENT, for which GetMountPath walks again without the cache.
      return ENOENT;  // it isn't mounted
    }
    if (volume.isClusterRoot) break;
    // A mount entry always has a name. Without this check, a volume could be its own mount point.
    if (reply.pathname().size() <= 1 && (at != fid || at == volume.mountDir)) return EPROTO;
    at = volume.mountDir;
    // Container 0 means that no mount directory is recorded. With `useCache` this also leads to a
    // second walk.
    if (at.cid == 0) return ENOENT;
  }
  if (path->empty()) *path = "/";
  return 0;
}

int GetMountPath(VexClient& client, const Fid& fid, const char* username, bool useCache,
                 std::string* path) {
  path->clear();
  // A remembered path is returned before credentials are built, so neither the server nor
  // `username` plays a part in a hit.
  if (useCache && client.pathCache().GetPathFromCache(fid, path)) return 0;
  GetPathForFidRequest request;
  if (const int err = client.AddCredentials(request.mutable_creds(), {.username = username})) {
    return err;
  }
  std::string found;
  int err = FindMountPath(client, fid, &request, useCache, &found);
  if (useCache && (err == ENOENT || err == ESTALE)) {
    // A volume on the way may have been mounted elsewhere.
    err = FindMountPath(client, fid, &request, false, &found);
  }
  if (err) return err;
  // Only complete paths are remembered. After a failure, `*path` stays empty, because the walks
  // write to `found`.
  if (useCache) client.pathCache().CreatePathCacheEntry(fid, found);
  *path = std::move(found);
  return 0;
}

// `place` may be the entry itself or the directory around it, and each case needs its own test:
// the link's type if it is the directory, the parent if it is the entry.
bool IsMount(const VexClntFileAttr& link, const Fid& dir, const Fid& root, const Fid& place) {
  // The cluster's root volume has no place in another one, though the ZUVE may name its root.
  if (place == Fid() || root == dir) return false;
  // The ZUVE names the mount or its directory. There, users may have links to the volume, too, but
  // of another type.
  if (place == dir) return link.volAttr->volLinkAttrType == VolLinkAttrTypeDefault;
  // A user may have made a hard link to the mount.
  const bool isElsewhere = link.nlink > 1 && link.parentFid != Fid() && link.parentFid != dir;
  // If the mount lies in directory A and has a hard link in B, both share one fid, and only the
  // parent tells them apart. Seen from B, with `nlink` 2 and `parentFid` A, the link isn't the
  // mount.
  return place == link.fid && !isElsewhere;
}

int FindMountedRoot(VexClient& client, const Fid& dir, const VexClntFileAttr& link, Fid* root) {
  *root = {};
  const VolumeLink target = VolumeLinkOf(link, dir);
  // There are at most two rounds, because the second no longer accepts a mismatch as a reason to
  // go on.
  for (bool again = false;; again = true) {
    VolumeRoot found;
    int err = client.volumes().GetCidForVolume(target, &found);
    // A link to a volume that doesn't exist is no failure: the call returns 0 and `*root` stays
    // empty.
    if (err) return err == ENOENT ? 0 : err;
    const auto volId = static_cast<uint32_t>(client.cidCache().GetVolIdForCid(found.fid.cid, &err));
    zuve::VolumePropertiesLookupResponse reply;
    if (!err) err = client.volumes().GetVolumeProperties(volId, &reply);
    const zuve::VolumeProperties& volume = reply.volproperties();
    // Another volume may have got that name since the root was remembered.
    if (!again && found.fromVolCache && (err || volume.volumename() != target.name)) {
      // Suppose "v" is remembered with a root whose volume is now called "w". Marking the memory
      // stale makes the next round look "v" up afresh instead of finding the same root again.
      client.volumes().MarkVolumeStale(target.name, found.fid.cid);
      continue;
    }
    // For a volume that isn't mounted, `err` is 0 here and `*root` stays empty. If the answer
    // lacks the `mounted` field, the volume isn't ruled out, and IsMount decides.
    if (err || (volume.has_mounted() && !volume.mounted())) return err;
    if (IsMount(link, dir, found.fid, volume.mountdirfid())) *root = found.fid;
    return 0;
  }
}

// ---- Containers and buckets ------------------------------------------------------------------

int GetNameContainerSize(VexClient& client, const Fid& fid, uint64_t* bytes) {
  constexpr uint64_t kBlock = 8192;
  *bytes = 0;
  ContainerStatRequest request;
  ContainerStatResponse reply;
  request.set_cid(fid.cid);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  const int err =
      CallFileServer(client, {.procId = ContainerStatProc, .fid = fid, .name = "ContainerStatProc"},
                     request, &reply);
  // The server counts blocks, so 3 of them make 24576 bytes. After a failure, `*bytes` stays 0.
  if (!err) *bytes = reply.nblocks() * kBlock;
  return err;
}

// Sends the request as it is. Unlike the other calls here, it adds no credentials, so the caller
// has to put in what the server needs, and also has to judge an EEXIST by `mayBeDone`.
int SendBucketCreateFinish(VexClient& client, const Fid& bucketDir,
                           const S3BucketCreateFinishRequest& request,
                           S3BucketCreateFinishResponse* reply, bool* mayBeDone) {
  return CallFileServer(client,
                        {.procId = S3BucketCreateFinishProc,
                         .fid = bucketDir,
                         .isUpdate = true,
                         .mayBeDone = mayBeDone,
                         .name = "S3BucketCreateFinishProc"},
                        request, reply);
}

}  // namespace vexa::fs
