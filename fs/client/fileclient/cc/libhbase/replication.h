// Replication of tables for the C table API: descriptors of replicas, and operations on them.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/common/calltrace.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::db {

enum VDB_REPL_OP_TYPE {
  REPLICA_ADD,
  UPSTREAM_ADD,
  REPLICA_REMOVE,
  UPSTREAM_REMOVE,
  REPLICA_PAUSE,
  REPLICA_RESUME,
  REPLICA_EDIT,
  REPLICA_LIST,
  UPSTREAM_LIST,
  SETUP_AUTO
};

// A table: its cluster, and its path there.
struct TablePlace {
  std::string cluster, path;
  bool operator==(const TablePlace&) const = default;
};
// "/vexa/CLUSTER/PATH", or a path in the default cluster. False for anything else.
bool FindPlace(const std::string& name, TablePlace* place);

struct OpenedTable {
  fs::ClientUse client;  // must be released last
  fs::InodeRef inode;

  void Close() {
    inode.reset();
    client.reset();
  }
};
// Opens the table as the connection's user. Waits for servers. 0, an error when the user may not do
// that, or `notOpen`.
int OpenPlace(const TablePlace& place, const VexaDBConnectionHandle& connection, int notOpen,
              OpenedTable* table);

// What the program has set. The rest isn't sent.
struct VexaDBReplParam {
  std::optional<std::string> table, replica, newreplica;
  std::optional<bool> pause, sync, throttle, encrpt;
  std::optional<hb_compression_type_t> compress;
  bool multimaster = false, ereplica = false;  // for an automatic set-up
  bool refreshnow = false;                     // for a list
  bool allowAllCf = false;
  std::map<std::string, std::set<std::string>> cfmap;  // families and their qualifiers; none: all
};

// A list of replicas or upstreams, and how far the program has read it.
struct TableListResponse {
  bool uflag = false;  // lists upstreams, not replicas
  ConnectionRef connection = {};
  TablePlace source = {};  // the table that has these replicas
  fs::TableReplicaListResponse rlistResp = {};
  fs::TableUpstreamListResponse ulistResp = {};
  int iter = 0;
};

// An entry of such a list.
struct TableDesc {
  bool uflag = false;
  ConnectionRef connection = {};
  TablePlace source = {};
  fs::TableReplicaDesc desc = {};
  fs::TableReplicaStatus status = {};
  fs::TableUpstreamDesc udesc = {};
};

// One column of a descriptor, which owns the texts.
struct FamQual {
  const std::string* fam;
  const std::string* qual;  // null: the whole family
};

// A program's descriptor of a replica to be set up, the descriptor of a listed replica, or an
// operation that needs neither and that the program doesn't see. Only one thread at a time uses it:
// the program's, or the one that runs the operation.
class VexaDBReplHandle final : public fs::ClientAsyncHandle {
 public:
  // Called once, with the result and the list, if any. It may destroy the program's descriptor.
  using Callback = std::function<void(int32_t err, TableListResponse* list)>;

  VexaDBReplHandle() = default;
  explicit VexaDBReplHandle(TableDesc listed) : tdc(std::move(listed)) {}

  // False while an operation is under way.
  bool Take() { return !isInq_.exchange(true); }
  // To be called after Take. With `isOwned`, the handle is deleted after the callback. `call`: name
  // of the program's call, for traces. ENOBUFS: the operation was refused, and there is no
  // callback.
  int Enqueue(VexaDBAdminHandle* admin, VDB_REPL_OP_TYPE replType, bool isOwned, const char* call,
              Callback cb);
  void doWork() override;

  VexaDBReplParam param;
  const std::optional<TableDesc> tdc;  // for a listed replica or upstream

  // Texts and columns to which the getters refer.
  std::set<std::string> famqualset;
  std::vector<FamQual> cfList;
  std::vector<hb_repl_column_t> cfhList;
  std::string table, uuid;

 private:
  // The table on one side of the operation.
  struct Side {
    TablePlace place;
    OpenedTable table;
    fs::VexClient& client() const { return *table.client; }
    const fs::Fid& fid() const { return table.inode->primaryFid(); }
  };

  int Run();
  int OpenTables();
  int FindTable(const std::optional<std::string>& name, bool opens, const char* which, int err,
                Side* side) const;
  int RunOnSource();
  int RunOnReplica();
  int MapError(int err) const;

  int AddReplica(uint64_t* schemaVersion);
  int SetUpAuto(uint64_t* schemaVersion);
  int EditReplica(uint64_t* schemaVersion);
  // Adds the families and their qualifiers. -10025 when the source table lacks one.
  int DescribeColumns(fs::TableReplicaDesc* desc) const;
  void DescribeSettings(fs::TableReplicaDesc* desc) const;
  // False when the table's server doesn't answer.
  bool ReadAttributes(const Side& side, fs::GetTableSchemaResponse* attrs) const;

  // Traces the text and the tables. Returns `err`.
  int Failed(const char* text, int err) const;

  std::atomic<bool> isInq_{false};
  fs::AsyncCallTrace trace_;
  bool isOwned_ = false;
  VexaDBAdminHandle* vdbAdmin_ = nullptr;
  VDB_REPL_OP_TYPE replType_{};
  Callback cb_;
  // Set while it runs.
  Side source_, replica_;
  TableListResponse stat_;
};

}  // namespace vexa::db
