/*
 * Connects the RPC layer to the RDMA transport through a table of function pointers, which
 * InitRdmaHelper fills when the environment and the libraries allow it. Calls that change a
 * binding's connections are packed into an EndPointOp and run on queue 28 of the server's
 * instance, so they return before the change is made. Questions about the state are answered at
 * once from atomics of the endpoint. GetRdmaAccessInfo also runs in the caller's thread and keeps
 * a serialized copy in the binding for the frames that follow.
 */
#include "fs/rpc/rdma/helper.h"

#include <time.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "fs/proto/rdma.pb.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {

bool g_UseStdErrForTrace = false;
int g_TraceLevel = 0;

// True when the line is wanted; then only its beginning has been written, and the caller adds the
// text.
bool StartRdmaTraceLine(TraceLevel level, int line) {
  if (g_TraceLevel < static_cast<int>(level)) return false;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm t;
  localtime_r(&now.tv_sec, &t);
  // The fraction has four digits, in tenths of a millisecond: 123456789 ns give 1234. Adding an
  // unsigned number makes the fields of `tm` fit %u.
  fprintf(stderr, "%04u-%02u-%02u %02u:%02u:%02u,%04lu :%4u ", t.tm_year + 1900u, t.tm_mon + 1u,
          t.tm_mday + 0u, t.tm_hour + 0u, t.tm_min + 0u, t.tm_sec + 0u,
          static_cast<unsigned long>(now.tv_nsec / 100'000), static_cast<unsigned>(line));
  return true;
}

void InitRdmaHelper(bool useStdErrForTrace) {
  const char* const wanted = getenv("VEXA_RDMA_SUPPORT");
  // Unless the variable is set to something other than "false", the table stays as it is.
  if (!wanted || strcmp(wanted, "false") == 0) return;
  RdmaHelper& table = *g_RdmaHelper;
  using H = RdmaServerHelper;
  // These two are entered before the libraries are bound, so reports can be asked for even where
  // the libraries can't be loaded.
  table.DumpServerInfoFunc = &H::DumpServerInfo;
  table.ListEndPointFunc = &H::ListEndPoint;
  if (!BindRdmaLibraries()) return;
  table.InitRdmaServerFunc = &H::InitRdmaServer;
  table.GetRdmaServerFunc = &H::GetRdmaServer;
  table.RegisterMemoryFunc = &RdmaServer::RegisterMemory;
  table.GetRdmaMemoryFunc = &RdmaServer::GetMemory;
  table.AddRdmaConnectionFunc = &H::AddRdmaConnection;
  table.RemoveRdmaConnectionFunc = &H::RemoveRdmaConnection;
  table.RdmaConnectFunc = &H::RdmaConnect;
  table.RdmaDisconnectFunc = &H::RdmaDisconnect;
  table.SetRdmaAccessInfoFunc = &H::SetRdmaAccessInfo;
  table.GetRdmaAccessInfoFunc = &H::GetRdmaAccessInfo;
  table.RdmaReadFunc = &H::RdmaRead;
  table.RdmaWriteFunc = &H::RdmaWrite;
  table.IsRdmaReadyFunc = &H::IsRdmaReady;
  table.RdmaEndPointInfoFunc = &H::RdmaEndPointInfo;
  table.PrepareRdmaIovecsFunc = &H::PrepareRdmaIovecs;
  table.OncSendRdmaReplyFunc = &H::OncSendRdmaReply;
  table.OncSendRdmaReadFunc = &H::OncSendRdmaRead;
  table.OncSendRdmaErrReplyFunc = &H::OncSendRdmaErrReply;
  table.RdmaServerPortFunc = &H::RdmaServerPort;
  table.isRdmaLibrariesLoaded = true;

  g_TraceLevel = 0;
  g_UseStdErrForTrace = useStdErrForTrace;
  if (const char* const level = getenv("VEXA_RDMA_TRACE_LEVEL")) {
    fprintf(stderr, "Env VEXA_RDMA_TRACE_LEVEL set to %s\n", level);
    fflush(stderr);
    // Text that doesn't begin with a number gives 0, the same as without the variable.
    g_TraceLevel = static_cast<int>(strtol(level, nullptr, 10));
  }
}

void RdmaServerHelper::InitRdmaServer(int iid, int serverId, uint64_t hostId, const uint32_t* ips,
                                      int numIps, const rpc_rdma_attrs* attrs) {
  RdmaServer::Start(iid, serverId, hostId, ips, numIps, *attrs);
}

RdmaServer* RdmaServerHelper::GetRdmaServer(int iid, int serverId) {
  return RdmaServer::Get(iid, serverId);
}

uint16_t RdmaServerHelper::RdmaServerPort(const RdmaServer* server) { return server->rdmaPort; }

// ================ A binding's connections
//
// Their records belong to queue 28, so everything that changes them goes there, in the order in
// which it was asked for.

namespace {

// A request on its way to queue 28, which deletes it after running it. Modify fills `to` and
// `run`, SetRdmaAccessInfo fills `info`. The binding and the connection are held as plain
// pointers, so they have to exist until then.
struct EndPointOp {
  RdmaServer* server;
  RpcBinding* binding;
  RdmaDestination to;
  void (RdmaEndPoint::*run)(RdmaServer* server, const RdmaDestination& to);
  RdmaAccessInfo info;
  GlobalDispatchWA globalWA;
};

// Null when the binding has nothing to do with RDMA.
RdmaServer* ServerOf(const RpcBinding& binding) {
  if (binding.rdmaPort_.load(std::memory_order_relaxed) == 0) return nullptr;
  return RdmaServer::Get(binding.iid_, binding.moduleIdx_, binding.isRdmaOnc_);
}

void Post(EndPointOp* op, DispatchCallback run) {
  // The instance is the server's, not the caller's, since the records belong to the queue 28 of
  // that instance.
  GlobalDispatch::ExecuteAtInstance(op->server->iid, GlobalDispatch::CpuQ_Rdma, run, op, 0,
                                    &op->globalWA);
}

// Looks up the server and the peer's address in the caller's thread, so that the operation applies
// to the destination as it was when asked for, even if the slot is reused before queue 28 gets to
// it.
void Modify(RpcConnection* conn, void (RdmaEndPoint::*run)(RdmaServer*, const RdmaDestination&)) {
  RpcBinding* const binding = conn->binding_;
  RdmaServer* const server = ServerOf(*binding);
  // An IPv6 peer has no address that RDMA could connect to.
  if (!server || conn->ip_.family() != IPV4) return;
  auto* const op = new EndPointOp{};
  op->server = server;
  op->binding = binding;
  op->to = {
      conn,
      conn->slotNumber_.load(std::memory_order_relaxed),
      {conn->ip_.ipv4(), binding->rdmaPort_.load(std::memory_order_relaxed), binding->peerId_}};
  op->run = run;
  Post(op, [](void* arg, int) {
    auto* const op = static_cast<EndPointOp*>(arg);
    (RdmaEndPoint::Of(op->binding)->*op->run)(op->server, op->to);
    delete op;
  });
}

}  // namespace

void RdmaServerHelper::AddRdmaConnection(RpcConnection* conn) {
  Modify(conn, &RdmaEndPoint::AddDestination);
}

void RdmaServerHelper::RemoveRdmaConnection(RpcConnection* conn) {
  Modify(conn, &RdmaEndPoint::RemoveDestination);
}

void RdmaServerHelper::RdmaConnect(RpcConnection* conn) { Modify(conn, &RdmaEndPoint::Connect); }

void RdmaServerHelper::RdmaDisconnect(RpcConnection* conn) {
  Modify(conn, &RdmaEndPoint::RdmaDisconnect);
}

void RdmaServerHelper::SetRdmaAccessInfo(RpcBinding* binding, const RdmaAccessInfo* info) {
  RdmaServer* const server = ServerOf(*binding);
  if (!server) return;
  auto* const op = new EndPointOp{};
  op->server = server;
  op->binding = binding;
  // A copy, because the caller gets control back before queue 28 reads it.
  op->info = *info;
  Post(op, [](void* arg, int) {
    auto* const op = static_cast<EndPointOp*>(arg);
    RdmaEndPoint::Of(op->binding)->SetRdmaAccessInfo(op->info);
    delete op;
  });
}

// The same news is repeated over several frames. The first call takes it from the endpoint, along
// with the number of further frames, and stores it as text; later calls replay that text. If the
// number is 2, the next two calls replay it and the third asks the endpoint again. The binding's
// number and text have no lock here, so calls for the same binding mustn't overlap.
void RdmaServerHelper::GetRdmaAccessInfo(RpcBinding* binding, RdmaAccessInfo* info) {
  info->Clear();
  if (binding->sendAccessInfo_ > 0) {
    --binding->sendAccessInfo_;
    (void)info->ParseFromString(binding->rdmaAccessInfo_);
    return;
  }
  RdmaEndPoint* const ep = binding->rdmaEndPoint_.load(std::memory_order_acquire);
  // A cheap look without the lock, as this is the usual case. News that arrives just afterwards
  // goes with a later frame.
  if (!ep || !ep->HasNews()) return;
  ep->TakeRdmaAccessInfo(info, &binding->sendAccessInfo_);
  info->SerializeToString(&binding->rdmaAccessInfo_);
}

// Gives the number of outgoing connections that the peer can use, and 0 as long as the binding has
// no endpoint. It may be out of date by the time the caller acts on it.
int RdmaServerHelper::IsRdmaReady(RpcBinding* binding) {
  const RdmaEndPoint* const ep = binding->rdmaEndPoint_.load(std::memory_order_acquire);
  return ep ? ep->connected.load(std::memory_order_relaxed) : 0;
}

// Leaves `info` untouched when there is no endpoint. The three numbers are read one after another,
// so they needn't belong to the same moment.
int RdmaServerHelper::RdmaEndPointInfo(RpcBinding* binding, RdmaEPInfo* info) {
  const RdmaEndPoint* const ep = binding->rdmaEndPoint_.load(std::memory_order_acquire);
  if (!ep) return ENOENT;
  info->inBytes = ep->inBytes.load(std::memory_order_relaxed);
  info->outBytes = ep->outBytes.load(std::memory_order_relaxed);
  info->connected = ep->connected.load(std::memory_order_relaxed);
  return 0;
}

}  // namespace vexa::fs
