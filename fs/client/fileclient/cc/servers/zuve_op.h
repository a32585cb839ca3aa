// Requests to the ZUVE as operations, which wait or call back: async/steps.h. The code is in
// zuve_client-call.cc.
#pragma once

#include <google/protobuf/message_lite.h>

#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/fileclient/cc/servers/server_steps.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"

namespace vexa::fs {

// The engine: one request and its tries. The work area of ZuveClient::CallAsync.
struct ZuveCallWA : ServerSteps<ZuveCallWA> {
 private:
  friend AsyncOp;
  friend class ZuveClient;
  friend class ZuveOp;

  void Run(int);
  void Begun(int err);
  void FindZuve(int);
  void Send(int);
  void Answered(int rpcError);
  void Moved(int newNodes);
  void GoOn();

  RequestTrace Trace() const;
  ZuveVerdict Judge(int rpcError);
  bool IsHard() const;

  ZuveClient* zuve_ = nullptr;
  ZuveRequest request_;
  CredentialsMsg* creds_ = nullptr;  // of the request, when they are still to be filled in
  // If false, it gives up once all nodes were tried, whatever the mount mode, and doesn't change
  // the list.
  bool patient_ = true;
  ZuveTries tries_;
  ZuveVerdict verdict_;
  RpcBinding* node_ = nullptr;  // of the present try
};

// A request with its messages. The caller keeps it until the call has ended. Then it can be used
// for the next one.
//
//   ask.Set<zuve::VolumeLookupResponse>(zuve::VolumeLookupProc, std::move(request));
//   int err = ask.Wait(client);
//   ask.Start(client, &MyWA::Answered, wa);
//   ask.Reply<zuve::VolumeLookupResponse>()
class ZuveOp {
 public:
  // The credentials of the thread's user are added when it is sent.
  template <typename ReplyMsg, typename Request>
  void Set(uint16_t procId, Request message, const ZuveRules& rules = {}) {
    auto request = std::make_unique<Request>(std::move(message));
    creds_ = request->mutable_creds();
    request_ = std::move(request);
    reply_ = std::make_unique<ReplyMsg>();
    call_ = {.procId = procId,
             .request = request_.get(),
             .reply = reply_.get(),
             .status = &ZuveClient::StatusOf<ReplyMsg>,
             .rules = rules};
  }
  template <typename T>
  const T& Reply() const {
    return static_cast<const T&>(*reply_);
  }

  // Returns the result of ZuveClient::Call, or the error when there are no credentials. Not on a
  // scheduler queue or an executor's thread.
  int Wait(VexClient& client) { return Prepared(client).Wait(client); }
  // The completion runs exactly once, with the same result, on the queue of the calling thread (on
  // a worker if that serves none), and not before this has returned.
  void Start(VexClient& client, DispatchCallback cb, void* arg) {
    Prepared(client).Start(client, cb, arg);
  }

 private:
  ZuveCallWA& Prepared(VexClient& client);

  std::unique_ptr<MessageLite> request_;
  std::unique_ptr<MessageLite> reply_;
  CredentialsMsg* creds_ = nullptr;  // of the request
  ZuveRequest call_;

  ZuveCallWA wa_;
};

}  // namespace vexa::fs
