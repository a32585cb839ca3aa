// Rows of tables in the local cluster: put, read and changed by the calls that the faces use.

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <deque>
#include <map>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/get.h"
#include "fs/client/fileclient/cc/tables/api_common/put.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;
using Model = std::map<string, string>;

class RowsTest : public test::TableTest {
 protected:
  // With one family, f.
  void MakeTable(const std::vector<StringRef>& splitKeys = {}) {
    table_ = Create(splitKeys);
    ASSERT_TRUE(table_);
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_maxversions(1);
    ASSERT_EQ(CreateColumnFamily(*client_, table_->primaryFid(), "f", family, nullptr), 0);
    family_ = static_cast<int>(Table::Of(*table_).schema().Get()->families.at(0).id);
  }

  // Without a value the row is deleted.
  int Put(const Model& rows,
          const PutOptions& options = {.shouldFlush = true, .shouldBlock = true}) {
    std::deque<VexaCPut> puts;
    std::vector<ApiCommonPut*> list;
    for (const auto& [key, value] : rows) {
      VexaCPut& put = puts.emplace_back(key, value.empty() ? TYPE_DELETE_ROW : TYPE_PUT_ROW);
      if (!value.empty()) {
        put.rc.GetFamily("f").id = family_;
        put.addCell("f", "q", value, kRowColDefaultVersion, false);
      }
      list.push_back(&put);
    }
    return apiCommonPutOrDelete(&list, table_.get(), options);
  }

  struct Read {
    int err = 0;
    Model rows = {};
  };
  enum How { kBatched, kMultiTablet };
  Read Get(const std::vector<string>& keys, How how = kBatched, bool shouldFlush = true) {
    std::deque<VexaCGet> gets;
    std::vector<ApiCommonGet*> list;
    for (const string& key : keys) list.push_back(&gets.emplace_back(key));
    Read read{.err = how == kBatched
                         ? apiCommonGet(list, table_.get(), {.shouldFlush = shouldFlush})
                         : apiCommonMultiTabletGet(list, table_.get(), shouldFlush)};
    for (const VexaCGet& get : gets) {
      EXPECT_EQ(get.result != nullptr, read.err == 0);
      if (!get.result || get.result->cells().empty()) continue;
      read.rows[string(get.rowKey.view())] = get.result->cells()[0].value.view();
    }
    return read;
  }
  static std::vector<string> Keys(const Model& rows) {
    std::vector<string> keys;
    for (const auto& [key, value] : rows) keys.push_back(key);
    return keys;
  }
  static Model ManyRows(int count) {
    Model rows;
    for (int i = 0; i < count; ++i) {
      rows[string(1, static_cast<char>('a' + i % 26)) + std::to_string(i)] =
          string(static_cast<size_t>(i % 50 + 1), 'v') + std::to_string(i);
    }
    return rows;
  }

  InodeRef table_;
  int family_ = 0;
};

TEST_F(RowsTest, ArePutAndRead) {
  MakeTable({"k"});
  const Model rows = ManyRows(300);
  ASSERT_EQ(Put(rows), 0);
  std::vector<string> keys = Keys(rows);
  keys.push_back("absent");
  std::sort(keys.begin(), keys.end());
  for (const How how : {kBatched, kMultiTablet}) {
    cluster_->Log();
    const Read read = Get(keys, how);
    EXPECT_EQ(read.err, 0);
    EXPECT_EQ(read.rows, rows);
    // Up to 100 keys each: of one tablet, or of one server.
    EXPECT_EQ(Requests(GetProc), how == kBatched ? 4u : 0u);
    EXPECT_EQ(Requests(MultiTabletGetProc) > 0, how == kMultiTablet);
  }
  EXPECT_EQ(Get({}).err, 0);

  // Buffered rows are seen by gets that flush them.
  VexaCPut put("buffered", TYPE_PUT_ROW);
  put.rc.GetFamily("f").id = family_;
  put.addCell("f", "q", "1", kRowColDefaultVersion, false);
  VexaCPut empty("empty", TYPE_PUT_ROW);
  std::vector<ApiCommonPut*> list = {&empty, &put};
  EXPECT_EQ(apiCommonPutOrDelete(&list, table_.get(), {}), 0);
  EXPECT_EQ(list, std::vector<ApiCommonPut*>({&empty, nullptr}));
  EXPECT_EQ(Get({"buffered"}, kBatched, false).rows, Model());
  EXPECT_EQ(Get({"buffered"}).rows, Model({{"buffered", "1"}}));
}

}  // namespace
}  // namespace vexa::fs
