// Administration of tables, against the local cluster: which request each call sends, and what it
// makes of the answer.

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/tables/dbclient/admin.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/gateways.h"
#include "fs/client/fileclient/cc/tables/dbclient/imports.h"
#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"
#include "fs/client/fileclient/cc/tables/dbclient/regions.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/schemarefresh.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/server/db/repl/activity.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;

// Tests here steer the cluster with Answer or Inject before a call, and look afterwards at its
// result and at the requests logged for a procedure. The cluster is shared through a static
// member, so an injected rule that isn't used up would meet later calls too.
class TableAdminTest : public test::TableTest {
 protected:
  // What the server adds to its next answer.
  static void Answer(int procedure, const MessageLite& reply) {
    // The reply is merged into what the server says itself: fields that are set replace its own,
    // and repeated fields are appended to its list. A status set here thus turns a success into a
    // refusal.
    cluster_->Inject(
        {.program = DBServerProgramId, .procedure = procedure, .merge = reply.SerializeAsString()});
  }
  template <typename Request>
  static Request Last(int procedure) {
    // Without a logged request the result is an empty message, whose fields all read as unset.
    // Call it only after something that must have sent one.
    const auto requests = cluster_->Requests(DBServerProgramId, procedure);
    return requests.empty() ? Request() : requests.back().As<Request>();
  }
};

TEST_F(TableAdminTest, ReturnsWhatServersAnswer) {
  const InodeRef inode = Create();
  // The log starts once the table is made, because the counts at the end allow each procedure just
  // two requests.
  cluster_->Log();
  VexClient& c = *client_;
  const Fid& fid = inode->primaryFid();
  Fid made;
  uint64_t vn;
  ReplicaSupport support;
  const auto in = [](auto message) { return message; };
  // Each entry pairs a procedure with a call that must send it. The last two members have
  // defaults, so an entry names them only where it differs: the multi-op goes to another program,
  // and four calls that add something turn E2BIG into EINVAL.
  const struct {
    int procedure;
    std::function<int()> call;
    int program = DBServerProgramId;
    int tooMany = E2BIG;  // the result of that status
  } kCalls[] = {
      {TableCreateProc, [&] { return CreateTableRPC(c, New(), &made, nullptr); }},
      {GetTableSchemaProc,
       [&] {
         GetTableSchemaResponse reply;
         return GetTableAttr(c, fid, false, false, &reply);
       }},
      {GetTableOpenAttrsProc,
       [&] {
         GetTableOpenAttrsResponse reply;
         return FetchOpenTableAttrs(c, fid, true, true, &reply);
       }},
      {AttrModifyProc, [&] { return ModifyTableAttr(c, fid, {}, &vn, nullptr); }},
      {ColumnFamilyCreateProc, [&] { return CreateColumnFamily(c, fid, "f", {}, nullptr); },
       DBServerProgramId, EINVAL},
      {ColumnFamilyModifyProc,
       [&] { return ModifyColumnFamily(c, fid, "f", {}, SPOP_NONE, nullptr); }},
      {ColumnFamilyDeleteProc, [&] { return DeleteColumnFamily(c, fid, "f"); }},
      {SchemaRefreshProc, [&] { return SchemaRefresh(c, fid, 1); }},
      {TabletSplitProc, [&] { return SplitTableRegion(c, fid, true); }},
      {TabletCompactProc, [&] { return PackTableRegion(c, fid, ForcedCompactionTTL); }},
      {TabletMergeProc, [&] { return MergeTableRegion(c, fid); }},
      {TabletStatProc,
       [&] {
         TabletStatResponse reply;
         return TabletStat(c, fid, &reply);
       }},
      {TableReplicaAddProc, [&] { return AddTableReplica(c, fid, {}, nullptr, &vn, &support); },
       DBServerProgramId, EINVAL},
      {TableReplicaAddWithCopyProc,
       [&] {
         TableReplicaDesc desc;
         // A state makes AddTableReplica use the procedure with copy; the entry before this one
         // has none and uses the plain one.
         desc.set_rstate(REPLICA_STATE_COPY_SCHEDULE);
         return AddTableReplica(c, fid, desc, nullptr, &vn, &support);
       },
       DBServerProgramId, EINVAL},
      {TableReplicaEditProc, [&] { return EditTableReplica(c, fid, {}, true, {}, &vn); }},
      {TableReplicaRemoveProc, [&] { return RemoveTableReplica(c, fid, {}); }},
      {TableReplicaListProc,
       [&] {
         TableReplicaListResponse reply;
         return ListTableReplicas(c, fid, {}, &reply);
       }},
      {TableUpstreamAddProc, [&] { return AddTableUpstream(c, fid, {}, &vn); }, DBServerProgramId,
       EINVAL},
      {TableUpstreamRemoveProc, [&] { return RemoveTableUpstream(c, fid, {}); }},
      {TableUpstreamListProc,
       [&] {
         TableUpstreamListResponse reply;
         return ListTableUpstreams(c, fid, &reply);
       }},
      {TabletBucketReplTimeRequestProc,
       [&] {
         const std::string all;
         return TabletSyncStateOp(inode.get(), fid, all, all).Wait(c);
       }},
      {ImportSegmentProc,
       [&] {
         ImportSegmentResponse reply;
         return SendSegmentImportRequest(c, fid, in(ImportSegmentRequest()), &reply);
       }},
      {ImportBucketProc,
       [&] {
         ImportBucketResponse reply;
         return SendBucketImportRequest(c, fid, in(ImportBucketRequest()), &reply);
       }},
      {KvStoreMultiOpDBProc,
       [&] {
         KvStoreMultiOpDBRequest request;
         KvStoreMultiOpDBResponse reply;
         return SendKVStoreMultiOpDBRequest(c, fid, &request, &reply);
       },
       FileServerProgramId},
      {GatewayLookupProc,
       [&] {
         ClusterGateways found;
         return GetGatewayIps(c, "", path_, false, &found);
       }},
  };
  for (const auto& call : kCalls) {
    // EPERM has to come back unchanged from every call, while E2BIG is the status that some of
    // them translate.
    for (const int status : {EPERM, E2BIG}) {
      const int rule = cluster_->Inject(
          {.program = call.program, .procedure = call.procedure, .status = status});
      EXPECT_EQ(call.call(), status == E2BIG ? call.tooMany : status)
          << "procedure " << call.procedure;
      // The rule is taken away before the next status is injected, or the old one could answer in
      // its place.
      cluster_->Heal(rule);
    }
    // One request for each of the two statuses: a refusal is final, and no call may send its
    // request again because of it.
    EXPECT_EQ(cluster_->Requests(call.program, call.procedure).size(), 2u) << call.procedure;
  }
}

TEST_F(TableAdminTest, CreatesAtAPath) {
  Fid dir, fid;
  ASSERT_EQ(TraverseAndCreateDirs(*client_, path_, "", {}, &dir, nullptr), 0);
  EXPECT_EQ(apiCommonCreateTable(*client_, path_ + "/t", {.mode = 0600}, {}, &fid, nullptr), 0);
  // The second table is created with a key to split at. Its fid overwrites that of "/t", so the
  // comparison after Open is with "/u".
  EXPECT_EQ(apiCommonCreateTable(*client_, path_ + "/u", {.mode = 0600}, {"k"}, &fid, nullptr), 0);
  path_ += "/u";
  EXPECT_EQ(Open()->primaryFid(), fid);
  const size_t creates = Requests(TableCreateProc);
  // Three paths are malformed or lead below a table and give EINVAL: a relative one, one that ends
  // in a slash, and one under "/u". The fourth has a parent that doesn't exist, hence ENOENT.
  for (const string& path : {string("t"), string("/t/"), path_ + "/below", string("/none/t")}) {
    EXPECT_EQ(apiCommonCreateTable(*client_, path, {}, {}, &fid, nullptr),
              path == "/none/t" ? ENOENT : EINVAL)
        << path;
  }
  // The count hasn't moved, so all four were refused without sending a create.
  EXPECT_EQ(Requests(TableCreateProc), creates);
}

// Another client has moved the directory away, with the table in it, and made a new one.
TEST_F(TableAdminTest, GoesWhereThePathLeadsNow) {
  // A client of its own, not the shared instance, so that what it renames doesn't pass through
  // client_.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  // From here path_ names the table, which is what Open uses, and dirPath keeps the directory.
  const string dirPath = std::exchange(path_, path_ + "/t");
  Fid root = client_->GetRootFid(), dir, old, fid;
  ASSERT_EQ(TraverseAndCreateDirs(*client_, dirPath, "", {}, &dir, nullptr), 0);
  ASSERT_EQ(apiCommonCreateTable(*client_, path_, {.mode = 0600}, {}, &old, nullptr), 0);
  EXPECT_EQ(Open()->primaryFid(), old);
  // The other client does the rename, after client_ has already used the old directory for a
  // create and an open. If client_ relied on what it knew of the path, it would still find the old
  // table.
  ASSERT_EQ(Rename(*other, root, name_, root, name_ + "-old"), 0);
  ASSERT_EQ(TraverseAndCreateDirs(*other, dirPath, "", {}, &dir, nullptr), 0);
  // The new directory is empty, so the table must not be found until it is created again below.
  Open(ENOENT);
  ASSERT_EQ(apiCommonCreateTable(*client_, path_, {.mode = 0600}, {}, &fid, nullptr), 0);
  EXPECT_EQ(Open()->primaryFid(), fid);
  ReleaseClient(other, WhenUnused::kPurge);
}

TEST_F(TableAdminTest, SaysMoreOfRefusalsToThoseWhoAsk) {
  const InodeRef inode = Create();
  AttrModifyResponse refusal;
  refusal.set_status(EPERM);
  refusal.mutable_eerror()->set_ecode(ErrSecurityPolicyTaggingNotAllowed);
  refusal.mutable_eerror()->set_esecuritypolicyid(7);
  uint64_t vn = 0;
  ExtendedError more;
  // With an ExtendedError to fill, the result is the detailed code and the policy id is passed on.
  // Without one, the same refusal gives the plain status. Answer is needed twice, as it covers one
  // answer only.
  Answer(AttrModifyProc, refusal);
  EXPECT_EQ(ModifyTableAttr(*client_, inode->primaryFid(), {}, &vn, &more),
            ErrSecurityPolicyTaggingNotAllowed);
  EXPECT_EQ(more.esecuritypolicyid(), 7u);
  Answer(AttrModifyProc, refusal);
  EXPECT_EQ(ModifyTableAttr(*client_, inode->primaryFid(), {}, &vn, nullptr), EPERM);
}

TEST_F(TableAdminTest, SplitsWhatIsLargeEnough) {
  const InodeRef inode = Create();
  TabletRef tablet;
  ASSERT_EQ(Table::Of(*inode).tablets().GetTabletEntry("", &tablet), 0);
  TabletSplitResponse refusal;
  refusal.set_status(EINVAL);
  // Of the four combinations just one succeeds: the region is too small and the caller ignores
  // that. EINVAL for another reason is reported even to a caller who ignores small regions.
  for (const bool isSmall : {true, false}) {
    refusal.set_regiontoosmall(isSmall);
    for (const bool ignore : {true, false}) {
      Answer(TabletSplitProc, refusal);
      EXPECT_EQ(SplitTableRegion(*client_, tablet->fid_, ignore), isSmall && ignore ? 0 : EINVAL);
    }
  }
  // 99 is cast to the enum to pass a type that isn't among its values.
  EXPECT_EQ(PackTableRegion(*client_, tablet->fid_, static_cast<ForcedCompactionType>(99)), EINVAL);
}

TEST_F(TableAdminTest, RemembersIndexesByWhoMaySeeThem) {
  // Two split keys make three tablets, which is why the refresh below sends three requests.
  const InodeRef inode = Create({"g", "p"});
  const Fid& fid = inode->primaryFid();
  TableReplicaDesc index;
  index.set_indexedfields("a");
  const Fid indexFid(9, 8, 7);
  indexFid.CopyTo(index.mutable_siinfo()->mutable_indexfid());
  index.mutable_siinfo()->set_indexname("byA");
  TableReplAutoSetupInfo setup;
  setup.mutable_repluser()->set_uid(5);
  uint64_t vn = 0;
  ReplicaSupport support;
  ASSERT_EQ(AddTableReplica(*client_, fid, index, &setup, &vn, &support), 0);
  // The user set in the setup info above is not sent along with the request.
  EXPECT_FALSE(Last<TableReplicaAddRequest>(TableReplicaAddProc).autosetupinfo().has_repluser());
  EXPECT_EQ(support.siinfo, SI_ENABLED);
  RefreshSchemaOnAllTablets(*client_, fid, vn);
  EXPECT_EQ(Requests(SchemaRefreshProc), 3u);
  // The table's schema is fetched again before it is asked about the index, as adding the replica
  // went by fid and not through this inode.
  EXPECT_EQ(Table::Of(*inode).schema().UpdateSchema(), 0);
  EXPECT_TRUE(Table::Of(*inode).schema().Get()->hasSecondaryIndex);

  // Counts the list requests that one call sends; 0 means it was answered from memory. The only
  // replica here is an index, so the list is empty unless indexes are asked for.
  const auto requests = [&](const ReplicaListOptions& options) {
    const size_t before = Requests(TableReplicaListProc);
    TableReplicaListResponse indexes;
    EXPECT_EQ(ListTableReplicas(*client_, fid, options, &indexes), 0);
    EXPECT_EQ(indexes.replicas_size(), options.getSindexes ? 1 : 0);
    EXPECT_EQ(indexes.replicastatus_size(), options.wantStats ? 1 : 0);
    return Requests(TableReplicaListProc) - before;
  };
  EXPECT_EQ(requests({}), 1u);
  // The first call asks the server and the same call again does not. Skipping the permission check
  // asks anew, since a list remembered for one kind of caller must not serve the other. Calls that
  // want statistics ask too.
  EXPECT_EQ(requests({.getSindexes = true}), 1u);
  EXPECT_EQ(requests({.getSindexes = true}), 0u);
  EXPECT_EQ(requests({.getSindexes = true, .skipFieldsReadPermCheck = true}), 1u);
  EXPECT_EQ(requests({.getSindexes = true, .wantStats = true}), 1u);
  EXPECT_EQ(requests({.getSindexes = true, .wantStats = true, .refreshNow = true}), 1u);
  EXPECT_GT(Requests(TableReplicaStatsProc), 0u);
  TableReplicaListResponse indexes;
  EXPECT_EQ(GetTableIndices(inode.get(), &indexes), 0);
  EXPECT_EQ(indexes.replicas_size(), 1);
  std::string name;
  EXPECT_EQ(GetSiNameFromFids(client_, fid, indexFid, &name), 0);
  EXPECT_EQ(name, "byA");
  // The table's own fid is not that of one of its indexes, hence ENOENT. The root directory is no
  // table at all, hence EINVAL.
  EXPECT_EQ(GetSiNameFromFids(client_, fid, fid, &name), ENOENT);
  EXPECT_EQ(GetSiNameFromFids(client_, client_->GetRootFid(), indexFid, &name), EINVAL);

  bool synced = false;
  int64_t wait = -1;
  EXPECT_EQ(HaveIndexesSynced(inode.get(), 1000, &synced, &wait), 0);
  EXPECT_TRUE(synced);
  EXPECT_EQ(wait, 0);
  TableReplicaListResponse behind;
  // The index has replicated up to 980 and is asked about 1000, so it is not synced and the wait
  // is 1000 - 980 = 20.
  behind.add_replicastatus()->set_lastreplicatedputts(980);
  Answer(TableReplicaListProc, behind);
  EXPECT_EQ(HaveIndexesSynced(inode.get(), 1000, &synced, &wait), 0);
  EXPECT_FALSE(synced);
  EXPECT_EQ(wait, 20);

  // A newer schema may come with other indexes. A list that was asked for before isn't kept.
  IndexInfoCache& cache = Table::Of(*inode).indexes();
  // The count of clears is taken before the schema changes. UpdateSchema then clears the cache, so
  // the list offered with the old count is dropped; were it kept, the removed index would be found
  // again.
  const int clears = cache.numClears();
  const TableReplicaListResponse former = indexes;
  ASSERT_EQ(RemoveTableReplica(*client_, fid, index), 0);
  ASSERT_EQ(Table::Of(*inode).schema().UpdateSchema(), 0);
  cache.UpdateIndexInfoCache({.skipFieldsReadPermCheck = true}, former, clears);
  EXPECT_FALSE(cache.GetCachedIndexInfo({.skipFieldsReadPermCheck = true}, &indexes));
  EXPECT_EQ(GetTableIndices(inode.get(), &indexes), 0);
  EXPECT_EQ(indexes.replicas_size(), 0);
}

// A change whose answer is lost is sent again, and then refused.
TEST_F(TableAdminTest, ChangesOfReplicasWhoseAnswersAreLost) {
  const InodeRef inode = Create();
  const Fid& fid = inode->primaryFid();
  const auto lose = [](int procedure) {
    // Only the answer is dropped and the connection closed: the server has made the change by
    // then. The client sends it again and has to find out whether the refusal is due to its own
    // first attempt.
    cluster_->Inject(
        {.program = DBServerProgramId, .procedure = procedure, .reply = false, .close = true});
  };
  uint64_t vn = 0;
  const auto isNewest = [&] {
    EXPECT_EQ(Table::Of(*inode).schema().UpdateSchema(), 0);
    // vn is set back to 0 with each check, so a later call that fails to set it can't pass with an
    // older version.
    return std::exchange(vn, 0) == Table::Of(*inode).schema().version();
  };
  const auto add = [&](const TableReplicaDesc& replica) {
    ReplicaSupport support;
    lose(replica.rstate() ? TableReplicaAddWithCopyProc : TableReplicaAddProc);
    return AddTableReplica(*client_, fid, replica, nullptr, &vn, &support);
  };
  TableReplicaDesc replica;
  replica.set_clustername("c");
  replica.set_tablepath("/a");
  replica.set_throttle(true);
  replica.add_qualifiers()->set_family(5);
  // The resent request finds the replica in place. As it equals the one asked for, the add counts
  // as done.
  EXPECT_EQ(add(replica), 0);
  EXPECT_TRUE(isNewest());
  // An explicit false for ispaused equals leaving it out. Throttle differs from the stored true,
  // and missing qualifiers stand for more than family 5, so those two adds are real conflicts.
  TableReplicaDesc other = replica;
  other.set_ispaused(false);
  EXPECT_EQ(add(other), 0) << "the server doesn't tell defaults";
  other.set_throttle(false);
  EXPECT_EQ(add(other), EEXIST);
  other = replica;
  other.clear_qualifiers();
  EXPECT_EQ(add(other), EEXIST) << "with more columns";
  TableReplicaListResponse list;
  ASSERT_EQ(ListTableReplicas(*client_, fid, {}, &list), 0);
  list.mutable_replicas(0)->set_rstate(REPLICA_STATE_DELETING_CURSORS);
  // Here body gives the whole answer, unlike merge. The listed replica is the same but for its
  // state, and one that is being deleted doesn't count as added.
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = TableReplicaListProc,
                    .body = list.SerializeAsString()});
  EXPECT_EQ(add(replica), EEXIST) << "which is being removed";

  TableReplicaDesc copy = replica;
  copy.set_tablepath("/copy");
  copy.set_rstate(REPLICA_STATE_WAIT_TILL_BULKLOAD);
  EXPECT_EQ(add(copy), 0);
  TableReplicaAddResponse refusal;
  refusal.set_status(EEXIST);
  // The first request is skipped, as its answer is lost anyway, and the resent one gets a bare
  // EEXIST. Nothing in it tells who does the copy, so the add can't be taken as done, unlike the
  // one above.
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = TableReplicaAddWithCopyProc,
                    .skip = 1,
                    .body = refusal.SerializeAsString()});
  EXPECT_EQ(add(copy), EEXIST) << "nobody knows who copies the data";
  TableReplicaDesc index;
  index.mutable_siinfo()->set_indexname("i");
  // For an index the refusal stands, even though the lost attempt was the client's own.
  EXPECT_EQ(add(index), EEXIST);

  const auto edit = [&](const char* path, const TableReplicaDesc& change) {
    lose(TableReplicaEditProc);
    return EditTableReplica(*client_, fid, {"c", path, ""}, false, change, &vn);
  };
  TableReplicaDesc change;
  change.set_throttle(true);
  EXPECT_EQ(edit("/none", change), ENOENT);
  change.set_tablepath("/b");
  EXPECT_EQ(edit("/none", change), ENOENT);
  // The first attempt renames "/a" to "/b", so the resent one no longer finds "/a". A replica at
  // "/b" with the wanted values shows that the edit was done. The same change for "/none" came
  // earlier, while there was no "/b" to mistake for its result.
  EXPECT_EQ(edit("/a", change), 0);
  EXPECT_TRUE(isNewest());

  // The edit has moved the replica, so it has to be removed under its new path.
  replica.set_tablepath("/b");
  lose(TableReplicaRemoveProc);
  // After a lost answer, a replica that is gone means success. The second removal loses nothing,
  // so its ENOENT is passed on.
  EXPECT_EQ(RemoveTableReplica(*client_, fid, replica), 0);
  EXPECT_EQ(RemoveTableReplica(*client_, fid, replica), ENOENT);

  TableUpstreamDesc upstream;
  upstream.set_clustername("c");
  upstream.set_tablepath("/a");
  lose(TableUpstreamAddProc);
  EXPECT_EQ(AddTableUpstream(*client_, fid, upstream, &vn), 0);
  // Adding an upstream also sends a schema refresh, with the version that the add returned. This
  // is checked before isNewest, which sets vn to 0.
  EXPECT_EQ(Last<SchemaRefreshRequest>(SchemaRefreshProc).vn(), vn);
  EXPECT_TRUE(isNewest());
  for (const bool isPaused : {false, true}) {
    upstream.set_ispaused(isPaused);
    lose(TableUpstreamAddProc);
    // Unpaused equals the upstream already there, so the refused repeat counts as done. Paused
    // differs from it and is a conflict.
    EXPECT_EQ(AddTableUpstream(*client_, fid, upstream, &vn), isPaused ? EEXIST : 0);
  }
  lose(TableUpstreamRemoveProc);
  EXPECT_EQ(RemoveTableUpstream(*client_, fid, upstream), 0);
  EXPECT_EQ(RemoveTableUpstream(*client_, fid, upstream), ENOENT);
}

TEST_F(TableAdminTest, AddsReportsOfReplicas) {
  const auto report = [](uint32_t replica, uint32_t min, uint32_t max, uint32_t puts, int error) {
    TableActivity activity;
    TableReplicaStatus& status = *activity.add_replicastatuses();
    status.set_replicaidx(replica);
    status.set_minpendingts(min);
    status.set_maxpendingts(max);
    status.set_putspending(puts);
    status.add_eerrors()->set_ecode(static_cast<ErrorCode>(error));
    return activity;
  };
  TableActivity sum;
  // Four of the five reports are for replica 1 and must end up in one status. Its puts add up to 1
  // + 2 + 3 + 0 = 6, and its four errors have two distinct codes, each kept once.
  MergeTableActivityReports(report(1, 0, 0, 1, ErrGatewayAccessDenied), &sum);
  MergeTableActivityReports(report(1, 7, 9, 2, ErrGatewayAccessDenied), &sum);
  MergeTableActivityReports(report(2, 1, 1, 1, ErrSecurityError), &sum);
  MergeTableActivityReports(report(1, 5, 8, 3, ErrSecurityError), &sum);
  MergeTableActivityReports(report(1, 0, 0, 0, ErrSecurityError), &sum);
  ASSERT_EQ(sum.replicastatuses_size(), 2);
  const TableReplicaStatus& first = sum.replicastatuses(0);
  // The lowest time is 5, from 0, 7, 5 and 0: a zero means no time and never wins, whether it
  // comes first or last. The highest is 9.
  EXPECT_EQ(first.minpendingts(), 5u);
  EXPECT_EQ(first.maxpendingts(), 9u);
  EXPECT_EQ(first.putspending(), 6u);
  EXPECT_EQ(first.eerrors_size(), 2);
}

TEST_F(TableAdminTest, FindsGateways) {
  Create();
  GatewayLookupResponse more;
  IPPort& gateway = *more.add_ipports();
  gateway.set_port(8660);
  // Hosts are signed 32-bit numbers in the message, and this address has its top bit set, hence
  // the cast. It must come back as the same unsigned value.
  gateway.add_hosts(static_cast<int32_t>(0xc0000201));
  gateway.add_hosts(0x0a000002);
  Answer(GatewayLookupProc, more);
  ClusterGateways found;
  ASSERT_EQ(GetGatewayIps(*client_, "other", path_, true, &found), 0);
  const auto request = Last<GatewayLookupRequest>(GatewayLookupProc);
  EXPECT_EQ(request.clustername(), "other");
  EXPECT_TRUE(request.skipcache());
  EXPECT_EQ(found.source, GW_SOURCE_ZUVE);
  // The server's own gateway comes first, and the merged one is appended with its port and both
  // hosts.
  ASSERT_EQ(found.gateways.size(), 2u);
  EXPECT_EQ(found.gateways[0].ips.size(), 1u);
  EXPECT_EQ(found.gateways[1].port, 8660);
  ASSERT_EQ(found.gateways[1].ips.size(), 2u);
  EXPECT_EQ(found.gateways[1].ips[0].ipv4(), 0xc0000201);
  EXPECT_EQ(GetGatewayIps(*client_, "other", "/none", true, &found), ENOENT);
  // found still held two gateways from the call before, so a failed lookup has to empty it.
  EXPECT_TRUE(found.gateways.empty());
}

}  // namespace
}  // namespace vexa::fs
