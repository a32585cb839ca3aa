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
//   Report) → timer → Try, and Complete at the end.
struct CallWA {
  WADebugInfo dbgInfo;
  GlobalDispatchWA globWA;
  RpcWorkArea rpcWA;

  FileServerOp* op = nullptr;
  VexClient* client = nullptr;
  std::optional<FileServerCall> call;  // once the operation is prepared
  IdentityRef user;
  int qid = 0;
  int64_t beganNs = 0;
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
    call->tries.hard = client->mountMode().IsHard() && !call->route.forceSoftMount;
    return true;
  }

  void Try(int) {
    const CallRoute& route = call->route;
    call->server = client->cidCache().TryGetBinding(route.fid.cid, route.isUpdate);
    if (call->server.err == EINPROGRESS) {
      RunOnWorker<&CallWA::FindServer>();
    } else {
      Send(0);
    }
  }

  void FindServer(int) {
    const CallRoute& route = call->route;
    call->server =
        client->cidCache().GetBinding(route.fid.cid, route.isUpdate, route.forceSoftMount);
    Post<&CallWA::Send>();
  }

  void Send(int) {
    int err = call->server.err;
    if (err == 0) err = call->Aim();
    if (err) {
      Post<&CallWA::Complete>(err);
      return;
    }
    if (call->server.markedDown) {
      call->Sent();
      Post<&CallWA::Replied>(EAGAIN);
      return;
    }
    const RpcCall message = call->Message();
    call->Sent();
    call->server.binding->SendRequest(message, &Run<&CallWA::Replied>, this, &rpcWA);
  }

  void Replied(int err) {
    ClientStatsRpcEnd(call->route.progId, call->procId);
    const Verdict verdict = call->Judge(err);
    if (verdict.repair == Repair::kReportServer) {
      RunOnWorker<&CallWA::Report>();
      return;
    }
    call->Repair(verdict);
    GoOn(verdict);
  }

  void Report(int) {
    const SoftTries soft(call->route.forceSoftMount);
    const int result = client->cidCache().ReportNodeFailure(call->route.fid.cid, call->server);
    Post<&CallWA::Reported>(result);
  }
  void Reported(int result) { GoOn(JudgeReport(call->outcome, result, &call->tries)); }

  void GoOn(const Verdict& verdict) {
    // A table's attributes can't be fetched here.
    if (!verdict.again || verdict.repair == Repair::kRefreshTable) {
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
    requestBeganNs = beganNs;
    done(arg, FileServerEngine::Finish(op, *client, err));
  }
};

FileServerOp::FileServerOp() = default;
FileServerOp::~FileServerOp() = default;

void CallFileServerAsync(VexClient& client, FileServerOp* op, DispatchCallback cb, void* arg) {
  std::unique_ptr<CallWA>& wa = FileServerEngine::WorkArea(op);
  if (!wa) wa = std::make_unique<CallWA>();
  wa->op = op;
  wa->client = &client;
  wa->user = op->user ? op->user : ThreadUser();
  wa->qid = MyCpuQid();
  wa->beganNs = clk::MonoNs();
  wa->cb = cb;
  wa->cbarg = arg;
  wa->Start();
}

}  // namespace vexa::fs
