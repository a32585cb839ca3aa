// A program that only reads the changes of a table of the local cluster gets the same table.
#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/ondrel/cc/listener/cdcrecord.h"
#include "fs/common/arena.h"
#include "fs/common/cipher.h"
#include "fs/common/rowfmt/rowcoltime.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/changereader.h"
#include "tests/support/eventually.h"
#include "tests/support/randomdocuments.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;

// Writes random documents or cells to a table, replays the change messages taken from the cluster,
// and compares the outcome with what reads of the table return. MakeTable has to come first, as it
// adds the topic and fills the map from family ids to names or paths. ReadChanges needs that map
// to turn raw changes into text, which it feeds to the reader that keeps the replayed state.
// Documents compares after each step, Cells once after all its writes.
class ChangesTest : public test::TableTest {
 protected:
  // Creates a table with these families (names or paths) besides the default one, and a topic for
  // its changes.
  void MakeTable(bool isJson, const std::vector<string>& families) {
    TableAttr attr;
    attr.set_json(isJson);
    table_ = Create({}, &attr);
    ASSERT_TRUE(table_);
    const Fid& fid = table_->primaryFid();
    for (const string& name : families) {
      ColumnFamilyAttr family;
      if (isJson) family.set_jsonfamilypath(name);
      family.mutable_schfamily()->set_maxversions(1);
      ASSERT_EQ(CreateColumnFamily(*client_, fid, name, family, nullptr), 0);
    }
    TableReplicaDesc topic;
    topic.set_tablepath("/stream");
    topic.set_topicname("changes");
    topic.mutable_cdcinfo()->set_version(1);
    uint64_t version;
    ReplicaSupport support;
    ASSERT_EQ(AddTableReplica(*client_, fid, topic, nullptr, &version, &support), 0);
    // The ids come from the schema, so it is updated after the families have been added and before
    // the map is filled from it.
    ASSERT_EQ(Table::Of(*table_).schema().UpdateSchema(), 0);
    const SchemaRef schema = Table::Of(*table_).schema().Get();
    for (const TableSchema::Family& f : schema->families) {
      families_.InsertOrReplace(f.id, isJson ? f.jsonPath : f.name);
    }
  }

  void ReadChanges() {
    for (const string& message : cluster_->TakeChanges(path_)) {
      // A message is two 32-bit lengths, a protobuf head and the data. With lengths 20 and 100 it
      // has 8 + 20 + 100 = 128 bytes.
      uint32_t lengths[2];
      ASSERT_GE(message.size(), sizeof lengths);
      memcpy(lengths, message.data(), sizeof lengths);
      ASSERT_EQ(message.size(), sizeof lengths + lengths[0] + lengths[1]);
      RawChangeData change;
      const char* const head = message.data() + sizeof lengths;
      ASSERT_TRUE(change.ParseFromArray(head, static_cast<int>(lengths[0])));
      const StringRef text =
          recAsJsonString(&arena_, families_, change, {head + lengths[0], lengths[1]});
      ASSERT_TRUE(text.data());
      // Kept after the loop so that a later mismatch can show it. If no change arrives, it is
      // still the text of an earlier one.
      last_ = text.view();
      ASSERT_TRUE(reader_.Take(last_)) << last_;
    }
  }

  Arena arena_{ArenaDbg::TagMisc};
  InodeRef table_;
  CfIdPathMap families_;
  test::ChangeReader reader_;
  string last_;  // the text of the last change
};

TEST_F(ChangesTest, Documents) {
  MakeTable(true, {"b", "c.d"});
  test::RandomDocuments random(&arena_, false);
  for (int i = 0; i < 1000; ++i) {
    const string name = random.Name();
    StringRef key;
    // The key is a type byte followed by the name, so "ab" gives three bytes. The concatenated
    // string is a temporary, hence the copy into the arena.
    key.CopyMem(static_cast<char>(FIELD_TYPE_UTF8) + name, &arena_);
    // When Change returns null, nothing is written in this round, but the comparison below still
    // runs.
    if (random.Odds(20)) {
      ASSERT_EQ(jsonDelete(table_.get(), {&key, 1}), 0);
    } else if (Document* const doc = random.Change(reader_.documents[name])) {
      JsonRecord record(key, &arena_, doc);
      JsonRecord* const records[] = {&record};
      // -1 means that the callback hasn't run yet, since 0 is success.
      std::atomic<int> told = -1;
      ASSERT_EQ(jsonPut(
                    &arena_, table_.get(), records,
                    [](void* ctx, const int* errs, const int*, int) {
                      *static_cast<std::atomic<int>*>(ctx) = *errs;
                    },
                    &told),
                0);
      // The result of the put arrives through the callback. Without waiting for it, the changes
      // and the row could be read before the write is done.
      Table::Of(*table_).puts().StartFlush();
      ASSERT_TRUE(test::Eventually([&] { return told == 0; }));
    }
    ReadChanges();
    std::vector<JsonRow> rows;
    ASSERT_EQ(jsonGet(&arena_, table_.get(), {&key, 1}, {}, false, &rows), 0);
    // A row that was deleted or never written has no record and counts as an empty document.
    Document* const stored =
        rows.at(0).record ? rows[0].record->getDocument() : Document::Alloc(&arena_, true, false);
    // A reference into the map, so the empty document made for a new name stays there for later
    // rounds.
    Document*& seen = reader_.documents[name];
    if (!seen) seen = Document::Alloc(&arena_, false, false);
    ASSERT_TRUE(test::DropEmptyMapsAndCompare(stored, seen))
        << i << ": " << last_ << "\n"
        << stored->ToString(false) << seen->ToString(false);
  }
  apiCommonFreeArenas(arena_.getNext());
}

TEST_F(ChangesTest, Cells) {
  MakeTable(false, {"f", "g"});
  // The fixed seed gives the same sequence of operations in each run.
  std::mt19937 random(27);
  for (int i = 0; i < 2000; ++i) {
    // Only ten rows share 2000 operations, so cells are often overwritten and deleted rows are
    // filled again.
    const string key = "row" + std::to_string(random() % 10);
    const bool isDelete = random() % 10 == 0;
    const string value = std::to_string(i);  // has to outlive the put, like all texts
    string columns[2];
    VexaCPut put(key, isDelete ? TYPE_DELETE_ROW : TYPE_PUT_ROW);
    for (const auto& [id, name] : families_) {
      // A delete names no family. A put always takes the first family and each further one half of
      // the time, so it is never empty.
      if (isDelete || (!put.rc.columnFamilies.empty() && random() % 2)) continue;
      put.rc.FindOrAddFamily(name).id = static_cast<int32_t>(id);
      string& column = columns[put.rc.columnFamilies.size() - 1];
      column.assign(1, static_cast<char>('a' + random() % 5));
      put.addCell(name, column, value, kRowColDefaultVersion, random() % 4 == 0);
    }
    std::vector<ApiCommonPut*> puts = {&put};
    // Blocks because the put and its texts are local to this round.
    ASSERT_EQ(apiCommonPutOrDelete(&puts, table_.get(), {.shouldFlush = true, .shouldBlock = true}),
              0);
  }
  ReadChanges();
  for (int i = 0; i < 10; ++i) {
    const string key = "row" + std::to_string(i);
    VexaCGet get(key);
    ASSERT_EQ(apiCommonGet({&get}, table_.get(), {.shouldFlush = true}), 0);
    std::map<string, string> stored;
    for (const VexaCResult::Family& family : get.result->families()) {
      // Cells of all families lie in one array. A family with firstCell 3 and numCells 2 owns
      // cells 3 and 4.
      for (uint32_t c = family.firstCell; c < family.firstCell + family.numCells; ++c) {
        const VexaCResult::Cell& cell = get.result->cells()[c];
        stored[*families_.Lookup(family.id) + "." + string(cell.qualifier.view())] =
            cell.value.view();
      }
    }
    uint8_t name[20] = {};
    uint32_t length = sizeof name;
    // The reader files rows under the Base64 form of their key: "row0" becomes "cm93MA==". The 4
    // is the key's length, which holds only while i has one digit. The length goes in as the
    // buffer's capacity and comes back as the size of the result.
    encodeBase64(reinterpret_cast<const uint8_t*>(key.data()), 4, name, &length);
    const auto seen = reader_.cells.find(string(reinterpret_cast<char*>(name), length));
    // A row that the reader doesn't know equals one without stored cells.
    EXPECT_EQ(seen == reader_.cells.end() ? (std::map<string, string>()) : seen->second, stored);
  }
}

}  // namespace
}  // namespace vexa::fs
