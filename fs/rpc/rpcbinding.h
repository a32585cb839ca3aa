// Bindings: the peers that we talk to.
//
// A binding stands for one program at one peer: a server that we call, a process that called us,
// or a program of this very process. It reaches a remote peer through up to 16 addresses with one
// TCP connection each, opens them when there is something to send, and opens them again after a
// failure. Callers get a binding from GetBindingTo, use it from any thread and keep it as long as
// they like: bindings are never freed.
//
// The process has up to 32 RPC instances (the library uses instance 0) with up to four RPC servers
// each. A server has one thread, which serves one scheduler queue and owns all connections and
// calls of the server's bindings. Functions marked "any thread" only post to it.
//
// The classes are spread over rpcbinding-*.cc by task; the declarations name the file.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/cpuq.h"
#include "fs/common/hashtable.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpcheader.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {

class AuthenticationResp;
class Key;
class QueryBindingsResponse;
class QueryContextsResponse;
class RdmaEndPoint;
class RpcBinding;
class RpcBindingInstance;
class RpcBindingRequest;
class RpcHeader;
class RpcProgram;
class RpcServer;
class Ticket;
class TicketAndKey;
enum ServerKeyType : int;
struct RpcCallInfo;
struct RpcSocket;

constexpr int kServersPerInstance = 4;

// The state of a binding or a connection. The numbers appear in reports.
enum class ConnectState : uint8_t {
  Disconnect = 0,
  Connecting = 1,
  Connected = 2,
  Failed = 3,    // its calls are being failed
  Unusable = 4,  // closed for good
  // Connections: an operator removed the host. Opened again only when no other is left.
  BlackList = 5,
  Authenticating = 6,
  Local = 7,  // a program of this process: nothing goes over a socket
  Program = 8,
};

// What a peer may do here, by a ticket that it has shown.
struct PeerRights {
  PeerRights() = default;
  PeerRights(const RpcCallInfo& call, std::shared_ptr<const Ticket> shown, ServerKeyType type);

  std::shared_ptr<const Ticket> ticket;  // null: it has shown none
  ServerKeyType keyType{};
  uint32_t epoch = 0;  // the peer's, the same on all of its connections
  bool allowImpersonation = false;
  bool impersonationScoped = false;
};

// What is known of a TCP connection. All of it is reset when the connection is closed.
struct OpenConnection {
  ConnectState connectState_ = ConnectState::Disconnect;
  RpcSocket* socket_ = nullptr;  // null: closed
  uint32_t myConnId_ = 0;        // each side's id for the connection
  uint32_t peerConnId_ = 0;
  bool knowPeerId_ = false;  // peerConnId_ is set
  // The id belongs to this connection only, because it came under the session key.
  bool tookPeerId_ = false;
  uint64_t sequence_ = 0;          // of the last request sent,
  uint64_t lastSeenSequence_ = 0;  // and received: older ones are replays
  bool sentRequest_ = false;       // the peer knows who we are: the session key seals from now on
  bool peerHasKey_ = false;        // the peer has used the session key here
  bool openedByPeer_ = false;
  PeerRights rights_;          // by the ticket that the peer has shown here
  bool writeBlocked_ = false;  // the socket is full; the event loop tells when it isn't
  bool handshake_ = false;     // peerCapabilities_ won't change any more
  uint32_t peerCapabilities_ = 0;
  // The last request that was sent when one of them had timed out: the peer may not have read them
  // yet. 0 once it has answered a later one.
  uint64_t inDoubt_ = 0;
  int seenRequests_ = 0;
  int seenReplies_ = 0;
  int silentLooks_ = 0;  // looks in a row at which the system was sending again (CloseForgotten)
};

// One address of a binding, and the TCP connection to it while there is one. Part of its binding;
// used on the server thread only.
class RpcConnection : public OpenConnection {
 public:
  // ---- rpcbinding-connect.cc

  // Gives the connection an open socket.
  void Attach(RpcSocket* socket);
  // Called when the socket has connected or failed to.
  void NotifyConnected();
  // Called when the peer has authenticated itself on this connection: what waited for that goes on.
  void MarkAuthenticated();

  // ---- rpcbinding-send.cc

  // Called when the socket takes data again.
  void NotifyReadyToWrite();
  // Writes frames from its own queue and the binding's, as many as fit into one system call. False
  // when there was nothing to write, or no room for it.
  bool Write();
  // Queues a frame that has to be sent on this connection. Builds it if necessary.
  void Enqueue(RpcWorkArea* wa);

  // ---- rpcbinding-close.cc

  // Closes the socket, if it has one. Frames that it was writing are sent on another connection.
  // Calls that were sent on it end with `err`, and so does the one that gets data from it
  // (reading_); when no connection is left, all calls of the binding end.
  void CloseConnection(int err);
  // Called for each frame that arrives: after 17 frames, the peer's capabilities are final.
  void updateCounters(uint32_t capabilities, bool isRequest);

  // ---- rpcbinding-ticket.cc

  // For calls that come on it. Where we have connected to the peer, it needn't have shown a ticket;
  // then it has the rights that it has proved elsewhere.
  const PeerRights& rights() const;
  // Anyone can repeat an authentication, but only the peer goes on with the key in our answer.
  bool MayBeStrangers() const { return openedByPeer_ && !peerHasKey_; }

  RpcBinding* binding_ = nullptr;

  // The address. A slot gets another one only while its binding is locked (wkBindingMtx), and then
  // the slot's number grows. So code that remembers a slot can tell that it has another address.
  IpAddr ip_;
  std::atomic<uint32_t> slotNumber_{0};
  bool wellKnown_ = false;  // given by a caller that asked for the binding, so we may connect to it
  RpcConnection* wkNext_ = nullptr;  // in its chain of well-known connections
  // An earlier one was forgotten (CloseForgotten). The peer may still have it, so from our own
  // port, there can't be another.
  bool wasForgotten_ = false;

  std::atomic<bool> rdmaConnectTried_{false};  // the RDMA thread clears it

  RpcWAQueue xmitQ_;                // built frames to be written; the first may be partly written
  RpcWorkArea* reading_ = nullptr;  // receives the data that is arriving

 private:
  struct Batch;

  bool InitiateCall(RpcWorkArea* wa);
  bool CanSeal(const RpcWorkArea& wa);
  bool MayTakeSealed(const RpcWorkArea& wa);
  RpcWorkArea* TakeFrame();
  void Gather(Batch* batch);
  void FrameWritten(RpcWorkArea* wa);
  bool CanRdmaConnect(const RpcWorkArea& wa);
  void ReturnFrames(int err);
};

// The connection ids that a peer has used: the 64 highest. Lower ones are treated as used. The peer
// also numbers its connections to others, so there may be wide gaps (rpcserver-open.cc).
class UsedIds {
 public:
  bool Contains(uint32_t id) const;
  void Add(uint32_t id);

 private:
  std::vector<uint32_t> ids_;
  uint32_t dropped_ = 0;  // the highest id that isn't kept any more; no connection has the id 0
};

// Memory for calls from peers.
struct HeldBytes {
  size_t calls = 0;     // that wait for their program, or for its answer,
  size_t messages = 0;  // and for those of their messages that are kept outside of the call
  size_t answers = 0;   // that aren't written yet
};

class RpcBinding {
 public:
  static constexpr int MaxIps = 16;
  static constexpr int MaxLines = 10;
  static constexpr int SessionKeyRenewalTimeSecs = 3300;

  // Settings for the whole process, made while it starts.
  static std::atomic<int> timeoutSeconds_;  // of calls; 300
  static std::atomic<int>
      connectTimeoutMillis_;  // of blocking calls that aren't connected yet; 0: as above
  static std::atomic<uint32_t>
      inactiveThreshold100Millis_;  // a binding that was idle for longer reconnects; 0: never

  // ================ Any thread ================

  // ---- rpcbinding-lookup.cc

  // The binding for that peer: the existing one, to which it adds the request's addresses, or a new
  // one. Never null. The request has at least one address.
  static RpcBinding* GetBindingTo(const RpcBindingRequest& request);
  // For whom a binding is looked up: code of this process, or a remote caller, which may have shown
  // a ticket.
  struct Asker {
    bool byName = false;  // with the name of a cluster
    bool isCaller = false;
    const Ticket* ticket = nullptr;
    ServerKeyType keyType{};
  };
  // A new one, for calls to a program of this process.
  static RpcBinding* GetLocalBindingTo(RpcProgram* program);

  // ---- rpcbinding-send.cc

  // Calls the peer. `cb` gets 0 when `call.reply` is filled and the data is in its buffers, else
  // the error: ETIMEDOUT, ErrNoTicket, ... It runs on the caller's queue.
  void SendRequest(const RpcCall& call, DispatchCallback cb, void* arg, RpcWorkArea* wa);

  // ---- rpcbinding-reply.cc: for programs that were called

  // Each of the first four ends the call; don't use `context` afterwards.
  void SendReply(RpcCallContext* context, const RpcMessage& reply, DispatchCallback cb, void* arg,
                 RpcWorkArea* wa);
  // Bytes that are a whole record of the caller's protocol, for calls that came by ONC.
  void SendONCReply(RpcCallContext* context, const iovec* iov, int iovlen, DispatchCallback cb,
                    void* arg, RpcWorkArea* wa);
  void RejectCall(RpcCallContext* context, RpcRejection why = RejectUnknown,
                  bool encryptMsg = true);
  // Ends the call without an answer.
  void ReleaseResources(RpcCallContext* context);

  // Reads the data that came with a call, context->dataLen bytes, before it is answered.
  // EPROTO, and nothing is read, when the buffers are smaller than that. `remoteIov` are the
  // caller's own buffers, if it registered them for RDMA.
  void GetData(RpcCallContext* context, iovec* iov, int iovlen, DispatchCallback cb, void* arg,
               RpcWorkArea* wa, const iovec* remoteIov = nullptr, int remoteIovLen = 0);

  // ---- rpcbinding-close.cc

  // Closes the binding's connections; the next call opens them again.
  void CloseBinding(DispatchCallback cb, void* arg, RpcWorkArea* wa);
  // Closes the connection on which a call came.
  void CloseIncomingConnection(RpcCallContext* context, DispatchCallback cb, void* arg,
                               RpcWorkArea* wa);
  // Permanently closes all connections of a server's bindings to a host. ENOENT when there is none.
  static void RemoveConnFromBinding(const IpAddr& host, int serverIndex, DispatchCallback cb,
                                    void* arg, RpcWorkArea* wa);

  // ---- rpcbinding-report.cc

  struct ReportOptions {
    IpAddr host;  // only bindings that have this address; empty: all
    bool verbose = false;
    bool clearErrors = false;  // only bindings that had errors; their count starts anew
  };
  // Describes the connections of a server's bindings.
  static void QueryBindings(const ReportOptions& options, int serverIndex,
                            QueryBindingsResponse* response, DispatchCallback cb, void* arg,
                            RpcWorkArea* wa);

  // ---- rpcbinding-ticket.cc

  // Refuses the tickets that users made up to a time, in milliseconds, and closes the connections
  // of callers that presented one. The arrays are copied.
  static void BlacklistUsersAndCloseConnections(const uint32_t* uids, const uint64_t* times,
                                                int numUids, bool reinit, int serverIndex);
  static void RemoveFromBlacklist(const uint32_t* uids, int numUids, int serverIndex);
  // Gives all bindings of a server the user's new tickets, and sends them to the peers. `cb` runs
  // on the server thread; if a peer refused its ticket, with that error.
  static void RefreshTicketOnAllBinding(int serverIndex, DispatchCallback cb, void* arg);

  // ---- rpcbinding.cc

  int moduleIdx() const { return moduleIdx_; }
  int serverQid() const { return GlobalDispatch::ServerQid(moduleIdx_); }
  uint16_t port() const { return port_; }
  bool peerLocal() const { return peerLocal_; }
  bool isLocal() const {
    const ConnectState state = connectState_.load(std::memory_order_relaxed);
    return state == ConnectState::Local || state == ConnectState::Program;
  }
  bool isConnected() const {
    return connectState_.load(std::memory_order_relaxed) == ConnectState::Connected;
  }
  const char* clusterName() const { return clusterName_.load(std::memory_order_acquire); }

  // The address with which it was made, and the port: "10.0.0.1:7222", or "INVALID IP:PORT".
  void GetPeerSockAddr(char* buf, size_t len) const;
  std::string GetPeerSockAddr() const;
  // The smallest IPv4 address among as many as there are open connections, at least one; 0 when
  // there is none, or an IPv6 one. The first other result stays.
  uint32_t LowestPeerIp();

  static bool RedFlags(uint32_t flags);  // they contradict each other

  // ================ The RPC layer, on the server thread ================

  // ---- rpcbinding-lookup.cc: bindings for those who call us

  // Looks for the addresses that the caller says it has; null when there is no room for it. The
  // ticket is null if the caller showed none.
  static RpcConnection* FindExistingOrCreateAnon(const RpcHeader& hdr, RpcSocket* socket,
                                                 const Ticket* ticket, ServerKeyType keyType);
  static RpcConnection* CreateAnon(RpcSocket* socket, const IpAddr& ip, bool isONC);
  static RpcConnection* CreateAnonRdmaOnc(const IpAddr& ip, uint16_t listenPort, uint16_t destPort,
                                          int serverIndex, int instance);

  // ---- rpcbinding-connect.cc

  // Decides by the binding's state what to do with a call: it is sent, waits for a connection, runs
  // in this process or fails. `pauseMs`: for how long it has just waited for a descriptor.
  void ConnectToPeer(RpcWorkArea* wa, int pauseMs = 0);
  // From now on, the connection can be used, and so can the binding.
  void SetConnected(RpcConnection* conn);
  // Called when the peer has authenticated itself: all connections that waited for that can be
  // used.
  void MarkAuthenticated();
  // Looks for a ticket when there is none or it has expired. 0, ErrNoTicket or ErrTicketExpired.
  int EnsureTicket();
  // Takes the user's present ticket, if there is one.
  void RenewTicket();
  // Any thread. Only the first call has an effect.
  void SetRdmaPort(uint16_t port);
  void RefreshRdmaConnections();

  // ---- rpcbinding-ticket.cc

  // The peer has a new ticket for all of its connections.
  void RenewRights(const PeerRights& renewed);

  // ---- rpcbinding-send.cc

  // Any thread. Starts a call that SendRequest, or a similar function, has filled in.
  void PostCall(RpcWorkArea* wa);
  // The same on the server thread; the completion runs on wa->srcCpuQid.
  void NewCall(RpcWorkArea* wa);
  // Queues a call or a built reply, which is sent by the next SendQueued, or when there is a
  // connection for it.
  void XmitOnAnyConnection(RpcWorkArea* wa, bool enqueueAtHead = false);
  // Call it when there is something new to send, or a new way to send it.
  void SendLater();
  bool SendQueued();

  // ---- rpcbinding-frame.cc

  struct FrameInfo {
    bool isRequest;
    bool doNotTimeout;
    bool withTicket;      // authentication, and the first request of a connection,
    bool withSessionKey;  // which also tells the peer this key
    const Key* key;       // seals the frame if the work area asks for that
    uint32_t callId;
    uint32_t epoch;
    uint64_t sequence;
    uint32_t connId;
    uint32_t peerCapabilities;  // for replies: what the request said
  };
  // Builds the frame of wa->call. Returns 0 or an errno. After ETIME, the peer's ticket has
  // expired, and the binding's connections have to be closed.
  int FormatMsg(RpcWorkArea* wa, const FrameInfo& info);
  // Builds the frame of a reply, releases the call's context and sends the reply.
  void FormatNewMsg(RpcWorkArea* wa);
  // For large messages, if the host program has threads for them (Compression). The first
  // serialises a reply and goes on with FormatNewMsg. The second parses wa->serializedMsg into
  // wa->call.reply; then `next` runs on the server's queue with 0 or EPROTO.
  void OffloadSerialize(RpcWorkArea* wa);
  void OffloadDeserialize(RpcWorkArea* wa, DispatchCallback next);
  // When the binding's session key is too old, makes the next one, unless there is one already.
  // False while it isn't.
  bool MakeNextKeyIfDue();
  // From now on, the next session key is used.
  void RotateSessionKeys();

  // ---- rpcbinding-reply.cc

  void NewReply(RpcWorkArea* wa);
  // The key that seals the reply to a call; null when there is none that the caller knows.
  const Key* ReplyKey(const RpcCallContext& context) const;
  // Sends an answer whose frame is built.
  void XmitAnswer(RpcWorkArea* wa);
  // While too many of the peer's calls wait for an answer, or too many answers wait for the peer to
  // read them, its next call may not be read from this connection. Then returns true, and ReadOn
  // will be called.
  bool HoldBackIfFull(const RpcConnection& conn);
  // Counts memory that a call or its answer takes; a negative number when it is free again.
  void CountHeld(size_t HeldBytes::* what, ptrdiff_t bytes);
  // Goes on reading from the peer if that was stopped (heldBack_).
  void ReadOn();
  // Releases a context. Data that wasn't read is skipped.
  void ConsumeStaleOrFreeContext(RpcCallContext* context);
  void PostReply(RpcCallContext* context, RpcWorkArea* wa);
  void SendBuiltReply(RpcWorkArea* wa);
  void GetDataStart(RpcWorkArea* wa);

  // ---- rpcbinding-close.cc

  // When no connection is left: ends all calls with `err`. An anonymous binding becomes unusable,
  // any other connects again for its next call.
  void CloseBinding(int err);
  void CloseAllConnections(int err);
  // Whether a call is under way, ours or the peer's.
  bool HasCalls() const;
  // Called when another program than the peer has this address. The connection is closed already.
  void RemoveIP(RpcConnection* conn);
  // Called when a connection is gone.
  void ConnectionClosed(int err);

  // ---- rpcbinding.cc

  RpcBinding();
  ~RpcBinding();
  // Resets everything except slot numbers, the diagnostic ring and the RDMA side.
  void ReInit();
  // Gives an address the next slot and returns that; null when all are taken. The caller holds
  // wkBindingMtx, unless no other thread knows the binding yet.
  RpcConnection* AddIp(const IpAddr& ip, bool wellKnown);

  RpcBindingInstance& rbi() const;
  RpcServer& server() const;
  // The connections in use are those below numIps_.
  RpcConnection* conn(int i) { return &peer_[peerIndex_[i]]; }
  const RpcConnection* conn(int i) const { return &peer_[peerIndex_[i]]; }
  // Notes a step for binding reports.
  void Mark(int line = __builtin_LINE());

  // Set when the binding is made.
  uint8_t iid_ = 0;
  uint8_t moduleIdx_ = 0;
  uint16_t port_ = 0;           // the peer program's port; 0 for callers that told none
  uint16_t listenPort_ = 0;     // our port, as this peer sees it
  uint16_t extListenPort_ = 0;  // and as external peers see it
  IpAddr firstIp_;              // identifies the binding in logs
  IpAddr natIp_;                // the peer's translated address, if any
  uint64_t peerId_ = 0;         // identifies the peer's process; 0: not known
  bool secure_ = false;         // connections authenticate, frames are sealed
  bool peerLocal_ = false;      // the first address is this host's
  bool isONC_ = false;
  bool isRdmaOnc_ = false;
  std::atomic<bool> doNotTimeout_{false};  // also set later, by hosts
  bool failAllOnTimeout_ = false;          // one time-out ends all calls of the binding
  uint16_t cpuQ_ = 0;                      // of the program, in state Program
  uint32_t ipStatIdx_ = 0;

  // Set by lookups, which hold wkBindingMtx, and read by the server thread as it goes.
  std::atomic<uint32_t> flags_{0};  // RpcFlag
  std::atomic<bool> anon_{false};   // only the peer itself has asked for it
  std::atomic<ServerKeyType> keyType_{};
  std::atomic<const char*> clusterName_{nullptr};  // never freed
  std::atomic<uint8_t> numIps_{0};
  uint32_t lowestIp_ = 0;  // LowestPeerIp; 0: not known yet. Guarded by wkBindingMtx
  uint8_t peerIndex_[MaxIps];
  RpcConnection peer_[MaxIps];

  std::atomic<ConnectState> connectState_{ConnectState::Disconnect};

  std::atomic<int> callers_{0};  // calls from the peer that aren't over: RpcCallContext::SetCaller

  // The rest belongs to the server thread.
  // Changes each time the binding connects, so that old replies are recognised.
  uint32_t epoch_ = 0;
  uint32_t nextCallId_ = 0;
  std::atomic<int> ipsConnected_{0};  // others read it
  int nextXmitPeer_ = 0;              // where the search for a free connection starts
  bool newIpsDropped_ = false;
  uint32_t lastSendRequestEra_ = 0;
  int64_t noRoomMs_ = 0;       // when there was last no descriptor for a connection
  int64_t unusableSince_ = 0;  // clk::MonoMs

  // Our calls that were sent to the peer, or are being sent, and have no answer yet. It may come on
  // any connection.
  int callsOut_ = 0;
  HeldBytes held_;         // for this peer's calls
  bool heldBack_ = false;  // its next call isn't read until that is less

  RpcWAQueue xmitQ_;               // frames that no connection has taken yet
  ListLink<RpcBinding> sendLink_;  // in the list of bindings with something to send
  ListLink<RpcBinding> freeLink_;  // in the list of unusable or free bindings

  // Identity and keys. First the ticket that we present.
  std::shared_ptr<TicketAndKey> ticketAndKeyToUse_;
  // The one of our last authentication, whose answer may be on its way.
  std::shared_ptr<TicketAndKey> sentTicket_;
  PeerRights rights_;      // those that the peer has proved last: RpcConnection::rights
  bool isServer_ = false;  // the peer could open our ticket
  std::atomic<bool> allowImpersonation_{false};  // the host allows it, whatever the peer's ticket
  bool sessionKeyServer_ = false;                // we renew the session key, not the peer
  std::unique_ptr<Key> sessionKey_;
  // An open connection on which the peer got the session key from us.
  RpcConnection* gaveKeyOn_ = nullptr;
  std::unique_ptr<Key> prevSessionKey_;    // still accepted
  std::unique_ptr<Key> nextSessionKey_;    // announced
  std::unique_ptr<Key> unusedSessionKey_;  // made at the same time as the peer's, which won
  uint32_t keyNum_ = 0;
  UsedIds usedConnIds_;  // ids used under these keys, so that old frames can't be replayed
  uint64_t renewalEra_ = 0;

  bool handshake_ = false;  // peerCapabilities_ applies to all connections
  uint32_t peerCapabilities_ = 0;

  // For reports.
  uint16_t errors_ = 0;
  uint64_t inBytes_ = 0;
  uint64_t outBytes_ = 0;
  int lineIdx_ = 0;
  uint16_t lineDbgInfo_[MaxLines] = {};

  // Also set by clients, for servers with an RDMA port.
  std::atomic<uint16_t> rdmaPort_{0};
  int sendAccessInfo_ = 0;                            // this many frames still have to offer it
  std::atomic<RdmaEndPoint*> rdmaEndPoint_{nullptr};  // made by the RDMA thread
  std::string rdmaAccessInfo_;                        // serialised

 private:
  friend class RpcConnection;
  friend class RpcBindingInstance;

  static RpcBinding* MakeLocal(RpcServer& server, int qid);
  static RpcBinding* FindOrMake(const RpcBindingRequest& request, const Asker& asker);
  bool MayBeFor(const Asker& asker) const;
  bool IsServersTicket(const Asker& asker) const;
  RpcConnection* Accept(RpcSocket* socket, const IpAddr& peerIp);
  RpcConnection* MakePlace(const IpAddr& peerIp);
  void CloseDuplicates(const RpcConnection& newest);
  int OpenConnections();
  void ForgiveBlackListed();
  void StartAuthentication(RpcConnection* conn);
  void ConnectionAuthenticated(const AuthenticationResp& response, int err);
  void DeInit();
  bool Retire();
  // A connection in that state, or null.
  RpcConnection* FindConnection(ConnectState state);
  // Whether a connection that is added can be used at once.
  bool isProven() const { return !secure_ || (isConnected() && !authenticating_); }

  // What kind of caller was the first to use this binding with a ticket. Guarded by wkBindingMtx.
  enum class Caller : uint8_t { None, User, Server } firstCaller_ = Caller::None;
  uint32_t firstCallersUid_ = 0;

  RpcConnection* authenticating_ = nullptr;  // has the authentication for which the others wait
};

// All bindings and calls of one RPC server. Exists from its first set-up until the process ends.
class RpcBindingInstance {
 public:
  // Null until the server is set up.
  static RpcBindingInstance* Get(int instance, int serverIndex);
  // Creates it if necessary.
  static RpcBindingInstance* Init(int instance, int serverIndex);

  // ---- rpcbinding.cc, any thread

  // A new binding or a recycled one, with iid_ and moduleIdx_ set.
  RpcBinding* AllocRpcBinding();
  // Call it when nothing uses the binding any more.
  void Recycle(RpcBinding* binding);
  uint32_t NextEpoch() { return lastEpoch_.fetch_add(1, std::memory_order_relaxed) + 1; }
  bool HasUsedEpoch(uint32_t epoch) const {
    const uint32_t last = lastEpoch_.load(std::memory_order_relaxed);
    return last - epoch < last - beforeEpochs_;  // they may start again at 0
  }
  // Ids are unique among all bindings, because a peer may see several of them as one.
  uint32_t NextConnId() { return lastConnId_.fetch_add(1, std::memory_order_relaxed) + 1; }

  // ---- rpcbinding-lookup.cc, any thread

  // The copy of that name that all bindings share; makes it if necessary.
  const char* GetClusterName(const char* name) VEXA_REQUIRES(wkBindingMtx);
  RpcBinding* LookupWKBindingWithZeroPeerId(const IpAddr* ips, int numIps, uint16_t port,
                                            const IpAddr& natIp, uint16_t listenPort,
                                            uint32_t flags, const RpcBinding::Asker& asker)
      VEXA_REQUIRES(wkBindingMtx);
  RpcBinding* LookupWKBinding(const IpAddr& ip, uint16_t port, const IpAddr& natIp,
                              uint16_t listenPort, uint32_t flags, uint64_t peerId, bool isAnon,
                              const RpcBinding::Asker& asker) VEXA_REQUIRES(wkBindingMtx);
  std::vector<RpcConnection*> WellKnownConnections();
  std::vector<RpcBinding*> WellKnownBindings();
  void AddToWKConnections(RpcConnection* conn) VEXA_REQUIRES(wkBindingMtx);
  void RemoveFromWKConnections(RpcConnection* conn) VEXA_REQUIRES(wkBindingMtx);

  // ---- rpcbinding-calls.cc: the table of calls, the time-out wheel, completion

  void SaveCallWA(RpcWorkArea* wa);
  static void RemoveCallWA(RpcWorkArea* wa);  // if it is there
  // For the reader of a reply: takes the call out of the table, so that nothing else ends it. Null
  // when it isn't there any more, or was sent again and this answers the copy that got lost.
  RpcWorkArea* RetrieveCallWA(const RpcBinding* binding, const RpcHeader& answer);
  // Starts the work area's time-out, if it has one.
  void RememberWA(RpcWorkArea* wa, uint64_t timeoutMs);
  // Every call ends here: this takes it out of all queues and tables, frees its frame and posts the
  // completion, which never runs at once. If a call was answered while its frame is still being
  // written, it ends when the frame is written.
  void CallAllCBs(RpcWorkArea* wa, int err);
  // Called at the late answer to a call that has timed out, or when there can't be one any more:
  // the buffers that the call lent to the peer are free again.
  void ReleaseLent(const RpcBinding* binding, uint32_t callId, uint32_t epoch);
  void ReleaseLent(const RpcConnection* conn);
  // Ends the calls that were sent on the connection (null: on any) and wait for their replies.
  void FailPendingCalls(const RpcBinding* binding, const RpcConnection* conn, int err);
  // Starts the wheel; it never stops.
  void StartCallTimer();
  size_t heldMessages() const { return held_.messages; }
  // Whether the peers leave so many answers unread that each has to show that it reads.
  bool HoldsManyAnswers() const;
  // Time in ticks of the wheel.
  static uint64_t era() { return static_cast<uint64_t>(clk::MonoMs()) / kTickMs; }

  // ---- rpcbinding-send.cc

  // The event loop calls it between a round of work and the next look at the sockets: what was
  // queued meanwhile goes out together. False when there was nothing.
  bool SendQueued();

  // ---- rpcbinding-close.cc

  // Bindings that have been unusable for 900 seconds (when there are thousands of them, for one
  // second) can be used for other peers, unless a call still refers to them. Called with each tick
  // of the wheel.
  void RecycleUnusables();
  // Closes the connections that something between us and the peer has forgotten. The next calls
  // open new ones; on these, the system would go on trying for a quarter of an hour.
  void CloseForgotten();
  // Closes the connections that nobody uses, `most` and the rest of a binding at most. False when
  // there are fewer than `least`: then it closes none.
  bool CloseIdle(size_t least, size_t most = SIZE_MAX);
  // Called with each socket that we open. When few descriptors are left, closes all connections
  // that nobody uses, if that gives many.
  void KeepDescriptorsFree(int newSocket);

  const int iid_;
  const int serverId_;

  // Guards the table of well-known connections, the bindings that lookups create or extend, and
  // changes of their address slots. Nothing is closed or completed under it.
  Mutex wkBindingMtx;

 private:
  friend class RpcBinding;
  friend class RpcConnection;

  RpcBindingInstance(int instance, int serverIndex);

  static constexpr int kBindingTabSize = 2053;
  static constexpr int kCallsTabSize = 1021;
  static constexpr int kWheelSlots = 3000;  // of 100 ms
  static constexpr int kTickMs = 100;

  static void RunCallTimer(void* rbi, int err);
  void TimeoutCall(RpcWorkArea* wa);
  RpcConnection*& WellKnownChain(const IpAddr& ip, uint16_t port) VEXA_REQUIRES(wkBindingMtx);
  template <typename Accept>
  RpcBinding* FindWellKnown(const IpAddr& ip, uint16_t port, const IpAddr& natIp,
                            uint16_t listenPort, uint32_t flags, Accept accept)
      VEXA_REQUIRES(wkBindingMtx);
  bool BlackListHost(const IpAddr& host);

  RpcConnection* wellKnownConnections_[kBindingTabSize] VEXA_GUARDED_BY(wkBindingMtx) = {};
  HashTableBase<const char*, const char*, hash_t, compare_t> clusterNames_
      VEXA_GUARDED_BY(wkBindingMtx){17};

  Mutex bindingAllocMtx;
  using BindingList = LinkedList<RpcBinding, &RpcBinding::freeLink_>;
  BindingList availList_ VEXA_GUARDED_BY(bindingAllocMtx);

  const uint32_t beforeEpochs_;
  std::atomic<uint32_t> lastEpoch_;
  std::atomic<uint32_t> lastConnId_{0};

  // Only the server thread uses this.
  HeldBytes held_;            // for the calls of all peers
  bool anyHeldBack_ = false;  // RpcBinding::heldBack_
  RpcWACallChain callsTab_[kCallsTabSize];
  struct Lent {
    const RpcBinding* binding;
    const RpcConnection* conn;
    uint32_t callId;
    uint32_t epoch;
    std::shared_ptr<void> memory;
  };
  std::vector<Lent> lent_;  // buffers lent with calls that have timed out
  RpcWAWheelSlot wheel_[kWheelSlots];
  uint64_t nextTick_ = 0;  // of the wheel; 0: it doesn't run
  bool wheelLate_ = false;
  GlobalDispatchWA callTimerWA_;
  BindingList unusable_;  // the oldest first
  LinkedList<RpcBinding, &RpcBinding::sendLink_> toSend_;
  std::unique_ptr<RpcHeader> scratchHeader_;  // of the frame being built; keeps its memory
};

// ---- rpcbinding-connect.cc, any thread

// Starts a TCP connection, from an address that the server's subnets allow. It may still be
// connecting afterwards. Returns 0 or an errno.
int ConnectTo(const RpcServer& server, const IpAddr& ip, uint16_t port, int* sock,
              bool fromOwnPort = true);
// Makes the connection break after a while if the peer's host vanishes without closing it.
void StartKeepalive(int sock);

// ---- rpcbinding-report.cc, any thread

// A number by which reports tell objects apart. Their addresses would help an attacker.
uint64_t NameOf(const void* object);

// The other end of a socket; false when it has none.
bool GetPeer(int sock, IpAddr* ip, uint16_t* port);
// Whether two sockets of this process are connected to each other.
bool AreEndsOfOne(int sock, int other);

}  // namespace vexa::fs
