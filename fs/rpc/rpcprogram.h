// For code that serves remote calls: a program, and a call that has arrived.
//
// A program is exported once (RpcServer::ExportProgram, or RpcThr::ExportProgram to serve it on
// threads of its own) and stays for the life of the process. Each call must end in exactly one of
// RpcBinding's SendReply, SendONCReply, RejectCall and ReleaseResources.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

#include "fs/common/ipaddr.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"
#include "fs/server/common/slab.h"

namespace vexa::fs {

class CredentialsMsg;
class QueryContextsResponse;
class RpcBinding;
class RpcCallContext;
class RpcConnection;
class RpcWorkArea;
class Ticket;
enum ServerKeyType : int;

class RpcProgram {
 public:
  // Takes over the delivery of a program's calls; runs on the server thread.
  using Dispatcher = void (*)(RpcBinding* binding, RpcCallContext* context);

  explicit RpcProgram(uint32_t programId) : programId_(programId) {}
  virtual ~RpcProgram();
  RpcProgram(const RpcProgram&) = delete;
  RpcProgram& operator=(const RpcProgram&) = delete;

  // A call. The message lives as long as the context. Runs on queue CpuQ(), or on a thread that a
  // dispatcher chose; JniRequestArrived when that one is attached to a Java machine.
  virtual void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedureId,
                              uint32_t msgLen, const void* msg);
  virtual void JniRequestArrived(void* env, RpcBinding* binding, RpcCallContext* context,
                                 uint16_t procedureId, uint32_t msgLen, const void* msg);
  virtual int CpuQ(uint16_t procedureId) const;

  uint32_t programId() const { return programId_; }
  Dispatcher dispatcher() const { return dispatchFunc_; }
  // Call both before the program is exported.
  void SetDispatcher(Dispatcher dispatcher) { dispatchFunc_ = dispatcher; }
  void SetCpuQ(int qid) { cpuQ_ = qid; }

 private:
  const uint32_t programId_;
  int cpuQ_ = 0;
  Dispatcher dispatchFunc_ = nullptr;
};

// What is known about a call that has arrived.
struct RpcCallInfo {
  // ---- The caller

  IpAddr peerIp_;
  IpAddr natIp_;
  uint16_t peerPort_ = 0;
  ServerKeyType keyType{};           // of the caller's ticket
  bool isSecure = false;             // the caller authenticated itself, and the call came sealed
  bool validCreds = false;           // RpcCallContext::creds is the caller's identity
  bool allowImpersonation = false;   // the caller may act for other users,
  bool impersonationScoped = false;  // but only for those that its ticket names
  bool isTenantUser = false;

  // ---- The call

  RpcProgram* program = nullptr;
  uint16_t procedureId = 0;
  const uint8_t* decryptedMsg = nullptr;
  uint32_t decryptedMsgLen = 0;
  int64_t arrTime_ = 0;  // clk::MonoMs
  uint32_t dataLen = 0;  // bytes of data after the message

  // ---- The rest is for the RPC layer

  RpcConnection* conn = nullptr;  // on which the call came; its binding is the caller's
  uint32_t myConnId = 0;          // differs from the connection's id if that was closed meanwhile
  uint32_t bindingEpoch = 0;      // the same for the binding

  // What the reply repeats.
  uint32_t callId = 0;
  uint32_t connId = 0;
  uint32_t peerEpoch = 0;
  uint64_t sequenceNo = 0;
  uint32_t capabilities_ = 0;
  bool doNotTimeout = false;
  bool isAuthRequest = false;
  bool knowsSessionKey = false;
  // If the message is kept outside of the context: RpcBinding::CountHeld.
  ptrdiff_t messageBytes = 0;

  RpcWorkArea* localWA = nullptr;  // a call from this process

  // An ONC call that came over RDMA. The head of the reply begins `rdmaHeaderSize` bytes into the
  // buffer; `replyBufLen` counts those, too.
  void* rdmaWA = nullptr;
  uint8_t* replyBuf = nullptr;
  uint32_t replyBufLen = 0;
  uint32_t rdmaHeaderSize = 0;
};

// A call from a peer, from the arrival of its message until it is answered. It belongs to the
// program at first, and to the server thread from the answer on.
class RpcCallContext : public RpcCallInfo {
 public:
  // Numbers as reports show them.
  enum States : uint8_t {
    ReadingRequest = 9,  // only in reports: the message is still arriving
    HaveRequest = 10,
    WaitingForDataRead = 12,  // the data after the message is still in the socket
    InitiatedDataRead = 13,
    ConsumeStale = 22,            // the data isn't needed and is being skipped
    CallFailed = 24,              // the connection broke; the program still has the call
    WaitingForRdmaDataRead = 28,  // the data waits in the caller's registered memory
  };
  static constexpr int TmpAreaLen = 1536;

  // From the pool of (instance, server index), with everything cleared; any thread.
  static RpcCallContext* Alloc(int instance, int serverIndex);
  void Free();
  // Sets the caller. Its binding isn't recycled before the call is over.
  void SetCaller(RpcConnection* connection);
  // Frees the idle contexts of all pools.
  static void ShrinkSlab();
  static void CountSlab(int instance, int serverIndex, int* active, int* avail);
  // Calls in progress, the oldest first, until `visit` returns false.
  static void ForEachActive(int instance, int serverIndex,
                            const std::function<bool(const RpcCallContext&)>& visit);
  // Reports them (rpcbinding-report.cc).
  static void QueryContexts(int start, int count, int serverIndex, QueryContextsResponse* response,
                            DispatchCallback cb, void* arg, RpcWorkArea* wa);

  // For a message of that size, which is then decryptedMsg.
  uint8_t* MakeMessageBuffer(uint32_t len);

  const std::unique_ptr<CredentialsMsg> creds;
  std::shared_ptr<const Ticket> ticket;  // the ticket that came with the call

  WADebugInfo dbgInfo;  // the last step, for reports
  std::atomic<States> state{HaveRequest};
  uint8_t iid_ = 0;
  uint8_t serverId_ = 0;
  GlobalDispatchWA globalWA;

  RpcCallContext* next = nullptr;  // in the pool
  ListLink<RpcCallContext> activeLink;

 private:
  friend class Slab<RpcCallContext>;

  RpcCallContext();
  ~RpcCallContext();

  std::unique_ptr<uint8_t[]> largeMsg_;
  uint8_t tmpArea_[TmpAreaLen];
};

}  // namespace vexa::fs
