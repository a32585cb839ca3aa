#include "fs/client/fileclient/cc/servers/fileserver_call.h"

#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/fileserver_engine.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

constinit thread_local int64_t requestBeganNs = 0;
int64_t RequestBeganNs() { return requestBeganNs; }

namespace {

// The older form of the procedure while the servers don't know the newer one.
uint16_t ProcedureFor(VexClient& client, const CallRoute& route) {
  if (route.oldProcId == 0) return route.procId;
  const bool isReadWrite = route.procId == FileReadMCProc || route.procId == FileWriteMCProc;
  const bool known = isReadWrite ? client.UseMCProc() : client.useSUProc.load();
  return known ? route.procId : route.oldProcId;
}

void TraceSlowCall(const FileServerCall& call, int err) {
  const int threshold = slowOpsTraceThreshold.load(std::memory_order_relaxed);
  if (threshold <= 0 || call.sentMs == 0) return;
  const int64_t took = clk::MonoMs() - call.sentMs;
  if (took < threshold) return;
  TRACE(Client, ERROR, "%s to fileserver %s took %ld ms error %d", call.route.name,
        call.server.binding->GetPeerSockAddr().c_str(), took, err);
}

// The waiting road, for a call whose messages are ready.
int Run(FileServerCall call) {
  VexClient& client = call.client;
  const CallRoute& route = call.route;
  CidCache& cidCache = client.cidCache();
  const SoftTries soft(route.forceSoftMount);
  call.tries.hard = client.mountMode().IsHard();
  requestBeganNs = clk::MonoNs();
  for (;;) {
    call.server = cidCache.GetBinding(route.fid.cid, route.isUpdate, route.forceSoftMount);
    if (!call.server) {
      TRACE(Client, ERROR, "%s GetBinding failed for cid %u, error %d", route.name, route.fid.cid,
            call.server.err);
      cidCache.DumpCidInfo(route.fid.cid);
      return call.server.err;
    }
    if (const int err = call.Aim()) return err;
    int err = EAGAIN;  // a server that is known to be down isn't asked
    if (!call.server.markedDown) {
      const RpcCall message = call.Message();
      call.Sent();
      err = RpcThr::SendRequest(call.server.binding, message);
      ClientStatsRpcEnd(route.progId, call.procId);
    }
    Verdict verdict = call.Judge(err);
    if (verdict.repair == Repair::kReportServer) {
      const int result = cidCache.ReportNodeFailure(route.fid.cid, call.server);
      verdict = JudgeReport(call.outcome, result, &call.tries);
    } else if (verdict.repair == Repair::kRefreshTable) {
      VexClntFileAttr attr;
      if (GetAttr(client, route.fid, &attr, true) != 0) return verdict.error;
    } else {
      call.Repair(verdict);
    }
    if (!verdict.again) return verdict.error;
    if (!verdict.delay.IsZero()) clk::SleepMs(verdict.delay.Draw());
  }
}

}  // namespace

// ---- One try

int FileServerCall::Aim() {
  procId = ProcedureFor(client, route);
  payload = {.procId = procId};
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
  return call;
}

void FileServerCall::Sent() {
  if (slowOpsTraceThreshold.load(std::memory_order_relaxed) > 0) {
    sentMs = clk::MonoMs();
  }
  ClientStatsRpcStart(route.progId, procId);
}

Verdict FileServerCall::Judge(int rpcError) {
  outcome = {.rpcError = rpcError,
             .status = rpcError ? 0 : status(*reply),
             .progId = route.progId,
             .procId = procId,
             .isUpdate = route.isUpdate,
             .hasTableInode = route.hasTableInode};
  const int err = rpcError ? rpcError : outcome.status;
  TraceSlowCall(*this, err);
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
    TRACE(Client, ERROR, "rpc to %s failed with err %d, %u.%u fid %u.%u.%u upd %d",
          server.binding->GetPeerSockAddr().c_str(), rpcError, route.progId, procId, route.fid.cid,
          route.fid.cinum, route.fid.uniq, route.isUpdate);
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

void FileServerCall::Repair(const Verdict& verdict) {
  CidCache& cidCache = client.cidCache();
  switch (verdict.repair) {
    case Repair::kRemoveServer:
      cidCache.RemoveServer(route.fid.cid, server.serverId, false);
      break;
    case Repair::kMarkEnodev:
      cidCache.HandleEnodevForCid(route.fid.cid, server.serverId, route.isUpdate);
      break;
    case Repair::kDropContainer:
      cidCache.RemoveEntryForCid(route.fid.cid);
      break;
    case Repair::kNone:
    case Repair::kReportServer:
    case Repair::kRefreshTable:
      break;
  }
}

// ---- Calls that wait

int CallFileServer(VexClient& client, const CallRoute& route, const MessageLite& request,
                   MessageLite* reply, int (*status)(const MessageLite& reply)) {
  return Run({client, route, request, reply, status});
}

int CallFileServer(VexClient& client, FileServerOp* op) {
  std::optional<ActAs> user;
  if (op->user) user.emplace(op->user);
  int err = FileServerEngine::Prepare(op, client);
  if (err == 0) err = Run(FileServerEngine::CallOf(op, client));
  return FileServerEngine::Finish(op, client, err);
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
      TRACE(Client, ERROR, "failed response from %s for rpc %u.%u err %d numTries %d",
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
