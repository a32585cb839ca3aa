// Rows of a table that wants them encrypted on their way, in both directions.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using SealedRowsTest = test::SealedTableTest;

// Two rows of 20,000 bytes go out, one by a put and one by an update-and-get, and come back
// through both kinds of get. The logged sizes show that something was added on the way, the values
// read show that it was taken off again.
TEST_F(SealedRowsTest, ArePutAndRead) {
  int family;
  const InodeRef table = CreateSealed(&family);
  const std::string value(20'000, 'v');
  VexaCPut put("r", TYPE_PUT_ROW), change("s", TYPE_PUT_ROW);
  for (VexaCPut* row : {&put, &change}) {
    row->rc.FindOrAddFamily("f").id = family;
    row->addCell("f", "q", value, kRowColDefaultVersion, false);
  }
  // The log has to run before the calls below, as Requests reads from it what they sent.
  cluster_->Log();
  std::vector<ApiCommonPut*> puts = {&put};
  EXPECT_EQ(apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true}),
            0);
  VexaCRowConstraint columns;
  columns.addColumn("f", "q");
  columns.FindOrAddFamily("f").id = family;
  // The change applies only while "s" lacks the column, so this row must not be put earlier.
  EXPECT_EQ(
      apiCommonUpdateAndGetRPC({&change}, table.get(), true,
                               {.key = "s", .checkForNonExist = true, .columns = &columns}, false),
      0);
  EXPECT_TRUE(change.putExecuted);
  for (const int procedure : {PutProc, UpdateAndGetProc}) {
    const auto sent = cluster_->Requests(DBServerProgramId, procedure);
    ASSERT_FALSE(sent.empty());
    // More than 20,032 bytes, not exactly that many, since the key and the column travel along
    // with the value.
    EXPECT_GT(sent.back().dataLen, value.size() + 32);
  }

  for (const bool multiTablet : {false, true}) {
    VexaCGet first("r"), second("s"), none("t");
    // The absent row stands between the others, so a result handed to the wrong get would show. It
    // has to stay absent until "t" is put below.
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

  // What is sent fills its pages.
  const std::string full(2 * 8192 - 48, 'v');
  VexaCPut last("t", TYPE_PUT_ROW);
  last.rc.FindOrAddFamily("f").id = family;
  last.addCell("f", "q", full, kRowColDefaultVersion, false);
  puts = {&last};
  EXPECT_EQ(apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true}),
            0);
  // 16,336 bytes of value and 48 for all the rest make 16,384, which is two pages of 8,192 with
  // nothing left over.
  EXPECT_EQ(cluster_->Requests(DBServerProgramId, PutProc).back().dataLen, 2 * 8192u);
}

}  // namespace
}  // namespace vexa::fs
