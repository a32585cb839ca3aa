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

// The work area of one asynchronous operation. The caller owns it and keeps it until the completion
// runs. That may use it for the next operation or destroy it.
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
  void DeInit() { op.reset(); }  // frees its memory
};
using KVStoreMultiopWA = KVStoreWA<KvChangeOp>;
using KVStoreLookupWA = KVStoreWA<KvLookupOp>;

template <typename Key>
class KVTable;

// The caller owns it; the store stays when it is destroyed. Init and DeleteKv must run alone; the
// other functions can be called from any number of threads at once. All operations return, or
// complete with, 0 or an errno.
template <>
class KVTable<unsigned int> {
 public:
  KVTable();
  ~KVTable();

  // Opens the store in the directory, or creates it. The key type is UintKey or LongKey. Changes
  // and all asynchronous requests use these credentials. EEXIST when the table is already open. The
  // queue isn't used and may be null.
  int Init(VexClient* client, const char* kvDir, const char* kvName, FSKeyType keyType,
           const CredentialsMsg* creds, RpcEventQueue* eventQueue);
  bool Exist() const { return kvInited_; }
  static int IsEmpty(VexClient* client, const char* kvDir, const char* kvName, bool* empty);
  // Removes the file. Afterwards the table can be opened again.
  int DeleteKv();

  // These wait. EPERM before Init.
  int Insert(unsigned int key, const void* value, size_t length);
  // `length`: the buffer's size on entry, the value's on return. ERANGE when the value is larger.
  int Lookup(unsigned int key, void* value, size_t* length);
  int Delete(unsigned int key);

  // The completion gets the result; EINVAL before Init. It runs on the queue of the calling thread,
  // or on another thread if the calling one serves no queue, and mustn't wait. The value to insert
  // is copied at once. For a lookup, `value` and `length` must stay valid until the completion.
  void InsertAsync(unsigned int key, const void* value, size_t length, DispatchCallback cb,
                   void* cbarg, KVStoreMultiopWA* wa);
  void LookupAsync(unsigned int key, void* value, size_t* length, DispatchCallback cb, void* cbarg,
                   KVStoreLookupWA* wa);
  void DeleteAsync(unsigned int key, DispatchCallback cb, void* cbarg, KVStoreMultiopWA* wa);

  // The same requests for callers that wait. Unlike Insert, Lookup and Delete, these give up after
  // a few tries, whatever the mount mode, and look up with the table's credentials.
  int SyncInsert(unsigned int key, const void* value, size_t length);
  int SyncLookup(unsigned int key, void* value, size_t* length);
  int SyncDelete(unsigned int key);

  // EINVAL before Init. The caller must free() the path.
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
  // For asynchronous calls.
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
