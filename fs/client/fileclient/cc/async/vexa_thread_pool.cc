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

thread_local RunsCallbacks* runsCallbacks = nullptr;
thread_local bool isWorker = false;  // of one of the two pools

// The high-priority pool. Lasts as long as the process.
class UrgentPool {
 public:
  // Starts the threads that are missing. 0 or an errno.
  int Start(int threads, int batch) {
    MutexLock lock(mtx_);
    batch_ = std::max(batch, 1);
    for (; threads_ < threads; ++threads_) {
      const std::string name = "DBClntPool" + std::to_string(threads_);
      if (const int err = StartThread(name.c_str(), [this] { Work(); })) return err;
    }
    return 0;
  }

  void Enqueue(std::span<ClientAsyncHandle* const> handles) {
    MutexLock lock(mtx_);
    queue_.insert(queue_.end(), handles.begin(), handles.end());
    Count(static_cast<ptrdiff_t>(handles.size()));
    handleAvailable_.NotifyOne();  // it wakes others if there is more
  }

  size_t length() const { return length_.load(std::memory_order_relaxed); }

 private:
  void Count(ptrdiff_t change) VEXA_REQUIRES(mtx_) {
    length_.store(queue_.size(), std::memory_order_relaxed);
    clientStats.load()->highprithrpoolsize += static_cast<uint64_t>(change);
  }

  // Threads take several handles at a time, so that they needn't wait for the lock so often.
  void Work() {
    isWorker = true;
    std::vector<ClientAsyncHandle*> batch;
    for (;;) {
      {
        MutexLock lock(mtx_);
        while (queue_.empty()) handleAvailable_.Wait(mtx_);
        // Takes only its share: handles may take long, and other threads may be idle.
        const size_t share = queue_.size() / static_cast<size_t>(threads_) + 1;
        const size_t count = std::min({queue_.size(), share, static_cast<size_t>(batch_)});
        batch.assign(queue_.begin(), queue_.begin() + static_cast<ptrdiff_t>(count));
        queue_.erase(queue_.begin(), queue_.begin() + static_cast<ptrdiff_t>(count));
        Count(-static_cast<ptrdiff_t>(count));
        if (!queue_.empty()) handleAvailable_.NotifyOne();
      }
      for (ClientAsyncHandle* handle : batch) handle->doWork();
    }
  }

  Mutex mtx_;
  CondVar handleAvailable_;
  std::deque<ClientAsyncHandle*> queue_ VEXA_GUARDED_BY(mtx_);
  int batch_ VEXA_GUARDED_BY(mtx_) = 1;
  int threads_ VEXA_GUARDED_BY(mtx_) = 0;
  // That of the queue, for threads without the lock. They look often, so it has its own cache line.
  alignas(64) std::atomic<size_t> length_{0};
};

// The normal pool: each handle runs in the lane of its container.
class RequestPool {
 public:
  void Init(int threads, int maxQueue) {
    // Callbacks may wait for each other's requests, as long as there are threads for all.
    lanes_.Limit({threads, threads});
    MutexLock lock(mtx_);
    maxQueue_ = maxQueue;
  }

  bool Enqueue(ClientAsyncHandle* handle, const HandleTarget& target, bool failIfQueueFull) {
    MutexLock lock(mtx_);
    if (!WaitForRoom(target, failIfQueueFull)) return false;
    Request* const request = MakeRequest(handle, target);
    lock.Unlock();
    lanes_.Run(target.client, target.cid, &request->link);
    return true;
  }

  void Move(ClientAsyncHandle* handle, const HandleTarget& target) {
    MutexLock lock(mtx_);
    Request* const request = MakeRequest(handle, target);
    lock.Unlock();
    Run(request);
  }

  bool AwaitRoom(const HandleTarget& target, bool failIfQueueFull) {
    MutexLock lock(mtx_);
    return WaitForRoom(target, failIfQueueFull);
  }

 private:
  struct Request {
    RequestPool* pool;
    ClientAsyncHandle* handle;
    HandleTarget target;
    GlobalDispatchWA link = {};
  };

  Request* MakeRequest(ClientAsyncHandle* handle, const HandleTarget& target) VEXA_REQUIRES(mtx_) {
    ++waiting_[target];
    ++numWaiting_;
    clientStats.load()->thrpoolsize += 1;
    auto* const request = new Request{this, handle, target};
    request->link.arg = request;
    request->link.cb = [](void* arg, int) {
      auto* const self = static_cast<Request*>(arg);
      self->pool->Run(self);
    };
    return request;
  }

  bool WaitForRoom(const HandleTarget& target, bool failIfQueueFull) VEXA_REQUIRES(mtx_) {
    if (isWorker || RunsCallbacks::Here() || !AsyncTaskExecutor::MayBlockHere()) return true;
    // The more handles wait in all, the fewer may for each target, but always one.
    const auto isFull = [&]() VEXA_REQUIRES(mtx_) {
      const auto found = waiting_.find(target);
      return found != waiting_.end() && found->second * numWaiting_ >= maxQueue_ * maxQueue_;
    };
    while (maxQueue_ > 0 && isFull()) {
      if (failIfQueueFull) return false;
      handlesTaken_.Wait(mtx_);
    }
    return true;
  }

  void Run(Request* request) {
    const HandleTarget target = request->target;
    if (!ContainerLanes::GoOn(target.client, target.cid, &request->link)) return;
    const bool wasWorker = std::exchange(isWorker, true);
    {
      MutexLock lock(mtx_);
      const auto found = waiting_.find(target);
      if (--found->second == 0) waiting_.erase(found);
      --numWaiting_;
      // Wakes all, because a thread that only checks for room doesn't use it.
      handlesTaken_.NotifyAll();
    }
    clientStats.load()->thrpoolsize -= 1;
    ClientAsyncHandle* const handle = request->handle;
    delete request;
    handle->doWork();
    isWorker = wasWorker;
  }

  ContainerLanes lanes_{{.ofContainer = 1}, ContainerLanes::kWaits};
  Mutex mtx_;  // innermost
  CondVar handlesTaken_;
  int64_t maxQueue_ VEXA_GUARDED_BY(mtx_) = 0;  // if all have the same target; 0: no limit
  // How many handles there are in lanes: for each target, and in all.
  std::map<HandleTarget, int> waiting_ VEXA_GUARDED_BY(mtx_);
  int64_t numWaiting_ VEXA_GUARDED_BY(mtx_) = 0;
};

RequestPool& NormalPool() {
  static RequestPool& pool = *new RequestPool;
  return pool;
}
UrgentPool& HighPriPool() {
  static UrgentPool& pool = *new UrgentPool;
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
  NormalPool().Init(atLeastOne(params.numThreadPoolThreads), params.maxThreadPoolQueueSize);
  const char* what = "high Pri thread pool";
  int err = HighPriPool().Start(atLeastOne(params.highPriThreadPoolThreads),
                                params.maxThreadPoolBatchSize);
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
  NormalPool().Move(handle, target);
}

void VexaThreadPool::EnqueueHighPriHandle(ClientAsyncHandle* handle) {
  HighPriPool().Enqueue({&handle, 1});
}

void VexaThreadPool::EnqueueHighPriHandles(const std::vector<ClientAsyncHandle*>& handles) {
  HighPriPool().Enqueue(handles);
}

bool VexaThreadPool::HasTooManyCallbacks() {
  return HighPriPool().length() >= kMostWaitingCallbacks && !isWorker && !RunsCallbacks::Here() &&
         AsyncTaskExecutor::MayBlockHere();
}

bool VexaThreadPool::enqueueOrWait(bool failIfQueueFull, const HandleTarget& target) {
  return NormalPool().AwaitRoom(target, failIfQueueFull);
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
