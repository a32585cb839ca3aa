// Scans whose rows are encrypted on their way.
#include <gtest/gtest.h>

#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/api_common/put.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/proto/dbserver_procs.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

TEST(SealedScans, AreRead) {
  test::LocalCluster cluster({"--secure"});
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", (cluster.home() + "/ticket").c_str(), 1);
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  Fid fid;
  TableAttr attr;
  attr.set_wiresecurityenabledfrompolicies(true);
  ASSERT_EQ(CreateTableRPC(
                *client, {.name = "t", .parent = client->GetRootFid(), .mode = 0644, .attr = &attr},
                &fid, nullptr),
            0);
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_maxversions(1);
  ASSERT_EQ(CreateColumnFamily(*client, fid, "f", family, nullptr), 0);
  InodeRef table = OpenTableWithFid(*client, fid, nullptr, true, &err);
  ASSERT_TRUE(table);
  VexaCPut put("key", TYPE_PUT_ROW);
  put.addCell("f", "q", "secret", kRowColDefaultVersion, false);
  put.rc.columnFamilies[0].id =
      static_cast<int>(Table::Of(*table).schema().Get()->families.at(0).id);
  std::vector<ApiCommonPut*> puts = {&put};
  ASSERT_EQ(apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true}),
            0);

  cluster.Log();
  {
    ScannedRows rows;
    Scanner scanner(table.get(), {});
    EXPECT_EQ(scanner.Next(10, &rows), 0);
    ASSERT_EQ(rows.size(), 1u);
    const std::string row(rows[0].data, rows[0].keyLength + rows[0].rowLength);
    EXPECT_EQ(row.substr(0, 3), "key");
    EXPECT_NE(row.find("secret"), std::string::npos);

    cluster.Inject({.program = DBServerProgramId, .procedure = ScanProc, .flip = 20});
    Scanner damaged(table.get(), {});
    EXPECT_EQ(damaged.Next(10, &rows), EIO);
    EXPECT_TRUE(rows.empty());
  }
  table.reset();
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
