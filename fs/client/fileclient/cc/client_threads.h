// What runs in the background for one client: the monitor, which looks after the ticket and sweeps
// the caches, and threads that higher layers attach, such as the table client's flusher.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Part of a client. Any thread may call it.
class ClientThreads {
 public:
  explicit ClientThreads(VexClient* client);
  ~ClientThreads();

  void StartMonitorThread();

  // Runs `pass` every `periodSec` seconds until the client closes. A name that runs already is
  // left alone.
  void StartPeriodic(const std::string& name, int periodSec, std::function<void()> pass);

  // Wakes all and waits for them. The client calls it before it takes anything apart.
  void StopAll();

 private:
  struct Periodic;

  // One pass: renews and distributes the ticket, tries RDMA again, drops old directory entries.
  void Monitor();

  VexClient* const client_;
  Mutex mtx_;
  CondVar stop_;
  bool stopping_ VEXA_GUARDED_BY(mtx_) = false;
  std::vector<Periodic*> threads_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
