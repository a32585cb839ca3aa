/*
 * Runs one replication operation on a pool thread and hands its result to a callback. Enqueue
 * stores what is to be done and queues the handle; doWork then finds the tables, opens those the
 * operation needs, sends the request to the source's or the replica's cluster, and turns some
 * errors into codes of its own. The two sides, source_ and replica_, carry places and open tables
 * from OpenTables to the later steps, and stat_ holds a list for the callback. After a replica is
 * added or changed, the source's tablets get a schema refresh.
 */
#include "fs/client/fileclient/cc/libhbase/replication.h"

#include <cerrno>
#include <climits>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/schemarefresh.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// Results that callbacks may get besides errno values.
enum ReplError {
  // Negative, so that callbacks can tell these from errno values, which are positive.
  kSourceNotThere = -10020,
  kReplicaNotThere = -10021,
  kNoSuchUpstream = -10022,
  kNoSuchReplica = -10023,
  kNewReplicaNotThere = -10024,
  kNoSuchFamily = -10025,
  kReplicaExists = -10026,
  kUpstreamExists = -10027,
  kNotSupported = -10028,
  kSameTable = -10029,
  kSourceIsLoaded = -10030,
  kNoDirectCopy = -10035
};

constexpr char kReplicaClass[] = "VexaDB";

// A template because descriptors of replicas and of upstreams are different types with the same
// two setters.
template <typename Desc>
void SetTable(const TablePlace& place, Desc* desc) {
  desc->set_clustername(place.cluster);
  desc->set_tablepath(place.path);
}

}  // namespace

// For "/vexa/c1/vol/t" with cluster "c1", the path starts at 6 + 2 = 8 and is "/vol/t". A name
// without the prefix is kept whole as the path. "/vexa/c1" leaves no path and is refused. When
// this returns false, `place` may already have been changed.
bool FindPlace(const std::string& name, TablePlace* place) {
  constexpr std::string_view kPrefix = "/vexa/";
  if (name.empty() || name.size() >= PATH_MAX) return false;
  place->cluster = parseClusterName(name);
  if (place->cluster.empty()) return false;
  const size_t start = name.starts_with(kPrefix) ? kPrefix.size() + place->cluster.size() : 0;
  place->path = name.substr(start);
  return !place->path.empty();
}

int OpenPlace(const TablePlace& place, const VexaDBConnectionHandle& connection, int notOpen,
              OpenedTable* table) {
  int err = 0;
  table->client.reset(connectCluster(place.cluster.c_str(), {}, &err));
  if (!table->client) return notOpen;
  // Bound to this cluster's client, not to the connection's own, as the table may be in another
  // cluster. An error here is returned as it is, while a failure to connect or open becomes
  // `notOpen`.
  const AsUserOf user(connection, table->client.get());
  if (user.err()) return user.err();
  table->inode = OpenTable(*table->client, place.path, nullptr, &err);
  return table->inode ? 0 : notOpen;
}

// ---- One operation

int VexaDBReplHandle::Enqueue(VexaDBAdminHandle* admin, VDB_REPL_OP_TYPE replType, bool isOwned,
                              const char* call, Callback cb) {
  // All members are set before the handle is queued, because a pool thread may run doWork, and
  // delete an owned handle, before EnqueueHandle even returns. After a success, nothing here may
  // touch the handle.
  vdbAdmin_ = admin;
  replType_ = replType;
  isOwned_ = isOwned;
  cb_ = std::move(cb);
  trace_.Enter(TraceModule::LibHdfsApi, (param.table ? param.table : param.replica).value_or(""),
               call);
  // Comes before the queueing, or doWork could end the operation before it has begun.
  admin->BeginOperation();
  if (VexaThreadPool::EnqueueHandle(this, true, {admin->vdbConn->vexClient.get()})) return 0;
  // Takes back what was begun. An owned handle isn't deleted here: without a callback, it remains
  // the caller's.
  trace_.Leave(ENOBUFS);
  isInq_ = false;
  admin->EndOperation();
  return ENOBUFS;
}

void VexaDBReplHandle::doWork() {
  int err = OpenTables();
  const bool isList = replType_ == REPLICA_LIST || replType_ == UPSTREAM_LIST;
  // Chosen before the request is sent: the callback gets no list if the tables couldn't be opened,
  // but it does get one, along with the error, if the request failed.
  TableListResponse* const list = err || !isList ? nullptr : &stat_;
  // Only errors of the request itself are mapped. Those of OpenTables are either codes of this API
  // already or concern the user.
  if (!err) err = MapError(Run());
  // Closed now because a program may keep its descriptor long after the operation.
  source_.table.Close();
  replica_.table.Close();

  // The callback may destroy the descriptor, or use it for the next operation.
  const std::unique_ptr<VexaDBReplHandle> owned(isOwned_ ? this : nullptr);
  // Whatever is needed later is moved to locals first. Once isInq_ is false, another operation may
  // overwrite the members, and the callback may destroy them.
  VexaDBAdminHandle* const admin = vdbAdmin_;
  const Callback cb = std::move(cb_);
  trace_.Leave(err);
  isInq_ = false;
  cb(err, list);
  admin->EndOperation();
}

int VexaDBReplHandle::Failed(const char* text, int err) const {
  TRACE(LibHdfsApi, ERROR, "%s, source %s, replica %s", text, param.table.value_or("").c_str(),
        param.replica.value_or("").c_str());
  return err;
}

// Without `opens`, only the name is checked. That is enough for a table which the request merely
// mentions, so it needn't exist or be reachable.
int VexaDBReplHandle::FindTable(const std::optional<std::string>& name, bool opens,
                                const char* which, int err, Side* side) const {
  if (!name || !FindPlace(*name, &side->place)) {
    TRACE(LibHdfsApi, ERROR, "%s not valid, %s", which, name.value_or("").c_str());
    return err;
  }
  if (!opens) return 0;
  const int openErr = OpenPlace(side->place, *vdbAdmin_->vdbConn, err, &side->table);
  // Other errors come from acting as the user and aren't traced here.
  if (openErr == err) TRACE(LibHdfsApi, ERROR, "%s cannot open, %s", which, name->c_str());
  return openErr;
}

// An add opens both tables, because it asks each for attributes. A removal opens just the table
// whose list is changed, so an entry can be removed even when the table on the other side is gone.
// A list looks at one name only. Pausing, editing and the automatic set-up open the source and
// take the replica's name as it is.
int VexaDBReplHandle::OpenTables() {
  const bool isAdd = replType_ == REPLICA_ADD || replType_ == UPSTREAM_ADD;
  const bool isOnReplica = replType_ == UPSTREAM_REMOVE || replType_ == UPSTREAM_LIST;
  if (replType_ != UPSTREAM_LIST) {
    if (const int err =
            FindTable(param.table, !isOnReplica, "source table", kSourceNotThere, &source_)) {
      return err;
    }
  }
  if (replType_ != REPLICA_LIST) {
    if (const int err = FindTable(param.replica, isAdd || isOnReplica, "replica table",
                                  kReplicaNotThere, &replica_)) {
      return err;
    }
  }
  // Compared as cluster and path, so a path without a cluster equals the same path with the
  // default cluster's name in front.
  return source_.place == replica_.place
             ? Failed("Error source and replica are the same table", kSameTable)
             : 0;
}

// Here UPSTREAM_ADD counts as an operation on the replica, unlike in OpenTables, where it needs
// both sides. The user is bound to the client of the side that gets the request.
int VexaDBReplHandle::Run() {
  const bool isOnReplica =
      replType_ == UPSTREAM_ADD || replType_ == UPSTREAM_REMOVE || replType_ == UPSTREAM_LIST;
  const Side& side = isOnReplica ? replica_ : source_;
  const AsUserOf user(*vdbAdmin_->vdbConn, &side.client());
  if (user.err()) return user.err();
  return isOnReplica ? RunOnReplica() : RunOnSource();
}

// The same errno means different things for different operations: EEXIST is a known replica for
// one add and a known upstream for the other. Anything else passes unchanged, including the
// negative codes.
int VexaDBReplHandle::MapError(int err) const {
  if (err == ENOSYS) return kNotSupported;
  if (err == EEXIST && replType_ == REPLICA_ADD) return kReplicaExists;
  if (err == EEXIST && replType_ == UPSTREAM_ADD) return kUpstreamExists;
  if (err == ENOENT && replType_ == REPLICA_REMOVE) return kNoSuchReplica;
  if (err == ENOENT && replType_ == UPSTREAM_REMOVE) return kNoSuchUpstream;
  return err;
}

// ---- Requests to the source table

int VexaDBReplHandle::RunOnSource() {
  uint64_t vn = 0;
  // The result for a type that the switch doesn't handle.
  int err = EINVAL;
  TableReplicaDesc desc;
  const auto edit = [&] {
    return EditTableReplica(source_.client(), source_.fid(),
                            {replica_.place.cluster, replica_.place.path, ""}, false, desc, &vn);
  };
  switch (replType_) {
    case REPLICA_LIST:
      // Assigned as a whole, which also drops an earlier list and sets `iter` back to 0.
      stat_ = {.connection = vdbAdmin_->vdbConn, .source = source_.place};
      return ListTableReplicas(
          source_.client(), source_.fid(),
          {.wantStats = true,
           .refreshNow = param.refreshnow,
           .schemaVersion = Table::Of(*source_.table.inode).schema().version()},
          &stat_.rlistResp);
    case REPLICA_REMOVE:
      SetTable(replica_.place, &desc);
      return RemoveTableReplica(source_.client(), source_.fid(), desc);
    case REPLICA_PAUSE:
    case REPLICA_RESUME:
      desc.set_ispaused(replType_ == REPLICA_PAUSE);
      err = edit();
      break;
    case REPLICA_ADD:
      err = AddReplica(&vn);
      break;
    case SETUP_AUTO:
      err = SetUpAuto(&vn);
      break;
    case REPLICA_EDIT:
      err = EditReplica(&vn);
      break;
    default:
      break;
  }
  // Only the calls that end with `break` give a schema version to refresh to; lists and removals
  // have returned above.
  if (!err) RefreshSchemaOnAllTablets(source_.client(), source_.fid(), vn);
  return err;
}

// Acts as the user on the cluster of `side`, which may differ from the one Run has chosen. Callers
// take false as "not known" and go on without the attributes.
bool VexaDBReplHandle::ReadAttributes(const Side& side, GetTableSchemaResponse* attrs) const {
  const AsUserOf user(*vdbAdmin_->vdbConn, &side.client());
  return !user.err() && GetTableAttr(side.client(), side.fid(), false, false, attrs) == 0;
}

// Each family becomes one entry with its id in the source table. With {"a": {}, "b": {"x", "y"}},
// the first entry has no qualifiers and stands for the whole family, the second has two. With
// allowAllCf no entries are added: an edit passes the flag on separately, and other operations
// still check that the families exist.
int VexaDBReplHandle::DescribeColumns(TableReplicaDesc* desc) const {
  if (param.allowAllCf && replType_ == REPLICA_EDIT) return 0;
  SchemaCache& schemas = Table::Of(*source_.table.inode).schema();
  for (const auto& [name, qualifiers] : param.cfmap) {
    SchemaRef schema;
    const TableSchema::Family* family = nullptr;
    if (schemas.GetFamily(name, &schema, &family)) {
      return Failed("Error specified column family not in the source table", kNoSuchFamily);
    }
    if (param.allowAllCf) continue;
    Qualifier* const columns = desc->add_qualifiers();
    columns->set_family(static_cast<int32_t>(family->id));
    for (const std::string& qualifier : qualifiers) columns->add_qualifiers(qualifier);
  }
  return 0;
}

// A value of false differs from one that isn't set: `sync` = false goes into the descriptor, an
// empty `sync` doesn't.
void VexaDBReplHandle::DescribeSettings(TableReplicaDesc* desc) const {
  if (param.compress) {
    switch (*param.compress) {
      case off:
        desc->set_compressonwire(FCT_OFF);
        break;
      case lzf:
        desc->set_compressonwire(FCT_LZF);
        break;
      case lz4:
        desc->set_compressonwire(FCT_LZ4);
        break;
      case zlib:
        desc->set_compressonwire(FCT_ZLIB);
        break;
    }
  }
  if (param.encrpt) desc->set_encryptonwire(*param.encrpt);
  if (param.pause) desc->set_ispaused(*param.pause);
  if (param.throttle) desc->set_throttle(*param.throttle);
  if (param.sync) desc->set_synchronous(*param.sync);
}

int VexaDBReplHandle::AddReplica(uint64_t* schemaVersion) {
  TableReplicaDesc desc;
  desc.set_replicaclassname(kReplicaClass);
  SetTable(replica_.place, &desc);
  GetTableSchemaResponse replica, source;
  if (ReadAttributes(replica_, &replica)) desc.set_tableuuid(replica.uuid());
  // If the attributes can't be read, this check is skipped and the request is sent all the same.
  if (ReadAttributes(source_, &source) && source.attr().bulkload()) {
    return Failed("Error source table bulkload flag is true", kSourceIsLoaded);
  }
  if (const int err = DescribeColumns(&desc)) return err;
  DescribeSettings(&desc);
  ReplicaSupport support;
  return AddTableReplica(source_.client(), source_.fid(), desc, nullptr, schemaVersion, &support);
}

// Sends no uuid for the replica, as AddReplica does, because OpenTables leaves the replica closed
// for this operation.
int VexaDBReplHandle::SetUpAuto(uint64_t* schemaVersion) {
  TableReplicaDesc desc;
  desc.set_replicaclassname(kReplicaClass);
  SetTable(replica_.place, &desc);
  if (const int err = DescribeColumns(&desc)) return err;
  DescribeSettings(&desc);
  desc.set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  TableReplAutoSetupInfo setUp;
  setUp.set_multimaster(param.multimaster);
  setUp.set_useexistingreplica(param.ereplica);
  ReplicaSupport support;
  const int err =
      AddTableReplica(source_.client(), source_.fid(), desc, &setUp, schemaVersion, &support);
  // ENOSYS has to get through for MapError. Otherwise anything but DC_ENABLED gives -10035, even
  // in place of another error. The refresh is done here in that case, since RunOnSource skips it
  // after an error.
  if (err == ENOSYS || support.dcinfo == DC_ENABLED) return err;
  // It may have been set up nevertheless.
  if (!err) RefreshSchemaOnAllTablets(source_.client(), source_.fid(), *schemaVersion);
  return kNoDirectCopy;
}

int VexaDBReplHandle::EditReplica(uint64_t* schemaVersion) {
  TableReplicaDesc desc;
  if (const int err = DescribeColumns(&desc)) return err;
  DescribeSettings(&desc);
  // The entry is still found by the old place; the descriptor carries the new one. `next` is
  // closed at the end of this block, before the edit is sent.
  if (param.newreplica) {
    Side next;
    GetTableSchemaResponse attrs;
    if (const int err =
            FindTable(param.newreplica, true, "new replica", kNewReplicaNotThere, &next)) {
      return err;
    }
    if (ReadAttributes(next, &attrs)) desc.set_tableuuid(attrs.uuid());
    SetTable(next.place, &desc);
  }
  return EditTableReplica(source_.client(), source_.fid(),
                          {replica_.place.cluster, replica_.place.path, ""}, param.allowAllCf, desc,
                          schemaVersion);
}

// ---- Requests to the replica

int VexaDBReplHandle::RunOnReplica() {
  if (replType_ == UPSTREAM_LIST) {
    stat_ = {.uflag = true, .connection = vdbAdmin_->vdbConn};
    return ListTableUpstreams(replica_.client(), replica_.fid(), &stat_.ulistResp);
  }
  TableUpstreamDesc desc;
  SetTable(source_.place, &desc);
  if (replType_ == UPSTREAM_REMOVE) {
    return RemoveTableUpstream(replica_.client(), replica_.fid(), desc);
  }
  GetTableSchemaResponse source;
  if (ReadAttributes(source_, &source)) desc.set_tableuuid(source.uuid());
  uint64_t vn;
  return AddTableUpstream(replica_.client(), replica_.fid(), desc, &vn);
}

}  // namespace vexa::db
