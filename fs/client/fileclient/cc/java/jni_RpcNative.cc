// Natives of com.vexa.fs.jni.RpcNative that start RPC servers and call remote programs.
#include "fs/client/fileclient/cc/java/jni_RpcNative.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/common/errors.h"
#include "fs/common/ipaddr.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/programs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcserver.h"
#include "fs/rpc/rpcthr.h"

using namespace vexa::fs;

// ---- Servers -----------------------------------------------------------------------------------

// The reserved number is for rejections.
static bool MayExport(uint32_t programId) {
  return programId != 0 && programId != ReservedProgramId;
}

// Java threads fetch the calls, so the server needs none of its own. Returns the port, or a
// negative errno.
static jint StartServer(JNIEnv* env, jint serverIndex, jint port, jstring clusterName,
                        jintArray programs, RpcThr::Options options = {}) {
  if (!IsServerIndex(serverIndex) || port < 0 || port > UINT16_MAX) return -EINVAL;
  if (programs && !FromJava(env, programs, &options.programs)) return -ENOMEM;
  if (!std::all_of(options.programs.begin(), options.programs.end(), &MayExport)) return -EINVAL;
  const JavaText cluster(env, clusterName);
  options.port = static_cast<uint16_t>(port);
  options.clusterName = cluster.get();
  options.isClient = false;
  return RpcThr::InitializeServer(options, serverIndex);
}

VEXA_RPC_NATIVE(jint, init)(JNIEnv* env, jclass, jint port, jstring clusterName) {
  return StartServer(env, 0, port, clusterName, nullptr);
}

VEXA_RPC_NATIVE(jint, initServer)
(JNIEnv* env, jclass, jint serverIndex, jint port, jstring clusterName) {
  return StartServer(env, serverIndex, port, clusterName, nullptr);
}

VEXA_RPC_NATIVE(jint, initAndExport)
(JNIEnv* env, jclass, jint port, jstring clusterName, jintArray programs) {
  return StartServer(env, 0, port, clusterName, programs);
}

VEXA_RPC_NATIVE(jint, initAndExportServer)
(JNIEnv* env, jclass, jstring processName, jint serverIndex, jint port, jstring clusterName,
 jintArray programs, jlong ipStats, jint ipStatsSize) {
  if (ipStatsSize < 0) return -EINVAL;
  const JavaText process(env, processName);
  RpcThr::Options options;
  options.processName = process.get();
  options.ipStatsMem = reinterpret_cast<void*>(ipStats);
  options.ipStatsMemSize = ipStats ? static_cast<uint32_t>(ipStatsSize) : 0;
  return StartServer(env, serverIndex, port, clusterName, programs, std::move(options));
}

// Whether such a server has been started.
static bool IsServer(jint index) { return IsServerIndex(index) && RpcServer::Get(0, index); }

VEXA_RPC_NATIVE(void, registerProgramId)(JNIEnv*, jclass, jint programId, jint serverIndex) {
  const auto id = static_cast<uint32_t>(programId);
  if (IsServer(serverIndex) && MayExport(id)) RpcThr::ExportProgram(id, serverIndex);
}

// ---- Bindings ----------------------------------------------------------------------------------

static bool AddAddress(JNIEnv* env, jbyteArray address, RpcBindingRequest* request) {
  std::string bytes;
  IpAddr ip;
  if (!FromJava(env, address, &bytes) ||
      !BytesToIpAddr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), &ip)) {
    return false;
  }
  ip.toIPAddress(request->add_ip());
  return true;
}

static bool AddAddresses(JNIEnv* env, jobjectArray addresses, RpcBindingRequest* request) {
  const jsize count = addresses ? env->GetArrayLength(addresses) : 0;
  for (jsize i = 0; i < count; ++i) {
    IpAddr ip;
    if (!AddressFromJava(env, addresses, i, &ip)) return false;
    ip.toIPAddress(request->add_ip());
  }
  return count > 0;
}

struct BindingArgs {
  jint port;
  jstring clusterName;
  jint keyType;
  jint flags = 0;
  jint srcPort = 0;
  jint serverIndex = 0;
};

// For a request that has its addresses already. 0 for arguments that fit no peer.
static jlong FindBinding(JNIEnv* env, RpcBindingRequest* request, const BindingArgs& args) {
  const auto isPort = [](jint port) { return port >= 0 && port <= UINT16_MAX; };
  if (!isPort(args.port) || !isPort(args.srcPort) || !IsServer(args.serverIndex) ||
      !ServerKeyType_IsValid(args.keyType) || args.keyType == ServerKeyTypeMax) {
    return 0;
  }
  request->set_port(static_cast<uint32_t>(args.port));
  if (args.srcPort) request->set_srcport(static_cast<uint32_t>(args.srcPort));
  if (const JavaText cluster(env, args.clusterName); cluster) {
    request->set_clustername(cluster.get());
  }
  request->set_keytype(static_cast<ServerKeyType>(args.keyType));
  request->set_flags(static_cast<uint32_t>(args.flags));
  request->set_serverid(args.serverIndex);
  return reinterpret_cast<jlong>(RpcBinding::GetBindingTo(*request));
}

static jlong BindingFor(JNIEnv* env, jbyteArray address, const BindingArgs& args) {
  RpcBindingRequest request;
  return AddAddress(env, address, &request) ? FindBinding(env, &request, args) : 0;
}

static jlong BindingFor(JNIEnv* env, jobjectArray addresses, const BindingArgs& args) {
  RpcBindingRequest request;
  return AddAddresses(env, addresses, &request) ? FindBinding(env, &request, args) : 0;
}

VEXA_RPC_NATIVE(jlong, createBindingFor)
(JNIEnv* env, jclass, jbyteArray address, jint port, jstring cluster, jint keyType) {
  return BindingFor(env, address, {.port = port, .clusterName = cluster, .keyType = keyType});
}

VEXA_RPC_NATIVE(jlong, createBindingOnServerFor)
(JNIEnv* env, jclass, jbyteArray address, jint port, jstring cluster, jint keyType,
 jint serverIndex) {
  return BindingFor(
      env, address,
      {.port = port, .clusterName = cluster, .keyType = keyType, .serverIndex = serverIndex});
}

VEXA_RPC_NATIVE(jlong, createBindingFor2)
(JNIEnv* env, jclass, jbyteArray address, jint port, jstring cluster, jint keyType, jint flags) {
  return BindingFor(env, address,
                    {.port = port, .clusterName = cluster, .keyType = keyType, .flags = flags});
}

VEXA_RPC_NATIVE(jlong, createBindingForIps)
(JNIEnv* env, jclass, jobjectArray addresses, jint port, jstring cluster, jint keyType) {
  return BindingFor(env, addresses, {.port = port, .clusterName = cluster, .keyType = keyType});
}

VEXA_RPC_NATIVE(jlong, createBindingForIps2)
(JNIEnv* env, jclass, jobjectArray addresses, jint port, jstring cluster, jint keyType,
 jint flags) {
  return BindingFor(env, addresses,
                    {.port = port, .clusterName = cluster, .keyType = keyType, .flags = flags});
}

VEXA_RPC_NATIVE(jlong, createBindingForIpsWithSrcPort)
(JNIEnv* env, jclass, jobjectArray addresses, jint port, jint srcPort, jstring cluster,
 jint keyType) {
  return BindingFor(env, addresses,
                    {.port = port, .clusterName = cluster, .keyType = keyType, .srcPort = srcPort});
}

VEXA_RPC_NATIVE(jlong, createBindingForIpsWithSrcPort2)
(JNIEnv* env, jclass, jobjectArray addresses, jint port, jint srcPort, jstring cluster,
 jint keyType, jint flags) {
  return BindingFor(env, addresses,
                    {.port = port,
                     .clusterName = cluster,
                     .keyType = keyType,
                     .flags = flags,
                     .srcPort = srcPort});
}

VEXA_RPC_NATIVE(void, doNotTimeout)(JNIEnv*, jclass, jlong binding) {
  if (binding) BindingOf(binding)->doNotTimeout_ = true;
}

VEXA_RPC_NATIVE(void, setAllowImpersonation)(JNIEnv*, jclass, jlong binding) {
  if (binding) BindingOf(binding)->allowImpersonation_ = true;
}

VEXA_RPC_NATIVE(void, closeBinding)(JNIEnv*, jclass, jlong binding) {
  if (binding) RpcThr::CloseBinding(BindingOf(binding));
}

VEXA_RPC_NATIVE(jbyteArray, getTicketFromContext)(JNIEnv* env, jclass, jlong binding) {
  const std::string ticket = binding ? RpcThr::TicketOf(BindingOf(binding)) : std::string();
  return ticket.empty() ? nullptr : ToJavaBytes(env, ticket);
}

// The address in the upper half, the port in the lower.
VEXA_RPC_NATIVE(jlong, getIpPortFromBinding)(JNIEnv*, jclass, jlong handle) {
  if (!handle) return 0;
  RpcBinding& binding = *BindingOf(handle);
  return static_cast<jlong>(uint64_t{binding.LowestPeerIp()} << 32 | binding.port());
}

// ---- Requests ----------------------------------------------------------------------------------

static void ThrowTicketError(JNIEnv* env, int err, const RpcBinding& binding) {
  const std::string peer = binding.GetPeerSockAddr();
  if (err == ErrInvalidTicket) {
    ThrowJava(env, "com/vexa/security/VexaSecurityAuthException",
              ("Unable to communicate with " + peer +
               ". Retry after obtaining a new ticket using vexalogin")
                  .c_str());
  } else if (err == ErrNoTicket) {
    ThrowJava(env, "com/vexa/security/VexaSecurityException",
              ("You do not have a ticket to communicate with " + peer +
               ". Retry after obtaining a new ticket using vexalogin")
                  .c_str());
  }
}

// Null without a reply, and for an empty one.
VEXA_RPC_NATIVE(jbyteArray, sendRequest)
(JNIEnv* env, jclass, jlong handle, jint program, jint procedure, jbyteArray requestBytes) {
  std::string request, reply;
  const auto isNumber = [](jint number) { return number >= 0 && number <= UINT16_MAX; };
  if (!handle || !isNumber(program) || !isNumber(procedure) ||
      !FromJava(env, requestBytes, &request)) {
    return nullptr;
  }
  // This runs on the server thread, which must stay out of Java: garbage collection may stop Java
  // threads for long.
  const auto take = [](void* arg, uint32_t len, const uint8_t* bytes) {
    static_cast<std::string*>(arg)->assign(reinterpret_cast<const char*>(bytes), len);
  };
  const iovec iov = {request.data(), request.size()};
  const int err =
      RpcThr::SendRequest(BindingOf(handle), {.program = static_cast<uint16_t>(program),
                                              .procedure = static_cast<uint16_t>(procedure),
                                              .request = {.iov = &iov, .iovlen = 1},
                                              .rawReply = take,
                                              .rawReplyArg = &reply});
  if (err) {
    ThrowTicketError(env, err, *BindingOf(handle));
    return nullptr;
  }
  return reply.empty() ? nullptr : ToJavaBytes(env, reply);
}
