// From a call to bytes on a socket.
//
// Calls and replies are queued at their binding. Once in each round of the event loop, the
// connections take what has been queued there and write it: a frame is built just before it is
// sent, and small ones share a system call.
#include <sys/socket.h>

#include <cerrno>

#include "fs/common/security.h"
#include "fs/common/stats.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

constexpr int kMaxBuffers = 1024;  // the system takes no more at once
// Enough for one system call. The next frames may go out on another connection.
constexpr size_t kBatchBytes = 1 << 20;

}  // namespace

void RpcBinding::SendRequest(const RpcCall& call, DispatchCallback cb, void* arg, RpcWorkArea* wa) {
  wa->Begin(this, cb, arg);
  wa->call = call;
  wa->srcCpuQid = MyCpuQid();
  PostCall(wa);
}

void RpcBinding::PostCall(RpcWorkArea* wa) {
  if (isLocal()) {
    server().LocalRequest(wa);
  } else {
    const auto start = [](void* arg, int) {
      auto* const wa = static_cast<RpcWorkArea*>(arg);
      wa->callBinding->NewCall(wa);
    };
    GlobalDispatch::ExecuteAt(serverQid(), start, wa, 0, &wa->globalWA);
  }
}

void RpcBinding::NewCall(RpcWorkArea* wa) {
  RpcCall& call = wa->call;
  wa->encryptMsg = wa->encryptMsg && secure_;
  wa->doNotTimeout = call.procedure & kNeverTimeOut;
  call.procedure &= static_cast<uint16_t>(~kNeverTimeOut);
  wa->callId = ++nextCallId_;
  const int seconds = timeoutSeconds_.load(std::memory_order_relaxed);
  rbi().RememberWA(wa, call.timeoutMs ? call.timeoutMs : static_cast<uint64_t>(seconds) * 1000);
  MyRpcStats().callsMade.fetch_add(1, std::memory_order_relaxed);
  ConnectToPeer(wa);
}

void RpcBinding::XmitOnAnyConnection(RpcWorkArea* wa, bool enqueueAtHead) {
  if (wa->conn && wa->conn->socket_) {
    wa->conn->Enqueue(wa);
    return;
  }
  if (wa->StaysOnConnection()) return rbi().CallAllCBs(wa, ENOTCONN);
  wa->conn = nullptr;
  wa->state = RpcWorkArea::WaitingToXmit;
  enqueueAtHead ? xmitQ_.PushFront(wa) : xmitQ_.PushBack(wa);
  SendLater();
}

void RpcBinding::SendLater() {
  if (!sendLink_.linked()) rbi().toSend_.PushBack(this);
}

bool RpcBindingInstance::SendQueued() {
  // Bindings with more to send continue after the next check of the sockets.
  decltype(toSend_) again;
  bool sent = false;
  while (RpcBinding* const binding = toSend_.PopFront()) {
    if (!binding->SendQueued()) continue;
    sent = true;
    if (!binding->sendLink_.linked()) again.PushBack(binding);
  }
  while (RpcBinding* const binding = again.PopFront()) toSend_.PushBack(binding);
  return sent;
}

// One round: each connection writes once, beginning after the one that wrote last.
bool RpcBinding::SendQueued() {
  const int count = numIps_.load(std::memory_order_acquire);
  const int start = nextXmitPeer_;
  bool sent = false;
  for (int i = 0; i < count; ++i) {
    const int index = (start + i) % count;
    if (!conn(index)->Write()) continue;
    nextXmitPeer_ = (index + 1) % count;
    sent = true;
  }
  return sent;
}

// ================ Connections

void RpcConnection::NotifyReadyToWrite() {
  writeBlocked_ = false;
  binding_->SendLater();
}

void RpcConnection::Enqueue(RpcWorkArea* wa) {
  if (!wa->frame.Built() && !InitiateCall(wa)) return;
  wa->state = RpcWorkArea::Xmitting;
  wa->conn = this;
  xmitQ_.PushBack(wa);
  sentRequest_ = true;
  binding_->SendLater();
}

// Builds the frame of a call. On failure the call has ended, and the connection may be closed.
bool RpcConnection::InitiateCall(RpcWorkArea* wa) {
  RpcBinding& binding = *binding_;
  const Key* key = nullptr;
  bool showTicket = false;
  if (wa->encryptMsg) {
    const int err = binding.EnsureTicket();
    // A peer that connected to us knows the session key, whether we have a ticket or not.
    if (err && !(err == ErrNoTicket && (sentRequest_ || peerHasKey_))) {
      binding.rbi().CallAllCBs(wa, err);
      CloseConnection(err);
      return false;
    }
    // It may be unable to open our ticket, though, which would end the connection.
    showTicket = wa->isAuthRequest || (!sentRequest_ && !peerHasKey_ && err == 0);
    key = showTicket ? &binding.ticketAndKeyToUse_->userkey() : binding.sessionKey_.get();
    if (wa->isAuthRequest) binding.sentTicket_ = binding.ticketAndKeyToUse_;
  }

  const int err = binding.FormatMsg(wa, {.isRequest = true,
                                         .doNotTimeout = wa->doNotTimeout,
                                         .withTicket = showTicket,
                                         .withSessionKey = !sentRequest_,
                                         .key = key,
                                         .callId = wa->callId,
                                         .epoch = binding.epoch_,
                                         .sequence = ++sequence_,
                                         .connId = myConnId_,
                                         .peerCapabilities = 0});
  if (err) {
    binding.rbi().CallAllCBs(wa, err);
    if (err == ETIME) binding.CloseAllConnections(err);
    return false;
  }
  binding.rbi().SaveCallWA(wa);
  return true;
}

// The peer has to know the key. If it has only begun to authenticate, it gets the key with our
// answer.
bool RpcConnection::CanSeal(const RpcWorkArea& wa) {
  if (sentRequest_ || peerHasKey_) return true;
  return !wa.isReply && binding_->EnsureTicket() != ErrNoTicket;
}

// A stranger can join a caller's binding by a copied authentication. So a connection on which the
// peer hasn't used the session key gets no answers, and calls only from those who know the peer
// from elsewhere, if no other connection can take them.
bool RpcConnection::MayTakeSealed(const RpcWorkArea& wa) {
  if (!CanSeal(wa)) return false;
  if (!MayBeStrangers()) return true;
  if (wa.isReply || binding_->anon_.load(std::memory_order_relaxed)) return false;
  for (int i = 0; i < binding_->numIps_.load(std::memory_order_acquire); ++i) {
    RpcConnection& other = *binding_->conn(i);
    const bool isOpen = other.connectState_ == ConnectState::Connected;
    if (isOpen && !other.MayBeStrangers() && other.CanSeal(wa)) return false;
  }
  return true;
}

// The next frame of the binding that may be sent on this connection. Also null when the connection
// was closed.
RpcWorkArea* RpcConnection::TakeFrame() {
  RpcWAQueue& queue = binding_->xmitQ_;
  RpcWorkArea* next;
  for (RpcWorkArea* wa = queue.Front(); wa && connectState_ == ConnectState::Connected; wa = next) {
    next = RpcWAQueue::Next(wa);
    if (wa->encryptMsg && !MayTakeSealed(*wa)) continue;
    queue.Remove(wa);
    Enqueue(wa);
    if (xmitQ_.Contains(wa)) return wa;
    next = queue.Front();
  }
  return nullptr;
}

struct RpcConnection::Batch {
  iovec buffers[kMaxBuffers];
  int count = 0;
  size_t bytes = 0;
};

void RpcConnection::Gather(Batch* batch) {
  RpcWorkArea* wa = xmitQ_.Front();
  while (batch->count < kMaxBuffers && batch->bytes < kBatchBytes) {
    if (!wa) wa = TakeFrame();
    if (!wa) return;
    const int first = batch->count;
    batch->count += wa->frame.Pending(batch->buffers + first, kMaxBuffers - first);
    for (int i = first; i < batch->count; ++i) batch->bytes += batch->buffers[i].iov_len;
    wa = RpcWAQueue::Next(wa);
  }
}

bool RpcConnection::Write() {
  if (!socket_ || writeBlocked_) return false;
  Batch batch;
  Gather(&batch);
  if (!socket_ || batch.count == 0) return false;

  msghdr msg = {};
  msg.msg_iov = batch.buffers;
  msg.msg_iovlen = static_cast<size_t>(batch.count);
  ssize_t result;
  do {
    result = sendmsg(socket_->fd, &msg, MSG_NOSIGNAL);
  } while (result < 0 && errno == EINTR);
  if (result < 0 && errno != EAGAIN) {
    const int err = errno == EPIPE ? ECONNRESET : errno;  // the peer closed, in either case
    RPCLOG_RARELY("ntrw: Hard error %d, sock %d", err, socket_->fd);
    CloseConnection(err);
    return true;
  }

  size_t written = result < 0 ? 0 : static_cast<size_t>(result);
  writeBlocked_ = written < batch.bytes;
  binding_->outBytes_ += written;
  MyRpcStats().bytesSent.fetch_add(written, std::memory_order_relaxed);
  while (RpcWorkArea* const wa = xmitQ_.Front()) {
    written = wa->frame.Advance(written);
    if (wa->frame.Left() > 0) break;
    xmitQ_.Remove(wa);
    FrameWritten(wa);
  }
  binding_->ReadOn();  // this may have sent a call, whose answer has to be read
  return true;
}

void RpcConnection::FrameWritten(RpcWorkArea* wa) {
  RpcBindingInstance& rbi = binding_->rbi();
  RPCLOG(3, "<%s ip %s proc %d.%d seq %llu callId %u connid %u epoch %u\n",
         wa->isReply ? "ReplySent" : "RequestSent", ip_.toString().c_str(), wa->call.program,
         wa->call.procedure, static_cast<unsigned long long>(wa->seqNo), wa->callId, wa->connId,
         binding_->epoch_);
  if (wa->isReply) {
    rbi.CallAllCBs(wa, 0);
    return;
  }
  if (CanRdmaConnect(*wa)) {
    rdmaConnectTried_ = true;
    if (g_RdmaHelper->RdmaConnectFunc) g_RdmaHelper->RdmaConnectFunc(this);
  }
  // In any other state its reply is being read, and ends it.
  if (wa->state != RpcWorkArea::Xmitting) return;
  if (wa->responseReceived) {
    rbi.CallAllCBs(wa, wa->err);
  } else {
    wa->state = RpcWorkArea::WaitingForReply;
  }
}

// RDMA is worth its set-up once file data moves.
bool RpcConnection::CanRdmaConnect(const RpcWorkArea& wa) {
  if (binding_->rdmaPort_ == 0 || rdmaConnectTried_ || !handshake_) return false;
  constexpr int kReplicationProgram = 30, kRdmaTestProgram = 1234;
  const bool brenn = binding_->server().isBrenn();
  const int procedure = wa.call.procedure;
  switch (wa.call.program) {
    case FileServerProgramId:
      return procedure == FileWriteMCProc || (!brenn && procedure == FileReadMCProc);
    case kReplicationProgram:
      return brenn && (procedure == 1 || procedure == 11);
    default:
      return wa.call.program == kRdmaTestProgram;
  }
}

}  // namespace vexa::fs
