#include "fs/client/fileclient/cc/tables/dbclient/kvrpc.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

namespace {

CallRoute ToChange(const Fid& fid) {
  return {.procId = KvMultiopProc, .fid = fid, .isUpdate = true, .name = "KvMultiopProc"};
}
CallRoute ToLookUp(const Fid& fid) {
  return {.procId = KvstoreLookupProc, .fid = fid, .name = "KvstoreLookupProc"};
}
CallRoute ToScan(const Fid& fid) {
  return {.procId = KvstoreScanProc, .fid = fid, .name = "KvstoreScanProc"};
}

void TraceFailedCall(const char* function, const Fid& fid, int err) {
  TRACE_FAILURE(KVTable, err, "%s failed with error %s(%d) for fid %u.%u.%u", function,
                STRERROR(err), err, fid.cid, fid.cinum, fid.uniq);
}

}  // namespace

// ---- New stores

namespace {

class CreateKvStoreOp : public FileServerOp {
 public:
  Fid parent;
  std::string name;
  VexClntFileAttr attr;
  Fid child;

  // After EEXIST: whether an earlier try created the store, and its answer was lost.
  int IsOurs(VexClient& client) const {
    if (!mayBeDone()) return false;
    GetattrRequest request;
    GetattrResponse reply;
    child.CopyTo(request.mutable_node());
    if (client.AddCredentials(request.mutable_creds()) != 0) return false;
    const CallRoute route = {.procId = GetattrProc, .fid = child, .name = "GetattrProc"};
    return CallFileServer(client, route, request, &reply) == 0 &&
           reply.attr().type() == FTKvstore && HasStamp(reply.attr().mtime(), stamp_);
  }

 protected:
  int Prepare(VexClient& client) override {
    stamp_ = NextStamp();
    route = {
        .procId = CreateKvstoreProc, .fid = parent, .isUpdate = true, .name = "CreateKvstoreProc"};
    auto& request = Messages<CreateKvstoreRequest, CreateKvstoreResponse>();
    parent.CopyTo(request.mutable_parent());
    request.set_name(name);
    SetattrMsg& sattr = *request.mutable_sattr();
    sattr.set_mode(attr.mode);
    if (attr.keytype != 0) sattr.set_keytype(static_cast<FSKeyType>(attr.keytype));
    SetStamp(stamp_, sattr.mutable_mtime());
    return client.AddCredentials(request.mutable_creds(), {.owner = &sattr});
  }

  int Finish(VexClient& client, int err) override {
    const auto& reply = Reply<CreateKvstoreResponse>();
    if (reply.has_child()) child = reply.child();
    if (err) return err;
    if (!reply.has_child()) return EPROTO;
    client.names().AddNewEntry(parent, name, child, NO_LNK,
                               Request<CreateKvstoreRequest>().creds().uid(), beganNs());
    client.itab().Invalidate(parent, true);
    return 0;
  }

 private:
  uint64_t stamp_ = 0;
};

}  // namespace

int CreateKvStore(VexClient& client, const Fid& parent, const std::string& file,
                  const VexClntFileAttr& fattr, Fid* child) {
  CreateKvStoreOp op;
  op.parent = parent;
  op.name = file;
  op.attr = fattr;
  int err = op.Wait(client);
  if (err == EEXIST) {
    // Servers needn't say what exists there, nor whether it is a link. The name caches need to know
    // that.
    WalkResult found;
    const LookupOptions options = {.startFid = &parent, .resolveLast = false, .skipCache = true};
    if (LookupFid(client, file, options, &found) == 0) op.child = found.fid;
    if (op.IsOurs(client)) err = 0;
  }
  *child = op.child;
  if (err && err != EEXIST) TraceFailedCall("CreateKvStore", parent, err);
  return err;
}

// ---- Entries

int SendKVStoreMultiOpRequest(VexClient& client, const Fid& fid, const KvStoreMultiopRequest& req,
                              KvStoreMultiopResponse* resp) {
  return CallFileServer(client, ToChange(fid), req, resp);
}

int LookupKV(VexClient& client, const Fid& fid, const KvStoreKey& key,
             KvstoreLookupResponse* lookupResp) {
  KvstoreLookupRequest request;
  fid.CopyTo(request.mutable_fid());
  *request.mutable_key() = key;
  int err = client.AddCredentials(request.mutable_creds());
  if (!err) err = CallFileServer(client, ToLookUp(fid), request, lookupResp);
  if (err) TraceFailedCall("LookupKV", fid, err);
  return err;
}

int CopyValue(const Fid& store, const std::string& value, void* buffer, size_t* length) {
  const size_t room = *length;
  *length = value.size();
  if (room < value.size()) {
    TRACE(KVTable, ERROR,
          "KV Lookup, buffer size provided not enough to hold value,  provided buffer size : %zu, "
          "actual buffer size: %zu, KvFid:%u.%u.%u",
          room, value.size(), store.cid, store.cinum, store.uniq);
    return ERANGE;
  }
  if (!value.empty()) memcpy(buffer, value.data(), value.size());
  return 0;
}

// ---- Scans

int FindNextBatch(const KvstoreScanResponse& batch, KvStoreKey* key, bool* hasMore) {
  *hasMore = batch.hasmore() || batch.status() == ENOSPC;
  if (!*hasMore) return 0;
  const KvStoreKey& next = batch.cookie();
  const bool standsStill = next.type() == key->type() && next.intkey() == key->intkey() &&
                           next.longkey() == key->longkey() && next.varkey() == key->varkey();
  if (!batch.has_cookie() || standsStill) return EPROTO;
  *key = next;
  return 0;
}

// A batch that was cut short is a success.
static int CallScan(VexClient& client, const CallRoute& route, const KvstoreScanRequest& request,
                    KvstoreScanResponse* reply) {
  return CallFileServer(client, route, request, reply, [](const MessageLite& r) -> int {
    const int status = static_cast<const KvstoreScanResponse&>(r).status();
    return status == ENOSPC ? 0 : status;
  });
}

int ScanKV(VexClient& client, const Fid& kvfid, const KvStoreKey* startKey,
           const KvStoreKey* endKey, int maxKeys, bool fromFsck, KvList* kvlist) {
  kvlist->Clear();
  KvstoreScanRequest request;
  kvfid.CopyTo(request.mutable_fid());
  request.set_keysonly(false);
  request.set_scandir(true);
  request.set_fromfsck(fromFsck);
  if (startKey) *request.mutable_startkey() = *startKey;
  if (endKey) *request.mutable_endkey() = *endKey;
  int err = client.AddCredentials(request.mutable_creds());

  CallRoute route = ToScan(kvfid);
  route.masterFirst = true;  // it has the newest entries
  for (bool hasMore = true; !err && hasMore;) {
    KvstoreScanResponse batch;
    err = CallScan(client, route, request, &batch);
    if (err) break;
    for (KvMsg& entry : *batch.mutable_kvmsg()) {
      *kvlist->add_entries() = std::move(entry);
      if (maxKeys > 0 && kvlist->entries_size() == maxKeys) return 0;
    }
    err = FindNextBatch(batch, request.mutable_startkey(), &hasMore);
  }
  if (err) TraceFailedCall("ScanKV", kvfid, err);
  return err;
}

int ScanKVBatch(VexClient& client, const Fid& fid, const KvStoreKey& stKey, const KvStoreKey* enKey,
                KvstoreScanResponse* scanResp) {
  KvstoreScanRequest request;
  fid.CopyTo(request.mutable_fid());
  *request.mutable_startkey() = stKey;
  if (enKey) *request.mutable_endkey() = *enKey;
  int err = client.AddCredentials(request.mutable_creds());
  if (!err) err = CallScan(client, ToScan(fid), request, scanResp);
  bool hasMore;
  if (!err) err = FindNextBatch(*scanResp, request.mutable_startkey(), &hasMore);
  if (err) TraceFailedCall("ScanKVBatch", fid, err);
  return err;
}

// ---- Requests for blocking and asynchronous calls

int KvStoreOp::Prepare(VexClient&) {
  route.fid = fid;
  route.forceSoftMount = true;
  return 0;
}

KvChangeOp::KvChangeOp() : KvStoreOp(ToChange({})) {
  Messages<KvStoreMultiopRequest, KvStoreMultiopResponse>();
}
KvStoreMultiopRequest& KvChangeOp::request() { return Request<KvStoreMultiopRequest>(); }

KvLookupOp::KvLookupOp() : KvStoreOp(ToLookUp({})) {
  Messages<KvstoreLookupRequest, KvstoreLookupResponse>();
}
KvstoreLookupRequest& KvLookupOp::request() { return Request<KvstoreLookupRequest>(); }
int KvLookupOp::Finish(VexClient&, int err) {
  return err ? err : CopyValue(fid, Reply<KvstoreLookupResponse>().value(), value, length);
}

KvScanOp::KvScanOp() : KvStoreOp(ToScan({})) {
  Messages<KvstoreScanRequest, KvstoreScanResponse>();
}
KvstoreScanRequest& KvScanOp::request() { return Request<KvstoreScanRequest>(); }
KvstoreScanResponse& KvScanOp::reply() { return Reply<KvstoreScanResponse>(); }
FileServerOp::Next KvScanOp::Inspect(VexClient&, const ServerReply& outcome, int* err) {
  if (outcome.rpcError || outcome.status != ENOSPC) return Next::kJudge;
  *err = 0;  // a batch that was cut short is a success
  return Next::kDone;
}

}  // namespace vexa::fs
