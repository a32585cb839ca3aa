// Natives of com.vexa.fs.jni.VexaClient that connect the ids of files with their paths.
#include <cerrno>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// Connects fids and paths in both directions: Java tells the client the path of a fid, or asks for
// it. Both natives build the fid from its three numbers and set the user before they use the
// client. A question goes through FindPath, which gets the attributes, derives from them the fid
// to look up, and takes its path from the cache or from GetMountPath. An unknown path is an empty
// string inside and null for Java.
VEXA_CLIENT_NATIVE(jint, NewFidPath)
(JNIEnv* env, jobject, jlong handle, jstring /*user*/, jint pCid, jint pCinum, jint pUniq,
 jobject userInfo, jstring path, jboolean forceUpdate) {
  const Fid fid = MakeFid(pCid, pCinum, pUniq);
  const JavaText text(env, path);
  NativeCall call(env, "NewFidPath", text.get());
  if (!call.ActFor(handle, userInfo)) return call.err();
  if (!text) {
    TRACE(JniCommon, ERROR, "NewFidPath failed for fid: %u.%u.%u, path: **NULL PATH**", fid.cid,
          fid.cinum, fid.uniq);
    return EINVAL;
  }
  NewFidPath(call.client(), fid, text.get(), forceUpdate);
  return 0;
}

// Empty when it is unknown.
static std::string FindPath(VexClient& client, const Fid& fid, const char* user, bool useCache,
                            bool skipFSCall) {
  std::string path;
  VexClntFileAttr attr;
  // Needed with skipFSCall too, because FindNamed works on the attributes.
  if (const int err = GetAttr(client, fid, &attr)) {
    TRACE(JniCommon, ERROR, "getAttr failed for fid:%u.%u.%u, rpc error:%d", fid.cid, fid.cinum,
          fid.uniq, err);
    return path;
  }
  Fid named;
  if (FindNamed(attr, &named) != 0) return path;
  // With skipFSCall but without useCache neither branch runs, and the path stays empty.
  if (!skipFSCall) {
    GetMountPath(client, named, user, useCache, &path);
  } else if (useCache) {
    client.pathCache().GetPathFromCache(named, &path);
  }
  return path;
}

// With `skipFSCall` no server is asked for the path.
VEXA_CLIENT_NATIVE(jstring, getPathFromFid)
(JNIEnv* env, jobject, jlong handle, jstring user, jint pCid, jint pCinum, jint pUniq,
 jobject userInfo, jboolean useCache, jboolean skipFSCall) {
  const Fid fid = MakeFid(pCid, pCinum, pUniq);
  const std::string id = fid.ToString();
  NativeCall call(env, "getPathFromFid", id.c_str());
  if (!call.ActFor(handle, userInfo)) return nullptr;
  const JavaText name(env, user);
  const std::string path = FindPath(call.client(), fid, name.get(), useCache, skipFSCall);
  return path.empty() ? nullptr : ToJava(env, path.c_str());
}
