// Operations of several steps, for callers that can wait and for those that can't. An object is the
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
// If a step needs the answer of a server or of another operation, or has to wait for an event, it
// asks for that as its last action, and the next step gets the answer. Steps run one at a time, so
// no lock is needed. After Start, they run on the queue on which the operation began, and never
// block it. They act for the user for whom the thread acted when the operation began; afterwards
// the thread has its former user back.
//
// All asynchronous operations of the library keep this promise: the completion runs exactly once,
// on the queue of the thread that started the operation, and not before the starting function has
// returned. Complete makes sure of that. The owner keeps the object until the completion has
// started, which may start it again or destroy it. An operation that callers use as a function, or
// that should be listed while it is under way, takes its object from a slab:
//
//   int FileRead::Wait(VexClient& client) {
//     FileReadWA wa;
//     wa.read = this;
//     return wa.Wait(client);
//   }
//   void FileRead::Start(VexClient& client, DispatchCallback cb, void* arg) {
//     FileReadWA* const wa = FileReadWA::New();
//     wa->read = this;
//     wa->Start(client, cb, arg);
//   }
#pragma once

#include <functional>
#include <utility>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/clock.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

template <typename Self>
class AsyncOp : public SlabWA {
 public:
  AsyncOp() = default;
  AsyncOp(const AsyncOp&) = delete;
  AsyncOp& operator=(const AsyncOp&) = delete;

  // Takes an object from the slab Self::kName. It is back there when the completion runs.
  static Self* New() {
    Self* const op = Slab().Allocate();
    op->AsyncOp::giveBack_ = [](Self* done) { Slab().Free(done); };
    return op;
  }
  // How many finished objects the slab keeps for the next operations, and a function that frees
  // what they held.
  static constexpr int kKeep = BaseWASlab::kAsConfigured;
  void Reset() {}

  void Start(VexClient& client, DispatchCallback cb, void* arg) {
    Begin(&client, cb, arg);
    self()->Run(0);
  }
  // For threads that may wait. Returns what the completion would get.
  int Wait(VexClient& client) {
    BeginWaiting(&client);
    return RunSteps();
  }

 protected:
  VexClient& client() { return *client_; }
  const IdentityRef& user() const { return user_; }
  bool waits() const { return waits_; }

  // Runs another operation or request, an object with Wait(client) and Start(client, cb, arg);
  // kStep gets the result.
  template <void (Self::*kStep)(int err), typename Op>
  void Do(Op* op, CodeLine at = CodeLine::Here()) {
    if (waits_) {
      Then<kStep>(op->Wait(*client_));
    } else {
      op->Start(*client_, Next<kStep>(at), self());
    }
  }
  // For functions that wait: `work` runs on a thread that may wait; kStep gets its result. The work
  // keeps that thread until it ends. What many may wait for at the same time goes into lanes, with
  // DoWaitingIn.
  template <void (Self::*kStep)(int err)>
  void DoWaiting(std::function<int()> work, CodeLine at = CodeLine::Here()) {
    if (waits_) return Then<kStep>(work());
    work_ = std::move(work);
    nextStep_ = Next<kStep>(at);
    WorkerPool::Run(&Work, self(), 0, &link_.globWA);
  }
  // The same in a lane of the container, for work that may last until its server is back.
  template <void (Self::*kStep)(int err)>
  void DoWaitingIn(ContainerLanes* lanes, uint32_t cid, std::function<int()> work,
                   CodeLine at = CodeLine::Here()) {
    if (waits_) return Then<kStep>(work());
    work_ = std::move(work);
    nextStep_ = Next<kStep>(at);
    link_.globWA.cb = &Work;
    link_.globWA.arg = self();
    link_.globWA.err = 0;
    lanes->Run(client_, cid, &link_.globWA);
  }

  // Pauses: kStep runs after this many milliseconds.
  template <void (Self::*kStep)(int err)>
  void DoPause(int64_t ms, CodeLine at = CodeLine::Here()) {
    if (ms == 0) {
      Post<kStep>(0, at);
    } else if (waits_) {
      clk::SleepMs(ms);
      Then<kStep>(0);
    } else {
      GlobalDispatch::AddTimed(static_cast<uint64_t>(ms), Next<kStep>(at), self(), 0, &link_.globWA,
                               at);
    }
  }
  // Waits for an event: kStep runs after the list's next WakeAll, to test the condition again.
  // `lock` guards the list; it is held before and after the call.
  template <void (Self::*kStep)(int err)>
  void DoWaitIn(WaitList* list, Mutex& lock, CodeLine at = CodeLine::Here()) VEXA_REQUIRES(lock) {
    if (waits_) {
      list->Wait(lock);
      Then<kStep>(0);
    } else {
      list->Add(&link_, Next<kStep>(at), self());
    }
  }

  // Ends the operation. The object may be gone afterwards.
  void Complete(int result) {
    if (waits_) {
      result_ = result;
    } else if (hasStarted_) {
      End(self(), result);
    } else {
      PostTo(&End, result);
    }
  }

  // ---- For operations that are started in other ways

  // A null `user` stands for the client's own. Without a client, `Do` can't be used.
  void Begin(VexClient* client, DispatchCallback cb, void* arg, int qid = MyCpuQid(),
             IdentityRef user = ThreadUser()) {
    client_ = client;
    cb_ = cb;
    cbarg = arg;
    qid_ = qid;
    instance_ = MyInstance();
    user_ = std::move(user);
    hasStarted_ = waits_ = false;
  }
  void SetQueue(int qid) { qid_ = qid; }
  // Gives kStep as a completion for something that is started now; its argument is the Self*.
  template <void (Self::*kStep)(int err)>
  DispatchCallback Next(CodeLine at = CodeLine::Here()) {
    dbgInfo.Stamp(at);
    return &Step<kStep>;
  }
  // Runs kStep a little later.
  template <void (Self::*kStep)(int err)>
  void Post(int err = 0, CodeLine at = CodeLine::Here()) {
    if (waits_) return Then<kStep>(err);
    PostTo(Next<kStep>(at), err, at);
  }
  // For a thread that has waited itself: kStep gets the result.
  template <void (Self::*kStep)(int err)>
  void Then(int result) {
    result_ = result;
    nextStep_ = [](void* arg, int err) { (static_cast<Self*>(arg)->*kStep)(err); };
  }

  void BeginWaiting(VexClient* client) {
    Begin(client, nullptr, nullptr);
    waits_ = true;
  }
  int RunSteps() {
    self()->Run(0);
    // The steps run one after the other, not nested, because there can be very many.
    while (nextStep_) std::exchange(nextStep_, nullptr)(self(), result_);
    return result_;
  }

  // Returns the object to its slab, if it has one. For code that then calls the completion itself.
  void GiveBack() {
    user_.reset();
    if (giveBack_) giveBack_(self());
  }

  DispatchCallback cb_ = nullptr;

 private:
  Self* self() { return static_cast<Self*>(this); }

  static CWASlab<Self>& Slab() {
    static auto& slab = *new CWASlab<Self>(Self::kName, Self::kKeep);
    return slab;
  }

  // All threads that serve no queue are treated alike.
  bool IsHome() const { return MyCpuQid() == qid_ && (qid_ == 0 || MyInstance() == instance_); }
  void PostTo(DispatchCallback step, int err, CodeLine at = CodeLine::Here()) {
    GlobalDispatch::ExecuteAtInstance(instance_, qid_, step, self(), err, &link_.globWA, at);
  }

  template <void (Self::*kStep)(int err)>
  static void Step(void* arg, int err) {
    Self* const self = static_cast<Self*>(arg);
    AsyncOp* const op = self;
    if (!op->IsHome()) return op->PostTo(&Step<kStep>, err);
    const ActAs user(op->user_);
    op->hasStarted_ = true;
    (self->*kStep)(err);
  }

  static void Work(void* arg, int) {
    Self* const self = static_cast<Self*>(arg);
    AsyncOp* const op = self;
    const ActAs user(op->user_);
    const int err = std::exchange(op->work_, nullptr)();
    op->PostTo(std::exchange(op->nextStep_, nullptr), err);
  }

  static void End(void* arg, int result) {
    AsyncOp* const op = static_cast<Self*>(arg);
    const DispatchCallback cb = op->cb_;
    void* const cbarg = op->cbarg;
    op->GiveBack();
    cb(cbarg, result);
  }

  VexClient* client_ = nullptr;
  IdentityRef user_;
  int qid_ = 0;  // where it began
  int instance_ = 0;
  bool waits_ = false;       // the caller waits, in Wait
  bool hasStarted_ = false;  // the function that started the operation has done its part
  int result_ = 0;           // for the next step, or of the operation
  DispatchCallback nextStep_ = nullptr;
  std::function<int()> work_;
  void (*giveBack_)(Self* done) = nullptr;
  WaiterWA link_;
};

}  // namespace vexa::fs
