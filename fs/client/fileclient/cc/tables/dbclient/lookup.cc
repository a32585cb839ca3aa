/*
 * Asks a table's servers which tablets hold which keys and checks each answer before a caller may
 * rely on it. A look-up for one key runs as an operation: Prepare builds the route and request,
 * and Finish turns the first descriptor of the reply into a TabletEntry, published only if it
 * covers the key. A second call fetches a run of neighbouring tablets, and a third adds partition
 * keys to an entry that already exists. Answers that break the key order become EPROTO, and both
 * tablet look-ups also pass snapshot container mappings to the client's cid cache.
 */
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// Keys run from the start key up to, but not including, the end key, and an empty end key means no
// upper limit. So "c" to "m" and "m" to "" are ranges, while "m" to "m" and "m" to "c" are not.
bool IsRange(const TabletDesc& tablet) {
  return tablet.endkey().empty() || tablet.startkey() < tablet.endkey();
}

// Tablets of a snapshot are on the servers of the container from which it was taken.
void LearnSnapshots(VexClient& client, const TabletLookupResponse& reply) {
  for (const TabletDesc& tablet : reply.desc()) {
    if (tablet.has_rwcid()) client.cidCache().AddSnapMapEntry(tablet.fid().cid(), tablet.rwcid());
  }
}

// `inode` is null when the table isn't open; then no schema is known.
void FillRequest(const Fid& table, Inode* inode, const StringRef& key,
                 TabletLookupRequest* request) {
  const SchemaRef schema = inode ? Table::Of(*inode).schema().Get() : nullptr;
  table.CopyTo(request->mutable_table());
  request->set_key(key.data(), key.size());
  // Version 0 is sent both for a table that isn't open and for an open one whose schema hasn't
  // been loaded.
  request->set_schemaversionpri(schema ? schema->versionPri : 0);
}

void TraceFailure(const char* what, const Fid& table, const Inode* inode, const StringRef& key,
                  int err) {
  char text[64];
  TRACE(Client, ERROR,
        "%s failed for key=[%s], table name=%s, table fid = %u.%u.%u -> error %s(%d)", what,
        DumpPrintableString(key.view(), text, sizeof text), inode ? inode->name()->c_str() : "",
        table.cid, table.cinum, table.uniq, STRERROR(err), err);
}

}  // namespace

int LookupTabletOp::Prepare(VexClient& client) {
  route = AnyReplica(TabletLookupProc, table_->primaryFid(), "TabletLookupProc");
  route.file = table_;
  auto& request = Messages<TabletLookupRequest, TabletLookupResponse>();
  FillRequest(table_->primaryFid(), table_, key_, &request);
  return client.AddCredentials(request.mutable_creds());
}

int LookupTabletOp::Finish(VexClient& client, int err) {
  if (err == 0) {
    const auto& reply = Reply<TabletLookupResponse>();
    // Done before the tablet is checked, so the mappings are kept even if the reply is then
    // refused with EPROTO.
    LearnSnapshots(client, reply);
    // An empty reply is read as a default descriptor, which saves a branch here. Its empty keys
    // would look like a range over the whole table, so the size has to be tested again below.
    const TabletDesc& desc = reply.desc_size() > 0 ? reply.desc(0) : TabletDesc::default_instance();
    auto entry = std::make_shared<TabletEntry>();
    entry->startKey_ = desc.startkey();
    entry->endKey_ = desc.endkey();
    entry->fid_ = desc.fid();
    // The time at which the request began, not at which the reply came: the answer may be as old
    // as that.
    entry->askedNs = beganNs();
    if (desc.has_ondreltimerange()) {
      entry->minTime_ = desc.ondreltimerange().mints();
      entry->maxTime_ = desc.ondreltimerange().maxts();
      entry->hasOndrelTimeRange_ = true;
    }
    // `tablet` is set only here, so it stays null after any error. For key "k", a reply of "a" to
    // "f" is a proper range but doesn't hold the key, and gives EPROTO.
    if (reply.desc_size() > 0 && IsRange(desc) && entry->Holds(key_)) {
      tablet = std::move(entry);
    } else {
      err = EPROTO;
    }
  }
  if (err) TraceFailure("LookupTabletRPC", table_->primaryFid(), table_, key_, err);
  return err;
}

int LookupPartitionRPC(VexClient& client, Inode& table, TabletEntry* tablet) {
  GetPartitionSplitsRequest request;
  GetPartitionSplitsResponse reply;
  const Fid& fid = tablet->fid_;
  fid.CopyTo(request.mutable_tablet());
  CallRoute route = MasterFirst(GetPartitionSplitsProc, fid, "GetPartitionSplits");
  route.file = &table;
  int err = CallTableServer(client, route, &request, &reply);
  // Equal neighbours pass this test; only a key smaller than the one before it is refused. The
  // entry is changed after all checks, so a failure leaves its partition keys as they were.
  if (err == 0 && !std::is_sorted(reply.startkeys().begin(), reply.startkeys().end())) err = EPROTO;
  if (err) {
    TRACE(Client, ERROR,
          "LookupPartitionRPC failed for table name=%s, tablet fid = %u.%u.%u, "
          "error = %d",
          table.name()->c_str(), fid.cid, fid.cinum, fid.uniq, err);
    return err;
  }
  tablet->partitionStartKeys_.assign(reply.startkeys().begin(), reply.startkeys().end());
  tablet->hasPartitionKeys_ = true;
  return 0;
}

int GetTabletsRPC(VexClient& client, const Fid& table, const StringRef& key, uint32_t numFids,
                  TabletLookupResponse* response) {
  TabletLookupRequest request;
  // The reference keeps the inode alive during the call, because the route holds a bare pointer to
  // it. It may be null, and then the request goes out without a schema version.
  const InodeRef inode = client.itab().Lookup(table);
  FillRequest(table, inode.get(), key, &request);
  request.set_numfids(numFids);
  CallRoute route = AnyReplica(TabletLookupProc, table, "TabletLookupProc");
  route.file = inode.get();
  int err = CallTableServer(client, route, &request, response);
  if (err == 0) {
    LearnSnapshots(client, *response);
    const auto& tablets = response->desc();
    // For key "k", the tablets "f" to "m", "m" to "t", "t" to "" pass. A gap ("m", then "n"), an
    // overlap, or an empty end key before the last tablet fails. The response stays filled even
    // when EPROTO is returned.
    const bool isInOrder =
        !tablets.empty() && tablets[0].startkey() <= key.view() &&
        (tablets[0].endkey().empty() || key.view() < tablets[0].endkey()) &&
        std::all_of(tablets.begin(), tablets.end(), IsRange) &&
        std::adjacent_find(tablets.begin(), tablets.end(), [](const auto& a, const auto& b) {
          return a.endkey().empty() || a.endkey() != b.startkey();
        }) == tablets.end();
    if (!isInOrder) err = EPROTO;
  }
  if (err) TraceFailure("GetTabletsRPC", table, inode.get(), key, err);
  return err;
}

}  // namespace vexa::fs
