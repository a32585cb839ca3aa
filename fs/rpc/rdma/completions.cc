// Finds out which requests are done.
//
// While sends, reads or writes are under way, a step on queue 28 polls for completions. When only
// receives are left, which may take forever, the device signals the next completion.
#include <time.h>

#include <cerrno>

#include "fs/common/stats.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/onc.h"
#include "fs/rpc/rdma/queuepair.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {
namespace {

constexpr int kBatch = 64;
constexpr int kMaxBatches = 128;  // then other steps can run
constexpr long kIdleNs = 10'000;

}  // namespace

void RdmaServer::SchedulePollDataEventCb() {
  if (!canSchedulePollDataEventCb) return;
  canSchedulePollDataEventCb = false;
  GlobalDispatch::ExecuteAtInstance(iid, GlobalDispatch::CpuQ_Rdma, &PollDataEventCb, this, 0,
                                    &rdmaEventThrWA);
}

void RdmaServer::PollDataEventCb(void* arg, int) {
  auto* const server = static_cast<RdmaServer*>(arg);
  int found = server->PollDevices();
  bool refused = false;  // no event would wake us
  if (found == 0 && server->ouSends == 0 && server->ouRecvs > 0) {
    bool armed = false;
    for (RdmaDevice& device : server->dev) {
      if (!device.usable() || device.armed) continue;
      if (device.Arm()) {
        armed = true;
      } else {
        refused = true;
      }
    }
    // Completions from before they were armed give no event.
    if (armed) found = server->PollDevices();
  }
  if (found > 0) server->RunWaiters();
  server->canSchedulePollDataEventCb = true;
  if (server->ouSends > 0 || refused) {
    if (found == 0) {
      timespec left = {0, kIdleNs};
      while (nanosleep(&left, &left) != 0 && errno == EINTR) {
      }
    }
    server->SchedulePollDataEventCb();
  } else if (found > 0 && server->ouRecvs > 0) {
    server->SchedulePollDataEventCb();
  }
}

// Returns the number of completions.
int RdmaServer::PollDevices() {
  int found = 0;
  for (int i = 0; i < numIps; ++i) {
    if (!dev[i].usable()) continue;
    ibv_wc completions[kBatch];
    int count = kBatch;
    for (int batch = 0; batch < kMaxBatches && count == kBatch; ++batch) {
      count = ibv_poll_cq(dev[i].cq, kBatch, completions);
      for (int k = 0; k < count; ++k) DispatchRdmaEvent(completions[k]);
      if (count > 0) found += count;
    }
  }
  return found;
}

void RdmaServer::DispatchRdmaEvent(const ibv_wc& completion) {
  if (completion.wr_id == 0) {
    // A request in a chain, which is reported only when it fails. The last one is reported, too.
    RDMATRACE(DEBUG, "ibv_poll_cq port %d vendor_err %u status %d", rdmaPort.load(),
              completion.vendor_err, completion.status);
    return;
  }
  ++counters.totalCompletions;
  if (completion.status != IBV_WC_SUCCESS) {
    RDMATRACE(ERROR, "ibv_poll_cq port %d received completion for 0x%llx vendor_err %u status %d",
              rdmaPort.load(), static_cast<unsigned long long>(completion.wr_id),
              completion.vendor_err, completion.status);
  }
  auto* const owner = reinterpret_cast<RdmaWrId*>(completion.wr_id);
  // A queue pair that has failed once never works again: the peer has to connect anew.
  RdmaConn* const conn = owner->qp->conn;
  if (completion.status != IBV_WC_SUCCESS && conn) conn->Lost();
  if (owner->wrIdType == RdmaWrId::RdmaBuf) {
    --ouRecvs;
    OncRdmaDataArrived(static_cast<RdmaBuffer*>(owner), completion);
    return;
  }
  --ouSends;
  if (owner->wrIdType == RdmaWrId::RdmaSubWa) {
    static_cast<OncRdmaCall*>(owner)->RequestDone(completion);
    return;
  }
  auto* const wa = static_cast<RdmaWA*>(owner);
  if (completion.status == IBV_WC_SUCCESS) CountBytes(wa->ep, !wa->write, wa->numBytes);
  wa->qp->SendDone(wa->nvec);
  wa->End(completion.status == IBV_WC_SUCCESS ? 0 : EAGAIN);
}

void RdmaServer::CountBytes(RdmaEndPoint* ep, bool in, uint64_t bytes) {
  (in ? ep->inBytes : ep->outBytes).fetch_add(bytes, std::memory_order_relaxed);
  (in ? counters.inBytes : counters.outBytes) += bytes;
  auto& stats = MyRpcStats().rdma;
  (in ? stats.bytesRecd : stats.bytesSent).fetch_add(bytes, std::memory_order_relaxed);
}

}  // namespace vexa::fs
