// One key-value store as a map from numbers to bytes, for programs that link the library.
//
//   KVTable<unsigned int> table;
//   int err = table.Init(client, "/apps", "counters", UintKey, &creds, nullptr);
//   if (!err) err = table.Insert(7, "seven", 5);
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvrpc.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class RpcEventQueue;
enum FSKeyType : int;

// Of one asynchronous operation. The caller owns it and keeps it until the completion runs, which
// may use it for the next one or destroy it.
template <typename Op>
struct KVStoreWA {
  std::optional<Op> op;
  void Init() {
    if (op) {
      op->request().Clear();
    } else {
      op.emplace();
    }
  }
  void DeInit() { op.reset(); }  // gives its memory back
};
using KVStoreMultiopWA = KVStoreWA<KvChangeOp>;
using KVStoreLookupWA = KVStoreWA<KvLookupOp>;

template <typename Key>
class KVTable;

// The caller owns it, and the store outlives it. Init and DeleteKv run alone; any number of threads
// may use the rest at once. All operations return, or complete with, 0 or an errno.
template <>
class KVTable<unsigned int> {
 public:
  KVTable();
  ~KVTable();

  // Opens the store in the directory, and makes it if there is none. The keys are UintKey or
  // LongKey. Changes, and all asynchronous requests, carry these credentials. EEXIST for a table
  // that is open already. The requests don't need the queue any more: it may be null.
  int Init(VexClient* client, const char* kvDir, const char* kvName, FSKeyType keyType,
           const CredentialsMsg* creds, RpcEventQueue* eventQueue);
  bool Exist() const { return kvInited_; }
  static int IsEmpty(VexClient* client, const char* kvDir, const char* kvName, bool* empty);
  // Removes the file. Afterwards the table can be opened anew.
  int DeleteKv();

  // These wait: EPERM before Init.
  int Insert(unsigned int key, const void* value, size_t length);
  // `length`: in, the room; out, the size of the value. ERANGE when that is larger.
  int Lookup(unsigned int key, void* value, size_t* length);
  int Delete(unsigned int key);

  // The completion gets the result, EINVAL before Init. It runs on the queue of the calling thread,
  // or on another thread when that serves none, and mustn't wait. The value to insert is copied at
  // once; what a lookup fills has to last.
  void InsertAsync(unsigned int key, const void* value, size_t length, DispatchCallback cb,
                   void* cbarg, KVStoreMultiopWA* wa);
  void LookupAsync(unsigned int key, void* value, size_t* length, DispatchCallback cb, void* cbarg,
                   KVStoreLookupWA* wa);
  void DeleteAsync(unsigned int key, DispatchCallback cb, void* cbarg, KVStoreMultiopWA* wa);

  // The same requests, for callers who wait: unlike the first ones they give up after a few tries,
  // whatever the mount mode, and look up with the table's credentials.
  int SyncInsert(unsigned int key, const void* value, size_t length);
  int SyncLookup(unsigned int key, void* value, size_t* length);
  int SyncDelete(unsigned int key);

  // EINVAL before Init. The path is the caller's, to free().
  int GetKVFid(Fid* fid) const;
  int GetKvPath(char** path) const;

  KvStoreKey BuildKVKey(unsigned int key) const;
  void BuildKVKey(unsigned int key, KvStoreKey* kvKey) const;
  KvStoreKey BuildMinKVKey() const;
  KvStoreKey BuildMaxKVKey() const;

 private:
  int FindOrCreate();
  int CheckReady(int err) const;
  void FillInsert(unsigned int key, const void* value, size_t length,
                  KvStoreMultiopRequest* request) const;
  void FillDelete(unsigned int key, KvStoreMultiopRequest* request) const;
  int Change(const char* what, const KvStoreMultiopRequest& request);
  // For the asynchronous road.
  int PrepareInsert(unsigned int key, const void* value, size_t length, KVStoreMultiopWA* wa) const;
  int PrepareLookup(unsigned int key, void* value, size_t* length, KVStoreLookupWA* wa) const;
  int PrepareDelete(unsigned int key, KVStoreMultiopWA* wa) const;

  VexClient* vexClient_ = nullptr;
  std::unique_ptr<CredentialsMsg> creds_;
  std::string kvName_;
  std::string kvPath_;
  FSKeyType keyType_{};
  Fid parentFid_;
  Fid kvFid_;
  bool kvInited_ = false;
};

}  // namespace vexa::fs
