// Reads of the C table API, for single rows and for many at a time.

#include "fs/client/fileclient/cc/tables/operations/get.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/api_support/table_errors.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhbase/operation.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// A get has one row, a multi-get any number.
class VexaDBGetHandle final : public VexaDBOpHandle {
 public:
  // A send runs from here through Enqueue to doWork on a pool thread, which may queue the handle
  // again for rows in other containers or for a reopened table. Complete ends it with a single
  // callback. Exactly one of the two callbacks is given, and it tells a get from a multi-get.
  void Send(VexaDBClientHandle* client, hb_get_cb one, hb_multiget_cb many, void* userContext);
  void doWork() override;

  // ChooseRows hands out pointers to these elements, so rows must not be added or removed during a
  // send. A row with a result has been read and is skipped by later rounds.
  std::deque<VexaCGet> rows;

 private:
  int PrepareColumns() override;
  uint32_t NextContainer() const;
  bool Enqueue(bool failIfQueueFull);
  bool IsTooLate() const;
  int ChooseRows(std::vector<ApiCommonGet*>* gets, bool* hasMore);
  int Read(std::vector<hb_result_t>* results);
  void Complete(int err, std::vector<hb_result_t>* results);

  // Borrowed. The operation begun in Send keeps the client alive until Complete ends it.
  VexaDBClientHandle* vdbClient_ = nullptr;
  uint32_t cid_ = 0;               // only its rows are read next; 0: all that are left
  hb_get_cb getSendCb_ = nullptr;  // one of the two is null
  hb_multiget_cb multiGetSendCb_ = nullptr;
  void* userContext_ = nullptr;
};

void VexaDBGetHandle::Send(VexaDBClientHandle* client, hb_get_cb one, hb_multiget_cb many,
                           void* userContext) {
  // The table setter gives all rows the same name, so the first one speaks for the handle.
  const StringRef table = rows.empty() ? StringRef() : rows.front().tableName;
  // A handle serves one send at a time. The second one is refused through its own callback, before
  // the fields of the running send are overwritten.
  if (!Take(one ? "vdb_get_send" : "vdb_multiget_send", table)) {
    const int err = FirstFault({{true, "An asynchronous operation is already in progress."}});
    if (one)
      one(err, client, this, nullptr, userContext);
    else
      many(err, client, this, nullptr, userContext);
    return;
  }
  vdbClient_ = client;
  getSendCb_ = one;
  multiGetSendCb_ = many;
  userContext_ = userContext;
  sentMs_ = clk::MonoMs();
  // Has to come before the steps that can fail, because Complete ends this operation on errors
  // too.
  client->BeginOperation();
  int err = OpenTable(*client, table);
  // A full queue is reported to the caller as ENOBUFS. Once Enqueue has succeeded, a pool thread
  // may already have finished the send, so only the local err is looked at after it.
  if (!err && !Enqueue(true)) err = ENOBUFS;
  if (err) Complete(err, nullptr);
}

// The container that has all rows that are left, or the first one that holds up gets. Its rows
// wait alone, in its own lane: requests for several containers share theirs, and would hold each
// other up. 0: several containers whose servers answer.
uint32_t VexaDBGetHandle::NextContainer() const {
  CidCache& places = vdbClient_->vdbConn->vexClient->cidCache();
  const uint32_t tableCid = vdbInode_->inode->primaryFid().cid;
  TabletRef tablet;
  // A start value that no row has, so that the first row counts as a change even if its container
  // is unknown, which is 0.
  uint32_t cid = UINT32_MAX;  // none yet
  int changes = 0;
  for (const VexaCGet& row : rows) {
    if (row.result) continue;
    const uint32_t last = std::exchange(cid, ContainerOf(row.rowKey, &tablet));
    if (cid == last) continue;
    // A row whose tablet is not known yet depends on the table's own container, so that is the one
    // to ask about.
    const uint32_t next = cid ? cid : tableCid;  // the tablet has to be looked up first
    if (places.HoldsUpGets(next)) return next;
    ++changes;
  }
  // Counts changes between neighbours, not distinct containers. Rows in 7, 7 give one change and
  // the answer 7; rows in 7, 9, 7 give three and the answer 0. If no row's tablet is known there
  // is one change, but cid is 0.
  return changes == 1 ? cid : 0;
}

// Chooses the container anew on each call, since rows have been read and servers may have changed
// state in the meantime. A single row is queued by its key and leaves cid_ alone.
bool VexaDBGetHandle::Enqueue(bool failIfQueueFull) {
  if (rows.size() == 1) return EnqueueForRow(*vdbClient_, rows[0].rowKey, failIfQueueFull);
  cid_ = NextContainer();
  return VexaThreadPool::EnqueueHandle(this, failIfQueueFull,
                                       {vdbClient_->vdbConn->vexClient.get(), cid_});
}

bool VexaDBGetHandle::IsTooLate() const {
  if (hasGivenUp_) return true;
  // Being late is not enough to give up: the rows must also wait for a container that holds up
  // gets. A late multi-get whose servers answer goes on.
  if (!IsLate(*vdbClient_)) return false;
  const uint32_t cid = NextContainer();
  return cid && vdbClient_->vdbConn->vexClient->cidCache().HoldsUpGets(cid);
}

// Family names are turned into the ids of the table that is open now, so this has to run again
// whenever the table has been reopened. Dropping the results makes all rows be read again, and no
// answer mixes two openings.
int VexaDBGetHandle::PrepareColumns() {
  for (VexaCGet& row : rows) {
    row.result.reset();  // of an earlier send, or of a table that is stale
    if (const int err = populate_family_ids(vdbInode_->inode.get(), &row.rc)) return err;
  }
  return 0;
}

// The rows in cid_. If that is the table's container, it first has to tell where unknown rows are.
int VexaDBGetHandle::ChooseRows(std::vector<ApiCommonGet*>* gets, bool* hasMore) {
  Inode* const table = vdbInode_->inode.get();
  gets->reserve(rows.size());
  TabletRef tablet;
  for (VexaCGet& row : rows) {
    if (row.result) continue;
    // With cid_ 0 the lookup is skipped and each row left is chosen. With cid_ 9, rows in 9 are
    // chosen and the others set hasMore.
    uint32_t cid = cid_ ? ContainerOf(row.rowKey, &tablet) : 0;
    // Asks for the tablet only when cid_ is the table's container, as the handle then waits in the
    // lane of the server it needs. If the tablet turns out to be in 12, the row sets hasMore and a
    // later round reads it there.
    if (cid == 0 && cid_ == table->primaryFid().cid) {
      const int err = Table::Of(*table).tablets().GetTabletEntry(row.rowKey, &tablet);
      if (err) return err;
      cid = tablet->fid_.cid;
    }
    if (cid == cid_) {
      gets->push_back(&row);
    } else {
      *hasMore = true;
    }
  }
  return 0;
}

// Reads one round of rows. Success with results left empty tells doWork that rows in other
// containers remain; they are filled in the round that finds none left.
int VexaDBGetHandle::Read(std::vector<hb_result_t>* results) {
  const AsUserOf user(*vdbClient_->vdbConn);
  if (user.err()) return user.err();
  std::vector<ApiCommonGet*> gets;
  bool hasMore = false, isOfRow = false;
  // A send that is too late ends like a failed read, with EAGAIN, and sends no request.
  int err = IsTooLate() ? EAGAIN : ChooseRows(&gets, &hasMore);
  if (!err) err = apiCommonGet(gets, vdbInode_->inode.get(), {}, &isOfRow);
  if (err) {
    // The caller gets the translated error. The trace shows both: the text of the original and the
    // number of the translated one.
    const int told = TellGetError(err, isOfRow);
    TRACE(LibHdfsApi, ERROR, "Could not perform GET operation on table %s: err = %s(%d)",
          vdbInode_->path.c_str(), STRERROR(err), told);
    return told;
  }
  if (hasMore) return 0;
  // One slot for each row, in the order of the rows. A row without a result keeps a null there, so
  // the callback can match results to rows by index.
  results->resize(rows.size());
  for (size_t i = 0; i < rows.size(); ++i) {
    VexaCGet& row = rows[i];
    if (!row.result) continue;
    // Moves the result out of the row. If a later row fails, the slots filled so far are still in
    // results, and doWork destroys them.
    err = MakeResult(vdbInode_, row.tableName, row.nsName, std::move(row.result), &(*results)[i]);
    if (err) return err;
  }
  return 0;
}

void VexaDBGetHandle::doWork() {
  // Once moved, the handle belongs to another lane and may be running there, so nothing of it may
  // be touched after this.
  if (rows.size() == 1 && MoveToTablet(*vdbClient_, rows[0].rowKey)) return;
  // The assignment is meant. A container may have begun to hold up gets while the handle was
  // queued; the handle then moves to that lane and does not block the shared one.
  if (rows.size() > 1 && cid_ == 0 && (cid_ = NextContainer())) {
    return VexaThreadPool::MoveHandle(this, {vdbClient_->vdbConn->vexClient.get(), cid_});
  }
  std::vector<hb_result_t> results;
  int err = Read(&results);
  if (!err && results.empty()) {  // there are rows in other containers
    // The send was accepted long ago, so a full queue must not refuse it now: nobody would call
    // back.
    Enqueue(false);
    return;
  }
  // May change err, and is true when the read has to be done again. Results made before that would
  // be lost with the next round, so they are destroyed first.
  const bool isRepeated = ReopenForRead(*vdbClient_, &err);
  if (isRepeated || err) DestroyResults(&results);
  if (isRepeated) {
    Enqueue(false);
  } else {
    Complete(err, err ? nullptr : &results);
  }
}

void VexaDBGetHandle::Complete(int err, std::vector<hb_result_t>* results) {
  // Everything is copied before GiveBack, because after it the handle may be taken for another
  // send that overwrites these fields.
  VexaDBClientHandle* const client = vdbClient_;
  const auto one = getSendCb_;
  const auto many = multiGetSendCb_;
  void* const userContext = userContext_;
  // Comes before the callback, so that the callback can send the handle again or destroy it. From
  // here on, this is passed on as a pointer and not read.
  GiveBack(err);
  if (one) {
    one(err, client, this, results ? results->front() : nullptr, userContext);
  } else {
    many(err, client, this, results ? results->data() : nullptr, userContext);
  }
  // Comes last, since it may delete the client that the callback has just been given.
  client->EndOperation();
}

VexaDBGetHandle* GetOf(hb_get_t get) { return static_cast<VexaDBGetHandle*>(get); }

// One row of a handle. Null, after a trace, when there is none.
VexaCGet* Row(hb_get_t get, uint32_t index) {
  // Two calls and not one list: the entries of a list are all evaluated first, and the second
  // check needs a handle that is not null.
  if (FirstFault({{!get, "get handle is NULL"}})) return nullptr;
  if (FirstFault({{index >= GetOf(get)->rows.size(), "index out of bounds"}})) return nullptr;
  return &GetOf(get)->rows[index];
}

}  // namespace

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

// ---- Many rows

int32_t vexa::db::vdb_multiget_create(const byte_t** rks, const size_t* rk_lens,
                                      uint32_t batch_size, hb_multiget_t* get_ptr) {
  if (const int err = FirstFault({{!get_ptr, "get pointer is NULL"},
                                  {!rks, "rks pointer is NULL"},
                                  {!rk_lens, "rk_lens pointer is NULL"}})) {
    return err;
  }
  // The unique_ptr frees the rows made so far when a later key is null or empty. The caller's
  // pointer is not written in that case.
  auto get = std::make_unique<VexaDBGetHandle>();
  for (uint32_t i = 0; i < batch_size; ++i) {
    if (!rks[i] || !rk_lens[i]) {
      TRACE(LibHdfsApi, ERROR, "row key at idx %u is NULL or empty", i);
      return EINVAL;
    }
    get->rows.emplace_back(Ref(rks[i], rk_lens[i]));
  }
  *get_ptr = get.release();
  return 0;
}

// Must wait for the callback of a running send, as the pool works on the handle until then. Inside
// the callback it is allowed.
int32_t vexa::db::vdb_multiget_destroy(hb_multiget_t get) {
  if (const int err = FirstFault({{!get, "get handle is NULL"}})) return err;
  delete GetOf(get);
  return 0;
}

uint32_t vexa::db::vdb_multiget_get_batch_size(hb_multiget_t get) {
  return get ? static_cast<uint32_t>(GetOf(get)->rows.size()) : 0;
}

int32_t vexa::db::vdb_multiget_set_table(hb_multiget_t get, const char* table_name,
                                         size_t table_name_len) {
  if (const int err = FirstFault({{!get, "get handle is NULL"},
                                  {!table_name, "table name is NULL"},
                                  {!table_name_len, "table name len is 0"}})) {
    return err;
  }
  // Applies to the rows of the whole batch; there is no table for a single index.
  for (VexaCGet& row : GetOf(get)->rows) row.tableName = Ref(table_name, table_name_len);
  return 0;
}

int32_t vexa::db::vdb_multiget_set_namespace(hb_multiget_t get, const char* name_space,
                                             size_t name_space_len) {
  if (const int err = FirstFault({{!get, "get handle is NULL"},
                                  {!name_space, "namespace is NULL"},
                                  {!name_space_len, "namespace len is 0"}})) {
    return err;
  }
  for (VexaCGet& row : GetOf(get)->rows) row.nsName = Ref(name_space, name_space_len);
  return 0;
}

int32_t vexa::db::vdb_multiget_set_row(hb_multiget_t get, uint32_t index, const byte_t* rk,
                                       size_t rk_len) {
  if (const int err = FirstFault({{!rk, "row key is NULL"}, {!rk_len, "row key len is 0"}})) {
    return err;
  }
  VexaCGet* const row = Row(get, index);
  if (!row) return EINVAL;
  row->rowKey = Ref(rk, rk_len);
  return 0;
}

int32_t vexa::db::vdb_multiget_add_column(hb_multiget_t get, uint32_t index, const byte_t* family,
                                          size_t family_len, const byte_t* qualifier,
                                          size_t qualifier_len) {
  if (const int err = FirstFault({{!family, "family is NULL"}, {!family_len, "family len is 0"}})) {
    return err;
  }
  VexaCGet* const row = Row(get, index);
  if (!row) return EINVAL;
  // A null qualifier is passed on as an empty one, whatever length came with it.
  row->rc.addColumn(Ref(family, family_len), Ref(qualifier, qualifier ? qualifier_len : 0));
  return 0;
}

int32_t vexa::db::vdb_multiget_set_filter(hb_multiget_t get, uint32_t index, const byte_t* filter,
                                          int32_t filterLen) {
  VexaCGet* const row = Row(get, index);
  if (!row) return EINVAL;
  // A negative length must not reach the cast, which would make a huge size of it. A null filter
  // or negative length goes to setFilter as an empty text, and the answer is EINVAL whatever
  // setFilter says.
  const bool isText = filter && filterLen >= 0;
  const int err =
      row->setFilter(isText ? Ref(filter, static_cast<size_t>(filterLen)) : StringRef());
  return FirstFault({{!isText || err, "Could not serialize filter string"}});
}

int32_t vexa::db::vdb_multiget_set_num_versions(hb_multiget_t get, uint32_t index,
                                                int32_t num_versions) {
  VexaCGet* const row = Row(get, index);
  if (!row) return EINVAL;
  row->rc.numVersions = num_versions;
  // Marks that a number was given; numVersions alone would not tell that from its initial value.
  row->rc.setMaxVersions = true;
  return 0;
}

int32_t vexa::db::vdb_multiget_set_timerange(hb_multiget_t get, uint32_t index, int64_t min_ts,
                                             int64_t max_ts) {
  if (const int err = FirstFault({{min_ts < 0 || max_ts < 0, "timestamp cannot be negative"}})) {
    return err;
  }
  VexaCGet* const row = Row(get, index);
  if (!row) return EINVAL;
  row->rc.minStamp = min_ts;
  row->rc.maxStamp = max_ts;
  return 0;
}

int32_t vexa::db::vdb_multiget_set_timestamp(hb_multiget_t get, uint32_t index, int64_t ts) {
  // A timestamp is a range of one: 100 becomes 100 to 101. INT64_MAX stays as it is, since adding
  // 1 would overflow.
  return vdb_multiget_set_timerange(get, index, ts, ts < INT64_MAX ? ts + 1 : ts);
}

int32_t vexa::db::vdb_multiget_send(hb_client_t client, hb_multiget_t get, hb_multiget_cb cb,
                                    void* extra) {
  // Without a callback, or in a forked copy, the error can only be returned. Later faults go to
  // the callback and the function returns 0, so each send is answered one way or the other.
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  if (const int err =
          FirstFault({{!client, "client handle is NULL"}, {!get, "get handle is NULL"}})) {
    cb(err, client, get, nullptr, extra);
  } else {
    GetOf(get)->Send(static_cast<VexaDBClientHandle*>(client), nullptr, cb, extra);
  }
  return 0;
}

// ---- One row

int32_t vexa::db::vdb_get_create(const byte_t* rk, size_t rk_len, hb_get_t* get_ptr) {
  // A get is a multi-get with one row: the addresses of the two parameters serve as arrays of
  // length 1. The functions below pass index 0 for the same reason.
  return vdb_multiget_create(&rk, &rk_len, 1, get_ptr);
}
int32_t vexa::db::vdb_get_destroy(hb_get_t get) { return vdb_multiget_destroy(get); }
int32_t vexa::db::vdb_get_set_table(hb_get_t get, const char* table_name, size_t table_name_len) {
  return vdb_multiget_set_table(get, table_name, table_name_len);
}
int32_t vexa::db::vdb_get_set_namespace(hb_get_t get, const char* name_space,
                                        size_t name_space_len) {
  return vdb_multiget_set_namespace(get, name_space, name_space_len);
}
int32_t vexa::db::vdb_get_set_row(hb_get_t get, const byte_t* rk, size_t rk_len) {
  return vdb_multiget_set_row(get, 0, rk, rk_len);
}
int32_t vexa::db::vdb_get_add_column(hb_get_t get, const byte_t* family, size_t family_len,
                                     const byte_t* qualifier, size_t qualifier_len) {
  return vdb_multiget_add_column(get, 0, family, family_len, qualifier, qualifier_len);
}
int32_t vexa::db::vdb_get_set_filter(hb_get_t get, const byte_t* filter, int32_t filterLen) {
  return vdb_multiget_set_filter(get, 0, filter, filterLen);
}
int32_t vexa::db::vdb_get_set_num_versions(hb_get_t get, int32_t num_versions) {
  return vdb_multiget_set_num_versions(get, 0, num_versions);
}
int32_t vexa::db::vdb_get_set_timestamp(hb_get_t get, int64_t ts) {
  return vdb_multiget_set_timestamp(get, 0, ts);
}
int32_t vexa::db::vdb_get_set_timerange(hb_get_t get, int64_t min_ts, int64_t max_ts) {
  return vdb_multiget_set_timerange(get, 0, min_ts, max_ts);
}

int32_t vexa::db::vdb_get_send(hb_client_t client, hb_get_t get, hb_get_cb cb, void* extra) {
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  if (const int err =
          FirstFault({{!client, "client handle is NULL"}, {!get, "get handle is NULL"}})) {
    cb(err, client, get, nullptr, extra);
  } else {
    // The position of the callback is what sets this apart from vdb_multiget_send: given as the
    // first, it receives the single result itself and not an array.
    GetOf(get)->Send(static_cast<VexaDBClientHandle*>(client), cb, nullptr, extra);
  }
  return 0;
}

VEXA_PUBLIC(get_create)
VEXA_PUBLIC(get_destroy)
VEXA_PUBLIC(get_set_table)
VEXA_PUBLIC(get_set_namespace)
VEXA_PUBLIC(get_set_row)
VEXA_PUBLIC(get_add_column)
VEXA_PUBLIC(get_set_filter)
VEXA_PUBLIC(get_set_num_versions)
VEXA_PUBLIC(get_set_timestamp)
VEXA_PUBLIC(get_set_timerange)
VEXA_PUBLIC(get_send)
VEXA_PUBLIC(multiget_create)
VEXA_PUBLIC(multiget_destroy)
VEXA_PUBLIC(multiget_set_table)
VEXA_PUBLIC(multiget_set_namespace)
VEXA_PUBLIC(multiget_set_row)
VEXA_PUBLIC(multiget_add_column)
VEXA_PUBLIC(multiget_set_filter)
VEXA_PUBLIC(multiget_set_num_versions)
VEXA_PUBLIC(multiget_set_timestamp)
VEXA_PUBLIC(multiget_set_timerange)
VEXA_PUBLIC(multiget_send)
