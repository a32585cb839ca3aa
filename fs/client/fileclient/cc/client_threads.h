// The background threads of a client: the monitor, which renews the ticket and sweeps the caches,
// and threads that higher layers add, such as the table client's flusher.
#pragma once

#include <functional>
#include <set>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Part of a client. Any thread may call it.
class ClientThreads {
 public:
  explicit ClientThreads(VexClient* client) : client_(client) {}
  ~ClientThreads() { StopAll(); }

  // Returns once the ticket is renewed, if that is due and a token brings tickets. But a log-in
  // that takes long goes on without the caller.
  void StartMonitorThread();

  // Runs `pass` at once, or as soon as the system allows a thread, and then every `periodSec`
  // seconds until the client closes. Does nothing if a thread with that name already runs.
  void StartPeriodic(const std::string& name, int periodSec, std::function<void()> pass);

  // Ends all threads and waits for them; none can be started afterwards. The client calls it before
  // it destroys anything.
  void StopAll();

 private:
  // Starts the thread as soon as the system allows it.
  void Start(const std::string& name, const std::function<void()>& body);
  // One pass: renews and distributes the ticket, tries RDMA again, drops old directory entries.
  void Monitor(int periodSec);

  VexClient* const client_;
  int64_t noRdmaSinceMs_ = 0;  // only for the monitor

  Mutex mtx_;
  CondVar stop_;
  CondVar stopped_;
  CondVar ticketChecked_;
  bool stopping_ VEXA_GUARDED_BY(mtx_) = false;
  bool isTicketChecked_ VEXA_GUARDED_BY(mtx_) = false;
  std::set<std::string> running_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
