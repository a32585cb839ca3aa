// Natives of com.vexa.fs.jni.VexaClient that reach beyond the files of one cluster: to the clusters
// of its group, the gateways between them, the object store and storage tiers.
#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/objectstore/admin/buckets.h"
#include "fs/client/fileclient/cc/servers/cluster_groups.h"
#include "fs/client/fileclient/cc/tables/dbclient/gateways.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuves3server.pb.h"

using namespace vexa::fs;

// Errors are in the answer, too.
VEXA_CLIENT_NATIVE(jbyteArray, fetchGNSClusters)(JNIEnv* env, jobject, jlong handle) {
  zuve::ClusterGroupListResponse reply;
  if (const JavaClient client = ClientOf(handle)) {
    GetCGInfoAndUpdateGlobalConf(*client, &reply);
  } else {
    reply.set_status(EINVAL);
  }
  return ToJavaBytes(env, reply.SerializeAsString());
}

// ---- Gateways ----------------------------------------------------------------------------------

// Null when the JVM has no memory.
static jobject MakeIPPort(JNIEnv* env, const IPPortFieldsInfo& info,
                          const ClusterGateways::Gateway& gateway) {
  const jclass bytesClass = env->FindClass("[B");
  if (ClearException(env) || !bytesClass) return nullptr;
  const jobjectArray ips = NewObjectArray(env, gateway.ips.size(), bytesClass);
  env->DeleteLocalRef(bytesClass);
  for (size_t i = 0; ips && i < gateway.ips.size(); ++i) {
    if (!PutElement(env, ips, i, ToJavaBytes(env, gateway.ips[i]))) return nullptr;
  }
  const jobject result = ips ? env->NewObject(info.javaClass, info.JMID_Ctor) : nullptr;
  if (ClearException(env) || !result) return nullptr;
  env->SetObjectField(result, info.JFID_ips, ips);
  env->SetIntField(result, info.JFID_port, gateway.port);
  env->DeleteLocalRef(ips);
  return result;
}

static jobjectArray ToJavaIPPorts(JNIEnv* env, const ClusterGateways& found) {
  const auto* const info = IPPortFieldsInfo::GetInfo(env);
  const jobjectArray array =
      info ? NewObjectArray(env, found.gateways.size(), info->javaClass) : nullptr;
  if (!array) {
    TRACE(JniCommon, ERROR, "getGatewayIps: Could not create IPPort array");
    return nullptr;
  }
  for (size_t i = 0; i < found.gateways.size(); ++i) {
    if (PutElement(env, array, i, MakeIPPort(env, *info, found.gateways[i]))) continue;
    TRACE(JniCommon, ERROR, "getGatewayIps failed, could not create IPPort java object");
    return nullptr;
  }
  return array;
}

// The gateways that lead from the file's container to the cluster.
VEXA_CLIENT_NATIVE(jobjectArray, getGatewayIps)
(JNIEnv* env, jclass, jlong handle, jstring jfile, jstring jdstCluster, jboolean skipCache,
 jobject jsource, jobject errorValue, jobject userInfo) {
  const JavaText file(env, jfile), cluster(env, jdstCluster);
  NativeCall call(env, "getGatewayIps", file.get(), errorValue);
  if (!call.Accept(file, "getGatewayIps failed, could not get file path",
                   "getGatewayIps failed, could not get file path") ||
      !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  ClusterGateways found;
  const int err = call.RunOnPath(file.str(), [&](PathTry& at) {
    const int err = GetGatewayIps(at.client, cluster.str(), at.path, skipCache, &found);
    if (err != ErrOtherCluster) return err;
    WalkResult other;
    return at.Lookup({}, &other);  // finds out the rest of the path
  });
  const auto* const source = jsource ? GatewaySourceFieldsInfo::GetInfo(env) : nullptr;
  if (source) env->SetIntField(jsource, source->JFID_source, found.source);
  if (err) return nullptr;
  if (found.gateways.empty()) {
    TRACE(JniCommon, INFO, "getGatewayIps: Did not get any gateway IP addresses from server");
    return call.Fail(ENOENT), nullptr;
  }
  const jobjectArray array = ToJavaIPPorts(env, found);
  if (!array) call.Fail(EINVAL);
  return array;
}

// ---- Buckets of the object store ---------------------------------------------------------------
// Errors are in the answer; the caller's object only tells of invalid names.

VEXA_CLIENT_NATIVE(jbyteArray, creates3bucket)
(JNIEnv* env, jobject, jlong handle, jstring jParentName, jstring jBucketName, jobject jErrorValue,
 jobject /*userInfo*/, jstring jDomain, jint aId, jboolean worm, jlong ownerUid) {
  constexpr size_t kMaxLength = 4095;  // of the bucket's path
  const JavaText parent(env, jParentName), bucket(env, jBucketName), domain(env, jDomain);
  const VirtualThreadUser threadUser(env);
  const JavaClient client = ClientOf(handle);
  S3AddBucketResponse reply;
  if (!client || !parent || bucket.str().empty() ||
      parent.str().size() + bucket.str().size() > kMaxLength) {
    TRACE(JniCommon, ERROR, "creates3bucket failed, could not get name");
    reply.set_status(EINVAL);
    FillErrorAndTrailPath(env, EINVAL, jErrorValue);
  } else {
    std::string why;
    reply.set_status(createS3Bucket(*client,
                                    {.name = bucket.str(),
                                     .parent = parent.str(),
                                     .domain = domain.str(),
                                     .accountId = aId,
                                     .worm = worm != JNI_FALSE,
                                     .ownerUid = static_cast<uint64_t>(ownerUid)},
                                    &why));
    if (reply.status() && !why.empty()) reply.set_errstring(why);
  }
  return ToJavaBytes(env, reply.SerializeAsString());
}

VEXA_CLIENT_NATIVE(jbyteArray, removes3bucket)
(JNIEnv* env, jobject, jlong handle, jstring jBucketName, jobject jErrorValue, jobject /*userInfo*/,
 jstring jDomainName) {
  const JavaText bucket(env, jBucketName), domain(env, jDomainName);
  const VirtualThreadUser threadUser(env);
  const JavaClient client = ClientOf(handle);
  S3RemoveBucketResponse reply;
  if (!client || bucket.str().empty()) {
    TRACE(JniCommon, ERROR, "remove s3 bucket failed, empty bucket name");
    reply.set_status(EINVAL);
    FillErrorAndTrailPath(env, EINVAL, jErrorValue);
  } else {
    std::string why;
    reply.set_status(removeS3Bucket(*client, bucket.str(), domain.str(), &why));
    if (reply.status() && !why.empty()) reply.set_errstring(why);
  }
  return ToJavaBytes(env, reply.SerializeAsString());
}

// ---- Storage tiers -----------------------------------------------------------------------------

// The result says what became of the job; the caller's object only tells of requests that weren't
// sent.
VEXA_CLIENT_NATIVE(jobject, tierOp)
(JNIEnv* env, jobject, jlong handle, jint op, jstring jpath, jboolean verbose, jboolean blocking,
 jlong jshaHigh, jlong jshaLow, jlong juniq, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  if (!path) {
    TRACE(JniCommon, ERROR, "tierOp %d failed, could not get name", op);
    return nullptr;
  }
  NativeCall call(env, "tierOp", path.get(), errorValue);
  if (!call.Accept(path, "", "tierOp failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  const TierOpResult done =
      TierOp(call.client(), {.path = path.str(),
                             .op = static_cast<zuve::FileTierOp>(op),
                             .blocking = blocking != JNI_FALSE,
                             .verbose = verbose != JNI_FALSE,
                             .job = {.shaHigh = jshaHigh, .shaLow = jshaLow, .uniq = juniq}});
  const jobject status = createFileTierStatus(env, done);
  if (!status) call.Fail(ENOMEM);
  return status;
}
