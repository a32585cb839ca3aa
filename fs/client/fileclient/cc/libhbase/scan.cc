// Scans of the C table API.

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/api_support/table_errors.h"
#include "fs/client/fileclient/cc/libhbase/operation.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/client/fileclient/cc/tables/scanner/scanapi.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/common/throttle.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// Fetch() allocates at most this many empty results for a request, whatever limit the program has
// set: 250 becomes 100, and 20 stays 20.
constexpr uint32_t kMostRows = 100;  // in one call

// No thread waits while rows are fetched. Afterwards, a thread of the pool calls the program.
class VexaDBScanHandle final : public VexaDBOpHandle {
 public:
  explicit VexaDBScanHandle(VexaDBClientHandle* client) : vdbClient_(client) {}

  void Next(hb_scanner_cb cb, void* userContext);
  void Destroy(hb_scanner_destroy_cb cb, void* userContext);
  void doWork() override;
  // For any thread. False before the first rows were asked for.
  bool SkipTo(const StringRef& key);

  // The setters below write to it only while scanner is null, because the scanner is made from it.
  VexaCScan scan;
  std::unique_ptr<Scanner> scanner;  // null before the first rows are asked for

 private:
  int PrepareColumns() override { return populate_family_ids(vdbInode_->inode.get(), &scan.rc); }
  int Begin();
  int MakeScanner();
  void Fetch();
  static void ScanCB(void* handle, int err);
  int Deliver(std::vector<hb_result_t>* results);
  void Closed();

  VexaDBClientHandle* const vdbClient_;
  // Taken with exchange() by Next() and Destroy(), so that one operation at a time owns the fields
  // below. A Next() clears it before its callback, which can then start another operation; an
  // accepted destroy never clears it.
  std::atomic<bool> isBusy_{false};
  hb_scanner_cb scanNextCb_ = nullptr;  // null during a destroy
  hb_scanner_destroy_cb scanDestroyCb_ = nullptr;
  void* userContext_ = nullptr;
  std::vector<ApiCommonResult*> rows_;  // owned until they are delivered
  // Points to rows_, the inode and the scanner, so none of them may change until ScanCB() has run.
  ClientScanWA scanWA_;
  int scanErr_ = 0;
  int lostRowsErr_ = 0;   // fetched rows can't be read, so the scan can't go on
  bool hasRead_ = false;  // the table can't be opened again
  Mutex replacing_;       // for replacing the scanner
};

// A failure leaves scanner null, so another Next() tries again from the start, and the settings
// can still be changed.
int VexaDBScanHandle::Begin() {
  if (scanner) return 0;
  if (const int err = OpenTable(*vdbClient_, scan.tableName)) return err;
  return MakeScanner();
}

int VexaDBScanHandle::MakeScanner() {
  const AsUserOf user(*vdbClient_->vdbConn);
  if (user.err()) return user.err();
  std::unique_ptr<Scanner> made = apiCommonGetScanner(&scan, vdbInode_->inode.get());
  // A key that SkipTo() set earlier comes along through SkipLike(), and one set later meets the
  // new scanner. `made` is declared before the lock, so the old scanner is destroyed after the
  // unlock.
  MutexLock lock(replacing_);
  if (scanner) made->SkipLike(*scanner);
  scanner.swap(made);
  return 0;
}

bool VexaDBScanHandle::SkipTo(const StringRef& key) {
  MutexLock lock(replacing_);
  if (scanner) scanner->SetNextRowLocked(key);
  return scanner != nullptr;
}

// Calls cb once on each path: in the caller's thread if the fetch can't start, otherwise from
// doWork(). BeginOperation() is reached only on the second path, so the early returns have no
// operation to end.
void VexaDBScanHandle::Next(hb_scanner_cb cb, void* userContext) {
  if (isBusy_.exchange(true)) {
    cb(FirstFault({{true, "An asynchronous operation is already in progress."}}), this, nullptr, 0,
       userContext);
    return;
  }
  trace_.Enter(TraceModule::LibHdfsApi, scan.tableName.view(), "vdb_scanner_next");
  // Once fetched rows are lost, every further call gets the same error, as going on would leave a
  // gap in what the program sees.
  int err = lostRowsErr_ ? lostRowsErr_ : Begin();
  const HandleTarget anyRow{vdbClient_->vdbConn->vexClient.get()};
  if (!err && !VexaThreadPool::enqueueOrWait(true, anyRow)) err = ENOBUFS;
  if (err) {
    trace_.Leave(err);
    isBusy_ = false;
    cb(err, this, nullptr, 0, userContext);
    return;
  }
  vdbClient_->BeginOperation();
  // The callback and its context must be stored before Fetch(), as doWork() may run in another
  // thread before that returns. Nothing may touch the handle after Fetch() either: the callback
  // may have destroyed it by then.
  scanNextCb_ = cb;
  userContext_ = userContext;
  Fetch();
}

void VexaDBScanHandle::Fetch() {
  scanWA_.count = 0;
  const uint32_t most = std::min(scan.maxRows, kMostRows);
  // With a limit of 0 nothing is requested, but the callback still comes by way of the pool,
  // without rows.
  if (most == 0) return ScanCB(this, 0);
  const SchemaRef schema = Table::Of(*vdbInode_->inode).schema().Get();
  for (uint32_t i = 0; i < most; ++i) {
    rows_.push_back(new VexaCResult({}, schema ? schema->version : 0));
  }
  scanWA_.results = &rows_;
  scanWA_.table = vdbInode_->inode.get();
  scanWA_.scanner = scanner.get();
  apiCommonAsyncScan(&scanWA_, &ScanCB, this);
}

// Ends both a fetch and a close. It notes the error and queues the handle; doWork() then tells the
// two apart by scanNextCb_.
void VexaDBScanHandle::ScanCB(void* handle, int err) {
  auto* const scan = static_cast<VexaDBScanHandle*>(handle);
  scan->scanErr_ = err;
  VexaThreadPool::EnqueueHighPriHandle(scan);
}

int VexaDBScanHandle::Deliver(std::vector<hb_result_t>* results) {
  const AsUserOf user(*vdbClient_->vdbConn);
  int err = scanErr_ ? TellScanError(scanErr_) : user.err();
  if (err == EAGAIN) {  // the server is busy
    static Throttle throttle;
    if (const int times = throttle.Count()) {
      TRACE(LibHdfsApi, INFO, "Failed to scan rows of table %s. err=%s(%d) hit %d times",
            vdbInode_->path.c_str(), STRERROR(EAGAIN), err, times);
    }
  } else if (err) {
    TRACE(LibHdfsApi, ERROR, "Failed to scan rows of table %s. err=%s(%d)", vdbInode_->path.c_str(),
          STRERROR(err), err);
  }
  const size_t count = scanWA_.count;
  // Each row gets an owner first, so that skipped ones are freed here. With 100 rows allocated and
  // a count of 3, rows 0 to 2 become results and the other 97 are deleted. If row 1 fails, row 2
  // is deleted too.
  for (size_t i = 0; i < rows_.size(); ++i) {
    std::unique_ptr<VexaCResult> row(static_cast<VexaCResult*>(rows_[i]));
    if (err || i >= count) continue;
    hb_result_t result = nullptr;
    err = MakeResult(vdbInode_, scan.tableName, scan.nsName, std::move(row), &result);
    if (result) results->push_back(result);
  }
  rows_.clear();
  // Only an error that costs fetched rows is kept. After one with a count of 0, Next() can fetch
  // again.
  if (err && count > 0) lostRowsErr_ = err;
  return err;
}

void VexaDBScanHandle::doWork() {
  if (!scanNextCb_) return Closed();
  std::vector<hb_result_t> results;
  int err = Deliver(&results);
  // Both calls get a pointer to err and may change it. ReopenForRead() is used until a Next() has
  // succeeded; from then on the program may already have rows of this table.
  const bool isRepeated =
      hasRead_ ? Reopen(*vdbClient_, &err, false) : ReopenForRead(*vdbClient_, &err);
  if (isRepeated || err) DestroyResults(&results);
  // Starts over within the same operation: isBusy_ stays set, the callback stays stored, and
  // EndOperation() isn't due yet. If no scanner can be made, the error goes to the callback below.
  if (isRepeated) {
    lostRowsErr_ = 0;
    err = MakeScanner();
    if (!err) return Fetch();
  }
  hasRead_ |= err == 0;
  // The callback may destroy the handle, so whatever is needed during and after it is copied
  // first.
  VexaDBClientHandle* const client = vdbClient_;
  // Cleared while this operation still owns the handle, as a later destroy relies on the null to
  // get to Closed().
  const auto cb = std::exchange(scanNextCb_, nullptr);
  void* const userContext = userContext_;
  trace_.Leave(err);
  // Must follow trace_.Leave(), because from here on another thread may start an operation that
  // enters trace_ again.
  isBusy_ = false;
  // The array belongs to this call, so the program must not keep the pointer to it after the
  // callback.
  cb(err, this, err ? nullptr : results.data(), results.size(), userContext);
  client->EndOperation();
}

// Refused while a Next() is under way, and the handle then lives on. The program has to call
// again, at the earliest from the callback of that Next().
void VexaDBScanHandle::Destroy(hb_scanner_destroy_cb cb, void* userContext) {
  if (isBusy_.exchange(true)) {
    const int err = FirstFault({{true, "An asynchronous operation is already in progress."}});
    if (cb) cb(err, this, userContext);
    return;
  }
  trace_.Enter(TraceModule::LibHdfsApi, scan.tableName.view(), "vdb_scanner_destroy");
  vdbClient_->BeginOperation();
  scanDestroyCb_ = cb;
  userContext_ = userContext;
  if (scanner) {
    scanner->CloseAsync(&ScanCB, this);
  } else {
    ScanCB(this, 0);
  }
}

// The handle still exists during the callback and is gone afterwards. The operation ends after the
// deletion, which is why the client pointer is copied.
void VexaDBScanHandle::Closed() {
  VexaDBClientHandle* const client = vdbClient_;
  trace_.Leave(scanErr_);
  if (scanDestroyCb_) scanDestroyCb_(scanErr_, this, userContext_);
  delete this;
  client->EndOperation();
}

// For settings. Null, after a trace, once the scan has begun.
VexaDBScanHandle* Unstarted(hb_scanner_t scanner) {
  if (FirstFault({{!scanner, "scanner handle is NULL"}})) return nullptr;
  auto* const handle = static_cast<VexaDBScanHandle*>(scanner);
  const bool hasBegun = handle->scanner != nullptr;
  return FirstFault({{hasBegun, "Cannot modify the scanner object after scan has started."}})
             ? nullptr
             : handle;
}

// Sets one of the scan's texts.
int SetText(hb_scanner_t scanner, StringRef VexaCScan::* text, const void* data, size_t size,
            const char* missing) {
  // An empty text is refused like a missing one, so a key that was set can be replaced but not
  // removed.
  if (const int err = FirstFault({{!data || !size, missing}})) return err;
  VexaDBScanHandle* const handle = Unstarted(scanner);
  if (!handle) return EINVAL;
  handle->scan.*text = Ref(data, size);
  return 0;
}

}  // namespace

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

// Doesn't contact a server. The first vdb_scanner_next() opens the table, so a wrong table name
// shows up there.
int32_t vexa::db::vdb_scanner_create(hb_client_t client, hb_scanner_t* scanner_ptr) {
  if (const int err = FirstFault(
          {{!client, "client handle is NULL"}, {!scanner_ptr, "scanner pointer is NULL"}})) {
    return err;
  }
  *scanner_ptr = new VexaDBScanHandle(static_cast<VexaDBClientHandle*>(client));
  return 0;
}

// A nonzero return means that cb isn't called; after 0, errors reach the program through cb. The
// request is checked first because cb is called without a null check from then on.
int32_t vexa::db::vdb_scanner_next(hb_scanner_t scanner, hb_scanner_cb cb, void* extra) {
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  if (const int err = FirstFault({{!scanner, "scanner handle is NULL"}})) {
    cb(err, nullptr, nullptr, 0, extra);
  } else {
    static_cast<VexaDBScanHandle*>(scanner)->Next(cb, extra);
  }
  return 0;
}

// A null scanner or an operation under way is reported to cb alone, and the return value is still
// 0.
int32_t vexa::db::vdb_scanner_destroy(hb_scanner_t scanner, hb_scanner_destroy_cb cb, void* extra) {
  if (const int err = FaultOfRequest()) return err;
  if (const int err = FirstFault({{!scanner, "scanner handle is NULL"}})) {
    if (cb) cb(err, nullptr, extra);
  } else {
    static_cast<VexaDBScanHandle*>(scanner)->Destroy(cb, extra);
  }
  return 0;
}

int32_t vexa::db::vdb_scanner_set_table(hb_scanner_t scanner, const char* table,
                                        size_t table_length) {
  return SetText(scanner, &VexaCScan::tableName, table, table_length,
                 "table name is NULL or empty");
}

int32_t vexa::db::vdb_scanner_set_namespace(hb_scanner_t scanner, const char* name_space,
                                            size_t name_space_length) {
  return SetText(scanner, &VexaCScan::nsName, name_space, name_space_length,
                 "namespace is NULL or empty");
}

int32_t vexa::db::vdb_scanner_set_start_row(hb_scanner_t scanner, const byte_t* start_row,
                                            size_t start_row_length) {
  return SetText(scanner, &VexaCScan::startKey, start_row, start_row_length,
                 "start row is NULL or empty");
}

int32_t vexa::db::vdb_scanner_set_end_row(hb_scanner_t scanner, const byte_t* end_row,
                                          size_t end_row_length) {
  return SetText(scanner, &VexaCScan::stopKey, end_row, end_row_length,
                 "stop row is NULL or empty");
}

int32_t vexa::db::vdb_scanner_set_num_versions(hb_scanner_t scanner, uint32_t num_versions) {
  VexaDBScanHandle* const handle = Unstarted(scanner);
  if (!handle) return EINVAL;
  handle->scan.rc.numVersions = static_cast<int32_t>(num_versions);
  handle->scan.rc.setMaxVersions = true;
  return 0;
}

int32_t vexa::db::vdb_scanner_set_num_max_rows(hb_scanner_t scanner, uint32_t max_rows) {
  VexaDBScanHandle* const handle = Unstarted(scanner);
  if (!handle) return EINVAL;
  handle->scan.maxRows = max_rows;
  return 0;
}

int32_t vexa::db::vdb_scanner_set_filter(hb_scanner_t scanner, const byte_t* filter,
                                         int32_t filterLen) {
  VexaDBScanHandle* const handle = Unstarted(scanner);
  if (!handle) return EINVAL;
  // The sign is checked before the cast, which would turn -1 into a huge size. A null filter or a
  // negative length reaches setFilter() as an empty text, and the call fails whatever that
  // returns.
  const bool isText = filter && filterLen >= 0;
  const int err =
      handle->scan.setFilter(isText ? Ref(filter, static_cast<size_t>(filterLen)) : StringRef());
  return FirstFault({{!isText || err, "Could not serialize filter string"}});
}

int32_t vexa::db::vdb_scanner_add_column(hb_scanner_t scanner, const byte_t* family,
                                         size_t familyLen, const byte_t* qualifier,
                                         size_t qualLen) {
  if (const int err = FirstFault({{!family || !familyLen, "family is NULL"}})) return err;
  VexaDBScanHandle* const handle = Unstarted(scanner);
  if (!handle) return EINVAL;
  handle->scan.rc.addColumn(Ref(family, familyLen), Ref(qualifier, qualifier ? qualLen : 0));
  return 0;
}

int32_t vexa::db::vdb_scanner_set_timerange(hb_scanner_t scanner, int64_t min_ts, int64_t max_ts) {
  // The range must not be empty: 5 to 6 is accepted, 5 to 5 isn't.
  if (const int err =
          FirstFault({{min_ts < 0, "min timestamp cannot be negative"},
                      {max_ts < 0, "max timestamp cannot be negative"},
                      {max_ts <= min_ts, "max timestamp cannot be <= min timestamp"}})) {
    return err;
  }
  VexaDBScanHandle* const handle = Unstarted(scanner);
  if (!handle) return EINVAL;
  handle->scan.rc.minStamp = min_ts;
  handle->scan.rc.maxStamp = max_ts;
  return 0;
}

int32_t vexa::db::vdb_scanner_set_timestamp(hb_scanner_t scanner, int64_t ts) {
  // INT64_MAX is refused as well, because ts + 1 would overflow. A timestamp of 7 becomes the
  // range from 7 to 8.
  if (const int err = FirstFault({{ts < 0 || ts == INT64_MAX, "timestamp cannot be negative"}})) {
    return err;
  }
  return vdb_scanner_set_timerange(scanner, ts, ts + 1);
}

int32_t vexa::db::vdb_scanner_set_next_row(hb_scanner_t scanner, const byte_t* next_row,
                                           size_t next_row_length) {
  if (const int err = FirstFault({{!scanner, "scanner handle is NULL"},
                                  {!next_row, "next row is NULL"},
                                  {!next_row_length, "next row len is 0"}})) {
    return err;
  }
  // Unlike the setters above, this needs a scan that has begun, and it may be called while rows
  // are fetched.
  const bool hasBegun =
      static_cast<VexaDBScanHandle*>(scanner)->SkipTo(Ref(next_row, next_row_length));
  return FirstFault({{!hasBegun, "scanner in scanner handle is NULL"}});
}

int32_t hb_scanner_set_num_versions(hb_scanner_t scanner, int8_t num_versions) {
  // A negative count survives the detour: -1 becomes 4294967295 here and -1 again in the cast to
  // int32_t.
  return vdb_scanner_set_num_versions(scanner, static_cast<uint32_t>(num_versions));
}
int32_t hb_scanner_set_num_max_rows(hb_scanner_t scanner, size_t cache_size) {
  // Larger sizes are capped, as a plain cast would wrap: 4294967296 would become 0, which means no
  // rows at all.
  return vdb_scanner_set_num_max_rows(
      scanner, static_cast<uint32_t>(std::min<size_t>(cache_size, UINT32_MAX)));
}
VEXA_PUBLIC(scanner_create)
VEXA_PUBLIC(scanner_next)
VEXA_PUBLIC(scanner_destroy)
VEXA_PUBLIC(scanner_set_table)
VEXA_PUBLIC(scanner_set_namespace)
VEXA_PUBLIC(scanner_set_start_row)
VEXA_PUBLIC(scanner_set_end_row)
VEXA_PUBLIC(scanner_set_filter)
VEXA_PUBLIC(scanner_add_column)
VEXA_PUBLIC(scanner_set_timestamp)
VEXA_PUBLIC(scanner_set_timerange)
