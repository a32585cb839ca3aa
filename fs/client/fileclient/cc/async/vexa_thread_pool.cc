#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/common/clock.h"
#include "fs/common/linkedlist.h"
#include "fs/common/stats.h"
#include "fs/common/thread.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

namespace {

constexpr int kZuveWorkers = 2;
constexpr uint32_t kMaxAsyncWorkers = 16;
constexpr int kFirstZuveQid = GlobalDispatch::CpuQ_IOMgr;
constexpr int kFirstAsyncQid = GlobalDispatch::CpuQ_DBHelper1;

// A row that waits for its callback takes some 500 bytes.
constexpr size_t kMostWaitingCallbacks = 200'000;

constexpr int64_t kWatchMs = 100;
constexpr int kAtOnce = 10;  // requests that begin at a server, see LaneLimits

thread_local RunsCallbacks* runsCallbacks = nullptr;

// The threads of one of the two pools, and what they have to do. Lasts as long as the process.
class Pool {
 public:
  // `queued`: null if its owner counts them. `replaces`: see Watch.
  Pool(StatCounter ClientStats::*queued, bool replaces) : queued_(queued), replaces_(replaces) {}

  // Starts the threads that are missing. 0 or an errno.
  int Start(int threads, int batch) {
    MutexLock lock(mtx_);
    batch_ = std::max(batch, 1);
    maxThreads_ = std::max(maxThreads_, threads);
    return StartThreads(maxThreads_ - threads_);
  }

  void Enqueue(std::span<ClientAsyncHandle* const> handles, bool areNext = false) {
    mtx_.Lock();
    queue_.insert(areNext ? queue_.begin() : queue_.end(), handles.begin(), handles.end());
    Count(static_cast<ptrdiff_t>(handles.size()));
    Serve();
  }

  size_t length() const { return length_.load(std::memory_order_relaxed); }
  bool HasThisThread() const { return myPool_ == this; }
  // Whether the calling thread belongs to one of the pools.
  static bool IsWorker() { return myPool_ != nullptr; }

 private:
  struct Worker {
    int64_t beganMs = 0;      // its present work; 0: none
    bool isReplaced = false;  // it has waited for long, so another may have been started
    ListLink<Worker> link;
  };

  int StartThreads(int count) VEXA_REQUIRES(mtx_) {
    for (; count > 0; --count, ++threads_) {
      const std::string name = "DBClntPool" + std::to_string(threads_);
      if (const int err = StartThread(name.c_str(), [this] { Work(); })) return err;
    }
    return 0;
  }

  void Count(ptrdiff_t change) VEXA_REQUIRES(mtx_) {
    length_.store(queue_.size(), std::memory_order_relaxed);
    if (queued_) clientStats.load()->*queued_ += static_cast<uint64_t>(change);
  }

  // Finds a thread for the next handle, if there is one, and releases the lock.
  void Serve() VEXA_RELEASE(mtx_) {
    if (!queue_.empty()) handleAvailable_.NotifyOne();  // it wakes others if there is more
    const bool isStuck = replaces_ && idle_ == 0 && !queue_.empty();
    const bool watches = isStuck && !std::exchange(watching_, true);
    mtx_.Unlock();
    if (watches) WorkerPool::RunAfter(kWatchMs, [this] { Watch(); });
  }

  // Runs after 100 ms if no thread was free. Those that have waited for so long no longer count.
  void Watch() {
    mtx_.Lock();
    watching_ = false;
    const int64_t now = clk::MonoMs();
    for (Worker* w = workers_.Front(); w && !queue_.empty(); w = workers_.Next(w)) {
      if (w->isReplaced || w->beganMs == 0 || now - w->beganMs < kWatchMs) continue;
      w->isReplaced = true;
      --threads_;
    }
    const int missing = maxThreads_ - threads_;
    if (const int err = StartThreads(std::min(missing, static_cast<int>(queue_.size())))) {
      TRACE(Client, ERROR, "Error starting a thread for requests: %s(%d)", STRERROR(err), err);
    }
    Serve();
  }

  // Threads take several handles at a time, so that they needn't wait for the lock so often.
  void Work() {
    myPool_ = this;
    std::vector<ClientAsyncHandle*> batch;
    Worker self;
    mtx_.Lock();
    workers_.PushBack(&self);
    while (!self.isReplaced || threads_ < maxThreads_) {
      if (std::exchange(self.isReplaced, false)) ++threads_;
      ++idle_;
      while (queue_.empty()) handleAvailable_.Wait(mtx_);
      --idle_;
      // Takes only its share: handles may take long, and other threads may be idle.
      const size_t share = queue_.size() / static_cast<size_t>(threads_) + 1;
      const size_t count = std::min({queue_.size(), share, static_cast<size_t>(batch_)});
      batch.assign(queue_.begin(), queue_.begin() + static_cast<ptrdiff_t>(count));
      queue_.erase(queue_.begin(), queue_.begin() + static_cast<ptrdiff_t>(count));
      Count(-static_cast<ptrdiff_t>(count));
      self.beganMs = clk::MonoMs();
      Serve();
      for (ClientAsyncHandle* handle : batch) handle->doWork();
      mtx_.Lock();
      self.beganMs = 0;
    }
    workers_.Remove(&self);
    mtx_.Unlock();
  }

  static thread_local const Pool* myPool_;  // the pool to which this thread belongs

  StatCounter ClientStats::*const queued_;
  const bool replaces_;
  Mutex mtx_;
  CondVar handleAvailable_;
  std::deque<ClientAsyncHandle*> queue_ VEXA_GUARDED_BY(mtx_);
  int batch_ VEXA_GUARDED_BY(mtx_) = 1;
  int maxThreads_ VEXA_GUARDED_BY(mtx_) = 0;
  int threads_ VEXA_GUARDED_BY(mtx_) = 0;  // without replaced ones
  int idle_ VEXA_GUARDED_BY(mtx_) = 0;
  LinkedList<Worker, &Worker::link> workers_ VEXA_GUARDED_BY(mtx_);
  bool watching_ VEXA_GUARDED_BY(mtx_) = false;
  // That of the queue, for threads without the lock. They look often, so it has its own cache line.
  alignas(64) std::atomic<size_t> length_{0};
};
thread_local const Pool* Pool::myPool_ = nullptr;

// The normal pool. Handles whose servers don't answer keep a few threads; the others wait in lanes.
class RequestPool final : Lanes {
 public:
  RequestPool() : Lanes({.ofContainer = 1, .atOnce = kAtOnce}) {}

  int Start(int threads, int maxQueue) {
    // Callbacks may wait for each other's requests, as long as there are threads for all.
    Limit(threads, std::max(threads, kAtOnce));
    {
      MutexLock lock(mtx_);
      maxQueue_ = maxQueue;
    }
    return pool_.Start(threads, 1);  // nobody waits behind a handle whose server is silent
  }

  bool Enqueue(ClientAsyncHandle* handle, const HandleTarget& target, bool failIfQueueFull,
               bool isNext = false) {
    {
      MutexLock lock(mtx_);
      if (!WaitForRoom(target, failIfQueueFull)) return false;
      ++waiting_[target];
    }
    clientStats.load()->thrpoolsize += 1;
    Serve(new Request(this, handle, target), isNext);
    return true;
  }

  bool HasRoom(const HandleTarget& target, bool failIfQueueFull) {
    MutexLock lock(mtx_);
    return WaitForRoom(target, failIfQueueFull);
  }

 private:
  struct Request final : ClientAsyncHandle {
    Request(RequestPool* p, ClientAsyncHandle* h, const HandleTarget& t)
        : pool(p), handle(h), target(t) {
      link.arg = this;
    }
    void doWork() override { pool->Run(this); }

    RequestPool* const pool;
    ClientAsyncHandle* const handle;
    const HandleTarget target;
    Place place;  // null until it has been in a lane
    GlobalDispatchWA link;
  };

  bool WaitForRoom(const HandleTarget& target, bool failIfQueueFull) VEXA_REQUIRES(mtx_) {
    if (pool_.HasThisThread() || RunsCallbacks::Here() || !AsyncTaskExecutor::MayBlockHere()) {
      return true;
    }
    const auto isFull = [&]() VEXA_REQUIRES(mtx_) {
      const auto found = waiting_.find(target);
      return found != waiting_.end() && found->second >= maxQueue_;
    };
    while (maxQueue_ > 0 && isFull()) {
      if (failIfQueueFull) return false;
      handlesTaken_.Wait(mtx_);
    }
    return true;
  }

  void Serve(ClientAsyncHandle* request, bool isNext = false) {
    pool_.Enqueue({&request, 1}, isNext);
  }

  void Run(Request* request) {
    Place place = request->place;
    if (!place) place = Enter(request->target.client, request->target.cid, &request->link);
    if (!place) return;
    Started(place);
    {
      MutexLock lock(mtx_);
      const auto found = waiting_.find(request->target);
      if (--found->second == 0) waiting_.erase(found);
      // Wakes all, because a thread that only checks for room doesn't use it.
      handlesTaken_.NotifyAll();
    }
    clientStats.load()->thrpoolsize -= 1;
    ClientAsyncHandle* const handle = request->handle;
    delete request;
    handle->doWork();
    if (GlobalDispatchWA* const next = Leave(&place)) Begin(next, place);
  }

  void Begin(GlobalDispatchWA* job, const Place& place) override {
    auto* const request = static_cast<Request*>(job->arg);
    request->place = place;
    Serve(request);
  }
  void FindAgain(VexClient* client, uint32_t cid, GlobalDispatchWA* job) override {
    if (const Place place = Enter(client, cid, job)) Begin(job, place);
  }

  Pool pool_{nullptr, true};
  Mutex mtx_;
  CondVar handlesTaken_;
  int maxQueue_ VEXA_GUARDED_BY(mtx_) = 0;  // for each target; 0: no limit
  // How many handles there are, in the pool's queue and in lanes.
  std::map<HandleTarget, int> waiting_ VEXA_GUARDED_BY(mtx_);
};

RequestPool& NormalPool() {
  static RequestPool& pool = *new RequestPool;
  return pool;
}
Pool& HighPriPool() {
  static Pool& pool = *new Pool(&ClientStats::highprithrpoolsize, false);
  return pool;
}

Mutex queuesMtx;
bool queueServed[kQueuesPerInstance] VEXA_GUARDED_BY(queuesMtx);

int ServeQueues(int firstQid, int count, const char* namePrefix) {
  MutexLock lock(queuesMtx);
  for (int i = 0; i < count; ++i) {
    const int qid = firstQid + i;
    if (queueServed[qid]) continue;
    const int err = StartThread((namePrefix + std::to_string(i)).c_str(), [qid] {
      // A host program may serve the queue itself.
      if (GlobalDispatch::SetMyCpuQid(qid)) GlobalDispatch::Dispatch(true);
    });
    if (err) return err;
    queueServed[qid] = true;
  }
  return 0;
}

int ServeAllQueues(const char* asyncPrefix) {
  const auto workers = static_cast<int>(VexaThreadPool::NumFileServerQueues());
  if (const int err = ServeQueues(kFirstAsyncQid, workers, asyncPrefix)) return err;
  return ServeQueues(kFirstZuveQid, kZuveWorkers, "ZUVEWorker");
}

}  // namespace

RunsCallbacks::RunsCallbacks() { runsCallbacks = this; }
RunsCallbacks::~RunsCallbacks() {
  runsCallbacks = nullptr;
  if (!deferred_.empty()) VexaThreadPool::EnqueueHighPriHandles(deferred_);
}
bool RunsCallbacks::Here() { return runsCallbacks != nullptr; }
void RunsCallbacks::Defer(ClientAsyncHandle* handle) {
  if (runsCallbacks) return runsCallbacks->deferred_.push_back(handle);
  VexaThreadPool::EnqueueHighPriHandle(handle);
}

int VexaThreadPool::Init() {
  const VexClientInitParams& params = *clientInitParams;
  // Without a thread, requests would never end.
  const auto atLeastOne = [](auto threads) { return std::max(static_cast<int>(threads), 1); };
  const char* what = "thread pool";
  int err =
      NormalPool().Start(atLeastOne(params.numThreadPoolThreads), params.maxThreadPoolQueueSize);
  if (!err) {
    what = "high Pri thread pool";
    err = HighPriPool().Start(atLeastOne(params.highPriThreadPoolThreads),
                              params.maxThreadPoolBatchSize);
  }
  if (!err) {
    what = "threads for requests";
    err = ServeAllQueues("DBAsyncWork");
  }
  if (err) TRACE(Client, ERROR, "Error initializing the %s: %s(%d)", what, STRERROR(err), err);
  return err;
}

int VexaThreadPool::InitForClient() { return ServeAllQueues("BRENNWorker"); }

uint32_t VexaThreadPool::NumFileServerQueues() {
  static const uint32_t number = [] {
    const uint32_t wanted = clientInitParams->dbAsyncWorkThreads;
    if (wanted > kMaxAsyncWorkers) {
      TRACE(Client, ERROR, "Capping the Db Async Work Threads to %u", kMaxAsyncWorkers);
    }
    return std::clamp(wanted, 1u, kMaxAsyncWorkers);
  }();
  return number;
}

int GetBrennCpuQid(const Fid& fid) {
  const uint32_t queues = VexaThreadPool::NumFileServerQueues();
  return kFirstAsyncQid + static_cast<int>((fid.cid + fid.cinum) % queues);
}

bool VexaThreadPool::EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull,
                                   const HandleTarget& target) {
  return NormalPool().Enqueue(handle, target, failIfQueueFull);
}

void VexaThreadPool::MoveHandle(ClientAsyncHandle* handle, const HandleTarget& target) {
  NormalPool().Enqueue(handle, target, false, true);
}

void VexaThreadPool::EnqueueHighPriHandle(ClientAsyncHandle* handle) {
  HighPriPool().Enqueue({&handle, 1});
}

void VexaThreadPool::EnqueueHighPriHandles(const std::vector<ClientAsyncHandle*>& handles) {
  HighPriPool().Enqueue(handles);
}

bool VexaThreadPool::HasTooManyCallbacks() {
  return HighPriPool().length() >= kMostWaitingCallbacks && !Pool::IsWorker() &&
         !RunsCallbacks::Here() && AsyncTaskExecutor::MayBlockHere();
}

bool VexaThreadPool::enqueueOrWait(bool failIfQueueFull, const HandleTarget& target) {
  return NormalPool().HasRoom(target, failIfQueueFull);
}

bool WorkLine::Enqueue(ClientAsyncHandle* handle, bool failIfQueueFull) {
  const int most = clientInitParams->maxThreadPoolQueueSize;
  MutexLock lock(mtx_);
  const bool isFirst = !isScheduled_;
  if (failIfQueueFull && isFirst) {
    if (!VexaThreadPool::EnqueueHandle(this, true, target_)) return false;
  } else if (failIfQueueFull && most > 0 && waiting_.size() >= static_cast<size_t>(most)) {
    return false;
  }
  isScheduled_ = true;
  waiting_.push_back(handle);
  lock.Unlock();
  // Other threads don't wait here: they may belong to the pool, and only those make room.
  if (isFirst && !failIfQueueFull) VexaThreadPool::EnqueueHandle(this, false, target_);
  return true;
}

void WorkLine::doWork() {
  const std::shared_ptr<WorkLine> self = shared_from_this();
  std::vector<ClientAsyncHandle*> batch;
  {
    MutexLock lock(mtx_);
    batch.swap(waiting_);
  }
  for (ClientAsyncHandle* const handle : batch) handle->doWork();
  // Handles that came meanwhile have to queue again, because this thread has taken other work, too.
  Release();
}

void WorkLine::Release() {
  MutexLock lock(mtx_);
  const bool hasMore = !waiting_.empty();
  isScheduled_ = hasMore;
  lock.Unlock();
  if (hasMore) VexaThreadPool::EnqueueHandle(this, false, target_);
}

}  // namespace vexa::fs
