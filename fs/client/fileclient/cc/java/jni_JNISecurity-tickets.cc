// Natives of com.vexa.security.JNISecurity that keep, open and make tickets. Java passes and gets
// tickets as serialised messages. For errors see jni_JNISecurity.cc.
#include <cerrno>

#include "baseutils/src/cc/jnisecurity.h"
#include "fs/client/fileclient/cc/java/jni_JNISecurity.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/proto/security.pb.h"

using namespace vexa::fs;

static jbyteArray TicketResult(JNIEnv* env, int err, const google::protobuf::MessageLite& message,
                               jobject errobj) {
  const jbyteArray array = err ? nullptr : ToJavaBytes(env, message.SerializeAsString());
  if (!array) SetMutableInt(env, errobj, err ? err : ENOMEM);
  return array;
}

static int Parse(JNIEnv* env, jbyteArray bytes, TicketAndKey* ticket) {
  std::string data;
  if (!FromJava(env, bytes, &data)) return EINVAL;
  return ticket->ParseFromString(data) ? 0 : EBADMSG;
}

// ---- Files and the tickets in memory ------------------------------------------------------------

SECURITY_NATIVE(jint, SetTicketAndKeyFileInternal)(JNIEnv* env, jclass, jstring ticketFile) {
  std::string path;
  return FromJava(env, ticketFile, &path) ? Mine()->SetTicketAndKeyFile(path.c_str()) : EINVAL;
}

SECURITY_NATIVE(jint, UseClusterTicketAsServerTicketInternal)(JNIEnv*, jclass) {
  Mine()->UseClusterTicketAsServerTicket();
  return 0;
}

SECURITY_NATIVE(jstring, GetUserTicketAndKeyFileLocation)(JNIEnv* env, jclass) {
  const std::string path = Security::GetUserTicketAndKeyFileLocation();
  return path.size() < 4096 ? ToJava(env, path.c_str()) : nullptr;
}

SECURITY_NATIVE(jint, SetTicketAndKeyInternal)
(JNIEnv* env, jclass, jint keytype, jstring cluster, jbyteArray ticketAndKeyArray) {
  std::string name;
  TicketAndKey ticket;
  if (!FromJava(env, cluster, &name)) return EINVAL;
  if (const int err = Parse(env, ticketAndKeyArray, &ticket)) return err;
  return Mine()->SetTicketAndKey(static_cast<ServerKeyType>(keytype), name.c_str(), ticket);
}

SECURITY_NATIVE(jbyteArray, GetTicketAndKeyForClusterInternal)
(JNIEnv* env, jclass, jint keytype, jstring cluster, jobject errobj) {
  std::string name;
  TicketAndKey ticket;
  const int err = FromJava(env, cluster, &name)
                      ? Mine()->GetTicketAndKeyForCluster(static_cast<ServerKeyType>(keytype),
                                                          name.c_str(), &ticket)
                      : EINVAL;
  return TicketResult(env, err, ticket, errobj);
}

// ---- Opening ------------------------------------------------------------------------------------

static jbyteArray DecryptTicket(JNIEnv* env, jbyteArray sealedArray, const IpAddr* client,
                                jobject errobj) {
  std::string sealed;
  Ticket ticket;
  const int err = FromJava(env, sealedArray, &sealed)
                      ? Mine()->DecryptTicket(reinterpret_cast<const uint8_t*>(sealed.data()),
                                              static_cast<int>(sealed.size()), &ticket, client)
                      : EINVAL;
  return TicketResult(env, err, ticket, errobj);
}

SECURITY_NATIVE(jbyteArray, DecryptTicketInternal)
(JNIEnv* env, jclass, jbyteArray encryptedTicketArray, jobject errobj) {
  return DecryptTicket(env, encryptedTicketArray, nullptr, errobj);
}

SECURITY_NATIVE(jbyteArray, DecryptTicketInternal2)
(JNIEnv* env, jclass, jbyteArray encryptedTicketArray, jobject errobj, jint clientIp) {
  const IpAddr client(static_cast<uint32_t>(clientIp));
  return DecryptTicket(env, encryptedTicketArray, &client, errobj);
}

// ---- Making -------------------------------------------------------------------------------------

// Fills the part of a request that both kinds have. The user needs groups, but no name.
static int ReadTicketRequest(JNIEnv* env, jstring userName, jint uid, jintArray gids,
                             jlong expiryTime, jlong maxRenewableTimeSec,
                             Security::TicketRequest* request) {
  std::string name;
  if (FromJava(env, userName, &name)) request->userName = name;
  request->uid = static_cast<uint32_t>(uid);
  request->expiryTime = static_cast<uint64_t>(expiryTime);
  request->maxRenewalTimeSec = static_cast<uint64_t>(maxRenewableTimeSec);
  return FromJava(env, gids, &request->gids) ? 0 : EINVAL;
}

SECURITY_NATIVE(jbyteArray, GenerateTicketAndKeyUsingServerKeyInternal)
(JNIEnv* env, jclass, jint keytype, jbyteArray keyArray, jstring userNameStr, jint uid,
 jintArray gidArray, jlong expiryTime, jlong maxRenewableTimeSec, jboolean isExternal,
 jlong clusterOpsMask, jobject errobj) {
  Key key;
  Security::TicketRequest request;
  TicketAndKey ticket;
  int err = FromJava(env, keyArray, key.mutable_key()) ? 0 : EINVAL;
  if (!err) {
    err = ReadTicketRequest(env, userNameStr, uid, gidArray, expiryTime, maxRenewableTimeSec,
                            &request);
  }
  request.params.isExternal = isExternal;
  request.params.clusterOpsMask = static_cast<uint64_t>(clusterOpsMask);
  if (!err) {
    err = Mine()->GenerateTicketAndKeyUsingServerKey(static_cast<ServerKeyType>(keytype), key,
                                                     request, &ticket);
  }
  return TicketResult(env, err, ticket, errobj);
}

// Each address is an array of 4 or 16 bytes. Any other array becomes an empty address, so that the
// ticket is still bound to addresses.
static int GetAddresses(JNIEnv* env, jobjectArray addresses, std::vector<IpAddr>* ips) {
  const jclass byteArray = env->FindClass("[B");
  if (ClearException(env) || !byteArray) return ENOMEM;
  const jsize count = addresses ? env->GetArrayLength(addresses) : 0;
  for (jsize i = 0; i < count; ++i) {
    const jobject element = env->GetObjectArrayElement(addresses, i);
    std::string bytes;
    if (element && env->IsInstanceOf(element, byteArray)) {
      FromJava(env, static_cast<jbyteArray>(element), &bytes);
    }
    BytesToIpAddr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(),
                  &ips->emplace_back());
    env->DeleteLocalRef(element);
  }
  env->DeleteLocalRef(byteArray);
  return 0;
}

SECURITY_NATIVE(jbyteArray, GenerateTicketAndKeyInternal)
(JNIEnv* env, jclass, jint keytype, jstring userNameStr, jint uid, jintArray gidArray,
 jintArray ridsArray, jlong expiryTime, jlong maxRenewableTimeSec, jboolean isExternal,
 jboolean canUserImpersonate, jboolean canUserGenerateTicket, jboolean isTenant,
 jobjectArray ipaddrs, jintArray impersonatedUidsArray, jintArray impersonatedGidsArray,
 jboolean isTempTicket, jlong clusterOpsMask, jobject errobj) {
  Security::TicketRequest request;
  TicketAndKey ticket;
  int err =
      ReadTicketRequest(env, userNameStr, uid, gidArray, expiryTime, maxRenewableTimeSec, &request);
  TicketOptionalParams& params = request.params;
  if (!err) err = GetAddresses(env, ipaddrs, &params.ips);
  // These may be null.
  FromJava(env, ridsArray, &params.rids);
  FromJava(env, impersonatedUidsArray, &params.impersonatedUids);
  FromJava(env, impersonatedGidsArray, &params.impersonatedGids);
  params.isExternal = isExternal;
  params.canUserImpersonate = canUserImpersonate;
  params.canUserGenerateTicket = canUserGenerateTicket;
  params.isTenant = isTenant;
  params.isTempTicket = isTempTicket;
  params.clusterOpsMask = static_cast<uint64_t>(clusterOpsMask);
  if (!err) {
    err = Mine()->GenerateTicketAndKey(static_cast<ServerKeyType>(keytype), request, &ticket);
  }
  return TicketResult(env, err, ticket, errobj);
}

SECURITY_NATIVE(jbyteArray, CloneAndGenerateTicket)
(JNIEnv* env, jclass, jint keytype, jbyteArray ticketAndKeyArray, jlong expiryTime,
 jlong maxRenewableTimeSec, jboolean isExternal, jobject errobj) {
  TicketAndKey in, out;
  int err = Parse(env, ticketAndKeyArray, &in);
  if (!err) {
    err = Mine()->CloneTicketAndKey(static_cast<ServerKeyType>(keytype), in,
                                    static_cast<uint64_t>(expiryTime),
                                    static_cast<uint64_t>(maxRenewableTimeSec), isExternal, &out);
  }
  return TicketResult(env, err, out, errobj);
}

SECURITY_NATIVE(jbyteArray, RenewTicketAndKeyInternal)
(JNIEnv* env, jclass, jint keyType, jbyteArray ticketAndKeyArray, jintArray gidArray,
 jlong expiryTime, jobject errobj) {
  TicketAndKey in, out;
  std::vector<uint32_t> gids;
  int err = FromJava(env, gidArray, &gids) ? Parse(env, ticketAndKeyArray, &in) : EINVAL;
  if (!err) {
    err = Mine()->RenewTicketAndKey(static_cast<ServerKeyType>(keyType), in, gids,
                                    static_cast<uint64_t>(expiryTime), &out);
  }
  return TicketResult(env, err, out, errobj);
}
