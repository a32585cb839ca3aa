// Natives of com.vexa.fs.jni.VexaClient for extended attributes, the access control expressions
// that one of them holds, and permissions. A link is addressed itself, not what it leads to.
#include <cerrno>

#include "fs/client/fileclient/cc/api_support/xattr_aces.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

using namespace vexa::fs;

static constexpr char kAces[] = "ace";

// False when the call can't go on. Without a path to read, the caller's object stays as it is, and
// natives that return a number return -1.
static bool Begin(NativeCall* call, const char* name, const JavaText& path, jlong handle,
                  jobject userInfo) {
  if (!path) {
    TRACE(JniCommon, ERROR, "%s failed, could not get path", name);
    return false;
  }
  if (path.str().empty()) {
    TRACE(JniCommon, ERROR, "%s failed, invalid path, path name length of 0", name);
    call->Fail(EINVAL);
    return false;
  }
  return call->ActFor(handle, userInfo);
}

// At INFO, as programs look for attributes that aren't there.
static int TellFailure(const NativeCall& call, const JavaText& path, int err) {
  TraceLongLine(TraceLevel::INFO, "%s failed for file %s, %s(%d)", call.name(), path.get(),
                STRERROR(err), err);
  return err;
}

// Finds the path's file for the operation, and asks its server. A cached path may lead to a file
// that others have replaced since.
static int RunOnFile(NativeCall* call, const JavaText& path, XAttrOp* op) {
  const int err = call->RunOnPath(path.str(), [&](PathTry& at) {
    WalkResult found;
    if (const int err = at.Lookup({.resolveLast = false, .skipCache = true}, &found)) return err;
    op->fid = found.fid;
    return op->Wait(at.client);
  });
  return err ? TellFailure(*call, path, err) : 0;
}

// ---- Attributes --------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(jint, setxattr)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jstring jxname, jbyteArray jvalue,
 jobject errorValue, jobject userInfo) {
  std::string value;
  if (!FromJava(env, jvalue, &value)) {
    TRACE(JniCommon, DEBUG, "setxattr failed, value not provided");
    return EINVAL;
  }
  const JavaText path(env, jpath), name(env, jxname);
  NativeCall call(env, "setxattr", path.get(), errorValue);
  if (!Begin(&call, "setxattr", path, handle, userInfo)) return path ? call.err() : -1;
  if (!name) return call.Fail(EINVAL);
  if (name.str() == kAces) {
    TRACE(JniCommon, ERROR, "Invalid xattr: ace, use setace command to set fileace");
    return call.Fail(EINVAL);
  }
  XAttrOp op(XAttrOp::kSet, {}, name.str());
  op.value = std::move(value);
  return RunOnFile(&call, path, &op);
}

VEXA_CLIENT_NATIVE(jint, removexattr)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jstring jxname, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jpath), name(env, jxname);
  NativeCall call(env, "removexattr", path.get(), errorValue);
  if (!Begin(&call, "removexattr", path, handle, userInfo)) return path ? call.err() : -1;
  if (!name) return call.Fail(EINVAL);
  if (name.str() == kAces) {
    TRACE(JniCommon, ERROR, "Invalid xattr: ace, use delace command to remove fileace");
    return call.Fail(EINVAL);
  }
  XAttrOp op(XAttrOp::kRemove, {}, name.str());
  return RunOnFile(&call, path, &op);
}

// Java gets the reply as a server sends it. Null with the error in `call`.
template <typename Reply>
static jbyteArray ToJavaReply(JNIEnv* env, NativeCall* call, Reply* reply) {
  reply->set_status(0);
  const jbyteArray array = ToJavaBytes(env, reply->SerializeAsString());
  if (!array) call->Fail(ENOMEM);
  return array;
}

static jbyteArray GetAttribute(JNIEnv* env, NativeCall* call, const JavaText& path,
                               const std::string& name, int serverIndex) {
  GetXAttrResponse reply;
  const int err = GetXAttr(call->client(), path.str(), name, &reply, &call->trailPath, serverIndex);
  return call->Fail(err) ? nullptr : ToJavaReply(env, call, &reply);
}

VEXA_CLIENT_NATIVE(jbyteArray, getxattr)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jstring jxname, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jpath), name(env, jxname);
  NativeCall call(env, "getxattr", path.get(), errorValue);
  if (!Begin(&call, "getxattr", path, handle, userInfo)) return nullptr;
  if (!name) return call.Fail(EINVAL), nullptr;
  return GetAttribute(env, &call, path, name.str(), -1);
}

VEXA_CLIENT_NATIVE(jbyteArray, listxattr)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "listxattr", path.get(), errorValue);
  if (!Begin(&call, "listxattr", path, handle, userInfo)) return nullptr;
  XAttrOp op(XAttrOp::kList, {}, {});
  if (RunOnFile(&call, path, &op)) return nullptr;
  ListXAttrResponse reply;
  for (std::string& name : op.names) reply.add_names(std::move(name));
  return ToJavaReply(env, &call, &reply);
}

// Returns those of the requested rights that the user has.
VEXA_CLIENT_NATIVE(jint, getuserpermission)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jint accessBitsIn, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "getuserpermission", path.get(), errorValue);
  if (!Begin(&call, "getuserpermission", path, handle, userInfo)) return path ? 0 : -1;
  int granted = 0;
  const int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    WalkResult found;
    if (const int err = at.Lookup({.resolveLast = false}, &found)) return err;
    PermissionOp op(found.fid, accessBitsIn);
    const int err = op.Wait(at.client);
    if (!err) granted = op.granted;
    return err;
  });
  if (err) TellFailure(call, path, err);
  return granted;
}

// ---- Access control expressions ----------------------------------------------------------------

// `serveridx`: the replica to ask, by its place in the container's list.
VEXA_CLIENT_NATIVE(jbyteArray, getace)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jobject errorValue, jobject userInfo,
 jint serveridx) {
  const JavaText path(env, jpath);
  NativeCall call(env, "getace", path.get(), errorValue);
  if (!Begin(&call, "getace", path, handle, userInfo)) return nullptr;
  return GetAttribute(env, &call, path, kAces, serveridx);
}

VEXA_CLIENT_NATIVE(jint, delace)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "delace", path.get(), errorValue);
  if (!Begin(&call, "delace", path, handle, userInfo)) return path ? call.err() : -1;
  XAttrOp op(XAttrOp::kRemove, {}, kAces);
  return RunOnFile(&call, path, &op);
}

// `hint`, which may be missing, is a file that has the same expressions.
static int StoreAces(NativeCall* call, const JavaText& path, const JavaText& hint,
                     const FileACEs& aces) {
  XAttrOp op(XAttrOp::kSet, {}, kAces);
  op.value = AcesToStore(aces).SerializeAsString();
  const int err = call->RunOnPath(path.str(), [&](PathTry& at) {
    WalkResult found;
    if (hint) {
      PathTry other{.client = at.client, .path = hint.str()};
      const int err = other.Lookup({.resolveLast = false, .skipCache = true}, &found);
      at.trailPath = std::move(other.trailPath);
      if (err) return err;
      op.aceFid = found.fid;
    }
    if (const int err = at.Lookup({.resolveLast = false, .skipCache = true}, &found)) return err;
    op.fid = found.fid;
    return op.Wait(at.client);
  });
  if (err == ENOSYS) {
    TRACE(JniCommon, ERROR,
          "FileAce feature is not supported. Please enable ZUVE feature - "
          "\"brenn.feature.fileace.support\"");
  }
  return err;
}

// Unless `isSet`, the file keeps those expressions for which there is no new one.
VEXA_CLIENT_NATIVE(jint, setace)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jbyteArray jaces, jboolean isSet,
 jstring hintAcePath, jobject errorValue, jobject userInfo) {
  std::string bytes;
  if (!FromJava(env, jaces, &bytes)) {
    TRACE(JniCommon, DEBUG, "setace failed, value not provided");
    return EINVAL;
  }
  const JavaText path(env, jpath), hint(env, hintAcePath);
  if (hintAcePath && !hint) {
    TRACE(JniCommon, ERROR, "setace failed, could not get hintace path");
    return -1;
  }
  NativeCall call(env, "setace", path.get(), errorValue);
  if (!Begin(&call, "setace", path, handle, userInfo)) return path ? call.err() : -1;
  if (hint && hint.str().empty()) {
    TRACE(JniCommon, ERROR, "setace failed, invalid hintace path, hintace path name length of 0");
    return call.Fail(EINVAL);
  }
  FileACEs aces;
  if (!aces.ParseFromString(bytes)) {
    TRACE(JniCommon, ERROR, "setace failed, FileACEs could not be parsed.");
    return call.Fail(EINVAL);
  }
  if (!isSet) {
    // A path that leads into another cluster is noticed again below, with the rest of the path.
    const int err = MergeCurrentFileAces(call.client(), path.str(), &aces);
    if (err && err != ErrOtherCluster) return call.Fail(err);
  }
  return StoreAces(&call, path, hint, aces);
}
