// Connections and clients of the C table API, and what all of its functions share. The code is in
// connection.cc, client.cc and admin.cc.
#pragma once

#include <atomic>
#include <initializer_list>
#include <list>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/libhbase/tablecache.h"
#include "fs/client/fileclient/cc/libhbase/vdb.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_user_info.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/calltrace.h"
#include "fs/server/db/stringref.h"

namespace vexa::db {

// ---- Arguments

struct Fault {
  bool isFault;
  const char* text;
};
// Traces the first fault and returns EINVAL; 0 without a fault.
int FirstFault(std::initializer_list<Fault> faults);
// For calls that ask servers, wait, or call back later. ESTALE in a forked child, which lacks the
// threads for the work; EINVAL when such a call has no callback.
int FaultOfRequest(bool hasCallback = true);

// Reports the call's result to its frame (CallTrace).
inline int32_t Result(int32_t err) {
  if (err) fs::CallTrace::Failed(err);
  return err;
}

inline fs::StringRef Ref(const void* data, size_t size) {
  return {static_cast<const char*>(data), size};
}

// ---- Handles

// Lives until its clients, admins and their requests have ended, even if the program destroys it
// earlier.
class VexaDBConnectionHandle {
 public:
  VexaDBConnectionHandle(std::shared_ptr<fs::VexClient> client,
                         std::unique_ptr<fs::VexaCUserInfo> user)
      : vexClient(std::move(client)), vexaUserInfo(std::move(user)), tables(vexClient) {}

  const std::shared_ptr<fs::VexClient> vexClient;
  const std::unique_ptr<fs::VexaCUserInfo> vexaUserInfo;  // null: the client's own
  VexaDBTableCache tables;
  std::atomic<int> numClients{0};
  std::atomic<int> numAdmins{0};
};
using ConnectionRef = std::shared_ptr<VexaDBConnectionHandle>;

// While it exists, the thread acts for the connection's user.
class AsUserOf {
 public:
  explicit AsUserOf(const VexaDBConnectionHandle& connection)
      : AsUserOf(connection, connection.vexClient.get()) {}
  // The same on another cluster.
  AsUserOf(const VexaDBConnectionHandle& connection, fs::VexClient* client);
  int err() const { return err_; }  // 0, or -EACCES: the user has no access

 private:
  const fs::ActAs scope_;
  int err_;
};

// For a client or admin that is destroyed again while its requests still run. This does nothing
// else.
void TraceSecondDestroy();

// Counts its requests, so that it knows when those before a flush have ended. Unfinished requests
// keep it alive.
class VexaDBClientHandle {
 public:
  explicit VexaDBClientHandle(ConnectionRef connection);

  const ConnectionRef vdbConn;

  // Mutations between two flushes.
  struct FlushCallRecord {
    // Not ended yet. Goes from 0 and back to 0 only under the lock.
    std::atomic<size_t> numMutations{0};
    size_t numEnqueuedMutations = 0;       // still waiting for a worker
    std::atomic<bool> isAwaited{false};    // send their rows from the buffers soon
    hb_client_flush_cb flushCb = nullptr;  // null for the last record, which counts new mutations
    void* userContext = nullptr;
  };

  // Each request begins and ends once. In between, a mutation may wait for a worker before its row
  // reaches the buffers.
  void BeginOperation();
  FlushCallRecord* BeginMutation();
  void EnqueueMutation(FlushCallRecord* record);
  void dequeueMutation(FlushCallRecord* record);
  void MutationBuffered(const FlushCallRecord& record) {
    if (record.isAwaited.load(std::memory_order_acquire)) vdbConn->tables.flushInodes();
  }
  // After their callbacks.
  void operationFlushed(FlushCallRecord* record);
  void EndOperation();

  void Flush(hb_client_flush_cb cb, void* userContext);
  void Destroy(hb_client_disconnection_cb cb, void* userContext);

 private:
  ~VexaDBClientHandle() = default;

  fs::Mutex mtx_;
  // Running calls, records whose mutations haven't all ended, and one for the program.
  size_t numOutstanding_ VEXA_GUARDED_BY(mtx_) = 1;
  std::list<FlushCallRecord> flushCalls_ VEXA_GUARDED_BY(mtx_);
  hb_client_disconnection_cb disconnectCb_ VEXA_GUARDED_BY(mtx_) = nullptr;
  void* disconnectContext_ VEXA_GUARDED_BY(mtx_) = nullptr;
};

// For tables and their replicas. Unfinished requests keep it alive.
class VexaDBAdminHandle final : public fs::ClientAsyncHandle {
 public:
  explicit VexaDBAdminHandle(ConnectionRef connection);

  const ConnectionRef vdbConn;

  void BeginOperation() { ++numOutstanding_; }
  void EndOperation();
  void Destroy(hb_admin_disconnection_cb cb, void* userContext);
  // Ends it, on a thread that may run the program's callbacks.
  void doWork() override;

 private:
  ~VexaDBAdminHandle() = default;

  std::atomic<int> numOutstanding_{1};  // the program counts as one
  std::atomic<bool> isDestroyed_{false};
  hb_admin_disconnection_cb disconnectCb_ = nullptr;
  void* disconnectContext_ = nullptr;
};

}  // namespace vexa::db
