// Scans whose rows are encrypted on their way.
#include <gtest/gtest.h>

#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using SealedScansTest = test::SealedTableTest;

TEST_F(SealedScansTest, AreRead) {
  int family;
  const InodeRef table = CreateSealed(&family);
  VexaCPut put("key", TYPE_PUT_ROW);
  put.addCell("f", "q", "secret", kRowColDefaultVersion, false);
  // The first family entry exists only once addCell has made it, so the id is set after the cell.
  put.rc.columnFamilies[0].id = family;
  std::vector<ApiCommonPut*> puts = {&put};
  ASSERT_EQ(apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true}),
            0);

  ScannedRows rows;
  Scanner scanner(table.get(), {});
  EXPECT_EQ(scanner.Next(10, &rows), 0);
  ASSERT_EQ(rows.size(), 1u);
  // Key and row lie one behind the other in data, so a single string of both lengths holds them.
  const std::string row(rows[0].data, rows[0].keyLength + rows[0].rowLength);
  EXPECT_EQ(row.substr(0, 3), "key");
  EXPECT_NE(row.find("secret"), std::string::npos);

  // Injected after the good scan, so that only the second scanner meets the damage. By then rows
  // still holds the row read before, which makes the last check prove that a failed Next empties
  // it.
  cluster_->Inject({.program = DBServerProgramId, .procedure = ScanProc, .flip = 20});
  Scanner damaged(table.get(), {});
  EXPECT_EQ(damaged.Next(10, &rows), EIO);
  EXPECT_TRUE(rows.empty());
}

}  // namespace
}  // namespace vexa::fs
