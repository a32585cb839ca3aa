// What operators see of connections and incoming calls.
#include <unordered_map>

#include "fs/common/clock.h"
#include "fs/proto/rpcadmin.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/framereader.h"
#include "fs/rpc/rdmahelper.h"

namespace vexa::fs {

// Gives each address a small number in the order of first request, beginning with 1, and 0 for
// null. Entries are never removed, so the number belongs to the address: an object allocated later
// at the same place gets the same one.
uint64_t NameOf(const void* object) {
  struct Names {
    Mutex mtx;
    std::unordered_map<const void*, uint64_t> numbers VEXA_GUARDED_BY(mtx);
  };
  // Never deleted, so a call made while the process is exiting still finds the mutex and the map.
  static Names& names = *new Names;
  if (!object) return 0;
  MutexLock lock(names.mtx);
  // The size is read before the insertion: with two entries, a new address gets 3. For a known
  // address try_emplace changes nothing and returns the number it already has.
  return names.numbers.try_emplace(object, names.numbers.size() + 1).first->second;
}

namespace {

// Values of the binding are repeated in the entry of each of its connections, except for those at
// the end, which only connection 0 carries.
void Describe(const RpcConnection& conn, bool verbose, RpcConnectionInfo* info) {
  RpcBinding& binding = *conn.binding_;
  const RpcSocket* const socket = conn.socket_;
  info->set_binding(NameOf(&binding));
  // IPv4 addresses go into the integer field and other valid ones into the message; an invalid
  // address leaves both unset.
  if (conn.ip_.family() == IPV4) {
    info->set_ip(static_cast<int32_t>(conn.ip_.ipv4()));
  } else if (conn.ip_.valid()) {
    conn.ip_.toIpAddrMsg(info->mutable_hostipaddr());
  }
  info->set_port(binding.port_);
  info->set_sock(socket ? socket->fd : -1);
  info->set_state(static_cast<int32_t>(conn.connectState_));
  info->set_wkconnection(conn.wellKnown_);
  info->set_anon(binding.anon_);
  info->set_onc(binding.isONC_);
  info->set_writenotifyenabled(conn.writeBlocked_);
  info->set_readnotifydisabled(socket && socket->reader && socket->reader->WaitsForProgram());
  info->set_vmspliceenabled(false);
  if (binding.natIp_.family() == IPV4) {
    info->set_natip(binding.natIp_.ipv4());
  } else if (binding.natIp_.valid()) {
    binding.natIp_.toIpAddrMsg(info->mutable_natipaddr());
  }
  info->set_sessionkeyserver(binding.sessionKeyServer_);
  info->set_connid(conn.myConnId_);
  info->set_extport(binding.extListenPort_);
  info->set_peerid(binding.peerId_);
  info->set_flags(static_cast<int32_t>(binding.flags_.load(std::memory_order_relaxed)));
  // Any one of the three is enough: a binding without security, the rights of this connection, or
  // the setting of the binding.
  info->set_allowimpersonation(!binding.secure_ || conn.rights().allowImpersonation ||
                               binding.allowImpersonation_);
  info->set_statidx(binding.ipStatIdx_);
  if (!verbose) return;

  info->set_inbytes(binding.inBytes_);
  info->set_outbytes(binding.outBytes_);
  info->set_rdmaconnecttried(conn.rdmaConnectTried_);
  info->set_rdmaport(binding.rdmaPort_);
  RdmaEPInfo rdma;
  // Without a helper function, or when it returns an error, the RDMA fields stay unset instead of
  // showing zeros.
  if (g_RdmaHelper->RdmaEndPointInfoFunc &&
      g_RdmaHelper->RdmaEndPointInfoFunc(&binding, &rdma) == 0) {
    info->set_rdmaconnections(rdma.connected);
    info->set_rdmainbytes(rdma.inBytes);
    info->set_rdmaoutbytes(rdma.outBytes);
  }
  if (&conn != binding.conn(0)) return;
  info->set_bindingstate(static_cast<int32_t>(binding.connectState_.load()));
  info->set_errors(binding.errors_);
  for (int i = 0; i < RpcBinding::MaxLines; ++i) {
    // Walks the ring once from lineIdx_, wrapping at the end: with four slots and lineIdx_ 3 the
    // order is 3, 0, 1, 2. Slots that hold 0 are left out.
    const uint16_t line = binding.lineDbgInfo_[(binding.lineIdx_ + i) % RpcBinding::MaxLines];
    if (line != 0) info->add_debuglineinfo(line);
  }
}

// Called for each connection; adds the entries that the options ask for.
void Report(const RpcConnection& conn, const RpcBinding::ReportOptions& options,
            QueryBindingsResponse* response) {
  RpcBinding& binding = *conn.binding_;
  if (options.host.valid() && !conn.ip_.Equals(options.host)) return;
  // Adds one entry per binding with errors, that of connection 0, whichever connection led here.
  // The binding's other connections then find a count of 0 and add nothing.
  if (options.clearErrors) {
    if (binding.errors_ == 0) return;
    Describe(*binding.conn(0), options.verbose, response->add_connections());
    // Only after Describe, which copies the count.
    binding.errors_ = 0;
  } else if (options.host.valid()) {
    // A match on one address reports all connections of its binding, also those to other
    // addresses.
    for (int i = 0; i < binding.numIps_.load(std::memory_order_acquire); ++i) {
      Describe(*binding.conn(i), options.verbose, response->add_connections());
    }
  } else {
    Describe(conn, options.verbose, response->add_connections());
  }
}

// A call without a connection gets 0 as the connection's number and -1 as its socket.
void Describe(const RpcCallContext& context, RpcContextInfo* info) {
  const RpcSocket* const socket = context.conn ? context.conn->socket_ : nullptr;
  info->set_context(NameOf(&context));
  info->set_conn(NameOf(context.conn));
  info->set_sock(socket ? socket->fd : -1);
  info->set_state(context.state);
  info->set_epoch(context.bindingEpoch);
  info->set_proc(context.procedureId);
  info->set_lineno(context.dbgInfo.stackValid ? context.dbgInfo.lineno : 0);
  info->set_filename(context.dbgInfo.stackValid ? context.dbgInfo.fileName : "");
  // The arrival time is on the monotonic clock, so the call's age is taken from the wall clock:
  // arrived at 5000, now 5300, wall time 1000000 gives 999700.
  info->set_arrtime(static_cast<uint64_t>(clk::WallMs() - (clk::MonoMs() - context.arrTime_)));
  context.peerIp_.toIpAddrMsg(info->mutable_peeripaddr());
  info->set_peerport(context.peerPort_);
}

}  // namespace

// Lists a call whose request is still being read. The reader's own number takes the place of a
// context's.
void FrameReader::DescribeCall(RpcContextInfo* info) const {
  info->set_context(NameOf(this));
  info->set_conn(NameOf(socket_.conn));
  info->set_sock(socket_.fd);
  info->set_state(RpcCallContext::ReadingRequest);
  // The procedure is in the low 16 bits: 0x00020005 gives 5.
  info->set_proc(hdr_.program_proc() & 0xffff);
  IpAddr ip;
  uint16_t port = 0;
  // The entry stays in the response, just without address and port.
  if (!GetPeer(socket_.fd, &ip, &port)) return;
  ip.toIpAddrMsg(info->mutable_peeripaddr());
  info->set_peerport(port);
}

// Runs on the server thread chosen by serverIndex and ends through cb. The options are copied, but
// response and wa are used through their pointers and must live until then.
void RpcBinding::QueryBindings(const ReportOptions& options, int serverIndex,
                               QueryBindingsResponse* response, DispatchCallback cb, void* arg,
                               RpcWorkArea* wa) {
  struct Query {
    ReportOptions options;
    RpcBindingInstance* rbi;
    QueryBindingsResponse* response;
    RpcWorkArea* wa;
  };
  wa->Begin(nullptr, cb, arg);
  const auto run = [](void* arg, int) {
    // Takes over the Query allocated below and frees it when run ends.
    const std::unique_ptr<Query> query(static_cast<Query*>(arg));
    RpcBindingInstance& rbi = *query->rbi;
    for (const RpcConnection* const conn : rbi.WellKnownConnections()) {
      Report(*conn, query->options, query->response);
    }
    RpcServer::Get(rbi.iid_, rbi.serverId_)->ForEachConnection([&](const RpcConnection* conn) {
      // Keeps a connection from being listed by both passes.
      if (conn->wellKnown_ && !conn->binding_->anon_) return;  // see above
      Report(*conn, query->options, query->response);
    });
    // Has to come last, since the callback may use or free the response.
    rbi.CallAllCBs(query->wa, 0);
  };
  auto* const query =
      new Query{options, RpcBindingInstance::Get(MyInstance(), serverIndex), response, wa};
  GlobalDispatch::SaveCpuQidAndExecuteAt(GlobalDispatch::ServerQid(serverIndex), &wa->srcCpuQid,
                                         run, query, 0, &wa->globalWA);
}

// Returns one page of calls: first the active contexts, then requests still being read. The
// response must arrive without contexts, as its size is compared with count. With start 2, count 3
// and seven calls, two are skipped, three returned, and the sixth sets hasmore.
void RpcCallContext::QueryContexts(int start, int count, int serverIndex,
                                   QueryContextsResponse* response, DispatchCallback cb, void* arg,
                                   RpcWorkArea* wa) {
  struct Query {
    int start;
    int count;
    RpcBindingInstance* rbi;
    QueryContextsResponse* response;
    RpcWorkArea* wa;
  };
  wa->Begin(nullptr, cb, arg);
  const auto run = [](void* arg, int) {
    const std::unique_ptr<Query> query(static_cast<Query*>(arg));
    RpcBindingInstance& rbi = *query->rbi;
    QueryContextsResponse& response = *query->response;
    int skipped = 0;
    response.set_hasmore(false);
    // Room for the next one; null when that is skipped, or there is no more room.
    const auto next = [&]() -> RpcContextInfo* {
      if (skipped < query->start) {
        ++skipped;
        return nullptr;
      }
      if (response.contexts_size() < query->count) return response.add_contexts();
      // Set only on meeting an entry beyond the page, so a page that ends exactly with the last
      // call leaves it false.
      response.set_hasmore(true);
      return nullptr;
    };
    ForEachActive(rbi.iid_, rbi.serverId_, [&](const RpcCallContext& context) {
      if (RpcContextInfo* const info = next()) Describe(context, info);
      // Once hasmore is set, further calls can't change the response.
      return !response.hasmore();
    });
    RpcServer::Get(rbi.iid_, rbi.serverId_)->ForEachSocket([&](const RpcSocket& socket) {
      // Sockets share the counters of the walk above, so a page can begin among contexts and end
      // among sockets.
      if (!socket.reader || !socket.reader->IsInCall()) return;
      if (RpcContextInfo* const info = next()) socket.reader->DescribeCall(info);
    });
    response.set_start(response.contexts_size());
    rbi.CallAllCBs(query->wa, 0);
  };
  auto* const query =
      new Query{start, count, RpcBindingInstance::Get(MyInstance(), serverIndex), response, wa};
  GlobalDispatch::SaveCpuQidAndExecuteAt(GlobalDispatch::ServerQid(serverIndex), &wa->srcCpuQid,
                                         run, query, 0, &wa->globalWA);
}

}  // namespace vexa::fs
