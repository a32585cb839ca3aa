// The table servers' program (35) and that for rows with object-store information (39). Both file
// servers share this object. Any user may do with tables what he likes.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "fs/proto/dbserver.pb.h"
#include "tests/cluster/services/rowstatuses.h"
#include "tests/cluster/services/storeprogram.h"
#include "tests/cluster/store/table.h"

namespace vexa::cluster {

class TableServer : public StoreProgram {
 public:
  explicit TableServer(Store* store);

  void AddOrders(Orders* orders) override;

 private:
  // What a request for rows works with.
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
  // The bytes that came with a request; `key` is null when they came in the clear.
  int Unseal(const Call& call, const Target& target, const fs::Key* key, Piece* data);
  // What is wrong with a row and its bytes, its key and families.
  int Check(const fs::CompressedRow& row, std::string_view bytes, const Schema& schema);
  void Apply(const fs::CompressedRow& row, const Piece& bytes, const Schema& schema, Tablet* tablet)
      VEXA_REQUIRES(tablet->mutex);

  // tables-reads.cc
  int Get(const Call&, const fs::GetRequest&, fs::GetResponse*, Reply*);
  int MultiGet(const Call&, const fs::MultiTabletGetRequest&, fs::MultiTabletGetResponse*, Reply*);
  int Scan(const Call&, const fs::ScanRequest&, fs::ScanResponse*, Reply*);

  // Null with the error when the id isn't a table's.
  std::shared_ptr<Table> FindTable(const fs::FidMsg& fid, int* error);
  // ESTALE for a tablet that isn't there any more.
  int Find(const fs::FidMsg& tablet, Target* target);
  // For requests that read or change rows. Tells whether their schema is old.
  template <typename Request, typename Response>
  int Begin(const Request& request, Response* response, Target* target) {
    if (const int error = Find(request.tablet(), target)) return error;
    response->set_schemaversionold(request.schemaversion() < target->schema->version);
    return target->schema->attr.bulkload() ? EOPNOTSUPP : 0;
  }
  // Tables may want the bytes of their rows sealed, on a secure cluster.
  bool WantsSealing(const Call& call, const Table& table);

  // Appends the parts of a row that a reader wants to `payload`, and their lengths to `values`.
  int AppendRow(const Schema& schema, const std::string& key, Row* row,
                const fs::RowConstraint& constraint, fs::FilterMsg* filter,
                google::protobuf::RepeatedPtrField<fs::FamilyValueIndex>* values,
                std::string* payload);
  void AnswerGet(const Target& target, const fs::GetRequest& request,
                 const fs::RowConstraint* constraint, const fs::FilterMsg* filter,
                 fs::GetResponse* response, std::string* payload);

  RowStatuses statuses_;
};

}  // namespace vexa::cluster
