// What gets a table's changes: other tables, secondary indexes and topics, all described by a
// TableReplicaDesc. And upstreams, the tables whose changes it gets.
//
// The functions wait and act for the thread's user. They return 0 or an error. EINVAL also means
// that there are too many (64). A change that gives a schema version has to be followed by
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

// What the servers can do for a replica of each kind. Callers report the one that they asked for.
struct ReplicaSupport {
  DirectCopyInfo dcinfo{};
  ChangelogInfo cloginfo{};
  SIInfo siinfo{};
};

// `ainfo`: how to set the replica up when there is none yet; may be null. `support` is filled
// whatever comes back.
int AddTableReplica(VexClient& client, const Fid& table, const TableReplicaDesc& desc,
                    const TableReplAutoSetupInfo* ainfo, uint64_t* vn, ReplicaSupport* support);

struct ReplicaName {
  std::string cluster;
  std::string path;
  std::string topic;  // of a topic; else empty
};
int EditTableReplica(VexClient& client, const Fid& table, const ReplicaName& name, bool allowAllCfs,
                     const TableReplicaDesc& desc, uint64_t* vn);
int RemoveTableReplica(VexClient& client, const Fid& table, const TableReplicaDesc& desc);

struct ReplicaListOptions {
  bool getSindexes = false;              // indexes, not replicas
  bool skipFieldsReadPermCheck = false;  // also indexes of fields that the user can't read
  bool getCompactInfo = false;
  bool wantStats = false;   // how far they are behind, as the table's own server knows it
  bool refreshNow = false;  // ... and as all servers with parts of the table know it
  uint64_t schemaVersion = 0;
};
// Indexes without statistics are remembered while the table is open. When only the statistics fail,
// the error comes with a list.
int ListTableReplicas(VexClient& client, const Fid& table, const ReplicaListOptions& options,
                      TableReplicaListResponse* reply);

// The sum of what the other servers know: all but the one with the table's own container.
int GetTableReplicationStats(VexClient& client, const Fid& table, TableActivity* report);

// ---- Upstreams

int ListTableUpstreams(VexClient& client, const Fid& table, TableUpstreamListResponse* reply);
// Also tells the table's servers of the new schema.
int AddTableUpstream(VexClient& client, const Fid& table, const TableUpstreamDesc& desc,
                     uint64_t* vn);
int RemoveTableUpstream(VexClient& client, const Fid& table, const TableUpstreamDesc& desc);

}  // namespace vexa::fs
