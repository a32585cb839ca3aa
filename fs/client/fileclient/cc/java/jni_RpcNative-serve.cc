// Natives of com.vexa.fs.jni.RpcNative for programs that Java serves: its threads wait for calls
// and answer them.
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_RpcNative.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcprogram.h"
#include "fs/rpc/rpcserver.h"
#include "fs/rpc/rpcthr.h"
#include "fs/rpc/zuverpcstats.h"
#include "fs/server/common/slab.h"

using namespace vexa::fs;

// ---- Calls -------------------------------------------------------------------------------------

using JavaCalls = JavaHandles<RpcCallContext>;

// Calls belong to the RPC layer, which waits for an answer.
static jlong HandOut(RpcCallContext* call) {
  return JavaCalls::All().Add({call, [](RpcCallContext*) {}});
}

// Takes a call to answer it, which can be done once: null from then on. A program may try to reject
// a call that it has answered already, when something else went wrong in it.
static RpcCallContext* TakeCall(jlong handle) {
  const std::shared_ptr<RpcCallContext> call = JavaCalls::All().Find(handle);
  return JavaCalls::All().Remove(handle) ? call.get() : nullptr;
}

// Byte arrays for a call's object. Null stands for what the call doesn't have.
struct CallArrays {
  jbyteArray request = nullptr, peerIp = nullptr, creds = nullptr;

  // False when the JVM has no memory for one.
  bool Make(JNIEnv* env, const RpcCallContext& call) {
    if (call.peerIp_.valid() && !(peerIp = ToJavaBytes(env, call.peerIp_))) return false;
    if (call.validCreds && !(creds = ToJavaBytes(env, call.creds->SerializeAsString()))) {
      return false;
    }
    const auto* const message = reinterpret_cast<const char*>(call.decryptedMsg);
    request = ToJavaBytes(env, std::string_view(message, call.decryptedMsgLen));
    return request != nullptr;
  }
};

// The object may have served an earlier call: everything is written anew.
static void FillCallContext(JNIEnv* env, RpcCallContext& call, const CallArrays& arrays,
                            const RpcContextFieldsInfo& ids, jobject object) {
  RpcBinding* const binding = RpcThr::BindingOf(&call);
  env->SetLongField(object, ids.FID_binding, reinterpret_cast<jlong>(binding));
  env->SetLongField(object, ids.FID_context, HandOut(&call));
  env->SetObjectField(object, ids.FID_peerIp, arrays.peerIp);
  env->SetIntField(object, ids.FID_peerPort, arrays.peerIp ? call.peerPort_ : 0);
  env->SetIntField(object, ids.FID_programId, static_cast<jint>(call.program->programId()));
  env->SetIntField(object, ids.FID_procedureId, call.procedureId);
  env->SetIntField(object, ids.FID_bindingEpoch, static_cast<jint>(call.bindingEpoch));
  env->SetBooleanField(object, ids.FID_allowsImpersonation, call.allowImpersonation);
  env->SetBooleanField(object, ids.FID_isCrossClusterCall, call.keyType == ClusterKey);
  env->SetObjectField(object, ids.FID_credsArray, arrays.creds);
  env->SetBooleanField(object, ids.FID_isLocal, binding->isLocal());
  env->SetLongField(object, ids.FID_seqNum, static_cast<jlong>(call.sequenceNo));
  env->SetIntField(object, ids.FID_serverIdx, binding->moduleIdx());
}

VEXA_RPC_NATIVE(jbyteArray, waitForRequest)
(JNIEnv* env, jclass, jobject callContext, jint serverIndex) {
  const RpcContextFieldsInfo* const ids = RpcContextFieldsInfo::GetInfo(env, callContext);
  if (!ids || !IsServerIndex(serverIndex)) {
    // A program that fetches calls in a loop has to notice.
    ThrowJava(env, "java/lang/IllegalArgumentException",
              ids ? "No such server" : "The object for the call lacks a field");
    return nullptr;
  }
  RpcCallContext* const call = RpcThr::FetchNewCall(serverIndex);
  CallArrays arrays;
  if (!arrays.Make(env, *call)) {
    RpcThr::RejectCall(call);
    return nullptr;
  }
  FillCallContext(env, *call, arrays, *ids, callContext);
  return arrays.request;
}

// ---- Replies -----------------------------------------------------------------------------------
// The binding that Java passes with a call's number isn't needed: the call knows its own.

VEXA_RPC_NATIVE(void, sendReply)(JNIEnv* env, jclass, jlong, jlong handle, jbyteArray reply) {
  std::string bytes;
  if (!FromJava(env, reply, &bytes)) return;
  const iovec iov = {bytes.data(), bytes.size()};
  RpcCallContext* const call = TakeCall(handle);
  if (call) RpcThr::SendReply(call, {.iov = &iov, .iovlen = 1});
}

VEXA_RPC_NATIVE(void, rejectCall)(JNIEnv*, jclass, jlong, jlong handle) {
  if (RpcCallContext* const call = TakeCall(handle)) RpcThr::RejectCall(call);
}

// A reply that nobody waits for. It has its own copy of the bytes: the JVM would copy them, too,
// and wants them back on a Java thread.
struct JniReplyWA {
  std::string bytes;
  iovec iov;
  JniReplyWA* next;
};

// Threads may still use them while the process exits.
static Mutex& availMutex = *new Mutex;
static Slab<JniReplyWA>& replies VEXA_GUARDED_BY(availMutex) = *new Slab<JniReplyWA>("JniReplyWA");

static void JNIReplySent(void* arg, int) {
  auto* const wa = static_cast<JniReplyWA*>(arg);
  wa->bytes = std::string();  // so that idle ones take little memory
  MutexLock lock(availMutex);
  replies.Free(wa);
}

VEXA_RPC_NATIVE(void, sendReplyAsync)
(JNIEnv* env, jclass, jlong, jlong handle, jbyteArray reply, jboolean isBusy) {
  std::string bytes;
  if (!FromJava(env, reply, &bytes)) return;
  RpcCallContext* const call = TakeCall(handle);
  if (!call) return;
  JniReplyWA* wa;
  {
    MutexLock lock(availMutex);
    wa = replies.Allocate();
  }
  wa->bytes = std::move(bytes);
  wa->iov = {wa->bytes.data(), wa->bytes.size()};
  if (isBusy) RpcThr::CountBusy(call);
  RpcThr::SendReply(call, {.iov = &wa->iov, .iovlen = 1}, &JNIReplySent, wa);
}

// ---- Figures for the host's monitoring ---------------------------------------------------------

static std::atomic<ZUVERpcStats*> zuveStats{nullptr};

VEXA_RPC_NATIVE(jint, initializeRpcGuts)(JNIEnv*, jclass, jlong segment) {
  if (!segment) return EINVAL;
  RpcThr::InitZUVERpcStats(reinterpret_cast<void*>(segment));
  zuveStats = reinterpret_cast<ZUVERpcStats*>(segment + jlong{ZUVERpcStats::kOffset});
  return 0;
}

VEXA_RPC_NATIVE(jint, getIPStatSize)(JNIEnv*, jclass) { return sizeof(IPStat); }

VEXA_RPC_NATIVE(void, shrinkSlabs)(JNIEnv*, jclass) {
  RpcCallContext::ShrinkSlab();
  int released;
  {
    MutexLock lock(availMutex);
    released = replies.availCount();
    replies.Shrink();
  }
  printf("JniReplyWA Shrink: Released memory %d avail\n", released);
  fflush(stdout);
}

VEXA_RPC_NATIVE(void, copyRpcSlabInfo)(JNIEnv*, jclass) {
  RpcThr::CopyRpcSlabInfo();
  ZUVERpcStats* const stats = zuveStats;
  if (!stats) return;
  MutexLock lock(availMutex);
  stats->jniReplyWASlab.unitSize = sizeof(JniReplyWA);
  stats->jniReplyWASlab.availCount = static_cast<uint64_t>(replies.availCount());
  stats->jniReplyWASlab.activeCount = static_cast<uint64_t>(replies.activeCount());
}
