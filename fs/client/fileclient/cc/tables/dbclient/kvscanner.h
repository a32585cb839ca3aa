// Scans all entries of a KVTable in batches, from the smallest key to the largest.
//
// A batch can be reported in two ways. By calling a function:
//   scanner.Init(&table, &creds, client, &queue, &list, &wa, &Done, arg);
//   scanner.Next();  // again after each Done, until ScanComplete()
// ... or by calling an object:
//   scanner.Init(&table, &creds, client, &queue, &callback, &list);
//   scanner.DoScan();  // again after each BatchDone
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvrpc.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvtable.h"

namespace vexa::fs {

class KvScannerCallback {
 public:
  // The batch is in the list; `status` is the server's, or 0 without an answer.
  virtual void BatchReceived(KvList* entries, int status) = 0;
  // From here on, the next batch may be requested. `error` is 0; ENOSPC, which is also a success:
  // the batch was cut short; ENOENT: there were no more entries; or the errno of the failed
  // request.
  virtual void BatchDone(int error) = 0;

 protected:
  ~KvScannerCallback() = default;
};

template <typename Key>
class KVScanner;
template <typename Key>
using KVScannerWA = KVStoreWA<KvScanOp>;

// The caller owns it. While a request is running, the caller must keep it, the table, the list and
// the work area. Only one request runs at a time. Completions run where those of the table do, and
// each may request the next batch or destroy the scanner. A failed request can be repeated.
template <>
class KVScanner<unsigned int> {
 public:
  KVScanner();
  ~KVScanner();

  // After the first success, further calls have no effect. 0 or EINVAL.
  int Init(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
           RpcEventQueue* queue, KvList* list, KVScannerWA<unsigned int>* wa, DispatchCallback cb,
           void* cbarg);
  // Also EPERM, for a table that isn't open.
  int Init(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
           RpcEventQueue* queue, KvScannerCallback* kvCb, KvList* list);

  // The completion gets the same errors as BatchDone, except after the end: 0 and an empty list.
  // ENODEV when a request is already running; that one continues.
  void Next();
  // 0 when BatchDone gets the result, or already has; EBUSY when a request is already running.
  int DoScan();

  // Call these two only while no request is running.
  bool ScanComplete() const { return endScan_; }
  void EndScan() { endScan_ = true; }

 private:
  int Begin(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
            KvList* list);
  // Only the owner of the slot may use the members below it.
  int CheckAndGrantSlot(const char* caller);
  void releaseSlot();
  void Send(const Fid& fid);
  int TakeBatch(int err);
  static void ScanDone(void* scanner, int err);

  bool kvScanInited_ = false;
  VexClient* vexClient_ = nullptr;
  KVTable<unsigned int>* kvTable_ = nullptr;
  std::unique_ptr<CredentialsMsg> creds_;
  KvScannerCallback* kvCb_ = nullptr;  // null: use cb_
  DispatchCallback cb_ = nullptr;
  void* cbarg_ = nullptr;

  std::atomic<bool> slot_{false};
  KvList* kvList_ = nullptr;
  KVScannerWA<unsigned int>* scanWa_ = nullptr;  // the caller's, or ownWa_
  KVScannerWA<unsigned int> ownWa_;
  std::unique_ptr<KvStoreKey> kvStartKey_;  // for the next batch
  bool endScan_ = false;
};

}  // namespace vexa::fs
