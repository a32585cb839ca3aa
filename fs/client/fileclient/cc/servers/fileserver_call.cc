#include "fs/client/fileclient/cc/servers/fileserver_call.h"

#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/fileserver_engine.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

namespace {

// The older form of the procedure while the servers don't know the newer one.
uint16_t ProcedureFor(VexClient& client, const CallRoute& route) {
  if (route.oldProcId == 0) return route.procId;
  const bool isReadWrite = route.procId == FileReadMCProc || route.procId == FileWriteMCProc;
  const bool known = isReadWrite ? client.UseMCProc() : client.useSUProc.load();
  return known ? route.procId : route.oldProcId;
}

int Send(FileServerCall* call) {
  if (call->server.markedDown) return EAGAIN;  // one that is known to be down isn't asked
  const RpcCall message = call->Message();
  call->Sent();
  const int err = RpcThr::SendRequest(call->server.binding, message);
  ClientStatsRpcEnd(call->route.progId, call->procId);
  return err;
}

// The waiting road, for a call whose messages are ready.
int Run(FileServerCall call) {
  const SoftTries soft(call.route.IsSoft());
  call.tries.hard = call.client.mountMode().IsHard();
  for (;;) {
    Verdict verdict;
    if (!call.FindServer()) {
      verdict = call.NoServer();
    } else if (const int err = call.Aim()) {
      return err;
    } else {
      verdict = call.Repair(call.Judge(Send(&call)));
    }
    if (!verdict.again) return verdict.error;
    if (!verdict.delay.IsZero()) clk::SleepMs(verdict.delay.Draw());
  }
}

}  // namespace

// ---- One try

// Also without its master: what a snapshot or a mirror holds doesn't change.
bool FileServerCall::IsServedByAny() const {
  return !route.isUpdate && client.cidCache().IsSnapOrMirror(route.fid.cid);
}

bool FileServerCall::TryFindServer() {
  CidCache& cidCache = client.cidCache();
  if (route.replica >= 0) {
    server = {.err = EINPROGRESS};
    return false;
  }
  server = cidCache.TryGetBinding(route.fid.cid, needsMaster);
  if (server.err == EINPROGRESS && needsMaster && IsServedByAny()) {
    needsMaster = false;
    server = cidCache.TryGetBinding(route.fid.cid, false);
  }
  return static_cast<bool>(server);
}

bool FileServerCall::FindServer() {
  CidCache& cidCache = client.cidCache();
  const uint32_t cid = route.fid.cid;
  if (route.replica >= 0) {
    server = cidCache.GetReplica(cid, route.replica);
    return static_cast<bool>(server);
  }
  if (needsMaster && !route.isUpdate) {
    if (TryFindServer()) return true;
    // Whoever has the container, its location tells what it is.
    server = cidCache.GetBinding(cid, false, route.forceSoftMount);
    if (!server) return false;
    needsMaster = !IsServedByAny();
    if (!needsMaster) return true;
  }
  server = cidCache.GetBinding(cid, needsMaster, route.forceSoftMount);
  return static_cast<bool>(server);
}

Verdict FileServerCall::NoServer() {
  if (route.hasOnlyCopy && IsOutOfRoom(server.err)) {
    return JudgeReply({.rpcError = server.err, .hasOnlyCopy = true}, &tries);
  }
  TRACE(Client, ERROR, "%s GetBinding failed for cid %u, error %d", route.name, route.fid.cid,
        server.err);
  client.cidCache().DumpCidInfo(route.fid.cid);
  if (route.hasNoServer) *route.hasNoServer = true;
  return {.error = server.err};
}

int FileServerCall::Aim() {
  procId = ProcedureFor(client, route);
  payload = {.procId = procId};
  sentNs = 0;
  return op ? FileServerEngine::PrepareTry(op, client, server, &payload) : 0;
}

RpcCall FileServerCall::Message() {
  reply->Clear();
  RpcCall call;
  call.program = route.progId;
  call.procedure = payload.localTransfer ? procId | kNeverTimeOut : procId;
  call.request = {.msg = &request,
                  .iov = payload.out,
                  .iovlen = payload.numOut,
                  .encryptProtobuf = payload.encryptMessages,
                  .hasRdmaPayload = payload.hasRdmaPayload};
  call.reply = reply;
  call.setupIov = payload.receive;
  call.setupIovArg = payload.receiveArg;
  call.lent = std::move(payload.lent);
  call.timeoutMs = route.timeoutMs;
  return call;
}

RequestTrace FileServerCall::Trace() const {
  return {.name = route.name,
          .service = "fileserver",
          .progId = route.progId,
          .procId = procId,
          .fid = route.fid};
}

void FileServerCall::Sent() {
  sentNs = Trace().Sent(server.binding);
  ClientStatsRpcStart(route.progId, procId);
}

Verdict FileServerCall::Judge(int rpcError) {
  const int err = rpcError ? rpcError : status(*reply);
  if (err && needsMaster) needsMaster = !IsServedByAny();
  outcome = {.rpcError = rpcError,
             .status = rpcError ? 0 : err,
             .progId = route.progId,
             .procId = procId,
             .isUpdate = needsMaster,
             .hasTableInode = route.refreshTable != nullptr,
             .hasOnlyCopy = route.hasOnlyCopy,
             .staleIsAnswer = route.staleIsAnswer};
  Trace().Answered(server.binding, sentNs, err);
  if (op) {
    int result = err;
    switch (FileServerEngine::Inspect(op, client, outcome, &result)) {
      case FileServerEngine::Next::kAgain:
        return {.again = true, .error = result};
      case FileServerEngine::Next::kDone:
        return {.error = result};
      case FileServerEngine::Next::kJudge:
        break;
    }
  }
  if (rpcError && tries.count == 0 && !route.forceSoftMount) {
    TRACE(Client, ERROR, "rpc to %s failed with err %s(%d), %u.%u fid %u.%u.%u upd %d",
          server.binding->GetPeerSockAddr().c_str(), STRERROR(rpcError), rpcError, route.progId,
          procId, route.fid.cid, route.fid.cinum, route.fid.uniq, route.isUpdate);
  }
  // Nobody may be left who wants to wait for ever.
  if (!client.mountMode().IsHard()) tries.hard = false;
  const Verdict verdict = JudgeReply(outcome, &tries);
  switch (verdict.unsupported) {
    case Unsupported::kNothing:
      break;
    case Unsupported::kReadWriteMC:
      client.ClearUseMCProc();
      break;
    case Unsupported::kSuperUser:
      client.useSUProc = false;
      break;
    case Unsupported::kRdma:
      client.supportRdmaTransport = false;
      break;
  }
  return verdict;
}

Verdict FileServerCall::Repair(const Verdict& verdict) {
  CidCache& cidCache = client.cidCache();
  switch (verdict.repair) {
    case Repair::kRemoveServer:
      cidCache.RemoveServer(route.fid.cid, server.serverId, false);
      break;
    case Repair::kMarkEnodev:
      cidCache.HandleEnodevForCid(route.fid.cid, server.serverId, outcome.isUpdate);
      break;
    case Repair::kDropContainer:
      cidCache.RemoveEntryForCid(route.fid.cid);
      break;
    case Repair::kReportServer:
      return JudgeReport(outcome, cidCache.ReportNodeFailure(route.fid.cid, server), &tries);
    case Repair::kRefreshTable:
      if (route.refreshTable(route.table) != 0) return {.error = verdict.error};
      break;
    case Repair::kNone:
      break;
  }
  return verdict;
}

// ---- Calls that wait

int CallFileServer(VexClient& client, const CallRoute& route, const MessageLite& request,
                   MessageLite* reply, int (*status)(const MessageLite& reply)) {
  return Run({client, route, request, reply, status});
}

int FileServerOp::Wait(VexClient& client) {
  std::optional<ActAs> actAs;
  if (user) actAs.emplace(user);
  int err = FileServerEngine::Prepare(this, client);
  if (err == 0) err = Run(FileServerEngine::CallOf(this, client));
  return FileServerEngine::Finish(this, client, err);
}

int MakeRpcBindingCall(RpcBinding* server, uint16_t progId, uint16_t procId,
                       const MessageLite& request, MessageLite* reply,
                       int (*status)(const MessageLite& reply)) {
  constexpr int kTries = 3;
  for (int tries = 1;; ++tries) {
    int err = RpcThr::SendRequest(
        server,
        {.program = progId, .procedure = procId, .request = {.msg = &request}, .reply = reply});
    if (err == 0) err = status(*reply);
    const bool isBusy = err == EAGAIN || err == ErrServerRetry || err == ErrServerBusy;
    if (err && (!isBusy || tries == kTries)) {
      TRACE(Client, ERROR, "Received error response from %s to rpc %u.%u err %d numTries %d",
            server->GetPeerSockAddr().c_str(), progId, procId, err, tries);
    }
    if (!isBusy || tries == kTries) return err;
    clk::SleepMs(GatewayBackoffSecs(tries) * 1000);
  }
}

int GetBrennCpuQid(const Fid& fid) {
  const uint32_t queues = VexaThreadPool::NumFileServerQueues();
  return GlobalDispatch::CpuQ_DBHelper1 + static_cast<int>((fid.cid + fid.cinum) % queues);
}

}  // namespace vexa::fs
