// Requests for which the sender doesn't wait, and which may take several attempts.
//
// An event ends with its callback. Events without a callback are collected: their owner waits until
// a certain number of them have ended. After each attempt the client looks at the result and
// either sends the event again or ends it; that may take long (a pause before the next attempt), so
// it never happens on a server thread.
//
// An event and its messages belong to the code that made them, but must not be touched between
// SendRequest and the end.
#pragma once

#include <cstdint>

#include "fs/common/fid.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {

class RpcBinding;
class RpcEventQueue;
class VexClient;

struct RpcEvent {
  // The request.
  Fid fid;                // its container tells the server
  int64_t gatewayId = 0;  // for requests to the tiering gateway
  RpcBinding* binding = nullptr;
  uint16_t rpcProgId = 0;
  uint16_t rpcProcId = 0;
  const MessageLite* request = nullptr;
  MessageLite* response = nullptr;
  bool isUpdate = false;
  bool forceSoftMount = false;  // gives up early
  int cbQid = 0;                // the queue where results are handled; 0: a thread that may wait
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;

  // The latest attempt.
  int err = 0;
  int numTries = 0;
  int serverId = 0;
  int64_t startTime = 0;  // clk::MonoMs

  RpcEventQueue* eventQueue = nullptr;
  RpcWorkArea rpcWA;
  GlobalDispatchWA gWA;
  ListLink<RpcEvent> link;
};

class RpcEventQueue {
 public:
  // Handles an event whose attempt has ended with event->err, and calls SendRequest or EventDone.
  using AttemptDone = void (*)(VexClient* client, RpcEvent* event);

  // By default an event ends with its first attempt.
  explicit RpcEventQueue(VexClient* client, AttemptDone attemptDone = &EndEvent)
      : client_(client), attemptDone_(attemptDone) {}

  VexClient* client() const { return client_; }

  // Makes an attempt.
  void SendRequest(RpcEvent* event);
  // Ends the event: there won't be another attempt.
  void EventDone(RpcEvent* event);
  // Waits until `count` events without a callback have ended, and stores them. Meanwhile it handles
  // the results of such events, so some thread has to call it. Any number of threads may.
  int GetEvents(int count, RpcEvent** events);

 private:
  using EventList = LinkedList<RpcEvent, &RpcEvent::link>;

  static void EndEvent(VexClient* client, RpcEvent* event);
  static void EventRpcCallback(void* event, int err);
  static void EventHandler(RpcEvent* event);

  VexClient* const client_;
  const AttemptDone attemptDone_;

  Mutex mtx_;
  CondVar cond_;
  EventList ready_ VEXA_GUARDED_BY(mtx_);     // results to handle,
  EventList complete_ VEXA_GUARDED_BY(mtx_);  // and events to collect
};

}  // namespace vexa::fs
