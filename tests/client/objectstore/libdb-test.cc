// Rows that a C++ host has encoded itself.
#include "fs/client/fileclient/cc/objectstore/libdb.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <deque>
#include <future>

#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "tests/support/storedrows.h"
#include "tests/support/tabletest.h"

namespace vexa::libdb {
namespace {

using std::string;

// One cell "q" of the family 1, and what became of it.
struct EncodedRow {
  // The object must stay where it is once it is built: the vectors point into its own bytes, and
  // ForPut hands out its address. Copying or moving it would leave both pointing at the former
  // one.
  EncodedRow(const string& key, const string& value) : bytes(key) {
    fs::VexaCPut put(key, fs::TYPE_PUT_ROW);
    put.addCell("f", "q", value, fs::kRowColDefaultVersion, false);
    // Nothing here asks a table for the id, so it is set by hand. It must be that of "f" in the
    // tables that the tests open, which they check with GetFamilyId.
    put.rc.columnFamilies[0].id = 1;
    fs::RowWriter writer(fs::AppendToString, &bytes, false);
    EXPECT_EQ(ParseRow(&put, &writer), 0);
    writer.FillCompressedRow(&row);
    row.mutable_families(0)->set_length(static_cast<uint32_t>(writer.length));
    row.set_compressedkeylength(static_cast<uint32_t>(key.size()));
    row.set_payloadlength(static_cast<uint32_t>(bytes.size()));
    // The vectors are set after the last append, as growing may move the buffer of bytes. The
    // first covers the key and the one byte after it, the second all the rest: with the key "a"
    // and 20 bytes in all, 2 and 18. Their sum is payloadlength.
    vectors[0] = {bytes.data(), key.size() + 1};
    vectors[1] = {bytes.data() + key.size() + 1, bytes.size() - key.size() - 1};
  }
  MultiPutOne ForPut() { return {&row, vectors, 2, Ended, this}; }
  // Blocks until Ended has run. A promise gives its future only once, so each row can be awaited
  // one time.
  int Await() { return ended.get_future().get(); }
  static void Ended(void* row, int err) { static_cast<EncodedRow*>(row)->ended.set_value(err); }

  string bytes;
  fs::CompressedRow row;
  iovec vectors[2];
  std::promise<int> ended;
};

class LibdbTest : public test::TableTest {
 protected:
  // The home must be in the environment before connectCluster runs, which gets no more than the
  // name "local". The other cluster comes first, since the main one is introduced to it.
  static void SetUpTestSuite() {
    other_ = new test::LocalCluster({"--name=other"});
    cluster_ = new test::LocalCluster;
    cluster_->Introduce(*other_);
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    client_ = fs::connectCluster("local", {}, nullptr);
    ASSERT_NE(client_, nullptr);
  }
  static void TearDownTestSuite() {
    TableTest::TearDownTestSuite();
    delete other_;
  }
  static inline test::LocalCluster* other_ = nullptr;

  // The family is added before the table is opened by its path. The caller has to close what it
  // gets with CloseInode.
  fs::InodePlus* OpenNew() {
    const fs::InodeRef table = Create();
    EXPECT_EQ(CreateColumnFamily(*client_, table->primaryFid(), "f", {}, nullptr), 0);
    int err = -1;
    fs::InodePlus* const opened = OpenTable(client_, path_.c_str(), &err);
    EXPECT_EQ(err, 0);
    return opened;
  }
  // Takes the first cell of each row, which is enough because an EncodedRow holds just one.
  static std::map<string, string> Stored(fs::InodePlus* table) {
    std::map<string, string> values;
    for (const auto& [key, cells] : test::ReadStoredRows(cluster_, table->inode())) {
      values[key] = cells.front().value;
    }
    return values;
  }
};

TEST_F(LibdbTest, WritesRows) {
  fs::InodePlus* const table = OpenNew();
  EXPECT_FALSE(IsOndrel(table));
  EXPECT_EQ(GetFamilyId(client_, table, "f"), 1);
  EXPECT_EQ(GetFamilyId(client_, table, "g"), 0);
  fs::ColumnFamilyScanResponse families;
  fs::GetTableSchemaResponse schema;
  EXPECT_EQ(ListColumnFamily(client_, table, &families), 0);
  EXPECT_EQ(families.cfattrlist_size(), 1);
  EXPECT_EQ(GetTableAttr(client_, table, &schema), 0);
  EXPECT_TRUE(schema.has_attr());

  EncodedRow one("a", "1");
  // The 0 says only that the row was accepted. Its outcome comes through Ended, so the row has to
  // live until it is awaited after the flush.
  EXPECT_EQ(PutRow(client_, table, 0, &one.row, one.vectors, 2, false, EncodedRow::Ended, &one), 0);
  EXPECT_EQ(PutMultiRows(client_, table, 0, nullptr, 0, false, true), 0);

  // The third row gives a wrong length. It and those after it fail, the others arrive.
  std::deque<EncodedRow> rows;
  // A deque leaves its elements in place when it grows at the end. In a vector, adding "c" could
  // move "b" and spoil the pointers that puts already holds.
  std::vector<MultiPutOne> puts;
  for (const char* key : {"b", "c", "d", "e"}) {
    puts.push_back(rows.emplace_back(key, key).ForPut());
  }
  rows[2].row.set_payloadlength(1000);
  EXPECT_EQ(PutMultiRows(client_, table, 0, puts.data(), 4, false, false), EINVAL);
  // The failed rows are awaited before the flush and the good ones after it, so a refusal must
  // reach its callback without any flush.
  EXPECT_EQ(rows[2].Await(), EINVAL);
  EXPECT_EQ(rows[3].Await(), EINVAL);
  EXPECT_EQ(Flush(client_, table, 0), 0);
  EXPECT_EQ(one.Await(), 0);
  EXPECT_EQ(rows[0].Await(), 0);
  EXPECT_EQ(rows[1].Await(), 0);

  fs::InodePlus* const again = OpenTableWithFid(client_, GetPrimaryFid(table), nullptr);
  ASSERT_NE(again, nullptr);
  EncodedRow last("z", "9");
  EXPECT_EQ(PutRow(client_, again, 0, &last.row, last.vectors, 2, false, EncodedRow::Ended, &last),
            0);
  // Nobody has flushed the row "z". Closing with true has to bring it to its end, or Await would
  // hang and "z" would be missing below.
  CloseInode(client_, again, true);
  EXPECT_EQ(last.Await(), 0);
  EXPECT_EQ(Stored(table),
            (std::map<string, string>{{"a", "1"}, {"b", "b"}, {"c", "c"}, {"z", "9"}}));
  CloseInode(client_, table, false);
}

// Later calls may come with the client that found the link.
TEST_F(LibdbTest, FollowsLinksIntoOtherClusters) {
  int err = 0;
  fs::VexClient* const other = fs::connectCluster("other", {}, &err);
  ASSERT_NE(other, nullptr) << err;
  fs::Fid there, link;
  fs::NewTable made = New();
  made.parent = other->GetRootFid();
  ASSERT_EQ(CreatePreSplitTableRPC(*other, made, {}, &there), 0);
  ASSERT_EQ(CreateColumnFamily(*other, there, "f", {}, nullptr), 0);
  // From here on the pointer is only compared. The link must lead to this same client rather than
  // to a second one for that cluster.
  fs::ReleaseClient(other);
  ASSERT_EQ(createSymlink(*client_, client_->GetRootFid(), "/vexa/other", "away", &link), 0);

  fs::InodePlus* const table = OpenTable(client_, ("/away" + path_).c_str(), &err);
  ASSERT_NE(table, nullptr) << err;
  EXPECT_EQ(table->inode()->client(), other);
  EXPECT_EQ(GetFamilyId(client_, table, "f"), 1);
  EncodedRow row("a", "1");
  EXPECT_EQ(PutRow(client_, table, 0, &row.row, row.vectors, 2, false, EncodedRow::Ended, &row), 0);
  EXPECT_EQ(Flush(client_, table, 0), 0);
  EXPECT_EQ(row.Await(), 0);
  EXPECT_EQ(test::ReadStoredRows(other_, table->inode()).size(), 1u);
  CloseInode(client_, table, true);
}

TEST_F(LibdbTest, OpensTablesOnly) {
  const fs::Fid root = client_->GetRootFid();
  int err = 0;
  EXPECT_EQ(OpenTable(client_, "/nowhere", &err), nullptr);
  EXPECT_EQ(err, ENOENT);
  EXPECT_EQ(OpenTable(client_, nullptr, &err), nullptr);
  EXPECT_EQ(err, EINVAL);
  // The root exists, so the answer is EINVAL and not ENOENT: it can be found but isn't a table.
  EXPECT_EQ(OpenTableWithFid(client_, &root, &err), nullptr);
  EXPECT_EQ(err, EINVAL);
}

}  // namespace
}  // namespace vexa::libdb
