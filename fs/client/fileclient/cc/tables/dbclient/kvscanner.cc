#include "fs/client/fileclient/cc/tables/dbclient/kvscanner.h"

#include <cerrno>

#include "fs/common/throttle.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"

namespace vexa::fs {

using Scanner = KVScanner<unsigned int>;

Scanner::KVScanner() = default;
Scanner::~KVScanner() = default;

int Scanner::Init(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
                  RpcEventQueue* queue, KvList* list, KVScannerWA<unsigned int>* wa,
                  DispatchCallback cb, void* cbarg) {
  if (kvScanInited_) return 0;
  if (!table || !creds || !client || !queue || !list || !wa || !cb || !table->Exist()) {
    return EINVAL;
  }
  scanWa_ = wa;
  cb_ = cb;
  cbarg_ = cbarg;
  return Begin(table, creds, client, list);
}

int Scanner::Init(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
                  RpcEventQueue* queue, KvScannerCallback* kvCb, KvList* list) {
  if (kvScanInited_) return 0;
  if (!table || !creds || !client || !queue || !kvCb || !list) return EINVAL;
  if (!table->Exist()) return EPERM;
  scanWa_ = &ownWa_;
  kvCb_ = kvCb;
  return Begin(table, creds, client, list);
}

int Scanner::Begin(KVTable<unsigned int>* table, const CredentialsMsg* creds, VexClient* client,
                   KvList* list) {
  kvTable_ = table;
  creds_ = std::make_unique<CredentialsMsg>(*creds);
  vexClient_ = client;
  kvList_ = list;
  kvStartKey_ = std::make_unique<KvStoreKey>(table->BuildMinKVKey());
  kvScanInited_ = true;
  return 0;
}

int Scanner::CheckAndGrantSlot(const char* caller) {
  if (!slot_.exchange(true, std::memory_order_acquire)) return 0;
  static Throttle throttle;  // a program may try again and again
  if (const int times = throttle.Count()) {
    Fid fid;
    kvTable_->GetKVFid(&fid);
    TRACE(KVTable, ERROR,
          "%s, scanner busy, err:%d, try after some time, KvFid:%u.%u.%u, hit %d times", caller,
          EBUSY, fid.cid, fid.cinum, fid.uniq, times);
  }
  return EBUSY;
}

void Scanner::releaseSlot() { slot_.store(false, std::memory_order_release); }

void Scanner::Next() {
  if (!cb_) return;
  // The completion may destroy the scanner, so these are copied first.
  const DispatchCallback cb = cb_;
  void* const cbarg = cbarg_;
  if (CheckAndGrantSlot("DoScan Next")) return cb(cbarg, ENODEV);
  kvList_->Clear();
  Fid fid;
  const int err = endScan_ ? 0 : kvTable_->GetKVFid(&fid);
  if (!endScan_ && !err) return Send(fid);
  releaseSlot();
  cb(cbarg, err);
}

int Scanner::DoScan() {
  if (!kvCb_) return EINVAL;
  if (const int err = CheckAndGrantSlot("DoScan")) return err;
  Fid fid;
  if (const int err = kvTable_->GetKVFid(&fid)) {
    releaseSlot();
    return err;
  }
  kvList_->Clear();
  if (!endScan_) {
    Send(fid);
    return 0;
  }
  KvScannerCallback* const kvCb = kvCb_;
  kvCb->BatchReceived(kvList_, 0);
  releaseSlot();
  kvCb->BatchDone(ENOENT);
  return 0;
}

void Scanner::Send(const Fid& fid) {
  scanWa_->Init();
  KvScanOp& op = *scanWa_->op;
  op.fid = fid;
  op.reply().Clear();  // the request may fail before anything is sent
  KvstoreScanRequest& request = op.request();
  fid.CopyTo(request.mutable_fid());
  *request.mutable_startkey() = *kvStartKey_;
  *request.mutable_endkey() = kvTable_->BuildMaxKVKey();
  request.set_keysonly(false);
  request.set_scandir(true);
  request.set_fromfsck(false);
  *request.mutable_creds() = *creds_;
  op.Start(*vexClient_, &ScanDone, this);
}

// Returns the result for the caller.
int Scanner::TakeBatch(int err) {
  KvstoreScanResponse& reply = scanWa_->op->reply();
  bool hasMore = false;
  if (!err) err = FindNextBatch(reply, kvStartKey_.get(), &hasMore);
  if (err) {
    TRACE_FAILURE(KVTable, err, "ScanDone, kvFid:%u.%u.%u, err: %d", scanWa_->op->fid.cid,
                  scanWa_->op->fid.cinum, scanWa_->op->fid.uniq, err);
    return err;
  }
  kvList_->mutable_entries()->Swap(reply.mutable_kvmsg());
  endScan_ = !hasMore;
  return reply.status();
}

void Scanner::ScanDone(void* scanner, int err) {
  auto* const self = static_cast<Scanner*>(scanner);
  const int result = self->TakeBatch(err);
  // After the slot is released, the scanner may be in use again, or destroyed.
  if (KvScannerCallback* const kvCb = self->kvCb_) {
    kvCb->BatchReceived(self->kvList_, self->scanWa_->op->reply().status());
    self->releaseSlot();
    kvCb->BatchDone(result);
  } else {
    const DispatchCallback cb = self->cb_;
    void* const cbarg = self->cbarg_;
    self->releaseSlot();
    cb(cbarg, result);
  }
}

}  // namespace vexa::fs
