// Natives of com.vexa.fs.jni.VexaClient that open and close clients and act on the whole process.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/async/java_vm.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_initparams.h"
#include "fs/client/fileclient/cc/java/vexa_jni_user_info.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/gtrace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

using namespace vexa::fs;

// ---- Opening -----------------------------------------------------------------------------------

static bool IsOurVersion(JNIEnv* env, jstring buildVersion, jstring patchVersion) {
  const JavaText build(env, buildVersion), patch(env, patchVersion);
  if (!build || !patch) {
    TRACE(JniCommon, ERROR,
          "Probable mismatch of java and native libraries as java build and patch version are "
          "unknown");
    return false;
  }
  const char* const ourBuild = getVexaBuildVersion();
  const char* const ourPatch = getVexaBuildVersionId();
  if (strcmp(build.get(), ourBuild) == 0 && strcmp(patch.get(), ourPatch) == 0) return true;
  TRACE(JniCommon, ERROR,
        "Mismatch found for java and native libraries java build version %s, native build version "
        "%s java patch version %s, native patch version %s",
        build.get(), ourBuild, patch.get(), ourPatch);
  return false;
}

static bool MayOpen(bool isOurVersion, bool bailOutOnLibMismatch) {
  const char* const disabled = getenv("DISABLE_LIB_MISMATCH");
  if (disabled && strcmp(disabled, "true") == 0) {
    TRACE(JniCommon, INFO,
          "Skipping the library mismatch check as environment variable DISABLE_LIB_MISMATCH is "
          "true");
    return true;
  }
  if (isOurVersion || !bailOutOnLibMismatch) return true;
  TRACE(JniCommon, ERROR, "Client initialization failed.");
  return false;
}

// The addresses of all servers come one after another, each with a port, and `numIpsPerZuve` says
// how many belong to a server. Its port is that of its first address. 0 or EINVAL.
static int PopulateZuveIpPortInfo(JNIEnv* env, jobjectArray ipaddrs, jintArray ports,
                                  jlongArray numIpsPerZuve, std::vector<ZuveAddress>* zuves) {
  std::vector<uint32_t> portOf;
  std::vector<uint64_t> counts;
  if (!ipaddrs || !FromJava(env, ports, &portOf) || !FromJava(env, numIpsPerZuve, &counts)) {
    return EINVAL;
  }
  const auto numIps = static_cast<size_t>(env->GetArrayLength(ipaddrs));
  TRACE(JniCommon, DEBUG, "Num zuves: %zu, numIps: %zu ", counts.size(), numIps);
  size_t next = 0;
  for (size_t i = 0; i < counts.size(); next += counts[i++]) {
    if (counts[i] == 0) continue;
    if (counts[i] > numIps - next || next >= portOf.size() || portOf[next] > UINT16_MAX) {
      return EINVAL;
    }
    ZuveAddress zuve;
    zuve.port = static_cast<uint16_t>(portOf[next]);
    zuve.node = static_cast<uint32_t>(i);
    for (size_t k = next; k < next + counts[i]; ++k) {
      IpAddr ip;
      if (AddressFromJava(env, ipaddrs, static_cast<jsize>(k), &ip)) {
        zuve.ips.push_back(ip);
      } else {
        TRACE(JniCommon, ERROR, "Ipport info: Invalid zuve index=[%zu]", k);
      }
    }
    if (!zuve.ips.empty()) zuves->push_back(std::move(zuve));
  }
  return 0;
}

static int NumRpcThreads() {
  const char* const text = getenv("VEXA_CLIENT_NUM_RPC_THREADS");
  const long number = text ? strtol(text, nullptr, 10) : 0;
  return number > 0 ? static_cast<int>(std::min(number, 1024L)) : 1;
}

static JavaClient OpenClientInternal(JNIEnv* env, const VexClientInitParams& params,
                                     VexClient::Options options, int* err) {
  if (CacheAndRefClass(env) != 0) {
    TRACE(JniCommon, ERROR, "CacheAndRef failed during configuration init");
    *err = 1;
    return nullptr;
  }
  const int numRpcThreads = NumRpcThreads();
  *err = initWithParams(params, numRpcThreads);
  if (*err) {
    TRACE(JniCommon, ERROR, "OpenClientInternal: JavaInit failed with err %d", *err);
    return nullptr;
  }
  InitGlobalJVM(env);
  JavaClient client(connectWithOptions(std::move(options), err));
  if (!client) TRACE(JniCommon, ERROR, "GetClient: Failed, numRpcThreads: %d", numRpcThreads);
  return client;
}

VEXA_CLIENT_NATIVE(jlong, OpenClient2)
(JNIEnv* env, jclass, jstring cluster, jobjectArray ipaddrs, jintArray ports,
 jlongArray numIpsPerZuve, jstring auth, jboolean dontCache, jobject jclientInitParams,
 jstring buildVersion, jstring patchVersion, jboolean bailOutOnLibMismatch, jobject errorValue) {
  InitGT(nullptr, nullptr, 64);
  if (!MayOpen(IsOurVersion(env, buildVersion, patchVersion), bailOutOnLibMismatch)) return 0;

  TRACE(JniCommon, DEBUG, " -- Enter JNI OpenClientInternal -- ");
  VexClientInitParams params;
  ReadInitParams(env, jclientInitParams, &params);
  VexClient::Options options = ClientOptions(params);
  options.dontCache = dontCache;
  JavaClient client;
  int err = EINVAL;
  if (FromJava(env, cluster, &options.clusterName) && !options.clusterName.empty()) {
    err = PopulateZuveIpPortInfo(env, ipaddrs, ports, numIpsPerZuve, &options.zuves);
  }
  if (!err) client = OpenClientInternal(env, params, std::move(options), &err);
  if (client) {
    if (const JavaText authority(env, auth); authority) client->SetAuthority(authority.get());
    client->setSeperateAuditPath = params.setSeperateAuditPath;
    client->asyncSubscriptionCallbackEnabled = params.asyncSubscriptionCallbackEnabled;
  }
  TRACE(JniCommon, DEBUG, " -- Exit JNI OpenClientInternal -- ");

  // Unlike other natives, this one reports success, too.
  FillError(env, err, errorValue);
  return HandOut(std::move(client));
}

// Others that have opened the same client keep it.
VEXA_CLIENT_NATIVE(void, CloseClient)(JNIEnv*, jclass, jlong handle) {
  if (!handle) return;
  TRACE(JniCommon, DEBUG, " -- Enter JNI CloseClient -- ");
  CloseClient(handle);
  TRACE(JniCommon, DEBUG, " -- Exit JNI CloseClient -- ");
}

// ---- Users -------------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(void, forceLocalResolution)(JNIEnv*, jclass, jlong handle) {
  const JavaClient client = ClientOf(handle);
  if (!client) return;
  TRACE(JniCommon, DEBUG, " -- Enter JNI ForceLocalResolution -- ");
  client->forceLocalResolution = true;
  TRACE(JniCommon, DEBUG, " -- Exit JNI ForceLocalResolution -- ");
}

VEXA_CLIENT_NATIVE(jint, GetUserInfo)(JNIEnv* env, jclass, jlong handle, jobject userInfo) {
  TRACE(JniCommon, DEBUG, "GetUserInfo: Getting info for object %p\n",
        static_cast<void*>(userInfo));
  const JavaClient client = ClientOf(handle);
  if (!client) return EINVAL;
  VexaJniUserInfo user(env, userInfo);
  if (user.ok()) {
    const int err = apiCommonGetUserInfo(client.get(), &user);
    return user.getUserName() ? err : -1;
  }
  TRACE(JniCommon, ERROR, "GetUserInfo: Unable to decode the java VexaUserInfo object");
  return -1;
}

// The spoofed user comes with the options of a client. Older Java clients still call these two.
VEXA_CLIENT_NATIVE(jint, initSpoofedUser)(JNIEnv*, jclass, jstring, jint, jstring, jint) {
  return 0;
}
VEXA_CLIENT_NATIVE(void, cleanup)(JNIEnv*, jclass) {}

// ---- Memory ------------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(jint, getNumAvailRAPages)(JNIEnv*, jclass) { return shmem.AvailRAPages(); }
VEXA_CLIENT_NATIVE(jint, getNumRAPages)(JNIEnv*, jclass) { return shmem.NumRAPages(); }
