// What the admin program tells about an RDMA server.
#include <cerrno>

#include "fs/proto/rpcadmin.pb.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/helper.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {
namespace {

// Runs on queue 28 through Report, where the counters and devices can be read without a lock. The
// caller gets the port, session and memory size in either mode; counters, ids of the instance and
// memory keys are added for a verbose request.
void FillInfo(const RdmaServer& server, const RdmaDumpServerInfoRequest& request,
              RdmaDumpServerInfoResponse* info) {
  void* start = nullptr;
  uint64_t len = 0;
  // Before an instance has registered memory this yields length 0, which is then reported as the
  // region size.
  RdmaServer::GetMemory(server.iid, &start, &len);  // its address isn't reported
  info->set_isserver(server.isServer);
  info->set_rdmaport(server.rdmaPort);
  info->set_rdmaepoch(1);
  info->set_rdmasessionid(server.rdmaSessionId);
  info->set_memoryregionsize(len);
  if (request.verbose()) {
    const RdmaCounters& counters = server.counters;
    info->set_iid(static_cast<uint32_t>(server.iid));
    info->set_serverid(static_cast<uint32_t>(server.serverId));
    info->set_hostid(server.hostId);
    info->set_qid(GlobalDispatch::CpuQ_Rdma);
    info->set_bytesrecd(counters.inBytes);
    info->set_bytessent(counters.outBytes);
    info->set_callsmade(counters.totalSubmits);
    info->set_numconnects(counters.numConnects);
    info->set_numdisconnects(counters.numDisconnects);
    info->set_evaddrresolved(counters.numAddrResolved);
    info->set_evrouteresolved(counters.numRouteResolved);
    info->set_evconnectrequest(counters.numConnectRequest);
    info->set_evconnectestablished(counters.numConnectEstablished);
  }
  for (const RdmaDevice& device : server.dev) {
    // Slots that are unused or couldn't be opened are skipped, so the number of entries can be
    // smaller than numIps. The entry carries devId, so a reader needn't rely on its position.
    if (!device.usable()) continue;
    RdmaDevInfo* const entry = info->add_devinfos();
    entry->set_id(device.devId);
    entry->set_ip(device.ip);
    const ibv_mr* const memory = device.memory();
    // The keys come from the registration with this device, so a device without one is listed by
    // id and address alone, even in a verbose report.
    if (!request.verbose() || !memory) continue;
    entry->set_rkey(memory->rkey);
    entry->set_lkey(memory->lkey);
  }
}

// Both ends are told by role, not by "mine" and "peer's". If conn.sender is set, peerInfo fills
// the source fields and myInfo the destination fields; otherwise it is the other way round.
void FillConnection(const RdmaConn& conn, RdmaConnectionInfo* info) {
  // The source is the side that accepted.
  const RdmaConnectInfo& source = conn.sender ? conn.peerInfo : conn.myInfo;
  const RdmaConnectInfo& destination = conn.sender ? conn.myInfo : conn.peerInfo;
  info->set_srcip(source.ipaddr());
  info->set_srcport(source.rdmaport());
  info->set_dstip(destination.ipaddr());
  info->set_dstport(destination.rdmaport());
  info->set_state(static_cast<uint32_t>(conn.state));
  info->set_sessionid(conn.myInfo.sessionid());
  info->set_epoch(0);
  info->set_connection(NameOf(conn.to.conn));
  info->set_endpoint(NameOf(conn.ep));
  info->set_binding(NameOf(conn.ep->binding));
  info->set_waiters(static_cast<uint32_t>(conn.ep->waiters));
  // These three are set just when the peer has sent them, so that a reader can tell an unknown
  // value from a real 0.
  if (conn.peerMemInfo.has_rkey()) info->set_peerrkey(conn.peerMemInfo.rkey());
  if (conn.peerMemInfo.has_baseaddr()) info->set_peerbaseaddr(conn.peerMemInfo.baseaddr());
  if (conn.peerInfo.has_sessionid()) info->set_peersessionid(conn.peerInfo.sessionid());
}

// Null is allowed because ListEndPoint passes the result of a lookup that finds nothing when no
// ONC server runs. It must run on queue 28, which owns `conns`.
void FillConnections(const RdmaServer* server, RdmaListEndPointResponse* response) {
  if (!server) return;
  for (const RdmaConn* const conn : server->conns) {
    // A connection whose own session id is still 0 is left out of the list.
    if (conn->myInfo.sessionid() != 0) FillConnection(*conn, response->add_conninfos());
  }
}

// Runs `fill` on queue 28, then the completion on the caller's.
template <typename Fill>
void Report(const RpcBinding* binding, DispatchCallback cb, void* arg, RpcWorkArea* wa, Fill fill) {
  const int serverId = binding->moduleIdx();
  const RdmaServer* const server =
      g_RdmaHelper->GetRdmaServerFunc ? RdmaServer::Get(MyInstance(), serverId) : nullptr;
  if (!server) {
    RDMATRACE(DEBUG, "rpcadmin: No rdma server found for iid %d serverId %d", MyInstance(),
              serverId);
    // The callback runs here, before Report returns, and neither `wa` nor `fill` has been used.
    // Callers must be ready for a completion inside their own call.
    return cb(arg, ENOENT);
  }
  // Carries everything across the two queue changes, since a dispatched function gets just one
  // pointer and an error. `fill` is copied in, but what it captured by reference or pointer still
  // belongs to the caller.
  struct Job {
    const RdmaServer* server;
    Fill fill;
    RpcWorkArea* wa;
    DispatchCallback cb;
    void* arg;
    uint16_t qid;
  };
  // It captures nothing, so it converts to the plain function pointer that ExecuteAt takes. The
  // job is deleted when this returns; the completion therefore receives the caller's `arg` and
  // nothing that lies in the job.
  const auto run = [](void* arg, int err) {
    const std::unique_ptr<Job> job(static_cast<Job*>(arg));
    job->fill(*job->server);
    // The same work area serves both ways: its first dispatch has ended by running this function.
    // After this call it belongs to the completion.
    GlobalDispatch::ExecuteAt(job->qid, job->cb, job->arg, err, &job->wa->globalWA);
  };
  // MyCpuQid has to be asked here, on the caller's thread; inside `run` it would name queue 28 and
  // the completion would go there.
  auto* const job = new Job{server, fill, wa, cb, arg, MyCpuQid()};
  GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rdma, run, job, 0, &wa->globalWA);
}

}  // namespace

void RdmaServerHelper::DumpServerInfo(const RpcBinding* binding,
                                      const RdmaDumpServerInfoRequest& request,
                                      RdmaDumpServerInfoResponse* response, DispatchCallback cb,
                                      void* arg, RpcWorkArea* wa) {
  // The request is captured by reference and the response by pointer, so both must stay valid
  // until `cb` runs.
  Report(binding, cb, arg, wa,
         [&request, response](const RdmaServer& server) { FillInfo(server, request, response); });
}

void RdmaServerHelper::ListEndPoint(const RpcBinding* binding, const RdmaListEndPointRequest&,
                                    RdmaListEndPointResponse* response, DispatchCallback cb,
                                    void* arg, RpcWorkArea* wa) {
  Report(binding, cb, arg, wa, [response](const RdmaServer& server) {
    FillConnections(&server, response);
    // The regular and the ONC server of an instance share queue 28, so one job can read the
    // connections of both. They end up in one list, the regular ones first.
    FillConnections(RdmaServer::Get(server.iid, server.serverId, true), response);
  });
}

}  // namespace vexa::fs
