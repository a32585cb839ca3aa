// Tables and their column families in the C table API.

#include "fs/client/fileclient/cc/tables/dbclient/admin.h"

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/config/table_mapping.h"
#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// Answers the table calls of an admin handle and keeps the column family descriptors that callers
// fill in. A table call other than expire goes through OnTable, which checks the arguments, turns
// the name into a path, switches to the connection's user and then runs a lambda; OnOpenTable adds
// the lookup of the open table. Descriptors are plain heap objects that collect settings until a
// create, add or modify reads them. Admin handles share ownership of their connection and end on
// the thread pool, after their last operation.
constexpr int kNo = -10001;  // the answer to a question about a table

// What an hb_columndesc points to. The caller owns it from vdb_coldesc_create to
// vdb_coldesc_destroy; table calls read it and leave it in place, so one descriptor can serve
// several tables.
struct VexaDBColDescHandle {
  std::string familyName;
  ColumnFamilyAttr schFamily;
};

// One call for a table.
struct TableCall {
  // Both pointers are borrowed: the admin handle holds the reference that keeps the connection and
  // its client alive. They stay null until Begin has succeeded.
  VexaDBConnectionHandle* connection = nullptr;
  VexClient* client = nullptr;
  std::string path;

  // Fills the fields last, after the checks, so a call that returns an error has no connection to
  // work with and must not be used further. A name that maps to no path gives EINVAL.
  int Begin(hb_admin_t admin, const char* tableName) {
    if (const int err = FaultOfRequest()) return err;
    if (const int err =
            FirstFault({{!admin, "admin handle is NULL"}, {!tableName, "tableName is NULL"}})) {
      return err;
    }
    std::optional<std::string> found = getTablePath(tableName);
    if (!found) {
      TRACE(LibHdfsApi, ERROR, "Table %s could not be interpretted as Vexa Table", tableName);
      return EINVAL;
    }
    path = *std::move(found);
    connection = static_cast<VexaDBAdminHandle*>(admin)->vdbConn.get();
    client = connection->vexClient.get();
    return 0;
  }

  // Hands err back unchanged, so that a caller can trace and return in one statement. The change
  // is a verb for the message, as in "Failed to create column family".
  int ToldOfFamily(const char* change, int err) const {
    if (err) {
      TRACE(LibHdfsApi, ERROR, "Failed to %s column family on table %s, err: %s(%d)", change,
            path.c_str(), STRERROR(err), err);
    }
    return err;
  }
};

// Begins a call, and runs it as the connection's user.
template <typename Do>
int OnTable(hb_admin_t admin, const char* tableName, Do run,
            const char* name = __builtin_FUNCTION()) {
  // As a default argument, __builtin_FUNCTION() is evaluated where OnTable is called, so the trace
  // names the API function, such as vdb_admin_table_exists, and not this helper.
  const CallTrace trace(TraceModule::LibHdfsApi, tableName, name);
  TableCall call;
  if (const int err = call.Begin(admin, tableName)) return Result(err);
  // Has to live until run has returned, since the requests in run are made as the user it sets. If
  // the switch fails, run is skipped and the error of the switch is the answer.
  const AsUserOf user(*call.connection);
  return Result(user.err() ? user.err() : run(call));
}

// The same, with the table opened.
template <typename Do>
int OnOpenTable(hb_admin_t admin, const char* tableName, Do run,
                const char* name = __builtin_FUNCTION()) {
  // Runs inside OnTable, thus after the switch of user. The local TableRef keeps the inode
  // referenced while run works on the Table that belongs to it.
  const auto open = [&](TableCall& call) {
    TableRef table;
    const int err = call.connection->tables.getVexaTableInode(call.path, &table);
    return err ? err : run(Table::Of(*table->inode));
  };
  // The name is passed on by hand; left to its default it would read as OnOpenTable in the trace.
  return OnTable(admin, tableName, open, name);
}

// Expects a family that the API function has already checked for null.
int AddFamily(const TableCall& call, const Fid& table, hb_columndesc family) {
  const auto* const added = static_cast<VexaDBColDescHandle*>(family);
  return CreateColumnFamily(*call.client, table, added->familyName, added->schFamily, nullptr);
}

// Fails when there is something else than a table at the path.
int FindTable(const TableCall& call, Fid* fid) {
  int err = 0;
  // A null reference comes with the reason in err, and then *fid is left as it was. Callers look
  // at the error before they use the fid.
  const InodeRef table = OpenTable(*call.client, call.path, nullptr, &err);
  if (table) *fid = table->primaryFid();
  return err;
}

// Creates the table, or takes the one that is already there, and then adds the families one by one
// under its fid. A failure halfway undoes nothing: the table and the families added before it
// stay.
int CreateTable(const TableCall& call, const hb_columndesc* families, size_t numFamilies) {
  Fid fid;
  int err = apiCommonCreateTable(*call.client, call.path, {.mode = 0644}, {}, &fid, nullptr);
  // An existing table is no failure yet. Its fid is needed to add the families, and the create
  // call did not deliver one.
  if (err == EEXIST) {
    err = FindTable(call, &fid);
    if (err == EINVAL) err = EEXIST;  // a file or directory has the name
  }
  if (err) {
    TRACE(LibHdfsApi, ERROR, "CreateTable failed with error: %s(%d) for table %s", STRERROR(err),
          err, call.path.c_str());
    return err;
  }
  for (size_t i = 0; i < numFamilies; ++i) {
    err = AddFamily(call, fid, families[i]);
    // A family that exists already does not end the loop, so the ones after it are still tried.
    // Another error stops at once.
    if (err && err != EEXIST) return call.ToldOfFamily("create", err);
  }
  return err;
}

// Gives the setters the part of the descriptor they write to. The protobuf accessor creates that
// message on first use, and it remains owned by the descriptor. For a null handle the fault is
// traced here and the setters turn the null into EINVAL.
SchemaFamily* Settings(hb_columndesc family) {
  if (FirstFault({{!family, "column descriptor handle is NULL"}})) return nullptr;
  return static_cast<VexaDBColDescHandle*>(family)->schFamily.mutable_schfamily();
}

}  // namespace

// The count lets vdb_connection_destroy warn about admins that are left; doWork takes it back.
VexaDBAdminHandle::VexaDBAdminHandle(ConnectionRef connection) : vdbConn(std::move(connection)) {
  ++vdbConn->numAdmins;
}

// The atomic exchange lets one caller through, and a second destroy ends in a trace. The callback
// has to be stored before EndOperation, which may hand the handle to a pool thread that reads it
// right away.
void VexaDBAdminHandle::Destroy(hb_admin_disconnection_cb cb, void* userContext) {
  if (isDestroyed_.exchange(true)) return TraceSecondDestroy();
  disconnectCb_ = cb;
  disconnectContext_ = userContext;
  EndOperation();
}

// Whoever brings the count to zero queues the handle for doWork. The false asks the pool to take
// it even when the queue is full, as nobody would be left to try again.
void VexaDBAdminHandle::EndOperation() {
  if (--numOutstanding_ == 0) VexaThreadPool::EnqueueHandle(this, false);
}

// The last step, on a pool thread. The callback still gets a valid handle, because the delete
// follows it; the delete also drops the reference to the connection, which may be the last one.
void VexaDBAdminHandle::doWork() {
  --vdbConn->numAdmins;
  fs::WriteTraces();
  if (disconnectCb_) disconnectCb_(0, this, disconnectContext_);
  delete this;
}

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

// The connection handle points to a ConnectionRef, and copying that adds a reference. The admin
// can therefore outlive the caller's connection handle.
int32_t vexa::db::vdb_admin_create(hb_connection_t connection, hb_admin_t* admin_ptr) {
  if (const int err = FirstFault(
          {{!connection, "connection handle is NULL"}, {!admin_ptr, "admin pointer is NULL"}})) {
    return err;
  }
  *admin_ptr = new VexaDBAdminHandle(*static_cast<ConnectionRef*>(connection));
  return 0;
}

// In a forked copy the error is returned and the callback is not called. A null admin is told to
// the callback instead, and the function returns 0. The callback may be null here, unlike in
// vdb_client_destroy.
int32_t vexa::db::vdb_admin_destroy(hb_admin_t admin, hb_admin_disconnection_cb cb, void* extra) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (const int err = FaultOfRequest()) return Result(err);
  if (const int err = FirstFault({{!admin, "admin handle is NULL"}})) {
    if (cb) cb(err, nullptr, extra);
    return 0;
  }
  static_cast<VexaDBAdminHandle*>(admin)->Destroy(cb, extra);
  return 0;
}

// ---- Tables

int32_t vexa::db::vdb_admin_table_exists(hb_admin_t admin, const char*, const char* table_name) {
  // A lookup of the path is enough for the answer, so the table is not opened: 0 when the lookup
  // succeeds, else its error.
  return OnTable(admin, table_name, [](TableCall& call) {
    return lookupattr(call.client, call.path, nullptr, nullptr);
  });
}

int32_t vexa::db::vdb_admin_table_create(hb_admin_t admin, const char*, const char* table_name,
                                         const hb_columndesc* families, size_t num_families) {
  // All descriptors are checked before the table is touched. With {a, null} the call gives EINVAL
  // and creates nothing, where a check inside CreateTable's loop would leave a table with family
  // a.
  for (size_t i = 0; i < num_families; ++i) {
    if (const int err =
            FirstFault({{!families || !families[i], "column descriptor handle is NULL"}})) {
      return err;
    }
  }
  return OnTable(admin, table_name,
                 [&](TableCall& call) { return CreateTable(call, families, num_families); });
}

int32_t vexa::db::vdb_admin_table_delete(hb_admin_t admin, const char*, const char* table_name) {
  return OnTable(admin, table_name, [](TableCall& call) {
    // Expired before the removal and whatever its outcome, so a failed delete costs this
    // connection its entry too.
    call.connection->tables.expireTable(call.path);
    return fs::remove(call.client, call.path, false);
  });
}

// Concerns the connection's own tables alone, so it needs Begin for the path but no switch of
// user.
int32_t vexa::db::vdb_admin_table_expire(hb_admin_t admin, const char*, const char* table_name) {
  TableCall call;
  const int err = call.Begin(admin, table_name);
  if (!err) call.connection->tables.expireTable(call.path);
  return err;
}

int32_t vexa::db::vdb_admin_table_add_column_family(hb_admin_t admin, const char*,
                                                    const char* table_name, hb_columndesc family) {
  if (const int err = FirstFault({{!family, "column descriptor handle is NULL"}})) return err;
  return OnTable(admin, table_name, [&](TableCall& call) {
    // The families are about to change, so the connection should not go on with the entry it has.
    // FindTable below opens the table by its path and not through that entry.
    call.connection->tables.expireTable(call.path);
    Fid fid;
    int err = FindTable(call, &fid);
    if (!err) err = AddFamily(call, fid, family);
    return call.ToldOfFamily("create", err);
  });
}

int32_t vexa::db::vdb_admin_table_modify_column_family(hb_admin_t admin, const char*,
                                                       const char* table_name,
                                                       hb_columndesc family) {
  if (const int err = FirstFault({{!family, "column descriptor handle is NULL"}})) return err;
  return OnTable(admin, table_name, [&](TableCall& call) {
    call.connection->tables.expireTable(call.path);
    Fid fid;
    int err = FindTable(call, &fid);
    const auto* const changed = static_cast<VexaDBColDescHandle*>(family);
    // The name in the descriptor picks the family and schFamily carries the settings for it. A
    // failed FindTable skips this and is traced as a failed modify.
    if (!err) {
      err = ModifyColumnFamily(*call.client, fid, changed->familyName, changed->schFamily,
                               SPOP_NONE, nullptr);
    }
    return call.ToldOfFamily("modify", err);
  });
}

// Three kinds of answer: 0 for yes, kNo for a table that is disabled, and another value when the
// table could not be opened.
int32_t vexa::db::vdb_admin_table_enabled(hb_admin_t admin, const char*, const char* table_name) {
  return OnOpenTable(admin, table_name, [](Table& table) { return table.isEnabled ? 0 : kNo; });
}

// Sets a flag on the Table object of the opened inode; no request is sent to change it. This is
// the flag that vdb_admin_table_enabled reads.
static int SetEnabled(hb_admin_t admin, const char* tableName, bool isEnabled,
                      const char* name = __builtin_FUNCTION()) {
  const auto set = [&](Table& table) {
    table.isEnabled = isEnabled;
    return 0;
  };
  return OnOpenTable(admin, tableName, set, name);
}

int32_t vexa::db::vdb_admin_table_enable(hb_admin_t admin, const char*, const char* table_name) {
  return SetEnabled(admin, table_name, true);
}

int32_t vexa::db::vdb_admin_table_disable(hb_admin_t admin, const char*, const char* table_name) {
  return SetEnabled(admin, table_name, false);
}

int32_t vexa::db::vdb_admin_table_isolt(hb_admin_t admin, const char*, const char* table_name) {
  return OnOpenTable(admin, table_name, [](Table& table) {
    SchemaRef schema;
    // The schema has to be fetched first, and its error must not be mistaken for kNo.
    if (const int err = GetSchema(&table, &schema)) return err;
    return schema->isOLT ? 0 : kNo;
  });
}

// ---- Column families

int32_t vexa::db::vdb_coldesc_create(const byte_t* family, size_t family_len,
                                     hb_columndesc* col_desc) {
  // The name comes with a length and is copied, so it needs no terminator and the caller may reuse
  // the buffer afterwards.
  if (const int err = FirstFault({{!family, "family name is NULL"},
                                  {!family_len, "family name len is 0"},
                                  {!col_desc, "column descriptor handle pointer is NULL"}})) {
    return err;
  }
  *col_desc =
      new VexaDBColDescHandle{std::string(reinterpret_cast<const char*>(family), family_len), {}};
  return 0;
}

int32_t vexa::db::vdb_coldesc_destroy(hb_columndesc col_desc) {
  if (const int err = FirstFault({{!col_desc, "column descriptor handle is NULL"}})) return err;
  delete static_cast<VexaDBColDescHandle*>(col_desc);
  return 0;
}

// The number goes into the descriptor unchecked and reaches a table with the next create, add or
// modify that uses the descriptor.
int32_t vexa::db::vdb_coldesc_set_maxversions(hb_columndesc col_desc, int32_t max_versions) {
  SchemaFamily* const settings = Settings(col_desc);
  if (settings) settings->set_maxversions(max_versions);
  return settings ? 0 : EINVAL;
}

int32_t vexa::db::vdb_coldesc_set_minversions(hb_columndesc col_desc, int32_t min_versions) {
  SchemaFamily* const settings = Settings(col_desc);
  if (settings) settings->set_minversions(min_versions);
  return settings ? 0 : EINVAL;
}

int32_t vexa::db::vdb_coldesc_set_ttl(hb_columndesc col_desc, int32_t ttl) {
  SchemaFamily* const settings = Settings(col_desc);
  // Widened before the multiplication: a ttl of 2592000 becomes 2592000000, which is more than an
  // int32_t can hold.
  if (settings) settings->set_ttl(int64_t{ttl} * 1000);
  return settings ? 0 : EINVAL;
}

int32_t vexa::db::vdb_coldesc_set_inmemory(hb_columndesc col_desc, int32_t inmemory) {
  SchemaFamily* const settings = Settings(col_desc);
  // Every value but 0 counts as true, so 2 and -1 switch it on as well.
  if (settings) settings->set_inmemory(inmemory != 0);
  return settings ? 0 : EINVAL;
}

VEXA_PUBLIC(admin_create)
VEXA_PUBLIC(admin_destroy)
VEXA_PUBLIC(admin_table_exists)
VEXA_PUBLIC(admin_table_create)
VEXA_PUBLIC(admin_table_delete)
VEXA_PUBLIC(admin_table_add_column_family)
VEXA_PUBLIC(admin_table_modify_column_family)
VEXA_PUBLIC(admin_table_enabled)
VEXA_PUBLIC(admin_table_enable)
VEXA_PUBLIC(admin_table_disable)
VEXA_PUBLIC(coldesc_create)
VEXA_PUBLIC(coldesc_destroy)
VEXA_PUBLIC(coldesc_set_maxversions)
VEXA_PUBLIC(coldesc_set_minversions)
VEXA_PUBLIC(coldesc_set_ttl)
VEXA_PUBLIC(coldesc_set_inmemory)
