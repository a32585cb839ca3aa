/*
 * Routes callbacks to the queues on which they run. The Execute functions stamp a step with its
 * origin, then Post hands it to the worker pool for queue 0, to the caller's own queue directly,
 * or to another thread's inbox, waking that thread if it sleeps. A thread has to bind itself with
 * SetMyCpuQid before it calls Dispatch, TimeTillFirstEvent, MarkIdle or MarkInDispatch; otherwise
 * the process ends.
 */
#include "fs/rpc/dispatch.h"

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "fs/common/clock.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatchThr.h"

namespace vexa::fs {
namespace {

// Initialized at compile time, so steps can be posted even from constructors of static objects,
// whatever their order.
constinit DispatchThreaded g_DispThr[kMaxInstances][kQueuesPerInstance] = {};
std::atomic<void (*)(int, int)> serverPoke{nullptr};
std::atomic<BrennTidDB*> shmBrennTidDB{nullptr};

[[noreturn, gnu::cold]] void SchedulerBroken(const char* what, int64_t value) {
  fprintf(stderr, "Scheduler: %s %lld\n", what, static_cast<long long>(value));
  abort();
}

// The casts make a negative index huge, so one comparison catches both ends of the range.
DispatchThreaded& Queue(int instance, int qid) {
  if (static_cast<unsigned>(instance) >= kMaxInstances) SchedulerBroken("no instance", instance);
  if (static_cast<unsigned>(qid) >= kQueuesPerInstance) SchedulerBroken("no queue", qid);
  return g_DispThr[instance][qid];
}

// The binding of a thread to its queue. A thread key releases it when the thread ends: a destructor
// would need the dynamic linker's lock, and whoever loads a plugin that connects holds that.
struct Binding {
  DispatchThreaded* queue = nullptr;

  // May run twice for one thread, on rebinding and at its end; the null pointer makes the second
  // call do nothing.
  void Release() {
    if (queue) queue->Disown();
    queue = nullptr;
  }
};
constinit thread_local Binding binding;

// The key is made once per process, but its value is set per thread: the destructor runs only for
// threads whose value isn't null.
void ReleaseAtThreadEnd() {
  static const pthread_key_t key = [] {
    pthread_key_t made;
    const int err =
        pthread_key_create(&made, [](void* mine) { static_cast<Binding*>(mine)->Release(); });
    if (err) SchedulerBroken("no thread key, error", err);
    return made;
  }();
  if (const int err = pthread_setspecific(key, &binding)) SchedulerBroken("no memory, error", err);
}

DispatchThreaded& MyQueue() {
  if (!binding.queue) SchedulerBroken("a thread that serves no queue:", gettid());
  return *binding.queue;
}

// Records where the step comes from, not where it goes, so that a callee can answer there.
void Fill(GlobalDispatchWA* wa, DispatchCallback cb, void* arg, int err, CodeLine at) {
  wa->dbgInfo.Stamp(at);
  wa->childDbgInfo.stackValid = 0;
  wa->cb = cb;
  wa->arg = arg;
  wa->err = err;
  wa->iid = static_cast<uint16_t>(MyInstance());
  wa->qid = MyCpuQid();
}

void Post(int instance, int qid, GlobalDispatchWA* first, GlobalDispatchWA* last) {
  if (qid == GlobalDispatch::CpuQ_None) {
    last->next = nullptr;
    while (first) {
      // Read before Run, because the step may have run and been freed by the time Run returns.
      GlobalDispatchWA* const next = first->next;
      WorkerPool::Run(first);
      first = next;
    }
    return;
  }
  DispatchThreaded& queue = Queue(instance, qid);
  if (binding.queue == &queue) {
    queue.PushOwn(first, last);
    return;
  }
  // Push returns true only to the post that replaced the asleep mark, so a sleeping thread is
  // woken once, and a busy one costs no system call.
  if (!queue.Push(first, last)) return;
  // Workers sleep on a futex, RPC servers in epoll, so each kind needs its own way of waking.
  const int server = GlobalDispatch::ServerIndex(qid);
  if (server < 0) {
    queue.WakeWorker();
  } else if (auto* poke = serverPoke.load(std::memory_order_acquire)) {
    poke(instance, server);
  }
}

}  // namespace

bool GlobalDispatch::SetMyCpuQid(int qid, int instance) {
  DispatchThreaded* const queue = &Queue(instance, qid);
  const int32_t tid = gettid();
  // Claimed before the old queue is given up: on failure the thread keeps its former binding.
  if (qid != CpuQ_None && !queue->Own(tid)) return false;
  if (binding.queue != queue) binding.Release();
  if (qid != CpuQ_None) {
    binding.queue = queue;
    ReleaseAtThreadEnd();
  }
  // Instance in the upper half, queue in the lower: instance 1 and queue 24 give 0x100000018.
  // Instance 0 with queue 0 gives null, the same as a thread that never set the key.
  const uint64_t value = static_cast<uint64_t>(instance) << 32 | static_cast<uint64_t>(qid);
  if (pthread_setspecific(*CpuQKey, reinterpret_cast<void*>(value)) != 0) {
    SchedulerBroken("cannot bind the thread to queue", qid);
  }
  if (BrennTidDB* db = shmBrennTidDB.load(std::memory_order_acquire)) db->tid[instance][qid] = tid;
  return true;
}

void GlobalDispatch::ExecuteAt(int qid, DispatchCallback cb, void* arg, int err,
                               GlobalDispatchWA* wa, CodeLine at) {
  Fill(wa, cb, arg, err, at);
  Post(wa->iid, qid, wa, wa);
}

void GlobalDispatch::ExecuteAtInstance(int instance, int qid, DispatchCallback cb, void* arg,
                                       int err, GlobalDispatchWA* wa, CodeLine at) {
  Fill(wa, cb, arg, err, at);
  Post(instance, qid, wa, wa);
}

void GlobalDispatch::ExecuteBatch(int qid, GlobalDispatchWA* first, GlobalDispatchWA* last) {
  // The caller has filled in the steps, so only the origin is added, and only to the first.
  first->iid = static_cast<uint16_t>(MyInstance());
  first->qid = MyCpuQid();
  Post(first->iid, qid, first, last);
}

void GlobalDispatch::Execute(DispatchCallback cb, void* arg, int err, GlobalDispatchWA* wa,
                             CodeLine at) {
  Fill(wa, cb, arg, err, at);
  if (binding.queue) {
    binding.queue->PushOwn(wa, wa);
  } else {
    WorkerPool::Run(wa);
  }
}

void GlobalDispatch::AddTimed(uint64_t ms, DispatchCallback cb, void* arg, int err,
                              GlobalDispatchWA* wa, CodeLine at) {
  Fill(wa, cb, arg, err, at);
  if (binding.queue) {
    // A thread without a queue has no timer list to put the step in, so the pool does the waiting
    // for it.
    wa->dueMs = clk::MonoMsIn(static_cast<int64_t>(ms));
    binding.queue->AddTimer(wa);
  } else {
    WorkerPool::RunAfter(static_cast<int64_t>(ms), wa);
  }
}

bool GlobalDispatch::Dispatch(bool forever) {
  DispatchThreaded& queue = MyQueue();
  // On a server's queue `forever` has no effect: one bounded pass runs, and the caller gets back
  // to its sockets.
  if (ServerIndex(MyCpuQid()) >= 0) return queue.RunPass();
  if (forever) queue.RunForever();
  queue.RunUntilIdle();
  return false;
}

int GlobalDispatch::TimeTillFirstEvent() { return MyQueue().MsTillTimer(); }

bool GlobalDispatch::MarkIdle() { return MyQueue().MarkAsleep(); }

void GlobalDispatch::MarkInDispatch() { MyQueue().Awake(); }

void GlobalDispatch::SetServerPoke(void (*poke)(int, int)) {
  serverPoke.store(poke, std::memory_order_release);
}

int GlobalDispatch::ServerQid(int serverIndex) {
  if (serverIndex < 0 || serverIndex > 3) SchedulerBroken("no RPC server", serverIndex);
  // The servers' queues aren't contiguous: index 0 gives 1, index 1 gives 24 and index 3 gives 26.
  // ServerIndex is the inverse.
  return serverIndex == 0 ? CpuQ_Rpc : CpuQ_Rpc1 + serverIndex - 1;
}

int GlobalDispatch::ServerIndex(int qid) {
  if (qid == CpuQ_Rpc) return 0;
  return qid >= CpuQ_Rpc1 && qid <= CpuQ_Rpc3 ? qid - CpuQ_Rpc1 + 1 : -1;
}

int GlobalDispatch::GetDispatchHistory(int qid, DispatchCallback* out, int capacity) {
  return Queue(MyInstance(), qid).History(out, capacity);
}

void ThreadIdDBInit(BrennTidDB* db, int numInstances) {
  db->numInstances = numInstances;
  // Stored last, with release order, so a thread that sees the table also sees numInstances.
  shmBrennTidDB.store(db, std::memory_order_release);
}

void ThreadIdDBSetBrennPID(int pid) {
  BrennTidDB* const db = shmBrennTidDB.load(std::memory_order_acquire);
  if (!db) SchedulerBroken("no thread-id table for process", pid);
  db->brennPid = pid;
}

// ---- Jobs of the worker pool that answer on a queue

void WorkerPool::RunForQueue(std::function<int()> job, DispatchCallback cb, void* arg) {
  // Holds the work area for the answering step, so posting the answer allocates nothing. It lives
  // until that step has run.
  struct Answer {
    DispatchCallback cb;
    void* arg;
    GlobalDispatchWA wa = {};
  };
  // The origin is captured here, on the calling thread; inside the job these calls would describe
  // the pool's thread. If the caller serves no queue, the answer runs on the pool too.
  Run([job = std::move(job), answer = new Answer{cb, arg}, instance = MyInstance(),
       qid = MyCpuQid()] {
    const int err = job();
    GlobalDispatch::ExecuteAtInstance(
        instance, qid,
        [](void* posted, int err) {
          // Frees the step that is running, once the callback returns. That works because the
          // queue doesn't touch a step after calling it.
          const std::unique_ptr<Answer> answer(static_cast<Answer*>(posted));
          answer->cb(answer->arg, err);
        },
        answer, err, &answer->wa);
  });
}

}  // namespace vexa::fs
