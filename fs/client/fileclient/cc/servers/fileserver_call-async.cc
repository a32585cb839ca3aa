// Requests to file servers for callers that can't wait. Steps run on the queue of the thread that
// started the call; what has to wait for the ZUVE is done on a worker in between.

#include <cerrno>
#include <memory>
#include <optional>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/fileserver_engine.h"
#include "fs/common/clock.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

// The operation owns it and keeps it for its next call. In each state one thread or queue has it:
//   Start → (worker: Prepare) → Try → (worker: FindServer) → Send → RPC layer → Replied → (worker:
//   Repair) → timer → Try, and Complete at the end.
struct CallWA {
  WADebugInfo dbgInfo;
  GlobalDispatchWA globWA;
  RpcWorkArea rpcWA;

  FileServerOp* op = nullptr;
  VexClient* client = nullptr;
  std::optional<FileServerCall> call;  // once the operation is prepared
  IdentityRef user;
  int qid = 0;
  Verdict verdict;  // while a worker repairs
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;

  using Step = void (CallWA::*)(int err);

  template <Step kStep>
  static void Run(void* arg, int err) {
    auto* const wa = static_cast<CallWA*>(arg);
    const ActAs user(wa->user);
    (wa->*kStep)(err);
  }
  // Goes on at the caller's queue; never at once.
  template <Step kStep>
  void Post(int err = 0) {
    GlobalDispatch::ExecuteAt(qid, &Run<kStep>, this, err, &globWA);
  }
  template <Step kStep>
  void RunOnWorker() {
    WorkerPool::Run(&Run<kStep>, this, 0, &globWA);
  }

  void Start() {
    // Credentials may take a question about the user.
    if (!AsyncTaskExecutor::MayBlockHere() && client->MustAskForUser(user.get())) {
      RunOnWorker<&CallWA::PrepareOnWorker>();
      return;
    }
    const ActAs actAs(user);
    if (Prepare()) Try(0);
  }
  void PrepareOnWorker(int) {
    if (Prepare()) Post<&CallWA::Try>();
  }
  bool Prepare() {
    if (const int err = FileServerEngine::Prepare(op, *client)) {
      Post<&CallWA::Complete>(err);
      return false;
    }
    call.emplace(FileServerEngine::CallOf(op, *client));
    call->tries.hard = client->mountMode().IsHard() && !call->route.IsSoft();
    return true;
  }

  void Try(int) {
    if (!call->TryFindServer() && call->server.err == EINPROGRESS) {
      RunOnWorker<&CallWA::FindServer>();
    } else {
      Send(0);
    }
  }

  void FindServer(int) {
    const SoftTries soft(call->route.IsSoft());
    call->FindServer();
    Post<&CallWA::Send>();
  }

  void Send(int) {
    if (!call->server) {
      verdict = call->NoServer();
      return Post<&CallWA::GoOn>();
    }
    if (const int err = call->Aim()) return Post<&CallWA::Complete>(err);
    if (call->server.markedDown) {  // it isn't asked
      Post<&CallWA::Judge>(EAGAIN);
      return;
    }
    const RpcCall message = call->Message();
    call->Sent();
    call->server.binding->SendRequest(message, &Run<&CallWA::Replied>, this, &rpcWA);
  }

  void Replied(int err) {
    ClientStatsRpcEnd(call->route.progId, call->procId);
    Judge(err);
  }

  void Judge(int err) {
    verdict = call->Judge(err);
    if (FileServerCall::RepairWaits(verdict)) {
      RunOnWorker<&CallWA::RepairOnWorker>();
    } else {
      verdict = call->Repair(verdict);
      GoOn(0);
    }
  }

  void RepairOnWorker(int) {
    const SoftTries soft(call->route.IsSoft());
    verdict = call->Repair(verdict);
    Post<&CallWA::GoOn>();
  }

  void GoOn(int) {
    if (!verdict.again) {
      Complete(verdict.error);
    } else if (verdict.delay.IsZero()) {
      Post<&CallWA::Try>();
    } else {
      GlobalDispatch::AddTimed(static_cast<uint64_t>(verdict.delay.Draw()), &Run<&CallWA::Try>,
                               this, 0, &globWA);
    }
  }

  void Complete(int err) {
    // The operation may start its next call in the completion, or go.
    const DispatchCallback done = cb;
    void* const arg = cbarg;
    done(arg, FileServerEngine::Finish(op, *client, err));
  }
};

FileServerOp::FileServerOp() = default;
FileServerOp::~FileServerOp() = default;

void FileServerOp::Start(VexClient& client, DispatchCallback cb, void* arg) {
  if (!wa_) wa_ = std::make_unique<CallWA>();
  CallWA* const wa = wa_.get();
  wa->op = this;
  wa->client = &client;
  wa->user = user ? user : ThreadUser();
  wa->qid = MyCpuQid();
  wa->cb = cb;
  wa->cbarg = arg;
  wa->Start();
}

}  // namespace vexa::fs
