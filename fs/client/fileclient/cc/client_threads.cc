/*
 * Keeps named threads that repeat a pass until the client closes, and supplies the monitor's own
 * pass. StartPeriodic reserves a name, Start turns the body into a thread or tries again from the
 * worker pool, and a body gives its name back when it ends. StopAll sets the flag that the bodies
 * watch and waits until no name is left. One mutex guards the flags and the names, and it is
 * released while a pass runs.
 */
#include "fs/client/fileclient/cc/client_threads.h"

#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/users/client_ticket.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/thread.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

constexpr int64_t kRetryRdmaMs = 3600'000;
constexpr int64_t kRetryThreadMs = 100;
constexpr int64_t kMaxLoginMs = 10'000;  // at all listed clusters together

void ClientThreads::StartPeriodic(const std::string& name, int periodSec,
                                  std::function<void()> pass) {
  MutexLock lock(mtx_);
  // The name is taken before the thread exists, so a second call does nothing, and StopAll waits
  // even while the start is being retried.
  if (stopping_ || !running_.insert(name).second) return;
  lock.Unlock();
  const auto body = [this, name, periodSec, pass = std::move(pass)] {
    MutexLock lock(mtx_);
    while (!stopping_) {
      lock.Unlock();
      pass();
      lock.Lock();
      // The period counts from the end of a pass, so a slow one isn't followed by another at once.
      const int64_t next = clk::MonoMs() + int64_t{1000} * periodSec;
      while (!stopping_ && stop_.WaitUntil(mtx_, next)) {
      }
    }
    running_.erase(name);
    stopped_.NotifyAll();
  };
  Start(name, body);
}

void ClientThreads::Start(const std::string& name, const std::function<void()>& body) {
  const int err = StartThread(name.c_str(), body);
  if (err == 0) return;
  TRACE(Client, ERROR, "Thread %s start failed (%d)", name.c_str(), err);
  // The pool may have hardly a thread itself, so the body mustn't keep one of them.
  WorkerPool::RunAfter(kRetryThreadMs, [this, name, body] {
    MutexLock lock(mtx_);
    const bool isOver = stopping_;
    lock.Unlock();
    if (isOver) {
      // Skipping the body would leave its name in running_, and StopAll would wait for ever.
      body();  // ends at once
    } else {
      Start(name, body);
    }
  });
}

void ClientThreads::StopAll() {
  MutexLock lock(mtx_);
  stopping_ = true;
  stop_.NotifyAll();
  while (!running_.empty()) stopped_.Wait(mtx_);
}

void ClientThreads::StartMonitorThread() {
  const int given = clientInitParams->ticketRefreshInterval;
  const int period = given > 0 ? given : 30;
  StartPeriodic("ClientMonitor", period, [this, period] { Monitor(period); });
  if (!client_->ticket() || !client_->ticket()->hasToken()) return;
  // A token may be good for one log-in only. If a short program ended meanwhile, the next one would
  // be lost.
  const int64_t end = clk::MonoMs() + kMaxLoginMs;
  MutexLock lock(mtx_);
  while (!isTicketChecked_ && ticketChecked_.WaitUntil(mtx_, end)) {
  }
}

void ClientThreads::Monitor(int periodSec) {
  if (ClientTicket* const ticket = client_->ticket()) {
    ticket->CheckAndRefresh(int64_t{2} * periodSec);
    MutexLock lock(mtx_);
    isTicketChecked_ = true;
    ticketChecked_.NotifyAll();
  }

  GTrace* const trace = GT.load(std::memory_order_acquire);
  if (debuglevel_s* const tool = trace ? trace->debugShm() : nullptr) {
    // Tools read and change the threshold there.
    int32_t wanted = -1;
    // If the shared value is -1, this process writes its own threshold there. Otherwise the
    // exchange fails and puts the shared value, say 500, into wanted, which is then adopted.
    if (!tool->slowOpsTraceThreshold.compare_exchange_strong(wanted, slowOpsTraceThreshold)) {
      slowOpsTraceThreshold = wanted;
    }
  }

  const int64_t now = clk::MonoMs();
  if (client_->supportRdmaTransport.load(std::memory_order_relaxed)) {
    noRdmaSinceMs_ = 0;
  } else if (noRdmaSinceMs_ == 0) {
    // The first pass without RDMA just notes the time; a pass at least 3,600,000 ms later turns it
    // on again.
    noRdmaSinceMs_ = now;
  } else if (now - noRdmaSinceMs_ >= kRetryRdmaMs) {
    client_->supportRdmaTransport.store(true, std::memory_order_relaxed);
  }

  client_->names().ScanStaleEntries();
}

}  // namespace vexa::fs
