// Rows of tables in the local cluster: put, read and changed by the calls that the faces use.

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_filtser.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_inc.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "fs/common/clock.h"
#include "fs/common/stats.h"
#include "fs/proto/dbfilters.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/fasttime.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;
using Model = std::map<string, string>;

// Runs the client's calls for rows against a local cluster and compares what they return with
// models, which are plain maps from key to value. MakeTable has to come before Put and Get, since
// it sets the table and the family id that cells and columns are sent with. Put writes a model and
// waits, and Get reads keys by one of two calls and gives back a model again. Tests provoke
// refusals, moved tablets and damaged replies by Order and Inject, and count requests from the
// last Log on. Where retries would wait, TestTime skips the sleeps.
class RowsTest : public test::TableTest {
 protected:
  // With one family, f.
  void MakeTable(const std::vector<StringRef>& splitKeys = {}) {
    // The ASSERTs here end only this method, not the test that called it.
    table_ = Create(splitKeys);
    ASSERT_TRUE(table_);
    ColumnFamilyAttr family;
    family.mutable_schfamily()->set_maxversions(1);
    ASSERT_EQ(CreateColumnFamily(*client_, table_->primaryFid(), "f", family, nullptr), 0);
    family_ = static_cast<int>(Table::Of(*table_).schema().Get()->families.at(0).id);
  }

  // Without a value the row is deleted. Key and value stay the caller's.
  std::unique_ptr<VexaCPut> MakePut(const StringRef& key, const StringRef& value) const {
    // As an empty value stands for deletion, these helpers can't store an empty cell. A model with
    // {"a", ""} deletes row a.
    auto put = std::make_unique<VexaCPut>(key, value.empty() ? TYPE_DELETE_ROW : TYPE_PUT_ROW);
    if (value.empty()) return put;
    put->rc.FindOrAddFamily("f").id = family_;
    put->addCell("f", "q", value, kRowColDefaultVersion, false);
    return put;
  }
  // Puts rows and waits for them.
  int Put(const Model& rows) {
    // Owns the puts until the call returns. That is long enough because the call both flushes and
    // blocks; puts that are merely buffered have to be kept by the test itself.
    std::vector<std::unique_ptr<VexaCPut>> puts;
    std::vector<ApiCommonPut*> list;
    for (const auto& [key, value] : rows) {
      list.push_back(puts.emplace_back(MakePut(key, value)).get());
    }
    return apiCommonPutOrDelete(&list, table_.get(), {.shouldFlush = true, .shouldBlock = true});
  }

  struct Read {
    int err = 0;
    Model rows = {};
  };
  enum How { kBatched, kMultiTablet };
  // Without columns: whole rows.
  Read Get(const std::vector<string>& keys, How how = kBatched, bool shouldFlush = true,
           const std::vector<string>& columns = {}) {
    // The list and the results refer to these objects, so they must not move while more are added,
    // which a deque ensures.
    std::deque<VexaCGet> gets;
    std::vector<ApiCommonGet*> list;
    for (const string& key : keys) {
      list.push_back(&gets.emplace_back(key));
      for (const string& column : columns) gets.back().rc.addColumn("f", column);
      // Set only if columns were asked for: naming the family would otherwise narrow a read that
      // is meant for whole rows.
      if (!columns.empty()) gets.back().rc.FindOrAddFamily("f").id = family_;
    }
    Read read{.err = how == kBatched
                         ? apiCommonGet(list, table_.get(), {.shouldFlush = shouldFlush})
                         : apiCommonMultiTabletGet(list, table_.get(), shouldFlush)};
    for (const VexaCGet& get : gets) {
      // A call succeeds or fails as a whole: either each get has a result or none has.
      EXPECT_EQ(get.result != nullptr, read.err == 0);
      // A row that doesn't exist has a result without cells. It is left out, so that it looks the
      // same as a key that the model lacks.
      if (!get.result || get.result->cells().empty()) continue;
      // Only the first cell is compared. That is enough, as the rows put here have the single
      // column q.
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
    // Spreads the keys over the alphabet, so that a split at "k" has rows on both sides. For i =
    // 27 the key is "b27" and the value 28 times 'v' and then "27". No value is empty, which would
    // delete the row.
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
    // Starts the count of requests anew; otherwise the second round would still find the GetProc
    // requests of the first.
    cluster_->Log();
    const ClientStats& stats = *clientStats.load();
    const uint64_t before = stats.stgaalloc, multiBefore = stats.mtgaalloc;
    const Read read = Get(keys, how);
    EXPECT_EQ(read.err, 0);
    EXPECT_EQ(read.rows, rows);
    // Of the 301 keys, 121 lie before "k" (12 for each letter from a to j, and "absent") and 180
    // behind it. With at most 100 keys a request, that makes two for each tablet, four in all.
    EXPECT_EQ(stats.stgaalloc - before, how == kBatched ? 4u : 0u);
    EXPECT_EQ(stats.mtgaalloc > multiBefore, how == kMultiTablet);
    // Each request has up to 100 keys: of one tablet, or of one server.
    EXPECT_EQ(Requests(GetProc), how == kBatched ? 4u : 0u);
    EXPECT_EQ(Requests(MultiTabletGetProc) > 0, how == kMultiTablet);
  }
  EXPECT_EQ(Get({}).err, 0);

  // Buffered rows are seen by gets that flush them. This one is its tablet's first.
  const auto put = MakePut("k", "1");
  // Has no cells, so there is nothing to send. The call still succeeds, but leaves this put in the
  // list, while the entry of the put that was buffered becomes null.
  VexaCPut empty("empty", TYPE_PUT_ROW);
  std::vector<ApiCommonPut*> list = {&empty, put.get()};
  EXPECT_EQ(apiCommonPutOrDelete(&list, table_.get(), {}), 0);
  EXPECT_EQ(list, std::vector<ApiCommonPut*>({&empty, nullptr}));
  EXPECT_EQ(Get({"k"}, kBatched, false).rows, Model());
  // The put is held up, so the get finds the row only if it waits for the flush to end and doesn't
  // just start it.
  cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .holdMs = 100});
  EXPECT_EQ(Get({"k"}).rows, Model({{"k", "1"}}));
}

// The puts of a mutation go together or not at all. Those that buffers would destroy are destroyed
// at its end.
TEST_F(RowsTest, AreMutatedTogether) {
  MakeTable();
  struct LargePut : VexaCPut {
    // Claims any size without using the memory. Deleting a row needs no cells, so the put is
    // complete as it is.
    LargePut(size_t size, bool isOurs, int* destroyed)
        : VexaCPut("r", TYPE_DELETE_ROW), size_(size), isOurs_(isOurs), destroyed_(destroyed) {}
    ~LargePut() override { ++*destroyed_; }
    size_t getRowSize() override { return size_; }
    bool shouldBeFreedDuringFlush() override { return isOurs_; }

    const size_t size_;
    const bool isOurs_;
    int* const destroyed_;
  };
  constexpr PutOptions kTogether{.shouldFlush = true, .shouldBlock = true, .isRowMut = true};
  int destroyed = 0;
  {
    // These two are on the stack and so must not be given to the buffers to be freed. The sizes
    // add up to 1000 + 1000 + (INT32_MAX - 2000), which is exactly INT32_MAX and already too much
    // for one mutation.
    LargePut kept(1000, false, &destroyed), last(INT32_MAX - 2000, false, &destroyed);
    std::vector<ApiCommonPut*> list = {new LargePut(1000, true, &destroyed), &kept, &last};
    EXPECT_EQ(apiCommonPutOrDelete(&list, table_.get(), kTogether), E2BIG);
    // Even when the mutation fails, the put that buffers would free is gone and its entry is null.
    // The other two remain the caller's.
    EXPECT_EQ(destroyed, 1);
    EXPECT_EQ(list, std::vector<ApiCommonPut*>({nullptr, &kept, &last}));
    EXPECT_EQ(Requests(PutProc), 0u);
  }
  // The puts on the stack were counted too when their block ended.
  destroyed = 0;
  std::vector<ApiCommonPut*> list = {new LargePut(9, true, &destroyed),
                                     new LargePut(9, true, &destroyed)};
  EXPECT_EQ(apiCommonPutOrDelete(&list, table_.get(), kTogether), 0);
  EXPECT_EQ(list, std::vector<ApiCommonPut*>(2));
  EXPECT_EQ(destroyed, 2);
  EXPECT_EQ(Requests(PutProc), 1u);
  list.clear();
  EXPECT_EQ(apiCommonPutOrDelete(&list, table_.get(), kTogether), 0);
}

// The status of single rows and of whole requests decides what is sent again.
TEST_F(RowsTest, AreReadAgainWhenTheyWereRefused) {
  MakeTable({"k"});
  const Model rows = ManyRows(50);
  ASSERT_EQ(Put(rows), 0);
  clk::TestTime time;
  time.SkipSleeps();
  const string table = path_;
  // The first number of a "rows" order is the status that rows get: 27 is EFBIG, 19 ENODEV, 34
  // ERANGE, 11 EAGAIN and 2 ENOENT. The 50 keys lie in two tablets, so two requests would do if
  // nothing were refused; a third shows that something was asked for again.
  struct {
    const char* orders[2];
    int batched;      // result
    size_t requests;  // at least
  } const cases[] = {
      {{"rows 27 1 3"}, 0, 3},  // too large for the reply, but not for one of its own
      {{"rows 27 9 3"}, 0, 3},
      {{"rows 27 100 0"}, EFBIG, 1},
      {{"rows 19 60 5"}, 0, 3},
      {{"rows 34 2 0"}, 0, 3},
      {{"rows 11 2 0"}, 0, 3},
      {{"rows 2 1 3"}, ENOENT, 1},
      {{"split %s c", "split %s d"}, 0, 3},
      {{"move %s c", "move %s x"}, 0, 4},
  };
  for (const How how : {kBatched, kMultiTablet}) {
    for (const auto& c : cases) {
      for (const char* order : c.orders) {
        // Cases with one order leave the second pointer null.
        if (!order) continue;
        char text[100];
        // Orders without %s simply ignore the table's name.
        snprintf(text, sizeof(text), order, table.c_str());
        cluster_->Order(text);
      }
      cluster_->Log();
      const Read read = Get(Keys(rows), how);
      // What a multi-get can't read is asked for once more, so that some errors are gone.
      if (how == kBatched || read.err) {
        EXPECT_EQ(read.err, c.batched) << c.orders[0] << how;
      }
      EXPECT_EQ(read.rows, read.err ? Model() : rows) << c.orders[0] << how;
      if (how == kBatched) {
        EXPECT_GE(Requests(GetProc), c.requests) << c.orders[0];
      }
      // Ends the refusals, so that those which weren't used up don't reach the next case.
      cluster_->Order("rows 0 0 0");
    }
  }
}

// All requests have the old tablet, but not each has to find the new one.
TEST_F(RowsTest, AreReadAtOnceWhereOthersWereFound) {
  MakeTable({"k"});
  Model rows;
  std::vector<string> keys;  // so that each needs a request of its own
  for (int i = 0; i < 300; ++i) {
    for (const char* tablet : {"a", "z"}) rows[keys.emplace_back(tablet + std::to_string(i))] = "v";
  }
  ASSERT_EQ(Put(rows), 0);
  clk::TestTime time;
  time.SkipSleeps();
  // Half of the 600 keys are in the tablet that moves, so their requests all go to the wrong place
  // at first.
  cluster_->Order("move " + path_ + " z");
  const int64_t before = test::SkippedMs();
  EXPECT_EQ(Get(keys).rows, rows);
  // The skipped sleeps are still added up. If the 300 requests for the moved tablet waited one
  // after another, 34 ms each would already exceed this limit.
  EXPECT_LT(test::SkippedMs() - before, 10'000);
}

// All names together don't fit into one request.
TEST_F(RowsTest, AreReadByManyColumns) {
  MakeTable({"k"});
  const Model rows = ManyRows(30);
  ASSERT_EQ(Put(rows), 0);
  std::vector<string> columns{"q"};
  // Names of 60000 bytes fill a request quickly: ten of them take about 600 kB. None of these
  // columns exists in the rows, so the result is still the cell of q.
  const auto name = [&](int count) {
    for (int i = 0; i < count; ++i) columns.push_back(std::to_string(i) + string(60'000, 'c'));
  };
  name(10);
  EXPECT_EQ(Get(Keys(rows), kMultiTablet, true, columns).rows, rows);
  // A reference, so that each use reads the counter as it is then, while before keeps a copy.
  const auto& numRequests = clientStats.load()->stgaalloc;
  uint64_t before = numRequests;
  cluster_->Order("rows 34 1 3");  // one of them has to be asked for again
  EXPECT_EQ(Get(Keys(rows), kBatched, true, columns).rows, rows);
  // One of the five repeats the refused row. The other four are twice as many as two tablets would
  // need if the names were short.
  EXPECT_EQ(numRequests - before, 5u);
  cluster_->Order("rows 2 1 17");
  EXPECT_EQ(Get(Keys(rows), kBatched, true, columns).err, ENOENT);

  name(160);  // enough for a request of its own
  before = numRequests;
  // Both keys are before "k" and so in one tablet. It is the size of the names, now more than 10
  // MB, that takes them apart.
  EXPECT_EQ(Get({"a0", "b1"}, kBatched, true, columns).rows.size(), 2u);
  EXPECT_EQ(numRequests - before, 2u);
}

TEST_F(RowsTest, AreNotTakenFromRepliesThatDontFit) {
  MakeTable();
  const Model rows = ManyRows(3);
  ASSERT_EQ(Put(rows), 0);
  // Merges extra fields into a real reply. Repeated fields are appended by such a merge, so a row
  // added here comes after those of the server. The fault is removed before returning, so that
  // cases don't add up.
  const auto spoilt = [&](test::Fault fault, const auto& damage) {
    GetResponse more;
    damage(&more);
    fault.program = DBServerProgramId;
    fault.procedure = GetProc;
    fault.merge = more.SerializeAsString();
    const int id = cluster_->Inject(fault);
    const int err = Get(Keys(rows)).err;
    cluster_->Heal(id);
    return err;
  };
  const auto none = [](GetResponse*) {};
  const auto another = [](uint32_t offset, uint32_t length, int count) {
    return [=](GetResponse* more) {
      GetResponse_Row* const row = more->add_rows();
      row->set_row_status(0);
      row->set_offset(offset);
      for (int i = 0; i < count; ++i) row->add_values()->set_length(length);
    };
  };
  EXPECT_EQ(spoilt({.data = 1}, none), EPROTO);
  EXPECT_EQ(spoilt({.data = -1}, none), EPROTO);
  EXPECT_EQ(spoilt({}, another(0, 0, 1)), EPROTO);  // more rows than keys
  // Three rows, of which the last one lies outside; lengths whose sum has more than 32 bits.
  GetResponse reply;
  // These replies bring no data, so even offset 1 is outside. UINT32_MAX + 1 and 2 * 2^31 are both
  // 2^32, which is 0 in 32 bits and would seem to fit if the sums weren't wider.
  for (const auto& [offset, length, count] :
       {std::tuple(1u, 1u, 1), {UINT32_MAX, 1u, 1}, {0u, 1u << 31, 2}, {0u, UINT32_MAX, 1}}) {
    reply.Clear();
    reply.set_status(0);
    for (int i = 0; i < 2; ++i) reply.add_rows()->set_row_status(0);
    another(offset, length, count)(&reply);
    const int id = cluster_->Inject({.program = DBServerProgramId,
                                     .procedure = GetProc,
                                     .times = -1,
                                     .body = reply.SerializeAsString()});
    EXPECT_EQ(Get(Keys(rows)).err, EPROTO) << offset << ' ' << length;
    cluster_->Heal(id);
  }
  // The same read works once the faults are gone, so the rejected replies have left nothing
  // behind.
  EXPECT_EQ(Get(Keys(rows)).rows, rows);
}

// ---- Changes of single rows

TEST_F(RowsTest, CountAndGrow) {
  MakeTable();
  for (const int expected : {5, 10}) {
    VexaCIncrement increment("r");
    increment.rc.FindOrAddFamily("f").id = family_;
    increment.addAmount("f", "count", 5);
    ASSERT_EQ(apiCommonIncrement(&increment, table_.get(), true), 0);
    int64_t value;
    // The counter comes as the bytes of an int64_t. They are copied because a cell's value needn't
    // be aligned for one.
    memcpy(&value, increment.result->cells()[0].value.data(), sizeof value);
    EXPECT_EQ(value, expected);
  }
  const auto buffered = MakePut("s", "a"), more = MakePut("s", "b");
  std::vector<ApiCommonPut*> list = {buffered.get()};
  // This put stays in the buffer. The append has to flush it first, or the result would be "b" and
  // not "ab".
  ASSERT_EQ(apiCommonPutOrDelete(&list, table_.get(), {}), 0);
  more->needResult = true;
  ASSERT_EQ(apiCommonAppend(more.get(), table_.get(), true, true), 0);
  EXPECT_EQ(more->result->cells()[0].value.view(), "ab");
  EXPECT_EQ(Get({"s"}).rows["s"], "ab");
}

TEST_F(RowsTest, ChangeUnderCondition) {
  MakeTable();
  const auto put = [&](const StringRef& value) { return MakePut("r", value); };
  const auto buffer = [&](VexaCPut* row) {
    std::vector<ApiCommonPut*> list = {row};
    EXPECT_EQ(apiCommonPutOrDelete(&list, table_.get(), {}), 0);
  };
  const auto check = [&](const char* expected, VexaCPut* change) {
    // Without a value the condition is that the cell doesn't exist, which is why nullptr succeeds
    // on the missing row below.
    CellCondition condition{.key = "r", .family = family_, .column = "q"};
    if (expected) condition.value = expected;
    // A condition that doesn't hold is no error: the call returns 0, and only putExecuted tells
    // whether the row was changed.
    EXPECT_EQ(apiCommonCheckAndPutOrDeleteRPC(change, table_.get(), true, condition), 0);
    return change->putExecuted;
  };
  // The temporary put lives until the end of the whole statement, and so until the call has
  // returned.
  EXPECT_FALSE(check("1", put("2").get()));
  EXPECT_TRUE(check(nullptr, put("1").get()));
  EXPECT_TRUE(check("1", put("2").get()));
  EXPECT_EQ(Get({"r"}).rows["r"], "2");
  EXPECT_FALSE(check("1", put("").get()));
  EXPECT_TRUE(check("2", put("").get()));
  EXPECT_EQ(Get({"r"}).rows, Model());
  // Both are buffered later by pointer, so they are kept for the rest of the test.
  const auto own = put("3"), newer = put("4");
  buffer(own.get());
  // Holds only if the buffered "3" was flushed before the server compared the values.
  EXPECT_TRUE(check("3", put("").get()));
  VexaCPut later("r", TYPE_DELETE_ROW_BUFFERED);
  EXPECT_EQ(apiCommonCheckAndPutOrDeleteRPC(&later, table_.get(), true, {.key = "r"}), EINVAL);

  VexaCRowConstraint columns;
  columns.addColumn("f", "q");
  columns.FindOrAddFamily("f").id = family_;
  const auto update = [&](const char* value, bool absent, const char* filterText) {
    FilterMsg filter;
    string bytes;
    if (filterText) {
      EXPECT_TRUE(parseFilter(filterText, &filter));
      bytes = filter.SerializeAsString();
    }
    const auto change = put(value);
    const RowCondition condition{
        .key = "r", .checkForNonExist = absent, .columns = &columns, .filter = bytes};
    EXPECT_EQ(apiCommonUpdateAndGetRPC({change.get()}, table_.get(), true, condition, false), 0);
    return change->putExecuted;
  };
  // The row was deleted above, so the first change finds it absent and the second doesn't. The
  // filters then compare with the "1" that the first one wrote.
  EXPECT_TRUE(update("1", true, nullptr));
  EXPECT_FALSE(update("2", true, nullptr));
  EXPECT_FALSE(update("2", false, "ValueFilter(=, 'binary:x')"));
  EXPECT_TRUE(update("3", false, "ValueFilter(=, 'binary:1')"));
  EXPECT_EQ(Get({"r"}).rows["r"], "3");
  buffer(newer.get());
  EXPECT_TRUE(update("5", false, "ValueFilter(=, 'binary:4')"));

  // Of many changes at once, the last one stays.
  std::deque<string> values;
  std::vector<std::unique_ptr<VexaCPut>> puts;
  std::vector<ApiCommonPut*> list;
  for (int i = 0; i < 40; ++i) {
    list.push_back(puts.emplace_back(put(values.emplace_back(std::to_string(i)))).get());
  }
  EXPECT_EQ(apiCommonUpdateAndGetRPC(list, table_.get(), true, {.key = "r"}, false), 0);
  EXPECT_EQ(Get({"r"}).rows["r"], "39");
  EXPECT_EQ(apiCommonUpdateAndGetRPC({}, table_.get(), true, {.key = "r"}, false), EINVAL);
}

TEST_F(RowsTest, DocumentsChangeUnderCondition) {
  TableAttr attr;
  attr.set_json(true);
  table_ = Create({}, &attr);
  ASSERT_TRUE(table_);
  const uint32_t family = Table::Of(*table_).schema().Get()->families.at(0).id;
  clk::TestTime time;
  time.SkipSleeps();
  const auto update = [&](VexaCUpdateAndGet* object, const DocumentUpdate& what) {
    const int err = apiCommonUpdateAndGetRPC(object, table_.get(), true, what);
    // The object has to be told the same status that the call returns, on success and on failure.
    EXPECT_EQ(object->updateStatus, err);
    return err;
  };

  // The only part is deleted, and so it has to be sent as one that deletes.
  const DocumentUpdate change{.key = "d", .parts = {{family, ""}}, .isMutationRecord = true};
  VexaCUpdateAndGet object;
  EXPECT_EQ(update(&object, change), 0);
  EXPECT_EQ(object.condStatus, 0);
  cluster_->Log();
  EXPECT_EQ(update(&object, {.key = "d", .parts = {{family, ""}}, .isDelete = true}), EINVAL);
  EXPECT_EQ(update(&object, {.key = "d", .parts = {{family, ""}}, .readConstraint = "?"}), EINVAL);
  // Both were turned down by the client itself, before any request.
  EXPECT_EQ(Requests(JsonUpdateAndGetProc), 0u);

  struct {
    int status, condition, update;
    int expected;
    size_t sent;
    bool held = true;
  } const cases[] = {
      {0, 22, 0, 0, 1, false},           {0, 0, EACCES, EACCES, 1},
      {0, 0, ENOSPC, EINVAL, 1},         {0, 0, EAGAIN, EINVAL, 16},
      {0, 0, ERANGE, EINVAL, 16},        {ESTALE, 0, 0, ESTALE, 2},  // its tablet is found again
      {EOPNOTSUPP, 0, 0, EOPNOTSUPP, 1},
  };
  // The fault stays until it is healed, so each retry gets the same answer. EAGAIN and ERANGE for
  // the row are tried 16 times and then end as EINVAL, while EACCES is passed on at once. In the
  // first case the condition fails, which the call reports as 0 and only condStatus shows.
  for (const auto& c : cases) {
    UpdateAndGetResponse reply;
    reply.set_status(c.status);
    reply.add_rows()->set_condition_status(c.condition);
    reply.mutable_rows(0)->set_update_status(c.update);
    const int id = cluster_->Inject({.program = DBServerProgramId,
                                     .procedure = JsonUpdateAndGetProc,
                                     .times = -1,
                                     .body = reply.SerializeAsString()});
    cluster_->Log();
    EXPECT_EQ(update(&object, change), c.expected) << c.status << ' ' << c.update;
    EXPECT_EQ(Requests(JsonUpdateAndGetProc), c.sent) << c.status << ' ' << c.update;
    EXPECT_EQ(object.condStatus == 0, c.held);
    cluster_->Heal(id);
  }

  // Refused while the row was busy, then applied: only the last answer counts.
  struct : ApiCommonUpdateAndGet {
    void setStatus(int) override {}
    void setConditionSuccess(bool success) override { held = success; }
    void processResponse(const UpdateAndGetResponse&) override {}
    bool held = true;
  } told;
  UpdateAndGetResponse busy;
  busy.add_rows()->set_condition_status(EINVAL);
  busy.mutable_rows(0)->set_update_status(EAGAIN);
  // Answers once and without applying the change, so the second request reaches the server, where
  // the condition holds. Had the first answer been passed on as final, held would be false.
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = JsonUpdateAndGetProc,
                    .apply = false,
                    .body = busy.SerializeAsString()});
  cluster_->Log();
  EXPECT_EQ(apiCommonUpdateAndGetRPC(&told, table_.get(), true, change), 0);
  EXPECT_EQ(Requests(JsonUpdateAndGetProc), 2u);
  EXPECT_TRUE(told.held);
}

// ---- All together

// Each thread has rows of its own, and knows what they have to be.
TEST_F(RowsTest, AgreeWithModels) {
  MakeTable({"e", "n", "t"});
  constexpr int kThreads = 6, kRounds = 15;
  std::atomic<int> running{kThreads};
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      // A shared_ptr calls its deleter even for a null pointer. The count thus goes down also when
      // an ASSERT leaves the thread early, and the loop below can end.
      const std::shared_ptr<void> end(nullptr, [&](void*) { --running; });
      std::minstd_rand random(static_cast<unsigned>(t + 1));
      const auto someKey = [&] {
        // The suffix keeps the threads' keys apart, such as "c3.0" and "c3.1". With 130 possible
        // keys for each thread, rows are often replaced, deleted and read again.
        return string(1, static_cast<char>('a' + random() % 26)) + std::to_string(random() % 5) +
               "." + std::to_string(t);
      };
      Model model;
      for (int i = 0; i < kRounds; ++i) {
        Model change;
        for (unsigned n = random() % 20; n > 0; --n) {
          // One change in four is a deletion.
          change[someKey()] = random() % 4 ? "v" + std::to_string(i) : "";
        }
        ASSERT_EQ(Put(change), 0);
        for (const auto& [key, value] : change) {
          model.erase(key);
          if (!value.empty()) model[key] = value;
        }
        std::vector<string> keys;
        Model expected;
        for (unsigned n = random() % 30; n > 0; --n) {
          keys.push_back(someKey());
          const auto known = model.find(keys.back());
          if (known != model.end()) expected.insert(*known);
        }
        // Keys come sorted or not, and possibly twice, as the calls have to cope with either.
        if (random() % 2) std::sort(keys.begin(), keys.end());
        const Read read = Get(keys, random() % 2 ? kBatched : kMultiTablet);
        ASSERT_EQ(read.err, 0);
        ASSERT_EQ(read.rows, expected);
      }
    });
  }
  const int program = DBServerProgramId;
  // Connections break at some requests, whether or not the server has done its work by then. A put
  // that is repeated writes the same value, so the model still holds.
  cluster_->Inject(
      {.program = program, .procedure = GetProc, .every = 43, .times = -1, .close = true});
  cluster_->Inject(
      {.program = program, .procedure = PutProc, .every = 41, .times = -1, .close = true});
  std::minstd_rand random(9);
  // Tablets are split, moved and merged while the threads work. The statuses are 19 and 34, which
  // the client answers by trying again, so the threads must not see any error.
  while (running > 0) {
    const string key(1, static_cast<char>('a' + random() % 26));
    static const char* const kOrders[] = {"split", "move", "merge"};
    cluster_->Order(string(kOrders[random() % 3]) + " " + path_ + " " + key);
    static const char* const kStatuses[] = {"19", "34"};
    cluster_->Order(string("rows ") + kStatuses[random() % 2] + " 1 " +
                    std::to_string(random() % 9));
    usleep(20'000);
  }
  for (std::thread& thread : threads) thread.join();
  cluster_->Order("rows 0 0 0");
}

}  // namespace
}  // namespace vexa::fs
