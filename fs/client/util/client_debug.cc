/*
 * Answers the requests of a debugging tool from the state of a running client. RequestArrived
 * picks a procedure by its number, and Answer parses the request, checks the caller's rights, runs
 * the procedure on a client and sends the reply. The procedures only fill in the reply and return
 * a status, so parsing, rights and sending are handled in one place.
 */
#include "fs/client/util/client_debug.h"

#include <cerrno>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/clientdebug.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

namespace {

using namespace clientdebug;  // NOLINT: the messages of this program

// What the procedures do. The result is the reply's status.

int GetCidInfo(VexClient& client, const GetCidInfoRequest& request, GetCidInfoResponse* reply) {
  return client.cidCache().FillCidInfo(request.cid(), reply) ? 0 : ENOENT;
}

int DoCidCacheRefresh(VexClient& client, const CidCacheRefreshRequest& request,
                      ClientDebugResponse*) {
  return client.cidCache().ResetCidCacheEntry(request.cid()) ? 0 : ENOENT;
}

int DoServerInvalid(VexClient& client, const ServerInvalidRequest& request, ClientDebugResponse*) {
  return client.cidCache().InvalidateServerEntry(request.index()) ? 0 : ENOENT;
}

int GetZuveInfo(VexClient& client, const GetZuveInfoRequest& request, GetZuveInfoResponse* reply) {
  return client.zuve().FillZuveInfo(request.index(), reply) ? 0 : ENOENT;
}

// The reply has no room for the operations, so they go to the trace. Whoever asks wants to see
// them, at whatever level the module is: hence ERROR.
int GetClientWAInfo(VexClient&, const PrintServerRequest&, PrintServerResponse*) {
  // The report isn't tied to the client passed in, but Answer still needs one to get here: in a
  // process without clients nothing is traced and the status is ENOENT.
  for (const LiveOp& op : BaseWASlab::Report()) {
    TRACE(Client, ERROR, "%s: %p for %p, last seen at %s:%d", op.slab.c_str(), op.wa, op.cbarg,
          op.fileName.c_str(), op.lineno);
  }
  return 0;
}

// Request and Reply are deduced from the procedure's signature, so a new procedure needs just a
// function of this form and a case in RequestArrived.
template <typename Request, typename Reply>
void Answer(RpcCallContext* context, uint32_t msgLen, const void* msg,
            int (*procedure)(VexClient&, const Request&, Reply*)) {
  // The callback below captures nothing; all that it uses and produces travels through its one
  // void* argument, hence this struct.
  struct Call {
    int (*procedure)(VexClient&, const Request&, Reply*);
    Request request = {};
    Reply reply = {};
    // The lookups return ENOENT too when they find nothing, so the status alone doesn't tell the
    // two cases apart.
    int status = ENOENT;  // without a client
  } call{procedure};
  if (!call.request.ParseFromArray(msg, static_cast<int>(msgLen))) {
    TRACE(Client, ERROR, "ClientDebug: Unable to parse %s",
          std::string(call.request.GetTypeName()).c_str());
    // Both this failure and missing rights still end in a reply that carries the status. As
    // parsing comes first, a malformed request gets EINVAL whatever the caller's rights.
    call.status = EINVAL;
  } else if (!RpcThr::MayChangeThings(context)) {
    call.status = EPERM;
  } else {
    ClientRegistry::Get().WithAnyClient(
        [](VexClient& client, void* arg) {
          auto* const c = static_cast<Call*>(arg);
          c->status = c->procedure(client, c->request, &c->reply);
        },
        &call);
  }
  // Set last, so that it replaces anything the procedure may have left in this field.
  call.reply.set_status(call.status);
  RpcThr::SendReply(context, {.msg = &call.reply});
}

}  // namespace

void ClientDebugProgram::RequestArrived(RpcBinding*, RpcCallContext* context, uint16_t procedureId,
                                        uint32_t msgLen, const void* msg) {
  switch (procedureId) {
    case CidInfoProc:
      return Answer(context, msgLen, msg, &GetCidInfo);
    case CidCacheRefreshProc:
      return Answer(context, msgLen, msg, &DoCidCacheRefresh);
    case ServerInvalidProc:
      return Answer(context, msgLen, msg, &DoServerInvalid);
    case ZuveInfoProc:
      return Answer(context, msgLen, msg, &GetZuveInfo);
    case GetClientAsyncWAsProc:
      return Answer(context, msgLen, msg, &GetClientWAInfo);
    default:
      TRACE(Client, ERROR, "ClientDebug: Got a request for proc %d", procedureId);
      // There is no reply type for an unknown number, so the call is rejected instead of answered
      // with a status.
      RpcThr::RejectCall(context);
  }
}

void ExportClientDebugProgram() {
  // The initializer of a local static runs once, even if several threads call this together. All
  // servers share the one object, which is never deleted. It is exported to as many servers as
  // exist at the first call.
  static auto* const program = [] {
    auto* const debug = new ClientDebugProgram;
    for (int i = 0; i < RpcThr::numRpcThrServers(); ++i) RpcThr::ExportProgram(debug, i);
    return debug;
  }();
  (void)program;
}

}  // namespace vexa::fs
