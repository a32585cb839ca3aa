/*
 * Brings up the RDMA servers of an instance and lets other threads find them. Start works under
 * one mutex: it opens the devices, registers known memory, starts the instance's threads if
 * needed, watches for events, listens if there is a port, and only then publishes the server in a
 * table that Get reads without a lock. Memory may arrive before or after a server: it is
 * remembered for later servers and registered at once with those already published. The FindDevice
 * lookups then serve the work on queue 28.
 */
#include "fs/rpc/rdma/server.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/prctl.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>
#include <vector>

#include "fs/common/cpuq.h"
#include "fs/common/mutex.h"
#include "fs/common/thread.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/events.h"
#include "fs/rpc/rdma/trace.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

constexpr int kBacklog = 3;

// A slot goes from null to a server once and never back, so a pointer taken from it stays valid.
// Writers hold rdmaStartMtx; readers don't.
std::atomic<RdmaServer*> g_RdmaServer[2][kMaxInstances][kServersPerInstance];  // regular, ONC

struct Memory {
  void* start;
  uint64_t len;
};

// Held while a server starts or memory is registered, so that every server gets the memory.
Mutex rdmaStartMtx;
// A null start means that the instance has no memory yet.
Memory g_RdmaMemory[kMaxInstances] VEXA_GUARDED_BY(rdmaStartMtx);
// The threads belong to the instance, not to a server, so a second server of the same instance
// must not start them again.
bool threadsRun[kMaxInstances] VEXA_GUARDED_BY(rdmaStartMtx);

bool StartRunner(const char* name, int iid, int qid) {
  char text[16];
  // 16 bytes are what Linux allows for a thread name with its terminator. "RdmaFreen" takes 9,
  // which leaves 6 for the instance number; a longer text would be cut.
  snprintf(text, sizeof(text), "%s%d", name, iid);
  return StartThread(text, [iid, qid] {
           // Polling sleeps for microseconds, which the system would otherwise extend.
           if (qid == GlobalDispatch::CpuQ_Rdma) prctl(PR_SET_TIMERSLACK, 1);
           // The thread has to take its queue before it dispatches, since Dispatch gets no queue
           // number.
           if (GlobalDispatch::SetMyCpuQid(qid, iid)) GlobalDispatch::Dispatch(true);
         }) == 0;
}

}  // namespace

RdmaServer* RdmaServer::Get(int iid, int serverId, bool onc) {
  // Acquire pairs with the release in Start: whoever sees the pointer also sees the opened devices
  // and the rest of the finished server. The indexes aren't checked, so callers must keep to the
  // table's bounds.
  return g_RdmaServer[onc][iid][serverId].load(std::memory_order_acquire);
}

RdmaServer::RdmaServer(int instance, int serverIndex, uint64_t host, const rpc_rdma_attrs& attrs)
    : iid(instance),
      serverId(serverIndex),
      hostId(host),
      rdmaAttrs(attrs),
      onc(attrs.port_type == PT_ONC),
      subnets(getenv("VEXA_SUBNETS")) {}

void RdmaServer::Start(int iid, int serverId, uint64_t hostId, const uint32_t* ips, int numIps,
                       const rpc_rdma_attrs& attrs) {
  MutexLock lock(rdmaStartMtx);
  auto& slot = g_RdmaServer[attrs.port_type == PT_ONC][iid][serverId];
  // Relaxed is enough here, because slots are written under the mutex that is held.
  if (RdmaServer* const running = slot.load(std::memory_order_relaxed)) {
    // All ports of a kind share it; the first with an RDMA port opens that.
    if (!running->isServer && attrs.rdmaPort != 0) running->Listen(attrs.rdmaPort);
    return;
  }
  // Servers live as long as the process, and so does what an unfinished one has opened: that is
  // rare, and the process has few.
  static auto& all = *new std::vector<RdmaServer*>;
  auto* const server = all.emplace_back(new RdmaServer(iid, serverId, hostId, attrs));
  if (!server->OpenDevices(ips, numIps)) return;
  const Memory& memory = g_RdmaMemory[iid];
  // This server isn't in the table yet, so a RegisterMemory call for the instance couldn't reach
  // it. The mutex closes the gap: memory is either known here or comes after the slot is filled.
  if (memory.start) server->RegisterMemory(memory.start, memory.len);
  if (!threadsRun[iid] && !StartThreads(iid)) return;
  threadsRun[iid] = true;
  if (!server->Watch()) {
    RDMATRACE(ERROR, "Nobody can wait for the devices' events, error %d", errno);
    return;
  }
  if (attrs.rdmaPort != 0 && !server->Listen(attrs.rdmaPort)) return;
  RDMATRACE(DEBUG, "Starting rdma server iid %d serverId %d hostId 0x%llx rdma port %d", iid,
            serverId, static_cast<unsigned long long>(hostId), server->rdmaPort.load());
  // Must stay last. Each failure above returns with the slot still null, so Get finds no half-made
  // server and a later Start tries again with a new one.
  slot.store(server, std::memory_order_release);
}

// Fills one slot per address that belongs to a device. True doesn't promise a match: with no
// matching address it leaves numIps at 0.
bool RdmaServer::OpenDevices(const uint32_t* ips, int count) {
  int found = 0;
  // The list is freed on each way out, including the early returns; the deleter isn't called for a
  // null list.
  const std::unique_ptr<ibv_device*, void (*)(ibv_device**)> devices(_ibv_get_device_list(&found),
                                                                     _ibv_free_device_list);
  ibv_device** const list = devices.get();
  if (!list || found <= 0) {
    RDMATRACE(INFO, "Found 0 rdma devices. Not initializing the RdmaServer");
    return false;
  }
  if (found > MaxDevices) {
    RDMATRACE(INFO, "Found %d rdma devices. This rdmaServer supports only %d", found, MaxDevices);
    // Also keeps the slots within `dev`, as the loop below stops at numIps == found. With 20
    // devices just the first 16 are searched and at most 16 slots are filled.
    found = MaxDevices;
  }
  ech = _rdma_create_event_channel();
  if (!ech) {
    RDMATRACE(DEBUG, "Couldn't create rdma event channel.");
    return false;
  }
  const int flags = fcntl(ech->fd, F_GETFL);
  // With O_NONBLOCK, fetching an event from an empty channel returns instead of blocking, so a
  // reader can drain it. The old flags are read first so that they are kept.
  if (flags < 0 || fcntl(ech->fd, F_SETFL, flags | O_NONBLOCK) != 0) {
    RDMATRACE(DEBUG, "fcntl failed");
    return false;
  }
  rdmaPort = rdmaAttrs.rdmaPort;
  for (int i = 0; i < count && numIps < found; ++i) {
    const uint32_t ip = ips[i];
    if (ip >> 24 == IN_LOOPBACKNET) continue;
    ibv_device** const device = std::find_if(
        list, list + found, [ip](const ibv_device* d) { return RdmaDeviceHasIP(*d, ip); });
    if (device == list + found) continue;
    const int type = (*device)->transport_type;
    if (type == IBV_TRANSPORT_IWARP && rdmaAttrs.rpcPort == rdmaAttrs.rdmaPort) {
      RDMATRACE(ERROR, "device %s uses iWARP. Changing rdmaPort for rpcPort %d to %d",
                (*device)->name, rdmaAttrs.rpcPort, rdmaAttrs.rpcPort + 128);
      return false;
    }
    // RoCE devices pass as well, since they report the InfiniBand transport type.
    if (type != IBV_TRANSPORT_IB) {
      RDMATRACE(ERROR, "unsupported rdma transport type %d for device %s", type, (*device)->name);
      return false;
    }
    dev[numIps].Init(this, ip, static_cast<uint32_t>(numIps));
    ++numIps;
  }
  return true;
}

// Listens on all local addresses. A failure leaves listenId, rdmaPort and isServer as they were,
// so a running client server goes on as before.
bool RdmaServer::Listen(uint16_t port) {
  rdma_cm_id* id = nullptr;
  if (_rdma_create_id(ech, &id, nullptr, RDMA_PS_TCP) != 0) {
    RDMATRACE(ERROR, "rdma_create_id(eventChannel=0x%llx) failed with errno: %d ", Hex(ech), errno);
    return false;
  }
  sockaddr_in any = {};
  any.sin_family = AF_INET;
  any.sin_port = htons(port);
  const char* call = "rdma_bind_addr";
  int result = _rdma_bind_addr(id, reinterpret_cast<sockaddr*>(&any));
  if (result == 0) {
    call = "rdma_listen";
    result = _rdma_listen(id, kBacklog);
  }
  if (result != 0) {
    RDMATRACE(ERROR, "%s(rdmaListenCmId=0x%llx) failed with errno: %d", call, Hex(id), errno);
    // Without this the id would stay allocated and might keep the port bound.
    _rdma_destroy_id(id);
    return false;
  }
  RDMATRACE(INFO, "Listening on rdma port %d", port);
  listenId = id;
  rdmaPort = port;
  // Set after the port, so a thread that sees isServer as true also reads the port that is
  // listened on.
  isServer = true;
  return true;
}

// ================ Memory

void RdmaServer::RegisterMemory(int iid, void* start, uint64_t len) {
  MutexLock lock(rdmaStartMtx);
  Memory& memory = g_RdmaMemory[iid];
  // A second region is ignored, not compared or merged.
  if (memory.start) return;
  memory = {start, len};
  for (const auto& kind : g_RdmaServer) {
    for (const auto& slot : kind[iid]) {
      if (RdmaServer* const server = slot.load(std::memory_order_relaxed)) {
        server->RegisterMemory(start, len);
      }
    }
  }
}

void RdmaServer::GetMemory(int iid, void** start, uint64_t* len) {
  MutexLock lock(rdmaStartMtx);
  *start = g_RdmaMemory[iid].start;
  *len = g_RdmaMemory[iid].len;
}

void RdmaServer::RegisterMemory(void* start, uint64_t len) {
  // ONC clients never learn a key of ours. Peers fetch from a server's memory, and also write to a
  // client's.
  int access = IBV_ACCESS_LOCAL_WRITE;
  // So a regular server with a port gets local write and remote read, one without a port gets
  // remote write too, and an ONC server gets local write alone.
  if (!onc) access |= IBV_ACCESS_REMOTE_READ;
  if (!onc && rdmaAttrs.rdmaPort == 0) access |= IBV_ACCESS_REMOTE_WRITE;
  for (RdmaDevice& device : dev) {
    if (device.usable()) device.RegisterMemory(start, len, access);
  }
}

// ================ Devices

RdmaDevice* RdmaServer::FindDevice(uint32_t ip) {
  for (RdmaDevice& device : dev) {
    if (device.usable() && device.ip == ip) return &device;
  }
  return nullptr;
}

RdmaDevice* RdmaServer::FindDevice(const rdma_cm_id& id) {
  // The id holds its address in network order, the slots in host order.
  const uint32_t ip = ntohl(id.route.addr.src_sin.sin_addr.s_addr);
  if (RdmaDevice* const exact = FindDevice(ip)) return exact;
  for (RdmaDevice& device : dev) {
    // The context must match because the queue pair has to be made on the very device that the id
    // is bound to.
    if (device.usable() && device.ctx == id.verbs && CanUseSameRdmaDevice(device.ip, ip)) {
      return &device;
    }
  }
  return nullptr;
}

// ================ Threads

bool RdmaServer::StartThreads(int iid) {
  if (!StartRunner("Rdma", iid, GlobalDispatch::CpuQ_Rdma)) {
    RDMATRACE(ERROR, "Error creating RdmaRunner thread");
    return false;
  }
  if (!StartRdmaListener(iid)) {
    RDMATRACE(ERROR, "Error creating RdmaListener thread");
    return false;
  }
  if (!StartRunner("RdmaFreen", iid, GlobalDispatch::CpuQ_RdmaFreen)) {
    RDMATRACE(ERROR, "Error creating RdmaFreeResources thread");
    return false;
  }
  return true;
}

bool RdmaServer::Watch() {
  for (RdmaDevice& device : dev) {
    // Start traces errno after a false, so nothing may be called here after a failure that could
    // change it.
    if (device.usable() && !WatchRdmaCompletions(&device)) return false;
  }
  return WatchRdmaEvents(this);
}

}  // namespace vexa::fs
