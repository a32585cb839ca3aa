// Rows of a table that wants them encrypted on their way, there and back.

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/api_common/get.h"
#include "fs/client/fileclient/cc/tables/api_common/put.h"
#include "fs/client/fileclient/cc/tables/api_common/row.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

TEST(SealedRows, ArePutAndRead) {
  test::LocalCluster cluster({"--secure"});
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", (cluster.home() + "/ticket").c_str(), 1);
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;

  Fid fid;
  TableAttr attr;
  attr.set_wiresecurityenabledfrompolicies(true);
  const NewTable wanted{.name = "t", .parent = client->GetRootFid(), .mode = 0644, .attr = &attr};
  ASSERT_EQ(CreateTableRPC(*client, wanted, &fid, nullptr), 0);
  ASSERT_EQ(CreateColumnFamily(*client, fid, "f", {}, nullptr), 0);
  InodeRef table = OpenTableWithFid(*client, fid, nullptr, false, &err);
  ASSERT_TRUE(table) << err;
  const auto family = static_cast<int>(Table::Of(*table).schema().Get()->families.at(0).id);

  const std::string value(20'000, 'v');
  VexaCPut put("r", TYPE_PUT_ROW), change("s", TYPE_PUT_ROW);
  for (VexaCPut* row : {&put, &change}) {
    row->rc.GetFamily("f").id = family;
    row->addCell("f", "q", value, kRowColDefaultVersion, false);
  }
  cluster.Log();
  std::vector<ApiCommonPut*> puts = {&put};
  EXPECT_EQ(apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true}),
            0);
  VexaCRowConstraint columns;
  columns.addColumn("f", "q");
  columns.GetFamily("f").id = family;
  EXPECT_EQ(
      apiCommonUpdateAndGetRPC({&change}, table.get(), true,
                               {.key = "s", .checkForNonExist = true, .columns = &columns}, false),
      0);
  EXPECT_TRUE(change.putExecuted);
  for (const int procedure : {PutProc, UpdateAndGetProc}) {
    const auto sent = cluster.Requests(DBServerProgramId, procedure);
    ASSERT_FALSE(sent.empty());
    EXPECT_GT(sent.back().dataLen, value.size() + 32);
  }

  for (const bool multiTablet : {false, true}) {
    VexaCGet first("r"), second("s"), none("t");
    const std::vector<ApiCommonGet*> gets = {&first, &none, &second};
    EXPECT_EQ(multiTablet ? apiCommonMultiTabletGet(gets, table.get(), true)
                          : apiCommonGet(gets, table.get(), {}),
              0);
    for (const VexaCGet* get : {&first, &second}) {
      ASSERT_TRUE(get->result && get->result->cells().size() == 1);
      EXPECT_EQ(get->result->cells()[0].value.view(), value);
    }
    EXPECT_TRUE(none.result && none.result->cells().empty());
  }
  table.reset();
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
