// Requests about key-value stores: files whose server keeps entries, each a key with a value.
//
// The functions wait for servers; they act for the thread's user unless the request names another,
// and return 0 or an errno.
#pragma once

#include <cstddef>
#include <string>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

class KvList;
class KvStoreKey;
class KvStoreMultiopRequest;
class KvStoreMultiopResponse;
class KvstoreLookupRequest;
class KvstoreLookupResponse;
class KvstoreScanRequest;
class KvstoreScanResponse;

// Creates a store in the directory. Uses `mode` and `keytype`, which is 0 or an FSKeyType. With
// EEXIST, `child` is the existing file, if it could be found.
int CreateKvStore(VexClient& client, const Fid& parent, const std::string& file,
                  const VexClntFileAttr& fattr, Fid* child);

// Sets and deletes entries, either all or none. The request must have credentials.
int SendKVStoreMultiOpRequest(VexClient& client, const Fid& fid, const KvStoreMultiopRequest& req,
                              KvStoreMultiopResponse* resp);

int LookupKV(VexClient& client, const Fid& fid, const KvStoreKey& key,
             KvstoreLookupResponse* lookupResp);

// The entries from `startKey` to `endKey`, both included; null means the store's begin or end. At
// most `maxKeys`, unless that is 0.
int ScanKV(VexClient& client, const Fid& kvfid, const KvStoreKey* startKey,
           const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist);

// As many of the entries as the server returns at a time. When the reply says that there are more
// (status ENOSPC, `hasmore` or both), the next batch starts at its cookie.
int ScanKVBatch(VexClient& client, const Fid& fid, const KvStoreKey& stKey, const KvStoreKey* enKey,
                KvstoreScanResponse* scanResp);

// Finds the start of the next batch. `*key` is the start of this one. EPROTO when the server says
// that there are more entries, but gives no start or the same one again: the scan would never end.
int FindNextBatch(const KvstoreScanResponse& batch, KvStoreKey* key, bool* hasMore);

// Copies a value to the caller. `length`: the buffer's size on entry, the value's on return. ERANGE
// when the buffer is too small; then nothing is copied.
int CopyValue(const Fid& store, const std::string& value, void* buffer, size_t* length);

// ---- Requests, for blocking and asynchronous calls -------------------------------------------

// Owners fill `fid` and the request before each call, with credentials. The messages are kept for
// the next call. Gives up after a few tries.
class KvStoreOp : public FileServerOp {
 public:
  Fid fid;

 protected:
  explicit KvStoreOp(const CallRoute& r) { route = r; }
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override { return err; }
};

class KvChangeOp : public KvStoreOp {
 public:
  KvChangeOp();
  KvStoreMultiopRequest& request();
};

class KvLookupOp : public KvStoreOp {
 public:
  KvLookupOp();
  KvstoreLookupRequest& request();
  // See CopyValue.
  void* value = nullptr;
  size_t* length = nullptr;

 protected:
  int Finish(VexClient& client, int err) override;
};

class KvScanOp : public KvStoreOp {
 public:
  KvScanOp();
  KvstoreScanRequest& request();
  KvstoreScanResponse& reply();

 protected:
  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override;
};

}  // namespace vexa::fs
