// Documents in tables of the local cluster.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <deque>
#include <map>
#include <thread>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/common/arena.h"
#include "fs/proto/dbfilters.pb.h"
#include "tests/support/eventually.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;

// Each test gets a new JSON table whose three families divide a document, so puts have to split it
// and gets to join it again. Put and Delete make the calls with callbacks wait, through Told,
// until as many results have come as were asked for. Get and Text then turn a row into a string,
// which is compared with that of the record that was put.
class JsonTablesTest : public test::TableTest {
 protected:
  // The table has families at "a", at "a.b", and for the rest.
  void SetUp() override {
    TableTest::SetUp();
    TableAttr attr;
    attr.set_json(true);
    table_ = Create({"key5"}, &attr);
    AddFamily("a", 2);  // LZ4
    AddFamily("a.b");
    testing::internal::CaptureStdout();  // the calls report faults there
  }
  void TearDown() override {
    const string said = testing::internal::GetCapturedStdout();
    if (HasFailure()) fputs(said.c_str(), stdout);
    apiCommonFreeArenas(arena_.getNext());
    TableTest::TearDown();
  }

  // The family's name is its path with an "f" before it, so the one at "a" is "fa", which
  // OnlyOneConditionalPutWins looks up. A failing ASSERT leaves just this helper, not SetUp.
  void AddFamily(const string& path, int compression = 31) {
    ColumnFamilyAttr family;
    family.set_jsonfamilypath(path);
    family.mutable_schfamily()->set_compression(static_cast<FileCompressionType>(compression));
    ASSERT_EQ(CreateColumnFamily(*client_, table_->primaryFid(), "f" + path, family, nullptr), 0);
    ASSERT_EQ(Table::Of(*table_).schema().UseCachedOrGetSchema(true), 0);
  }

  JsonRecord* NewRecord(const string& key) {
    return arena_.New<JsonRecord>(keys_.emplace_back(key), &arena_,
                                  Document::Alloc(&arena_, true, false));
  }

  // What became of the records, once all callbacks have come.
  std::vector<int> Put(const std::vector<JsonRecord*>& records, int expected = 0) {
    // The callbacks get the address of this local, so Await has to see all the results before it
    // returns. They are expected even when jsonPut itself gives an error, as with EACCES in
    // EveryRecordIsToldOnce.
    Told told(records.size());
    EXPECT_EQ(jsonPut(&arena_, table_.get(), records, &Told::Take, &told), expected);
    return told.Await(table_.get());
  }
  std::vector<int> Delete(const std::vector<StringRef>& keys) {
    Told told(keys.size());
    EXPECT_EQ(jsonDelete(&arena_, table_.get(), keys, &Told::Take, &told), 0);
    return told.Await(table_.get());
  }

  // A row that doesn't exist gives null with an err of 0. Without fields the whole row is read.
  JsonRecord* Get(const StringRef& key, const std::vector<StringRef>& fields = {}) {
    std::vector<JsonRow> rows;
    EXPECT_EQ(jsonGet(&arena_, table_.get(), {&key, 1}, fields, false, &rows), 0);
    EXPECT_EQ(rows.at(0).err, 0);
    return rows.at(0).record;
  }
  // Its fields in the order of their names.
  static string Text(JsonRecord* rec) { return rec ? Text(rec->getDocument()) : "none"; }
  // Sorts each level in place, as a record that was read may have its fields in another order than
  // one that was set. Each field ends with a space, so a.n = 5 alone gives "{a:{n:5 } }". What is
  // neither a document nor a string is read as an integer.
  static string Text(Document* doc) {
    doc->SortChildren();
    string text = "{";
    for (const DocKeyValue* const e : *doc) {
      if (!e) continue;
      text += string(e->Key().view()) + ":";
      if (e->GetDocument()) {
        text += Text(e->GetDocument());
      } else if (e->GetType() == FIELD_TYPE_UTF8) {
        text += e->GetValue()->value.v_utf8->Ref().view();
      } else {
        text += std::to_string(e->GetValue()->INT64Value());
      }
      text += " ";
    }
    return text + "}";
  }

  // One server after the other, for a moment.
  static void StopServersAndJoin(std::vector<std::thread>* threads) {
    for (const char* const server : {"fs0", "fs1"}) {
      cluster_->Stop(server);
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      cluster_->Start(server);
    }
    for (std::thread& thread : *threads) thread.join();
  }

  // Collects the results of one call. The index given to Take is the position of the record in
  // that call, and -1 marks a result that hasn't come yet, so a second one for the same record is
  // noticed.
  struct Told {
    explicit Told(size_t count) : errs(count, -1) {}
    static void Take(void* arg, const int* errs, const int* indexes, int count) {
      auto* const self = static_cast<Told*>(arg);
      for (int i = 0; i < count; ++i) {
        int& err = self->errs.at(static_cast<size_t>(indexes[i]));
        EXPECT_EQ(err, -1) << "told twice";
        err = errs[i];
      }
      // Counted after the results are written: once Await reads the full count from the atomic, it
      // also sees all of errs, without a lock.
      self->numTold += static_cast<size_t>(count);
    }
    std::vector<int> Await(Inode* table) {
      Table::Of(*table).puts().StartFlush();
      EXPECT_TRUE(test::Eventually([&] { return numTold == errs.size(); }));
      return errs;
    }

    std::vector<int> errs;
    std::atomic<size_t> numTold{0};
  };

  Arena arena_{ArenaDbg::TagMisc};
  // A deque, because its strings stay in place when more are added, and records may refer to them.
  std::deque<string> keys_;
  InodeRef table_;
};

TEST_F(JsonTablesTest, RecordsThereAndBack) {
  std::vector<JsonRecord*> records;
  // The three fields fall into three families, and the remainders vary which of them a row has:
  // key0 has only n, key2 has n and a.b.c, key3 has n and a.m, key1 has all.
  for (int i = 0; i < 30; ++i) {
    records.push_back(NewRecord("key" + std::to_string(i)));
    records[i]->set("n", int64_t{i});
    if (i % 2) records[i]->set("a.m", int64_t{i});
    if (i % 3) records[i]->set("a.b.c", "text");
  }
  records.push_back(NewRecord("empty"));
  std::vector<int> errs = Put(records);
  // A record without fields is refused through its callback, while jsonPut returns 0 and the 30
  // others are stored.
  EXPECT_EQ(errs.back(), EINVAL);
  errs.pop_back();
  EXPECT_EQ(errs, std::vector<int>(30, 0));
  EXPECT_EQ(Put({records.back()}), std::vector<int>{EINVAL});
  records.pop_back();

  for (JsonRecord* const rec : records) EXPECT_EQ(Text(Get(rec->getKey())), Text(rec));
  EXPECT_FALSE(Get("key99"));

  std::map<string, string> all, scanned;
  for (JsonRecord* const rec : records) all[string(rec->getKey().view())] = Text(rec);
  std::vector<JsonRecord*> found;
  {
    // The scanner is gone before the records it found are looked at, so they have to live on in
    // arena_.
    Scanner scanner(table_.get(), {});
    for (JsonRecord* rec;;) {
      ASSERT_EQ(jsonScanNext(&arena_, table_.get(), &scanner, &rec), 0);
      if (!rec) break;
      found.push_back(rec);
    }
  }
  for (JsonRecord* const rec : found) scanned[string(rec->getKey().view())] = Text(rec);
  EXPECT_EQ(scanned, all);

  EXPECT_EQ(Delete({"key1", "key7"}), (std::vector<int>{0, 0}));
  const StringRef gone = "key2";
  EXPECT_EQ(jsonDelete(table_.get(), {&gone, 1}), 0);
  for (const char* const key : {"key1", "key7", "key2"}) EXPECT_FALSE(Get(key));
  EXPECT_TRUE(Get("key3"));
}

// Eight threads each put 5 batches of 500 rows and read them back while the servers stop in turn,
// and the calls must still give no errors. The scan at the end has to find 8 * 5 * 500 = 20000
// rows.
TEST_F(JsonTablesTest, ManyThreadsWhileServersStop) {
  constexpr int kThreads = 8, kBatches = 5, kBatch = 500;
  // With the thread's number last, rows of different threads are neighbours in the order of keys:
  // "key7-0", "key7-1".
  const auto key = [](int t, int i) { return "key" + std::to_string(i) + "-" + std::to_string(t); };
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      for (int batch = 0; batch < kBatches; ++batch) {
        Arena arena(ArenaDbg::TagMisc);
        std::deque<string> names;
        std::vector<StringRef> keys;
        std::vector<JsonRecord*> records;
        for (int i = 0; i < kBatch; ++i) {
          keys.emplace_back(names.emplace_back(key(t, batch * kBatch + i)));
          records.push_back(
              arena.New<JsonRecord>(keys[i], &arena, Document::Alloc(&arena, true, false)));
          records[i]->set("a.b.text", names[i]);
          records[i]->set("a.n", int64_t{i});
          records[i]->set("t", int64_t{t});
        }
        Told told(kBatch);
        ASSERT_EQ(jsonPut(&arena, table_.get(), records, &Told::Take, &told), 0);
        EXPECT_EQ(told.Await(table_.get()), std::vector<int>(kBatch, 0));
        std::vector<JsonRow> rows;
        const StringRef field = "a.n";
        ASSERT_EQ(jsonGet(&arena, table_.get(), keys, {&field, 1}, false, &rows), 0);
        for (int i = 0; i < kBatch; ++i) {
          ASSERT_TRUE(rows[i].record) << rows[i].err;
          ASSERT_EQ(Text(rows[i].record), "{a:{n:" + std::to_string(i) + " } }");
        }
        apiCommonFreeArenas(arena.getNext());
      }
    });
  }
  StopServersAndJoin(&threads);

  std::map<string, JsonRecord*> all;
  {
    Scanner scanner(table_.get(), {});
    for (JsonRecord* rec;;) {
      ASSERT_EQ(jsonScanNext(&arena_, table_.get(), &scanner, &rec), 0);
      if (!rec) break;
      all[string(rec->getKey().view())] = rec;
    }
  }
  ASSERT_EQ(all.size(), size_t{kThreads} * kBatches * kBatch);
  for (const auto& [name, rec] : all) {
    const StringValue* const text = rec->getString("a.b.text");
    ASSERT_TRUE(text);
    ASSERT_EQ(text->Ref().view(), name);
  }
}

// Also its fields in other families.
TEST_F(JsonTablesTest, APutReplacesTheRow) {
  JsonRecord *first = NewRecord("key"), *second = NewRecord("key"), *change = NewRecord("key");
  first->set("x", int64_t{1});
  first->set("a.m", int64_t{2});
  first->set("a.b", int64_t{3});
  second->set("a.m", int64_t{4});
  // A record with nothing but a deletion doesn't replace the row: x and a.m stay, and only a.b
  // goes. Below, first is changed in the same way to give the expected text.
  change->getDocument()->setDelete("a.b");
  EXPECT_EQ(Put({first}), std::vector<int>{0});
  EXPECT_EQ(Put({change}), std::vector<int>{0});
  first->deleteField("a.b");
  EXPECT_EQ(Text(Get("key")), Text(first));
  EXPECT_EQ(Put({second}), std::vector<int>{0});
  EXPECT_EQ(Text(Get("key")), Text(second));

  // What was read can be put again, without a family that it had.
  JsonRecord* const third = NewRecord("key");
  third->set("a.m", int64_t{4});
  third->set("a.b.c", int64_t{5});
  EXPECT_EQ(Put({third}), std::vector<int>{0});
  JsonRecord* const read = Get("key");
  read->deleteField("a.b");
  EXPECT_EQ(Put({read}), std::vector<int>{0});
  EXPECT_EQ(Text(Get("key")), Text(second));
}

TEST_F(JsonTablesTest, Projections) {
  JsonRecord* const rec = NewRecord("key");
  // "a.bc" begins like the family "a.b" but belongs to the one at "a". Asking for a.b must leave
  // it out, and asking for a.bc must not bring in a.b.
  for (const char* const field : {"x", "y.z", "y.u", "a.m", "a.n", "a.b.c", "a.b.d", "a.bc"}) {
    rec->set(field, int64_t{1});
  }
  ASSERT_EQ(Put({rec}), std::vector<int>{0});
  const struct {
    std::vector<StringRef> fields, kept;
  } cases[] = {
      {{"x", "y.z"}, {"x", "y.z"}},
      {{"a.b.c"}, {"a.b.c"}},
      {{"a.b"}, {"a.b.c", "a.b.d"}},
      {{"a"}, {"a.m", "a.n", "a.b.c", "a.b.d", "a.bc"}},  // with the family inside
      {{"a.bc", "a.n"}, {"a.bc", "a.n"}},
  };
  for (const auto& c : cases) {
    JsonRecord* const wanted = NewRecord("key");
    for (const StringRef& field : c.kept) wanted->set(field, int64_t{1});
    EXPECT_EQ(Text(Get("key", c.fields)), Text(wanted));
  }
  // A row that has none of the wanted fields is read like one that doesn't exist.
  EXPECT_FALSE(Get("key", {"none"}));
  std::vector<JsonRow> rows;
  const StringRef key = "key", malformed = "a..b";
  EXPECT_EQ(jsonGet(&arena_, table_.get(), {&key, 1}, {&malformed, 1}, false, &rows), EINVAL);
  EXPECT_EQ(rows.at(0).err, EINVAL);
}

TEST_F(JsonTablesTest, EveryRecordIsToldOnce) {
  std::vector<JsonRecord*> records;
  for (int i = 0; i < 50; ++i) {
    records.push_back(NewRecord("key" + std::to_string(i)));
    // Every fifth record stays empty and is told EINVAL, while those that are sent get EIO from
    // the server. Take notices a record that is told twice, and Await one that isn't told.
    if (i % 5) records[i]->set("n", int64_t{i});
  }
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = PutProc, .times = -1, .status = EIO});
  std::vector<int> errs = Put(records);
  for (int i = 0; i < 50; ++i) EXPECT_EQ(errs[i], i % 5 ? EIO : EINVAL);
  cluster_->Heal();

  // Rows that can't be sent because their tablet isn't found.
  Table::Of(*table_).tablets().ClearTabletCache();
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = TabletLookupProc, .times = -1, .status = EACCES});
  // Here jsonPut itself returns the error, and both records must be told as well.
  errs = Put({records[1], records[2]}, EACCES);
  EXPECT_EQ(errs, (std::vector<int>{EACCES, EACCES}));
}

// A condition on the number that the row has.
FilterMsg IfNumberIs(Arena* arena, uint32_t family, int64_t number) {
  Document* const value = Document::Alloc(arena, true, false);
  value->set("X", number);
  string bytes(value->GetRowColSerializedSize(false), '\0');
  ByteWriter w(bytes.data(), bytes.size());
  EXPECT_EQ(value->RowColSerialize(&w, false), 0u);
  BinaryComparatorProto comparable;
  comparable.set_comparable(bytes);
  ConditionFilterProto condition;
  condition.set_familyid(static_cast<int32_t>(family));
  // The path is counted from the family: the field a.n in the family at "a" is v.n here.
  condition.set_fieldpath("v.n");
  condition.mutable_filtercomparator()->set_compareop(EQUAL);
  ComparatorProto& comparator = *condition.mutable_filtercomparator()->mutable_comparator();
  comparator.set_name("45a94888");
  comparator.set_serializedcomparator(comparable.SerializeAsString());
  FilterMsg filter;
  filter.set_id("8cbdcd12");
  filter.set_serializedstate(condition.SerializeAsString());
  return filter;
}

// Each thread reads n and tries to put n + 1 on condition that the row still has n. Of those that
// read the same n, at most one may be told that it won. The others get executed = false with an
// err of 0, and read again until the row has reached 60.
TEST_F(JsonTablesTest, OnlyOneConditionalPutWins) {
  const uint32_t family = Table::Of(*table_).schema().Get()->FindFamily("fa")->id;
  JsonRecord* const first = NewRecord("key");
  first->set("a.n", int64_t{0});
  ASSERT_EQ(Put({first}), std::vector<int>{0});

  constexpr int kThreads = 8, kLast = 60;
  std::atomic<int> wins[kLast + 1] = {};
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&] {
      for (int64_t n = 0; n < kLast;) {
        Arena arena(ArenaDbg::TagMisc);
        const StringRef key = "key";
        std::vector<JsonRow> rows;
        ASSERT_EQ(jsonGet(&arena, table_.get(), {&key, 1}, {}, false, &rows), 0);
        ASSERT_EQ(rows[0].record->getLong("a.n", &n), 0);
        if (n < kLast) {
          JsonRecord next(key, &arena, Document::Alloc(&arena, true, false));
          next.set("a.n", n + 1);
          const FilterMsg condition = IfNumberIs(&arena, family, n);
          JsonChange change = {.record = &next, .condition = &condition};
          jsonCheckAndPut(&arena, table_.get(), {&change, 1}, false);
          EXPECT_EQ(change.err, 0);
          wins[n + 1] += change.executed;
        }
        apiCommonFreeArenas(arena.getNext());
      }
    });
  }
  StopServersAndJoin(&threads);
  int lost = 0;  // the winner didn't get the answer
  for (int n = 1; n <= kLast; ++n) {
    EXPECT_LE(wins[n], 1);
    // The number rises in single steps, so each step up to 60 was made by somebody. A count of 0
    // means that the put took effect without its thread being told so. Fewer than 30 steps may end
    // that way.
    lost += wins[n] == 0;
  }
  EXPECT_LT(lost, kLast / 2);

  // Several rows at once, each with a result of its own.
  JsonRecord *second = NewRecord("key2"), *third = NewRecord("key9");
  for (JsonRecord* const rec : {second, third}) rec->set("a.n", int64_t{7});
  const FilterMsg no = IfNumberIs(&arena_, family, -1), yes = IfNumberIs(&arena_, family, 7);
  // The first change has no condition. The second holds because the first has just set 7 in the
  // same row. The third isn't carried out, as key9 has no row, but that is no error. The last,
  // with an empty key and no fields, gets EINVAL and doesn't hold up the others.
  JsonChange changes[] = {
      {second, nullptr}, {second, &yes}, {third, &no}, {NewRecord(""), nullptr}};
  jsonCheckAndPut(&arena_, table_.get(), changes, false);
  EXPECT_TRUE(changes[0].executed && changes[1].executed);
  EXPECT_FALSE(changes[2].executed || changes[3].executed);
  EXPECT_EQ(changes[2].err, 0);
  EXPECT_EQ(changes[3].err, EINVAL);
  jsonCheckAndDelete(&arena_, table_.get(), {changes + 1, 1}, false);
  EXPECT_TRUE(changes[1].executed);
  EXPECT_FALSE(Get("key2") || Get("key9"));

  // Those of one row in their order.
  std::deque<FilterMsg> conditions;
  std::vector<JsonChange> steps;
  // Starts at 60, where the threads left the row. Each condition is met only once the step before
  // has been carried out, so a step that came too early would not be executed.
  for (int64_t n = kLast; n < kLast + 20; ++n) {
    JsonRecord* const next = NewRecord("key");
    next->set("a.n", n + 1);
    steps.push_back({next, &conditions.emplace_back(IfNumberIs(&arena_, family, n))});
  }
  // A request that is held gives later ones time to overtake it, should they be sent without
  // waiting.
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = JsonUpdateAndGetProc, .holdMs = 100});
  jsonCheckAndPut(&arena_, table_.get(), steps, false);
  for (const JsonChange& step : steps) EXPECT_TRUE(step.executed);
}

TEST_F(JsonTablesTest, FamiliesThatAreNew) {
  JsonRecord* const rec = NewRecord("key");
  rec->set("a.b.c", int64_t{1});
  rec->set("d", int64_t{2});
  const SchemaRef schema = Table::Of(*table_).schema().Get();
  std::vector<SerFamInfo> families = JsonCoDec::FamiliesOf(*schema);
  std::vector<PerCFRowCol> buffers;
  ASSERT_EQ(JsonCoDec::encode(&arena_, &families, *rec, &buffers), 0);
  ASSERT_EQ(buffers.size(), 3u);

  // Without its schema the table can't tell which paths the ids in the buffers stand for, so
  // decode has to get it again.
  Table::Of(*table_).schema().Forget();
  JsonRecord joined("key", &arena_);
  ASSERT_EQ(JsonCoDec::decode(&arena_, table_.get(), buffers, &joined), 0);
  EXPECT_EQ(Text(&joined), Text(rec));

  // An id that no family of the table has makes decode fail, although the other buffers are good.
  buffers[1].cfid = 12345;
  JsonRecord none("key", &arena_);
  EXPECT_EQ(JsonCoDec::decode(&arena_, table_.get(), buffers, &none), EINVAL);
}

}  // namespace
}  // namespace vexa::fs
