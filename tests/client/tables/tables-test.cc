// Tables from their creation on, against the local cluster: opening them, finding their tablets,
// and seeing their schema change.

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/tables/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"

namespace vexa::fs {
namespace {

using std::string;

class TablesTest : public test::ClientTest {
 protected:
  void SetUp() override {
    name_ = testing::UnitTest::GetInstance()->current_test_info()->name();
    path_ = "/" + name_;
    cluster_->Log();
  }

  NewTable New(const TableAttr* attr = nullptr) {
    return {.name = name_, .parent = client_->GetRootFid(), .mode = 0644, .attr = attr};
  }
  // A new one, split at the keys, and open.
  InodeRef Create(const std::vector<StringRef>& splitKeys = {}, const TableAttr* attr = nullptr) {
    Fid fid;
    EXPECT_EQ(CreatePreSplitTableRPC(*client_, New(attr), splitKeys, &fid), 0);
    return Open();
  }
  InodeRef Open(int expected = 0) {
    int err = 0;
    InodeRef table = OpenTable(*client_, path_, nullptr, &err);
    EXPECT_EQ(err, expected);
    EXPECT_EQ(static_cast<bool>(table), expected == 0);
    return table;
  }
  static size_t Requests(int procedure) {
    return cluster_->Requests(DBServerProgramId, procedure).size();
  }
  static string RangeOf(TabletCache& tablets, const string& key) {
    TabletRef tablet;
    const int err = tablets.GetTabletEntry(key, &tablet);
    return err ? "error " + std::to_string(err) : tablet->startKey_ + "-" + tablet->endKey_;
  }

  string name_, path_;
};

TEST_F(TablesTest, AreOpenedByPathAndId) {
  Fid fid;
  ASSERT_EQ(CreateTableRPC(*client_, New(), &fid, nullptr), 0);
  const InodeRef table = Open();
  EXPECT_EQ(table->primaryFid(), fid);
  EXPECT_EQ(*table->name(), path_);
  int err = 0;
  EXPECT_EQ(OpenTableWithFid(*client_, fid, nullptr, false, &err).get(), table.get());
  EXPECT_EQ(Requests(ColumnFamilyScanProc), 1u);  // the second one found the schema
  EXPECT_TRUE(OpenTableWithFid(*client_, fid, nullptr, true, &err));
  EXPECT_EQ(Requests(ColumnFamilyScanProc), 2u);

  EXPECT_FALSE(OpenTable(*client_, "/", nullptr, &err));
  EXPECT_EQ(err, EINVAL);
  EXPECT_FALSE(OpenTable(*client_, path_ + "-none", nullptr, &err));
  EXPECT_EQ(err, ENOENT);
  EXPECT_EQ(CreateTableRPC(*client_, New(), &fid, nullptr), EEXIST);
}

// The caches lead to a table that another client has replaced.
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
  EXPECT_EQ(Open().get(), table.get());
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, PathWalkPlusProc).size(), lookups + 1);
  gone(4);
  Open(ESTALE);
  SchemaCache::TABLE_SCHEMA_TTL_MILLIS = 10'000;
}

TEST_F(TablesTest, AreSplitFromTheStart) {
  const InodeRef inode = Create({"g", "p"});
  TabletCache& tablets = Table::Of(*inode).tablets();
  EXPECT_EQ(RangeOf(tablets, ""), "-g");
  EXPECT_EQ(RangeOf(tablets, "k"), "g-p");
  EXPECT_EQ(RangeOf(tablets, "p"), "p-");
  const size_t asked = Requests(TabletLookupProc);
  EXPECT_EQ(RangeOf(tablets, "g"), "g-p");
  EXPECT_EQ(Requests(TabletLookupProc), asked);

  const TabletRef old = tablets.Find("k");
  cluster_->Order("split " + path_ + " k");
  tablets.InvalidateTabletEntry(*old);
  EXPECT_EQ(RangeOf(tablets, "g"), "g-k");
  EXPECT_EQ(RangeOf(tablets, "k"), "k-p");
}

}  // namespace
}  // namespace vexa::fs
