// The serving side: what a program can do with a call that it received.
#include <algorithm>
#include <cerrno>
#include <climits>

#include "fs/common/compression.h"
#include "fs/common/security.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/framereader.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcprogram.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// How much memory the calls of one peer may take up, with answers that it leaves unread. Messages
// have a limit of their own (RpcServer::GrantRoom).
constexpr size_t kMaxHeldBytes = 2 << 20;
// What the calls of all peers may take up together, and what their unread answers may.
constexpr size_t kManyHeldBytes = 64 << 20;
// While the answers take more than that, who leaves some unread has to read them first, and all
// others have this many calls at a time.
constexpr size_t kCallsAmongMany = 100;

uint64_t DefaultTimeoutMs() {
  return static_cast<uint64_t>(RpcBinding::timeoutSeconds_.load(std::memory_order_relaxed)) * 1000;
}

// The reader that has stopped before the data of this call. Null when there is none, or the
// connection is gone.
FrameReader* ReaderWithDataOf(const RpcCallContext& context) {
  if (context.state != RpcCallContext::WaitingForDataRead || !context.conn) return nullptr;
  const RpcSocket* const socket = context.conn->socket_;
  FrameReader* const reader = socket ? socket->reader.get() : nullptr;
  return reader && reader->HoldsDataOf(&context) ? reader : nullptr;
}

// Ends operations in which the server thread has no part, on the caller's queue: transfers over
// RDMA, and reads of data that has already arrived.
void EndOnCallersQueue(void* arg, int err) {
  auto* const wa = static_cast<RpcWorkArea*>(arg);
  GlobalDispatch::ExecuteAtInstance(wa->callBinding->iid_, wa->srcCpuQid, wa->doneCB, wa->cbarg,
                                    err, &wa->globalWA);
}

// A call over RDMA that the program doesn't answer: the transport holds buffers for it.
void RefuseRdmaOnc(RpcCallContext* context) {
  void* const call = context->rdmaWA;
  context->Free();
  if (g_RdmaHelper->OncSendRdmaErrReplyFunc) g_RdmaHelper->OncSendRdmaErrReplyFunc(call);
}

}  // namespace

// ================ Any thread

void RpcBinding::SendReply(RpcCallContext* context, const RpcMessage& reply, DispatchCallback cb,
                           void* arg, RpcWorkArea* wa) {
  wa->Begin(this, cb, arg);
  wa->call.program = static_cast<uint16_t>(context->program->programId());
  wa->call.procedure = context->procedureId;
  wa->call.request = reply;
  PostReply(context, wa);
}

void RpcBinding::PostReply(RpcCallContext* context, RpcWorkArea* wa) {
  wa->context = context;
  wa->isReply = true;
  if (context->localWA) {
    wa->srcCpuQid = MyCpuQid();
    server().LocalReply(context, wa);
    return;
  }
  const auto start = [](void* arg, int) {
    auto* const wa = static_cast<RpcWorkArea*>(arg);
    wa->callBinding->NewReply(wa);
  };
  GlobalDispatch::SaveCpuQidAndExecuteAt(serverQid(), &wa->srcCpuQid, start, wa, 0, &wa->globalWA);
}

void RpcBinding::RejectCall(RpcCallContext* context, RpcRejection why, bool encryptMsg) {
  if (isRdmaOnc_) return RefuseRdmaOnc(context);
  auto* const wa = new RpcWorkArea;
  const auto done = [](void* arg, int) { delete static_cast<RpcWorkArea*>(arg); };
  wa->Begin(this, done, wa);
  wa->call.program = ReservedProgramId;
  wa->call.procedure = why;
  wa->encryptMsg = encryptMsg;
  PostReply(context, wa);
}

void RpcBinding::ReleaseResources(RpcCallContext* context) {
  if (isRdmaOnc_) return RefuseRdmaOnc(context);
  if (RpcWorkArea* const caller = context->localWA) {
    // The same result as for a remote caller, which would time out.
    context->Free();
    rbi().CallAllCBs(caller, ETIMEDOUT);
    return;
  }
  const auto release = [](void* arg, int) {
    auto* const context = static_cast<RpcCallContext*>(arg);
    context->conn->binding_->ConsumeStaleOrFreeContext(context);
  };
  GlobalDispatch::ExecuteAt(serverQid(), release, context, 0, &context->globalWA);
}

void RpcBinding::SendONCReply(RpcCallContext* context, const iovec* iov, int iovlen,
                              DispatchCallback cb, void* arg, RpcWorkArea* wa) {
  wa->Begin(this, cb, arg);
  wa->srcCpuQid = MyCpuQid();
  if (isRdmaOnc_) {
    void* const call = context->rdmaWA;
    context->Free();
    if (g_RdmaHelper->OncSendRdmaReplyFunc) {
      g_RdmaHelper->OncSendRdmaReplyFunc(call, iov, iovlen, &EndOnCallersQueue, wa);
    } else {
      EndOnCallersQueue(wa, EOPNOTSUPP);
    }
    return;
  }
  wa->context = context;
  wa->isReply = true;
  wa->encryptMsg = false;
  wa->call.program = static_cast<uint16_t>(context->program->programId());
  wa->call.procedure = context->procedureId;
  wa->frame.Start(0);
  wa->frame.Finish(0, nullptr, 0, iov, iovlen);
  const auto send = [](void* arg, int) {
    auto* const wa = static_cast<RpcWorkArea*>(arg);
    wa->callBinding->SendBuiltReply(wa);
  };
  GlobalDispatch::ExecuteAt(serverQid(), send, wa, 0, &wa->globalWA);
}

void RpcBinding::GetData(RpcCallContext* context, iovec* iov, int iovlen, DispatchCallback cb,
                         void* arg, RpcWorkArea* wa, const iovec* remoteIov, int remoteIovLen) {
  wa->Begin(this, cb, arg);
  wa->srcCpuQid = MyCpuQid();
  wa->context = context;
  wa->isReply = true;
  wa->call.program = static_cast<uint16_t>(context->program->programId());
  wa->call.procedure = context->procedureId;
  wa->in = {.iov = iov, .iovlen = iovlen};

  if (context->state == RpcCallContext::WaitingForRdmaDataRead) {
    if (iovlen == 0) {
      EndOnCallersQueue(wa, 0);
    } else if (iovlen != remoteIovLen) {
      EndOnCallersQueue(wa, EINVAL);
    } else if (!g_RdmaHelper->RdmaReadFunc) {
      EndOnCallersQueue(wa, EOPNOTSUPP);
    } else {
      g_RdmaHelper->RdmaReadFunc(context->conn, iovlen, iov, remoteIov, &EndOnCallersQueue, wa);
    }
    return;
  }
  if (isRdmaOnc_) {
    if (g_RdmaHelper->OncSendRdmaReadFunc) {
      g_RdmaHelper->OncSendRdmaReadFunc(context->rdmaWA, iov, iovlen, &EndOnCallersQueue, wa);
    } else {
      EndOnCallersQueue(wa, EOPNOTSUPP);
    }
    return;
  }

  if (TotalLength(iov, iovlen) < context->dataLen) {
    EndOnCallersQueue(wa, EPROTO);
  } else if (context->state == RpcCallContext::HaveRequest) {
    // It came in one piece with the message.
    wa->in.Copy(context->decryptedMsg + context->decryptedMsgLen, context->dataLen);
    EndOnCallersQueue(wa, 0);
  } else if (const RpcWorkArea* const caller = context->localWA) {
    const RpcMessage& request = caller->call.request;
    for (int i = 0; i < request.iovlen; ++i) {
      wa->in.Copy(static_cast<const uint8_t*>(request.iov[i].iov_base), request.iov[i].iov_len);
    }
    EndOnCallersQueue(wa, 0);
  } else {
    const auto start = [](void* arg, int) {
      auto* const wa = static_cast<RpcWorkArea*>(arg);
      wa->callBinding->GetDataStart(wa);
    };
    GlobalDispatch::ExecuteAt(serverQid(), start, wa, 0, &wa->globalWA);
  }
}

// ================ The server thread

void RpcBinding::GetDataStart(RpcWorkArea* wa) {
  RpcCallContext* const context = wa->context;
  FrameReader* const reader = ReaderWithDataOf(*context);
  if (!reader) {
    context->state = RpcCallContext::CallFailed;
    rbi().CallAllCBs(wa, ENOTCONN);
    return;
  }
  context->state = RpcCallContext::InitiatedDataRead;
  wa->state = RpcWorkArea::InDataRead;
  wa->conn = context->conn;
  // Also for a call without a time limit: its caller may never send the data.
  rbi().RememberWA(wa, DefaultTimeoutMs());
  reader->ReadDataInto(wa);
}

void RpcBinding::NewReply(RpcWorkArea* wa) {
  wa->encryptMsg = wa->encryptMsg && secure_;
  // Also for a call without a time limit: its caller may never read the answer.
  rbi().RememberWA(wa, DefaultTimeoutMs());

  const RpcServer& server = this->server();
  const MessageLite* const msg = wa->call.request.msg;
  if (server.compression() && msg && msg->IsInitialized() &&
      msg->ByteSizeLong() >= server.minLenForDeserialization()) {
    OffloadSerialize(wa);
  } else {
    FormatNewMsg(wa);
  }
}

const Key* RpcBinding::ReplyKey(const RpcCallContext& context) const {
  if (context.isAuthRequest) return context.ticket ? &context.ticket->userkey() : nullptr;
  if (sessionKey_) return sessionKey_.get();
  if (context.knowsSessionKey || !ticketAndKeyToUse_) return nullptr;
  return &ticketAndKeyToUse_->userkey();
}

// A reply that needs no frame around it.
void RpcBinding::SendBuiltReply(RpcWorkArea* wa) {
  RpcCallContext* const context = wa->context;
  wa->context = nullptr;
  rbi().RememberWA(wa, DefaultTimeoutMs());
  const bool gone =
      context->bindingEpoch != epoch_ || context->conn->myConnId_ != context->myConnId;
  wa->conn = context->conn;
  if (gone) {
    rbi().CallAllCBs(wa, ENOTCONN);
  } else {
    XmitAnswer(wa);
  }
  ConsumeStaleOrFreeContext(context);
}

void RpcBinding::ConsumeStaleOrFreeContext(RpcCallContext* context) {
  FrameReader* const reader = ReaderWithDataOf(*context);
  const ptrdiff_t messageBytes = context->messageBytes;
  context->Free();
  if (messageBytes > 0) CountHeld(&HeldBytes::messages, -messageBytes);
  CountHeld(&HeldBytes::calls, -static_cast<ptrdiff_t>(sizeof(*context)));
  if (reader) reader->DropData();
}

// ---- Memory for the peer's calls

void RpcBinding::XmitAnswer(RpcWorkArea* wa) {
  wa->heldBytes = static_cast<ptrdiff_t>(sizeof(*wa) + wa->frame.Left());
  CountHeld(&HeldBytes::answers, wa->heldBytes);
  XmitOnAnyConnection(wa);
}

bool RpcBindingInstance::HoldsManyAnswers() const { return held_.answers > kManyHeldBytes; }

// If two peers stopped reading from each other, both would wait for ever. So we go on reading from
// a peer that owes us an answer. And if the peer reads nothing from one connection, the others may
// still work.
bool RpcBinding::HoldBackIfFull(const RpcConnection& conn) {
  RpcBindingInstance& rbi = this->rbi();
  const size_t unread = conn.xmitQ_.Empty() ? 0 : held_.answers;
  size_t most = kMaxHeldBytes;
  if (rbi.HoldsManyAnswers()) {
    most = unread > 0 ? 0 : (kCallsAmongMany - 1) * sizeof(RpcCallContext);
  }
  // A peer may have as much as is left for all others, so each of many greedy ones gets the same.
  most = std::min(most, kManyHeldBytes - std::min(kManyHeldBytes, rbi.held_.calls));
  if (held_.calls + unread <= most || callsOut_ > 0) return false;
  heldBack_ = rbi.anyHeldBack_ = true;
  return true;
}

void RpcBinding::CountHeld(size_t HeldBytes::* what, ptrdiff_t bytes) {
  held_.*what += static_cast<size_t>(bytes);
  rbi().held_.*what += static_cast<size_t>(bytes);
  if (bytes < 0) ReadOn();
}

void RpcBinding::ReadOn() {
  if (!heldBack_) return;
  heldBack_ = false;
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    RpcSocket* const socket = conn(i)->socket_;
    if (socket && socket->reader) server().ReadLater(socket);
  }
}

}  // namespace vexa::fs
