// Natives of com.vexa.fs.jni.VexaClient that show and change the attributes of files, and tell how
// full the cluster is.
#include <cerrno>

#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/fidtext.h"
#include "fs/client/fileclient/cc/java/filestatus.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/trace.h"

using namespace vexa::fs;

// ---- Reading -----------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(jobject, getattr)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jboolean needSlashVexa, jstring jauthority,
 jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath), authority(env, jauthority);
  // This check comes before there is a NativeCall, so errorValue takes no part in it: the caller
  // sees just null.
  if (!path) {
    TRACE(JniCommon, ERROR, "getattr failed, could not get name");
    return nullptr;
  }
  NativeCall call(env, "getattr", path.get(), errorValue);
  // No text for an unreadable path is needed, since that case has returned above, and only the
  // empty path is left. ActFor has to succeed before call.client() is used further down.
  if (!call.Accept(path, nullptr, "getattr failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  VexClntFileAttr attr;
  if (const int err =
          call.RunOnPath(path.str(), [&](PathTry& at) { return at.LookupAttr(&attr); })) {
    TraceLongLine(TraceLevel::INFO, "getattr: File %s, LookupFid rpc error = %d", path.get(), err);
    return nullptr;
  }
  std::string target;
  // Only a symbolic link has its target read. If that fails, the call doesn't: the status is then
  // built without a target, as for a plain file.
  const bool isLink = attr.isSymboliclink() && Readlink(call.client(), attr.fid, &target) == 0;
  FileStatusBuilder builder(env, call.client(), authority.str(), needSlashVexa);
  const jobject status =
      builder.createJNIFileStatus(attr, path.str(), isLink ? target.c_str() : nullptr);
  if (!status) call.Fail(ENOMEM);
  return status;
}

// Refreshes what the caller knows of an open file.
VEXA_CLIENT_NATIVE(jlong, getAttrs)(JNIEnv* env, jobject, jlong, jlong filePtr, jobject inoAttr) {
  // The local pointer holds a share of the inode until the method returns.
  const std::shared_ptr<Inode> inode = InodeOf(filePtr);
  if (!inode) {
    TRACE(JniCommon, ERROR, "getAttrs: null inode");
    return -1;
  }
  const auto name = inode->name();
  // No errorValue is passed here, so -1 is the only sign of a failure. The local `name` owns the
  // text that the call and the trace use.
  NativeCall call(env, "inode getAttrs", name->c_str());
  if (!inoAttr) {
    TraceLongLine(TraceLevel::INFO, "getAttrs: null attr for file %s", name->c_str());
    return -1;
  }
  return GetInodeAttrFieldIDs(env, inoAttr, *inode, filePtr);
}

// Java passes no user info here, so the call uses ActOn and goes on as the user that the thread
// already has.
VEXA_CLIENT_NATIVE(jobject, getStatus)(JNIEnv* env, jobject, jlong handle) {
  NativeCall call(env, "getStatus", nullptr);
  const JavaClasses* const classes = JavaClasses::Get();
  DiskStatus disk;
  // The order counts: ActOn comes first because GetDiskStatus needs the client. Fail hands back
  // the error it is given, so 0 lets the method go on.
  if (!call.ActOn(handle) || call.Fail(GetDiskStatus(call.client(), &disk)) != 0) return nullptr;
  if (!classes || !classes->fsStatusClass) return nullptr;
  if (!classes->fsStatusCtor) {
    TRACE(JniCommon, ERROR, "Could not find JNIFsStatus constructor");
    return nullptr;
  }
  // NewObject takes variable arguments and converts nothing, so each number must be cast to the
  // jlong that the constructor expects. The third is the free space: a capacity of 100 with 30
  // used gives 70.
  const jobject status = env->NewObject(
      classes->fsStatusClass, classes->fsStatusCtor, static_cast<jlong>(disk.capacity),
      static_cast<jlong>(disk.used), static_cast<jlong>(disk.capacity - disk.used));
  // A Java exception from the constructor is cleared here and becomes a null result.
  return ClearException(env) ? nullptr : status;
}

// ---- Changing ----------------------------------------------------------------------------------

// In the mask of Java's setattr this bit means that the path is the id of a file.
constexpr uint32_t kNameIsFid = ServerMtimeBit;

// Names that are null are skipped; a caller that still selects them in the mask is refused later.
static int ReadChange(JNIEnv* env, jstring user, jstring group, jstring compressionName,
                      VexClntFileAttr* attr) {
  // All bits set stands for an id that wasn't given. 0 wouldn't do, because it is the id of root.
  attr->uid = attr->gid = ~0u;
  // Each lookup runs only if those before it went well, so the first error is the one returned.
  int err = user ? GetUid(env, user, &attr->uid) : 0;
  if (!err && group) err = GetGid(env, group, &attr->gid);
  if (!err && compressionName) err = GetCompressionId(env, compressionName, &attr->compressorType);
  return err;
}

VEXA_CLIENT_NATIVE(jint, setattr)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jint mask, jstring user, jstring group,
 jlong mtime, jlong atime, jint mode, jshort replication, jboolean canCompress,
 jstring compressionName, jlong chunkSize, jboolean wireSecurityEnabled, jboolean audit,
 jboolean diskFlushEnabled, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  // An unreadable path gives -1, while the failures after it give the error that the call keeps.
  if (!path) {
    TRACE(JniCommon, ERROR, "setattr failed, could not get name");
    return -1;
  }
  NativeCall call(env, "setattr", path.get(), errorValue);
  if (!call.Accept(path, nullptr, "setattr failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return call.err();
  }
  const bool nameIsFid = static_cast<uint32_t>(mask) & kNameIsFid;
  Fid fid;
  // With the bit set, the text is parsed as an id and no path is looked up. A text that is no id
  // ends the call before anything is changed.
  if (nameIsFid && call.Fail(createFidFromStr(path.get(), &fid)) != 0) return call.err();
  VexClntFileAttr attr;
  if (call.Fail(ReadChange(env, user, group, compressionName, &attr)) != 0) return call.err();
  // The bit has to go, because further down it would be read as ServerMtimeBit. A mask of
  // kNameIsFid and AuditBit leaves AuditBit alone. The values below are copied whether the mask
  // selects them or not.
  attr.mask = static_cast<uint32_t>(mask) & ~kNameIsFid;
  attr.mtime = static_cast<uint64_t>(mtime);
  attr.atime = static_cast<uint64_t>(atime);
  attr.mode = static_cast<uint32_t>(mode);
  attr.replication = replication;
  attr.chunkSize = static_cast<uint64_t>(chunkSize);
  attr.canCompress = canCompress;
  attr.wireSecurityEnabled = wireSecurityEnabled;
  // Unlike the other flags, this one is true only if the mask selects it as well.
  attr.audit = (attr.mask & AuditBit) && audit;
  attr.diskFlushEnabled = diskFlushEnabled;

  // Both ways leave their result in `err`: an id goes straight to SetAttr, a path goes through
  // RunOnPath.
  const int err = nameIsFid ? call.Fail(SetAttr(call.client(), fid, attr, true, true, nullptr))
                            : call.RunOnPath(path.str(), [&](PathTry& at) {
                                // A link has no mode of its own.
                                return SetAttrAt(at, attr, mode != -1);
                              });
  if (err) {
    TraceLongLine(TraceLevel::INFO, "setattr failed for file %s, %s(%d)", path.get(), STRERROR(err),
                  err);
  }
  return err;
}
