// Key-value stores: files whose server keeps entries, each a key with a value. Requests about them.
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

// A new store in the directory. Takes `mode` and `keytype`, which is 0 or an FSKeyType. With EEXIST
// `child` is what is there already, if that could still be found.
int CreateKvStore(VexClient& client, const Fid& parent, const std::string& file,
                  const VexClntFileAttr& fattr, Fid* child);

// Sets and deletes entries, all or none. The request carries the credentials.
int SendKVStoreMultiOpRequest(VexClient& client, const Fid& fid, const KvStoreMultiopRequest& req,
                              KvStoreMultiopResponse* resp);

int LookupKV(VexClient& client, const Fid& fid, const KvStoreKey& key,
             KvstoreLookupResponse* lookupResp);

// The entries from `startKey` up to and with `endKey`; null is the store's begin or end. At most
// `maxKeys`, unless that is 0.
int ScanKV(VexClient& client, const Fid& kvfid, const KvStoreKey* startKey,
           const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist);

// So many of them as the server gives at a time. When the reply says that there are more (status
// ENOSPC, `hasmore` or both), the next batch begins at its cookie.
int ScanKVBatch(VexClient& client, const Fid& fid, const KvStoreKey& stKey, const KvStoreKey* enKey,
                KvstoreScanResponse* scanResp);

// Where the scan goes on after this batch, which began at `*key`. EPROTO when the server says that
// there are more entries, but not where, or names the same place again: the scan would never end.
int FindNextBatch(const KvstoreScanResponse& batch, KvStoreKey* key, bool* hasMore);

// Copies a value to the caller. `length`: in, the room; out, the value's size. ERANGE when there
// isn't enough; nothing is copied then.
int CopyValue(const Fid& store, const std::string& value, void* buffer, size_t* length);

// ---- Requests, for both roads ----------------------------------------------------------------

// Owners fill `fid` and the request before each call, credentials included. The messages stay for
// the next one. They give up after a few tries.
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
