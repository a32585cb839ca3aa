// For tests of tables: each test has the name of a table in the cluster's root directory.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "tests/support/clienttest.h"

namespace vexa::test {

class TableTest : public ClientTest {
 protected:
  void SetUp() override {
    name_ = testing::UnitTest::GetInstance()->current_test_info()->name();
    path_ = "/" + name_;
    cluster_->Log();
  }

  fs::NewTable New(const fs::TableAttr* attr = nullptr) {
    return {.name = name_, .parent = client_->GetRootFid(), .mode = 0644, .attr = attr};
  }
  // Creates a table, split at the keys, and opens it.
  fs::InodeRef Create(const std::vector<fs::StringRef>& splitKeys = {},
                      const fs::TableAttr* attr = nullptr) {
    fs::Fid fid;
    EXPECT_EQ(CreatePreSplitTableRPC(*client_, New(attr), splitKeys, &fid), 0);
    return Open();
  }
  fs::InodeRef Open(int expected = 0) {
    int err = 0;
    fs::InodeRef table = OpenTable(*client_, path_, nullptr, &err);
    EXPECT_EQ(err, expected);
    EXPECT_EQ(static_cast<bool>(table), expected == 0);
    return table;
  }

  // How many came to table servers since the test began.
  static size_t Requests(int procedure) {
    return cluster_->Requests(fs::DBServerProgramId, procedure).size();
  }

  std::string name_, path_;
};

// On a secure cluster, where tables may want their rows encrypted on the wire.
class SealedTableTest : public TableTest {
 protected:
  static void SetUpTestSuite() { SetUpSecure(); }

  // Creates a table that wants this, with a family "f".
  fs::InodeRef CreateSealed(int* family) {
    fs::TableAttr attr;
    attr.set_wiresecurityenabledfrompolicies(true);
    const fs::Fid fid = Create({}, &attr)->primaryFid();
    EXPECT_EQ(CreateColumnFamily(*client_, fid, "f", {}, nullptr), 0);
    int err = 0;
    fs::InodeRef table = OpenTableWithFid(*client_, fid, nullptr, true, &err);
    EXPECT_EQ(err, 0);
    *family = static_cast<int>(fs::Table::Of(*table).schema().Get()->families.at(0).id);
    return table;
  }
};

}  // namespace vexa::test
