// The table servers' program (35), and the one for rows with object-store information (39). Both
// file servers share this object. Where no access expression restricts them, all users may do
// everything with tables.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "fs/proto/dbserver.pb.h"
#include "tests/cluster/services/rowstatuses.h"
#include "tests/cluster/services/storeprogram.h"
#include "tests/cluster/services/tables-access.h"
#include "tests/cluster/store/table.h"

namespace vexa::cluster {

class RequestLog;

class TableServer : public StoreProgram {
 public:
  TableServer(Store* store, RequestLog* log);

  void AddOrders(Orders* orders) override;

  // Appends the bytes of the rows to `payload`. `isSealed`: the reply has to seal them.
  int ScanRows(const Call&, const User&, const fs::ScanRequest&, fs::ScanResponse*,
               std::string* payload, bool* isSealed);

 private:
  using Values = google::protobuf::RepeatedPtrField<fs::FamilyValueIndex>;

  // What a request for rows works on.
  struct Target {
    std::shared_ptr<Tablet> tablet;
    std::shared_ptr<Table> table;
    std::shared_ptr<const Schema> schema;
  };

  // tables-schema.cc
  int Create(const Call&, const fs::TableCreateRequest&, fs::TableCreateResponse*);
  int Craft(const Call&, const fs::TabletCraftRequest&, fs::TabletCraftResponse*);
  int GetOpenAttrs(const Call&, const fs::GetTableOpenAttrsRequest&,
                   fs::GetTableOpenAttrsResponse*);
  int GetSchema(const Call&, const fs::GetTableSchemaRequest&, fs::GetTableSchemaResponse*);
  int ModifyAttr(const Call&, const fs::AttrModifyRequest&, fs::AttrModifyResponse*);
  int CreateFamily(const Call&, const fs::ColumnFamilyCreateRequest&,
                   fs::ColumnFamilyCreateResponse*);
  int ModifyFamily(const Call&, const fs::ColumnFamilyModifyRequest&,
                   fs::ColumnFamilyModifyResponse*);
  int DeleteFamily(const Call&, const fs::ColumnFamilyDeleteRequest&,
                   fs::ColumnFamilyDeleteResponse*);
  int ListFamilies(const Call&, const fs::ColumnFamilyScanRequest&, fs::ColumnFamilyScanResponse*);
  int RefreshSchema(const Call&, const fs::SchemaRefreshRequest&, fs::SchemaRefreshResponse*);

  // tables-streams.cc
  int CreateStream(const std::string& name, int numFeeds);
  void AddStreamOrder(Orders* orders);

  // tables-tablets.cc
  int Lookup(const Call&, const fs::TabletLookupRequest&, fs::TabletLookupResponse*);
  int GetPartitions(const Call&, const fs::GetPartitionSplitsRequest&,
                    fs::GetPartitionSplitsResponse*);
  int Stat(const Call&, const fs::TabletStatRequest&, fs::TabletStatResponse*);
  int Split(const Call&, const fs::TabletSplitRequest&, fs::TabletSplitResponse*);
  int Compact(const Call&, const fs::TabletCompactRequest&, fs::TabletCompactResponse*);
  int Merge(const Call&, const fs::TabletMergeRequest&, fs::TabletMergeResponse*);

  // tables-puts.cc
  int Put(const Call&, const fs::PutRequest&, fs::PutResponse*);
  // Gets the bytes that came with a request; `key` is null when they came in the clear.
  int Unseal(const Call& call, const Target& target, const fs::Key* key, Piece* data);
  // Checks a row, its bytes, its key and families, and the rights of its writer.
  int Check(const User& user, const fs::CompressedRow& row, std::string_view bytes,
            const Schema& schema);
  void Apply(const fs::CompressedRow& row, const Piece& bytes, const Schema& schema, Tablet* tablet)
      VEXA_REQUIRES(tablet->mutex);
  // The same for a stream's row, which may hold messages. Returns the row's status.
  int ApplyToStream(const fs::CompressedRow& row, const Piece& bytes, const Target& target,
                    Tablet* tablet, fs::PutResponse* response) VEXA_REQUIRES(tablet->mutex);

  // tables-objects.cc
  int CheckTags(const fs::CompressedRow& row, std::string_view key, const Schema& schema,
                Tablet* tablet) VEXA_REQUIRES(tablet->mutex);
  // Puts the id of a new version into its place in the key.
  int NameVersion(const fs::CompressedRow& row, Piece* bytes, fs::MSIPutResponse* response);

  // tables-reads.cc
  int Get(const Call&, const fs::GetRequest&, fs::GetResponse*, Reply*);
  int MultiGet(const Call&, const fs::MultiTabletGetRequest&, fs::MultiTabletGetResponse*, Reply*);
  int Scan(const Call&, const fs::ScanRequest&, fs::ScanResponse*, Reply*);

  // tables-rows.cc
  int CheckAndPut(const Call&, const fs::CheckAndPutRequest&, fs::CheckAndPutResponse*);
  int Increment(const Call&, const fs::IncrementRequest&, fs::IncrementResponse*);
  int Append(const Call&, const fs::AppendRequest&, fs::AppendResponse*);
  int UpdateAndGet(const Call&, const fs::UpdateAndGetRequest&, fs::UpdateAndGetResponse*);
  // Gives each of these columns a new value. `change` gets a column's index and its newest cell or
  // null; when it returns false, nothing changes.
  using CellChange = std::function<bool(int index, const Cell* old, std::string* value)>;
  int ChangeCells(const Target& target, const std::string& key, const fs::RowConstraint& columns,
                  int64_t* time, const CellChange& change);
  // Takes the row's bytes from the front of `data`.
  int UpdateRow(const User& user, const fs::UpdateAndGetRequest::RowWithCondition& wanted,
                const Schema& schema, Piece* data, Tablet* tablet,
                fs::UpdateAndGetResponse::Row* told) VEXA_REQUIRES(tablet->mutex);

  // tables-replicas.cc
  int AddReplica(const Call&, const fs::TableReplicaAddRequest&, fs::TableReplicaAddResponse*);
  int EditReplica(const Call&, const fs::TableReplicaEditRequest&, fs::TableReplicaEditResponse*);
  int RemoveReplica(const Call&, const fs::TableReplicaRemoveRequest&,
                    fs::TableReplicaRemoveResponse*);
  int ListReplicas(const Call&, const fs::TableReplicaListRequest&, fs::TableReplicaListResponse*);
  int GetReplicaStats(const Call&, const fs::TableReplicaStatsRequest&,
                      fs::TableReplicaStatsResponse*);
  int AddUpstream(const Call&, const fs::TableUpstreamAddRequest&, fs::TableUpstreamAddResponse*);
  int RemoveUpstream(const Call&, const fs::TableUpstreamRemoveRequest&,
                     fs::TableUpstreamRemoveResponse*);
  int ListUpstreams(const Call&, const fs::TableUpstreamListRequest&,
                    fs::TableUpstreamListResponse*);
  int GetIndexTime(const Call&, const fs::TabletBucketReplTimeRequest&,
                   fs::TabletBucketReplTimeResponse*);
  int LookupGateways(const Call&, const fs::GatewayLookupRequest&, fs::GatewayLookupResponse*);

  // tables-import.cc
  int ImportSegments(const Call&, const fs::ImportSegmentRequest&, fs::ImportSegmentResponse*);
  int ImportBucket(const Call&, const fs::ImportBucketRequest&, fs::ImportBucketResponse*);
  // Takes a spill file's rows and the file. `entry` may be empty; see ReadSpill.
  int Import(const Call& call, const Target& target, const fs::Fid& file,
             const fs::SpillMapEntry& entry, const std::string& first, const std::string& last,
             std::string* splitKey);

  // Null with the error when the id isn't a table's.
  std::shared_ptr<Table> FindTable(const fs::FidMsg& fid, int* error);
  // ESTALE for a tablet that doesn't exist any more.
  int Find(const fs::FidMsg& tablet, Target* target);
  // For requests that read or change rows. Tells the client if its schema is old.
  template <typename Request, typename Response>
  int Begin(const Request& request, Response* response, Target* target) {
    if (const int error = Find(request.tablet(), target)) return error;
    response->set_schemaversionold(request.schemaversion() < target->schema->version);
    return target->schema->attr.bulkload() ? EOPNOTSUPP : 0;
  }
  // On a secure cluster, a table may want the bytes of its rows sealed.
  bool WantsSealing(const Call& call, const Table& table);

  // Appends the parts of a row that a reader wants to `payload`, and their lengths to `values`.
  // `filter` and `last` may be null; `last` becomes true when no later row passes the filter.
  int AppendRow(const Schema& schema, const std::string& key, Row* row,
                const fs::RowConstraint& constraint, fs::FilterMsg* filter, bool* last,
                Values* values, std::string* payload);
  void AnswerGet(const Target& target, const User& user, const fs::GetRequest& request,
                 const fs::RowConstraint* constraint, const fs::FilterMsg* filter,
                 fs::GetResponse* response, std::string* payload);

  RequestLog* const log_;
  RowStatuses statuses_;
  std::atomic<uint32_t> lastVersion_{0};
  fs::Mutex importMutex_;
  std::set<fs::Fid> imported_ VEXA_GUARDED_BY(importMutex_);
};

}  // namespace vexa::cluster
