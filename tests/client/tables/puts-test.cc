// Rows from many threads on their way to a local cluster whose tablets move and split meanwhile.
#include "fs/client/fileclient/cc/tables/puts/puts.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <string>
#include <thread>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/error_string.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"
#include "tests/support/storedrows.h"

namespace vexa::fs {
namespace {

using std::string;
using test::Eventually;

// One cell; without a value the row is deleted.
class TestPut : public ApiCommonPut {
 public:
  // Puts are made with new, as the buffers delete those that they accept. The counter shows at the
  // end of each test whether one was leaked or, if it is negative, deleted twice.
  TestPut(string key, string value, PutType type, std::function<void(int)> done = {})
      : key_(std::move(key)), value_(std::move(value)), type_(type), done_(std::move(done)) {
    ++alive;
  }
  ~TestPut() override { --alive; }

  StringRef getKey() override { return key_; }
  // The deletion keeps the kind of the put: a row with a callback remains asynchronous, so its
  // callback is still told.
  PutType getType() override {
    if (!value_.empty()) return type_;
    return IsAsyncPut(type_) ? TYPE_DELETE_ROW_ASYNC : TYPE_DELETE_ROW;
  }
  int64_t getTimeStamp() override { return INT64_MAX; }
  size_t getNumCells() override { return !value_.empty(); }
  // An estimate for the limits on memory. The 20 bytes are for what the encoding adds to the key
  // and the value.
  size_t getRowSize() override { return key_.size() + value_.size() + 20; }
  int encodeRow(RowWriter* row) override {
    row->BeginFamily(family);
    row->encoder.PutColumn("q", 1);
    row->encoder.PutValue(kRowColDefaultVersion, true);
    row->encoder.PutBinary(value_.data(), value_.size());
    return row->EndFamily();
  }
  int readKeyValues(RowConstraint*, AppendRequest*) override { return ENOSYS; }
  int processResponse(const AppendResponse&) override { return ENOSYS; }
  void setStatus(bool) override {}
  void callBack(int status) override {
    if (done_) done_(status);
  }
  // With true, the flush deletes the put when it is done with it. That is why alive can tell when
  // a row has left the buffers.
  bool shouldBeFreedDuringFlush() override { return true; }

  static inline std::atomic<int> alive{0};
  // The id of "f" in the table that Create opened last. It is shared by all puts, so a test
  // shouldn't put rows into a table that it made earlier.
  static inline int family = 0;

 private:
  const string key_, value_;
  const PutType type_;
  const std::function<void(int)> done_;
};

using Model = std::map<string, string>;

IdentityRef User(uint32_t uid, std::vector<uint32_t> gids = {60}) {
  return std::make_shared<Identity>(Identity{.uid = uid, .gids = std::move(gids)});
}

class PutsTest : public test::ClientTest {
 protected:
  void SetUp() override { Create({}); }
  // `writers`: an expression for those who may put rows.
  void Create(const TableAttr& attr, const std::vector<StringRef>& splitKeys = {},
              const char* writers = nullptr) {
    // Static, because a test may call Create again after SetUp and all tests of the process need
    // different names.
    static int number = 0;
    name_ = "puts" + std::to_string(++number);
    Fid fid;
    ASSERT_EQ(
        CreatePreSplitTableRPC(
            *client_, {.name = name_, .parent = client_->GetRootFid(), .mode = 0777, .attr = &attr},
            splitKeys, &fid),
        0);
    ColumnFamilyAttr family;
    // With one version, a row has only the value that was stored last, which is the one that
    // Stored takes as cells[0].
    family.mutable_schfamily()->set_maxversions(1);
    if (writers) {
      AccessControlExpression* const ace = family.add_aces();
      ace->set_accesstype(AccessControlExpression::FamilyWriteData);
      ace->set_booleanexpression(writers);
    }
    // The family has to exist before the table is opened, because its id is read from the opened
    // table's schema below.
    ASSERT_EQ(CreateColumnFamily(*client_, fid, "f", family, nullptr), 0);
    int err = 0;
    table_ = OpenTable(*client_, "/" + name_, nullptr, &err);
    ASSERT_TRUE(table_) << err;
    TestPut::family = static_cast<int>(Table::Of(*table_).schema().Get()->families.at(0).id);
  }
  void TearDown() override {
    ClientTest::TearDown();
    // Takes back an order for refused rows that a test didn't use up, so that the flush can empty
    // the buffers.
    cluster_->Order("rows 0 0 0");
    puts().FlushPutBuffers();
    // Errors that a test left untold are dropped, including those of the last flush.
    Table::Of(*table_).flushErrors().Take();
    EXPECT_EQ(TestPut::alive, 0);
    // These options belong to the process and not to the client, so the next test would inherit
    // them.
    clientInitParams->dbPutBufSize = clientInitParams->dbPutThresholdMB = 0;
  }

  TablePuts& puts() { return Table::Of(*table_).puts(); }

  int Put(TestPut* put, PutBatch* batch = nullptr) {
    // A put that was accepted belongs to the buffers and may be gone already. One that was refused
    // still belongs to the caller, which is why only that is deleted.
    const int err = puts().PutRow(put, put->getRowSize(), batch);
    if (err) delete put;
    return err;
  }
  int Put(const string& key, const string& value, PutBatch* batch = nullptr) {
    return Put(new TestPut(key, value, TYPE_PUT_ROW), batch);
  }
  // Puts a row and waits for it.
  int PutNow(const string& key, const string& value) {
    PutBatch batch;
    // The error may come from an earlier row that nobody waited for. In that case this row isn't
    // put at all, and there is nothing to flush.
    if (const int err = Put(key, value, &batch)) return err;
    return puts().FlushSpecificPutBuffers(&batch, true);
  }

  // The values that the cluster has.
  Model Stored() {
    Model model;
    for (const auto& [key, cells] : test::ReadStoredRows(cluster_, table_.get())) {
      model[key] = cells[0].value;
      // MessagesOfAFeedKeepTheirOrder reads these times, so it has to call Stored first.
      times_[key] = cells[0].ts;
    }
    return model;
  }

  string name_;
  InodeRef table_;
  std::map<string, int64_t> times_;  // of what is stored
};

// Linux has one entry in this directory for each thread of the process.
static size_t NumThreads() {
  const std::filesystem::directory_iterator threads("/proc/self/task");
  return static_cast<size_t>(std::distance(begin(threads), end(threads)));
}

// A server is busy and then doesn't answer any more. Neither keeps a thread for each tablet, nor
// stops rows for another server. (Before the tests in which masters change.)
TEST_F(PutsTest, AbsentServersKeepFewThreads) {
  constexpr int kTablets = 900;
  std::vector<string> keys;
  // Four digits for all, from 1000 to 1899, so that the keys sort as text in the order of their
  // numbers, as split keys have to. Each key is the first one of a tablet of its own.
  for (int i = 0; i < kTablets; ++i) keys.push_back(std::to_string(1000 + i));
  Create({}, {keys.begin(), keys.end()});
  const string absent = ":" + std::to_string(cluster_->Port("fs1"));
  std::vector<string> others;
  Model model;
  for (const string& key : keys) {
    TabletRef tablet;
    ASSERT_EQ(Table::Of(*table_).tablets().GetTabletEntry(key, &tablet), 0);
    const auto* const master = client_->cidCache().GetBinding(tablet->fid_.cid, true).binding;
    if (!master->GetPeerSockAddr().ends_with(absent)) others.push_back(key);
  }
  ASSERT_GT(others.size(), 0u);
  // More than 100 tablets must be on the server that is going to be silent, or the number of
  // threads would prove little.
  ASSERT_LT(others.size(), keys.size() - 100);

  const size_t before = NumThreads();
  // 11 is EAGAIN, once for each of the 900 rows: the servers answer, but all tablets are busy at
  // the same time.
  cluster_->Order("rows 11 " + std::to_string(kTablets) + " 0");
  cluster_->Log();
  for (const string& key : keys) EXPECT_EQ(Put(key, model[key] = "1"), 0);
  puts().StartFlush();
  // Each tablet must have had its request before the fault begins, so that the rows are waiting
  // for another try when the server falls silent.
  ASSERT_TRUE(cluster_->AwaitRequests(kTablets, DBServerProgramId, PutProc));
  cluster_->Inject({.server = "fs1", .times = -1, .holdMs = 600'000});
  std::atomic<size_t> most{0}, numPut{0};
  std::thread putter([&] {
    for (const string& key : others) {
      EXPECT_EQ(PutNow(key, model[key] = "2"), 0);
      // Only this thread writes the maximum, so a load and a store are enough; it is atomic
      // because the main thread reads it.
      most = std::max(most.load(), NumThreads());
      ++numPut;
    }
  });
  // The silent server holds its requests for ten minutes, so the other rows can't get here by
  // waiting for it.
  EXPECT_TRUE(Eventually([&] { return numPut == others.size(); }));
  EXPECT_LT(most, before + 350);
  // Heals before the join: if the check above has failed, the thread may still wait for a held
  // request.
  cluster_->Heal();
  putter.join();
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(Stored(), model);
}

TEST_F(PutsTest, WhatWasPutLastStays) {
  clientInitParams->dbPutBufSize = 2000;  // many buffers
  clk::TestTime time;
  constexpr int kThreads = 8, kRows = 3000;
  // Each thread has its own model and its own keys, which end with its number. The order of puts
  // is known only within a thread, so a shared key would have no expected value.
  std::vector<Model> models(kThreads);
  std::atomic<int> callbacks{0}, wanted{0}, running{kThreads};
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      std::minstd_rand random(static_cast<unsigned>(t + 1));
      // A shared_ptr with a deleter calls it even for a null pointer. This counts the thread as
      // finished also when an ASSERT leaves the lambda early; otherwise the loop below would run
      // forever.
      const std::shared_ptr<void> end(nullptr, [&](void*) { --running; });
      for (int i = 0; i < kRows; ++i) {
        // The user changes with the thread and the groups after each 500 rows, so rows for the
        // same key also go through buffers of different identities and must still keep their
        // order.
        const ActAs user(User(600 + t % 2, {60, static_cast<uint32_t>(i / 500)}));
        // 26 letters and 4 digits are 104 keys for a thread's 3000 rows, so each key is put or
        // deleted many times.
        const string key = string(1, static_cast<char>('a' + random() % 26)) +
                           std::to_string(random() % 4) + "." + std::to_string(t);
        const string value = random() % 5 ? "v" + std::to_string(i) : "";
        if (random() % 2) {
          ++wanted;
          ASSERT_EQ(Put(new TestPut(key, value, TYPE_PUT_ROW_ASYNC,
                                    [&](int status) {
                                      EXPECT_EQ(status, 0);
                                      ++callbacks;
                                    })),
                    0);
        } else {
          ASSERT_EQ(random() % 50 ? Put(key, value) : PutNow(key, value), 0);
        }
        if (value.empty()) {
          models[t].erase(key);
        } else {
          models[t][key] = value;
        }
        if (random() % 100 == 0) puts().FlushRange({key});
        if (random() % 500 == 0) puts().FlushPutBuffers();
      }
    });
  }

  // Slow answers let later buffers catch up with earlier ones, and closed connections leave it
  // open whether a row was stored. In both cases an old value must not replace a newer one.
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = PutProc, .every = 7, .times = -1, .delayMs = 20});
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = PutProc,
                    .every = 31,
                    .times = -1,
                    .close = true});
  std::minstd_rand random(9);
  while (running > 0) {
    const string key(1, static_cast<char>('a' + random() % 26));
    static const char* const kOrders[] = {"split", "split", "move", "merge"};
    cluster_->Order(string(kOrders[random() % 4]) + " /" + name_ + " " + key);
    // EAGAIN, ENODEV and ERANGE in the numbers of Linux. The callbacks expect 0, so each of these
    // must lead to another try and not to a lost row.
    static const char* const kStatuses[] = {"11", "19", "34"};
    cluster_->Order(string("rows ") + kStatuses[random() % 3] + " 1 " +
                    std::to_string(random() % 9));
    // The client's time goes 50 ms ahead for 3 ms of real sleep, so waits between tries are short.
    time.Advance(50);
    usleep(3000);
  }
  for (std::thread& thread : threads) thread.join();
  // Nobody advances the time after the loop, so sleeps have to be skipped for the last flush to
  // end.
  time.SkipSleeps();
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(callbacks, wanted);
  EXPECT_EQ(TestPut::alive, 0);
  Model expected;
  // The threads' keys are different, so insert drops nothing.
  for (const Model& model : models) expected.insert(model.begin(), model.end());
  EXPECT_EQ(Stored(), expected);
}

// While a tablet refuses rows for good, only the first ones wait for long.
TEST_F(PutsTest, RowsBehindALostOneFailSoon) {
  const test::FastTime fast;
  cluster_->Log();
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = PutProc, .times = -1, .status = ESTALE});
  constexpr size_t kPuts = 30;
  std::atomic<size_t> failed{0};
  // StartFlush after each row puts each into a buffer of its own, so that they queue up behind one
  // another for the same key.
  for (size_t i = 0; i < kPuts; ++i) {
    const auto done = [&](int err) { failed += err == ESTALE; };
    EXPECT_EQ(Put(new TestPut("a", "1", TYPE_PUT_ROW_ASYNC, done)), 0);
    puts().StartFlush();
  }
  puts().FlushPutBuffers();
  EXPECT_EQ(failed, kPuts);
  // The first row is tried many times until its time is over. The ones behind it get few tries, so
  // 30 rows need fewer than 90 requests in all.
  EXPECT_LT(cluster_->Requests(DBServerProgramId, PutProc).size(), 3 * kPuts);

  // Once the tablet has taken a row, others wait for it again.
  cluster_->Heal();
  EXPECT_EQ(Put("a", "2"), 0);
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  // Four refusals are fewer than a row survives if it may wait its full time. With the short
  // patience from before, "3" would be lost.
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = PutProc, .times = 4, .status = ESTALE});
  EXPECT_EQ(Put("a", "3"), 0);
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(Stored(), (Model{{"a", "3"}}));
}

// The time for slow answers counts, too.
TEST_F(PutsTest, RowsThatSlowServersRefuseFailInTime) {
  const test::FastTime fast;
  cluster_->Log();
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = PutProc,
                    .times = -1,
                    .status = ESTALE,
                    .delayMs = 30});  // a second or more
  EXPECT_EQ(PutNow("a", "1"), ESTALE);
  EXPECT_LT(cluster_->Requests(DBServerProgramId, PutProc).size(), 15u);  // 18 without it
}

// A tablet that was busy or had no server for long may still be refused for a moment, as it has
// moved.
TEST_F(PutsTest, RowsFollowATabletThatWasAwayBeforeItMoved) {
  // Each round stores a different value, so the second can't pass with what the first has left.
  for (const bool wasBusy : {true, false}) {  // or refused
    SCOPED_TRACE(wasBusy);
    const string value = wasBusy ? "1" : "2";
    cluster_->Log();
    if (wasBusy) cluster_->Order("rows 11 1 0");
    // In the busy round the first request must reach the tablet to get its EAGAIN, so the fault
    // skips it and refuses the two after it. In the other round the first two are refused.
    cluster_->Inject({.program = DBServerProgramId,
                      .procedure = PutProc,
                      .skip = wasBusy ? 1 : 0,
                      .times = 2,
                      .status = ESTALE});
    EXPECT_EQ(Put("a", value), 0);
    puts().StartFlush();
    EXPECT_TRUE(cluster_->AwaitRequests(wasBusy ? 1 : 2, DBServerProgramId, PutProc));
    // Five seconds pass while the row waits. They must not be charged to the refusals that follow,
    // or the row would fail at its next ESTALE.
    test::testTime.Advance(5000);
    EXPECT_EQ(puts().FlushPutBuffers(), 0);
    EXPECT_EQ(Stored(), (Model{{"a", value}}));
  }
}

// Others may always put new rows, so readers of many rows wait only once.
TEST_F(PutsTest, RangeFlushesIncludeOnlyFormerPuts) {
  // "a" and "x" are in different tablets, so each needs a request of its own.
  Create({}, {"m"});
  cluster_->Log();
  const test::Fault hold{
      .program = DBServerProgramId, .procedure = PutProc, .times = 2, .holdMs = 60'000};
  // Both requests use this fault up. Its number is kept so that these two can be released alone.
  const int former = cluster_->Inject(hold);
  EXPECT_EQ(Put("a", "1"), 0);
  EXPECT_EQ(Put("x", "1"), 0);
  std::atomic<bool> hasWaited{false};
  std::thread reader([&] {
    puts().FlushRange({"a", "n", "x"});
    hasWaited = true;
  });
  EXPECT_TRUE(cluster_->AwaitRequests(2, DBServerProgramId, PutProc));  // both at once
  // A second fault of the same kind catches the new row, whose key is one of those that the reader
  // has asked for.
  cluster_->Inject(hold);
  EXPECT_EQ(Put("n", "2"), 0);
  EXPECT_FALSE(hasWaited);
  // Releases "a" and "x" only. If the reader waited for "n" too, it would hang here, since that
  // row stays held until the last Heal.
  cluster_->Heal(former);
  EXPECT_TRUE(Eventually([&] { return hasWaited.load(); }));
  EXPECT_EQ(Stored(), (Model{{"a", "1"}, {"x", "1"}}));
  cluster_->Heal();
  reader.join();
}

// The messages of one feed arrive in the order in which they were put, whatever their keys are.
TEST_F(PutsTest, MessagesOfAFeedKeepTheirOrder) {
  TableAttr attr;
  attr.set_isondreltable(true);
  Create(attr);
  // Some have to be sent twice.
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = PutProc,
                    .every = 3,
                    .times = 6,
                    .status = ERANGE});
  constexpr int kMessages = 40;
  for (int i = 0; i < kMessages; ++i) {
    for (const char* feed : {"t1:", "t2:"}) {
      // Starting at 100 gives all numbers three digits, so within a feed the keys sort in the
      // order of the puts.
      EXPECT_EQ(Put(feed + std::to_string(100 + i), "m"), 0);
    }
    // Flushes after each third round spread a feed over several buffers, which could overtake one
    // another when one is sent again.
    if (i % 3 == 0) puts().StartFlush();
  }
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(Stored().size(), 2u * kMessages);
  string before;
  // The map goes through the keys in order, and the first three characters name the feed. Times
  // are compared only within a feed and may be equal, as rows of one request can be.
  for (const auto& [key, time] : times_) {
    if (key.substr(0, 3) == before.substr(0, 3)) {
      EXPECT_GE(time, times_[before]) << key;
    }
    before = key;
  }
}

// A failure is told to the row's caller or, if that doesn't wait, to the next one.
TEST_F(PutsTest, FailuresReachThoseWhoCanStillLearnOfThem) {
  // One row, the next that a server gets, is refused with 13, which is EACCES.
  const auto refuse = [&] { cluster_->Order("rows 13 1 0"); };
  Table& table = Table::Of(*table_);

  refuse();
  EXPECT_EQ(PutNow("a", "1"), EACCES);
  EXPECT_EQ(table.flushErrors().Get(), 0);  // the caller knows
  EXPECT_EQ(PutNow("a", "2"), 0);

  // Nobody waits for the row, so the next caller that puts is told, and so are flushes before that.
  refuse();
  EXPECT_EQ(Put("a", "3"), 0);
  // FlushRange waits for the row but reports nothing, so the failure is recorded for the table by
  // the time it returns.
  puts().FlushRange({"a"});
  EXPECT_EQ(puts().FlushPutBuffers(), EACCES);
  EXPECT_EQ(puts().FlushPutBuffers(), EACCES);
  // A flush only looks at the recorded error, while a put takes it. The put gets EIO because the
  // failure isn't its own, and its row isn't sent; the one after it is.
  EXPECT_EQ(PutNow("a", "4"), EIO);
  EXPECT_EQ(PutNow("a", "5"), 0);

  // The caller doesn't wait after all.
  {
    refuse();
    PutBatch batch;
    EXPECT_EQ(Put("a", "6", &batch), 0);
    puts().FlushRange({"a"});
    // As long as the batch exists, its owner could still ask, so the error stays there. The end of
    // the block destroys the batch and passes the error on to the table.
    EXPECT_EQ(table.flushErrors().Get(), 0);
  }
  EXPECT_EQ(table.flushErrors().Take(), EACCES);
  // Another caller's row in the same buffer fails, and that caller doesn't wait.
  refuse();
  EXPECT_EQ(Put("a", "7"), 0);
  // Both rows are in one buffer, and the refusal hits "a", the first one. The caller of "b" gets
  // 0, and the error is recorded since nobody waits for "a".
  EXPECT_EQ(PutNow("b", "7"), 0);
  EXPECT_EQ(table.flushErrors().Take(), EACCES);
  refuse();
  EXPECT_EQ(Put("b", "7"), 0);
  // The rows of a buffer go out by key, so "a" is refused although "b" was put first.
  EXPECT_EQ(PutNow("a", "7"), EACCES);
  EXPECT_EQ(table.flushErrors().Get(), 0);

  // The callback is told.
  refuse();
  std::atomic<int> told{-1};
  EXPECT_EQ(Put(new TestPut("a", "8", TYPE_PUT_ROW_ASYNC, [&](int status) { told = status; })), 0);
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(told, EACCES);

  // A reply that leaves rows out.
  PutResponse none;
  none.set_status(0);
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = PutProc, .body = none.SerializeAsString()});
  EXPECT_EQ(PutNow("a", "9"), EBADMSG);

  EXPECT_EQ(puts().PutRowMut({}, 0, nullptr), 0);
  // This one may be on the stack because a refused put is not deleted by the buffers. The size is
  // only claimed, so the limit is tested without the memory.
  TestPut large("a", "x", TYPE_PUT_ROW);
  EXPECT_EQ(puts().PutRow(&large, INT32_MAX, nullptr), E2BIG);
  EXPECT_EQ(Stored(), (Model{{"a", "9"}, {"b", "7"}}));  // the servers took these all the same
}

// One process puts rows for many. Only the user whose rows were lost learns of it.
TEST_F(PutsTest, UsersLearnOfTheirOwnRows) {
  // Puts a row as this user and waits until it has failed, without a caller that could be told.
  // Status 0 adds no fault, for when an order has already been given.
  const auto lose = [&](uint32_t uid, int status) {
    const ActAs user(User(uid));
    if (status) {
      cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .status = status});
    }
    EXPECT_EQ(Put("lost", "1"), 0);
    puts().FlushRange({"lost"});
  };
  const auto flush = [&](uint32_t uid) {
    const ActAs user(User(uid));
    return apiCommonFlushPuts(table_.get());
  };
  const auto put = [&](uint32_t uid, const string& key) {
    const ActAs user(User(uid));
    return PutNow(key, "1");
  };
  lose(601, EACCES);
  lose(602, ENOSPC);
  EXPECT_EQ(flush(600), 0);
  EXPECT_EQ(put(600, "a"), 0);
  // As with a put, a user is told once and with EIO, whatever the reason was.
  EXPECT_EQ(flush(601), EIO);
  EXPECT_EQ(flush(601), 0);
  // This put only delivers the old failure: "b" isn't stored, but "c" is.
  EXPECT_EQ(put(602, "b"), EIO);
  EXPECT_EQ(put(602, "c"), 0);

  // Who flushes without a name learns once of others' losses, which are still told to them.
  lose(601, EACCES);
  lose(602, ENOSPC);
  Table& table = Table::Of(*table_);
  // Of two losses ENOSPC wins over EACCES, whichever came first: here it was recorded last, and
  // for user 603 it is recorded first.
  EXPECT_EQ(table.flushErrors().TakeLoss(), ENOSPC);
  EXPECT_EQ(table.flushErrors().TakeLoss(), 0);
  table.flushErrors().Record(603, ENOSPC);
  table.flushErrors().Record(603, EACCES);
  EXPECT_EQ(table.flushErrors().TakeLoss(), ENOSPC);
  cluster_->Order("rows 28 1 0");  // not refused, although that is told
  lose(604, 0);
  EXPECT_EQ(table.flushErrors().TakeLoss(), EINVAL);
  // TakeLoss has told of these losses but hasn't taken them from their users, so both still get
  // EIO and neither "d" nor "e" is put.
  EXPECT_EQ(put(601, "d"), EIO);
  EXPECT_EQ(put(602, "e"), EIO);
  EXPECT_EQ(Stored(), (Model{{"a", "1"}, {"c", "1"}}));
}

TEST_F(PutsTest, RowsGoOutWithTheGroupsThatTheirUserHas) {
  Create({}, {}, "g:61");
  const auto put = [&](std::vector<uint32_t> gids, const string& key, PutBatch* batch) {
    const ActAs user(User(600, std::move(gids)));
    EXPECT_EQ(Put(key, "1", batch), 0);
  };
  cluster_->Log();
  PutBatch member, former, again;
  put({60, 61}, "a", &member);
  // The same groups in another order are the same identity, so this row shares a buffer with the
  // one before.
  put({61, 60}, "b", &member);
  // The same user and key without group 61. The row must neither join the buffer of the member nor
  // take its rights, and so it is refused.
  put({60}, "a", &former);
  put({60, 61}, "c", &again);
  EXPECT_EQ(puts().FlushSpecificPutBuffers(&member, true), 0);
  EXPECT_EQ(puts().FlushSpecificPutBuffers(&former, true), EACCES);
  EXPECT_EQ(puts().FlushSpecificPutBuffers(&again, true), 0);
  // One request for "a" and "b", one for the refused "a" and one for "c", which comes after a
  // change of groups and doesn't return to the first buffer.
  EXPECT_EQ(cluster_->Requests(DBServerProgramId, PutProc).size(), 3u);
  EXPECT_EQ(Stored(), (Model{{"a", "1"}, {"b", "1"}, {"c", "1"}}));
}

// Rows that can't be encoded or that the server refuses, among those of others in one buffer.
TEST_F(PutsTest, ABadRowFailsAlone) {
  class BadPut : public TestPut {
    using TestPut::TestPut;
    int encodeRow(RowWriter* row) override {
      // The row fails only after its bytes were written, so they have to be taken out of the
      // buffer again or the rows behind it would be damaged.
      TestPut::encodeRow(row);
      return EINVAL;
    }
  };
  std::map<string, int> told;
  const auto done = [&told](const string& key) { return [&told, key](int s) { told[key] = s; }; };
  for (const char* key : {"a", "b", "d", "f"}) {
    EXPECT_EQ(Put(new TestPut(key, "1", TYPE_PUT_ROW_ASYNC, done(key))), 0);
  }
  EXPECT_EQ(Put(new BadPut("c", "1", TYPE_PUT_ROW_ASYNC, done("c"))), 0);
  PutBatch good, bad;
  EXPECT_EQ(Put("e", "1", &good), 0);
  EXPECT_EQ(Put(new BadPut("g", "1", TYPE_PUT_ROW), &bad), 0);
  // Rows that have to go together fail together.
  std::vector<ApiCommonPut*> mutation = {new TestPut("h", "1", TYPE_PUT_ROW),
                                         new BadPut("h", "2", TYPE_PUT_ROW),
                                         new TestPut("h", "3", TYPE_PUT_ROW)};
  PutBatch together;
  // The three puts are accepted as one unit with one size. The second can't be encoded, so the
  // first and the third must not be stored either.
  EXPECT_EQ(puts().PutRowMut(mutation, 100, &together), 0);
  // EACCES for one row after one that is let through: "a" passes and "b" is refused.
  cluster_->Order("rows 13 1 1");
  cluster_->Log();
  EXPECT_EQ(puts().FlushSpecificPutBuffers(&good, true), 0);
  EXPECT_EQ(puts().FlushSpecificPutBuffers(&bad, true), EINVAL);
  EXPECT_EQ(puts().FlushSpecificPutBuffers(&together, true), EINVAL);
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(told,
            (std::map<string, int>{{"a", 0}, {"b", EACCES}, {"c", EINVAL}, {"d", 0}, {"f", 0}}));
  // Sent once with all good rows, and once with those after the refused one.
  EXPECT_EQ(cluster_->Requests(DBServerProgramId, PutProc).size(), 2u);
  EXPECT_EQ(Stored(), (Model{{"a", "1"}, {"d", "1"}, {"e", "1"}, {"f", "1"}}));
}

// Callbacks run when nobody needs the buffer any more, so they may do what other threads do.
TEST_F(PutsTest, CallbacksMayPutAndFlush) {
  clientInitParams->dbPutThresholdMB = 1;
  std::atomic<int> calls{0};
  const string value(100'000, 'v');
  // The rows that this puts have no callback of their own, so the chain ends after 60 calls. Their
  // 100'000 bytes soon reach the limit of 1 MB, and a callback that waited for room would hold up
  // the flush that makes it.
  const auto again = [&](int status) {
    const int call = ++calls;
    EXPECT_EQ(status, 0);
    EXPECT_EQ(Put("again" + std::to_string(call % 7), value), 0);
    if (call % 3 == 0) {
      EXPECT_EQ(puts().FlushPutBuffers(), 0);
    } else {
      EXPECT_EQ(PutNow("now" + std::to_string(call % 5), value), 0);
    }
  };
  cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .times = -1, .delayMs = 2});
  for (int i = 0; i < 60; ++i) {
    ASSERT_EQ(Put(new TestPut("k" + std::to_string(i), value, TYPE_PUT_ROW_ASYNC, again)), 0);
  }
  // Returns only when the callbacks have run, hence the 60 calls. The rows that they put may need
  // the second flush.
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(calls, 60);
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  // The 60 rows, "again0" to "again6" from call % 7, and "now0" to "now4" from call % 5.
  EXPECT_EQ(Stored().size(), 60u + 7 + 5);
}

// The next buffers with the same key wait, but others don't, and a slow tablet holds up no flusher.
TEST_F(PutsTest, OnlyRowsOfTheSameKeyWait) {
  // "a" and "b" are on one side of the split and "x" on the other, so the test sees both a
  // different key in the same tablet and a different tablet.
  cluster_->Order("split /" + name_ + " m");
  cluster_->Log();
  cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .delayMs = 10'000});
  EXPECT_EQ(Put("a", "old"), 0);
  puts().StartFlush();
  ASSERT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, PutProc));
  EXPECT_EQ(Put("a", "new"), 0);
  // Closes the buffer with the new "a". Otherwise "b" would join it and wait for the old "a" as
  // well.
  puts().StartFlush();
  EXPECT_EQ(PutNow("b", "1"), 0);
  EXPECT_EQ(PutNow("x", "1"), 0);
  // The old "a", "b" and "x". The new "a" must not be sent while the old one is unanswered, as it
  // could be stored first; it is the fourth request after Heal.
  EXPECT_EQ(cluster_->Requests(DBServerProgramId, PutProc).size(), 3u);
  cluster_->Heal();
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_EQ(cluster_->Requests(DBServerProgramId, PutProc).size(), 4u);
  EXPECT_EQ(Stored(), (Model{{"a", "new"}, {"b", "1"}, {"x", "1"}}));
}

// Another client has added a family, and the server that would describe it doesn't answer.
TEST_F(PutsTest, RowsDontWaitForTheNewSchema) {
  const uint64_t version = Table::Of(*table_).schema().version();
  int err = 0;
  // A client of its own doesn't tell the first one about the new family, which the check of the
  // version below makes sure of.
  const std::unique_ptr<VexClient> other = VexClient::GetClient(client_->options(), &err);
  ASSERT_TRUE(other);
  ASSERT_EQ(CreateColumnFamily(*other, table_->primaryFid(), "g", {}, nullptr), 0);
  ASSERT_EQ(Table::Of(*table_).schema().version(), version);
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = ColumnFamilyScanProc,
                    .times = -1,
                    .holdMs = 600'000});
  std::atomic<int> calls{0};
  // Each row is flushed by itself, so there are many chances for one to get stuck behind the held
  // request for the schema.
  for (int i = 0; i < 20; ++i) {
    const auto done = [&](int err) { calls += err == 0; };
    ASSERT_EQ(Put(new TestPut("k", std::to_string(i), TYPE_PUT_ROW_ASYNC, done)), 0);
    puts().StartFlush();
  }
  EXPECT_TRUE(Eventually([&] { return calls == 20; }));
  cluster_->Heal();
  // The new schema still arrives once the server answers, without a further put.
  EXPECT_TRUE(Eventually([&] { return Table::Of(*table_).schema().version() > version; }));
}

// Otherwise a program whose callbacks hang could put rows without end. Callbacks themselves never
// wait for that memory.
TEST_F(PutsTest, RowsTakeMemoryUntilTheirCallbacksHaveRun) {
  clientInitParams->dbPutThresholdMB = 1;
  std::promise<void> gate;
  // Shared, because several callbacks wait for the same gate and a plain future can be waited for
  // by one owner only.
  const auto open = gate.get_future().share();
  const string value(100'000, 'v');
  const auto done = [&](int) {
    open.wait();
    EXPECT_EQ(PutNow("other", value), 0);
  };
  // Ten rows of 100'000 bytes stay under the 1,048,576 of 1 MB, so the eleventh is still accepted,
  // and then the limit is passed.
  for (int i = 0; i < 11; ++i) {
    ASSERT_EQ(Put(new TestPut(std::to_string(i), value, TYPE_PUT_ROW_ASYNC, done)), 0);
    puts().StartFlush();
  }
  {
    // Marks this thread as one that runs callbacks. The flush then ends when the rows are stored;
    // otherwise it would wait for callbacks that only this thread can release.
    const RunsCallbacks here;  // doesn't wait for callbacks
    EXPECT_EQ(puts().FlushPutBuffers(), 0);
  }
  auto next = std::make_unique<TestPut>("next", value, TYPE_PUT_ROW);
  // All rows are stored, but their callbacks hang, so their memory still counts. TryPutRow returns
  // false instead of waiting, and the put remains with the caller.
  EXPECT_FALSE(puts().TryPutRow(next.get(), next->getRowSize(), nullptr));
  gate.set_value();
  EXPECT_EQ(puts().FlushPutBuffers(), 0);
  EXPECT_TRUE(puts().TryPutRow(next.get(), next->getRowSize(), nullptr));
  // The buffers have accepted the put and will delete it, so the unique_ptr must give it up.
  next.release();
}

TEST_F(PutsTest, OldRowsLeaveByThemselves) {
  clk::TestTime time;
  EXPECT_EQ(Put("a", "1"), 0);
  time.Advance(500);
  // Real time for the background threads, which would send the row now if half a second were old
  // enough.
  usleep(20'000);
  EXPECT_EQ(TestPut::alive, 1);
  // No flush is called, so the row can only leave because of its age. The steps go on until a
  // thread has noticed the new time.
  EXPECT_TRUE(Eventually([&] {
    time.Advance(100);
    return TestPut::alive == 0;
  }));
  EXPECT_EQ(Stored(), (Model{{"a", "1"}}));
}

// The last user goes without a flush.
TEST_F(PutsTest, AClosingClientSendsWhatIsLeft) {
  int err = 0;
  std::unique_ptr<VexClient> client = VexClient::GetClient(client_->options(), &err);
  ASSERT_TRUE(client);
  InodeRef table = OpenTable(*client, "/" + name_, nullptr, &err);
  ASSERT_TRUE(table);
  TestPut* const put = new TestPut("a", "1", TYPE_PUT_ROW);
  EXPECT_EQ(Table::Of(*table).puts().PutRow(put, 50, nullptr), 0);
  // The answer comes late, so the client is already closing while the request is under way and has
  // to wait for it.
  cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .holdMs = 100});
  table.reset();
  client.reset();
  EXPECT_EQ(Stored(), (Model{{"a", "1"}}));
}

TEST_F(PutsTest, ErrorsTellWhichRightWasMissing) {
  // A negative error gets the same text as a positive one, and the number keeps its sign.
  EXPECT_EQ(ErrorString(table_.get(), "joe", -ESTALE, nullptr), "Stale File handle -116");
  EXPECT_EQ(ErrorString(table_.get(), "joe", 0, nullptr), "Success 0");
  AccessResponse access;
  access.set_action(AccessResponse::WRITE);
  // The reply names the family by its id; the text has the name "f", which comes from the schema
  // of the table.
  access.set_family(TestPut::family);
  access.set_qualifier("q");
  EXPECT_EQ(ErrorString(table_.get(), "joe", EACCES, &access),
            "Permission denied(13), action=WRITE, user=joe, family=f:q");
}

}  // namespace
}  // namespace vexa::fs
