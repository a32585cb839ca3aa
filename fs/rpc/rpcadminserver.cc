// The program with which operators inspect a running process: they list connections and incoming
// calls, drop the connections to a host, make the log of the RPC layer more verbose, and stop the
// process. Any peer may ask; only root and the process's own user may change anything.
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "fs/proto/programs.h"
#include "fs/proto/rpcadmin.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/framereader.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

constexpr int kMaxConnectionsInReply = 1000;
constexpr int kDefaultContextsInReply = 1000;
constexpr int kMaxContextsInReply = 50000;  // a message has no room for more than twice as many
// For one caller: each takes memory until the caller reads it.
constexpr int kMaxListingsAtOnce = 16;
// Counted from the first page; later pages don't extend it. Meanwhile a request for a new listing
// gets EAGAIN, so a longer time blocks other callers, and a shorter one makes slow callers start
// over.
constexpr uint64_t kHoldListingMs = 2000;
constexpr size_t kMaxServiceName = 15;

// One call, from its arrival until the answer was sent.
template <typename RequestType, typename ResponseType>
struct AdminCall {
  using Request = RequestType;

  RpcBinding* binding;
  RpcCallContext* context;
  Request request = {};
  ResponseType response = {};
  // Used twice in a row, by the function that collects the response and then by the reply, so
  // Reply must wait until the collecting has ended.
  RpcWorkArea wa = {};

  // Gives the call away: `sent` has to free it once the answer is out, so a handler must not touch
  // it afterwards. The status travels inside the response, so a refusal such as EPERM is an
  // ordinary reply.
  void Reply(int status, DispatchCallback sent = &Delete) {
    response.set_status(status);
    binding->SendReply(context, {.msg = &response}, sent, this, &wa);
  }
  // The completion of the function that collects the response.
  static void Done(void* call, int err) { static_cast<AdminCall*>(call)->Reply(err); }
  static void Delete(void* call, int) { delete static_cast<AdminCall*>(call); }
};

using TraceCall = AdminCall<RpcTraceRequest, RpcTraceResponse>;
using BindingsCall = AdminCall<QueryBindingsRequest, QueryBindingsResponse>;
using RemoveCall = AdminCall<RemoveBindingRequest, RemoveBindingResponse>;
using ContextsCall = AdminCall<QueryContextsRequest, QueryContextsResponse>;
using ShutdownCall = AdminCall<RpcShutdownRequest, RpcShutdownResponse>;
using RdmaInfoCall = AdminCall<RdmaDumpServerInfoRequest, RdmaDumpServerInfoResponse>;
using RdmaListCall = AdminCall<RdmaListEndPointRequest, RdmaListEndPointResponse>;

template <typename Request>
IpAddr HostOf(const Request& request) {
  IpAddr host;
  if (request.has_host()) {
    host.CopyFrom(static_cast<uint32_t>(request.host()));
  } else if (request.has_hostipaddr()) {
    host.CopyFrom(request.hostipaddr());
  }
  return host;
}

// Copies at most one page, from index `start`. Of 2500 connections, start 1000 gives 1000 to 1999
// and the next start, 2000; that one gives the last 500 and a false hasmore. Beyond the end, the
// clamp turns the negative rest into 0, so start 3000 gives an empty last page. Callers have to
// refuse a negative start.
void CopyNumConnections(const QueryBindingsResponse& listing, int start,
                        QueryBindingsResponse* page) {
  const int count = listing.connections_size();
  const int end = start + std::clamp(count - start, 0, kMaxConnectionsInReply);
  for (int i = start; i < end; ++i) *page->add_connections() = listing.connections(i);
  page->set_hasmore(end < count);
  if (end < count) page->set_start(end);
}

// Runs on the server thread.
class RpcAdminServer : public RpcProgram {
 public:
  explicit RpcAdminServer(RpcServer& server)
      : RpcProgram(RpcAdminServerProgramId), server_(server) {}

  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedureId,
                      uint32_t msgLen, const void* msg) override {
    // The type of the call is deduced from the handler's parameter, so a new procedure needs only
    // a handler and a case. Each handler must bring about exactly one Reply, because that is what
    // frees the call.
    const auto serve = [&]<typename Call>(void (RpcAdminServer::*handler)(Call*),
                                          const char* name) {
      auto* const call = new Call{.binding = binding, .context = context};
      if (call->request.ParseFromArray(msg, static_cast<int>(msgLen))) {
        (this->*handler)(call);
      } else {
        RPCLOG(1, "rpcadmin: Unable to parse %s request\n", name);
        call->Reply(EINVAL);
      }
    };
    switch (procedureId) {
      case TraceLevelProc:
        return serve(&RpcAdminServer::DoTraceLevelProc, "trace level proc");
      case QueryBindingProc:
        return serve(&RpcAdminServer::QueryBindingsProc, "query bindings proc");
      case RemoveIpFromBindingProc:
        return serve(&RpcAdminServer::RemoveBindingProc, "remove binding proc");
      case QueryContextProc:
        return serve(&RpcAdminServer::QueryContextsServe, "query bindings proc");
      case RpcShutdownProc:
        return serve(&RpcAdminServer::ShutdownServe, "Shutdownproc");
      case RdmaDumpServerInfoProc:
        return serve(&RpcAdminServer::RdmaDumpServerInfoServe, "rdma dump server info proc");
      case RdmaListEndPointProc:
        return serve(&RpcAdminServer::RdmaListEndPointServe, "rdma list end point proc");
      default:
        RPCLOG_RARELY("rpcadmin: Got a request for proc %d", procedureId);
        binding->RejectCall(context);
    }
  }

 private:
  // A negative level only asks, which any peer may do. The reply carries the level in force
  // afterwards, so a caller refused with EPERM still learns the unchanged one.
  void DoTraceLevelProc(TraceCall* call) {
    const int32_t level = call->request.level();
    const bool may = level < 0 || server_.MayChangeThings(*call->context);
    if (level >= 0 && may) rpcLogLevel = static_cast<uint16_t>(level);
    call->response.set_level(rpcLogLevel);
    call->Reply(may ? 0 : EPERM);
  }

  void QueryBindingsProc(BindingsCall* call);
  void SendNewListing(BindingsCall* call);
  static void ForgetListing(void* self, int) {
    auto* const server = static_cast<RpcAdminServer*>(self);
    server->listing_.Clear();
    server->listingState_ = Free;
  }

  void RemoveBindingProc(RemoveCall* call) {
    if (!server_.MayChangeThings(*call->context)) return call->Reply(EPERM);
    const IpAddr host = HostOf(call->request);
    RPCLOG(0, "rpcadmin: remove connection to %s \n", host.toString().c_str());
    RpcBinding::RemoveConnFromBinding(host, server_.moduleIdx(), &RemoveCall::Done, call,
                                      &call->wa);
  }

  // The count is only compared and guards no other data, so a relaxed load is enough. At 16 the
  // request is still served, at 17 it gets EAGAIN.
  static bool AsksTooMuch(const RpcBinding& binding) {
    return binding.callers_.load(std::memory_order_relaxed) > kMaxListingsAtOnce;
  }

  // A count of 0 asks for the default of 1000, and 60000 is cut to 50000. No listing is kept here
  // as it is for connections, so each request is answered on its own.
  void QueryContextsServe(ContextsCall* call) {
    if (AsksTooMuch(*call->binding)) return call->Reply(EAGAIN);
    const int start = call->request.start();
    const int count = call->request.count();
    if (start < 0 || count < 0) return call->Reply(EINVAL);
    RpcCallContext::QueryContexts(
        start, count == 0 ? kDefaultContextsInReply : std::min(count, kMaxContextsInReply),
        server_.moduleIdx(), &call->response, &ContextsCall::Done, call, &call->wa);
  }

  void ShutdownServe(ShutdownCall* call);
  int ShutdownError(const ShutdownCall& call);

  void RdmaDumpServerInfoServe(RdmaInfoCall* call) {
    if (!g_RdmaHelper->DumpServerInfoFunc) return call->Reply(EOPNOTSUPP);
    g_RdmaHelper->DumpServerInfoFunc(call->binding, call->request, &call->response,
                                     &RdmaInfoCall::Done, call, &call->wa);
  }
  void RdmaListEndPointServe(RdmaListCall* call) {
    if (!g_RdmaHelper->ListEndPointFunc) return call->Reply(EOPNOTSUPP);
    g_RdmaHelper->ListEndPointFunc(call->binding, call->request, &call->response,
                                   &RdmaListCall::Done, call, &call->wa);
  }

  RpcServer& server_;

  // A listing that is too long for one reply is kept for a moment, while its caller asks for the
  // other pages. Until then, other callers can't get a new listing.
  enum { Free, Collecting, Held } listingState_ = Free;
  // Filled while Collecting and read while Held. It must not be cleared during the collecting,
  // because QueryBindings was given its address.
  QueryBindingsResponse listing_;
  // One is enough: the timer starts only on the way to Held, and no new listing can begin until it
  // has fired and set Free.
  GlobalDispatchWA timerWA_;
};

static bool OwnsProcess(uint32_t uid) { return uid == 0 || uid == geteuid(); }

void RpcAdminServer::QueryBindingsProc(BindingsCall* call) {
  if (AsksTooMuch(*call->binding)) return call->Reply(EAGAIN);
  const QueryBindingsRequest& request = call->request;
  // Any other start asks for a page of the held listing, whoever had it collected; the request's
  // host, verbose and clearerrors then have no effect. If a positive start gets EINVAL, no listing
  // is held and the caller must begin again at 0.
  if (request.start() != 0) {
    if (listingState_ != Held || request.start() < 0) return call->Reply(EINVAL);
    CopyNumConnections(listing_, request.start(), &call->response);
    return call->Reply(0);
  }
  if (listingState_ != Free) return call->Reply(EAGAIN);
  // Set before the collecting starts, so that a request arriving meanwhile gets EAGAIN and doesn't
  // write into the same listing_.
  listingState_ = Collecting;
  const auto collected = [](void* arg, int) {
    auto* const call = static_cast<BindingsCall*>(arg);
    static_cast<RpcAdminServer*>(call->context->program)->SendNewListing(call);
  };
  RpcBinding::QueryBindings(
      {.host = HostOf(request), .verbose = request.verbose(), .clearErrors = request.clearerrors()},
      server_.moduleIdx(), &listing_, collected, call, &call->wa);
}

void RpcAdminServer::SendNewListing(BindingsCall* call) {
  // The page is copied first, because ForgetListing empties listing_.
  CopyNumConnections(listing_, 0, &call->response);
  if (listing_.connections_size() < kMaxConnectionsInReply) {
    ForgetListing(this, 0);
  } else {
    listingState_ = Held;
    GlobalDispatch::AddTimed(kHoldListingMs, &ForgetListing, this, 0, &timerWA_);
  }
  call->Reply(0);
}

void RpcAdminServer::ShutdownServe(ShutdownCall* call) {
  // Runs after the answer was sent, so that the process doesn't end before its caller is told. It
  // takes the place of Delete, and frees a refused call through the unique_ptr.
  const auto sent = [](void* arg, int) {
    const std::unique_ptr<ShutdownCall> call(static_cast<ShutdownCall*>(arg));
    if (call->response.status() == 0) {
      RPCLOG(0, "STOPPING the %s process on ShutdownProc\n", call->request.servicename().c_str());
    }
    // _exit flushes no stdio buffers, so without this the line above could be lost.
    fflush(GetRpcLogStream());
    if (call->response.status() == 0) _exit(0);
  };
  call->Reply(ShutdownError(*call), sent);
}

// Only root and the process's own user may do that, and only on this host.
int RpcAdminServer::ShutdownError(const ShutdownCall& call) {
  const RpcCallContext& context = *call.context;
  const std::string& service = call.request.servicename();
  if (!context.validCreds) {
    RPCLOG_RARELY("rpcadmin failing shutdown: credentials are missing");
    return EINVAL;
  }
  // Stricter than MayChangeThings, which can let callers on this host through without security.
  if (!context.isSecure) {
    RPCLOG_RARELY("rpcadmin failing shutdown: not a secure cluster");
    return EINVAL;
  }
  if (!call.request.has_servicename()) {
    RPCLOG_RARELY("rpcadmin failing shutdown: service name is missing");
    return EINVAL;
  }
  // A request that reached the wrong process stops here. A process whose name has more than 15
  // characters can't be stopped this way, since even a matching name is refused.
  if (service.size() > kMaxServiceName || service != RpcServer::GetProcessName()) {
    RPCLOG_RARELY("rpcadmin failing shutdown: service name mismatch %s %s", service.c_str(),
                  RpcServer::GetProcessName().c_str());
    return EINVAL;
  }
  // An absent uid would read as the field's default, which is 0, so root, unless the proto names
  // another.
  if (!context.creds->has_uid()) {
    RPCLOG_RARELY("rpcadmin failing shutdown: uid is missing in creds");
    return EINVAL;
  }
  const uint32_t uid = context.creds->uid();
  if (!OwnsProcess(uid)) {
    RPCLOG_RARELY("rpcadmin failing shutdown: uid %u is not allowed", uid);
    return EPERM;
  }
  // Being root isn't enough from elsewhere. A binding marked kRpcExternal is refused even if its
  // address is local.
  if (!server_.IsOnThisHost(context) || (call.binding->flags_ & kRpcExternal)) {
    const RpcSocket* const socket = context.conn->socket_;
    RPCLOG_RARELY("rpcadmin failing shutdown: non local request %s",
                  PeerText(socket ? socket->fd : -1).c_str());
    return EINVAL;
  }
  return 0;
}

}  // namespace

// Uses the socket's address, because callers can claim any other.
bool RpcServer::IsOnThisHost(const RpcCallContext& context) const {
  if (context.localWA) return true;
  // The connection may have been closed meanwhile, and may now serve another caller.
  if (context.conn->myConnId_ != context.myConnId) return false;
  const RpcSocket* const socket = context.conn->socket_;
  IpAddr ip;
  uint16_t port = 0;
  return socket && GetPeer(socket->fd, &ip, &port) && (ip.isLoopBack() || addresses_.IsLocalIP(ip));
}

// Without security, callers can't prove their identity. In a secure cluster, only those by ONC
// don't, and any user of this host can be one.
bool RpcServer::MayChangeThings(const RpcCallContext& context) const {
  // Where partOfSecureCluster is set, a call without security is refused even from this host,
  // unless it has a localWA.
  if (!context.isSecure) {
    return context.localWA || (!partOfSecureCluster && IsOnThisHost(context));
  }
  // Here the uid decides and the caller's host doesn't matter. validCreds has to be tested before
  // creds is read.
  return context.validCreds && context.creds->has_uid() && OwnsProcess(context.creds->uid());
}

// The program keeps a reference, so `server` has to outlive it.
std::unique_ptr<RpcProgram> NewRpcAdminServer(RpcServer& server) {
  return std::make_unique<RpcAdminServer>(server);
}

}  // namespace vexa::fs
