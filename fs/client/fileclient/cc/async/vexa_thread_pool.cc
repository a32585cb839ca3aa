#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"

#include <algorithm>
#include <cstdio>
#include <deque>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/common/stats.h"
#include "fs/common/thread.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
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

// One of the two pools. Both last as long as the process.
class Pool {
 public:
  explicit Pool(StatCounter ClientStats::*queued) : queued_(queued) {}

  // Starts the threads that are missing. 0 or an errno.
  int Start(int threads, int maxQueue, int batch) {
    MutexLock lock(mtx_);
    maxQueue_ = maxQueue;
    batch_ = std::max(batch, 1);
    for (; threads_ < threads; ++threads_) {
      const std::string name = "DBClntPool" + std::to_string(threads_);
      if (const int err = StartThread(name.c_str(), [this] { Work(); })) return err;
    }
    return 0;
  }

  bool Enqueue(ClientAsyncHandle* handle, bool failIfQueueFull) {
    MutexLock lock(mtx_);
    if (!WaitForRoom(failIfQueueFull)) return false;
    queue_.push_back(handle);
    length_.store(queue_.size(), std::memory_order_relaxed);
    (clientStats.load()->*queued_).fetch_add(1, std::memory_order_relaxed);
    handleAvailable_.NotifyOne();
    return true;
  }

  // Doesn't wait for room.
  void Enqueue(const std::vector<ClientAsyncHandle*>& handles) {
    MutexLock lock(mtx_);
    queue_.insert(queue_.end(), handles.begin(), handles.end());
    length_.store(queue_.size(), std::memory_order_relaxed);
    (clientStats.load()->*queued_).fetch_add(handles.size(), std::memory_order_relaxed);
    handleAvailable_.NotifyOne();  // it wakes others if there is more
  }

  bool HasRoom(bool failIfQueueFull) {
    MutexLock lock(mtx_);
    return WaitForRoom(failIfQueueFull);
  }

  size_t length() const { return length_.load(std::memory_order_relaxed); }
  // Whether the calling thread belongs to one of the pools.
  static bool IsWorker() { return myPool_ != nullptr; }

 private:
  bool WaitForRoom(bool failIfQueueFull) VEXA_REQUIRES(mtx_) {
    if (myPool_ == this || RunsCallbacks::Here() || !AsyncTaskExecutor::MayBlockHere()) return true;
    while (maxQueue_ > 0 && queue_.size() >= static_cast<size_t>(maxQueue_)) {
      if (failIfQueueFull) return false;
      handlesTaken_.Wait(mtx_);
    }
    return true;
  }

  // Threads take several handles at a time, so that they needn't wait for the lock so often.
  void Work() {
    myPool_ = this;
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
        length_.store(queue_.size(), std::memory_order_relaxed);
        (clientStats.load()->*queued_).fetch_sub(count, std::memory_order_relaxed);
        if (!queue_.empty()) handleAvailable_.NotifyOne();
        // Wakes all, because a thread that only checks for room doesn't use it.
        handlesTaken_.NotifyAll();
      }
      for (ClientAsyncHandle* handle : batch) handle->doWork();
    }
  }

  static thread_local const Pool* myPool_;  // the pool to which this thread belongs

  StatCounter ClientStats::*const queued_;
  Mutex mtx_;
  CondVar handleAvailable_;
  CondVar handlesTaken_;
  std::deque<ClientAsyncHandle*> queue_ VEXA_GUARDED_BY(mtx_);
  int maxQueue_ VEXA_GUARDED_BY(mtx_) = 0;  // 0: no limit
  int batch_ VEXA_GUARDED_BY(mtx_) = 1;
  int threads_ VEXA_GUARDED_BY(mtx_) = 0;
  // That of the queue, for threads without the lock. They look often, so it has its own cache line.
  alignas(64) std::atomic<size_t> length_{0};
};
thread_local const Pool* Pool::myPool_ = nullptr;

Pool& NormalPool() {
  static Pool& pool = *new Pool(&ClientStats::thrpoolsize);
  return pool;
}
Pool& HighPriPool() {
  static Pool& pool = *new Pool(&ClientStats::highprithrpoolsize);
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
  int err = NormalPool().Start(atLeastOne(params.numThreadPoolThreads),
                               params.maxThreadPoolQueueSize, params.maxThreadPoolBatchSize);
  if (!err) {
    what = "high Pri thread pool";
    err = HighPriPool().Start(atLeastOne(params.highPriThreadPoolThreads), 0,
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

bool VexaThreadPool::EnqueueHandle(ClientAsyncHandle* handle, bool failIfQueueFull) {
  return NormalPool().Enqueue(handle, failIfQueueFull);
}

void VexaThreadPool::EnqueueHighPriHandle(ClientAsyncHandle* handle) {
  HighPriPool().Enqueue(handle, false);
}

void VexaThreadPool::EnqueueHighPriHandles(const std::vector<ClientAsyncHandle*>& handles) {
  HighPriPool().Enqueue(handles);
}

bool VexaThreadPool::HasTooManyCallbacks() {
  return HighPriPool().length() >= kMostWaitingCallbacks && !Pool::IsWorker() &&
         !RunsCallbacks::Here() && AsyncTaskExecutor::MayBlockHere();
}

bool VexaThreadPool::enqueueOrWait(bool failIfQueueFull) {
  return NormalPool().HasRoom(failIfQueueFull);
}

bool WorkLine::Enqueue(ClientAsyncHandle* handle, bool failIfQueueFull) {
  const int most = clientInitParams->maxThreadPoolQueueSize;
  MutexLock lock(mtx_);
  const bool isFirst = !isScheduled_;
  if (failIfQueueFull && isFirst) {
    if (!VexaThreadPool::EnqueueHandle(this, true)) return false;
  } else if (failIfQueueFull && most > 0 && waiting_.size() >= static_cast<size_t>(most)) {
    return false;
  }
  isScheduled_ = true;
  waiting_.push_back(handle);
  lock.Unlock();
  // Other threads don't wait here: they may belong to the pool, and only those make room.
  if (isFirst && !failIfQueueFull) VexaThreadPool::EnqueueHandle(this, false);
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
  if (hasMore) VexaThreadPool::EnqueueHandle(this, false);
}

}  // namespace vexa::fs
