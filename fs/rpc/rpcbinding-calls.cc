// Keeps track of exchanges: calls that wait for replies, time-outs, and the end of each.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/common/clock.h"
#include "fs/common/socketaddr.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/rpc/framereader.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"

namespace vexa::fs {
namespace {

// If the wheel is this many ticks late, the process was stopped or the machine is busy.
constexpr uint64_t kLateTicks = 10;
constexpr uint64_t kLookTicks = 50;  // between two looks for forgotten connections

std::string AddressList(const RpcBinding& binding) {
  std::string text;
  for (int i = 0; i < binding.numIps_.load(std::memory_order_acquire); ++i) {
    text += " " + SocketAddr(binding.conn(i)->ip_, binding.port_).toString();
  }
  return text;
}

// `step` is the text before the peer's address.
void LogTimeout(const RpcWorkArea& wa, const char* what, const char* step) {
  const std::string peer =
      wa.conn ? SocketAddr(wa.conn->ip_, wa.callBinding->port_).toString() : std::string();
  RPCLOG(0, "Timing out %s %u.%u %s %s\nbinding ips are:%s \n", what, wa.call.program,
         wa.call.procedure, step, peer.c_str(), AddressList(*wa.callBinding).c_str());
}

}  // namespace

void RpcBindingInstance::SaveCallWA(RpcWorkArea* wa) {
  wa->callEpoch = wa->callBinding->epoch_;
  callsTab_[(wa->callId + wa->callEpoch) % kCallsTabSize].PushBack(wa);
  ++wa->callBinding->callsOut_;
}

void RpcBindingInstance::RemoveCallWA(RpcWorkArea* wa) {
  if (!wa->tableLink.linked()) return;
  RpcWACallChain::Unlink(wa);
  --wa->callBinding->callsOut_;
}

RpcWorkArea* RpcBindingInstance::RetrieveCallWA(const RpcBinding* binding,
                                                const RpcHeader& answer) {
  const uint32_t callId = answer.callid(), epoch = answer.epoch();
  RpcWorkArea* wa = callsTab_[(callId + epoch) % kCallsTabSize].Front();
  while (wa && (wa->callId != callId || wa->callEpoch != epoch || wa->callBinding != binding)) {
    wa = RpcWACallChain::Next(wa);
  }
  if (!wa) return nullptr;
  // Without security, peers may leave out the connection, and each one counts from 1.
  if (wa->sentAgain &&
      (wa->seqNo != answer.sequence() || (answer.has_connid() && wa->connId != answer.connid()))) {
    return nullptr;
  }
  RemoveCallWA(wa);
  if (wa->seqNo > wa->conn->inDoubt_) wa->conn->inDoubt_ = 0;
  wa->state = RpcWorkArea::InDispatch;
  return wa;
}

void RpcBindingInstance::FailPendingCalls(const RpcBinding* binding, const RpcConnection* conn,
                                          int err) {
  for (RpcWACallChain& chain : callsTab_) {
    RpcWorkArea* next;
    for (RpcWorkArea* wa = chain.Front(); wa; wa = next) {
      next = RpcWACallChain::Next(wa);
      if (wa->callBinding == binding && wa->state == RpcWorkArea::WaitingForReply &&
          (!conn || wa->conn == conn)) {
        CallAllCBs(wa, err);
      }
    }
  }
}

void RpcBindingInstance::ReleaseLent(const RpcBinding* binding, uint32_t callId, uint32_t epoch) {
  std::erase_if(lent_, [&](const Lent& lent) {
    return lent.binding == binding && lent.callId == callId && lent.epoch == epoch;
  });
}

void RpcBindingInstance::ReleaseLent(const RpcConnection* conn) {
  std::erase_if(lent_, [conn](const Lent& lent) { return lent.conn == conn; });
}

void RpcBindingInstance::CallAllCBs(RpcWorkArea* wa, int err) {
  if (wa->call.lent) {
    const bool isOut = wa->state == RpcWorkArea::WaitingForReply;
    if (isOut && err == ETIMEDOUT) {
      lent_.push_back(
          {wa->callBinding, wa->conn, wa->callId, wa->callEpoch, std::move(wa->call.lent)});
    }
    wa->call.lent.reset();
  }
  RemoveCallWA(wa);
  if (wa->conn && wa->conn->xmitQ_.Contains(wa)) {
    // The peer needs the rest of the frame, and its buffers are the caller's.
    wa->state = RpcWorkArea::Xmitting;
    wa->responseReceived = true;
    wa->err = err;
    return;
  }
  RpcWAQueue::Unlink(wa);
  RpcWAWheelSlot::Unlink(wa);
  if (wa->heldBytes > 0) {
    wa->callBinding->CountHeld(&HeldBytes::answers, -std::exchange(wa->heldBytes, 0));
  }
  wa->frame.Release();
  wa->serializedMsg.reset();
  wa->state = RpcWorkArea::Invalid;
  if (wa->isAuthRequest && !err) {
    // At once, because the peer's next frame may need the key in this answer.
    wa->doneCB(wa->cbarg, 0);
    return;
  }
  GlobalDispatch::ExecuteAt(wa->srcCpuQid, wa->doneCB, wa->cbarg, err, &wa->globalWA);
}

// ---- Time-outs. The wheel has a slot for each tick of five minutes; longer time-outs are skipped
// until their time has come.

void RpcBindingInstance::RememberWA(RpcWorkArea* wa, uint64_t timeoutMs) {
  if ((wa->doNotTimeout && !wa->call.lent) || wa->callBinding->doNotTimeout_) return;
  wa->timeoutEra = era() + 1 + (timeoutMs + kTickMs - 1) / kTickMs;
  wheel_[wa->timeoutEra % kWheelSlots].PushBack(wa);
}

void RpcBindingInstance::StartCallTimer() {
  if (nextTick_ != 0) return;
  nextTick_ = era();
  GlobalDispatch::AddTimed(kTickMs, &RunCallTimer, this, 0, &callTimerWA_);
}

void RpcBindingInstance::RunCallTimer(void* rbi, int) {
  auto* const self = static_cast<RpcBindingInstance*>(rbi);
  const uint64_t next = self->nextTick_;
  const uint64_t now = era();
  self->wheelLate_ = !self->wheelLate_ && now > next + kLateTicks;
  if (self->wheelLate_) {
    // An operator looks for this line when a host is overloaded, or was stopped for a while.
    RPCLOG_RARELY("TimeKeeper thread is not scheduled for %lu ms", (now - next) * kTickMs);
    // Replies may have arrived in time and wait in the sockets: they are read first.
    GlobalDispatch::AddTimed(1, &RunCallTimer, self, 0, &self->callTimerWA_);
    return;
  }

  RpcWAWheelSlot due;
  const uint64_t first = now < next + kWheelSlots ? next : now - kWheelSlots + 1;
  for (uint64_t tick = first; tick <= now; ++tick) {
    RpcWAWheelSlot& slot = self->wheel_[tick % kWheelSlots];
    RpcWorkArea* following;
    for (RpcWorkArea* wa = slot.Front(); wa; wa = following) {
      following = RpcWAWheelSlot::Next(wa);
      if (wa->timeoutEra > now) continue;
      slot.Remove(wa);
      due.PushBack(wa);
    }
  }
  self->nextTick_ = now + 1;
  // One time-out can end other calls in this list.
  while (RpcWorkArea* const wa = due.PopFront()) self->TimeoutCall(wa);

  if (self->anyHeldBack_) {
    // Those who were held back for others may have long calls, which would end much later.
    self->anyHeldBack_ = false;
    RpcServer::Get(self->iid_, self->serverId_)->ForEachConnection([](RpcConnection* conn) {
      conn->binding_->ReadOn();
    });
  }
  if (now / kLookTicks != (next - 1) / kLookTicks) self->CloseForgotten();
  self->RecycleUnusables();
  GlobalDispatch::AddTimed(kTickMs, &RunCallTimer, self, 0, &self->callTimerWA_);
}

void RpcBindingInstance::TimeoutCall(RpcWorkArea* wa) {
  RpcBinding* const binding = wa->callBinding;
  RpcConnection* const conn = wa->conn;
  const char* const what = wa->isReply ? "reply" : "request";
  switch (wa->state) {
    case RpcWorkArea::WaitingToXmit:
      LogTimeout(*wa, what, "waiting to xmit");
      CallAllCBs(wa, ETIMEDOUT);
      break;
    case RpcWorkArea::WaitingForReply: {
      LogTimeout(*wa, what, "sent to");
      const FrameReader* const reader = conn->socket_->reader.get();
      const bool isBehind = reader && reader->HasFrameBefore(wa->callId);
      // What was lent to the peer stays in doubt.
      conn->inDoubt_ = std::max(conn->inDoubt_, wa->call.lent ? UINT64_MAX : conn->sequence_);
      CallAllCBs(wa, ETIMEDOUT);
      // The length of the frame in front may be wrong. Then no further frame can be read.
      if (isBehind) conn->CloseConnection(ETIMEDOUT);
      break;
    }
    case RpcWorkArea::Xmitting:
      // The peer may have a part of the frame, and would read the next frame as the rest of it.
      LogTimeout(*wa, what, "xmitting to");
      conn->xmitQ_.Remove(wa);
      CallAllCBs(wa, wa->responseReceived ? wa->err : ETIMEDOUT);
      conn->CloseConnection(ETIMEDOUT);
      break;
    case RpcWorkArea::InDataRead:
      // Later replies wait behind the rest of the data, which may come on another connection than
      // the one that the request took.
      LogTimeout(*wa, "GetData", "from");
      if (conn->xmitQ_.Contains(wa)) conn->CloseConnection(ETIMEDOUT);
      for (RpcConnection& reader : binding->peer_) {
        if (reader.reading_ == wa) reader.CloseConnection(ETIMEDOUT);
      }
      break;
    case RpcWorkArea::AtCompression:
    case RpcWorkArea::InDispatch:
    case RpcWorkArea::Invalid:
      return;  // it will soon end by itself
  }
  if (binding->failAllOnTimeout_) FailPendingCalls(binding, nullptr, ETIMEDOUT);
}

}  // namespace vexa::fs
