// Natives of com.vexa.security.JNISecurity: options of clusters, sealing, server keys, the
// blacklist and the key store. They work on the Security object of the calling thread.
//
// Those that return an array report an error through the object that is their last argument, and
// return null. Some of them throw, but only for bad arguments.
#include "fs/client/fileclient/cc/java/jni_JNISecurity.h"

#include <string.h>

#include <cerrno>

#include "baseutils/src/cc/jnisecurity.h"
#include "baseutils/src/cc/securityhelper.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/hsm/src/common/vexa_hsm_client.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcbinding.h"

using namespace vexa::fs;

static void ThrowArgument(JNIEnv* env, const std::string& message) {
  ThrowJava(env, "java/lang/IllegalArgumentException", ("JNISecurity_" + message).c_str());
}

// The result of a native: the bytes, or null with the error.
static jbyteArray Result(JNIEnv* env, int err, std::string_view bytes, jobject errobj) {
  const jbyteArray array = err ? nullptr : ToJavaBytes(env, bytes);
  if (!array) SetMutableInt(env, errobj, err ? err : ENOMEM);
  return array;
}

SECURITY_NATIVE(jint, Initialize)(JNIEnv*, jclass) { return 0; }

// ---- Options of clusters -----------------------------------------------------------------------

// The name of the cluster that a native asks about; false after an exception.
static bool GetCluster(JNIEnv* env, const char* native, jstring cluster, std::string* name) {
  if (!FromJava(env, cluster, name)) {
    ThrowArgument(env, std::string(native) + ": NULL cluster name argument");
  } else if (!Mine()->vexaClusterOptions_.IsParsingDone()) {
    ThrowArgument(env, std::string(native) + ": called before Parsing Done");
  } else {
    return true;
  }
  return false;
}

SECURITY_NATIVE(jboolean, IsSecurityEnabled)(JNIEnv* env, jclass, jstring cluster) {
  std::string name;
  return GetCluster(env, "IsSecurityEnabled", cluster, &name) &&
         Mine()->vexaClusterOptions_.IsSecurityEnabled(name.c_str());
}

SECURITY_NATIVE(jboolean, IsKerberosEnabled)(JNIEnv* env, jclass, jstring cluster) {
  std::string name;
  return GetCluster(env, "IsKerberosEnabled", cluster, &name) &&
         Mine()->vexaClusterOptions_.IsUseKerberoseEnabled(name.c_str());
}

SECURITY_NATIVE(jboolean, IsReplayDetectionDisabled)(JNIEnv* env, jclass, jstring cluster) {
  std::string name;
  return GetCluster(env, "IsReplayDetectionDisabled", cluster, &name) &&
         Mine()->vexaClusterOptions_.IsReplayDetectionDisabled(name.c_str());
}

SECURITY_NATIVE(jint, GetZuveHttpsPort)(JNIEnv* env, jclass, jstring cluster) {
  std::string name;
  if (!GetCluster(env, "GetZuveHttpsPort", cluster, &name)) return -1;
  return Mine()->vexaClusterOptions_.GetZuveHttpsPort(name.c_str());
}

SECURITY_NATIVE(jstring, GetZuvePrincipal)(JNIEnv* env, jclass, jstring cluster) {
  std::string name;
  char value[4096];
  if (!GetCluster(env, "GetZuvePrincipal", cluster, &name) ||
      Mine()->vexaClusterOptions_.GetZuvePrincipal(name.c_str(), value, sizeof value) != 0) {
    return nullptr;
  }
  return ToJava(env, value);
}

SECURITY_NATIVE(jstring, GetClusterOption)(JNIEnv* env, jclass, jstring cluster, jstring keyStr) {
  std::string name, key;
  char value[4096];
  if (!GetCluster(env, "GetClusterOption", keyStr ? cluster : nullptr, &name) ||
      !FromJava(env, keyStr, &key) ||
      Mine()->vexaClusterOptions_.GetClusterOption(name.c_str(), key.c_str(), value,
                                                   sizeof value) != 0) {
    return nullptr;
  }
  return ToJava(env, value);
}

SECURITY_NATIVE(jint, SetClusterOption)
(JNIEnv* env, jclass, jstring cluster, jstring keyStr, jstring valueStr) {
  std::string name, key, value;
  if (!FromJava(env, cluster, &name) || !FromJava(env, keyStr, &key) ||
      !FromJava(env, valueStr, &value)) {
    ThrowArgument(env, "SetClusterOption: NULL cluster name argument");
    return -1;
  }
  return Mine()->vexaClusterOptions_.SetClusterOption(name.c_str(), key.c_str(), value.c_str());
}

SECURITY_NATIVE(jboolean, IsParsingDone)(JNIEnv*, jclass) {
  return Mine()->vexaClusterOptions_.IsParsingDone();
}
SECURITY_NATIVE(void, SetParsingDone)(JNIEnv*, jclass) {
  Mine()->vexaClusterOptions_.SetParsingDone();
}

// ---- Random bytes, digests, sealing -------------------------------------------------------------

SECURITY_NATIVE(jlong, GenerateRandomNumber)(JNIEnv*, jclass) {
  return static_cast<jlong>(Security::GenerateRandomNumber());
}

SECURITY_NATIVE(void, GenerateRandomBlock)(JNIEnv* env, jclass, jbyteArray bArray) {
  std::string block;
  if (!FromJava(env, bArray, &block)) return;
  const auto length = static_cast<jsize>(block.size());
  if (Security::GenerateRandomBlock(AsBytes(&block), length) != 0) return;
  env->SetByteArrayRegion(bArray, 0, length, reinterpret_cast<const jbyte*>(block.data()));
}

SECURITY_NATIVE(jbyteArray, GetHash)(JNIEnv* env, jclass, jint hashType, jbyteArray bArray) {
  std::string data, hash(32, '\0');
  if (!FromJava(env, bArray, &data) ||
      Security::GetHash(hashType, AsBytes(data), static_cast<int>(data.size()), AsBytes(&hash),
                        32)) {
    return nullptr;
  }
  return ToJavaBytes(env, hash);
}

SECURITY_NATIVE(jint, GetEncryptedSize)(JNIEnv*, jclass, jint size) {
  return Security::GetEncryptedSize(size);
}
SECURITY_NATIVE(jint, GetDecryptedSize)(JNIEnv*, jclass, jint size) {
  return Security::GetDecryptedSize(size);
}

SECURITY_NATIVE(jbyteArray, Encrypt)
(JNIEnv* env, jclass, jbyteArray keyArray, jbyteArray bArray, jobject errobj) {
  std::string key, plain, sealed;
  if (!FromJava(env, keyArray, &key) || !FromJava(env, bArray, &plain)) {
    return Result(env, EINVAL, {}, errobj);
  }
  sealed.resize(plain.empty() ? 0 : plain.size() + Security::kOverhead);
  if (sealed.size() > INT32_MAX) return Result(env, E2BIG, {}, errobj);
  const int err = Security::Encrypt(AsBytes(key), static_cast<int>(key.size()), AsBytes(plain),
                                    static_cast<int>(plain.size()), AsBytes(&sealed),
                                    static_cast<int>(sealed.size()), nullptr, true);
  return Result(env, err, sealed, errobj);
}

SECURITY_NATIVE(jbyteArray, Decrypt)
(JNIEnv* env, jclass, jbyteArray keyArray, jbyteArray bArray, jobject errobj) {
  std::string key, sealed;
  if (!FromJava(env, keyArray, &key) || !FromJava(env, bArray, &sealed)) {
    return Result(env, EINVAL, {}, errobj);
  }
  std::string plain(sealed.size(), '\0');
  int length = 0;
  const int err = Security::Decrypt(AsBytes(key), static_cast<int>(key.size()), AsBytes(sealed),
                                    static_cast<int>(sealed.size()), AsBytes(&plain),
                                    static_cast<int>(plain.size()), &length);
  return Result(env, err, std::string_view(plain).substr(0, static_cast<size_t>(length)), errobj);
}

// ---- Keys ---------------------------------------------------------------------------------------

SECURITY_NATIVE(jint, SetKeyFileInternal)(JNIEnv* env, jclass, jint keyType, jstring keyFile) {
  std::string path;
  if (!FromJava(env, keyFile, &path)) return EINVAL;
  return Mine()->SetKeyFile(static_cast<ServerKeyType>(keyType), path.c_str());
}

SECURITY_NATIVE(jbyteArray, EncodeDataForWritingToKeyFile)
(JNIEnv* env, jclass, jbyteArray bArray, jobject errobj) {
  std::string data, text;
  const int err =
      FromJava(env, bArray, &data) ? Security::EncodeDataForWritingToKeyFile(data, &text) : EINVAL;
  return Result(env, err, text, errobj);
}

SECURITY_NATIVE(jbyteArray, DecodeDataFromKeyFile)
(JNIEnv* env, jclass, jbyteArray bArray, jobject errobj) {
  std::string text, data;
  const int err =
      FromJava(env, bArray, &text) ? Security::DecodeDataFromKeyFile(text, &data) : EINVAL;
  return Result(env, err, data, errobj);
}

SECURITY_NATIVE(jbyteArray, GetKeyInternal)(JNIEnv* env, jclass, jint keytype, jobject errobj) {
  Key key;
  const int err = Mine()->GetKey(static_cast<ServerKeyType>(keytype), &key);
  return Result(env, err, key.key(), errobj);
}

SECURITY_NATIVE(jint, SetKeyInternal)(JNIEnv* env, jclass, jint keyType, jbyteArray keyArray) {
  Key key;
  if (!FromJava(env, keyArray, key.mutable_key())) return EINVAL;
  return Mine()->SetKey(static_cast<ServerKeyType>(keyType), key);
}

SECURITY_NATIVE(jint, PopulateServerKeyAndTicket)
(JNIEnv* env, jclass, jlongArray bindings, jstring cluster) {
  std::string name;
  std::vector<uint64_t> handles;
  if (!FromJava(env, cluster, &name)) {
    ThrowArgument(env, "PopulateServerKeyAndTicket: NULL cluster name argument");
    return EINVAL;
  }
  if (!FromJava(env, bindings, &handles) || handles.empty()) {
    ThrowArgument(env, "PopulateServerKeyAndTicket: No Bindings passed in argument");
    return EINVAL;
  }
  std::vector<RpcBinding*> zuves;
  for (const uint64_t handle : handles) {
    if (handle == 0) return EINVAL;
    zuves.push_back(reinterpret_cast<RpcBinding*>(handle));
  }
  return SecurityHelper::PopulateVexaServerKeyAwait(ZuvesBehind(std::move(zuves)), name);
}

// ---- The blacklist ------------------------------------------------------------------------------

SECURITY_NATIVE(void, BlacklistAndCloseConnections)
(JNIEnv* env, jclass, jintArray uidArray, jlongArray blacklistTimes, jboolean reinitBlacklist) {
  std::vector<uint32_t> uids;
  std::vector<uint64_t> times;
  if (!FromJava(env, uidArray, &uids) || uids.empty()) {
    ThrowArgument(env, "BlacklistAndCloseConnections: No user ids to be blacklisted.");
  } else if (!FromJava(env, blacklistTimes, &times) || times.empty()) {
    ThrowArgument(env, "BlacklistAndCloseConnections: No blacklisting times specified.");
  } else if (uids.size() != times.size()) {
    ThrowArgument(env,
                  "BlacklistAndCloseConnections: Number of user ids does not equal number of "
                  "blacklist times passed");
  } else {
    RpcBinding::BlacklistUsersAndCloseConnections(
        uids.data(), times.data(), static_cast<int>(uids.size()), reinitBlacklist, 0);
  }
}

SECURITY_NATIVE(void, RemoveFromBlacklist)(JNIEnv* env, jclass, jintArray uidArray) {
  std::vector<uint32_t> uids;
  if (!FromJava(env, uidArray, &uids) || uids.empty()) {
    ThrowArgument(env, "RemoveFromBlacklist: No user ids to be removed.");
    return;
  }
  RpcBinding::RemoveFromBlacklist(uids.data(), static_cast<int>(uids.size()), 0);
}

// ---- The key store ------------------------------------------------------------------------------

SECURITY_NATIVE(jboolean, IsHSMFeatureEnabled)(JNIEnv*, jclass) {
  return hsm::VexaHSMClient().isFeatureEnabled();
}
SECURITY_NATIVE(jboolean, DoesDareKeyExist)(JNIEnv*, jclass) {
  return hsm::VexaHSMClient().doesDareKeyExist();
}

SECURITY_NATIVE(jbyteArray, GetKeyFromHSMInternal)
(JNIEnv* env, jclass, jboolean isDare, jobject errobj) {
  hsm::VexaHSMClient client;
  if (!client.isFeatureEnabled()) return Result(env, ENOENT, {}, errobj);
  std::string key(Security::kKeyLen, '\0');
  auto length = static_cast<uint32_t>(key.size());
  hsm::hsm_key_src source;
  const int err = isDare ? client.getDareKey(AsBytes(&key), &length, &source)
                         : client.getZuveKey(AsBytes(&key), &length, &source);
  const jbyteArray result = Result(env, err, key, errobj);
  explicit_bzero(key.data(), key.size());
  return result;
}
