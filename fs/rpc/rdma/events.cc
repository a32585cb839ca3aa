/*
 * Waits in one thread per instance for connection events and completion events, and turns each
 * into work for queue 28. Listen sleeps in epoll_wait and tells from the lowest bit of the
 * registered value whether a server or a device has something. Connection events travel in an
 * allocated RdmaEventWA to HandleEvent and on to RdmaServer::RdmaEventHandler, which moves the
 * connection's state machine along. A completion event only schedules polling. StartRdmaListener
 * must have made the epoll descriptor before a server or device can be watched.
 */
#include "fs/rpc/rdma/events.h"

#include <netinet/in.h>
#include <sys/epoll.h>

#include <cerrno>

#include "fs/common/clock.h"
#include "fs/common/cpuq.h"
#include "fs/common/stats.h"
#include "fs/common/thread.h"
#include "fs/proto/rdma.pb.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/queuepair.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {
namespace {

// Zero means that there is no descriptor yet; StartRdmaListener relies on that.
int listenerFds[kMaxInstances];  // epoll; set before the first server of the instance watches

// An event on its way to queue 28.
struct RdmaEventWA {
  RdmaServer* rdmaServer;
  rdma_cm_event* event;
  // The queue entry is part of the object, which therefore has to live until its callback runs.
  GlobalDispatchWA globalWA;
};

void HandleEvent(void* arg, int) {
  auto* const wa = static_cast<RdmaEventWA*>(arg);
  wa->rdmaServer->RdmaEventHandler(*wa->event);
  // Acknowledging frees the event together with its private data, so it has to come after the
  // handler, which reads both.
  _rdma_ack_cm_event(wa->event);
  delete wa;
}

void TakeEvents(RdmaServer* server) {
  rdma_cm_event* event = nullptr;
  while (_rdma_get_cm_event(server->ech, &event) == 0) {
    RDMATRACE(DEBUG, "received event %d on channel 0x%llx", event->event, Hex(server->ech));
    auto* const wa = new RdmaEventWA{server, event, {}};
    GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rdma, &HandleEvent, wa, 0, &wa->globalWA);
  }
  // EAGAIN is the normal end: the channel is drained. After EINTR, events that are left make epoll
  // report the descriptor again.
  if (errno == EAGAIN || errno == EINTR) return;
  RDMATRACE(ERROR, "rdma_get_cm_event on channel 0x%llx failed with ret %d", Hex(server->ech),
            errno);
  // The descriptor may stay readable after such an error, and then epoll_wait would return at
  // once; the pause keeps the thread from spinning.
  clk::SleepMs(10);
}

void TakeCompletionEvent(RdmaDevice* device) {
  ibv_cq* cq = nullptr;
  void* context = nullptr;
  if (_ibv_get_cq_event(device->ch, &cq, &context) != 0) return;
  // Each event that was taken has to be acknowledged, since ibv_destroy_cq waits for that.
  _ibv_ack_cq_events(cq, 1);
  // There is no other event until the queue is armed again, which that step allows.
  const auto poll = [](void* arg, int) {
    auto* const device = static_cast<RdmaDevice*>(arg);
    // Done on queue 28 rather than in this thread, because `armed` has no lock and belongs to that
    // queue.
    device->armed = false;
    device->rdmaServer->SchedulePollDataEventCb();
  };
  // One work area per device is enough, as a second event can't come before this callback has run
  // and the queue is armed again.
  GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_Rdma, poll, device, 0, &device->eventWA);
}

// What is watched: an even address is a server, an odd one a device.
constexpr uint64_t kDevice = 1;

void Listen(int iid) {
  if (!GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_RdmaLstn, iid)) return;
  for (;;) {
    epoll_event events[16];
    // Waits without a time limit. On an error such as EINTR the count is -1, so the loop below is
    // skipped and the wait starts again.
    const int count = epoll_wait(listenerFds[iid], events, 16, -1);
    for (int i = 0; i < count; ++i) {
      const uint64_t what = events[i].data.u64;
      // A device at 0x1000 is registered as 0x1001; clearing the bit gives the pointer back. This
      // works because both types hold pointers and so are aligned to even addresses.
      if (what & kDevice) {
        TakeCompletionEvent(reinterpret_cast<RdmaDevice*>(what & ~kDevice));
      } else {
        TakeEvents(reinterpret_cast<RdmaServer*>(what));
      }
    }
  }
}

bool Watch(int iid, int fd, uint64_t what) {
  epoll_event event = {};
  // Without EPOLLET the descriptor is reported as long as it is readable, so TakeCompletionEvent
  // may take a single event per round.
  event.events = EPOLLIN;
  event.data.u64 = what;
  return epoll_ctl(listenerFds[iid], EPOLL_CTL_ADD, fd, &event) == 0;
}

}  // namespace

bool StartRdmaListener(int iid) {
  // A descriptor from an earlier call is kept, so a call after a failed thread start doesn't lose
  // what is already watched.
  if (listenerFds[iid] == 0) {
    const int fd = epoll_create1(EPOLL_CLOEXEC);
    if (fd < 0) return false;
    listenerFds[iid] = fd;
  }
  const std::string name = "RdmaLstn" + std::to_string(iid);
  return StartThread(name.c_str(), [iid] { Listen(iid); }) == 0;
}

bool WatchRdmaEvents(RdmaServer* server) {
  return Watch(server->iid, server->ech->fd, reinterpret_cast<uint64_t>(server));
}

bool WatchRdmaCompletions(RdmaDevice* device) {
  return Watch(device->rdmaServer->iid, device->ch->fd,
               reinterpret_cast<uint64_t>(device) | kDevice);
}

// ================ Queue 28

namespace {

void Count(uint64_t* own, StatCounter* shared) {
  ++*own;
  shared->fetch_add(1, std::memory_order_relaxed);
}

// The network pads the message with zeros, which end it; only the part before them is used.
RdmaConnectInfo ParseInfo(const rdma_conn_param& param) {
  RdmaConnectInfo info;
  if (param.private_data) {
    (void)info.ParsePartialFromArray(param.private_data, param.private_data_len);
  }
  // Without private data the message is empty. Its port and address are then 0, which counts as a
  // failed attempt when a connection is established.
  return info;
}

}  // namespace

void RdmaServer::RdmaEventHandler(const rdma_cm_event& event) {
  RpcStats& stats = MyRpcStats();
  auto* qp = static_cast<RdmaQpContext*>(event.id->context);
  const sockaddr_in& local = event.id->route.addr.src_sin;
  const sockaddr_in& peer = event.id->route.addr.dst_sin;
  RDMATRACE(DEBUG, "rdma event %d, status %d: %u.%u.%u.%u:%u - %u.%u.%u.%u:%u, cm_id: %llx",
            event.event, event.status, VEXA_OCTETS(ntohl(local.sin_addr.s_addr)),
            ntohs(local.sin_port), VEXA_OCTETS(ntohl(peer.sin_addr.s_addr)), ntohs(peer.sin_port),
            Hex(event.id));
  if (event.event == RDMA_CM_EVENT_CONNECT_REQUEST) {
    Count(&counters.numConnectRequest, &stats.rdma.numConnectRequest);
    // A request brings an id of its own, so it gets a new context, and the one read above isn't
    // used.
    qp = new RdmaQpContext(this, event.id);
    if (onc) {
      OncRdmaHandleConnectRequest(qp);
    } else {
      RdmaHandleConnectRequest(ParseInfo(event.param.conn), qp);
    }
    return;
  }
  RdmaConn* const conn = qp ? qp->conn : nullptr;
  if (!conn) {
    // Other events are for a connection that was given up meanwhile.
    if (event.event == RDMA_CM_EVENT_DEVICE_REMOVAL) {
      RDMATRACE(ERROR, "%sReceived unsupported event %d", onc ? "ONC " : "", event.event);
    }
    return;
  }
  // Separates an attempt of ours, which may be repeated after a failure, from a connection that is
  // already past that step.
  const bool connecting = conn->state == RdmaConnState::Connecting;
  switch (event.event) {
    case RDMA_CM_EVENT_ADDR_RESOLVED:
      Count(&counters.numAddrResolved, &stats.rdma.numAddrResolved);
      conn->ResolveRoute();
      break;
    case RDMA_CM_EVENT_ROUTE_RESOLVED:
      Count(&counters.numRouteResolved, &stats.rdma.numRouteResolved);
      conn->RdmaEstablishConnection();
      break;
    case RDMA_CM_EVENT_ESTABLISHED:
      Count(&counters.numConnectEstablished, &stats.rdma.numConnectEstablished);
      if (!connecting) break;  // it came from the peer
      if (const RdmaConnectInfo info = ParseInfo(event.param.conn);
          info.rdmaport() != 0 && info.ipaddr() != 0) {
        conn->RdmaPostProcessEstablishedConnection();
      } else {
        conn->AttemptFailed();
      }
      break;
    case RDMA_CM_EVENT_ADDR_ERROR:
    case RDMA_CM_EVENT_ROUTE_ERROR:
    case RDMA_CM_EVENT_CONNECT_ERROR:
    case RDMA_CM_EVENT_UNREACHABLE:
    case RDMA_CM_EVENT_REJECTED:
    case RDMA_CM_EVENT_DISCONNECTED:
    case RDMA_CM_EVENT_TIMEWAIT_EXIT:
      if (connecting) {
        conn->AttemptFailed();
      } else {
        // For an ONC client `conn` no longer exists after this, so nothing below the switch may
        // use it.
        conn->Lost();
      }
      break;
    default:
      RDMATRACE(ERROR, "%sReceived unsupported event %d", onc ? "ONC " : "", event.event);
  }
}

}  // namespace vexa::fs
