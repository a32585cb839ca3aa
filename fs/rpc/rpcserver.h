// The RPC server: one thread that waits for all sockets of its bindings, reads and writes them, and
// runs the steps of its scheduler queue in between.
//
// It reads the replies to our own calls as well as calls to programs that this process serves, so
// a pure client has one too. Up to four run in an RPC instance.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <vector>

#include "fs/common/mutex.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rpcaddresses.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcprogram.h"

namespace vexa::fs {

class Compression;
class FrameReader;  // what has arrived of a frame: framereader.h

// A socket of the event loop. The server thread's.
struct RpcSocket {
  RpcSocket(RpcServer& owner, int number);
  ~RpcSocket();

  RpcServer& server;
  const int fd;
  bool open = false;
  uint32_t generation = 0;        // of the number `fd`: tells events of an earlier socket from ours
  uint16_t port = 0;              // the listen port that it belongs to
  RpcConnection* conn = nullptr;  // null until the first frame of a caller says who he is
  std::unique_ptr<FrameReader> reader;  // dropped when the socket is closed
};

enum RpcPortType { PT_Regular, PT_ONC };

struct RpcServerOptions {
  int instance = 0;
  int serverIndex = 0;
  const char* clusterName = nullptr;  // whose security option decides whether calls are sealed
  bool populateHostNames = false;
  bool isBrenn = false;        // this process is a file server
  uint64_t hostId = 0;         // 0: a random one
  void* ipStatsMem = nullptr;  // where a monitoring tool reads traffic by peer
  uint32_t ipStatsMemSize = 0;
  Compression* compression = nullptr;  // serialises and parses messages that are not smaller than
  uint32_t minLenForDeserialization = 0;  // this; both belong to the host
  FILE* log = nullptr;
};

// Traffic of one peer; the layout is read by other processes.
struct IPStat {
  uint32_t in;  // calls; or the next free entry
  uint32_t out;
  IpAddr ip;
  uint16_t port;
  uint16_t hnext;
};
static_assert(sizeof(IPStat) == 36);

// The programs that every server has (rpcadminserver.cc, secureserver.cc).
std::unique_ptr<RpcProgram> NewRpcAdminServer(RpcServer& server);
std::unique_ptr<RpcProgram> NewSecureServer(RpcServer& server);

class RpcServer {
 public:
  static constexpr int MaxPorts = 4;

  // Null when there is none.
  static RpcServer* Get(int instance, int serverIndex);

  // Sets it up on the thread that will run it. Opens no port yet.
  explicit RpcServer(const RpcServerOptions& options);
  // Only before Run.
  ~RpcServer();
  RpcServer(const RpcServer&) = delete;
  RpcServer& operator=(const RpcServer&) = delete;

  // ---- rpcserver.cc

  // Serves callers on one more port; 0 lets the system choose. Returns the port or a negative
  // errno. A well-known server's chosen port also counts as the address of this process.
  int ListenOn(uint16_t port, bool isWellKnownServer, uint16_t rdmaPort = 0);
  int ListenONC(uint16_t port, uint16_t rdmaPort = 0);
  // Keeps a port from which this process makes its connections, so that its peers can tell it.
  int BindToEphemeralPort();

  // Calls to the program run on queue `qid`. Any thread. A later program with the same id takes the
  // place of an earlier one.
  void ExportProgram(RpcProgram* program, int qid);
  RpcProgram* LookupProgram(uint32_t programId) const;

  // The name of this process, for threads and the admin program; null: that of the calling thread.
  static void SetProcessName(const char* name);
  static const char* GetProcessName();
  static std::atomic<bool> partOfSecureCluster;

  int iid() const { return iid_; }
  int moduleIdx() const { return moduleIdx_; }
  bool isBrenn() const { return brenn_; }
  uint64_t hostId() const { return hostId_; }
  uint64_t exchangeId() const { return exchangeId_; }  // the greater one's owner makes session keys
  uint16_t listenPort() const { return ports_[0].load(std::memory_order_relaxed); }
  uint16_t extListenPort() const { return extListenPort_; }
  uint16_t portONC() const { return portONC_; }
  uint16_t clientBindPort() const { return clientBindPort_; }
  bool ignoreNatIp() const { return ignoreNatIp_; }
  const RpcAddresses& addresses() const { return addresses_; }
  Compression* compression() const { return compression_; }
  uint32_t minLenForDeserialization() const { return minLenForDeserialization_; }
  RpcBindingInstance& rbi() { return rbi_; }
  // For calls to programs of this process.
  std::atomic<RpcBinding*>& localBinding() { return localBinding_; }

  // Peers that may connect: to the regular ports (before Run), and by ONC (any time and thread; a
  // text without any subnet gives EINVAL and changes nothing).
  void InitWhiteList(const char* subnets);
  void AcceptONCRequestsOnlyFrom(const char* subnets, DispatchCallback cb, void* arg);

  // Entries of the table of traffic by peer. AnyIpIndex is shared by those who found no free one.
  static constexpr uint32_t AnyIpIndex = 1;
  uint32_t TakeIPStat(const IpAddr& ip, uint16_t port);
  void ReturnIPStat(uint32_t index);
  void CountIPStat(uint32_t index, bool incoming);

  // ---- rpcserver-epoll.cc

  // Serves sockets and queue for ever.
  [[noreturn]] void Run();
  // Ends the server's wait for sockets. Any thread.
  void Poke();

  // Takes a socket into the loop and makes it non-blocking. From then on the loop reports
  // everything about it: there is no interest to register later.
  RpcSocket* AddSocket(int fd, uint16_t port, RpcConnection* conn);
  // Null for a number that is no open socket of this server.
  RpcSocket* LookupSocket(int fd) const;
  // Closes the file descriptor and drops what was read from it, nothing else.
  void RemoveSocket(RpcSocket* socket);
  template <typename F>
  void ForEachConnection(F f) const {
    for (const auto& socket : sockets_) {
      if (socket && socket->open && socket->conn) f(socket->conn);
    }
  }

  // ---- rpcserver-intake.cc

  // Reads and handles all that the socket has, until it is empty or data waits for somebody who
  // wants it. The socket may be closed afterwards.
  void DataArrived(RpcSocket* socket);
  // Goes on with a connection whose data somebody wants now (conn->reading_), or nobody
  // (`context` is in ConsumeStale).
  void ResumeReading(RpcConnection* conn);

  // ---- rpcserver-local.cc

  // A call to a program of this process, and its answer. Nothing is framed or sealed.
  void LocalRequest(RpcWorkArea* wa);
  void LocalReply(RpcCallContext* context, RpcWorkArea* replyWA);

  // ---- rpcserver-dispatch.cc

  // Gives a call to its program.
  void DispatchNewCall(RpcCallContext* context);

  // ---- rpcserver-onc.cc

  // Gives the program a call that the RDMA transport received. False when nobody serves it; then
  // the buffers stay the transport's.
  static bool HandleDataArrivedOnRdmaOnc(int instance, int serverIndex, int sock, void* recvBuf,
                                         uint32_t recvBufLen, void* replyBuf, uint32_t replyBufSize,
                                         uint32_t rdmaHeaderSize, void* rdmaWA);

 private:
  friend class FrameReader;

  struct ProgramEntry {
    ProgramEntry* next;
    RpcProgram* program;
  };
  struct ListenSocket {
    int fd = -1;
    uint16_t port = 0;
    RpcPortType type = PT_Regular;
  };
  static constexpr int kProgramTabSize = 17;

  int Listen(uint16_t port, RpcPortType type);
  void InitIPStats(void* mem, uint32_t size);
  void StartRdma(uint16_t rdmaPort, RpcPortType type);

  void AcceptConnections(ListenSocket* listener);
  void ListenAgain(ListenSocket* listener);
  void HandleEvent(uint64_t word, uint32_t events);
  int WaitForEvents(bool pending);

  const int iid_;
  const int moduleIdx_;
  const bool brenn_;
  RpcBindingInstance& rbi_;
  const RpcAddresses addresses_;
  Compression* const compression_;
  const uint32_t minLenForDeserialization_;
  uint64_t hostId_;
  uint64_t exchangeId_;
  bool ignoreNatIp_ = false;
  uint16_t extListenPort_ = 0;
  uint16_t clientBindPort_ = 0;
  int clientBindSock_ = -1;
  std::atomic<RpcBinding*> localBinding_{nullptr};

  Mutex programMtx_;  // for writers; readers need none, as entries are only added
  std::atomic<ProgramEntry*> programEntry_[kProgramTabSize] = {};
  std::unique_ptr<RpcProgram> rpcAdmin_;
  std::unique_ptr<RpcProgram> secureProg_;

  Mutex ipStatMtx_;
  IPStat* ipStats_ = nullptr;
  uint32_t numIpStats_ = 0;
  uint32_t lruHead_ VEXA_GUARDED_BY(ipStatMtx_) = 0;
  IPStat ownIpStats_[2] = {};

  std::atomic<uint16_t> ports_[MaxPorts] = {};
  int numPorts_ = 0;
  uint16_t portONC_ = 0;

  // The server thread's, once it runs.
  const int epollFd_;
  const int wakeFd_;  // an eventfd
  std::vector<ListenSocket> listeners_;
  std::vector<std::unique_ptr<RpcSocket>> sockets_;  // by file descriptor
  std::unique_ptr<SubnetList> whitelist_;
  std::unique_ptr<SubnetList> acceptSubnets_;
};

}  // namespace vexa::fs
