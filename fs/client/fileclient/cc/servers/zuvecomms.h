// Requests to the ZUVE for both roads.
#pragma once

#include <google/protobuf/message_lite.h>

#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {

// The work area of ZuveClient::CallAsync. Its steps run on the queue of the thread that started the
// request; a renewal of the list of nodes, which takes long, on a worker.
struct ZuveCallWA {
  WADebugInfo dbgInfo;
  GlobalDispatchWA globWA;
  ZuveClient* zuve = nullptr;
  ZuveRequest request;
  ZuveTries tries;
  ZuveVerdict verdict;
  RpcBinding* binding = nullptr;  // of the current try
  RpcWorkArea rpcWA;
  int qid = 0;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;

 private:
  friend class ZuveClient;

  static void RereadList(void* arg, int err);  // on a worker
  static void Send(void* arg, int err);
  static void Replied(void* arg, int rpcError);
  static void RefreshList(void* arg, int err);  // on a worker
  static void Moved(void* arg, int newNodes);
  void GoOn();
};

// A request with its messages. The caller owns it and keeps it until the call has ended; then it
// serves the next one.
//
//   ask.Set<zuve::VolumeLookupResponse>(zuve::VolumeLookupProc, std::move(request));
//   int err = ask.Wait(client);
//   ask.Start(client, &MyWA::Answered, wa);
//   ask.Reply<zuve::VolumeLookupResponse>()
class ZuveOp {
 public:
  // The credentials, of the thread's user, are added when it is sent.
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

  // Returns what ZuveClient::Call does, or why there are no credentials. Not on a scheduler queue
  // or an executor's thread.
  int Wait(VexClient& client);
  // The completion runs exactly once, with the same result, on the queue of the calling thread (on
  // a worker when that serves none), and not before this has returned.
  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  static void AddCredentials(void* arg, int err);  // on a worker
  static void Send(void* arg, int err);

  std::unique_ptr<MessageLite> request_;
  std::unique_ptr<MessageLite> reply_;
  CredentialsMsg* creds_ = nullptr;  // of the request
  ZuveRequest call_;

  VexClient* client_ = nullptr;
  IdentityRef user_;
  int qid_ = 0;
  DispatchCallback cb_ = nullptr;
  void* cbarg_ = nullptr;
  GlobalDispatchWA globWA_;
  ZuveCallWA wa_;
};

}  // namespace vexa::fs
