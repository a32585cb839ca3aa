// Natives of com.vexa.kvstore.KvStoreClient, which keeps key-value stores in a tree of directories.
// The tree begins at the root of a container that the caller names, together with its server; all
// paths are walked from there. The natives report errors by what they return, and act for the
// thread's user.
#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/async/java_vm.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvrpc.h"
#include "fs/common/gtrace.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

using namespace vexa::fs;

#define KV_STORE_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_kvstore_KvStoreClient_##name

// ---- Clients -----------------------------------------------------------------------------------

static int StartLibrary(JNIEnv* env, jstring coreSiteXmlPath, int numRpcThreads) {
  InitGT(nullptr, nullptr, 64);
  VexClientInitParams params;
  const JavaText coreSite(env, coreSiteXmlPath);
  if (!coreSite.str().empty() && parseOptions(&params, coreSite.get()) != 0) {
    TRACE(JniCommon, ERROR, "parseOptions Failed for coreSiteXmlPath: %s", coreSite.get());
  }
  const int err = initWithParams(params, std::clamp(numRpcThreads, 1, 1024));
  if (err) {
    TRACE(JniCommon, ERROR, "OpenClientWithCid: JavaInit failed with err %d", err);
    return err;
  }
  InitGlobalJVM(env);
  return 0;
}

// Later calls for a cluster get the same client, which ends with the last CloseClient.
KV_STORE_NATIVE(jlong, OpenClientWithCid)
(JNIEnv* env, jobject, jstring jcluster, jint rootCid, jbyteArray locData, jint zuvePort,
 jint numRpcThreads, jstring coreSiteXmlPath) {
  if (StartLibrary(env, coreSiteXmlPath, numRpcThreads) != 0) return 0;
  const JavaText cluster(env, jcluster);
  if (cluster.str().empty() || zuvePort < 0 || zuvePort > UINT16_MAX) return 0;

  Server server;
  if (!FromJava(env, locData, &server)) server.Clear();  // matters only to the first call
  VexClient::Options options;
  options.clusterName = cluster.str();
  options.rootCid = static_cast<uint32_t>(rootCid);
  options.rootCidServer = &server;
  if (zuvePort != 0 && !server.ips().empty()) {
    IpAddr ip;
    ip.CopyFrom(server.ips(0));
    options.zuves = {{.ips = {ip}, .port = static_cast<uint16_t>(zuvePort)}};
  }
  int err = 0;
  JavaClient client(connectKvStores(std::move(options), &err));
  if (!client) {
    TRACE(JniCommon, ERROR,
          "OpenClientWithCid: GetClient Failed cluster %s, %d addresses, error %d", cluster.get(),
          server.ips_size(), err);
  }
  return HandOut(std::move(client));
}

KV_STORE_NATIVE(void, CloseClient)(JNIEnv*, jobject, jlong handle) { CloseClient(handle); }

// Sets whether the container's location is kept when its server fails.
KV_STORE_NATIVE(void, setNoDelete)(JNIEnv*, jobject, jlong handle, jint cid, jboolean val) {
  const JavaClient client = ClientOf(handle);
  if (client) client->cidCache().setNoDelete(static_cast<uint32_t>(cid), val);
}

KV_STORE_NATIVE(void, setLogLevel)(JNIEnv* env, jobject, jstring logLevel) {
  if (const JavaText level(env, logLevel); level) SetTracing(level.get());
}

// ---- Files -------------------------------------------------------------------------------------

static Fid RootOf(VexClient& client) { return VexClient::VolumeRootFid(client.options().rootCid); }

static int RunInTree(NativeCall* call, const JavaText& path, const PathOp& op) {
  const Fid root = RootOf(call->client());
  return call->Fail(RunOnPathHere(call->client(), path.str(), op, &call->trailPath, &root));
}

KV_STORE_NATIVE(jbyteArray, lookup)(JNIEnv* env, jobject, jlong handle, jstring jpath) {
  const JavaText path(env, jpath);
  NativeCall call(env, "lookup", path.get());
  if (!call.Accept(path, "Open failed, could not get path name", "Open failed, empty path name") ||
      !call.ActOn(handle)) {
    return nullptr;
  }
  WalkResult found;
  const auto look = [&](PathTry& at) { return at.Lookup({.needAttrs = true}, &found); };
  if (RunInTree(&call, path, look) != 0) return nullptr;
  FidMsg fid;
  found.fid.CopyTo(&fid);
  return ToJavaBytes(env, fid.SerializeAsString());
}

static int ReadAttr(JNIEnv* env, jlong handle, jbyteArray jfid, const char* native,
                    VexClntFileAttr* attr) {
  NativeCall call(env, native, nullptr);
  FidMsg fid;
  if (!call.ActOn(handle)) return call.err();
  const int err = call.Fail(FromJava(env, jfid, &fid) ? GetAttr(call.client(), fid, attr) : EINVAL);
  if (err) {
    TRACE_FAILURE(JniCommon, err, "%s failed, Getattr error %s(%d) fid %u.%u.%u", native,
                  STRERROR(err), err, fid.cid(), fid.cinum(), fid.uniq());
  }
  return err;
}

KV_STORE_NATIVE(jint, gettype)(JNIEnv* env, jobject, jlong handle, jbyteArray fid) {
  VexClntFileAttr attr;
  return ReadAttr(env, handle, fid, "Gettype", &attr) ? 0 : attr.keytype;
}

KV_STORE_NATIVE(jint, getfiletype)(JNIEnv* env, jobject, jlong handle, jbyteArray fid) {
  VexClntFileAttr attr;
  return ReadAttr(env, handle, fid, "Getfiletype", &attr) ? 0 : attr.fileType;
}

// ---- Creating, renaming and removing -----------------------------------------------------------

// Makes the missing directories of a path. `name`, which may be empty, gets exactly that mode.
static int MakeDirs(VexClient& client, std::string_view parent, std::string_view name, jint mode,
                    Fid* fid) {
  const Fid root = RootOf(client);
  MkdirsOptions options = {.startFid = &root};
  options.attr.mode = static_cast<uint32_t>(mode);
  return TraverseAndCreateDirs(client, parent, name, options, fid, nullptr);
}

KV_STORE_NATIVE(jint, create)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jint mode, jint keytype) {
  const JavaText path(env, jpath);
  NativeCall call(env, "create", path.get());
  if (!call.Accept(path, "Create failed, could not get path name",
                   "Create failed, could not get path name") ||
      !call.ActOn(handle)) {
    return call.err();
  }
  std::string_view parent, name;
  if (!SplitPath(path.str(), &parent, &name) || !FSKeyType_IsValid(keytype)) {
    return call.Fail(EINVAL);
  }
  Fid dir, child;
  if (const int err = call.Fail(MakeDirs(call.client(), parent, {}, mode, &dir))) {
    TraceLongLine(FailureLevel(err), "create failed for file %s, parent mkdir error %d", path.get(),
                  err);
    return err;
  }
  VexClntFileAttr attr;
  attr.mode = static_cast<uint32_t>(mode);
  attr.keytype = keytype;
  return call.Fail(CreateKvStore(call.client(), dir, std::string(name), attr, &child));
}

KV_STORE_NATIVE(jint, createdirs)(JNIEnv* env, jobject, jlong handle, jstring jpath, jint mode) {
  const JavaText path(env, jpath);
  NativeCall call(env, "createdirs", path.get());
  if (!call.Accept(path, "Create failed, could not get path name",
                   "Create failed, could not get path name") ||
      !call.ActOn(handle)) {
    return call.err();
  }
  std::string_view parent = path.str(), name;
  SplitPath(path.str(), &parent, &name);
  Fid dir;
  const int err = call.Fail(MakeDirs(call.client(), parent, name, mode, &dir));
  if (err) {
    TraceLongLine(FailureLevel(err), "create failed for file %s, mkdir error %d", path.get(), err);
  }
  return err;
}

// Removes key-value stores, but no other files.
KV_STORE_NATIVE(jint, remove)(JNIEnv* env, jobject, jlong handle, jstring jpath) {
  const JavaText path(env, jpath);
  NativeCall call(env, "remove", path.get());
  if (!path) {
    TRACE(JniCommon, ERROR, "remove failed, could not get path name ");
    return call.Fail(-1);
  }
  if (!call.ActOn(handle)) return call.err();
  return RunInTree(&call, path, [&](PathTry& at) {
    WalkResult found;
    // A cached path may lead to something else by now.
    const LookupOptions options = {.resolveLast = false, .needAttrs = true, .skipCache = true};
    if (const int err = at.Lookup(options, &found)) return err;
    if (!found.attr.isKvstore()) {
      TRACE(JniCommon, ERROR, "remove failed for file %s, it is not a kvstore.", path.get());
      return EINVAL;
    }
    return RemoveAt(at, false, false, &found.attr);
  });
}

KV_STORE_NATIVE(jint, rename)(JNIEnv* env, jobject, jlong handle, jstring jsrc, jstring jdst) {
  const JavaText src(env, jsrc), dst(env, jdst);
  NativeCall call(env, "rename", src.get());
  if (!src || !dst) {
    TRACE(JniCommon, ERROR, "rename failed, could not get name");
    return call.Fail(-1);
  }
  if (!call.Accept(src, nullptr, "rename failed, invalid source, NULL source path name") ||
      !call.Accept(dst, nullptr,
                   "rename failed, invalid destination, NULL destination path name") ||
      !call.ActOn(handle)) {
    return call.err();
  }
  const Fid root = RootOf(call.client());
  return call.Fail(RenameHere(call.client(), src.str(), dst.str(), &call.trailPath, &root));
}
