// Rows on their way from the C API's objects into requests, and from replies into results.
#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/schema.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_inc.h"
#include "fs/common/arena.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::fs {
namespace {

using std::string;
// Cells writes this time as "now". A family's range of times leaves it out: RowMessage puts cells
// at 7, 3 and kLatest, and the family is sent with minTs 3 and maxTs 7.
constexpr int64_t kLatest = INT64_MAX;

string Str(const StringRef& s) { return string(s.view()); }

// What a put sends.
struct SentRow {
  string bytes;  // without the key
  CompressedRow message;
  std::vector<RowWriter::Family> families;
  int err;

  // The writer gives its output to the lambda, which appends it to bytes through the untyped
  // pointer. It knows the address of bytes only within this constructor, so a SentRow may be moved
  // later, as a growing vector does.
  explicit SentRow(ApiCommonPut& put, bool isJson = false) {
    RowWriter writer(
        [](void* out, const uint8_t* data, size_t len) {
          static_cast<string*>(out)->append(reinterpret_cast<const char*>(data), len);
        },
        &bytes, isJson);
    // The error is kept instead of checked, as some tests want to see it: Sent turns it into text
    // such as "error 22".
    err = ParseRow(&put, &writer);
    writer.FillCompressedRow(&message);
    families = writer.families;
    EXPECT_EQ(writer.length, bytes.size());
  }
};

// A result's cells: "1:q@5=v 2:q@3=delete"
string Cells(const VexaCResult& result) {
  string text;
  // All families share one array of cells, and each names its part of it by firstCell and
  // numCells.
  for (const VexaCResult::Family& family : result.families()) {
    for (uint32_t i = 0; i < family.numCells; ++i) {
      const VexaCResult::Cell& cell = result.cells()[family.firstCell + i];
      const string ts = cell.ts == kLatest ? "now" : std::to_string(cell.ts);
      text += text.empty() ? "" : " ";
      text += std::to_string(family.id) + ":" + Str(cell.qualifier) + "@" + ts + "=" +
              (cell.isDelete        ? "delete"
               : cell.isDeleteExact ? "exact"
                                    : Str(cell.value));
    }
  }
  return text;
}

// The cells of a put as change data shows them.
string Sent(VexaCPut& put) {
  // Ids are given after a family was added, so the families can be out of order until here.
  // RowMessage adds id 2 before id 1 and finds 1 in front after Sort.
  put.rc.Sort();
  SentRow sent(put);
  if (sent.err) return "error " + std::to_string(sent.err);
  ParsedRow work;
  VexaCResult result("", 0);
  // This form of extractResult takes the message of the put itself and shows a family's deletion
  // as a cell without a qualifier. The form for a get's reply leaves such cells out.
  EXPECT_EQ(result.extractResult(StringRef(sent.bytes), sent.message, &work), 0);
  return Cells(result);
}

TEST(Put, CellsByType) {
  struct {
    PutType type;
    const char* expected;
  } const cases[] = {
      {TYPE_PUT_ROW_ASYNC, "1:@now= 1:q@5=new 1:q@4=old 1:r@3=delete"},
      {TYPE_DELETE_CELLS, "1:@now=delete"},  // the family's deletion covers its columns
      {TYPE_DELETE_COLUMN_ASYNC, "1:@now=delete"},
  };
  for (const auto& c : cases) {
    VexaCPut put("key", c.type);
    put.rc.FindOrAddFamily("f").id = 1;
    // The cells are added in reverse, so the first case shows that columns come out by qualifier
    // and versions from new to old. The last argument asks for a deletion: a put makes one of r
    // only, while the deleting types also make one of the last cell, which is added with false.
    put.addCell("f", "r", "", 3, true);
    put.addCell("f", "q", "old", 4, false);
    put.addCell("f", "q", "new", 5, false);
    put.addCell("f", "", "", kLatest, false);
    EXPECT_EQ(Sent(put), c.expected) << static_cast<int>(c.type);
  }

  // For exact deletions the flag decides: q@5 comes back as "exact" with true and as a plain
  // "delete" with false. For the other type, an empty qualifier deletes the family up to that time
  // instead of a column.
  struct {
    PutType type;
    const char *qualifier, *expected;
    bool deleteColumn;
  } const deletes[] = {
      {TYPE_DELETE_COLUMN_ASYNC, "q", "1:q@5=delete", true},
      {TYPE_DELETE_COLUMN_ASYNC, "", "1:@5=delete", true},
      {TYPE_DELETE_EXACT_ASYNC, "q", "1:q@5=exact", true},
      {TYPE_DELETE_EXACT_ASYNC, "q", "1:q@5=delete", false},
      {TYPE_DELETE_EXACT_ASYNC, "", "1:@5=delete", false},
  };
  for (const auto& c : deletes) {
    VexaCPut put("key", c.type);
    put.rc.FindOrAddFamily("f").id = 1;
    put.addCell("f", c.qualifier, "", 5, c.deleteColumn);
    EXPECT_EQ(Sent(put), c.expected) << static_cast<int>(c.type) << c.qualifier;
  }

  // A family that is deleted twice, and its columns as well.
  const auto deletion = [](int64_t familyTs, int64_t columnTs) {
    VexaCPut put("key", TYPE_DELETE_COLUMN_ASYNC);
    put.rc.FindOrAddFamily("f").id = 1;
    put.addCell("f", "", "", 5, true);
    put.addCell("f", "q", "", columnTs, true);
    put.addCell("f", "", "", familyTs, true);
    return Sent(put);
  };
  // Of the family's two deletions the later one counts, here 7 rather than 5, and it covers a
  // column deleted at the same time. In the next case 5 is later than 3 and covers the column's 4.
  EXPECT_EQ(deletion(7, 7), "1:@7=delete");
  EXPECT_EQ(deletion(3, 4), "1:@5=delete");
  // 22 is EINVAL. The column's deletion at 8 is later than the family's at 7, so it can't be
  // dropped as covered.
  EXPECT_EQ(deletion(7, 8), "error 22");  // there is no place for the later one
}

TEST(Put, RowMessage) {
  VexaCPut put("key", TYPE_PUT_ROW_ASYNC);
  // This family gets no cells but is sent all the same, with length 0. Its minTs is greater than
  // its maxTs, which is how an empty range of times looks.
  put.rc.FindOrAddFamily("g").id = 2;
  put.addCell("f", "q", "v", 7, false);
  put.addCell("f", "r", "v", 3, false);
  put.addCell("f", "s", "v", kLatest, false);
  // addCell has already made an entry for "f", which is found here and gets its id afterwards.
  put.rc.FindOrAddFamily("f").id = 1;
  put.rc.Sort();
  EXPECT_EQ(put.getNumCells(), 3u);
  SentRow sent(put);
  ASSERT_EQ(sent.families.size(), 2u);
  EXPECT_EQ(sent.families[0].id, 1);
  EXPECT_EQ(sent.families[0].minTs, 3);
  EXPECT_EQ(sent.families[0].maxTs, 7);
  EXPECT_EQ(sent.families[1].length, 0u);
  EXPECT_GT(sent.families[1].minTs, sent.families[1].maxTs);
  // The size is asked for before a row is encoded, so it may be too large but not too small. The 3
  // is the length of the key.
  EXPECT_GE(put.getRowSize(), 3 + sent.bytes.size());
  EXPECT_FALSE(sent.message.isdelete() || sent.message.has_timestamp());

  // A deletion of a row has no cells, and a time only in binary tables.
  VexaCPut del("key", TYPE_DELETE_ROW_ASYNC);
  // This cell must not show up in what is sent: the type deletes the whole row, whatever cells it
  // has.
  del.addCell("f", "q", "v", 7, false);
  del.timestamp = 9;
  SentRow binary(del), json(del, true);
  EXPECT_TRUE(binary.message.isdelete() && json.message.isdelete());
  EXPECT_EQ(binary.message.timestamp(), 9);
  EXPECT_FALSE(json.message.has_timestamp());
  EXPECT_TRUE(binary.bytes.empty() && binary.families.empty());

  VexaCPut document("key", TYPE_PUT_ROW_ASYNC);
  document.isJson = true;
  document.rc.FindOrAddFamily("f").jsonData = "{bytes}";
  document.userTimestamp.Set(5, 0);
  document.minSnapId = 4;
  document.msiRowInfo = std::make_unique<MSIRowInfo>();
  EXPECT_FALSE(document.IsMSIGenerateVersionId());
  // A row info without actions isn't enough, as the check above shows; the bit for the version id
  // has to be set. Both bits together are the 8193 that the message must contain below.
  document.msiRowInfo->set_actions(MPTUpdateAcl | MPTGenerateVersionId);
  EXPECT_TRUE(document.IsMSIGenerateVersionId());
  SentRow doc(document, true);
  // SentRow fills the message from the writer only, so the actions are added by a call of their
  // own.
  document.AddMSIActionToCompressedRow(&doc.message);
  EXPECT_EQ(doc.bytes, "{bytes}");
  EXPECT_EQ(doc.message.timestamp(), 5);
  EXPECT_TRUE(doc.message.has_msuniq());
  EXPECT_EQ(doc.message.minsnapid(), 4u);
  EXPECT_EQ(doc.message.msirowinfo().actions(), 8193u);
}

// A get's reply with some rows, in an arena of its own.
struct Reply {
  // Reply has no destructor that frees this. A test gives the arena to apiCommonFreeArenas when it
  // has extracted its results, and may look at these only through what they kept or copied.
  Arena* arena = new Arena(ArenaDbg::TagMisc);
  iovec payload{};
  std::vector<GetResponse::Row> rows;

  explicit Reply(const std::vector<SentRow>& sent) {
    for (const SentRow& row : sent) payload.iov_len += row.bytes.size();
    payload.iov_base = arena->Allocate(payload.iov_len);
    uint32_t offset = 0;
    for (const SentRow& row : sent) {
      row.bytes.copy(static_cast<char*>(payload.iov_base) + offset, row.bytes.size());
      GetResponse::Row& message = rows.emplace_back();
      // The rows lie behind one another in one payload. With rows of 10 and 20 bytes, the offsets
      // are 0 and 10.
      message.set_offset(offset);
      *message.mutable_values() = row.message.families();
      offset += static_cast<uint32_t>(row.bytes.size());
    }
  }
};

// Random rows come back as they were put, also when the reply is gone: large rows keep its memory,
// small ones have copies.
TEST(Get, RowsOutliveTheirReply) {
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    std::vector<SentRow> sent;
    std::vector<string> expected;
    for (unsigned n = 1 + random() % 12; n > 0; --n) {
      // Family id, qualifier, time and value. The maps sort just as a result does, with the newest
      // time first because of std::greater, so the expected text can be built in the same loop
      // that fills the put.
      std::map<int, std::map<string, std::map<int64_t, string, std::greater<>>>> model;
      for (unsigned cells = random() % 10; cells > 0; --cells) {
        string qualifier(random() % 3, static_cast<char>('a' + random() % 2));
        // A second cell with the same column and time replaces the first one, so the put has no
        // duplicates. Lengths up to 699 give both small and large rows.
        model[1 + random() % 3][qualifier][random() % 5] = string(random() % 700, 'v');
      }
      VexaCPut put("key", TYPE_PUT_ROW_ASYNC);
      string text;
      for (auto& [id, columns] : model) {
        const string name = "f" + std::to_string(id);
        for (auto& [qualifier, versions] : columns) {
          for (auto& [ts, value] : versions) {
            put.addCell(name, qualifier, value, ts, false);
            text += (text.empty() ? "" : " ") + std::to_string(id) + ":" + qualifier + "@" +
                    std::to_string(ts) + "=" + value;
          }
        }
        // The put only refers to the name, which doesn't outlive this loop.
        put.rc.columnFamilies.back().id = id;
        // back() is the family of this round, since each family in the model has at least one cell
        // and addCell has just added it.
        put.rc.columnFamilies.back().family = {};
      }
      sent.emplace_back(put);
      expected.push_back(text);
    }

    // The results live outside the block, so they are compared after the arena was given back. One
    // ParsedRow serves all rows of a reply, so a result must not depend on it either.
    std::vector<std::unique_ptr<VexaCResult>> results;
    {
      Reply reply(sent);
      ParsedRow work;
      for (const GetResponse::Row& row : reply.rows) {
        VexaCGet get("key");
        ASSERT_EQ(get.setResult(reply.payload, row, false, 1, reply.arena, &work), 0);
        results.push_back(std::move(get.result));
      }
      apiCommonFreeArenas(reply.arena);
    }
    for (size_t i = 0; i < results.size(); ++i) EXPECT_EQ(Cells(*results[i]), expected[i]);
  }
}

// Bytes, offsets and lengths of a reply with errors: the sanitizer sees reads beyond the payload.
TEST(Get, DamagedReplies) {
  VexaCPut put("key", TYPE_PUT_ROW_ASYNC);
  put.rc.FindOrAddFamily("f").id = 1;
  put.rc.FindOrAddFamily("g").id = 2;
  put.addCell("f", "q", "value", 5, false);
  put.addCell("f", "q", "older", 4, false);
  const string longValue(300, 'x');
  put.addCell("g", "r", longValue, 5, false);
  const SentRow sent(put);
  std::mt19937 random(5);
  int good = 0;
  for (int i = 0; i < 50000; ++i) {
    // One reply in three is cut off at a random place, which is less than its full size.
    const size_t size = i % 3 ? sent.bytes.size() : random() % sent.bytes.size();
    // The buffer has exactly the size of the payload, so that a read of even one byte too many
    // leaves the allocation.
    const std::unique_ptr<char[]> payload(new char[size]);
    memcpy(payload.get(), sent.bytes.data(), size);
    if (size && i % 2) payload[random() % size] = static_cast<char>(random());
    GetResponse::Row row;
    *row.mutable_values() = sent.message.families();
    // Limits at which sums go wrong: UINT32_MAX - 30 plus a length of more than 30 no longer fits
    // into 32 bits, and the size itself is the first offset beyond the payload.
    const uint32_t numbers[] = {0, 1, 7, UINT32_MAX, static_cast<uint32_t>(size), UINT32_MAX - 30};
    if (i % 5 == 1) row.set_offset(numbers[random() % 6]);
    if (i % 5 == 2) row.mutable_values(random() % 2)->set_length(numbers[random() % 6]);

    ParsedRow work;
    VexaCResult result("key", 0);
    const int err = result.extractResult({payload.get(), size}, row, false, nullptr, &work);
    if (err) {
      EXPECT_TRUE(err == EPROTO || err == EBADMSG) << err;
      EXPECT_TRUE(result.cells().empty() && result.families().empty());
    }
    good += !err;
    // This reads each qualifier and value that the result refers to, so a reference beyond the
    // payload is noticed even if extractResult had no objection.
    Cells(result);
  }
  // Replies with an even i that 3 doesn't divide and with i % 5 other than 1 or 2 stay as they
  // were. These are 6 of 30, or about 10000, so the loop must see many good ones.
  EXPECT_GT(good, 1000);

  // A value in front of a row marker belongs to no column.
  const string odd("\x84\x01\x00q\x10\5\0\0\0\0\0\0\0\1v\x84", 16);
  GetResponse::Row row;
  row.add_values()->set_length(static_cast<uint32_t>(odd.size()));
  ParsedRow work;
  VexaCResult result("key", 0);
  EXPECT_EQ(
      result.extractResult({const_cast<char*>(odd.data()), odd.size()}, row, false, nullptr, &work),
      EBADMSG);
}

TEST(Result, ScansDocumentsAndNames) {
  VexaCPut put("key", TYPE_DELETE_COLUMN_ASYNC);
  put.addCell("f", "", "", 5, false);
  put.addCell("g", "q", "", 5, false);
  put.rc.FindOrAddFamily("f").id = 1;
  put.rc.FindOrAddFamily("g").id = 2;
  const SentRow sent(put);

  // A get leaves out that a family was deleted; a scan shows it.
  ParsedRow work;
  Reply reply({sent});
  VexaCResult get("key", 0);
  ASSERT_EQ(get.extractResult(reply.payload, reply.rows[0], false, reply.arena, &work), 0);
  apiCommonFreeArenas(reply.arena);
  EXPECT_EQ(Cells(get), "2:q@5=delete");

  string data = "key" + sent.bytes;
  std::vector<ScannedRow::Family> families;
  for (const FamilyValueIndex& family : sent.message.families()) {
    families.push_back({family.id(), family.length()});
  }
  ScannedRow row{data.data(), 3, sent.bytes.size(), families};
  VexaCResult scan("", 0);
  ASSERT_EQ(scan.parseScannedRow(row, &work, false), 0);
  // The scanned row is overwritten, so the key and the cells below can only come from a copy in
  // the result.
  data.assign(data.size(), '?');
  EXPECT_EQ(Str(scan.rowKey()), "key");
  EXPECT_EQ(Cells(scan), "1:@5=delete 2:q@5=delete");
  // The families' lengths now add up to one byte more than the row has, which is EPROTO. Bytes
  // that fit the lengths but can't be parsed are EBADMSG, and neither leaves a key in the result.
  --row.rowLength;
  EXPECT_EQ(VexaCResult("", 0).parseScannedRow(row, &work, false), EPROTO);
  const string junk = "key" + string(sent.bytes.size(), '?');
  ScannedRow damaged{junk.data(), 3, sent.bytes.size(), families};
  VexaCResult refused("", 0);
  EXPECT_EQ(refused.parseScannedRow(damaged, &work, false), EBADMSG);
  EXPECT_EQ(Str(refused.rowKey()), "");

  // The schema knows only family 2. Family 1 gets no name, hence the error, but "g" is still set
  // for the cell that is read below, even after the test has dropped its schema.
  auto schema = std::make_shared<TableSchema>();
  schema->families.resize(1);
  schema->families[0].id = 2;
  schema->families[0].name = "g";
  EXPECT_EQ(scan.populateFamilyNames(schema), ENOMEM);
  schema.reset();
  VexaCCell cell;
  ASSERT_EQ(scan.getCellAt(1, &cell), 0);
  EXPECT_EQ(Str(cell.family) + Str(cell.qualifier) + Str(cell.row), "gqkey");
  EXPECT_EQ(scan.getCellAt(2, &cell), ERANGE);
  EXPECT_EQ(scan.getCell(2, "q", &cell), 0);
  EXPECT_EQ(scan.getCell(2, "r", &cell), ENOENT);
  EXPECT_EQ(scan.getCell(3, "q", &cell), ENOENT);

  // Documents stay encoded.
  GetResponse::Row document;
  document.add_values()->set_length(10);
  document.add_values()->set_length(20);
  string bytes(30, 'd');
  ASSERT_EQ(get.extractResult({bytes.data(), 30}, document, true, nullptr, &work), 0);
  EXPECT_EQ(get.families()[1].offset, 10u);
  EXPECT_EQ(get.rowBuffer().size(), 30u);
}

TEST(Result, IncrementsAndAppends) {
  VexaCIncrement increment("key");
  increment.addAmount("f", "a", 1);
  increment.addAmount("f", "b", -2);
  increment.addAmount("g", "c", 3);
  IncrementRequest request;
  increment.encodeIncDeltas(&request);
  EXPECT_EQ(request.amount(1), -2);
  IncrementResponse response;
  for (int i = 0; i < 3; ++i) response.add_cells()->set_newvalue(i + 10);
  // One failed cell makes the whole call return its status, but the result still has the others:
  // the third cell is 2 + 10, as eight raw bytes in the machine's order.
  response.mutable_cells(1)->set_status(EINVAL);
  EXPECT_EQ(increment.processResponse(response), EINVAL);
  VexaCCell cell;
  ASSERT_EQ(increment.result->getCellAt(2, &cell), 0);
  const int64_t twelve = 12;
  EXPECT_EQ(Str(cell.family) + Str(cell.qualifier), "gc");
  EXPECT_EQ(Str(cell.value), string(reinterpret_cast<const char*>(&twelve), 8));
  // Two cells for three amounts: they are matched by position, so a different number can't be
  // assigned.
  response.mutable_cells()->RemoveLast();
  EXPECT_EQ(increment.processResponse(response), EPROTO);

  VexaCPut append("key", TYPE_PUT_ROW);
  append.addCell("f", "q", "more", kLatest, false);
  RowConstraint columns;
  AppendRequest values;
  ASSERT_EQ(append.readKeyValues(&columns, &values), 0);
  EXPECT_EQ(columns.qualifiers(0).qualifiers(0) + values.values(0), "qmore");
  AppendResponse grown;
  grown.add_newvalues("some more");
  EXPECT_EQ(append.processResponse(grown), 0);
  EXPECT_FALSE(append.result);
  append.needResult = true;
  EXPECT_EQ(append.processResponse(grown), 0);
  EXPECT_EQ(Str(append.result->cells()[0].value), "some more");
}

TEST(Read, Constraint) {
  VexaCGet get("key");
  get.rc.addColumn("f", "");
  // An empty qualifier stands for the family. "f" is named twice with "g" in between, but the
  // message has one entry for each family, in the order of first use.
  get.rc.addColumn("g", "q");
  get.rc.addColumn("g", "q");
  get.rc.addColumn("f", "r");
  get.rc.minStamp = 5;
  RowConstraint message;
  get.rc.encodeRowConstraintMsg(&message, false, false);
  EXPECT_EQ(message.maxversions(), 1);
  EXPECT_EQ(message.mintimestamp(), 5);
  EXPECT_FALSE(message.has_maxtimestamp());
  ASSERT_EQ(message.qualifiers_size(), 2);
  EXPECT_EQ(message.qualifiers(1).qualifiers_size(), 1);

  // Columns keep their order, and each is named once.
  std::vector<std::string> names;
  // 7 and 500 have no common factor, so these are all numbers below 500, each once, as 0, 7, 14
  // and so on. A set that sorted them would be noticed.
  for (int i = 0; i < 500; ++i) names.push_back(std::to_string(i * 7 % 500));
  for (int twice = 0; twice < 2; ++twice) {
    for (const std::string& name : names) get.rc.addColumn("h", name);
  }
  message.Clear();
  get.rc.encodeRowConstraintMsg(&message, false, false);
  const auto& many = message.qualifiers(2).qualifiers();
  EXPECT_EQ(std::vector<std::string>(many.begin(), many.end()), names);

  EXPECT_EQ(get.setFilter("PrefixFilter('a')"), 0);
  EXPECT_TRUE(get.getFilterMsg());
  // A filter that can't be parsed also removes the one that was set before.
  EXPECT_EQ(get.setFilter("?"), EINVAL);
  EXPECT_FALSE(get.getFilterMsg());
}

// The arguments are start, end and key. The start belongs to the range and the end doesn't; an
// empty end means that there is none. "a\xff" is before "b" because the first byte decides.
TEST(Read, Ranges) {
  EXPECT_TRUE(InRange("", "", ""));
  EXPECT_TRUE(InRange("b", "d", "b"));
  EXPECT_TRUE(InRange("b", "d", "ba"));
  EXPECT_FALSE(InRange("b", "d", "d"));
  EXPECT_FALSE(InRange("b", "", "a\xff"));
}

}  // namespace
}  // namespace vexa::fs
