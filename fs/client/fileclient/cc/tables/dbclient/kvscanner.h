// All entries of a KVTable, batch by batch, from the smallest key to the largest.
//
// There are two forms, by how a batch is reported. Whoever waits for a function to be called:
//   scanner.Init(&table, &creds, client, &queue, &list, &wa, &Done, arg);
//   scanner.Next();  // again after each Done, until ScanComplete()
// ... or for an object:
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
  // The batch is in the list; `status` is the server's, 0 without an answer.
  virtual void BatchReceived(KvList* entries, int status) = 0;
  // The next batch may be asked for. 0; ENOSPC, also a success: the batch was cut short; ENOENT:
  // there was none left; or the errno with which the request failed.
  virtual void BatchDone(int error) = 0;

 protected:
  ~KvScannerCallback() = default;
};

template <typename Key>
class KVScanner;
template <typename Key>
using KVScannerWA = KVStoreWA<KvScanOp>;

// The caller owns it, and keeps it, the table, the list and the work area while a request is on its
// way: there is one at a time. Completions run where those of the table do, and each of them may
// ask for the next batch or destroy the scanner. A request that failed can be repeated.
template <>
class KVScanner<unsigned int> {
 public:
  KVScanner();
  ~KVScanner();

  // The first success counts; later calls change nothing. 0 or EINVAL.
  int Init(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
           RpcEventQueue* queue, KvList* list, KVScannerWA<unsigned int>* wa, DispatchCallback cb,
           void* cbarg);
  // Also EPERM, for a table that isn't open.
  int Init(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
           RpcEventQueue* queue, KvScannerCallback* kvCb, KvList* list);

  // The completion gets the same errors as BatchDone, but 0 and an empty list after the end. ENODEV
  // when a request is on its way, which goes on.
  void Next();
  // 0 when BatchDone will tell the rest or has done so; EBUSY when a request is on its way.
  int DoScan();

  // These two only while no request is on its way.
  bool ScanComplete() const { return endScan_; }
  void EndScan() { endScan_ = true; }

 private:
  int Begin(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
            KvList* list);
  // Whoever has the slot may touch what stands below it.
  int CheckAndGrantSlot(const char* caller);
  void releaseSlot();
  void Send(const Fid& fid);
  int TakeBatch(int err);
  static void ScanDone(void* scanner, int err);

  bool kvScanInited_ = false;
  VexClient* vexClient_ = nullptr;
  KVTable<unsigned int>* kvTable_ = nullptr;
  std::unique_ptr<CredentialsMsg> creds_;
  KvScannerCallback* kvCb_ = nullptr;  // of the one form,
  DispatchCallback cb_ = nullptr;      // and of the other
  void* cbarg_ = nullptr;

  std::atomic<bool> slot_{false};
  KvList* kvList_ = nullptr;
  KVScannerWA<unsigned int>* scanWa_ = nullptr;  // the caller's, or else ownWa_
  KVScannerWA<unsigned int> ownWa_;
  std::unique_ptr<KvStoreKey> kvStartKey_;  // of the next batch
  bool endScan_ = false;
};

}  // namespace vexa::fs
