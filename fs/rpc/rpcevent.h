// Requests that their sender doesn't wait for, and that may take several attempts.
//
// An event ends with its callback. One without a callback is collected: its owner waits until so
// many events of the queue have ended. After each attempt the client looks at the result and
// either sends the event again or ends it; that may take its time (a pause before the next
// attempt), so it never happens on a server thread.
//
// An event and its messages belong to whoever made them, but must not be touched between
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
  // What is asked for.
  Fid fid;                // its container tells the server
  int64_t gatewayId = 0;  // for requests to the tiering gateway
  RpcBinding* binding = nullptr;
  uint16_t rpcProgId = 0;
  uint16_t rpcProcId = 0;
  const MessageLite* request = nullptr;
  MessageLite* response = nullptr;
  bool isUpdate = false;
  bool forceSoftMount = false;  // gives up early
  int cbQid = 0;                // where results are looked at; 0: on a thread that may wait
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
  // Looks at an event whose attempt has ended with event->err, and calls SendRequest or EventDone.
  using AttemptDone = void (*)(VexClient* client, RpcEvent* event);

  // By default an event ends with its first attempt.
  explicit RpcEventQueue(VexClient* client, AttemptDone attemptDone = &EndEvent)
      : client_(client), attemptDone_(attemptDone) {}

  VexClient* client() const { return client_; }

  // Makes an attempt.
  void SendRequest(RpcEvent* event);
  // There won't be another one.
  void EventDone(RpcEvent* event);
  // Waits until `count` events without a callback have ended, and stores them. Looks at results
  // of such events meanwhile, so somebody has to call it. Any number of threads may.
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
  EventList ready_ VEXA_GUARDED_BY(mtx_);     // results to look at,
  EventList complete_ VEXA_GUARDED_BY(mtx_);  // and events to collect
};

}  // namespace vexa::fs
