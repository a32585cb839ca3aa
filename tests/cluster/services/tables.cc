/*
 * Ties the procedures for tables to their handlers and finds what a request is about. A table's id
 * is looked up in the file tree, under the tree's mutex; a tablet's id is looked up in the store's
 * index of tablets, which leads on to its table and schema. Both ways hand out shared pointers, so
 * a handler can go on without the tree's mutex. The orders added here reach tables by path instead
 * and change their tablets directly, not through the handlers.
 */
#include "tests/cluster/services/tables.h"

#include <cerrno>

#include "fs/proto/dbserver_procs.h"
#include "tests/cluster/control/hex.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

// Each entry names a procedure, its handler and, for Reads and Changes, the request's field with
// the id that it is about. A new handler is reached only once it is entered here.
TableServer::TableServer(Store* store, RequestLog* log) : StoreProgram(store), log_(log) {
  using namespace fs;
  Changes(TableCreateProc, &TableServer::Create, &TableCreateRequest::parent);
  Changes(TabletCraftProc, &TableServer::Craft, &TabletCraftRequest::table);
  Reads(GetTableOpenAttrsProc, &TableServer::GetOpenAttrs, &GetTableOpenAttrsRequest::table);
  Reads(GetTableSchemaProc, &TableServer::GetSchema, &GetTableSchemaRequest::table);
  Changes(AttrModifyProc, &TableServer::ModifyAttr, &AttrModifyRequest::table);
  Changes(ColumnFamilyCreateProc, &TableServer::CreateFamily, &ColumnFamilyCreateRequest::table);
  Changes(ColumnFamilyModifyProc, &TableServer::ModifyFamily, &ColumnFamilyModifyRequest::table);
  Changes(ColumnFamilyDeleteProc, &TableServer::DeleteFamily, &ColumnFamilyDeleteRequest::table);
  Reads(ColumnFamilyScanProc, &TableServer::ListFamilies, &ColumnFamilyScanRequest::table);
  Changes(SchemaRefreshProc, &TableServer::RefreshSchema, &SchemaRefreshRequest::tablet);

  Reads(TabletLookupProc, &TableServer::Lookup, &TabletLookupRequest::table);
  Reads(GetPartitionSplitsProc, &TableServer::GetPartitions, &GetPartitionSplitsRequest::tablet);
  Reads(TabletStatProc, &TableServer::Stat, &TabletStatRequest::tablet);
  Changes(TabletSplitProc, &TableServer::Split, &TabletSplitRequest::tablet);
  Changes(TabletCompactProc, &TableServer::Compact, &TabletCompactRequest::tablet);
  Changes(TabletMergeProc, &TableServer::Merge, &TabletMergeRequest::tablet);

  Changes(PutProc, &TableServer::Put, &PutRequest::tablet);
  Changes(CheckAndPutProc, &TableServer::CheckAndPut, &CheckAndPutRequest::tablet);
  Changes(IncrementProc, &TableServer::Increment, &IncrementRequest::tablet);
  Changes(AppendProc, &TableServer::Append, &AppendRequest::tablet);
  Changes(UpdateAndGetProc, &TableServer::UpdateAndGet, &UpdateAndGetRequest::tablet);
  // Both procedures carry the same request type, so one handler serves them.
  Changes(JsonUpdateAndGetProc, &TableServer::UpdateAndGet, &UpdateAndGetRequest::tablet);
  Reads(GetProc, &TableServer::Get, &GetRequest::tablet);
  On(MultiTabletGetProc, &TableServer::MultiGet);  // each of its tablets is checked separately
  Reads(ScanProc, &TableServer::Scan, &ScanRequest::tablet);

  Changes(TableReplicaAddProc, &TableServer::AddReplica, &TableReplicaAddRequest::tablefid);
  Changes(TableReplicaAddWithCopyProc, &TableServer::AddReplica, &TableReplicaAddRequest::tablefid);
  Changes(TableReplicaEditProc, &TableServer::EditReplica, &TableReplicaEditRequest::tablefid);
  Changes(TableReplicaRemoveProc, &TableServer::RemoveReplica,
          &TableReplicaRemoveRequest::tablefid);
  Reads(TableReplicaListProc, &TableServer::ListReplicas, &TableReplicaListRequest::tablefid);
  // This request names a container, not a file, hence the different kind of field.
  Reads(TableReplicaStatsProc, &TableServer::GetReplicaStats, &TableReplicaStatsRequest::cid);
  Changes(TableUpstreamAddProc, &TableServer::AddUpstream, &TableUpstreamAddRequest::tablefid);
  Changes(TableUpstreamRemoveProc, &TableServer::RemoveUpstream,
          &TableUpstreamRemoveRequest::tablefid);
  Reads(TableUpstreamListProc, &TableServer::ListUpstreams, &TableUpstreamListRequest::tablefid);
  Reads(TabletBucketReplTimeRequestProc, &TableServer::GetIndexTime,
        &TabletBucketReplTimeRequest::tabletfid);
  On(GatewayLookupProc, &TableServer::LookupGateways);

  Changes(ImportSegmentProc, &TableServer::ImportSegments, &ImportSegmentRequest::tablet);
  Changes(ImportBucketProc, &TableServer::ImportBucket, &ImportBucketRequest::tablet);
}

// Takes the tree's mutex itself, so callers mustn't hold it. The shared pointer keeps the table
// alive after the mutex is released, even if its node is removed meanwhile.
std::shared_ptr<Table> TableServer::FindTable(const fs::FidMsg& fid, int* error) {
  fs::MutexLock lock(tree_.mutex);
  const Node* const node = tree_.Find(fid, error);
  if (!node) return nullptr;
  auto table = std::dynamic_pointer_cast<Table>(node->content);
  // The id exists but belongs to something else, such as a node without content, for which the
  // cast gives null as well. An id that isn't found keeps the error from the tree.
  if (!table) *error = EINVAL;
  return table;
}

// Expects a fresh target: the table is only set when the tablet is found, so one left over from an
// earlier call would pass for a result.
int TableServer::Find(const fs::FidMsg& tablet, Target* target) {
  target->tablet = store_.tablets.Find(tablet);
  // The tablet doesn't own its table. If the table is gone, lock() gives null, and the test below
  // answers ESTALE just as for an unknown tablet.
  if (target->tablet) target->table = target->tablet->table.lock();
  if (!target->table) return ESTALE;
  // Taken once, so that a request checks and works with one and the same schema.
  target->schema = target->table->schema();
  return 0;
}

// Either the policies' attribute in the schema or the node's own flag is enough. Takes the tree's
// mutex, so don't call it with that held.
bool TableServer::WantsSealing(const Call& call, const Table& table) {
  // Without a ticket the answer is no, whatever the table wants.
  if (!call.ticket) return false;
  if (table.schema()->attr.wiresecurityenabledfrompolicies()) return true;
  fs::MutexLock lock(tree_.mutex);
  int ignored;
  const Node* const node = tree_.Find(table.fid, &ignored);
  // A table whose node has been removed meanwhile counts as not wanting it.
  return node && node->attr.wiresecurityenabled();
}

void TableServer::AddOrders(Orders* orders) {
  statuses_.AddOrders(orders);
  AddStreamOrder(orders);
  // Looks only in the first volume. Gives null both for a path that doesn't exist and for one that
  // isn't a table. It returns a shared pointer, so the orders can work after the mutex is
  // released.
  const auto tableAt = [this](const std::string& path) {
    fs::MutexLock lock(tree_.mutex);
    const Node* const node = tree_.FindPath(places_.Volumes().front(), path);
    return node ? std::dynamic_pointer_cast<Table>(node->content) : nullptr;
  };
  orders->Add("changes PATH",
              "lists what a table's topic for changes got since the last time, in hexadecimal",
              [=](std::istream& words, Orders::Lines* answer) {
                std::string path;
                words >> path;
                const std::shared_ptr<Table> table = tableAt(path);
                if (!table) return "no table " + path;
                for (const std::string& message : table->changes.Take()) {
                  answer->push_back(Hex(message));
                }
                return std::string();
              });
  // For the tablet that holds KEY, of the table at PATH. The answer tells whether it could be done.
  const auto add = [&](const char* usage, const char* meaning, auto change) {
    // Copies tableAt and `change` for the same reason. `add` itself may capture by reference, as
    // it is used only within this method.
    orders->Add(usage, meaning, [=, this](std::istream& words, Orders::Lines* answer) {
      std::string path, key;
      words >> path >> key;
      const std::shared_ptr<Table> table = tableAt(path);
      if (!table) return "no table " + path;
      const std::shared_ptr<Tablet> tablet = table->Find(key);
      // Every one of these orders draws a new id, though only split and move use it; that way they
      // can share this code.
      const fs::Fid fid = tree_.NewFid(places_.Another(tablet->fid.cid));
      // A change that the table refuses gives the answer "0", not an error; errors are texts like
      // the one for a missing table.
      answer->push_back(change(table.get(), tablet.get(), key, fid) ? "1" : "0");
      return std::string();
    });
  };
  add("split PATH KEY", "cuts a table's tablet in two, the second one beginning with KEY",
      [](Table* table, Tablet* tablet, const std::string& key, const fs::Fid& fid) {
        return table->Split(tablet, key, fid);
      });
  add("merge PATH KEY", "joins the tablet that holds KEY with the next one",
      [](Table* table, Tablet* tablet, const std::string&, const fs::Fid&) {
        return table->Merge(tablet);
      });
  add("empty PATH KEY", "drops the rows of the tablet that holds KEY",
      [](Table*, Tablet* tablet, const std::string&, const fs::Fid&) {
        // Declared before the lock, so it is destroyed after it: the mutex is held only for the
        // swap, and the rows are freed once others can use the tablet again.
        Tablet::Rows dropped;
        fs::MutexLock lock(tablet->mutex);
        dropped.swap(tablet->rows);
        return true;
      });
  add("move PATH KEY", "gives the tablet that holds KEY another container and id",
      [](Table* table, Tablet* tablet, const std::string&, const fs::Fid& fid) {
        return table->Move(tablet, fid);
      });
}

}  // namespace vexa::cluster
