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
#include <string>
#include <vector>

#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rpcaddresses.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcprogram.h"

namespace vexa::fs {

class Compression;

// What has arrived of a frame on one socket (rpcserver-intake.cc).
class FrameReader;
struct FrameReaderDeleter {
  void operator()(FrameReader* reader) const;
};
using FrameReaderPtr = std::unique_ptr<FrameReader, FrameReaderDeleter>;

// A file descriptor of the event loop. Only the server thread uses it. It is never destroyed, but
// serves the next socket that gets the same number.
struct RpcSocket {
  RpcSocket(RpcServer& owner, int number) : server(owner), fd(number) {}

  RpcServer& server;
  const int fd;
  bool open = false;
  bool hungUp = false;  // the peer has ended the connection, or it broke
  // Grows with each close, so that events of an earlier socket are recognised.
  uint32_t generation = 0;
  uint16_t port = 0;              // the listen port to which it belongs
  RpcConnection* conn = nullptr;  // null until a caller's first frame tells which peer it is
  FrameReaderPtr reader;          // null until something arrives
  bool readsLater = false;        // readWA is posted and will go on reading
  GlobalDispatchWA readWA;
  ListLink<RpcSocket> silentLink;  // among those whose peer has connected, and isn't known yet
  size_t partBytes = 0;            // memory for a part of a caller's frame that is still arriving
  int64_t partSince = 0;           // when it last got on, clk::MonoMs
  ListLink<RpcSocket> partLink;    // among the sockets that have yet to fill such memory
};

using SilentSockets = LinkedList<RpcSocket, &RpcSocket::silentLink>;
using PartialSockets = LinkedList<RpcSocket, &RpcSocket::partLink>;

enum RpcPortType { PT_Regular, PT_ONC };

struct RpcServerOptions {
  int instance = 0;
  int serverIndex = 0;
  const char* clusterName = nullptr;  // its security option decides whether calls are sealed
  bool populateHostNames = false;
  bool isBrenn = false;         // this process is a file server
  uint64_t hostId = 0;          // 0: a random one
  void* ipStatsMem = nullptr;   // where a monitoring tool reads the traffic of each peer
  uint32_t ipStatsMemSize = 0;  // in bytes
  // The host program's threads, which serialise and parse messages.
  Compression* compression = nullptr;
  uint32_t minLenForDeserialization = 0;  // of at least this size
};

// Traffic of one peer. Other processes read this.
struct IPStat {
  uint32_t in;   // calls from it; in a free entry, the next free one, or 0
  uint32_t out;  // calls to it
  IpAddr ip;
  uint16_t port;
  uint16_t hnext;
};
static_assert(sizeof(IPStat) == 36);

// The programs that every server has (rpcadminserver.cc, secureserver.cc).
std::unique_ptr<RpcProgram> NewRpcAdminServer(RpcServer& server);
std::unique_ptr<RpcProgram> NewSecureServer(RpcServer& server);

// A host program can set it. Then calls to all clusters are sealed, even if their options say
// otherwise.
extern std::atomic<bool> isSecurityEnabled;

class RpcServer {
 public:
  static constexpr int MaxPorts = 4;

  // Null when there is none.
  static RpcServer* Get(int instance, int serverIndex);

  // Any thread may create it, and has to open its ports before Run.
  explicit RpcServer(const RpcServerOptions& options);
  // Only for a server that never ran.
  ~RpcServer();
  RpcServer(const RpcServer&) = delete;
  RpcServer& operator=(const RpcServer&) = delete;

  // ---- rpcserver.cc: set-up

  // Takes calls on one more port; 0 stands for any free port. Returns the port or a negative errno.
  int ListenOn(uint16_t port, uint16_t rdmaPort = 0);
  // The same for ONC calls. Call it at most once.
  int ListenONC(uint16_t port, uint16_t rdmaPort = 0);
  // Reserves a port from which this process makes its connections: its peers recognise it by that.
  // Returns 0 or an errno.
  int BindToEphemeralPort();

  // Calls to the program run on queue `qid`. Any thread, any time. A later program replaces an
  // earlier one with the same id.
  void ExportProgram(RpcProgram* program, int qid);
  RpcProgram* LookupProgram(uint32_t programId) const;

  // Set which hosts may connect. For the regular ports (before Run), that is this host and those in
  // the list. For ONC (at any time), it is only those in the list, or only this host if it is null.
  // EINVAL for a malformed list.
  int InitWhiteList(const char* subnets);
  int AcceptONCRequestsOnlyFrom(const char* subnets);
  bool AcceptsONCFrom(const IpAddr& peer);

  // Sets the name of this process, for threads and the admin program. Null stands for the calling
  // thread's name, unless there is a name already.
  static void SetProcessName(const char* name);
  static std::string GetProcessName();

  // Frames to unknown peers have the secure form.
  static std::atomic<bool> partOfSecureCluster;

  int iid() const { return iid_; }
  int moduleIdx() const { return moduleIdx_; }
  bool isBrenn() const { return brenn_; }
  uint64_t hostId() const { return hostId_; }
  // Of two peers, the one with the greater id makes the keys.
  uint64_t exchangeId() const { return exchangeId_; }
  uint16_t listenPort() const { return listenPort_.load(std::memory_order_relaxed); }
  uint16_t extListenPort() const { return extListenPort_; }
  uint16_t portONC() const { return portONC_; }
  uint16_t clientBindPort() const { return clientBindPort_; }  // 0: none
  // Whether to ignore the translated addresses that peers announce.
  bool ignoreNatIp() const { return ignoreNatIp_; }
  const RpcAddresses& addresses() const { return addresses_; }
  Compression* compression() const { return compression_; }
  uint32_t minLenForDeserialization() const { return minLenForDeserialization_; }
  RpcBindingInstance& rbi() const { return rbi_; }

  // For calls to programs of this server; created by the first lookup that needs it.
  std::atomic<RpcBinding*> localBinding{nullptr};

  // Traffic by peer. The entry is AnyIpIndex when none is free.
  static constexpr uint32_t AnyIpIndex = 1;
  uint32_t TakeIPStat(const IpAddr& ip, uint16_t port);
  void ReturnIPStat(uint32_t index);
  void CountIPStat(uint32_t index, bool incoming);

  // ---- rpcserver-epoll.cc: the server thread

  // Serves the sockets and the queue as long as the process lives. Returns only when another thread
  // already does that.
  void Run();
  // Wakes the server. Any thread.
  void Poke();

  // Takes over a connected or connecting socket. From now on the loop reports each change of its
  // state once; so always read or write until the socket has or takes nothing more. When the system
  // refuses, returns null and closes the socket.
  RpcSocket* AddSocket(int fd, uint16_t port, RpcConnection* conn);
  // Null when it isn't an open socket of this server.
  RpcSocket* LookupSocket(int fd) const;
  // A caller has shown a ticket, which anyone can repeat.
  void MarkTicketShown(RpcSocket* socket);
  // No stranger any more.
  void MarkKnown(RpcSocket* socket);
  // Only closes the socket: neither the connection nor its calls are told.
  void RemoveSocket(RpcSocket* socket);
  template <typename F>
  void ForEachSocket(F f) const {
    for (const auto& socket : sockets_) {
      if (socket && socket->open) f(*socket);
    }
  }
  template <typename F>
  void ForEachConnection(F f) const {
    ForEachSocket([&f](const RpcSocket& socket) {
      if (socket.conn) f(socket.conn);
    });
  }

  // ---- rpcserver-intake.cc

  // Reads and handles everything that has arrived, or everything before data that no program has
  // asked for yet. Also notices when the peer has closed the connection. Afterwards the socket may
  // be closed.
  void DataArrived(RpcSocket* socket);
  // Continues with that after the steps that are already posted, or after a pause.
  void ReadLater(RpcSocket* socket, uint64_t pauseMs = 0);
  // Records how much of a caller's unfinished frame is kept in memory.
  void CountPart(RpcSocket* socket, size_t bytes);
  // How much of a message from that socket may be in memory now, beside those that are arriving or
  // wait for their program: `room` as before if it has to wait. Others that have been sending
  // theirs for long without getting on may lose their connections for it.
  size_t GrantRoom(RpcSocket* socket, size_t length, size_t room);

  // ---- rpcserver-local.cc

  // Handle a call to a program of this process, and its answer. Nothing is framed or sealed. Any
  // thread.
  void LocalRequest(RpcWorkArea* wa);
  void LocalReply(RpcCallContext* context, RpcWorkArea* replyWA);

  // Hands a call over to its program; `context->conn` is the caller.
  void DispatchNewCall(RpcCallContext* context);

  // ---- rpcadminserver.cc: what a caller may do to this process; on the server thread

  bool IsOnThisHost(const RpcCallContext& context) const;
  // True for root and the process's own user; without security, for callers on this host.
  bool MayChangeThings(const RpcCallContext& context) const;

  // ---- rpcserver-onc.cc

  // Takes a call that the RDMA transport received on a connection from CreateAnonRdmaOnc. False
  // when no program serves it; then the transport keeps the work area and buffers. Any thread.
  static bool HandleDataArrivedOnRdmaOnc(RpcConnection* conn, const uint8_t* recvBuf,
                                         uint32_t recvBufLen, uint8_t* replyBuf,
                                         uint32_t replyBufSize, uint32_t rdmaHeaderSize,
                                         void* rdmaWA);

 private:
  struct ProgramEntry {
    ProgramEntry* next;
    RpcProgram* program;
  };
  struct Listener {
    int fd = -1;
    uint16_t port = 0;
    RpcPortType type = PT_Regular;
  };
  static constexpr int kProgramTabSize = 17;
  static constexpr const char* kThisHost = "127.0.0.0/8,::1/128";
  static constexpr int kMaxEvents = 64;

  static int Open(Listener* listener);  // on its port, any for 0; an errno
  int Listen(uint16_t port, RpcPortType type);
  void InitIPStats(void* mem, uint32_t size);
  void StartRdma(uint16_t port, uint16_t rdmaPort, RpcPortType type);

  void HandleEvent(uint64_t word, uint32_t events);
  void AcceptConnections(const Listener& listener);
  // Called after its socket hung up.
  void ListenAgain(size_t index);
  bool MayConnect(const Listener& listener, const IpAddr& peer);
  bool KeepDescriptorsFree(int64_t used);
  // When there are no descriptors for new connections, leaves them to the system for a moment.
  void PauseAccepting(int err);
  static void AcceptAgain(void* server, int err);
  void WatchListeners(uint32_t events);

  const int iid_;
  const int moduleIdx_;
  const bool brenn_;
  RpcBindingInstance& rbi_;
  const RpcAddresses addresses_;
  const uint16_t extListenPort_;
  Compression* const compression_;
  const uint32_t minLenForDeserialization_;
  const bool ignoreNatIp_;
  uint64_t hostId_;
  uint64_t exchangeId_;

  std::atomic<uint16_t> listenPort_{0};  // the first regular one
  int numPorts_ = 0;
  uint16_t portONC_ = 0;
  uint16_t clientBindPort_ = 0;
  int clientBindSock_ = -1;

  // Readers need no lock: entries are only added, in front.
  Mutex programMtx_;
  std::atomic<ProgramEntry*> programEntry_[kProgramTabSize] = {};
  const std::unique_ptr<RpcProgram> rpcAdmin_;
  const std::unique_ptr<RpcProgram> secureProg_;

  IPStat ownIpStats_[2] = {};
  IPStat* ipStats_ = ownIpStats_;
  Mutex ipStatMtx_;
  uint32_t lruHead_ VEXA_GUARDED_BY(ipStatMtx_) = 0;  // the first free entry

  std::unique_ptr<SubnetList> whitelist_;
  Mutex acceptMtx_;
  SubnetList acceptSubnets_ VEXA_GUARDED_BY(acceptMtx_);

  const int epollFd_;
  const int wakeFd_;

  // Only for the server thread, once it runs.
  std::vector<Listener> listeners_;
  std::vector<std::unique_ptr<RpcSocket>> sockets_;  // by file descriptor
  std::vector<FrameReaderPtr> closedReaders_;        // may still be in use further up the stack
  SilentSockets silent_;                             // have shown no ticket; the oldest first
  SilentSockets unproven_;                           // have shown one that may be a copy; likewise
  PartialSockets parts_;                             // likewise
  size_t partBytes_ = 0;
  uint64_t noneIdleEra_ = 0;  // when too few connections were idle for KeepDescriptorsFree
  bool acceptPaused_ = false;
  GlobalDispatchWA acceptWA_;
};

}  // namespace vexa::fs
