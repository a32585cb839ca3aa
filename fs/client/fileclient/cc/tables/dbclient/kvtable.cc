#include "fs/client/fileclient/cc/tables/dbclient/kvtable.h"

#include <cerrno>
#include <cstdint>
#include <cstring>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"

// Traces a line about this table.
#define TRACE_TABLE(level, format, ...)                                                     \
  TRACE(KVTable, level, "KvTable:%s, KvFid:%u.%u.%u, " format, kvPath_.c_str(), kvFid_.cid, \
        kvFid_.cinum, kvFid_.uniq __VA_OPT__(, ) __VA_ARGS__)

namespace vexa::fs {

using Store = KVTable<unsigned int>;

Store::KVTable() = default;
Store::~KVTable() = default;

// ---- The store

static bool IsMissing(const char* text) { return !text || !*text; }

// False when it is too long.
static bool MakePath(const char* dir, const char* name, std::string* path) {
  path->assign(dir).append("/").append(name);
  return path->size() < kMaxPath;
}

int Store::Init(VexClient* client, const char* kvDir, const char* kvName, FSKeyType keyType,
                const CredentialsMsg* creds, RpcEventQueue*) {
  if (kvInited_) {
    TRACE_TABLE(ERROR, "Kv store already initialized");
    return EEXIST;
  }
  if (!client || !creds) return EINVAL;
  if (IsMissing(kvDir)) {
    TRACE(KVTable, ERROR, "Kv store directory name cannot be empty");
    return EINVAL;
  }
  vexClient_ = client;
  creds_ = std::make_unique<CredentialsMsg>(*creds);
  WalkResult dir;
  // Skips the caches, here and below: what they remember may have been moved, and entries would
  // then be changed in the wrong place.
  if (const int err = LookupFid(*client, kvDir, {.skipCache = true}, &dir)) {
    TRACE(KVTable, ERROR, "Could not figure out kv store directory presence, directory:%s, err:%d",
          kvDir, err);
    return err;
  }
  parentFid_ = dir.fid;
  if (IsMissing(kvName)) {
    TRACE(KVTable, ERROR, "Kv store name cannot be empty");
    return EINVAL;
  }
  kvName_ = kvName;
  if (!MakePath(kvDir, kvName, &kvPath_)) return EINVAL;
  if (keyType != UintKey && keyType != LongKey) {
    TRACE_TABLE(ERROR, "invalid key type %d", keyType);
    return EINVAL;
  }
  keyType_ = keyType;
  if (const int err = FindOrCreate()) return err;
  kvInited_ = true;
  return 0;
}

int Store::FindOrCreate() {
  for (bool again = false;; again = true) {
    WalkResult found;
    const LookupOptions options = {.needAttrs = true, .skipCache = true};
    int err = LookupFid(*vexClient_, kvPath_, options, &found);
    if (err == 0) {
      kvFid_ = found.fid;
      return found.attr.isKvstore() ? 0 : EINVAL;
    }
    if (again) return err;
    TRACE(KVTable, INFO,
          "Kv store does not exists, will create one under directory:%s with name:%s",
          kvPath_.c_str(), kvName_.c_str());
    VexClntFileAttr attr;
    attr.mode = 0660;
    attr.keytype = keyType_;
    err = CreateKvStore(*vexClient_, parentFid_, kvName_, attr, &kvFid_);
    if (err == 0) {
      TRACE_TABLE(INFO, "kvstore successfully initialized");
      return 0;
    }
    if (err != EEXIST) {
      TRACE_TABLE(ERROR, "create kvstore failed, err:%d", err);
      return err;
    }
    TRACE_TABLE(INFO, "kvstore already exists");  // somebody else has just created it
  }
}

int Store::IsEmpty(VexClient* client, const char* kvDir, const char* kvName, bool* empty) {
  std::string path;
  if (!client || !kvDir || !kvName || !MakePath(kvDir, kvName, &path)) return EINVAL;
  WalkResult found;
  int err = LookupFid(*client, path, {}, &found);
  uint64_t size = 0;
  // Cached attributes don't change when entries do.
  if (!err) err = GetFileSize(*client, found.fid, &size);
  if (err) {
    TRACE(KVTable, INFO, "Kv store:%s at path: %s does not exist, err: %d", kvName, path.c_str(),
          err);
    return err;
  }
  *empty = size == 0;
  return 0;
}

int Store::DeleteKv() {
  if (const int err = CheckReady(EINVAL)) return err;
  RemoveOp op(parentFid_, kvName_, false);
  op.isKnown = true;
  const int err = op.Wait(*vexClient_);
  vexClient_->itab().Invalidate(parentFid_);
  if (!err) kvInited_ = false;
  return err;
}

int Store::CheckReady(int err) const {
  if (kvInited_) return 0;
  TRACE_TABLE(ERROR, "kv table not initialized, operation not allowed without initization");
  return err;
}

int Store::GetKVFid(Fid* fid) const {
  if (const int err = CheckReady(EINVAL)) return err;
  *fid = kvFid_;
  return 0;
}

int Store::GetKvPath(char** path) const {
  if (const int err = CheckReady(EINVAL)) return err;
  *path = strdup(kvPath_.c_str());
  return *path ? 0 : ENOMEM;
}

// ---- Keys

static KvStoreKey MakeKey(FSKeyType type, uint64_t number) {
  KvStoreKey key;
  key.set_type(type);
  if (type == UintKey) {
    key.set_intkey(static_cast<uint32_t>(number));
  } else {
    key.set_longkey(number);
  }
  return key;
}

KvStoreKey Store::BuildKVKey(unsigned int key) const { return MakeKey(keyType_, key); }
void Store::BuildKVKey(unsigned int key, KvStoreKey* kvKey) const { *kvKey = BuildKVKey(key); }
KvStoreKey Store::BuildMinKVKey() const { return MakeKey(keyType_, 0); }
KvStoreKey Store::BuildMaxKVKey() const { return MakeKey(keyType_, UINT64_MAX); }

// ---- Entries

void Store::FillInsert(unsigned int key, const void* value, size_t length,
                       KvStoreMultiopRequest* request) const {
  *request->mutable_creds() = *creds_;
  KvMutationMsg& change = *request->add_kvmutationmsg();
  change.set_setop(true);
  KvSetMsg& entry = *change.mutable_kvsetmsg();
  kvFid_.CopyTo(entry.mutable_fid());
  BuildKVKey(key, entry.mutable_key());
  entry.set_value(value, length);
}

void Store::FillDelete(unsigned int key, KvStoreMultiopRequest* request) const {
  *request->mutable_creds() = *creds_;
  KvMutationMsg& change = *request->add_kvmutationmsg();
  change.set_setop(false);
  kvFid_.CopyTo(change.mutable_kvdeletemsg()->mutable_fid());
  BuildKVKey(key, change.mutable_kvdeletemsg()->mutable_key());
}

int Store::Change(const char* what, const KvStoreMultiopRequest& request) {
  KvStoreMultiopResponse response;
  const int err = SendKVStoreMultiOpRequest(*vexClient_, kvFid_, request, &response);
  if (err) TRACE_TABLE(ERROR, "KV %s failed, err : %d", what, err);
  return err;
}

int Store::Insert(unsigned int key, const void* value, size_t length) {
  if (const int err = CheckReady(EPERM)) return err;
  KvStoreMultiopRequest request;
  FillInsert(key, value, length, &request);
  return Change("Insert", request);
}

int Store::Delete(unsigned int key) {
  if (const int err = CheckReady(EPERM)) return err;
  KvStoreMultiopRequest request;
  FillDelete(key, &request);
  return Change("Delete", request);
}

int Store::Lookup(unsigned int key, void* value, size_t* length) {
  if (const int err = CheckReady(EPERM)) return err;
  KvstoreLookupResponse response;
  if (const int err = LookupKV(*vexClient_, kvFid_, BuildKVKey(key), &response)) return err;
  return CopyValue(kvFid_, response.value(), value, length);
}

// ---- Asynchronous calls

int Store::PrepareInsert(unsigned int key, const void* value, size_t length,
                         KVStoreMultiopWA* wa) const {
  if (const int err = CheckReady(EINVAL)) return err;
  wa->Init();
  wa->op->fid = kvFid_;
  FillInsert(key, value, length, &wa->op->request());
  return 0;
}

int Store::PrepareLookup(unsigned int key, void* value, size_t* length, KVStoreLookupWA* wa) const {
  if (const int err = CheckReady(EINVAL)) return err;
  wa->Init();
  KvLookupOp& op = *wa->op;
  op.fid = kvFid_;
  op.value = value;
  op.length = length;
  *op.request().mutable_creds() = *creds_;
  kvFid_.CopyTo(op.request().mutable_fid());
  BuildKVKey(key, op.request().mutable_key());
  return 0;
}

int Store::PrepareDelete(unsigned int key, KVStoreMultiopWA* wa) const {
  if (const int err = CheckReady(EINVAL)) return err;
  wa->Init();
  wa->op->fid = kvFid_;
  FillDelete(key, &wa->op->request());
  return 0;
}

void Store::InsertAsync(unsigned int key, const void* value, size_t length, DispatchCallback cb,
                        void* cbarg, KVStoreMultiopWA* wa) {
  if (const int err = PrepareInsert(key, value, length, wa)) return cb(cbarg, err);
  wa->op->Start(*vexClient_, cb, cbarg);
}

void Store::LookupAsync(unsigned int key, void* value, size_t* length, DispatchCallback cb,
                        void* cbarg, KVStoreLookupWA* wa) {
  if (const int err = PrepareLookup(key, value, length, wa)) return cb(cbarg, err);
  wa->op->Start(*vexClient_, cb, cbarg);
}

void Store::DeleteAsync(unsigned int key, DispatchCallback cb, void* cbarg, KVStoreMultiopWA* wa) {
  if (const int err = PrepareDelete(key, wa)) return cb(cbarg, err);
  wa->op->Start(*vexClient_, cb, cbarg);
}

int Store::SyncInsert(unsigned int key, const void* value, size_t length) {
  KVStoreMultiopWA wa;
  const int err = PrepareInsert(key, value, length, &wa);
  return err ? err : wa.op->Wait(*vexClient_);
}

int Store::SyncLookup(unsigned int key, void* value, size_t* length) {
  KVStoreLookupWA wa;
  const int err = PrepareLookup(key, value, length, &wa);
  return err ? err : wa.op->Wait(*vexClient_);
}

int Store::SyncDelete(unsigned int key) {
  KVStoreMultiopWA wa;
  const int err = PrepareDelete(key, &wa);
  return err ? err : wa.op->Wait(*vexClient_);
}

}  // namespace vexa::fs
