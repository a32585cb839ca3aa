/*
 * Sends requests without making the sender wait, and brings each result to a thread that may
 * handle it. SendRequest posts the event's work area; when the attempt ends, an event with a cb
 * goes to its dispatch queue, and one without is left for a thread in GetEvents. Either way
 * attemptDone_ then chooses between another SendRequest and EventDone, which runs cb or lets
 * GetEvents collect the event.
 */
#include "fs/rpc/rpcevent.h"

#include "fs/common/tracepoint.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

void RpcEventQueue::SendRequest(RpcEvent* event) {
  event->eventQueue = this;
  event->err = 0;
  RpcWorkArea& wa = event->rpcWA;
  wa.Begin(event->binding, &EventRpcCallback, event);
  wa.call.program = event->rpcProgId;
  wa.call.procedure = event->rpcProcId;
  wa.call.request.msg = event->request;
  wa.call.reply = event->response;
  wa.srcCpuQid = static_cast<uint16_t>(event->binding->serverQid());
  event->binding->PostCall(&wa);
}

void RpcEventQueue::EndEvent(VexClient*, RpcEvent* event) { event->eventQueue->EventDone(event); }

void RpcEventQueue::EventRpcCallback(void* arg, int err) {
  auto* const event = static_cast<RpcEvent*>(arg);
  event->err = err;
  if (event->cb) {
    EventHandler(event);
    return;
  }
  RpcEventQueue* const queue = event->eventQueue;
  MutexLock lock(queue->mtx_);
  queue->ready_.PushBack(event);
  queue->cond_.NotifyAll();
}

void RpcEventQueue::EventHandler(RpcEvent* event) {
  const auto look = [](void* arg, int) {
    auto* const event = static_cast<RpcEvent*>(arg);
    event->eventQueue->attemptDone_(event->eventQueue->client_, event);
  };
  // Queue 0 goes through the dispatcher even if MyCpuQid() is 0, since the handler may wait.
  if (event->cbQid != 0 && event->cbQid == MyCpuQid()) {
    look(event, 0);
  } else {
    GlobalDispatch::ExecuteAt(event->cbQid, look, event, 0, &event->gWA);
  }
}

void RpcEventQueue::EventDone(RpcEvent* event) {
  TRACE(RPC, DEBUG, "%s: Event fid %u.%u.%u %d.%d err %d numTries %d", "EventDone", event->fid.cid,
        event->fid.cinum, event->fid.uniq, event->rpcProgId, event->rpcProcId, event->err,
        event->numTries);
  if (event->cb) {
    event->cb(event->cbarg, event->err);
    return;
  }
  MutexLock lock(mtx_);
  complete_.PushBack(event);
  cond_.NotifyAll();
}

int RpcEventQueue::GetEvents(int count, RpcEvent** events) {
  int collected = 0;
  while (collected < count) {
    MutexLock lock(mtx_);
    while (complete_.Empty() && ready_.Empty()) cond_.Wait(mtx_);
    // Ended events go first, so a call that reaches its count returns without handling further
    // results.
    if (!complete_.Empty()) {
      events[collected++] = complete_.PopFront();
      continue;
    }
    RpcEvent* const event = ready_.PopFront();
    // attemptDone_ can lead to EventDone, which takes mtx_ itself, and it may pause for long.
    lock.Unlock();
    if (event->cbQid == 0) {
      attemptDone_(client_, event);
    } else {
      EventHandler(event);
    }
  }
  return collected;
}

}  // namespace vexa::fs
