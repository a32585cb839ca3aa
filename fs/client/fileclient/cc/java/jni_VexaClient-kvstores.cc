// Natives of com.vexa.fs.jni.VexaClient that read key-value stores. Keys, ids and answers are
// serialised messages. They act for the thread's user.
#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvrpc.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"

using namespace vexa::fs;

using OptionalKey = std::optional<KvStoreKey>;

// Reads an end of a range. Null and an empty array leave it open. False for bytes that aren't a
// key.
static bool ReadEnd(JNIEnv* env, jbyteArray bytes, OptionalKey* key) {
  if (!bytes || env->GetArrayLength(bytes) == 0) return true;
  return FromJava(env, bytes, &key->emplace());
}

static const KvStoreKey* PointerTo(const OptionalKey& key) { return key ? &*key : nullptr; }

static jbyteArray Answer(JNIEnv* env, const MessageLite& message, NativeCall* call) {
  const jbyteArray bytes = ToJavaBytes(env, message.SerializeAsString());
  if (!bytes) call->Fail(ENOMEM);
  return bytes;
}

VEXA_CLIENT_NATIVE(jbyteArray, scanKV)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jbyteArray start, jbyteArray end, jint maxkeys,
 jboolean fromFsck, jobject errorValue) {
  const JavaText path(env, jpath);
  NativeCall call(env, "scankv", path.get(), errorValue);
  if (!call.Accept(path, "scankv failed: Could not get name", "scankv failed, invalid path") ||
      !call.ActOn(handle)) {
    return nullptr;
  }
  OptionalKey first, last;
  if (!ReadEnd(env, start, &first) || !ReadEnd(env, end, &last)) {
    TRACE(JniCommon, ERROR, "scankv failed, KvStoreKey could not be parsed.");
    call.Fail(EINVAL);
    return nullptr;
  }
  Fid fid;
  const bool isNamedById = getFidFromName(path.str(), &fid);
  KvList entries;
  const int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    if (!isNamedById) {
      WalkResult found;
      if (const int error = at.Lookup({}, &found)) return error;
      fid = found.fid;
    }
    return ScanKV(at.client, fid, PointerTo(first), PointerTo(last), maxkeys, fromFsck, &entries);
  });
  if (!err) return Answer(env, entries, &call);
  TraceLongLine(FailureLevel(err), "scanKv failed for kvstore %s, error = %s(%d)", path.get(),
                STRERROR(err), err);
  return nullptr;
}

// One batch. Java goes on from the cookie in the answer.
VEXA_CLIENT_NATIVE(jbyteArray, scankvgivenfid)
(JNIEnv* env, jobject, jlong handle, jbyteArray jfid, jbyteArray jstkey, jbyteArray jenkey,
 jobject errorValue) {
  NativeCall call(env, "ScanKV", nullptr, errorValue, NativeCall::kErrorOnly);
  FidMsg fid;
  KvStoreKey start;
  OptionalKey end;
  const char* const refusal =
      !FromJava(env, jfid, &fid)       ? "ScanKV failed, fid could not be parsed."
      : !FromJava(env, jstkey, &start) ? "ScanKV failed, start key could not be parsed."
      : !ReadEnd(env, jenkey, &end)    ? "ScanKV failed, end key could not be parsed."
                                       : nullptr;
  if (refusal) {
    TRACE(JniCommon, ERROR, "%s", refusal);
    call.Fail(EINVAL);
    return nullptr;
  }
  KvstoreScanResponse batch;
  if (!call.ActOn(handle) ||
      call.Fail(ScanKVBatch(call.client(), fid, start, PointerTo(end), &batch)) != 0) {
    return nullptr;
  }
  return Answer(env, batch, &call);
}

// Works only in stores that hold tables.
VEXA_CLIENT_NATIVE(jbyteArray, lookupkv)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jbyteArray jkey, jobject errorValue) {
  const JavaText path(env, jpath);
  NativeCall call(env, "LookupKV", path.get(), errorValue);
  if (!call.Accept(path, "LookupKV failed, could not get path name ",
                   "LookupKV failed, could not get path name ") ||
      !call.ActOn(handle)) {
    return nullptr;
  }
  KvStoreKey key;
  if (!FromJava(env, jkey, &key)) {
    TRACE(JniCommon, ERROR, "LookupKV failed, KvStoreKey could not be parsed.");
    call.Fail(EINVAL);
    return nullptr;
  }
  KvstoreLookupResponse reply;
  const int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    int error = 0;
    const InodeRef table = OpenTable(at.client, at.path, &at.trailPath, &error);
    return table ? LookupKV(at.client, table->primaryFid(), key, &reply) : error;
  });
  return err ? nullptr : Answer(env, reply, &call);
}
