// Puts, deletes, appends and increments of the C table API.
//
// A put or delete goes into its table's buffers on the caller's thread. If it would have to wait
// there, or for an older one of the same row, a worker hands it over.
//
// A row that the put buffers have taken ends twice: when it has been handed over, and when the
// buffers call back. This may happen in any order. The later event completes the request, unless
// the table was replaced and the row has to follow: tablelines.h.

#include "fs/client/fileclient/cc/libhbase/mutation.h"

#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/api_support/table_errors.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhbase/operation.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_inc.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "fs/common/clock.h"
#include "fs/common/sparememory.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// A program creates them on its own thread and usually destroys them in a callback.
struct ProgramsPut final : VexaCPut {
  using VexaCPut::VexaCPut;
  // The size can be ignored because the class is final: no larger derived object can ask for
  // memory here.
  static void* operator new(size_t) { return SpareObjects<ProgramsPut>::Take(); }
  static void operator delete(void* memory) { SpareObjects<ProgramsPut>::Keep(memory); }
};

// One class serves all four kinds of mutation, told apart by whether `put` is set and by its type.
// The handle is also its own work item: it is queued first to be handed over and, for puts and
// deletes, often a second time to run the program's callback. After that it can be sent again.
class VexaDBMutationHandle final : public VexaDBOpHandle {
 public:
  // `put` is declared before `row` and so is initialized first, while `made` still holds the
  // object. Swapping the two members would leave `put` null.
  explicit VexaDBMutationHandle(std::unique_ptr<VexaCPut> made)
      : put(made.get()), row(std::move(made)) {}
  explicit VexaDBMutationHandle(const StringRef& key)
      : increment(new VexaCIncrement(key)), row(increment) {}

  static void* operator new(size_t) { return SpareObjects<VexaDBMutationHandle>::Take(); }
  static void operator delete(void* memory) { SpareObjects<VexaDBMutationHandle>::Keep(memory); }

  // The type without ASYNC marks an append; puts and deletes have the ASYNC types.
  bool IsAppend() const { return put && put->type == TYPE_PUT_ROW; }
  // For puts and deletes.
  bool IsBuffered() const { return put && !IsAppend(); }

  void Send(VexaDBClientHandle* client, hb_mutation_cb cb, void* userContext);
  void doWork() override;

  // One of them is null.
  VexaCPut* const put = nullptr;
  VexaCIncrement* const increment = nullptr;
  // Owns the object that `put` or `increment` points to.
  const std::unique_ptr<VexaCMutation> row;
  // If false, the buffers are asked to flush the row at once instead of gathering more.
  bool bufferable = true;

 private:
  int PrepareColumns() override { return populate_family_ids(vdbInode_->inode.get(), &row->rc); }
  // False: it would have to wait, and nothing was done.
  bool HandOverNow();
  bool Enqueue();
  bool IsTooLate() const;
  // True: the request has ended. False: the buffers have the row, and will call back.
  bool HandOver(int* err);
  void ExpectCallBack();
  // True: the row goes on to the table that has replaced this one.
  bool Follow(int err);
  // Static, because the put stores a plain function pointer and gets the handle back as a
  // parameter.
  static void PutOrDeleteCallBack(int err, void* handle);
  void Complete(int err);
  // On a thread for callbacks: the calling one may hold locks that the callback needs, or other
  // rows may wait for it.
  void CompleteLater(int err);

  VexaDBClientHandle* vdbClient_ = nullptr;
  // Comes from BeginMutation and must go back through operationFlushed, which Complete does on
  // success and on failure.
  VexaDBClientHandle::FlushCallRecord* record_ = nullptr;
  hb_mutation_cb mutCb_ = nullptr;
  void* userContext_ = nullptr;
  // Set when the same request goes round again. The client is then no longer told that the row
  // left the queue, as that happened before or the row never was in it.
  bool isRetry_ = false;
  bool isFlushed_ = false;  // doWork completes the request
  // Written before the event or the queueing that lets another thread read it.
  int flushErr_ = 0;
  uint64_t order_ = 0;  // TableLines::NextOrder
  // Counts the hand-over and the call back of a put or delete. Whoever raises it to 2 goes on with
  // the request; the other must not touch the handle any more.
  std::atomic<int> numEvents_{0};
};

// Increments and appends wait in the operations' common queue, puts and deletes in the line that
// their table keeps for the row. False means that the row was not accepted and the caller still
// owns the request.
bool VexaDBMutationHandle::Enqueue() {
  if (!IsBuffered()) {
    sentMs_ = clk::MonoMs();
    return EnqueueForRow(*vdbClient_, row->rowKey, true);
  }
  // Once it is in the line, the request may end, and its callback may destroy the client.
  const TableRef table = vdbInode_;
  // From here on only locals are used, since the handle itself may be gone when the line's Enqueue
  // returns true.
  const ConnectionRef connection = vdbClient_->vdbConn;
  if (!table->lines->Of(row->rowKey.view()).Enqueue(this, true)) return false;
  // Looked at only after the row has joined the line. If the table was left in the meantime, this
  // Leave is sure to come after the row.
  if (table->lines->AreLeft()) connection->tables.Leave(table);
  return true;
}

// Errors reach the program through `cb` only. Once Take has succeeded, they go through Complete,
// which also closes the client's record.
void VexaDBMutationHandle::Send(VexaDBClientHandle* client, hb_mutation_cb cb, void* userContext) {
  if (!Take("vdb_mutation_send", row->tableName)) {
    cb(FirstFault({{true, "An asynchronous operation is already in progress."}}), client, this,
       nullptr, userContext);
    return;
  }
  // The fields may be set only now: until Take succeeds they belong to the request in progress.
  vdbClient_ = client;
  record_ = client->BeginMutation();
  mutCb_ = cb;
  userContext_ = userContext;
  isRetry_ = isFlushed_ = false;
  // Puts and deletes are refused before the table is even opened when too many callbacks are
  // waiting, so a fast sender can't pile up more of them.
  const bool isRefused = IsBuffered() && VexaThreadPool::HasTooManyCallbacks();
  int err = isRefused ? ENOBUFS : OpenTable(*client, row->tableName);
  if (!err) {
    if (IsBuffered() && HandOverNow()) return;
    // Must come before Enqueue: a worker may run doWork, and its dequeueMutation, before Enqueue
    // has returned. If the row is not accepted, the call below takes this back.
    client->EnqueueMutation(record_);
    if (Enqueue()) return;
    err = ENOBUFS;
    client->dequeueMutation(record_);
  }
  Complete(err);
}

bool VexaDBMutationHandle::HandOverNow() {
  const TableLines& lines = *vdbInode_->lines;
  // An older mutation of the same row may still be in the line, or rows of a replaced table may
  // still have to follow. This row must not overtake them, so it queues up as well.
  if (!lines.Of(row->rowKey.view()).IsIdle() || lines.HaveStaleRows()) return false;
  const AsUserOf user(*vdbClient_->vdbConn);
  // The error isn't lost: the row goes to a worker, and HandOver meets and reports it there.
  if (user.err()) return false;
  // Has to precede the attempt, as the buffers may call back before it returns. If the attempt
  // fails, HandOver prepares the row anew.
  ExpectCallBack();
  if (!apiCommonTryPutOrDelete(put, vdbInode_->inode.get(), !bufferable)) return false;
  // The members can still be used here even if the buffers have called back: that was only the
  // first event, and the request can't end before the second is counted below.
  vdbClient_->MutationBuffered(*record_);
  if (vdbInode_->lines->AreLeft()) vdbClient_->vdbConn->tables.Leave(vdbInode_);
  // If the call back came first, it left the count at 1 and its error in flushErr_. This makes it
  // 2, so this thread has to finish. Otherwise the count becomes 1 and PutOrDeleteCallBack
  // finishes.
  if (++numEvents_ == 2 && !Follow(flushErr_)) CompleteLater(flushErr_);
  return true;
}

// Resets what the two events share, so it must run before each attempt to give the row to the
// buffers. A retried row gets no stale flag, and without one Follow declines to move it again.
void VexaDBMutationHandle::ExpectCallBack() {
  numEvents_ = 0;
  order_ = vdbInode_->lines->NextOrder();
  put->areStale = isRetry_ ? nullptr : vdbInode_->lines->staleFlag();
  put->isRefusedByTablet = false;
  put->vdbCb = &PutOrDeleteCallBack;
  put->cbParam = this;
}

// Runs for two reasons: to hand the row over, or, with isFlushed_ set, only to call the program
// back.
void VexaDBMutationHandle::doWork() {
  if (isFlushed_) return Complete(flushErr_);
  if (!IsBuffered() && MoveToTablet(*vdbClient_, row->rowKey)) return;
  // Goes into Reopen as the reason for opening the table again: a put or delete is retried only
  // after ESTALE.
  int err = ESTALE;
  if (isRetry_ && IsBuffered() && !Reopen(*vdbClient_, &err)) return CompleteLater(err);
  const bool hasEnded = HandOver(&err);
  // Only the first round was announced with EnqueueMutation. Reading the members is still allowed,
  // since the hand-over hasn't been counted yet.
  if (!isRetry_) vdbClient_->dequeueMutation(record_);
  if (!hasEnded) {
    // Say the buffers have already called back with an error: the count goes from 1 to 2, and that
    // error is taken over below. If they haven't, it goes from 0 to 1, and their thread will
    // finish.
    if (++numEvents_ < 2) return;  // the request may already have completed on another thread
    err = flushErr_;
  }
  if (!IsBuffered()) return Complete(err);
  if (!Follow(err)) CompleteLater(err);
}

// Applies to puts and deletes that failed with ESTALE, of either sign, because the table was
// replaced. If the tablet itself refused the row, or the row was already a retry, the error goes
// to the program. After true the caller must leave the handle alone.
bool VexaDBMutationHandle::Follow(int err) {
  if (!IsBuffered() || std::abs(err) != ESTALE) return false;
  if (!put->areStale || put->isRefusedByTablet) return false;
  // Must be set before Leave, which may pass the row on to another thread at once.
  isRetry_ = true;
  const TableRef table = vdbInode_;  // the row may leave it at once
  const TableLines::StaleRow stale{order_, this};
  vdbClient_->vdbConn->tables.Leave(table, &stale);
  return true;
}

// For increments and appends. Where only gets hang, they still succeed.
bool VexaDBMutationHandle::IsTooLate() const {
  if (hasGivenUp_) return true;
  if (!IsLate(*vdbClient_)) return false;
  TabletRef tablet;
  const uint32_t cid = ContainerOf(row->rowKey, &tablet);
  const uint32_t tableCid = vdbInode_->inode->primaryFid().cid;
  // Without a container for the row, the table's own one decides: with cid 0 and tableCid 2049,
  // the question is about 2049.
  return vdbClient_->vdbConn->vexClient->HasSilentMaster(cid ? cid : tableCid);
}

// Increments and appends have their outcome when the call returns, so they always end here. Puts
// and deletes end here only if the buffers didn't take them.
bool VexaDBMutationHandle::HandOver(int* err) {
  // Lives until the function returns, so the table calls below run while it is in place.
  const AsUserOf user(*vdbClient_->vdbConn);
  *err = user.err();
  if (!*err && !IsBuffered() && IsTooLate()) *err = EAGAIN;
  if (*err) return true;
  Inode* const table = vdbInode_->inode.get();
  if (increment) {
    *err = TellTableError(apiCommonIncrement(increment, table, false));
    return true;
  }
  if (IsAppend()) {
    put->needResult = true;
    *err = TellTableError(apiCommonAppend(put, table, false, true));
    return true;
  }
  // Needed even if the row is turned away just below: doWork then calls Follow, which relies on
  // the stale flag and the order number set here.
  ExpectCallBack();
  // Older rows still have to move to the new table. Failing this one with ESTALE sends it after
  // them through Follow, instead of letting it overtake them.
  if (!isRetry_ && vdbInode_->lines->HaveStaleRows()) {
    *err = ESTALE;
    return true;
  }
  std::vector<ApiCommonPut*> puts = {put};
  *err = apiCommonPutOrDelete(&puts, table, {.shouldFlush = !bufferable});
  // The call sets the entry to null when the buffers have taken the row. An entry still there
  // means that no call back will come.
  return puts[0] != nullptr;  // refused, or nothing to put
}

void VexaDBMutationHandle::PutOrDeleteCallBack(int err, void* handle) {
  auto* const mutation = static_cast<VexaDBMutationHandle*>(handle);
  // Stored before the count goes up, because the thread that sees 2 reads it.
  mutation->flushErr_ = err == EBADMSG ? EINVAL : err;
  // Follow is asked only on the second event. On the first one the hand-over is still running and
  // will find the error itself.
  if (++mutation->numEvents_ < 2 || mutation->Follow(mutation->flushErr_)) return;
  // Don't complete it here: flushes wait for this thread, and the program's callback may wait for
  // flushes.
  mutation->isFlushed_ = true;
  // The handle comes back through doWork, where isFlushed_ leads straight to Complete.
  RunsCallbacks::Defer(mutation);
}

void VexaDBMutationHandle::CompleteLater(int err) {
  flushErr_ = err;
  // Must be set before queueing; otherwise doWork would hand the row over a second time.
  isFlushed_ = true;
  VexaThreadPool::EnqueueHighPriHandle(this);
}

// The end of a request that Take accepted, unless the table could be reopened for an increment or
// append, which then queues again without the program noticing.
void VexaDBMutationHandle::Complete(int err) {
  VexaDBClientHandle* const client = vdbClient_;
  // Puts and deletes aren't sent again, but the next ones open the table anew.
  if (vdbInode_ && Reopen(*client, &err, !IsBuffered())) {
    isRetry_ = true;
    EnqueueForRow(*client, row->rowKey, false);
    return;
  }
  hb_result_t result = nullptr;
  if (row->result && vdbInode_) {
    const AsUserOf user(*client->vdbConn);
    int wrong = user.err();
    if (!wrong) {
      wrong = MakeResult(vdbInode_, row->tableName, row->nsName, std::move(row->result), &result);
    }
    // The error of the request itself wins; a failure to build the result is reported only if the
    // request succeeded.
    if (!err) err = wrong;
  }
  // Copied before GiveBack, since the program may then send the handle again, which overwrites
  // these fields, or destroy it in the callback.
  const auto cb = mutCb_;
  void* const userContext = userContext_;
  VexaDBClientHandle::FlushCallRecord* const record = record_;
  GiveBack(err);
  cb(err, client, this, result, userContext);
  // Comes after the callback, so the client's record stays open while the program's code runs.
  client->operationFlushed(record);
}

// The cast checks nothing, so the functions of the API test the handle for null before they use
// this.
VexaDBMutationHandle* Of(hb_mutation_t mutation) {
  return static_cast<VexaDBMutationHandle*>(mutation);
}

// The defaults describe a plain cell to be written; callers name just what differs. An empty value
// is what deletions pass.
struct NewCell {
  StringRef family;
  StringRef qualifier;
  StringRef value = {};
  int64_t ts;
  bool deleteColumn = false;
  const char* ifNegative = "timestamp cannot be negative";  // null: negative times are allowed
};
// `isRightKind`: the handle takes such cells.
int AddCell(bool isRightKind, VexaDBMutationHandle* mutation, const NewCell& cell) {
  // A null pointer is a fault only together with a length: a null qualifier of length 0 passes as
  // an empty one. The family must not be empty.
  if (const int err =
          FirstFault({{!isRightKind, "The mutation is of another type"},
                      {!cell.family.data(), "family name is NULL"},
                      {cell.family.empty(), "family name len is 0"},
                      {!cell.qualifier.data() && cell.qualifier.size(), "qualifier name is NULL"},
                      {!cell.value.data() && cell.value.size(), "value is NULL"},
                      {cell.ts < 0 && cell.ifNegative, cell.ifNegative}})) {
    return err;
  }
  // `put` is null for increments, so `isRightKind` must be false for them. TakesValues, IsPut and
  // IsDeletion all test `put` first.
  return mutation->put->addCell(cell.family, cell.qualifier, cell.value, cell.ts,
                                cell.deleteColumn);
}

NewCell FromCell(const hb_cell_t& cell) {
  return {.family = Ref(cell.family, cell.family_len),
          .qualifier = Ref(cell.qualifier, cell.qualifier_len),
          .value = Ref(cell.value, cell.value_len),
          .ts = cell.ts,
          .ifNegative = "cell timestamp cannot be negative"};
}

// Puts and appends may take each other's cells. A deletion mustn't take values, which it would
// delete, and a put mustn't take deletions. Mutations of objects check this themselves.
bool TakesValues(const VexaDBMutationHandle* m) {
  return m->put && (!IsDelete(m->put->type) || m->put->msiRowInfo);
}
// False for appends, which therefore can't take deletions of columns either.
bool IsPut(const VexaDBMutationHandle* m) { return m->put && m->put->type == TYPE_PUT_ROW_ASYNC; }
bool IsDeletion(const VexaDBMutationHandle* m) { return m->put && IsDelete(m->put->type); }

}  // namespace

// The handle takes over the put, and vdb_mutation_destroy frees both.
hb_mutation_t NewMutation(std::unique_ptr<VexaCPut> put) {
  return new VexaDBMutationHandle(std::move(put));
}

VexaCPut* PutOf(hb_mutation_t mutation) { return Of(mutation)->put; }

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

// ---- Life and settings

int32_t vexa::db::vdb_put_create(const byte_t* rowkey, size_t rowkey_len, hb_put_t* put_ptr) {
  return CreateMutation<ProgramsPut>(rowkey, rowkey_len, put_ptr, "put pointer is NULL",
                                     TYPE_PUT_ROW_ASYNC);
}

int32_t vexa::db::vdb_delete_create(const byte_t* rowkey, size_t rowkey_len,
                                    hb_delete_t* delete_ptr) {
  // Starts as the deletion of a whole row; adding a column narrows it, see AddDeletion.
  return CreateMutation<ProgramsPut>(rowkey, rowkey_len, delete_ptr, "delete pointer is NULL",
                                     TYPE_DELETE_ROW_ASYNC);
}

int32_t vexa::db::vdb_append_create(const byte_t* rowkey, size_t rowkey_len,
                                    hb_append_t* append_ptr) {
  // This type makes IsAppend true, so the row bypasses the buffers and is sent by a worker.
  return CreateMutation<ProgramsPut>(rowkey, rowkey_len, append_ptr, "append pointer is NULL",
                                     TYPE_PUT_ROW);
}

int32_t vexa::db::vdb_increment_create(const byte_t* rowkey, size_t rowkey_len,
                                       hb_increment_t* increment_ptr) {
  if (const int err = FirstFault({{!rowkey, "row key is NULL"},
                                  {!rowkey_len, "row key len is 0"},
                                  {!increment_ptr, "increment pointer is NULL"}})) {
    return err;
  }
  *increment_ptr = new VexaDBMutationHandle(Ref(rowkey, rowkey_len));
  return 0;
}

// Not allowed while a request is in progress, since a queue or the buffers hold the bare pointer.
// The request's own callback may do it: Complete doesn't touch the handle after calling it.
int32_t vexa::db::vdb_mutation_destroy(hb_mutation_t mutation) {
  if (const int err = FirstFault({{!mutation, "mutation handle is NULL"}})) return err;
  delete Of(mutation);
  return 0;
}

int32_t vexa::db::vdb_mutation_set_table(hb_mutation_t mutation, const char* table,
                                         size_t table_len) {
  if (const int err = FirstFault({{!mutation, "mutation handle is NULL"},
                                  {!table, "table name is NULL"},
                                  {!table_len, "table name len is 0"}})) {
    return err;
  }
  Of(mutation)->row->tableName = Ref(table, table_len);
  return 0;
}

int32_t vexa::db::vdb_mutation_set_namespace(hb_mutation_t mutation, const char* name_space,
                                             size_t name_space_len) {
  if (const int err = FirstFault({{!mutation, "mutation handle is NULL"},
                                  {!name_space, "namespace name is NULL"},
                                  {!name_space_len, "namespace name len is 0"}})) {
    return err;
  }
  Of(mutation)->row->nsName = Ref(name_space, name_space_len);
  return 0;
}

int32_t vexa::db::vdb_mutation_set_row(hb_mutation_t mutation, const byte_t* rowkey,
                                       size_t rowkey_len) {
  if (const int err = FirstFault({{!mutation, "mutation handle is NULL"},
                                  {!rowkey, "row key is NULL"},
                                  {!rowkey_len, "row key len is 0"}})) {
    return err;
  }
  // The row's line is looked up by this key, so it must not change between sending and the
  // callback.
  Of(mutation)->row->rowKey = Ref(rowkey, rowkey_len);
  return 0;
}

int32_t vexa::db::vdb_mutation_set_bufferable(hb_mutation_t mutation, bool bufferable) {
  if (const int err = FirstFault({{!mutation, "mutation handle is NULL"}})) return err;
  // A separate call, because a list's conditions are all evaluated before FirstFault sees them: in
  // one list with the null test, this one would dereference a null handle.
  if (const int err = FirstFault({{!Of(mutation)->IsBuffered(),
                                   "Cannot set bufferable property on this mutation type"}})) {
    return err;
  }
  Of(mutation)->bufferable = bufferable;
  return 0;
}

// Fails for every mutation and setting, and so does hb_mutation_set_durability, which ends here.
int32_t vexa::db::vdb_mutation_set_durability(hb_mutation_t, bool) { return EOPNOTSUPP; }

// ---- Cells

int32_t vexa::db::vdb_put_add_ts_column(hb_put_t put, const byte_t* family, size_t family_len,
                                        const byte_t* qualifier, size_t qualifier_len,
                                        const byte_t* value, size_t value_len, int64_t timestamp) {
  // Stricter than AddCell, which would accept an empty qualifier or value. vdb_put_add_cell has
  // only AddCell's checks.
  if (const int err = FirstFault({{!put, "put handle is NULL"},
                                  {!qualifier, "qualifier name is NULL"},
                                  {!qualifier_len, "qualifier name len is 0"},
                                  {!value, "value is NULL"},
                                  {!value_len, "value len is 0"}})) {
    return err;
  }
  return AddCell(TakesValues(Of(put)), Of(put),
                 {.family = Ref(family, family_len),
                  .qualifier = Ref(qualifier, qualifier_len),
                  .value = Ref(value, value_len),
                  .ts = timestamp});
}

int32_t vexa::db::vdb_put_add_column(hb_put_t put, const byte_t* family, size_t family_len,
                                     const byte_t* qualifier, size_t qualifier_len,
                                     const byte_t* value, size_t value_len) {
  // INT64_MAX is HBase's LATEST_TIMESTAMP, for cells without a time of their own.
  return vdb_put_add_ts_column(put, family, family_len, qualifier, qualifier_len, value, value_len,
                               INT64_MAX);
}

int32_t vexa::db::vdb_put_add_delete_column(hb_put_t put, const byte_t* family, size_t family_len,
                                            const byte_t* qualifier, size_t qualifier_len,
                                            int64_t timestamp) {
  if (const int err = FirstFault({{!put, "put handle is NULL"}})) return err;
  // Only real puts may mix written cells with deleted columns; appends and deletes are refused.
  return AddCell(IsPut(Of(put)), Of(put),
                 {.family = Ref(family, family_len),
                  .qualifier = Ref(qualifier, qualifier_len),
                  .ts = timestamp,
                  .deleteColumn = true});
}

int32_t vexa::db::vdb_put_add_cell(hb_put_t put, const hb_cell_t* cell) {
  if (const int err = FirstFault({{!put, "put handle is NULL"}, {!cell, "cell handle is NULL"}})) {
    return err;
  }
  return AddCell(TakesValues(Of(put)), Of(put), FromCell(*cell));
}

int32_t vexa::db::vdb_append_add_column(hb_append_t append, const hb_cell_t* cell) {
  if (const int err =
          FirstFault({{!append, "append handle is NULL"}, {!cell, "cell handle is NULL"}})) {
    return err;
  }
  return AddCell(TakesValues(Of(append)), Of(append), FromCell(*cell));
}

// The first column decides what the handle deletes. A new handle has TYPE_DELETE_ROW_ASYNC; after
// vdb_delete_add_column it has TYPE_DELETE_COLUMN_ASYNC, more such columns are welcome, and an
// exact one fails with `mixed`. One handle has one type for all its cells, so the two kinds can't
// be combined.
static int AddDeletion(hb_delete_t del, PutType type, PutType other, const char* mixed,
                       const NewCell& cell) {
  if (const int err = FirstFault({{!del, "delete handle is NULL"}})) return err;
  const bool isDeletion = IsDeletion(Of(del));
  // `isDeletion` comes first because increments have no `put` to look at.
  if (const int err = FirstFault({{isDeletion && Of(del)->put->type == other, mixed}})) return err;
  const int err = AddCell(isDeletion, Of(del), cell);
  // Changed only after the cell was accepted, so a faulty one leaves the kind of deletion as it
  // was.
  if (!err) Of(del)->put->type = type;
  return err;
}

int32_t vexa::db::vdb_delete_add_column(hb_delete_t del, const byte_t* family, size_t family_len,
                                        const byte_t* qualifier, size_t qualifier_len,
                                        int64_t timestamp) {
  // The qualifier may be empty here, unlike in the exact variant.
  return AddDeletion(del, TYPE_DELETE_COLUMN_ASYNC, TYPE_DELETE_EXACT_ASYNC,
                     "delete handle has cells with specific timestamp marked for deletion",
                     {.family = Ref(family, family_len),
                      .qualifier = Ref(qualifier, qualifier_len),
                      .ts = timestamp,
                      .deleteColumn = true});
}

int32_t vexa::db::vdb_delete_add_column_exact(hb_delete_t del, const byte_t* family,
                                              size_t family_len, const byte_t* qualifier,
                                              size_t qualifier_len, int64_t timestamp) {
  if (const int err = FirstFault(
          {{!qualifier, "qualifier name is NULL"}, {!qualifier_len, "qualifier name len is 0"}})) {
    return err;
  }
  // A null `ifNegative` turns off the check of the timestamp, so negative ones pass here.
  return AddDeletion(del, TYPE_DELETE_EXACT_ASYNC, TYPE_DELETE_COLUMN_ASYNC,
                     "delete handle has cells <= specific timestamp marked for deletion",
                     {.family = Ref(family, family_len),
                      .qualifier = Ref(qualifier, qualifier_len),
                      .ts = timestamp,
                      .deleteColumn = true,
                      .ifNegative = nullptr});
}

int32_t vexa::db::vdb_delete_set_timestamp(hb_delete_t del, int64_t timestamp) {
  if (const int err = FirstFault(
          {{!del, "delete handle is NULL"}, {timestamp < 0, "timestamp cannot be negative"}})) {
    return err;
  }
  if (const int err = FirstFault({{!Of(del)->put, "The mutation is of another type"}})) return err;
  Of(del)->put->timestamp = timestamp;
  return 0;
}

int32_t vexa::db::vdb_delete_set_minsnapid(hb_delete_t del, uint64_t minsnapid) {
  if (const int err = FirstFault({{!del, "delete handle is NULL"}})) return err;
  // Increments have no `put`; for them the call does nothing and still returns 0.
  if (Of(del)->put) Of(del)->put->minSnapId = minsnapid;
  return 0;
}

int32_t vexa::db::vdb_increment_add_column(hb_increment_t incr, const hb_cell_t* cell,
                                           int64_t amount) {
  if (const int err =
          FirstFault({{!incr, "increment handle is NULL"}, {!cell, "cell handle is NULL"}})) {
    return err;
  }
  // Increments don't go through AddCell, which works on `put`, so they repeat its checks. Only the
  // family and qualifier of the cell are used: the number to add is `amount`, not the cell's
  // value.
  if (const int err =
          FirstFault({{!Of(incr)->increment, "The mutation is of another type"},
                      {!cell->family || !cell->family_len, "family name is NULL"},
                      {!cell->qualifier && cell->qualifier_len, "qualifier name is NULL"},
                      {cell->ts < 0, "cell timestamp cannot be negative"}})) {
    return err;
  }
  Of(incr)->increment->addAmount(Ref(cell->family, cell->family_len),
                                 Ref(cell->qualifier, cell->qualifier_len), amount);
  return 0;
}

int32_t vexa::db::vdb_mutation_send(hb_client_t client, hb_mutation_t mutation, hb_mutation_cb cb,
                                    void* extra) {
  // The only error that is returned. Later ones go to `cb`, possibly on this very thread before
  // the function returns 0, so callers must be ready for the callback during the call.
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  if (const int err = FirstFault(
          {{!client, "client handle is NULL"}, {!mutation, "mutation handle is NULL"}})) {
    cb(err, client, mutation, nullptr, extra);
  } else {
    Of(mutation)->Send(static_cast<VexaDBClientHandle*>(client), cb, extra);
  }
  return 0;
}

int32_t hb_mutation_set_durability(hb_mutation_t mutation, hb_durability_t durability) {
  return vdb_mutation_set_durability(mutation, durability != DURABILITY_USE_DEFAULT);
}
VEXA_PUBLIC(put_create)
VEXA_PUBLIC(delete_create)
VEXA_PUBLIC(append_create)
VEXA_PUBLIC(increment_create)
VEXA_PUBLIC(mutation_destroy)
VEXA_PUBLIC(mutation_set_table)
VEXA_PUBLIC(mutation_set_namespace)
VEXA_PUBLIC(mutation_set_row)
VEXA_PUBLIC(mutation_set_bufferable)
VEXA_PUBLIC(put_add_column)
VEXA_PUBLIC(put_add_ts_column)
VEXA_PUBLIC(put_add_cell)
VEXA_PUBLIC(append_add_column)
VEXA_PUBLIC(delete_add_column)
VEXA_PUBLIC(delete_add_column_exact)
VEXA_PUBLIC(delete_set_timestamp)
VEXA_PUBLIC(increment_add_column)
VEXA_PUBLIC(mutation_send)
