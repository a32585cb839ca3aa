/*
 * Builds a server, opens its ports and keeps three tables: the servers by instance and index, a
 * server's programs by id, and the traffic entries of its peers. The constructor exports the two
 * built-in programs and publishes the server as its last step; ports are opened after that, but
 * before Run, when the server thread takes over the list of listeners. Programs can be added and
 * looked up at any time. Functions that yield a port report failure as a negative errno, the
 * others as a positive one.
 */
#include "fs/rpc/rpcserver.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <pthread.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "fs/common/guid.h"
#include "fs/common/security.h"
#include "fs/common/socketaddr.h"
#include "fs/common/util.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpclog.h"

namespace vexa::fs {
namespace {

constexpr int kBacklog = 3000;

// Filled by the constructor and cleared by the destructor. The release there and the acquire in
// Get make sure that a thread which sees the pointer also sees the finished server.
std::atomic<RpcServer*> g_Server[kMaxInstances][kServersPerInstance];

constexpr size_t kProcessNameSize = 16;
Mutex processNameMtx;
char g_ProcessName[kProcessNameSize];

[[noreturn]] void ServerBroken(const char* what, int64_t value) {
  fprintf(stderr, "RpcServer: %s %lld\n", what, static_cast<long long>(value));
  abort();
}

int EnvNumber(const char* name) {
  const char* const text = getenv(name);
  return text ? static_cast<int>(strtol(text, nullptr, 10)) : 0;
}

void PokeServer(int instance, int serverIndex) {
  if (RpcServer* const server = RpcServer::Get(instance, serverIndex)) server->Poke();
}

// Makes a socket that is bound to all addresses of this host. Returns the port or a negative errno.
int BoundSocket(int family, uint16_t port, int* sock) {
  const int fd =
      KeepOffStandardStreams(socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  if (fd < 0) return -errno;
  const int on = 1, off = 0;
  setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
  // An IPv6 socket takes IPv4 peers, too.
  if (family == AF_INET6) setsockopt(fd, IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof(off));

  // All zeros is the wildcard address in both families, so just the family and port have to be
  // filled in.
  sockaddr_storage storage = {};
  sockaddr* const addr = reinterpret_cast<sockaddr*>(&storage);
  addr->sa_family = static_cast<sa_family_t>(family);
  // The port is at the same place for both families.
  reinterpret_cast<sockaddr_in*>(addr)->sin_port = htons(port);
  socklen_t len = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
  // For port 0 the system picks one at bind, and getsockname tells which.
  if (bind(fd, addr, len) != 0 || getsockname(fd, addr, &len) != 0) {
    const int err = errno;
    close(fd);
    return -err;
  }
  *sock = fd;
  return ntohs(reinterpret_cast<sockaddr_in*>(addr)->sin_port);
}

// Tries IPv6 first. Other errors, such as a port in use, are returned without a try on IPv4, and
// *sock is then left unchanged.
int BoundSocket(uint16_t port, int* sock) {
  const int result = BoundSocket(AF_INET6, port, sock);
  // A host without IPv6 gives one of these two errors.
  const bool noIPv6 = result == -EAFNOSUPPORT || result == -EADDRNOTAVAIL;
  return noIPv6 ? BoundSocket(AF_INET, port, sock) : result;
}

}  // namespace

std::atomic<bool> RpcServer::partOfSecureCluster{false};

RpcServer* RpcServer::Get(int instance, int serverIndex) {
  return g_Server[instance][serverIndex].load(std::memory_order_acquire);
}

// Members are initialised in the order of their declaration: extListenPort_ needs addresses_, and
// exchangeId_ needs hostId_. The built-in programs get a reference to a server whose descriptors
// don't exist yet. A random id loses its top byte for the exchange: 0xAB00000000000005 becomes 5.
RpcServer::RpcServer(const RpcServerOptions& options)
    : iid_(options.instance),
      moduleIdx_(options.serverIndex),
      brenn_(options.isBrenn),
      rbi_(*RpcBindingInstance::Init(options.instance, options.serverIndex)),
      addresses_(options.populateHostNames),
      extListenPort_(addresses_.externalPorts().ports[options.instance][options.serverIndex]),
      compression_(options.compression),
      minLenForDeserialization_(options.minLenForDeserialization),
      ignoreNatIp_(EnvNumber("VEXA_RPC_IGNORE_NATIP") != 0),
      hostId_(options.hostId ? options.hostId : GenerateUid_64()),
      // A server with an id of its own has priority over random ids.
      exchangeId_(options.hostId ? options.hostId : hostId_ & (UINT64_MAX >> 8)),
      rpcAdmin_(NewRpcAdminServer(*this)),
      secureProg_(NewSecureServer(*this)),
      epollFd_(KeepOffStandardStreams(epoll_create1(EPOLL_CLOEXEC))),
      wakeFd_(KeepOffStandardStreams(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))) {
  if (const int level = EnvNumber("VEXA_RPCTRACE")) rpcLogLevel = level;
  // A constructor can't return an error; Listen checks the descriptors again and gives -EMFILE.
  if (epollFd_ < 0 || wakeFd_ < 0) {
    RPCLOG(0, "RpcServer: no descriptors for the event loop, error %d\n", errno);
  }
  if (brenn_) SetProcessName("brenn");
  InitIPStats(options.ipStatsMem, options.ipStatsMemSize);
  partOfSecureCluster =
      options.clusterName && MyClusterOptions().IsSecurityEnabled(options.clusterName);

  const int qid = GlobalDispatch::ServerQid(moduleIdx_);
  ExportProgram(rpcAdmin_.get(), qid);
  ExportProgram(secureProg_.get(), qid);
  GlobalDispatch::SetServerPoke(&PokeServer);
  SetTicketLog([](const char* line) { RPCLOG(0, "%s", line); });
  // Last, because from here on other threads can find the server.
  g_Server[iid_][moduleIdx_].store(this, std::memory_order_release);
}

// Withdraws the server first, so that Get no longer finds it. Frees the table's entries but not
// the programs in them, apart from the two that the server owns.
RpcServer::~RpcServer() {
  g_Server[iid_][moduleIdx_].store(nullptr, std::memory_order_release);
  for (const Listener& listener : listeners_) close(listener.fd);
  if (clientBindSock_ >= 0) close(clientBindSock_);
  close(epollFd_);
  close(wakeFd_);
  for (auto& bucket : programEntry_) {
    ProgramEntry* entry = bucket.load();
    while (entry) delete std::exchange(entry, entry->next);
  }
}

// A port of 0 is replaced by the one the system chose, so opening the same listener again asks for
// that port. After a failure fd is -1.
int RpcServer::Open(Listener* listener) {
  const int result = BoundSocket(listener->port, &listener->fd);
  if (result < 0) {
    RPCLOG_RARELY("bind: error %d port %d", -result, listener->port);
    listener->fd = -1;
    return -result;
  }
  listener->port = static_cast<uint16_t>(result);
  if (listen(listener->fd, kBacklog) == 0) return 0;
  const int err = errno;
  RPCLOG_RARELY("listen: error %d", err);
  close(std::exchange(listener->fd, -1));
  return err;
}

int RpcServer::Listen(uint16_t port, RpcPortType type) {
  if (epollFd_ < 0 || wakeFd_ < 0) return -EMFILE;
  Listener listener{.fd = -1, .port = port, .type = type};
  if (const int err = Open(&listener)) return -err;
  listeners_.push_back(listener);
  return listener.port;
}

// The limit is checked before a socket is opened, so nothing has to be undone. The first success
// sets listenPort_: if port 0 yields 40123 and a second call takes 7000, listenPort() stays 40123.
int RpcServer::ListenOn(uint16_t port, uint16_t rdmaPort) {
  if (numPorts_ == MaxPorts) return -E2BIG;
  const int result = Listen(port, PT_Regular);
  if (result < 0) return result;
  if (numPorts_++ == 0) {
    listenPort_.store(static_cast<uint16_t>(result), std::memory_order_relaxed);
  }
  StartRdma(static_cast<uint16_t>(result), rdmaPort, PT_Regular);
  return result;
}

int RpcServer::ListenONC(uint16_t port, uint16_t rdmaPort) {
  const int result = Listen(port, PT_ONC);
  if (result < 0) return result;
  portONC_ = static_cast<uint16_t>(result);
  if (rdmaPort != 0) StartRdma(portONC_, rdmaPort, PT_ONC);
  return result;
}

// Does nothing when the helper offers no such function. The transport gets IPv4 addresses alone,
// as plain numbers. For regular ports the queue sizes stay as rpc_rdma_attrs has them.
void RpcServer::StartRdma(uint16_t port, uint16_t rdmaPort, RpcPortType type) {
  if (!g_RdmaHelper->InitRdmaServerFunc) return;
  IpAddr ips[RpcAddresses::kMaxIps];
  uint32_t numbers[RpcAddresses::kMaxIps];
  const int count = addresses_.GetLocalIpAddresses(ips, RpcAddresses::kMaxIps, IPV4);
  for (int i = 0; i < count; ++i) numbers[i] = ips[i].ipv4();
  rpc_rdma_attrs attrs;
  attrs.rpcPort = port;
  attrs.rdmaPort = rdmaPort;
  if (type == PT_ONC) {
    attrs.port_type = PT_ONC;
    attrs.sq_depth = 512;
    attrs.max_send_sge = 16;
    attrs.rq_depth = 128;
    attrs.max_recv_sge = 16;
    attrs.credits = 128;
  }
  g_RdmaHelper->InitRdmaServerFunc(iid_, moduleIdx_, hostId_, numbers, count, &attrs);
}

// After a failure clientBindPort_ stays 0, which means none, and the call can be repeated.
int RpcServer::BindToEphemeralPort() {
  // The socket stays open to keep the port. All connections allow to share it.
  const int result = BoundSocket(0, &clientBindSock_);
  if (result < 0) return -result;
  clientBindPort_ = static_cast<uint16_t>(result);
  return 0;
}

// Puts the program in front of its bucket, so a lookup meets the newest one with that id first.
// Ids 5 and 22 share bucket 5, as 22 % 17 is 5. The lock keeps writers apart; the release store
// shows readers a complete entry.
void RpcServer::ExportProgram(RpcProgram* program, int qid) {
  if (program->programId() == ReservedProgramId)
    ServerBroken("can't export program", ReservedProgramId);
  // Set before the entry is visible, so that no caller finds the program without its queue.
  program->SetCpuQ(qid);
  MutexLock lock(programMtx_);
  auto& bucket = programEntry_[program->programId() % kProgramTabSize];
  bucket.store(new ProgramEntry{bucket.load(std::memory_order_relaxed), program},
               std::memory_order_release);
}

// Takes no lock: entries stay until the server is destroyed, and their links don't change. Null
// for an unknown id.
RpcProgram* RpcServer::LookupProgram(uint32_t programId) const {
  const auto& bucket = programEntry_[programId % kProgramTabSize];
  const ProgramEntry* entry = bucket.load(std::memory_order_acquire);
  while (entry && entry->program->programId() != programId) entry = entry->next;
  return entry ? entry->program : nullptr;
}

int RpcServer::InitWhiteList(const char* subnets) {
  auto list = std::make_unique<SubnetList>(subnets);
  if (!list->valid()) return EINVAL;
  whitelist_ = std::move(list);
  return 0;
}

// Parses the text outside the lock and replaces the list under it, so AcceptsONCFrom sees either
// the old list or the new one. White space alone counts as empty.
int RpcServer::AcceptONCRequestsOnlyFrom(const char* subnets) {
  const SubnetList list(subnets ? subnets : kThisHost);
  // An empty text removes the restriction; a malformed one must not.
  if (!list.valid() && subnets[strspn(subnets, " \t\r\n")] != '\0') return EINVAL;
  MutexLock lock(acceptMtx_);
  acceptSubnets_ = list;
  return 0;
}

bool RpcServer::AcceptsONCFrom(const IpAddr& peer) {
  MutexLock lock(acceptMtx_);
  return acceptSubnets_.Contains(peer);
}

void RpcServer::SetProcessName(const char* name) {
  MutexLock lock(processNameMtx);
  if (name) {
    snprintf(g_ProcessName, kProcessNameSize, "%s", name);
  } else if (!g_ProcessName[0]) {
    pthread_getname_np(pthread_self(), g_ProcessName, kProcessNameSize);
  }
}

std::string RpcServer::GetProcessName() {
  MutexLock lock(processNameMtx);
  return g_ProcessName;
}

// Links the entries from 2 upwards into a free list by their `in` field. 180 bytes hold 5 entries
// of 36: the loop pushes 4, 3 and 2, so the list runs 2, 3, 4, 0. If there is no room for entry 1,
// the server keeps its own two entries and none is ever free.
void RpcServer::InitIPStats(void* mem, uint32_t size) {
  MutexLock lock(ipStatMtx_);
  const uint32_t count = mem ? size / sizeof(IPStat) : 0;
  if (count <= AnyIpIndex) return;
  ipStats_ = static_cast<IPStat*>(mem);
  memset(mem, 0, size);
  // Entries 0 and 1 are never assigned to a peer: 0 ends lists, and 1 is for all others.
  for (uint32_t i = count - 1; i > AnyIpIndex; --i) {
    ipStats_[i].in = lruHead_;
    lruHead_ = i;
  }
}

uint32_t RpcServer::TakeIPStat(const IpAddr& ip, uint16_t port) {
  if (!ip.valid() || port == 0) return AnyIpIndex;
  MutexLock lock(ipStatMtx_);
  const uint32_t index = lruHead_;
  if (index == 0) return AnyIpIndex;
  // In a free entry `in` is the link to the next one, so it is read before the entry is
  // overwritten.
  lruHead_ = ipStats_[index].in;
  ipStats_[index] = {.in = 0, .out = 0, .ip = ip, .port = port, .hnext = 0};
  return index;
}

// Accepts whatever TakeIPStat returned, as the shared entry is ignored. A freed entry goes to the
// front and is the next to be used.
void RpcServer::ReturnIPStat(uint32_t index) {
  if (index <= AnyIpIndex) return;
  MutexLock lock(ipStatMtx_);
  ipStats_[index] = {.in = lruHead_, .out = 0, .ip = {}, .port = 0, .hnext = 0};
  lruHead_ = index;
}

// The index must still be taken: in a free entry `in` is a link, and counting would break the
// list. With atomic_ref, counts from several threads add up without the lock.
void RpcServer::CountIPStat(uint32_t index, bool incoming) {
  IPStat& entry = ipStats_[index];
  std::atomic_ref<uint32_t>(incoming ? entry.in : entry.out)
      .fetch_add(1, std::memory_order_relaxed);
}

}  // namespace vexa::fs
