// Clients of the C table API: how they count requests, and how flushes and destroys complete.

#include <cerrno>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/libhbase/handles.h"

namespace vexa::db {

using namespace vexa::fs;

// Counts the unfinished work of a client, and calls back when flushes and the destroy are
// complete. Mutations are grouped in a list of FlushCallRecords: the last one takes new mutations,
// and Flush closes it with a callback and appends another, so the list is never empty. A record
// with mutations holds one count of numOutstanding_, as do a running operation and a running
// Flush. Destroy gives up the client's own count, and whoever reaches zero reports the end and
// deletes the client. Callbacks run without mtx_.
VexaDBClientHandle::VexaDBClientHandle(ConnectionRef connection)
    : vdbConn(std::move(connection)), flushCalls_(1) {
  ++vdbConn->numClients;
}

void VexaDBClientHandle::BeginOperation() {
  MutexLock lock(mtx_);
  ++numOutstanding_;
}

VexaDBClientHandle::FlushCallRecord* VexaDBClientHandle::BeginMutation() {
  MutexLock lock(mtx_);
  FlushCallRecord& record = flushCalls_.back();
  // The first mutation takes one count for the whole record: three mutations raise numMutations by
  // 3 and numOutstanding_ by 1. operationFlushed returns it after the last.
  if (record.numMutations++ == 0) ++numOutstanding_;
  return &record;
}

void VexaDBClientHandle::EnqueueMutation(FlushCallRecord* record) {
  MutexLock lock(mtx_);
  ++record->numEnqueuedMutations;
}

void VexaDBClientHandle::dequeueMutation(FlushCallRecord* record) {
  {
    MutexLock lock(mtx_);
    if (--record->numEnqueuedMutations > 0) return;
  }
  MutationBuffered(*record);
}

void VexaDBClientHandle::operationFlushed(FlushCallRecord* record) {
  // Only the last mutation has to look for flushes.
  for (size_t left = record->numMutations; left > 1;) {
    if (record->numMutations.compare_exchange_weak(left, left - 1)) return;
  }
  std::list<FlushCallRecord> flushed;
  {
    MutexLock lock(mtx_);
    if (--record->numMutations > 0) return;  // others have begun meanwhile
    // Stops at the first record that is still busy, so callbacks keep the order of the Flush
    // calls. With A done, B busy and C done, A goes now and C waits for B. The last record has no
    // callback and ends the loop.
    auto end = flushCalls_.begin();
    while (end->flushCb && end->numMutations == 0) ++end;
    flushed.splice(flushed.begin(), flushCalls_, flushCalls_.begin(), end);
  }
  for (const FlushCallRecord& call : flushed) call.flushCb(0, this, call.userContext);
  EndOperation();
}

void VexaDBClientHandle::Flush(hb_client_flush_cb cb, void* userContext) {
  bool isIdle;
  {
    MutexLock lock(mtx_);
    // Keeps the client alive until the end of this function, even if the callback destroys it.
    ++numOutstanding_;  // this call
    FlushCallRecord& last = flushCalls_.back();
    // Nothing is pending, so the callback runs at once on the caller's thread. An empty last
    // record behind a busy one is not idle and waits its turn.
    isIdle = flushCalls_.size() == 1 && last.numMutations == 0;
    if (!isIdle) {
      last.flushCb = cb;
      last.userContext = userContext;
      last.isAwaited = true;
      flushCalls_.emplace_back().isAwaited = disconnectCb_ != nullptr;
    }
  }
  if (isIdle) {
    cb(0, this, userContext);
  } else {
    vdbConn->tables.flushInodes();
  }
  EndOperation();
}

void VexaDBClientHandle::Destroy(hb_client_disconnection_cb cb, void* userContext) {
  {
    MutexLock lock(mtx_);
    // The stored callback doubles as the mark of a destroy, hence the API function refuses a null
    // one.
    if (disconnectCb_) return TraceSecondDestroy();
    disconnectCb_ = cb;
    disconnectContext_ = userContext;
    flushCalls_.back().isAwaited = true;
  }
  vdbConn->tables.flushInodes();
  EndOperation();
}

void VexaDBClientHandle::EndOperation() {
  hb_client_disconnection_cb cb;
  void* userContext;
  {
    MutexLock lock(mtx_);
    if (--numOutstanding_ > 0) return;
    cb = disconnectCb_;
    userContext = disconnectContext_;
  }
  --vdbConn->numClients;
  fs::WriteTraces();
  cb(0, this, userContext);
  delete this;
}

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

int32_t vexa::db::vdb_client_create(hb_connection_t connection, hb_client_t* client_ptr) {
  if (const int err = FirstFault({{!connection, "connection handle is NULL"},
                                  {!client_ptr, "client handle pointer is NULL"}})) {
    return err;
  }
  *client_ptr = new VexaDBClientHandle(*static_cast<ConnectionRef*>(connection));
  return 0;
}

int32_t vexa::db::vdb_client_flush(hb_client_t client, hb_client_flush_cb cb, void* extra) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (const int err = FaultOfRequest(cb != nullptr)) return Result(err);
  if (const int err = FirstFault({{!client, "client handle is NULL"}})) {
    cb(err, nullptr, extra);
  } else {
    static_cast<VexaDBClientHandle*>(client)->Flush(cb, extra);
  }
  return 0;
}

int32_t vexa::db::vdb_client_destroy(hb_client_t client, hb_client_disconnection_cb cb,
                                     void* extra) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (const int err = FaultOfRequest(cb != nullptr)) return Result(err);
  if (const int err = FirstFault({{!client, "client handle is NULL"}})) {
    cb(err, nullptr, extra);
  } else {
    static_cast<VexaDBClientHandle*>(client)->Destroy(cb, extra);
  }
  return 0;
}

VEXA_PUBLIC(client_create)
VEXA_PUBLIC(client_flush)
VEXA_PUBLIC(client_destroy)
