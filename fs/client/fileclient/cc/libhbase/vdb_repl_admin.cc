// Requests about replicas and upstreams, and the lists that they return.

#include <cerrno>
#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/libhbase/replication.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// Queues requests about replicas and upstreams and reports their results through the program's
// callback. Adding, setting up and editing use the program's descriptor; the other requests copy
// the names into a handle of their own. What FaultOfRequest finds is returned directly, but later
// errors go to the callback before the function returns, and it still returns 0. Lists reach the
// callback as an iterator, from which vdb_repl_list_next_desc makes one descriptor at a time.
constexpr int kStillUnderWay = -10031, kNoMultimaster = -10034;

// Logs the reason and passes the code through, so that callers can assign it in one step.
int Failed(const char* text, int err) {
  TRACE(LibHdfsApi, ERROR, "%s", text);
  return err;
}

// Sends a request with the program's descriptor.
int SendDescribed(VDB_REPL_OP_TYPE replType, const char* unfinished, hb_admin_t admin,
                  hb_repl_desc_t rp, hb_repl_add_replica_cb cb, void* extra,
                  const char* name = __builtin_FUNCTION()) {
  // Has to come first: all later errors are reported by calling `cb`, which must exist by then.
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  auto* const handle = static_cast<VexaDBReplHandle*>(rp);
  int err = FirstFault({{!admin, "admin handle is NULL"}, {!rp, "replication handle is NULL"}});
  if (!err) {
    const VexaDBReplParam& param = handle->param;
    err = FirstFault(
        {{!param.table, "src table is NULL"}, {!param.replica, "replica table is NULL"}});
    if (!err && replType == SETUP_AUTO && param.multimaster && param.ereplica) {
      err =
          Failed("cannot use multi-master option with pre-existing replica table", kNoMultimaster);
    }
  }
  // The last check before queueing, so that a request refused above doesn't leave the descriptor
  // taken. It fails while an earlier request still holds the descriptor.
  if (!err && !handle->Take()) err = Failed(unfinished, kStillUnderWay);
  if (!err) {
    // The callback gets `admin`, `rp` and `extra` as plain pointers, so the program has to keep
    // both handles until it has run.
    err =
        handle->Enqueue(static_cast<VexaDBAdminHandle*>(admin), replType, false, name,
                        [=](int32_t result, TableListResponse*) { cb(result, admin, rp, extra); });
  }
  // Relies on Enqueue not calling back when it returns an error; otherwise the program would be
  // told twice.
  if (err) cb(err, admin, rp, extra);
  return 0;
}

// Sends a request with a descriptor of its own.
int SendNamed(VDB_REPL_OP_TYPE replType, hb_admin_t admin, const char* src, const char* replica,
              bool refresh, const VexaDBReplHandle::Callback& cb,
              const char* name = __builtin_FUNCTION()) {
  // A list of replicas needs only the source, a list of upstreams only the replica, and other
  // requests need both. Errors are returned without calling `cb`, so the caller has to report
  // them.
  if (const int err =
          FirstFault({{!admin, "admin handle is NULL"},
                      {!src && replType != UPSTREAM_LIST, "source table is NULL"},
                      {!replica && replType != REPLICA_LIST, "replica table is NULL"}})) {
    return err;
  }
  auto handle = std::make_unique<VexaDBReplHandle>();
  if (src) handle->param.table = src;
  if (replica) handle->param.replica = replica;
  handle->param.refreshnow = refresh;
  const int err = handle->Enqueue(static_cast<VexaDBAdminHandle*>(admin), replType, true, name, cb);
  // Once queued, the handle is no longer freed here. After an error the unique_ptr still does it.
  if (!err) handle.release();
  return err;
}

// `name` has to be passed on: as a default argument, __builtin_FUNCTION() gives the function
// containing the call, which would be SendNames instead of the public one.
int SendNames(VDB_REPL_OP_TYPE replType, hb_admin_t admin, const char* src, const char* replica,
              hb_repl_add_upstream_cb cb, void* extra, const char* name = __builtin_FUNCTION()) {
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  // Gives back the program's own pointers, not the handle's copies, so the texts must still exist
  // if the callback reads them.
  const auto tell = [=](int32_t result, TableListResponse*) {
    cb(result, admin, src, replica, extra);
  };
  if (const int err = SendNamed(replType, admin, src, replica, false, tell, name)) {
    tell(err, nullptr);
  }
  return 0;
}

}  // namespace

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

int32_t vexa::db::vdb_admin_repl_add_replica(hb_admin_t admin, hb_repl_desc_t rp,
                                             hb_repl_add_replica_cb cb, void* extra) {
  return SendDescribed(REPLICA_ADD, "add replica not finished", admin, rp, cb, extra);
}
int32_t vexa::db::vdb_admin_repl_auto_setup(hb_admin_t admin, hb_repl_desc_t rp,
                                            hb_repl_auto_setup_cb cb, void* extra) {
  return SendDescribed(SETUP_AUTO, "replication autosetup not finished", admin, rp, cb, extra);
}
int32_t vexa::db::vdb_admin_repl_edit_replica(hb_admin_t admin, hb_repl_desc_t rp,
                                              hb_repl_edit_replica_cb cb, void* extra) {
  return SendDescribed(REPLICA_EDIT, "edit replica not finished", admin, rp, cb, extra);
}

// This and the next four have callbacks of the same signature, which lets SendNames serve them
// all.
int32_t vexa::db::vdb_admin_repl_add_upstream(hb_admin_t admin, const char* src,
                                              const char* replica, hb_repl_add_upstream_cb cb,
                                              void* extra) {
  return SendNames(UPSTREAM_ADD, admin, src, replica, cb, extra);
}
int32_t vexa::db::vdb_admin_repl_remove_replica(hb_admin_t admin, const char* src,
                                                const char* replica, hb_repl_remove_replica_cb cb,
                                                void* extra) {
  return SendNames(REPLICA_REMOVE, admin, src, replica, cb, extra);
}
int32_t vexa::db::vdb_admin_repl_remove_upstream(hb_admin_t admin, const char* src,
                                                 const char* replica, hb_repl_remove_upstream_cb cb,
                                                 void* extra) {
  return SendNames(UPSTREAM_REMOVE, admin, src, replica, cb, extra);
}
int32_t vexa::db::vdb_admin_repl_pause_replica(hb_admin_t admin, const char* src,
                                               const char* replica, hb_repl_pause_replica_cb cb,
                                               void* extra) {
  return SendNames(REPLICA_PAUSE, admin, src, replica, cb, extra);
}
int32_t vexa::db::vdb_admin_repl_resume_replica(hb_admin_t admin, const char* src,
                                                const char* replica, hb_repl_resume_replica_cb cb,
                                                void* extra) {
  return SendNames(REPLICA_RESUME, admin, src, replica, cb, extra);
}

// ---- Lists

int32_t vexa::db::vdb_admin_repl_list_replica(hb_admin_t admin, const char* src, bool refresh,
                                              hb_repl_list_replica_cb cb, void* extra) {
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  const auto tell = [=](int32_t result, TableListResponse* list) {
    cb(result, admin, src, list, refresh, extra);
  };
  // After an error the list is null, so callbacks have to look at the result first.
  if (const int err = SendNamed(REPLICA_LIST, admin, src, nullptr, refresh, tell)) {
    tell(err, nullptr);
  }
  return 0;
}

int32_t vexa::db::vdb_admin_repl_list_upstream(hb_admin_t admin, const char* replica,
                                               hb_repl_list_upstream_cb cb, void* extra) {
  if (const int err = FaultOfRequest(cb != nullptr)) return err;
  const auto tell = [=](int32_t result, TableListResponse* list) {
    cb(result, admin, replica, list, extra);
  };
  if (const int err = SendNamed(UPSTREAM_LIST, admin, nullptr, replica, false, tell)) {
    tell(err, nullptr);
  }
  return 0;
}

// To be called until `*desc` is null; the end of the list also returns 0. The position is kept in
// the list, so it can be walked only once. The caller frees each descriptor.
int32_t vexa::db::vdb_repl_list_next_desc(hb_repl_desc_iter_t it, hb_repl_desc_t* desc) {
  auto& list = *static_cast<TableListResponse*>(it);
  const int count = list.uflag ? list.ulistResp.upstreams_size() : list.rlistResp.replicas_size();
  *desc = nullptr;
  if (list.iter == count) return 0;
  // Connection and source go along because vdb_repl_get_columns may have to open the source table.
  TableDesc listed = {.uflag = list.uflag, .connection = list.connection, .source = list.source};
  if (list.uflag) {
    listed.udesc = list.ulistResp.upstreams(list.iter);
  } else {
    listed.desc = list.rlistResp.replicas(list.iter);
    // Matched by index, not by position: the replica with idx 7 gets the status with replicaidx 7,
    // wherever it stands. Without a match the status stays empty.
    for (const TableReplicaStatus& status : list.rlistResp.replicastatus()) {
      if (status.replicaidx() == listed.desc.idx()) listed.status = status;
    }
  }
  ++list.iter;
  *desc = new VexaDBReplHandle(std::move(listed));
  return 0;
}

VEXA_PUBLIC(admin_repl_add_replica)
VEXA_PUBLIC(admin_repl_auto_setup)
VEXA_PUBLIC(admin_repl_edit_replica)
VEXA_PUBLIC(admin_repl_add_upstream)
VEXA_PUBLIC(admin_repl_remove_replica)
VEXA_PUBLIC(admin_repl_remove_upstream)
VEXA_PUBLIC(admin_repl_pause_replica)
VEXA_PUBLIC(admin_repl_resume_replica)
VEXA_PUBLIC(admin_repl_list_replica)
VEXA_PUBLIC(admin_repl_list_upstream)
VEXA_PUBLIC_AS(repl_next_desc, repl_list_next_desc)
