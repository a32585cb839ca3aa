// Replicas receive a table's changes. They are other tables, secondary indexes or topics, all
// described by a TableReplicaDesc. Upstreams are tables whose changes this table receives.
//
// The functions wait and act for the thread's user. They return 0 or an error. EINVAL also means
// that there are too many (64). After a change that returns a schema version, call
// RefreshSchemaOnAllTablets (schemarefresh.h).
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class TableActivity;
class TableReplAutoSetupInfo;
class TableReplicaDesc;
class TableReplicaListResponse;
class TableUpstreamDesc;
class TableUpstreamListResponse;
enum ChangelogInfo : int;
enum DirectCopyInfo : int;
enum SIInfo : int;

// ---- Replicas

// What the servers support for each kind of replica. Callers report the field for the kind that
// they asked for.
struct ReplicaSupport {
  DirectCopyInfo dcinfo{};
  ChangelogInfo cloginfo{};
  SIInfo siinfo{};
};

// `ainfo`: how to set up the replica if it doesn't exist yet; may be null. `support` is filled even
// after a failure.
int AddTableReplica(VexClient& client, const Fid& table, const TableReplicaDesc& desc,
                    const TableReplAutoSetupInfo* ainfo, uint64_t* vn, ReplicaSupport* support);

struct ReplicaName {
  std::string cluster;
  std::string path;
  std::string topic;  // for a topic; otherwise empty
};
int EditTableReplica(VexClient& client, const Fid& table, const ReplicaName& name, bool allowAllCfs,
                     const TableReplicaDesc& desc, uint64_t* vn);
int RemoveTableReplica(VexClient& client, const Fid& table, const TableReplicaDesc& desc);

struct ReplicaListOptions {
  bool getSindexes = false;              // indexes instead of replicas
  bool skipFieldsReadPermCheck = false;  // include indexes of fields that the user can't read
  bool getCompactInfo = false;
  bool wantStats = false;   // how far they are behind, according to the table's own server
  bool refreshNow = false;  // ... and according to all servers with parts of the table
  uint64_t schemaVersion = 0;
};
// Lists of indexes without statistics are cached while the table is open. When only the statistics
// fail, there is an error and still a list.
int ListTableReplicas(VexClient& client, const Fid& table, const ReplicaListOptions& options,
                      TableReplicaListResponse* reply);

// Adds up the statistics of all servers except the one with the table's own container.
// The code is in replicationstats.cc.
int GetTableReplicationStats(VexClient& client, const Fid& table, TableActivity* report);

// ---- Upstreams

int ListTableUpstreams(VexClient& client, const Fid& table, TableUpstreamListResponse* reply);
// Also tells the table's servers about the new schema.
int AddTableUpstream(VexClient& client, const Fid& table, const TableUpstreamDesc& desc,
                     uint64_t* vn);
int RemoveTableUpstream(VexClient& client, const Fid& table, const TableUpstreamDesc& desc);

}  // namespace vexa::fs
