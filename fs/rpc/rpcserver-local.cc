// Giving calls to programs, and calls that never leave this process: nothing is framed or sealed,
// and data is copied once, from the sender's buffers to the receiver's.
#include <cerrno>
#include <cstring>
#include <typeinfo>

#include "fs/common/clock.h"
#include "fs/common/stats.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"
#include "fs/rpc/scratch.h"

namespace vexa::fs {
namespace {

// Copies the caller's request to the context. Data after the message stays in the caller's buffers.
// False when the request would also be too large for a frame.
bool CopyRequest(const RpcMessage& request, RpcCallContext* context) {
  // With a message, len is its serialized size and the buffers are data; without one, the buffers
  // together are the message. A 20-byte message with buffers of 100 and 50 gives len 20 and
  // dataLen 150; the same buffers alone give len 150.
  const uint64_t dataLen = TotalLength(request.iov, request.iovlen);
  const uint64_t len = request.msg ? request.msg->ByteSizeLong() : dataLen;
  // A message must stay below MaxMsgLenExtended, while raw bytes may reach it.
  if (len > MaxMsgLenExtended - (request.msg ? 1 : 0)) {
    RPCLOG(0, "localrpc: msglen %llu too large\n", static_cast<unsigned long long>(len));
    return false;
  }
  uint8_t* room = context->MakeMessageBuffer(static_cast<uint32_t>(len));
  if (!request.msg) {
    for (int i = 0; i < request.iovlen; ++i) {
      const iovec& part = request.iov[i];
      // An empty part may have a null base, which memcpy must not get even for zero bytes.
      if (part.iov_len > 0) memcpy(room, part.iov_base, part.iov_len);
      room += part.iov_len;
    }
    return true;
  }
  if (!request.msg->IsInitialized()) {
    RPCLOG(0, "localrpc: body serialize failed\n");
    return false;
  }
  // Uses the sizes that ByteSizeLong() cached above, so the message must not change in between.
  request.msg->SerializeWithCachedSizesToArray(room);
  if (dataLen > UINT32_MAX) return false;
  context->dataLen = static_cast<uint32_t>(dataLen);
  if (dataLen > 0) context->state = RpcCallContext::WaitingForDataRead;
  return true;
}

// Returns 0 or an errno value. When both sides use the same concrete type, the fields are merged
// directly, after a Clear() so that old ones don't survive. Otherwise the message goes through its
// serialized form.
int TakeReplyMessage(const RpcCall& call, const MessageLite& msg) {
  if (call.reply && typeid(*call.reply) == typeid(msg)) {
    call.reply->Clear();
    call.reply->CheckTypeAndMergeFrom(msg);
    return 0;
  }
  const size_t len = msg.ByteSizeLong();
  if (len >= MaxMsgLenExtended || !msg.IsInitialized()) return EPROTO;
  Scratch bytes(len);
  msg.SerializeWithCachedSizesToArray(bytes.bytes());
  return call.TakeReply(bytes.bytes(), len);
}

}  // namespace

// Expects conn, program and procedureId to be set. A program with its own dispatcher gets the call
// at once, on this thread; for others it is queued by procedure.
void RpcServer::DispatchNewCall(RpcCallContext* context) {
  RpcBinding& binding = *context->conn->binding_;
  // Null on a binding that isn't secure: the call then has no valid credentials and no tenant, but
  // may impersonate.
  const PeerRights* const rights = binding.secure_ ? &context->conn->rights() : nullptr;
  const Ticket* const ticket = rights ? rights->ticket.get() : nullptr;
  context->validCreds = ticket && ticket->has_usercreds();
  if (context->validCreds) *context->creds = ticket->usercreds();
  context->isSecure = binding.secure_;
  context->allowImpersonation =
      !rights || rights->allowImpersonation || binding.allowImpersonation_;
  context->impersonationScoped = rights && rights->impersonationScoped;
  context->isTenantUser = ticket && ticket->istenant();
  context->arrTime_ = clk::MonoMs();
  context->peerIp_ = context->conn->ip_;
  context->peerPort_ = binding.port_;
  context->natIp_ = binding.natIp_;
  CountIPStat(binding.ipStatIdx_, true);

  RpcProgram* const program = context->program;
  if (program->dispatcher()) {
    program->dispatcher()(&binding, context);
    return;
  }
  const auto deliver = [](void* arg, int) {
    auto* const context = static_cast<RpcCallContext*>(arg);
    context->dbgInfo.Stamp();
    context->program->RequestArrived(context->conn->binding_, context, context->procedureId,
                                     context->decryptedMsgLen, context->decryptedMsg);
  };
  // The work area is part of the context, which therefore has to live until deliver runs.
  GlobalDispatch::ExecuteAtInstance(iid_, program->CpuQ(context->procedureId), deliver, context, 0,
                                    &context->globalWA);
}

void RpcServer::LocalRequest(RpcWorkArea* wa) {
  RpcBinding* const binding = wa->callBinding;
  wa->call.procedure &= static_cast<uint16_t>(~kNeverTimeOut);
  RpcCallContext* const context = RpcCallContext::Alloc(iid_, moduleIdx_);
  context->program = LookupProgram(wa->call.program);
  // An unknown program and a request that can't be copied both end as ENOSYS for the caller.
  if (!context->program || !CopyRequest(wa->call.request, context)) {
    context->Free();
    rbi_.CallAllCBs(wa, ENOSYS);
    return;
  }
  context->procedureId = wa->call.procedure;
  // LocalReply finds the caller through this. It has to be set before the dispatch, as a
  // dispatcher runs inside that call.
  context->localWA = wa;
  context->SetCaller(binding->conn(0));
  MyRpcStats().localCallsRecd.fetch_add(1, std::memory_order_relaxed);
  DispatchNewCall(context);
}

void RpcServer::LocalReply(RpcCallContext* context, RpcWorkArea* replyWA) {
  // Fetched first, because the context is freed before the callbacks run.
  RpcWorkArea* const caller = context->localWA;
  const RpcMessage& reply = replyWA->call.request;
  const iovec* data = reply.iov;
  int iovlen = reply.iovlen;
  int err = 0;
  if (replyWA->call.program == ReservedProgramId) {
    err = ENOSYS;
  } else if (reply.msg) {
    const bool rawWithData = caller->call.rawReply && TotalLength(data, iovlen) > 0;
    err = rawWithData ? EPROTO : TakeReplyMessage(caller->call, *reply.msg);
  } else if (iovlen == 1) {
    // A single buffer is the message.
    err = caller->call.TakeReply(static_cast<const uint8_t*>(data->iov_base), data->iov_len);
    // Keeps these bytes from being delivered a second time as data.
    iovlen = 0;
  } else {
    // No buffer or several: the message is empty and the buffers are data, so 100 and 50 bytes
    // arrive as 150 bytes of data.
    err = caller->call.TakeReply(nullptr, 0);
  }
  if (!err) err = caller->PrepareData(TotalLength(data, iovlen), false);
  for (int i = 0; !err && i < iovlen; ++i) {
    caller->in.Copy(static_cast<const uint8_t*>(data[i].iov_base), data[i].iov_len);
  }
  context->Free();
  rbi_.CallAllCBs(caller, err);
  // Comes after the copying, since data points to buffers described by replyWA. Both sides get the
  // same result.
  rbi_.CallAllCBs(replyWA, err);
}

}  // namespace vexa::fs
