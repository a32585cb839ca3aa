// Tables from their creation on, against the local cluster: opening them, finding their tablets,
// and seeing their schema change.

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"
#include "fs/common/clock.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;

// Tests make a table on the cluster, then check what the client returns and, in many places, how
// many requests it sent for that. The cluster counts requests by procedure, so a count taken
// before a step and compared after it tells a cached answer from a fetched one. Injected faults
// replace or swallow the answers to the next matching requests, and a test clock lets caches grow
// old without waiting.
class TablesTest : public test::TableTest {
 protected:
  // An open side is empty, so "-g" is the first tablet and "p-" the last. A failure becomes text
  // too and shows up in the comparison.
  static string RangeOf(TabletCache& tablets, const string& key) {
    TabletRef tablet;
    const int err = tablets.GetTabletEntry(key, &tablet);
    return err ? "error " + std::to_string(err) : tablet->startKey_ + "-" + tablet->endKey_;
  }
};

TEST_F(TablesTest, AreOpenedByPathAndId) {
  Fid fid;
  ASSERT_EQ(CreateTableRPC(*client_, New(), &fid, nullptr), 0);
  const InodeRef table = Open();
  EXPECT_EQ(table->primaryFid(), fid);
  EXPECT_EQ(*table->name(), path_);
  int err = 0;
  EXPECT_EQ(OpenTableWithFid(*client_, fid, nullptr, false, &err).get(), table.get());
  EXPECT_EQ(Requests(ColumnFamilyScanProc), 1u);  // the second open found the schema
  // With true as the fourth argument the known schema isn't enough, and the families are scanned
  // again.
  EXPECT_TRUE(OpenTableWithFid(*client_, fid, nullptr, true, &err));
  EXPECT_EQ(Requests(ColumnFamilyScanProc), 2u);

  EXPECT_FALSE(OpenTable(*client_, "/", nullptr, &err));
  EXPECT_EQ(err, EINVAL);
  EXPECT_FALSE(OpenTable(*client_, path_ + "-none", nullptr, &err));
  EXPECT_EQ(err, ENOENT);
  EXPECT_EQ(CreateTableRPC(*client_, New(), &fid, nullptr), EEXIST);
}

// Another client replaces the table just then.
TEST_F(TablesTest, AreLookedUpAgainWhenTheyHaveGone) {
  const InodeRef table = Create();
  SchemaCache::TABLE_SCHEMA_TTL_MILLIS = -1;  // each open asks for it
  const size_t lookups = cluster_->Requests(FileServerProgramId, PathWalkPlusProc).size();
  const auto gone = [](int times) {
    cluster_->Inject({.program = DBServerProgramId,
                      .procedure = ColumnFamilyScanProc,
                      .times = times,
                      .status = ESTALE});
  };
  gone(2);  // each request is tried twice
  // The first scan and its repetition use up both faults. The open then walks the path again and
  // scans what it finds there, hence two walks in all.
  EXPECT_EQ(Open().get(), table.get());
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, PathWalkPlusProc).size(), lookups + 2);
  // Four faults also spoil the scan after the second walk, two requests for each walk, and then
  // the open gives up.
  gone(4);
  Open(ESTALE);
  // The limit is static, so later tests in the same process need this value back.
  SchemaCache::TABLE_SCHEMA_TTL_MILLIS = 10'000;
}

TEST_F(TablesTest, AreSplitFromTheStart) {
  const InodeRef inode = Create({"g", "p"});
  TabletCache& tablets = Table::Of(*inode).tablets();
  EXPECT_EQ(RangeOf(tablets, ""), "-g");
  EXPECT_EQ(RangeOf(tablets, "k"), "g-p");
  // A start key belongs to its tablet and an end key doesn't, so "p" isn't in g-p.
  EXPECT_EQ(RangeOf(tablets, "p"), "p-");
  const size_t asked = Requests(TabletLookupProc);
  EXPECT_EQ(RangeOf(tablets, "g"), "g-p");
  EXPECT_EQ(Requests(TabletLookupProc), asked);

  // Find() only looks at what is known, while GetTabletEntry() asks the server if need be. The
  // reference keeps the entry alive when the cache drops it.
  const TabletRef old = tablets.Find("k");
  cluster_->Order("split " + path_ + " k");
  // The client isn't told of the split. Until the old entry is dropped, g-p would go on answering
  // for both halves.
  tablets.InvalidateTabletEntry(*old);
  EXPECT_EQ(RangeOf(tablets, "g"), "g-k");
  EXPECT_EQ(RangeOf(tablets, "k"), "k-p");

  // Bulk loads need more than the cache was given for others.
  TabletRef whole;
  EXPECT_EQ(tablets.GetTabletEntry("k", &whole, true), 0);
  EXPECT_TRUE(whole->hasPartitionKeys_);
  EXPECT_EQ(tablets.Find("k"), whole);

  // Split keys must be non-empty and strictly ascending. These lists have an empty key, alone or
  // in front, a wrong order, a duplicate, and a key before its own prefix.
  for (const std::vector<StringRef>& keys :
       std::vector<std::vector<StringRef>>{{""}, {"", "a"}, {"b", "a"}, {"a", "a"}, {"ab", "a"}}) {
    Fid fid;
    const size_t creates = Requests(TableCreateProc);
    EXPECT_EQ(CreatePreSplitTableRPC(*client_, New(), keys, &fid), EINVAL);
    EXPECT_EQ(Requests(TableCreateProc), creates);
  }
}

// Answers get lost after the table has got one more tablet, or its name.
TEST_F(TablesTest, AreMadeOnce) {
  // The server does the work but closes the connection instead of answering, so the client has to
  // repeat a request without knowing that it was done.
  cluster_->Inject({.procedure = TabletCraftProc, .reply = false, .close = true});
  cluster_->Inject({.procedure = DirConnectProc, .reply = false, .close = true});
  Fid fid;
  EXPECT_EQ(CreatePreSplitTableRPC(*client_, New(), {"a", "b"}, &fid), 0);
  EXPECT_EQ(Requests(TabletCraftProc), 3u);
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, DirConnectProc).size(), 2u);
  EXPECT_EQ(CreatePreSplitTableRPC(*client_, New(), {"a"}, &fid), EEXIST);
  // The refused call had only the key "a". Had it touched the table, this tablet would have no
  // end.
  EXPECT_EQ(RangeOf(Table::Of(*Open()).tablets(), "a"), "a-b");

  // The same for a table that is made and named at once. One that was there before isn't taken for
  // it.
  NewTable table = New();
  table.name += "2";
  // In the first round the repeated request meets the table that the lost one made, which is
  // success. In the second the table was there before the call, so it has to be EEXIST.
  for (const int expected : {0, EEXIST}) {
    cluster_->Inject({.procedure = TableCreateProc, .reply = false, .close = true});
    EXPECT_EQ(CreateTableRPC(*client_, table, &fid, nullptr), expected);
    usleep(2000);  // tables are told apart by the time when they were made
  }
  int err = 0;
  const InodeRef made = OpenTable(*client_, path_ + "2", nullptr, &err);
  ASSERT_TRUE(made);
  EXPECT_EQ(made->primaryFid(), fid);

  // And for column families. One with other settings isn't taken for the new one.
  const auto lose = [](int procedure) {
    cluster_->Inject({.procedure = procedure, .reply = false, .close = true});
  };
  ColumnFamilyAttr family;
  SchemaFamily& settings = *family.mutable_schfamily();
  const auto create = [&] {
    lose(ColumnFamilyCreateProc);
    return CreateColumnFamily(*client_, fid, "f", family, nullptr);
  };
  settings.set_maxversions(3);
  settings.mutable_securitypolicyidtags()->add_ids(7);
  EXPECT_EQ(create(), 0);
  // The family is there from the call before, but with equal settings it can't be told from one
  // that the lost request made, so the call succeeds. An explicit false must equal an absent
  // field.
  settings.set_inmemory(false);
  EXPECT_EQ(create(), 0) << "the server doesn't tell defaults";
  settings.set_maxversions(4);
  EXPECT_EQ(create(), EEXIST);
  settings.set_maxversions(3);
  settings.mutable_securitypolicyidtags()->add_ids(8);
  EXPECT_EQ(create(), EEXIST);
  // The repeated deletion finds nothing, which is success, as the first one may have removed the
  // family. Without a lost answer ENOENT is passed on.
  lose(ColumnFamilyDeleteProc);
  EXPECT_EQ(DeleteColumnFamily(*client_, fid, "f"), 0);
  EXPECT_EQ(DeleteColumnFamily(*client_, fid, "f"), ENOENT);
}

TEST_F(TablesTest, RefuseDescriptionsThatCannotBe) {
  const InodeRef inode = Create({"g", "p"});
  TabletCache& tablets = Table::Of(*inode).tablets();
  const auto tablet = [](const char* start, const char* end) {
    TabletLookupResponse reply;
    reply.set_status(0);
    TabletDesc& desc = *reply.add_desc();
    desc.mutable_fid()->set_cid(1);
    desc.set_startkey(start);
    desc.set_endkey(end);
    return reply;
  };
  TabletLookupResponse none;
  none.set_status(0);
  TabletLookupResponse gap = tablet("", "g");
  *gap.add_desc() = tablet("k", "").desc(0);
  // Looking up "h" must fail for each: p-g ends before it starts, h-h holds nothing, an exclusive
  // end at "h" stops just short, "i" begins too late, and the gap from "g" to "k" swallows the
  // key.
  const struct {
    const char* what;
    TabletLookupResponse reply;
    bool isList = false;  // one that begins with the first tablet
  } kCases[] = {{"none", none},
                {"reversed", tablet("p", "g")},
                {"empty", tablet("h", "h")},
                {"before", tablet("", "h"), true},
                {"behind", tablet("i", "")},
                {"gap", gap}};
  for (const auto& c : kCases) {
    const auto answer = [&] {
      cluster_->Inject({.program = DBServerProgramId,
                        .procedure = TabletLookupProc,
                        .body = c.reply.SerializeAsString()});
    };
    answer();
    TabletRef found;
    EXPECT_EQ(tablets.GetTabletEntry("h", &found), EPROTO) << c.what;
    EXPECT_EQ(tablets.Find("h"), nullptr) << c.what;
    // A tablet from the start up to "h" is a proper beginning of a full list, so this answer is
    // wrong only for the lookup.
    if (c.isList) continue;
    answer();
    TabletLookupResponse all;
    EXPECT_EQ(Table::Of(*inode).tabletMap().GetFullTabletMap("", "", &all), EPROTO) << c.what;
  }
  EXPECT_EQ(RangeOf(tablets, "h"), "g-p");
}

TEST_F(TablesTest, ListTheirTablets) {
  std::vector<string> names;
  // The 1,500 split keys k1000 to k2499 make 1,501 tablets. With four digits each, they sort as
  // their numbers do.
  for (int i = 1000; i < 2500; ++i) names.push_back("k" + std::to_string(i));
  const InodeRef inode = Create({names.begin(), names.end()});
  Table& table = Table::Of(*inode);
  clk::TestTime time;
  const auto range = [&](const StringRef& start, const StringRef& end) {
    TabletLookupResponse tablets;
    EXPECT_EQ(table.tabletMap().GetFullTabletMap(start, end, &tablets), 0);
    EXPECT_EQ(tablets.numtotaltablets(), 1501u);
    const auto& all = tablets.desc();
    return all.begin()->startkey() + "-" + all.rbegin()->endkey() + " " +
           std::to_string(all.size());
  };
  // Gives the number of lookups since its last call. The count kept in the closure moves on each
  // time, hence mutable.
  auto requests = [before = Requests(TabletLookupProc)]() mutable {
    const size_t former = std::exchange(before, Requests(TabletLookupProc));
    return before - former;
  };
  EXPECT_EQ(range("", ""), "- 1501");
  EXPECT_EQ(requests(), 2u);
  EXPECT_GT(table.cachedBytes(), 1500u);
  EXPECT_EQ(range("", "a"), "-k1000 1");
  // The end key is part of the range: k1002 starts a third tablet, which ends at k1003.
  EXPECT_EQ(range("k1000", "k1002"), "k1000-k1003 3");
  EXPECT_EQ(range("k10005", "k1001"), "k1000-k1002 2");
  EXPECT_EQ(range("z", ""), "k2499- 1");
  EXPECT_EQ(requests(), 0u);

  // After 59 minutes the list is still used, after 61 it is asked for again. One request is enough
  // then, against two for the full list, and its age starts anew.
  time.Advance(59 * 60'000);
  range("", "");
  EXPECT_EQ(requests(), 0u);
  time.Advance(2 * 60'000);
  range("", "");
  EXPECT_EQ(requests(), 1u);  // nothing has changed
  range("", "");
  EXPECT_EQ(requests(), 0u);

  int count = 0;
  EXPECT_EQ(table.tabletMap().GetNumTabletsInRange("k1000", "k2010", &count), 0);
  EXPECT_EQ(count, 1011);
  EXPECT_EQ(table.tabletMap().GetNumTabletsInRange("k2498", "", &count), 0);
  EXPECT_EQ(count, 2);

  // A refresh of the schema tells that the tablets have changed.
  EXPECT_EQ(cluster_->Order("merge " + path_ + " k1000")[0], "1");
  EXPECT_EQ(table.schema().UpdateSchema(), 0);
  EXPECT_EQ(table.cachedBytes(), 0u);

  TableBasicStats stats;
  stats.set_numrows(1000);
  stats.set_size(327'680);
  table.schema().UpdateTableStats(stats);
  TabletLookupResponse some;
  some.add_desc();
  table.tabletMap().PopulateTabletStats(&some);  // of a list without a total
  some.set_numtotaltablets(4);
  table.tabletMap().PopulateTabletStats(&some);
  // The table's figures are shared out over the total of 4, not over the one tablet listed: 1,000
  // / 4 = 250 rows, and 327,680 / 4 = 81,920 bytes, or 10 blocks of 8,192.
  EXPECT_EQ(some.desc(0).spaceusage().numrows(), 250);
  EXPECT_EQ(some.desc(0).spaceusage().numlogicalblocks(), 10);
}

TEST_F(TablesTest, ShowTheirFamilies) {
  TableAttr attr;
  attr.set_json(true);
  attr.set_clientcompression(true);
  const InodeRef inode = Create({}, &attr);
  SchemaCache& cache = Table::Of(*inode).schema();
  const SchemaRef before = cache.Get();
  EXPECT_TRUE(before->json);

  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_name("another name");
  family.mutable_schfamily()->set_compression(FCT_LZ4);
  family.set_jsonfamilypath("a.b");
  EXPECT_EQ(CreateColumnFamily(*client_, inode->primaryFid(), "f", family, nullptr), 0);
  const SchemaRef after = cache.Get();
  EXPECT_GT(after->version, before->version);
  EXPECT_EQ(before->families.size(), 1u);  // readers can go on with the old one
  ASSERT_EQ(after->families.size(), 2u);
  const TableSchema::Family* const f = after->FindFamily("f");
  ASSERT_NE(f, nullptr);
  EXPECT_EQ(after->FindFamily(f->id), f);
  EXPECT_EQ(*after->paths->Lookup(f->id), "a.b");
  ASSERT_EQ(after->sortedCFIds.size(), 2u);
  EXPECT_LT(after->sortedCFIds[0], after->sortedCFIds[1]);
  // The compression types stand in the order of the sorted ids. The comparison gives the place of
  // f: 1 if its id is the larger one, else 0.
  EXPECT_EQ(after->clientCompressionTypes[after->sortedCFIds[1] == f->id], uint32_t{FCT_LZ4});

  // A family that isn't known may have been made by another client, so it is asked for, but only
  // once.
  cache.Forget();
  SchemaRef schema;
  const TableSchema::Family* found = nullptr;
  EXPECT_EQ(cache.GetFamily("f", &schema, &found), 0);
  EXPECT_EQ(found->name, "f");
  const size_t asked = Requests(ColumnFamilyScanProc);
  EXPECT_EQ(cache.GetFamily(found->id, &schema, &found), 0);
  EXPECT_EQ(Requests(ColumnFamilyScanProc), asked);
  EXPECT_EQ(cache.GetFamily("g", &schema, &found), ENOENT);
  EXPECT_EQ(Requests(ColumnFamilyScanProc), asked + 1);
  // The error is passed on. If it said that there is no such family, callers wouldn't try again.
  cache.Forget();
  cluster_->Inject({.procedure = ColumnFamilyScanProc, .status = EACCES});
  EXPECT_EQ(cache.GetFamily("f", &schema, &found), EACCES);

  EXPECT_EQ(DeleteColumnFamily(*client_, inode->primaryFid(), "f"), 0);
  EXPECT_EQ(cache.Get()->FindFamily("f"), nullptr);
  EXPECT_EQ(DeleteColumnFamily(*client_, inode->primaryFid(), "f"), ENOENT);
}

TEST_F(TablesTest, RefreshTheirSchemaWhenItIsOld) {
  const InodeRef inode = Create();
  SchemaCache& cache = Table::Of(*inode).schema();
  clk::TestTime time;
  const auto asks = [&] {
    const size_t families = Requests(ColumnFamilyScanProc), attrs = Requests(GetTableSchemaProc);
    EXPECT_EQ(cache.UseCachedOrGetSchema(false), 0);
    return std::pair(Requests(ColumnFamilyScanProc) - families,
                     Requests(GetTableSchemaProc) - attrs);
  };
  EXPECT_EQ(asks(), std::pair(0ul, 0ul));
  time.Advance(11'000);
  EXPECT_EQ(asks(), std::pair(1ul, 0ul));  // the version is the same
  EXPECT_EQ(asks(), std::pair(0ul, 0ul));

  // A failure changes nothing.
  time.Advance(11'000);
  const SchemaRef known = cache.Get();
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = ColumnFamilyScanProc, .status = EIO});
  EXPECT_EQ(cache.UseCachedOrGetSchema(false), EIO);
  EXPECT_EQ(cache.Get(), known);
  // The failed refresh didn't make the schema count as fresh, so the next call asks again at once.
  EXPECT_EQ(asks().first, 1u);

  TableAttr attr;
  attr.set_isondreltable(true);
  attr.set_preparefordeletetimestamp(5);
  cache.setTableAttr(attr);
  EXPECT_EQ(asks().first, 1u);  // streams always ask
  attr.Clear();
  // An absent flag reads as false and ends the stream, but an absent timestamp leaves the known 5
  // in place.
  cache.setTableAttr(attr);
  EXPECT_FALSE(cache.Get()->ondrel);
  ObjectStoreTableAttrs told;
  cache.Get()->FillObjectStoreTableAttrs(&told);
  EXPECT_EQ(told.preparefordeletetimestamp(), 5);
  EXPECT_EQ(told.schemavn(), cache.version());
  EXPECT_FALSE(told.has_s3bucketvninfo());
}

// Readers always see a whole schema, whatever is made, removed and forgotten meanwhile.
TEST_F(TablesTest, AreReadWhileTheyChange) {
  // In a JSON table each family has a path here, which the readers' comparison of the two sizes
  // relies on.
  TableAttr attr;
  attr.set_json(true);
  const InodeRef inode = Create({"m"}, &attr);
  const Fid fid = inode->primaryFid();
  std::atomic<int> wrong{0};
  std::atomic<bool> done{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([&] {
      while (!done) {
        int err = 0;
        const InodeRef table = OpenTableWithFid(*client_, fid, nullptr, false, &err);
        if (!table) {
          ++wrong;
          break;
        }
        // There may be no schema just after it was forgotten, so null isn't wrong. One whose paths
        // and families differ in number would be half a change.
        const SchemaRef schema = Table::Of(*table).schema().Get();
        TabletRef tablet;
        TabletLookupResponse tablets;
        wrong += schema && schema->paths->size() != schema->families.size();
        wrong += Table::Of(*table).tablets().GetTabletEntry("n", &tablet) != 0;
        wrong += Table::Of(*table).tabletMap().GetFullTabletMap("", "", &tablets) != 0;
        wrong += tablets.desc_size() != 2;
      }
    });
  }
  for (int i = 0; i < 20; ++i) {
    // EXPECT and not ASSERT: an early return would destroy threads that haven't been joined, which
    // ends the process.
    EXPECT_EQ(CreateColumnFamily(*client_, fid, "f", {}, nullptr), 0);
    client_->itab().Invalidate(fid, true);  // also while others have it open
    EXPECT_EQ(DeleteColumnFamily(*client_, fid, "f"), 0);
    Table::Of(*inode).DropCaches();
  }
  // Without this the readers would stay in their loop and join() would block.
  done = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace vexa::fs
