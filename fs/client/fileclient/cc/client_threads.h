// What runs in the background for one client: the monitor, which looks after the ticket and sweeps
// the caches, and threads that higher layers attach, such as the table client's flusher.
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

  void StartMonitorThread();

  // Runs `pass` at once and then every `periodSec` seconds until the client closes. A name that
  // runs already is left alone. 0 or an errno.
  int StartPeriodic(const std::string& name, int periodSec, std::function<void()> pass);

  // Wakes all and waits for them; none starts any more. The client calls it before it takes
  // anything apart.
  void StopAll();

 private:
  // One pass: renews and distributes the ticket, tries RDMA again, drops old directory entries.
  void Monitor(int periodSec);

  VexClient* const client_;
  int64_t noRdmaSinceMs_ = 0;  // the monitor's

  Mutex mtx_;
  CondVar stop_;
  CondVar stopped_;
  bool stopping_ VEXA_GUARDED_BY(mtx_) = false;
  std::set<std::string> running_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
