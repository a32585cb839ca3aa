// Scans of tables whose tablets split, merge and move meanwhile, for callers who wait and for those
// who can't.
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/tables/api_common/put.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/scanner/scanapi.h"
#include "fs/common/rowfmt/rowcol.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;
using Model = std::map<string, string>;

enum class Face { kWaits, kCallsBack };

class ScannerTest : public test::TableTest, public testing::WithParamInterface<Face> {
 protected:
  void SetUp() override {
    TableTest::SetUp();
    static int number = 0;
    name_ = "scans" + std::to_string(++number);
    path_ = "/" + name_;
  }

  // With a family "f".
  void CreateTable(const std::vector<StringRef>& splitKeys = {}) {
    const Fid fid = Create(splitKeys)->primaryFid();
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_maxversions(1);
    ASSERT_EQ(CreateColumnFamily(*client_, fid, "f", family, nullptr), 0);
    int err = 0;
    table_ = OpenTableWithFid(*client_, fid, nullptr, true, &err);
    ASSERT_TRUE(table_) << err;
  }

  void Put(const Model& rows,
           const PutOptions& options = {.shouldFlush = true, .shouldBlock = true}) {
    const int family = static_cast<int>(Table::Of(*table_).schema().Get()->families.at(0).id);
    std::vector<std::unique_ptr<VexaCPut>> own;
    std::vector<ApiCommonPut*> puts;
    for (const auto& [key, value] : rows) {
      own.push_back(std::make_unique<VexaCPut>(key, TYPE_PUT_ROW));
      own.back()->addCell("f", "q", value, kRowColDefaultVersion, false);
      own.back()->rc.columnFamilies[0].id = family;
      puts.push_back(own.back().get());
    }
    ASSERT_EQ(apiCommonPutOrDelete(&puts, table_.get(), options), 0);
  }
  // "key000", "key001", ...
  void Fill(int count, size_t valueSize) {
    for (int i = 0; i < count; ++i)
      rows_[Key(i)] = string(valueSize, static_cast<char>('a' + i % 26));
    Put(rows_);
  }
  static string Key(int i) {
    char key[16];
    snprintf(key, sizeof key, "key%05d", i);
    return key;
  }

  int Next(Scanner* scanner, size_t most, ScannedRows* rows) {
    if (GetParam() == Face::kWaits) return scanner->Next(most, rows);
    ScanNext next;
    next.scanner = scanner;
    next.most = most;
    SyncWrapper done;
    next.Start(*client_, &SyncWrapper::Signal, &done);
    const int err = done.Wait();
    *rows = next.rows;
    return err;
  }
  void Close(Scanner* scanner) {
    if (GetParam() == Face::kWaits) return scanner->Close();
    SyncWrapper done;
    scanner->CloseAsync(&SyncWrapper::Signal, &done);
    EXPECT_EQ(done.Wait(), 0);
  }

  // The values as the rows have them.
  static string Value(const FetchedRow& row) {
    VexaCResult result("", 0);
    ParsedRow work;
    EXPECT_EQ(result.parseScannedRow(row, &work, false), 0);
    return result.cells().size() == 1 ? string(result.cells()[0].value.view()) : "no value";
  }
  // All rows that are left; `step` runs before each call.
  int Read(Scanner* scanner, Model* found, const std::function<void()>& step = {}) {
    string last;
    for (;;) {
      if (step) step();
      ScannedRows rows;
      if (const int err = Next(scanner, 100, &rows)) return err;
      if (rows.empty()) return 0;
      for (const FetchedRow& row : rows) {
        const string key(row.data, row.keyLength);
        EXPECT_LT(last, key);
        last = key;
        (*found)[key] = Value(row);
      }
    }
  }
  Model Rows(const string& from, const string& to) {
    return {rows_.lower_bound(from), to.empty() ? rows_.end() : rows_.lower_bound(to)};
  }

  InodeRef table_;
  Model rows_;
};

TEST_P(ScannerTest, FindsAllRowsWhereverTheyMove) {
  CreateTable({"key01000", "key02000"});
  Fill(3000, 400);
  std::mt19937 random(7);
  const auto any = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
  const auto disturb = [&] {
    const string key = path_ + " " + Key(any(3000));
    switch (any(12)) {
      case 0:
        cluster_->Order("split " + key);
        break;
      case 1:
        cluster_->Order("merge " + key);
        break;
      case 2:
        cluster_->Order("move " + key);
        break;
      case 3:
        cluster_->Inject(
            {.program = DBServerProgramId, .procedure = ScanProc, .reply = false, .close = true});
        break;
    }
  };
  for (int scan = 0; scan < 6; ++scan) {
    const string from = scan ? Key(any(1500)) : "", to = scan ? Key(1500 + any(1500)) : "";
    Scanner scanner(table_.get(), {.startKey = from, .stopKey = to});
    Model found;
    EXPECT_EQ(Read(&scanner, &found, disturb), 0);
    EXPECT_EQ(found, Rows(from, to)) << from << " - " << to;
    Close(&scanner);
  }
}

INSTANTIATE_TEST_SUITE_P(Faces, ScannerTest, testing::Values(Face::kWaits, Face::kCallsBack),
                         [](const auto& face) {
                           return face.param == Face::kWaits ? "Waits" : "CallsBack";
                         });

}  // namespace
}  // namespace vexa::fs
