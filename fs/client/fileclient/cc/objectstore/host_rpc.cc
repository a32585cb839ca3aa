/*
 * Lets the caller use this process's RPC layer, security keys and shared statistics. InitSecurity
 * should come first: it publishes the default cluster's name, which InitRpcServer and GetBinding
 * then use. Requests and replies each take a work area that holds the message descriptor and the
 * callback until the RPC layer is done. Calls that arrive from other processes go the opposite
 * way, through CallUp to the function given to InitRpcServer.
 */
#include "fs/client/fileclient/cc/objectstore/host_rpc.h"

#include <atomic>
#include <cerrno>
#include <string>

#include "baseutils/src/cc/securityhelper.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/common/cluster_options.h"
#include "fs/common/clusterconf.h"
#include "fs/common/security.h"
#include "fs/common/stats.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

// The default cluster's name, once InitSecurity has found it. Never freed.
std::atomic<const std::string*> gni_ClusterName{nullptr};

// Null until InitSecurity has found a name. The acquire load pairs with its release store, so a
// reader that sees the pointer also sees the finished string.
const char* ClusterName() {
  const std::string* const name = gni_ClusterName.load(std::memory_order_acquire);
  return name ? name->c_str() : nullptr;
}

int LoadUserTicket() {
  constexpr size_t kMaxPath = 1023;
  const std::string path = Security::GetUserTicketAndKeyFileLocation();
  // A path of 1,023 characters is still accepted; a longer one gives ENOSPC before any file is
  // loaded.
  if (path.size() > kMaxPath) return ENOSPC;
  return Security::GetSecurityInstance()->SetTicketAndKeyFile(path.c_str());
}

std::atomic<RpcThrUpCallFunc*> upCall{nullptr};

// Bridges two signatures: the RPC layer hands over const bytes, while the registered function
// takes a plain pointer.
void CallUp(uint32_t serverIndex, uint64_t binding, uint64_t context, int program, int procedure,
            const uint8_t* msg, int msgLen) {
  upCall.load(std::memory_order_acquire)(serverIndex, binding, context, program, procedure,
                                         const_cast<uint8_t*>(msg), msgLen);
}

// A call or reply of the gateway that is on its way.
struct HostCallWA : SlabWA {
  iovec message = {};
  RespCopyCallbackFunc* copy = nullptr;
  void* copyArg = nullptr;
  CallbackFunc* cb = nullptr;

  // Nothing needs clearing, since Take overwrites the message and the callback. An old copy
  // function may remain after a request, but only SendRequest asks for a raw reply, and it sets
  // the function anew.
  void Reset() {}

  static CWASlab<HostCallWA>& Slab() {
    static auto& slab = *new CWASlab<HostCallWA>("HostRpc", 64);
    return slab;
  }
  static HostCallWA* Take(const iovec& message, CallbackFunc* cb, void* cbarg,
                          CodeLine at = CodeLine::Here()) {
    HostCallWA* const wa = Slab().Allocate();
    wa->dbgInfo.Stamp(at);
    // Copies the descriptor, not the bytes. The caller's iovec may go away, but its buffer must
    // last until the call is done.
    wa->message = message;
    wa->cb = cb;
    wa->cbarg = cbarg;
    return wa;
  }
  // Passes the raw reply to the caller's copy function, with the length first and the caller's
  // argument last.
  static void Copy(void* arg, uint32_t len, const uint8_t* bytes) {
    const auto* const wa = static_cast<HostCallWA*>(arg);
    wa->copy(static_cast<int>(len), const_cast<uint8_t*>(bytes), wa->copyArg);
  }
  static void Done(void* arg, int err) {
    auto* const wa = static_cast<HostCallWA*>(arg);
    CallbackFunc* const cb = wa->cb;
    void* const cbarg = wa->cbarg;
    // Freed before the callback, so a callback that sends again can reuse this work area. What the
    // callback needs was therefore read out first.
    Slab().Free(wa);
    if (cb) cb(cbarg, err);
  }
};

}  // namespace

// The name is published even if security is off or a later step fails, so bindings can carry it in
// those cases too. Without a default cluster the result is ENOENT and nothing is published.
int InitSecurity(bool server) {
  ClusterConfParser clusters(nullptr);
  const char* const cluster = clusters.GetDefaultClusterName();
  if (!cluster) return ENOENT;
  // The copy outlives the local parser. A second call publishes a new string and leaves the old
  // one in place, so pointers from ClusterName stay valid.
  const auto* const name = new std::string(cluster);
  gni_ClusterName.store(name, std::memory_order_release);
  if (!MyClusterOptions().IsSecurityEnabled(name->c_str())) return 0;

  // A server fills in its ticket through SecurityHelper, while a client loads the user's ticket
  // file.
  int err = server ? SecurityHelper::PopulateBrennUtilsTicket() : LoadUserTicket();
  if (err) return err;
  Security& security = *Security::GetSecurityInstance();
  TicketAndKey ticket;
  err = security.GetTicketAndKeyForCluster(ServerKey, name->c_str(), &ticket);
  // The same key is stored under both key types. The first error skips the remaining steps and is
  // returned.
  if (!err) err = security.SetKey(ServerKey, ticket.userkey());
  if (!err) err = security.SetKey(BrennUtilKey, ticket.userkey());
  return err;
}

int InitRpcServer(void* processNm, uint32_t, uint32_t port, uint32_t numThreads, int* progIds,
                  uint32_t numProgIds, uint32_t moduleIdx, bool isClient, RpcThrUpCallFunc* fn) {
  // Stored before CallUp is registered, so that a call arriving at once finds the function.
  upCall.store(fn, std::memory_order_release);
  RpcThr::SetUpCall(fn ? &CallUp : nullptr);
  const int result = RpcThr::InitializeServer({.processName = static_cast<const char*>(processNm),
                                               .port = static_cast<uint16_t>(port),
                                               .clusterName = ClusterName(),
                                               .numThreads = static_cast<int>(numThreads),
                                               .isClient = isClient,
                                               .programs = {progIds, progIds + numProgIds}},
                                              static_cast<int>(moduleIdx));
  // Only negative results are errors, and they are returned as positive numbers: -98 becomes 98,
  // while 0 or 7 becomes 0.
  return result < 0 ? -result : 0;
}

uint64_t GetBinding(void*, uint32_t, ::IpAddr* ips, uint32_t numIps, uint32_t port, uint32_t,
                    bool isSecure, uint32_t, uint32_t flags, uint64_t peerId) {
  RpcBindingRequest request;
  // Before InitSecurity the name is simply left out of the request.
  if (const char* const name = ClusterName()) request.set_clustername(name);
  request.set_port(port);
  for (uint32_t i = 0; i < numIps; ++i) {
    const IpAddr ip = IpOf(ips[i]);
    // Invalid addresses are skipped, so the request may hold fewer than numIps.
    if (ip.valid()) ip.toIPAddress(request.add_ip());
  }
  request.set_issecure(isSecure);
  request.set_peerid(peerId);
  request.set_flags(flags);
  return HandleOf(RpcBinding::GetBindingTo(request));
}

int SendRequest(uint64_t binding, int progId, int procId, bool encryptProtobuf, bool hasRdmaPayload,
                struct iovec* iov, JavaEnvAllocCallback* crf, void* cbarg1, CallbackFunc* cb,
                void* cbarg2) {
  // A refused request is reported by the return value alone; the callback isn't called. The number
  // checks come before the casts to 16 bits, which could otherwise turn a wrong number into
  // another valid one.
  if (!binding || !iov || !crf || !IsRpcNumber(progId) || !IsRpcNumber(procId)) return EINVAL;
  auto* const peer = reinterpret_cast<RpcBinding*>(binding);
  HostCallWA* const wa = HostCallWA::Take(*iov, cb, cbarg2);
  wa->copy = crf;
  wa->copyArg = cbarg1;
  // The call points to the message in the work area, and a raw reply comes back through Copy, so
  // the work area has to last until Done.
  const RpcCall call = {.program = static_cast<uint16_t>(progId),
                        .procedure = static_cast<uint16_t>(procId),
                        .request = {.iov = &wa->message,
                                    .iovlen = 1,
                                    .encryptProtobuf = encryptProtobuf,
                                    .hasRdmaPayload = hasRdmaPayload},
                        .rawReply = &HostCallWA::Copy,
                        .rawReplyArg = wa};
  // With a callback, 0 only means that the call was started, and the outcome goes to the callback.
  // The work area may already be free after this send.
  if (cb) {
    RpcThr::SendRequest(peer, call, &HostCallWA::Done, wa);
    return 0;
  }
  // Without a callback this waits for the reply. Done then just frees the work area, and the error
  // is returned directly.
  const int err = RpcThr::SendRequest(peer, call);
  HostCallWA::Done(wa, err);
  return err;
}

int SendReply(uint64_t binding, uint64_t ctx, struct iovec* ciovec, CallbackFunc* cb, void* cbarg) {
  if (!binding || !ctx || !ciovec) return EINVAL;
  HostCallWA* const wa = HostCallWA::Take(*ciovec, cb, cbarg);
  // The context decides where the reply goes; the binding is only checked for zero. Later errors
  // reach the callback, if there is one, and not the return value.
  RpcThr::SendReply(reinterpret_cast<RpcCallContext*>(ctx), {.iov = &wa->message, .iovlen = 1},
                    &HostCallWA::Done, wa);
  return 0;
}

void InitZELKStats(uint64_t* gniZELKStats) {
  // Set up once, even if several threads call at the same time; later calls return the same
  // counters.
  static Stats* const stats = [] {
    constexpr size_t kSegment = 212104;
    const int key = Stats::GetBrennPort();
    Stats* found = Stats::AttachShm(key, kSegment, StatsProcessIdZELK);
    // Attaching is tried first, so that processes share one segment. With mode 0644 only the owner
    // may write to a segment created here.
    if (!found) found = Stats::CreateShm(key, kSegment, StatsProcessIdZELK, 0644);
    if (!found) found = new Stats();  // for this process only
    serverStats.store(found, std::memory_order_release);
    return found;
  }();
  *gniZELKStats = HandleOf(stats->zelk);
}

}  // namespace vexa::fs
