/*
 * Makes, recycles and describes bindings. Init puts one RpcBindingInstance for each server into a
 * global table, where Get finds it without a lock. The instance hands out bindings through
 * AllocRpcBinding, new ones or those from its free list; Recycle wipes a binding with ReInit and
 * puts it on that list. AddIp fills address slots in order and publishes each through numIps_, so
 * the server thread can read them without wkBindingMtx.
 */
#include "fs/rpc/rpcbinding.h"

#include <sys/socket.h>

#include <algorithm>
#include <new>

#include "fs/common/guid.h"
#include "fs/common/socketaddr.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

std::atomic<RpcBindingInstance*> instances[kMaxInstances][kServersPerInstance];

RdmaHelper noRdma = {};

}  // namespace

RdmaHelper* g_RdmaHelper = &noRdma;

std::atomic<int> RpcBinding::timeoutSeconds_{300};
std::atomic<int> RpcBinding::connectTimeoutMillis_{0};
std::atomic<uint32_t> RpcBinding::inactiveThreshold100Millis_{0};

// The first argument is getsockname or getpeername. An empty address or port gives false too, and
// by then *ip and *port have been written, so they count only after true.
static bool GetEnd(int (*get)(int, sockaddr*, socklen_t*), int sock, IpAddr* ip, uint16_t* port) {
  sockaddr_storage storage;
  sockaddr* const addr = reinterpret_cast<sockaddr*>(&storage);
  socklen_t len = sizeof(storage);
  if (get(sock, addr, &len) != 0) return false;
  SocketAddr end;
  end.CopyFrom(addr);
  *ip = end.ip();
  *port = end.port();
  return ip->valid() && *port != 0;
}

bool GetPeer(int sock, IpAddr* ip, uint16_t* port) { return GetEnd(&getpeername, sock, ip, port); }

bool AreEndsOfOne(int sock, int other) {
  IpAddr ip, peerIp;
  uint16_t port, peerPort;
  return GetEnd(&getsockname, sock, &ip, &port) && GetPeer(other, &peerIp, &peerPort) &&
         SocketAddr(ip, port).Equals(peerIp, peerPort);
}

RpcBinding::RpcBinding() {
  for (int i = 0; i < MaxIps; ++i) {
    peerIndex_[i] = static_cast<uint8_t>(i);
    peer_[i].binding_ = this;
  }
}

// Defined here because unique_ptr<Key> needs the complete type to delete it, and the header only
// declares Key.
RpcBinding::~RpcBinding() = default;

void RpcBinding::ReInit() {
  uint32_t slots[MaxIps];
  // Saved by place in peer_, not through conn(), because the constructor resets peerIndex_.
  for (int i = 0; i < MaxIps; ++i) slots[i] = peer_[i].slotNumber_.load(std::memory_order_relaxed);
  uint16_t lines[MaxLines];
  std::copy_n(lineDbgInfo_, MaxLines, lines);
  const int line = lineIdx_;
  RdmaEndPoint* const endPoint = rdmaEndPoint_.load(std::memory_order_relaxed);
  const uint8_t iid = iid_;
  const uint8_t moduleIdx = moduleIdx_;

  // Rebuilding in place resets every field without listing it and keeps the address that others
  // may hold. What has to survive must be copied out above and back below.
  this->~RpcBinding();
  new (this) RpcBinding;

  for (int i = 0; i < MaxIps; ++i) peer_[i].slotNumber_.store(slots[i], std::memory_order_relaxed);
  std::copy_n(lines, MaxLines, lineDbgInfo_);
  lineIdx_ = line;
  rdmaEndPoint_.store(endPoint, std::memory_order_relaxed);
  iid_ = iid;
  moduleIdx_ = moduleIdx;
}

RpcConnection* RpcBinding::AddIp(const IpAddr& ip, bool wellKnown) {
  const int used = numIps_.load(std::memory_order_relaxed);
  if (used == MaxIps) return nullptr;
  RpcConnection* const slot = conn(used);
  slot->ip_ = ip;
  slot->wellKnown_ = wellKnown;
  slot->slotNumber_.fetch_add(1, std::memory_order_relaxed);
  slot->connectState_ = ConnectState::Disconnect;
  if (used == 0) firstIp_ = ip;
  // The server thread may read it at once.
  numIps_.store(static_cast<uint8_t>(used + 1), std::memory_order_release);
  return slot;
}

RpcBindingInstance& RpcBinding::rbi() const { return *RpcBindingInstance::Get(iid_, moduleIdx_); }

RpcServer& RpcBinding::server() const { return *RpcServer::Get(iid_, moduleIdx_); }

void RpcBinding::Mark(int line) {
  const uint16_t step = static_cast<uint16_t>(line);
  // A repeated step is dropped, so a loop on one step can't push out the others: 40, 40, 52 leaves
  // 40, 52. At lineIdx_ 0, the latest entry is (0 + 9) % 10 = 9.
  if (lineDbgInfo_[(lineIdx_ + MaxLines - 1) % MaxLines] == step) return;
  lineDbgInfo_[lineIdx_] = step;
  lineIdx_ = (lineIdx_ + 1) % MaxLines;
}

void RpcBinding::GetPeerSockAddr(char* buf, size_t len) const {
  if (firstIp_.valid()) {
    SocketAddr(firstIp_, port_).toString(buf, len);
  } else {
    snprintf(buf, len, "INVALID IP:PORT");
  }
}

std::string RpcBinding::GetPeerSockAddr() const {
  char text[kSocketTextSize];
  GetPeerSockAddr(text, sizeof(text));
  return text;
}

uint32_t RpcBinding::LowestPeerIp() {
  MutexLock lock(rbi().wkBindingMtx);
  if (lowestIp_ != 0) return lowestIp_;
  // With four addresses and two open connections, the first two slots are compared, whichever are
  // open; with none open, just the first.
  const int count = std::min<int>(numIps_.load(std::memory_order_relaxed),
                                  std::max(1, ipsConnected_.load(std::memory_order_relaxed)));
  uint32_t lowest = 0;
  for (int i = 0; i < count; ++i) {
    const IpAddr& ip = conn(i)->ip_;
    if (ip.family() != IPV4) return 0;
    if (ip.ipv4() != 0 && (lowest == 0 || ip.ipv4() < lowest)) lowest = ip.ipv4();
  }
  // 0 isn't remembered, so the next call looks again.
  return lowestIp_ = lowest;
}

bool RpcBinding::RedFlags(uint32_t flags) {
  const auto both = [flags](uint32_t bits) { return (flags & bits) == bits; };
  return both(kRpcFileServer | kRpcClient) || both(kRpcExternal | kRpcFileServer) ||
         both(kRpcClient | kRpcMirror);
}

// Epochs must differ from those of an earlier run of this program, and from those of its peers
// (FrameReader::IsOurs).
RpcBindingInstance::RpcBindingInstance(int instance, int serverIndex)
    : iid_(instance),
      serverId_(serverIndex),
      beforeEpochs_(static_cast<uint32_t>(GenerateUid_64())),
      lastEpoch_(beforeEpochs_),
      scratchHeader_(new RpcHeader) {}

RpcBindingInstance* RpcBindingInstance::Get(int instance, int serverIndex) {
  return instances[instance][serverIndex].load(std::memory_order_acquire);
}

RpcBindingInstance* RpcBindingInstance::Init(int instance, int serverIndex) {
  auto& entry = instances[instance][serverIndex];
  RpcBindingInstance* existing = entry.load(std::memory_order_acquire);
  if (existing) return existing;
  auto* const made = new RpcBindingInstance(instance, serverIndex);
  // Of two threads that get here, the second finds the winner's instance in existing, so both
  // return the same one. Its own, which nobody has seen, is deleted.
  if (entry.compare_exchange_strong(existing, made, std::memory_order_acq_rel)) return made;
  delete made;
  return existing;
}

RpcBinding* RpcBindingInstance::AllocRpcBinding() {
  RpcBinding* binding;
  {
    MutexLock lock(bindingAllocMtx);
    binding = availList_.PopFront();
  }
  if (!binding) binding = new RpcBinding;
  binding->iid_ = static_cast<uint8_t>(iid_);
  binding->moduleIdx_ = static_cast<uint8_t>(serverId_);
  return binding;
}

void RpcBindingInstance::Recycle(RpcBinding* binding) {
  // Has to come before the list: it also resets freeLink_, and once listed, the binding may be
  // taken by another thread. For the same reason, it mustn't be in another list when it comes
  // here.
  binding->ReInit();
  MutexLock lock(bindingAllocMtx);
  availList_.PushBack(binding);
}

}  // namespace vexa::fs
