// Operations that go on later: an object is the operation's work area, and its steps are members.
//
//   class ReadlinkWA : public AsyncOp<ReadlinkWA> {
//    public:
//     void Start(VexClient& client, const Fid& link, DispatchCallback cb, void* arg) {
//       Begin(client, cb, arg);
//       op_.fid = link;
//       Send<&ReadlinkWA::Read>(&op_);
//     }
//    private:
//     void Read(int err) { Complete(err); }
//     ReadlinkOp op_;
//   };
//
// Steps run one at a time, on the queue on which the operation began and as the user who was
// installed there; afterwards the thread has its former user back. A step that needs the answer of
// another operation starts that one and returns. So nobody waits, and no lock is needed.
//
// All asynchronous operations of the library keep this promise: the completion runs exactly once,
// on the queue of the thread that started the operation, and not before the starting function has
// returned: Complete sees to that. The owner keeps the object
// until the completion has started; that may start it anew or destroy it.
#pragma once

#include <functional>
#include <utility>

#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/fileserver_call.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

template <typename Self>
class AsyncOp : public SlabWA {
 public:
  AsyncOp() = default;
  AsyncOp(const AsyncOp&) = delete;
  AsyncOp& operator=(const AsyncOp&) = delete;

 protected:
  VexClient& client() { return *client_; }
  const IdentityRef& user() const { return user_; }

  // `user` null: the client's own.
  void Begin(VexClient& client, DispatchCallback cb, void* arg, int qid = MyCpuQid(),
             IdentityRef user = ThreadUser()) {
    client_ = &client;
    cb_ = cb;
    cbarg = arg;
    qid_ = qid;
    user_ = std::move(user);
    hasStarted_ = false;
  }

  void SetQueue(int qid) { qid_ = qid; }

  // kStep as the completion of what is started now; its argument is the Self*.
  template <void (Self::*kStep)(int err)>
  DispatchCallback Next(CodeLine at = CodeLine::Here()) {
    dbgInfo.Stamp(at);
    return &Run<kStep>;
  }
  // Runs kStep a little later.
  template <void (Self::*kStep)(int err)>
  void Post(int err = 0, CodeLine at = CodeLine::Here()) {
    GlobalDispatch::ExecuteAt(qid_, Next<kStep>(at), static_cast<Self*>(this), err, &globWA_, at);
  }
  // Sends a request; kStep gets its result.
  template <void (Self::*kStep)(int err)>
  void Send(FileServerOp* op, CodeLine at = CodeLine::Here()) {
    CallFileServerAsync(*client_, op, Next<kStep>(at), static_cast<Self*>(this));
  }

  // Runs `work` as the operation's user on a thread that may wait; kStep gets what it returns.
  template <void (Self::*kStep)(int err)>
  void OnWorker(std::function<int()> work, CodeLine at = CodeLine::Here()) {
    work_ = std::move(work);
    afterWork_ = Next<kStep>(at);
    WorkerPool::Run(&Work, static_cast<Self*>(this), 0, &globWA_);
  }

  // The object may be gone afterwards.
  void Complete(int err) {
    if (hasStarted_) {
      cb_(cbarg, err);
    } else {
      GlobalDispatch::ExecuteAt(qid_, cb_, cbarg, err, &globWA_);
    }
  }

  DispatchCallback cb_ = nullptr;

 private:
  template <void (Self::*kStep)(int err)>
  static void Run(void* arg, int err) {
    Self* const self = static_cast<Self*>(arg);
    AsyncOp* const op = self;
    if (MyCpuQid() != op->qid_) {
      GlobalDispatch::ExecuteAt(op->qid_, &Run<kStep>, self, err, &op->globWA_);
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
    GlobalDispatch::ExecuteAt(op->qid_, op->afterWork_, self, err, &op->globWA_);
  }

  VexClient* client_ = nullptr;
  IdentityRef user_;
  int qid_ = 0;
  bool hasStarted_ = false;  // the function that started the operation has done its part
  GlobalDispatchWA globWA_;
  std::function<int()> work_;
  DispatchCallback afterWork_ = nullptr;
};

}  // namespace vexa::fs
