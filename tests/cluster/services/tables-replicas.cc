// Replicas of tables, and indexes. The cluster only keeps the lists, and always reports that the
// replicas have everything.
#include <algorithm>
#include <cerrno>
#include <chrono>

#include "tests/cluster/services/tables.h"

namespace vexa::cluster {
namespace {

constexpr size_t kMostReplicas = 64;

int64_t NowMs() {
  using std::chrono::milliseconds;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<milliseconds>(now).count();
}

// Whether both describe the same table, topic or index.
bool SameReplica(const fs::TableReplicaDesc& a, const fs::TableReplicaDesc& b) {
  if (a.has_siinfo() != b.has_siinfo()) return false;
  if (a.has_idx() && b.has_idx() && a.idx() == b.idx()) return true;
  return a.clustername() == b.clustername() && a.tablepath() == b.tablepath() &&
         a.topicname() == b.topicname() && a.indexedfields() == b.indexedfields();
}

bool SameUpstream(const fs::TableUpstreamDesc& a, const fs::TableUpstreamDesc& b) {
  return a.has_tableuuid() && b.has_tableuuid()
             ? a.tableuuid() == b.tableuuid()
             : a.clustername() == b.clustername() && a.tablepath() == b.tablepath();
}

void DescribeProgress(const fs::TableReplicaDesc& replica, fs::TableReplicaStatus* status) {
  status->set_replicaidx(replica.idx());
  status->set_bytespending(0);
  status->set_putspending(0);
  status->set_bucketspending(0);
  status->set_copytablecompletionpct(100);
  status->set_lastreplicatedputts(NowMs());
  status->set_replicacaughtup(true);
  status->set_replicatype(replica.has_siinfo()    ? fs::DS_SINDEX
                          : replica.has_cdcinfo() ? fs::DS_CDC
                                                  : fs::DS_TABLE);
}

}  // namespace

int TableServer::AddReplica(const Call&, const fs::TableReplicaAddRequest& request,
                            fs::TableReplicaAddResponse* response) {
  response->set_dcinfo(fs::DC_ENABLED);
  response->set_cloginfo(fs::CLOG_ENABLED);
  response->set_siinfo(fs::SI_ENABLED);
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  return table->Update([&](Schema* schema) {
    fs::TableReplicaDesc replica = request.desc();
    replica.clear_idx();
    for (const fs::TableReplicaDesc& known : schema->replicas) {
      if (SameReplica(known, replica)) return EEXIST;
    }
    if (schema->replicas.size() == kMostReplicas) return E2BIG;
    replica.set_idx(++schema->lastReplica);
    replica.set_rstate(fs::REPLICA_STATE_REPLICATING);
    if (replica.has_siinfo()) {
      schema->attr.set_hassecondaryindex(true);
    } else {
      schema->attr.set_hasreplication(true);
    }
    schema->replicas.push_back(replica);
    response->set_schemavn(schema->version);
    return 0;
  });
}

int TableServer::EditReplica(const Call&, const fs::TableReplicaEditRequest& request,
                             fs::TableReplicaEditResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  return table->Update([&](Schema* schema) {
    for (fs::TableReplicaDesc& known : schema->replicas) {
      if (known.clustername() != request.replicaclustername() ||
          known.tablepath() != request.replicatablepath() ||
          (request.has_replicatopicname() && known.topicname() != request.replicatopicname())) {
        continue;
      }
      const uint32_t index = known.idx();
      if (request.allowallcfs() || request.replica().qualifiers_size() > 0) {
        known.clear_qualifiers();
      }
      known.MergeFrom(request.replica());
      known.set_idx(index);
      response->set_schemavn(schema->version);
      return 0;
    }
    return ENOENT;
  });
}

int TableServer::RemoveReplica(const Call&, const fs::TableReplicaRemoveRequest& request,
                               fs::TableReplicaRemoveResponse*) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  return table->Update([&](Schema* schema) {
    auto& all = schema->replicas;
    const size_t gone = std::erase_if(
        all, [&](const fs::TableReplicaDesc& known) { return SameReplica(known, request.desc()); });
    const auto indexes = std::count_if(all.begin(), all.end(),
                                       [](const auto& replica) { return replica.has_siinfo(); });
    schema->attr.set_hassecondaryindex(indexes > 0);
    schema->attr.set_hasreplication(static_cast<size_t>(indexes) < all.size());
    return gone > 0 ? 0 : ENOENT;
  });
}

int TableServer::ListReplicas(const Call&, const fs::TableReplicaListRequest& request,
                              fs::TableReplicaListResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  for (const fs::TableReplicaDesc& replica : table->schema()->replicas) {
    if (replica.has_siinfo() != request.getsindexes()) continue;
    *response->add_replicas() = replica;
    if (request.wantstats()) DescribeProgress(replica, response->add_replicastatus());
  }
  return 0;
}

int TableServer::GetReplicaStats(const Call&, const fs::TableReplicaStatsRequest& request,
                                 fs::TableReplicaStatsResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  fs::TableActivity* const report = response->mutable_treport();
  report->set_cid(request.cid());
  *report->mutable_tablefid() = request.tablefid();
  for (const fs::TableReplicaDesc& replica : table->schema()->replicas) {
    DescribeProgress(replica, report->add_replicastatuses());
  }
  return 0;
}

int TableServer::AddUpstream(const Call&, const fs::TableUpstreamAddRequest& request,
                             fs::TableUpstreamAddResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  return table->Update([&](Schema* schema) {
    for (const fs::TableUpstreamDesc& known : schema->upstreams) {
      if (SameUpstream(known, request.desc())) return EEXIST;
    }
    if (schema->upstreams.size() == kMostReplicas) return E2BIG;
    schema->upstreams.push_back(request.desc());
    schema->upstreams.back().set_idx(++schema->lastReplica);
    response->set_schemavn(schema->version);
    return 0;
  });
}

int TableServer::RemoveUpstream(const Call&, const fs::TableUpstreamRemoveRequest& request,
                                fs::TableUpstreamRemoveResponse*) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  return table->Update([&](Schema* schema) {
    const size_t gone = std::erase_if(schema->upstreams, [&](const fs::TableUpstreamDesc& known) {
      return SameUpstream(known, request.desc());
    });
    return gone > 0 ? 0 : ENOENT;
  });
}

int TableServer::ListUpstreams(const Call&, const fs::TableUpstreamListRequest& request,
                               fs::TableUpstreamListResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.tablefid(), &error);
  if (!table) return error;
  for (const fs::TableUpstreamDesc& upstream : table->schema()->upstreams) {
    *response->add_upstreams() = upstream;
  }
  return 0;
}

int TableServer::GetIndexTime(const Call&, const fs::TabletBucketReplTimeRequest& request,
                              fs::TabletBucketReplTimeResponse* response) {
  Target target;
  if (const int error = Find(request.tabletfid(), &target)) return error;
  response->set_timestamp(NowMs());
  response->set_replicacaughtup(true);
  return 0;
}

int TableServer::LookupGateways(const Call&, const fs::GatewayLookupRequest& request,
                                fs::GatewayLookupResponse* response) {
  const Host gateway = places_.FindHost("gw0");
  if (request.clustername().empty() || !gateway.running) return ENOENT;
  fs::IPPort* const address = response->add_ipports();
  address->add_hosts(0x7f000001);
  address->set_port(gateway.port);
  response->set_source(fs::GW_SOURCE_ZUVE);
  return 0;
}

}  // namespace vexa::cluster
