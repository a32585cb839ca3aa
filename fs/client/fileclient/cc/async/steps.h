// Operations of several steps, for callers who can wait and for those who can't. An object is the
// operation's work area, and its steps are members:
//
//   class ReadlinkWA : public AsyncOp<ReadlinkWA> {
//    public:
//     Fid link;            // what to do
//     std::string target;  // what came of it
//
//    private:
//     friend AsyncOp;
//     void Run(int) {  // the first step
//       op_.fid = link;
//       Do<&ReadlinkWA::Read>(&op_);
//     }
//     void Read(int err) {
//       if (!err) target = std::move(op_.target);
//       Complete(err);
//     }
//     ReadlinkOp op_;
//   };
//
//   int err = readlink.Wait(client);                           // here and now
//   readlink.Start(client, Next<&MyWA::LinkRead>(), this);     // later
//
// A step that needs the answer of a server or of another operation asks for it, as the last thing
// that it does, and the answer goes to the next step. Steps run one at a time, so no lock is
// needed; with Start on the queue on which the operation began, where nobody waits. They act for
// the user whom the operation found there; afterwards the thread has its former user back.
//
// All asynchronous operations of the library keep this promise: the completion runs exactly once,
// on the queue of the thread that started the operation, and not before the starting function has
// returned: Complete sees to that. The owner keeps the object until the completion has started;
// that may start it anew or destroy it.
#pragma once

#include <functional>
#include <type_traits>
#include <utility>

#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

template <typename Self>
class AsyncOp : public SlabWA {
 public:
  AsyncOp() = default;
  AsyncOp(const AsyncOp&) = delete;
  AsyncOp& operator=(const AsyncOp&) = delete;

  void Start(VexClient& client, DispatchCallback cb, void* arg) {
    Begin(client, cb, arg);
    self()->Run(0);
  }
  // The calling thread may wait. Returns what the completion would get.
  int Wait(VexClient& client) {
    BeginWaiting(client);
    return RunSteps();
  }

 protected:
  VexClient& client() { return *client_; }
  const IdentityRef& user() const { return user_; }
  bool waits() const { return waits_; }

  // Asks another operation, or a server; kStep gets the result.
  template <void (Self::*kStep)(int err), typename Op>
  void Do(Op* op, CodeLine at = CodeLine::Here()) {
    constexpr bool isRequest = std::is_base_of_v<FileServerOp, Op>;
    if (waits_) {
      if constexpr (isRequest) {
        Then<kStep>(CallFileServer(*client_, op));
      } else {
        Then<kStep>(op->Wait(*client_));
      }
    } else if constexpr (isRequest) {
      CallFileServerAsync(*client_, op, Next<kStep>(at), self());
    } else {
      op->Start(*client_, Next<kStep>(at), self());
    }
  }
  // For functions that wait: `work` runs on a thread that may; kStep gets what it returns.
  template <void (Self::*kStep)(int err)>
  void DoWaiting(std::function<int()> work, CodeLine at = CodeLine::Here()) {
    if (waits_) return Then<kStep>(work());
    work_ = std::move(work);
    nextStep_ = Next<kStep>(at);
    WorkerPool::Run(&Work, self(), 0, &globWA_);
  }

  // Ends the operation. The object may be gone afterwards.
  void Complete(int err) {
    if (waits_) {
      result_ = err;
    } else if (hasStarted_) {
      cb_(cbarg, err);
    } else {
      GlobalDispatch::ExecuteAt(qid_, cb_, cbarg, err, &globWA_);
    }
  }

  // ---- For those who are started in ways of their own

  // `user` null: the client's own.
  void Begin(VexClient& client, DispatchCallback cb, void* arg, int qid = MyCpuQid(),
             IdentityRef user = ThreadUser()) {
    client_ = &client;
    cb_ = cb;
    cbarg = arg;
    qid_ = qid;
    user_ = std::move(user);
    hasStarted_ = waits_ = false;
  }
  void SetQueue(int qid) { qid_ = qid; }
  // kStep as the completion of what is started now; its argument is the Self*.
  template <void (Self::*kStep)(int err)>
  DispatchCallback Next(CodeLine at = CodeLine::Here()) {
    dbgInfo.Stamp(at);
    return &Step<kStep>;
  }
  // Runs kStep a little later.
  template <void (Self::*kStep)(int err)>
  void Post(int err = 0, CodeLine at = CodeLine::Here()) {
    GlobalDispatch::ExecuteAt(qid_, Next<kStep>(at), self(), err, &globWA_, at);
  }

  void BeginWaiting(VexClient& client) {
    Begin(client, nullptr, nullptr);
    waits_ = true;
  }
  int RunSteps() {
    self()->Run(0);
    // One after the other, not one in the other: there can be very many.
    while (nextStep_) std::exchange(nextStep_, nullptr)(self(), result_);
    return result_;
  }

  DispatchCallback cb_ = nullptr;

 private:
  Self* self() { return static_cast<Self*>(this); }

  template <void (Self::*kStep)(int err)>
  static void Step(void* arg, int err) {
    Self* const self = static_cast<Self*>(arg);
    AsyncOp* const op = self;
    if (MyCpuQid() != op->qid_) {
      GlobalDispatch::ExecuteAt(op->qid_, &Step<kStep>, self, err, &op->globWA_);
      return;
    }
    const ActAs user(op->user_);
    op->hasStarted_ = true;
    (self->*kStep)(err);
  }

  static void Work(void* arg, int) {
    Self* const self = static_cast<Self*>(arg);
    AsyncOp* const op = self;
    const ActAs user(op->user_);
    const int err = std::exchange(op->work_, nullptr)();
    GlobalDispatch::ExecuteAt(op->qid_, std::exchange(op->nextStep_, nullptr), self, err,
                              &op->globWA_);
  }

  template <void (Self::*kStep)(int err)>
  void Then(int result) {
    result_ = result;
    nextStep_ = [](void* arg, int err) { (static_cast<Self*>(arg)->*kStep)(err); };
  }

  VexClient* client_ = nullptr;
  IdentityRef user_;
  int qid_ = 0;
  bool waits_ = false;       // the caller does, in Wait
  bool hasStarted_ = false;  // the function that started the operation has done its part
  int result_ = 0;           // of what the next step has waited for, or of the operation
  DispatchCallback nextStep_ = nullptr;
  std::function<int()> work_;
  GlobalDispatchWA globWA_;
};

}  // namespace vexa::fs
