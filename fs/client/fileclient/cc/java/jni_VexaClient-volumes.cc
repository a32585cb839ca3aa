// Natives of com.vexa.fs.jni.VexaClient for volumes: their names, links, mount points and
// snapshots. All but the names return 0, an errno, or -1 for what the caller left out.
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// ---- Names -------------------------------------------------------------------------------------

static jstring GetVolName(JNIEnv* env, jlong handle, jint volId, jobject userInfo, bool useCache) {
  NativeCall call(env, "getVolumeName", nullptr);
  if (!call.ActFor(handle, userInfo)) return nullptr;
  const std::string name = GetVolumeName(call.client(), static_cast<uint32_t>(volId), useCache);
  if (!name.empty()) return ToJava(env, name.c_str());
  TRACE(JniCommon, ERROR, "getVolumeName Could not get VolumeName for volid %d", volId);
  return nullptr;
}

VEXA_CLIENT_NATIVE(jstring, getVolName)
(JNIEnv* env, jobject, jlong handle, jint volId, jobject userInfo) {
  return GetVolName(env, handle, volId, userInfo, false);
}

VEXA_CLIENT_NATIVE(jstring, getVolNameCached)
(JNIEnv* env, jobject, jlong handle, jint volId, jobject userInfo) {
  return GetVolName(env, handle, volId, userInfo, true);
}

// ---- Entries in directories --------------------------------------------------------------------

// Splits a path into the entry's directory and its name. The path has to have a slash, and can't be
// the root.
static int SplitEntry(const JavaText& path, std::string* parent, std::string* name) {
  std::string_view dir, last;
  if (path.str().find('/') == std::string::npos) return -1;
  if (!SplitPath(path.str(), &dir, &last)) return EINVAL;
  *parent = dir;
  *name = last;
  return 0;
}

// Looks for the directory as `username`, or as the thread's user if that is null.
static int FindEntry(VexClient& client, const JavaText& path, const char* username, Fid* dir,
                     std::string* name) {
  std::string parent;
  if (const int err = SplitEntry(path, &parent, name)) return err;
  WalkResult found;
  // A cached directory may have been moved away.
  const int err = LookupFid(client, parent, {.skipCache = true, .username = username}, &found);
  *dir = found.fid;
  return err;
}

VEXA_CLIENT_NATIVE(jint, createVolLink)
(JNIEnv* env, jobject, jlong handle, jstring volName, jstring volLink, jboolean writeable,
 jboolean hidden, jobject userInfo) {
  const JavaText volume(env, volName), link(env, volLink);
  NativeCall call(env, "createVolLink", link.get());
  if (!volume || !link) {
    TRACE(JniCommon, ERROR, "createVolLink failed, could not extract %s",
          volume ? "volLink" : "volume name");
    return call.Fail(-1);
  }
  if (!call.ActFor(handle, userInfo)) return call.err();
  Fid parent;
  std::string name;
  int err = FindEntry(call.client(), link, nullptr, &parent, &name);
  if (!err) err = createVolLink(call.client(), volume.str(), parent, name, writeable, hidden);
  if (err) {
    TRACE(JniCommon, ERROR, "createVolLink failed for link %s, error %s(%d)", link.get(),
          STRERROR(err), err);
  }
  return call.Fail(err);
}

VEXA_CLIENT_NATIVE(jint, deleteVolLink)
(JNIEnv* env, jobject, jlong handle, jstring volLink, jobject userInfo) {
  const JavaText link(env, volLink);
  NativeCall call(env, "deleteVolLink", link.get());
  if (!link) {
    TRACE(JniCommon, ERROR, "deleteVolLink failed, could not extract volume name");
    return call.Fail(-1);
  }
  if (!call.ActFor(handle, userInfo)) return call.err();
  Fid parent;
  std::string name;
  int err = FindEntry(call.client(), link, nullptr, &parent, &name);
  if (err && err != EINVAL) return call.Fail(-1);  // callers know this as "no such link"
  if (!err) err = deleteVolLink(call.client(), parent, name);
  if (err) {
    TRACE(JniCommon, ERROR, "deleteVolLink failed for volumeLink %s, error %d", link.get(), err);
  }
  return call.Fail(err);
}

// `user`, which may be null, owns the mount point.
VEXA_CLIENT_NATIVE(jint, mountVolume)
(JNIEnv* env, jobject, jlong handle, jstring vName, jstring mName, jstring user, jobject userInfo,
 jint mode) {
  const JavaText volume(env, vName), path(env, mName), username(env, user);
  NativeCall call(env, "mountVolume", path.get());
  if (!volume || !path) {
    TRACE(JniCommon, ERROR, "volume mount failed, could not get %s name",
          volume ? "mount point" : "volume");
    return call.Fail(-1);
  }
  if (!call.ActFor(handle, userInfo)) return call.err();
  VolumeMount mount = {.volName = volume.str(),
                       .mountPath = path.str(),
                       .mode = static_cast<uint32_t>(mode),
                       .username = username.get()};
  int err = FindEntry(call.client(), path, mount.username, &mount.parent, &mount.name);
  if (!err) err = MountVolume(call.client(), mount);
  if (err) {
    TRACE_FAILURE(JniCommon, err, ": Could not mount volume %s at %s, error = %d", volume.get(),
                  path.get(), err);
  }
  return call.Fail(err);
}

// The caller passes the id of the directory with the mount point.
VEXA_CLIENT_NATIVE(jint, unmountVolume)
(JNIEnv* env, jobject, jlong handle, jstring vName, jstring mName, jstring user, jint pCid,
 jint pCinum, jint pUniq, jobject userInfo) {
  const JavaText volume(env, vName), path(env, mName), username(env, user);
  NativeCall call(env, "unmountVolume", path.get());
  if (!volume || !path) {
    TRACE(JniCommon, ERROR, "unmount volume failed, could not get %s name",
          volume ? "mount point" : "volume");
    return call.Fail(-1);
  }
  if (!call.ActFor(handle, userInfo)) return call.err();
  VolumeMount mount = {
      .parent = MakeFid(pCid, pCinum, pUniq), .volName = volume.str(), .username = username.get()};
  std::string parent;
  int err = SplitEntry(path, &parent, &mount.name);
  if (!err) err = UnmountVolume(call.client(), mount);
  if (err) {
    TRACE(JniCommon, ERROR, "unmount volume failed, could not unmount volume at %serror %s(%d)",
          path.get(), STRERROR(err), err);
  }
  return call.Fail(err);
}

// ---- Snapshots ---------------------------------------------------------------------------------

// `clusterOps`: rights that the request claims for the user, or 0.
static jint CreateSnapshot(JNIEnv* env, jlong handle, jstring volName, jint volId, jint rootCid,
                           jstring snapshot, jboolean mirrorSnapshot, jlong expirationTime,
                           jstring user, jobject userInfo, jlong clusterOps) {
  const JavaText volume(env, volName), name(env, snapshot), username(env, user);
  NativeCall call(env, "createSnapshot", name.get());
  if (!volume || !name) {
    TRACE(JniCommon, ERROR, "create snapshot failed, could not get %s name",
          name ? "volume" : "snapshot");
    return call.Fail(-1);
  }
  if (!call.ActFor(handle, userInfo)) return call.err();
  const auto rights = static_cast<uint64_t>(clusterOps);
  const int err = createSnapshot(call.client(), {.volName = volume.str(),
                                                 .volId = static_cast<uint32_t>(volId),
                                                 .rootCid = static_cast<uint32_t>(rootCid),
                                                 .snapshotName = name.str(),
                                                 .isMirror = mirrorSnapshot != JNI_FALSE,
                                                 .expirationTime = expirationTime,
                                                 .username = username.get(),
                                                 .clusterOps = rights ? &rights : nullptr});
  if (err == ENOSPC) {
    TRACE(JniCommon, ERROR,
          "create snapshot failed for snapshot %s error %s or snapshot containers has reached "
          "permissible limit(%d)",
          name.get(), STRERROR(err), err);
  } else if (err) {
    TRACE_FAILURE(JniCommon, err, "create snapshot failed for snapshot %s error %s(%d)", name.get(),
                  STRERROR(err), err);
  }
  return call.Fail(err);
}

VEXA_CLIENT_NATIVE(jint, createSnapshotLite)
(JNIEnv* env, jobject, jlong handle, jstring volName, jint volId, jint rootCid, jstring snapshot,
 jboolean mirrorSnapshot, jlong expirationTime, jstring user, jobject userInfo, jlong clusterOps) {
  return CreateSnapshot(env, handle, volName, volId, rootCid, snapshot, mirrorSnapshot,
                        expirationTime, user, userInfo, clusterOps);
}

VEXA_CLIENT_NATIVE(jint, createSnapshot)
(JNIEnv* env, jobject, jlong handle, jstring volName, jint volId, jint rootCid, jstring snapshot,
 jboolean mirrorSnapshot, jlong expirationTime, jstring user, jobject userInfo) {
  return CreateSnapshot(env, handle, volName, volId, rootCid, snapshot, mirrorSnapshot,
                        expirationTime, user, userInfo, 0);
}
