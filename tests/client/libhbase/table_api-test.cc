// The C table API where more than one thing happens at a time: many threads, tablets that split and
// move, tables that are replaced. hbase_calls-test.c has the single calls.

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <functional>
#include <future>
#include <map>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/libhbase/tablecache.h"
#include "fs/client/fileclient/cc/libhbase/vdb.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/workerpool.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"

namespace vexa::db {
namespace {

using std::string;
using Model = std::map<string, string>;

// Both are one letter long, and the helpers below pass 1 as their length. Longer names would be
// cut unless those lengths change as well.
const string family = "f", column = "q";

const string kKey = "k";  // requests use the caller's bytes

// Copies nothing: the pointer is good for as long as the string. A string that is given to an
// asynchronous request has to live until its callback.
const byte_t* Bytes(const string& text) { return reinterpret_cast<const byte_t*>(text.data()); }

// Gives each test a table of its own, a connection and an admin. Some helpers wait for their
// callback (Flush, Append, Read, Scan), others return at once and count in the test's atomics
// (Put, Increment). Most requests go to whatever table_ names when they are made, so tests change
// it to turn to another table.
class TableApiTest : public test::ClientTest {
 protected:
  // Runs once for all tests of the suite. They share the process and its settings, so a test that
  // changes clientInitParams or the mount mode has to put the old value back.
  static void SetUpTestSuite() { SetUpWithUsers(); }
  void SetUp() override {
    // The test's name keeps the tables apart, as in "/ABadRowFailsAlone".
    table_ = string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    ASSERT_EQ(hb_connection_create(nullptr, nullptr, &connection_), 0);
    ASSERT_EQ(hb_admin_create(connection_, &admin_), 0);
    Create();
  }
  void TearDown() override {
    ClientTest::TearDown();
    std::promise<int> gone;
    hb_admin_destroy(admin_, &Done, &gone);
    gone.get_future().get();
    EXPECT_EQ(hb_connection_destroy(connection_), 0);
  }

  // Makes table_ anew with one family, whose name has to be a single letter because its length is
  // passed as 1. Tests call it again after they have deleted, renamed or chosen another table.
  void Create(const string& name = family) {
    hb_columndesc made;
    ASSERT_EQ(hb_coldesc_create(Bytes(name), 1, &made), 0);
    EXPECT_EQ(hb_admin_table_create(admin_, nullptr, table_.c_str(), &made, 1), 0);
    hb_coldesc_destroy(made);
  }

  hb_client_t Client() {
    hb_client_t client = nullptr;
    EXPECT_EQ(hb_client_create(connection_, &client), 0);
    return client;
  }

  // Fits the callbacks of admins, clients and scanners alike, whose handles are all void pointers.
  // The promise is on the caller's stack, so the caller has to wait for it before it returns.
  static void Done(int32_t err, void*, void* promise) {
    static_cast<std::promise<int>*>(promise)->set_value(err);
  }
  // Returns when the flush has called back. Tests rely on more than that: the changes that were
  // sent through the client before have called back by then, too.
  static void Flush(hb_client_t client) {
    std::promise<int> flushed;
    EXPECT_EQ(hb_client_flush(client, &Done, &flushed), 0);
    EXPECT_EQ(flushed.get_future().get(), 0);
  }
  static void Destroy(hb_client_t client) {
    std::promise<int> gone;
    EXPECT_EQ(hb_client_destroy(client, &Done, &gone), 0);
    EXPECT_EQ(gone.get_future().get(), 0);
  }

  // A row on its way; its texts last until the callback.
  struct Change {
    string key, value;
    // Counters of the test, which have to live until all of its changes have called back.
    std::atomic<int>* ended;
    std::atomic<int>* failed;
    std::atomic<int>* stored = nullptr;  // gets the largest number that has been stored
    std::function<void()> then = {};     // called last
    int number = 0;                      // grows with the changes of a row
  };
  // An empty value deletes the row.
  void Put(hb_client_t client, Change* change) { Put(client, table_, change); }
  // Takes over the change, which the callback deletes. The table is named apart from table_, so
  // that a test can reach the same table by another path. Change{"k", ""} deletes the row "k", and
  // Change{"k", "1"} puts "1" into its column f:q.
  static void Put(hb_client_t client, const string& table, Change* change) {
    hb_mutation_t mutation;
    if (change->value.empty()) {
      hb_delete_create(Bytes(change->key), change->key.size(), &mutation);
    } else {
      hb_put_create(Bytes(change->key), change->key.size(), &mutation);
      hb_put_add_column(mutation, Bytes(family), 1, Bytes(column), 1, Bytes(change->value),
                        change->value.size());
    }
    hb_mutation_set_table(mutation, table.data(), table.size());
    const auto cb = [](int32_t err, hb_client_t, hb_mutation_t m, hb_result_t, void* extra) {
      auto* const c = static_cast<Change*>(extra);
      // The mutation goes before the change, because it still points to the change's key and
      // value.
      hb_mutation_destroy(m);
      if (err) ++*c->failed;
      if (!err && c->stored) {
        // Raises the number and never lowers it, as callbacks of one row may run on several
        // threads. With 5 stored, a change numbered 7 writes 7; with 9 stored, it writes nothing.
        // A failed exchange loads the current number into last, and the comparison is made again.
        int last = *c->stored;
        while (last < c->number && !c->stored->compare_exchange_weak(last, c->number)) {
        }
      }
      if (c->then) c->then();
      // Comes after everything else that touches the test's variables: a test that sees the full
      // count may leave and take its counters along. The failures are counted before, so they are
      // complete by then. What follows uses only the change itself.
      ++*c->ended;
      delete c;
    };
    EXPECT_EQ(hb_mutation_send(client, mutation, cb, change), 0);
  }

  void Append(hb_client_t client, const string& key, const string& value) {
    hb_mutation_t append;
    EXPECT_EQ(hb_append_create(Bytes(key), key.size(), &append), 0);
    // Fields that aren't set below have to be zero or null.
    hb_cell_t cell = {};
    cell.family = const_cast<byte_t*>(Bytes(family));
    cell.qualifier = const_cast<byte_t*>(Bytes(column));
    cell.value = const_cast<byte_t*>(Bytes(value));
    cell.family_len = cell.qualifier_len = 1;
    cell.value_len = value.size();
    EXPECT_EQ(hb_append_add_column(append, &cell), 0);
    hb_mutation_set_table(append, table_.data(), table_.size());
    std::promise<int> done;
    const auto cb = [](int32_t err, hb_client_t, hb_mutation_t m, hb_result_t row, void* promise) {
      // An append answers with the row, which is the callback's to destroy.
      EXPECT_NE(row, nullptr);
      if (row) hb_result_destroy(row);
      hb_mutation_destroy(m);
      static_cast<std::promise<int>*>(promise)->set_value(err);
    };
    EXPECT_EQ(hb_mutation_send(client, append, cb, &done), 0);
    EXPECT_EQ(done.get_future().get(), 0);
  }

  // Adds 1. The callback counts what succeeds and what fails.
  void Increment(hb_client_t client, const string& key, std::atomic<int>* ended,
                 std::atomic<int>* failed) {
    // Doesn't wait, so the key has to live until the callback; tests keep it in a variable of
    // their own.
    hb_mutation_t increment;
    EXPECT_EQ(hb_increment_create(Bytes(key), key.size(), &increment), 0);
    hb_cell_t cell = {};
    cell.family = const_cast<byte_t*>(Bytes(family));
    cell.qualifier = const_cast<byte_t*>(Bytes(column));
    cell.family_len = cell.qualifier_len = 1;
    EXPECT_EQ(hb_increment_add_column(increment, &cell, 1), 0);
    hb_mutation_set_table(increment, table_.data(), table_.size());
    using Counts = std::pair<std::atomic<int>*, std::atomic<int>*>;
    const auto cb = [](int32_t err, hb_client_t, hb_mutation_t m, hb_result_t row, void* extra) {
      // The pair was made on the heap, because the function that made it has usually returned by
      // now. It is freed when the callback ends.
      const std::unique_ptr<Counts> counts(static_cast<Counts*>(extra));
      if (row) hb_result_destroy(row);
      hb_mutation_destroy(m);
      if (err) ++*counts->second;
      // Counted after the failure, so that whoever sees all requests ended also sees all that
      // failed.
      ++*counts->first;
    };
    EXPECT_EQ(hb_mutation_send(client, increment, cb, new Counts(ended, failed)), 0);
  }

  // All of the row, or one family.
  hb_result_t Read(hb_client_t client, const string& key, const string& wanted = "") {
    // May be on the stack, since the function waits for the callback before it returns. The row
    // that it returns belongs to the caller, who destroys it.
    struct Answer {
      std::promise<int> done;
      hb_result_t row = nullptr;
    } answer;
    hb_get_t get;
    EXPECT_EQ(hb_get_create(Bytes(key), key.size(), &get), 0);
    EXPECT_EQ(hb_get_set_table(get, table_.data(), table_.size()), 0);
    // A null qualifier of length 0 asks for the whole family.
    if (!wanted.empty()) hb_get_add_column(get, Bytes(wanted), wanted.size(), nullptr, 0);
    const auto cb = [](int32_t err, hb_client_t, hb_get_t g, hb_result_t row, void* extra) {
      auto* const a = static_cast<Answer*>(extra);
      hb_get_destroy(g);
      // Set before the promise, which lets the other thread go on and read it.
      a->row = row;
      a->done.set_value(err);
    };
    EXPECT_EQ(hb_get_send(client, get, cb, &answer), 0);
    EXPECT_EQ(answer.done.get_future().get(), 0);
    return answer.row;
  }
  // Empty when there is no such row.
  static string Value(hb_result_t row) {
    // Looks only at the first cell, which is enough for rows that have the one column f:q. The
    // text is a copy, so it may outlive the row, which stays the caller's.
    const hb_cell_t* cell = nullptr;
    if (!row || hb_result_get_cell_at(row, 0, &cell) || !cell) return "";
    return {reinterpret_cast<char*>(cell->value), cell->value_len};
  }

  // Reads the table to its end and returns key and first value of each row. An empty batch is the
  // end; a batch of any other size is followed by another request.
  Model Scan(hb_client_t client, const string& wanted = "") {
    struct Batch {
      std::promise<int> done;
      std::vector<hb_result_t> rows;
    };
    Model model;
    hb_scanner_t scanner;
    EXPECT_EQ(hb_scanner_create(client, &scanner), 0);
    EXPECT_EQ(hb_scanner_set_table(scanner, table_.data(), table_.size()), 0);
    if (!wanted.empty()) hb_scanner_add_column(scanner, Bytes(wanted), wanted.size(), nullptr, 0);
    for (;;) {
      // A new one for each request, as a promise can be fulfilled only once.
      Batch batch;
      const auto cb = [](int32_t err, hb_scanner_t, hb_result_t* rows, size_t count, void* extra) {
        auto* const b = static_cast<Batch*>(extra);
        // Only the handles are copied here. The rows themselves are destroyed below, after their
        // texts have gone into the model.
        b->rows.assign(rows, rows + count);
        b->done.set_value(err);
      };
      EXPECT_EQ(hb_scanner_next(scanner, cb, &batch), 0);
      EXPECT_EQ(batch.done.get_future().get(), 0);
      if (batch.rows.empty()) break;
      for (const hb_result_t row : batch.rows) {
        const hb_cell_t* cell = nullptr;
        EXPECT_EQ(hb_result_get_cell_at(row, 0, &cell), 0);
        if (cell) {
          model[string(reinterpret_cast<char*>(cell->row), cell->row_len)] =
              string(reinterpret_cast<char*>(cell->value), cell->value_len);
        }
        hb_result_destroy(row);
      }
    }
    std::promise<int> closed;
    EXPECT_EQ(hb_scanner_destroy(scanner, &Done, &closed), 0);
    EXPECT_EQ(closed.get_future().get(), 0);
    return model;
  }

  // The next request is refused, or gets this answer.
  static void Refuse(int procedure, int status) {
    cluster_->Inject({.program = fs::DBServerProgramId, .procedure = procedure, .status = status});
  }
  template <typename Reply>
  static void Answer(int procedure, Reply reply) {
    // The answer counts as a success as a whole, so that the client goes on to look at what is in
    // it, or missing from it.
    reply.set_status(0);
    cluster_->Inject({.program = fs::DBServerProgramId,
                      .procedure = procedure,
                      .body = reply.SerializeAsString()});
  }
  // Gives each row a tablet in a container of its own: the last one on the second server, the
  // others on the first. Returns the table.
  fs::InodeRef Spread(const std::vector<string>& rows) {
    int err = 0;
    fs::InodeRef table = fs::OpenTable(*client_, table_, nullptr, &err);
    EXPECT_TRUE(table);
    if (!table) return table;
    // One split less than there are rows: {"a", "h", "z"} is split at "h" and at "z", which makes
    // three tablets.
    for (size_t i = 1; i < rows.size(); ++i) cluster_->Order("split " + table_ + " " + rows[i]);
    fs::TabletCache& tablets = fs::Table::Of(*table).tablets();
    std::set<uint32_t> cids;
    for (const string& row : rows) {
      fs::TabletRef tablet;
      EXPECT_EQ(tablets.GetTabletEntry(row, &tablet), 0);
      // A container that is already in the set belongs to the tablet of an earlier row, so this
      // one is moved until it gets a new container. The cached entry has to go after each move, or
      // the look-up would return the old place and the loop wouldn't end.
      while (!cids.insert(tablet->fid_.cid).second) {
        cluster_->Order("move " + table_ + " " + row);
        tablets.InvalidateTabletEntry(*tablet);
        EXPECT_EQ(tablets.GetTabletEntry(row, &tablet), 0);
      }
      cluster_->Order("place " + std::to_string(tablet->fid_.cid) +
                      (row == rows.back() ? " fs1 fs0" : " fs0 fs1"));
      // The client may remember where the container was before it was placed. Without that, its
      // next request asks again.
      client_->cidCache().RemoveEntryForCid(tablet->fid_.cid);
    }
    return table;
  }
  // Gets on the second server wait for Heal.
  static int Silence() {
    // Ten minutes are far more than a test waits, so the gets hang until they are healed. The
    // number that is returned heals this fault alone and leaves others in place.
    return cluster_->Inject({.server = "fs1",
                             .program = fs::DBServerProgramId,
                             .procedure = fs::GetProc,
                             .times = -1,
                             .holdMs = 600'000});
  }
  // A request for several rows that may be sent again and again. Its answer is one text, the
  // values in the order of the keys: {"h", "a"} gives "h1a1", and a missing row adds nothing. If
  // the request fails, the text is the error's number. The callback gets the object's address, so
  // it mustn't move or go away meanwhile; tests keep many of them in a deque, which leaves its
  // elements in place when it grows.
  class MultiGet {
   public:
    MultiGet(const string& table, std::vector<string> keys) : keys_(std::move(keys)) {
      std::vector<const byte_t*> bytes;
      for (const string& key : keys_) bytes.push_back(Bytes(key));
      // Each key is passed with length 1, so keys are single letters.
      const std::vector<size_t> lengths(keys_.size(), 1);
      EXPECT_EQ(hb_multiget_create(bytes.data(), lengths.data(), keys_.size(), &get_), 0);
      EXPECT_EQ(hb_multiget_set_table(get_, table.data(), table.size()), 0);
    }
    ~MultiGet() { hb_multiget_destroy(get_); }
    void Send(hb_client_t client) {
      // A new promise for another round. The answer of the round before has to be awaited first.
      values_ = {};
      const auto cb = [](int32_t err, hb_client_t, hb_multiget_t, hb_result_t* rows, void* self) {
        auto* const get = static_cast<MultiGet*>(self);
        string values = err ? std::to_string(err) : "";
        // The rows are looked at only if the request succeeded, and each is destroyed here.
        for (size_t i = 0; !err && i < get->keys_.size(); ++i) {
          values += Value(rows[i]);
          hb_result_destroy(rows[i]);
        }
        get->values_.set_value(values);
      };
      EXPECT_EQ(hb_multiget_send(client, get_, cb, this), 0);
    }
    // Once for each Send, since a promise gives its future away only once.
    string Await() { return values_.get_future().get(); }

   private:
    // The request points into these strings, so they are constant and live as long as the object.
    const std::vector<string> keys_;
    hb_multiget_t get_ = nullptr;
    std::promise<string> values_;
  };

  // From now on, the cluster doesn't know who has the row's tablet.
  void LoseServers(hb_client_t client) {
    ASSERT_EQ(GetError(client), 0);  // its schema and tablet are known
    int err = 0;
    const fs::InodeRef table = fs::OpenTable(*client_, table_, nullptr, &err);
    ASSERT_TRUE(table);
    fs::TabletRef tablet;
    ASSERT_EQ(fs::Table::Of(*table).tablets().GetTabletEntry(kKey, &tablet), 0);
    // The answer to each look-up of a container is empty from now on. Removing the one location
    // that the client remembers makes the next request ask, and learn nothing. Tests do this last,
    // as it spoils all later requests for the row.
    cluster_->Inject({.program = fs::ZuveProgramId,
                      .procedure = fs::zuve::ContainerLookupProc,
                      .times = -1,
                      .body = ""});
    client_->cidCache().RemoveEntryForCid(tablet->fid_.cid);
  }
  // These return the error that a callback gets for one row.
  int GetError(hb_client_t client) {
    std::promise<int> done;
    hb_get_t row;
    hb_get_create(Bytes(kKey), 1, &row);
    hb_get_set_table(row, table_.data(), table_.size());
    const auto cb = [](int32_t err, hb_client_t, hb_get_t g, hb_result_t found, void* promise) {
      EXPECT_EQ(fs::ThreadUser(), nullptr) << "the program may do anything there";
      hb_get_destroy(g);
      if (found) hb_result_destroy(found);
      static_cast<std::promise<int>*>(promise)->set_value(err);
    };
    hb_get_send(client, row, cb, &done);
    return done.get_future().get();
  }
  // Takes over the mutation, which the callback destroys, and sends it to table_.
  int ChangeError(hb_client_t client, hb_mutation_t change) {
    std::promise<int> done;
    hb_mutation_set_table(change, table_.data(), table_.size());
    const auto cb = [](int32_t err, hb_client_t, hb_mutation_t m, hb_result_t row, void* promise) {
      hb_mutation_destroy(m);
      if (row) hb_result_destroy(row);
      static_cast<std::promise<int>*>(promise)->set_value(err);
    };
    hb_mutation_send(client, change, cb, &done);
    return done.get_future().get();
  }
  int PutError(hb_client_t client) {
    hb_mutation_t put;
    hb_put_create(Bytes(kKey), 1, &put);
    hb_put_add_column(put, Bytes(family), 1, Bytes(column), 1, Bytes(kKey), 1);
    // Goes out at once rather than into a buffer, so the callback comes without a flush.
    hb_mutation_set_bufferable(put, false);
    return ChangeError(client, put);
  }

  string table_;
  hb_connection_t connection_ = nullptr;
  hb_admin_t admin_ = nullptr;
};

// Each thread has rows of its own, and changes some again without waiting: the last change stays.
// It reads them back meanwhile, some with results that outlive everything else.
TEST_F(TableApiTest, AgreesWithAModelWhileTabletsMoveAndServersStop) {
  // Sixty-four threads change, flush and read their rows while the main thread splits, merges and
  // moves tablets and stops servers. No change may fail, and in the end a scan has to find what
  // the models of all threads hold.
  constexpr int kThreads = 64, kRounds = 6, kRows = 50;
  std::atomic<int> failed{0}, running{kThreads};
  std::vector<Model> models(kThreads);
  std::vector<hb_result_t> kept(kThreads);
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      std::mt19937 random(static_cast<uint32_t>(t));
      hb_client_t client = Client();
      std::atomic<int> ended{0};
      int sent = 0;
      for (int round = 0; round < kRounds; ++round) {
        // Goes on to the next row with a chance of one in four, so a row is changed about four
        // times before the next one. That makes about 200 changes in a round, all under way
        // together.
        for (int i = 0; i < kRows; i += random() % 4 == 0) {
          // "7-3" is row 7 of thread 3. No two threads have a key in common, so each model is used
          // by one thread and needs no lock.
          const string key = std::to_string(i) + "-" + std::to_string(t);
          const string value = random() % 4 ? std::to_string(random()) : "";
          // An empty value is a deletion, so the row leaves the model first and comes back only
          // with a value.
          models[t].erase(key);
          if (!value.empty()) models[t][key] = value;
          ++sent;
          Put(client, new Change{key, value, &ended, &failed});
        }
        Flush(client);
        EXPECT_EQ(ended, sent) << "each has called back once, before the flush";
        for (int i = 0; i < kRows; i += 7) {
          const string key = std::to_string(i) + "-" + std::to_string(t);
          hb_result_t row = Read(client, key);
          const auto found = models[t].find(key);
          EXPECT_EQ(Value(row), found == models[t].end() ? "" : found->second) << key;
          // Keeps the last result that was read and destroys the one before. The loop ends with
          // row 49, as 49 is 7 times 7, so each thread is left with that row.
          hb_result_destroy(std::exchange(kept[t], row));
        }
      }
      Destroy(client);
      // The main thread goes on with its faults until this reaches zero, so there are some for as
      // long as anybody works.
      --running;
    });
  }
  const char* const orders[] = {"split", "split", "move", "merge", "move"};
  for (int i = 0; running; ++i) {
    if (i < 20) {
      // The first 20 rounds go through the five orders at changing rows. Round 3, for example,
      // merges at row 3 * 7 = 21.
      cluster_->Order(string(orders[i % 5]) + " " + table_ + " " + std::to_string(i * 7 % 50));
    }
    const string server = "fs" + std::to_string(i % 2);
    // One server at a time is stopped, for 20 milliseconds in every fourth round, so the other one
    // can take over.
    if (i % 4 == 3) cluster_->Stop(server);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    if (i % 4 == 3) cluster_->Start(server);
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(failed, 0);

  Model all;
  for (int t = 0; t < kThreads; ++t) {
    all.insert(models[t].begin(), models[t].end());
    // The row that the thread read last. Its client has been destroyed since, and the value must
    // still be readable.
    const auto last = models[t].find("49-" + std::to_string(t));
    EXPECT_EQ(Value(kept[t]), last == models[t].end() ? "" : last->second);
    hb_result_destroy(kept[t]);
  }
  hb_client_t client = Client();
  EXPECT_EQ(Scan(client), all);
  Destroy(client);
}

// Programs tell the errors of reads apart by their signs.
TEST_F(TableApiTest, ErrorsOfReadsHaveTheirSigns) {
  // A positive number means that the request as a whole was refused by a server, a negative one
  // that something was wrong with a row or that no server was found. Scans differ, as the loop
  // over their errors shows.
  hb_client_t client = Client();
  const auto get = [&] { return GetError(client); };
  const auto scan = [&] {
    std::promise<int> done, gone;
    hb_scanner_t scanner;
    hb_scanner_create(client, &scanner);
    hb_scanner_set_table(scanner, table_.data(), table_.size());
    const auto cb = [](int32_t err, hb_scanner_t, hb_result_t* rows, size_t count, void* promise) {
      for (size_t i = 0; i < count; ++i) hb_result_destroy(rows[i]);
      static_cast<std::promise<int>*>(promise)->set_value(err);
    };
    hb_scanner_next(scanner, cb, &done);
    const int err = done.get_future().get();
    hb_scanner_destroy(scanner, &TableApiTest::Done, &gone);
    gone.get_future().get();
    return err;
  };
  ASSERT_EQ(get(), 0);
  Refuse(fs::GetProc, EACCES);
  EXPECT_EQ(get(), EACCES);
  fs::GetResponse reply;
  // The request succeeds here and only its row is refused: the same EACCES as above, but with the
  // other sign.
  reply.add_rows()->set_row_status(EACCES);
  Answer(fs::GetProc, reply);
  EXPECT_EQ(get(), -EACCES);
  Answer(fs::GetProc, fs::GetResponse());  // without the row
  EXPECT_EQ(get(), -EINVAL);
  // For scans, four of these come back negated, but ENOSPC keeps its sign.
  for (const int status : {EINVAL, EFBIG, EOPNOTSUPP, EACCES, ENOSPC}) {
    Refuse(fs::ScanProc, status);
    EXPECT_EQ(scan(), status == ENOSPC ? ENOSPC : -status);
  }
  // Bytes that aren't a row.
  ASSERT_EQ(PutError(client), 0);
  // The put above has left a row in the table, so both answers have bytes that can be damaged.
  cluster_->Inject({.program = fs::DBServerProgramId, .procedure = fs::GetProc, .flip = 0});
  EXPECT_EQ(get(), -EINVAL);
  cluster_->Inject({.program = fs::DBServerProgramId, .procedure = fs::ScanProc, .flip = 1});
  EXPECT_EQ(scan(), -EINVAL);
  LoseServers(client);
  EXPECT_EQ(get(), -ENODEV);
  EXPECT_EQ(scan(), -ENODEV);
  Destroy(client);
}

// The same fault has different numbers. An answer that lacks its row gives EINVAL for a put,
// -EINVAL for an append and EPROTO for an increment. If no server is known, it is ENODEV for a put
// and -ENODEV for the other two.
TEST_F(TableApiTest, ErrorsOfChangesHaveTheirSigns) {
  hb_client_t client = Client();
  Refuse(fs::PutProc, EACCES);
  EXPECT_EQ(PutError(client), EACCES);
  Answer(fs::PutProc, fs::PutResponse());  // without the row
  EXPECT_EQ(PutError(client), EINVAL);
  hb_cell_t cell = {};
  // Appends and increments share this cell, whose value "q" matters only to the appends.
  cell.family = const_cast<byte_t*>(Bytes(family));
  cell.qualifier = cell.value = const_cast<byte_t*>(Bytes(column));
  cell.family_len = cell.qualifier_len = cell.value_len = 1;
  const auto append = [&] {
    hb_mutation_t change;
    hb_append_create(Bytes(kKey), 1, &change);
    hb_append_add_column(change, &cell);
    return ChangeError(client, change);
  };
  const auto increment = [&] {
    hb_mutation_t change;
    // Uses the row "q", because the appends fill the row "k" with text, which isn't a number to
    // add to.
    hb_increment_create(Bytes(column), 1, &change);
    hb_increment_add_column(change, &cell, 1);
    return ChangeError(client, change);
  };
  EXPECT_EQ(append(), 0);
  Refuse(fs::AppendProc, EINVAL);
  EXPECT_EQ(append(), EINVAL);
  Answer(fs::AppendProc, fs::AppendResponse());  // without the new value
  EXPECT_EQ(append(), -EINVAL);
  EXPECT_EQ(increment(), 0);
  Answer(fs::IncrementProc, fs::IncrementResponse());  // without the new value
  EXPECT_EQ(increment(), EPROTO);
  LoseServers(client);
  EXPECT_EQ(PutError(client), ENODEV);
  EXPECT_EQ(append(), -ENODEV);
  EXPECT_EQ(increment(), -ENODEV);
  Destroy(client);
}

// A program that puts faster than its callbacks run has to wait for them, but not within one.
TEST_F(TableApiTest, PutsDontOutrunTheirCallbacks) {
  // Lets a test put a function of its own among the callbacks that the thread pool runs. The
  // object has to live until the pool is done with it.
  struct Callback final : fs::ClientAsyncHandle {
    explicit Callback(std::function<void()> f) : run(std::move(f)) {}
    void doWork() override { run(); }
    const std::function<void()> run;
  };
  hb_client_t client = Client();
  std::promise<void> slow;
  // Shared, because many threads wait for it at the same time.
  const std::shared_future<void> slowness = slow.get_future();
  std::atomic<int> ended{0}, failed{0};
  std::atomic<size_t> ran{0};
  Callback puts([&] {
    Put(client, new Change{"a", "1", &ended, &failed});
    ++ran;
  });
  Callback waits([&] {
    slowness.wait();
    ++ran;
  });
  // So many callbacks are waiting that a put is told ENOBUFS. All but the first are the same
  // object, which counts each time that it runs. The first one puts a row from within a callback,
  // where waiting for other callbacks could never end.
  std::vector<fs::ClientAsyncHandle*> answered(205'000, &waits);
  answered.front() = &puts;

  // This row fails while the others wait, as its table is gone.
  EXPECT_EQ(GetError(client), 0);
  // From here on, table_ names a second table that is deleted under the row, while "there" keeps
  // the name of the first.
  const string there = std::exchange(table_, table_ + "-gone");
  Create();
  Put(client, new Change{"k", "1", &ended, &failed});
  Flush(client);  // the buffers will take the row at once
  // Its callback gets the error and then puts "b" into the first table, again from within a
  // callback.
  Put(client, new Change{"k", "1", &ended, &failed, nullptr,
                         [&] { Put(client, there, new Change{"b", "1", &ended, &failed}); }});
  EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, table_.c_str()), 0);
  table_ = there;
  fs::VexaThreadPool::EnqueueHighPriHandles(answered);
  cluster_->Log();
  std::promise<int> flushed;
  // Not the helper that waits: this callback stands behind those that hang, so its result is
  // fetched after they have been released.
  EXPECT_EQ(hb_client_flush(client, &Done, &flushed), 0);
  // The row whose table has gone looks for the path again, which shows that its first attempt has
  // failed.
  EXPECT_TRUE(cluster_->AwaitRequests(1, fs::FileServerProgramId, fs::PathWalkPlusProc));
  EXPECT_EQ(GetError(client), 0);  // takes longer than the rest of the row's way

  hb_put_t put;
  hb_put_create(Bytes(kKey), 1, &put);
  hb_mutation_set_table(put, table_.data(), table_.size());
  hb_put_add_column(put, Bytes(family), 1, Bytes(column), 1, Bytes(kKey), 1);
  // Holds -1 until the callback has run, so a 0 can't be mistaken for an answer that hasn't come.
  std::atomic<int> told;
  const auto send = [&] {
    told = -1;
    // Leaves the mutation alone, because the same one is sent again until it succeeds. It is
    // destroyed after the last flush.
    const auto cb = [](int32_t err, hb_client_t, hb_mutation_t, hb_result_t, void* extra) {
      *static_cast<std::atomic<int>*>(extra) = err;
    };
    EXPECT_EQ(hb_mutation_send(client, put, cb, &told), 0);
  };
  send();
  EXPECT_EQ(told, ENOBUFS) << "before the call returns";
  slow.set_value();
  // Tries again until there is room. It also waits until each of the 205,000 entries has run,
  // since they use objects on this function's stack.
  EXPECT_TRUE(test::Eventually([&] {
    send();
    Flush(client);
    return told == 0 && ran == answered.size();
  }));
  EXPECT_EQ(flushed.get_future().get(), 0);
  Flush(client);
  hb_mutation_destroy(put);
  // The rows "a" and "b", and the row "k" twice: once before its table was deleted, and once
  // after, which is the failure.
  EXPECT_EQ(ended, 4);
  EXPECT_EQ(failed, 1);
  EXPECT_EQ(Scan(client), (Model{{"a", "1"}, {"b", "1"}, {kKey, kKey}}));
  Destroy(client);
}

// An operator can follow a request from the program's call to its callback, on whatever thread.
TEST_F(TableApiTest, TraceFollowsRequestsToTheirCallbacks) {
  // Returns what the calling thread has traced, up to a megabyte, so it tells different things on
  // the test's thread and on a callback's.
  const auto traced = [] {
    string text(1 << 20, '\0');
    text.resize(static_cast<size_t>(fs::GT.load()->GetMyGT().Print(text.data(), 1 << 20)));
    return text;
  };
  // Static, because a callback is a plain function pointer and its lambda can't capture anything.
  static const auto callbackTrace = traced;
  hb_client_t client = Client();
  // Returns what the callback's thread has traced before it.
  const auto get = [&](const string& table) {
    std::promise<string> told;
    const string more = table + "/more";  // names needn't be terminated
    hb_get_t row;
    hb_get_create(Bytes(kKey), 1, &row);
    hb_get_set_table(row, more.data(), table.size());
    const auto cb = [](int32_t, hb_client_t, hb_get_t g, hb_result_t found, void* extra) {
      hb_get_destroy(g);
      if (found) hb_result_destroy(found);
      static_cast<std::promise<string>*>(extra)->set_value(callbackTrace());
    };
    hb_get_send(client, row, cb, &told);
    return told.get_future().get();
  };
  // A failure shows the line that is missing together with the whole trace.
  const auto has = [](const string& text, const string& line) {
    return text.find(line) != text.npos ? testing::AssertionSuccess()
                                        : testing::AssertionFailure() << line << "\n"
                                                                      << text;
  };
  // Holds for the whole process, so the default is put back as soon as the traces have been taken.
  fs::GTrace::SetAllLevels(static_cast<int>(fs::TraceLevel::DEBUG));
  const string found = get(table_), lost = get("/lost");
  const int err = hb_admin_table_exists(admin_, nullptr, "/lost");
  const string own = traced();
  fs::GTrace::SetAllLevels(fs::kTraceLevelDefault);
  Destroy(client);

  // The call's beginning is traced on the caller's thread and its end on the callback's, before
  // the callback runs. The admin's call is finished by the caller itself, so both are on one
  // thread.
  EXPECT_TRUE(has(own, " -- Enter vdb_get_send -- " + table_ + "\n"));
  EXPECT_TRUE(has(found, " -- Exit vdb_get_send -- " + table_ + ", error 0 after "));
  EXPECT_TRUE(has(lost, " -- Exit vdb_get_send -- /lost, error " + std::to_string(ENOENT)));
  EXPECT_TRUE(has(
      own, " -- Exit vdb_admin_table_exists -- /lost, error " + std::to_string(err) + " after"));
}

// A row that can't be encoded, among others that are sent with it.
TEST_F(TableApiTest, ABadRowFailsAlone) {
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  // Gives the deletion below a row to remove, so the final scan shows that it took effect.
  Put(client, new Change{"gone", "1", &ended, &failed});
  Flush(client);
  // In the order of the keys, "a" and "z" stand around "bad" and "gone", so the row that fails has
  // neighbours on both sides.
  Put(client, new Change{"a", "1", &ended, &failed});
  Put(client, new Change{"z", "1", &ended, &failed});

  const auto send = [&](hb_mutation_t mutation) {
    // On the heap, since the callback comes after this function has returned. The pointer that it
    // returns frees the promise at the end of the test.
    auto* const done = new std::promise<int>;
    const auto cb = [](int32_t err, hb_client_t, hb_mutation_t m, hb_result_t, void* promise) {
      hb_mutation_destroy(m);
      static_cast<std::promise<int>*>(promise)->set_value(err);
    };
    EXPECT_EQ(hb_mutation_set_table(mutation, table_.data(), table_.size()), 0);
    EXPECT_EQ(hb_mutation_send(client, mutation, cb, done), 0);
    return std::unique_ptr<std::promise<int>>(done);
  };
  // 65,536 is one more than 16 bits can hold. The row with a column name of this length has to
  // fail with EINVAL.
  const string longName(65'536, 'q'), bad = "bad", gone = "gone";
  hb_put_t put;
  hb_put_create(Bytes(bad), bad.size(), &put);
  hb_put_add_column(put, Bytes(family), 1, Bytes(longName), longName.size(), Bytes(bad), 3);
  hb_delete_t twice;
  hb_delete_create(Bytes(gone), gone.size(), &twice);
  // One deletion names the whole family, as length 0 does, then one of its columns, and then the
  // family again. That repeats itself, but it isn't an error.
  for (const size_t columnLength : {0, 1, 0}) {
    hb_delete_add_column(twice, Bytes(family), 1, Bytes(column), columnLength, INT64_MAX);
  }
  const auto badDone = send(put), goneDone = send(twice);
  Flush(client);
  EXPECT_EQ(badDone->get_future().get(), EINVAL);
  EXPECT_EQ(goneDone->get_future().get(), 0);
  EXPECT_EQ(failed, 0);
  EXPECT_EQ(Scan(client), (Model{{"a", "1"}, {"z", "1"}}));
  Destroy(client);
}

// A table is opened anew each hour, and whenever somebody changes it. It may have other names.
TEST_F(TableApiTest, ChangesOfARowKeepTheirOrderWhileTheTableIsOpenedAnew) {
  const string link = table_ + "-link";
  ASSERT_EQ(fs::createSymlink(client_, table_, link, false), 0);
  // Three ways to the same table: its path, the path with a second slash, and a link.
  for (const string& name : {table_, "/" + table_, link}) {
    SCOPED_TRACE(name);
    hb_client_t client = Client();
    std::atomic<int> ended{0}, failed{0};
    // Gives "k" another tablet than "a0" to "a63", whose look-up hangs below.
    cluster_->Order("split " + table_ + " k");
    Put(client, name, new Change{"k", "old", &ended, &failed});
    Flush(client);

    // The deletion waits behind rows whose tablet isn't known yet.
    cluster_->Inject({.program = fs::DBServerProgramId,
                      .procedure = fs::TabletLookupProc,
                      .times = -1,
                      .holdMs = 60'000});
    for (int i = 0; i < 64; ++i) {
      Put(client, new Change{"a" + std::to_string(i), "1", &ended, &failed});
    }
    Put(client, new Change{"k", "", &ended, &failed});
    // By its own name, the table is opened anew only if it expires. The other two names don't need
    // this, as the last put goes through another name than the deletion before it.
    if (name == table_) vdb_admin_table_expire(admin_, nullptr, table_.c_str());
    Put(client, name, new Change{"k", "new", &ended, &failed});
    // Takes longer than a put.
    if (const hb_result_t row = Read(client, "k")) hb_result_destroy(row);
    cluster_->Heal();
    Flush(client);
    EXPECT_EQ(Scan(client)["k"], "new");
    // The old value, 64 rows that wait, the deletion and the new value.
    EXPECT_EQ(ended, 67);
    EXPECT_EQ(failed, 0);
    Destroy(client);
    // The next name begins with an empty table that has a single tablet.
    ASSERT_EQ(hb_admin_table_delete(admin_, nullptr, table_.c_str()), 0);
    Create();
  }
}

// Whether their tablet is known or not, on hard and on soft mounts.
TEST_F(TableApiTest, RequestsForASilentServerLeaveThreadsToOthers) {
  const string key = "z";
  hb_client_t client = Client();
  // The row "z" is on the second server, which falls silent, and "a" on the first, which goes on
  // answering.
  const fs::InodeRef table = Spread({"a", key});
  ASSERT_TRUE(table);
  // Hard and soft mounts, and for the hard one also a tablet that is known already. A request may
  // get stuck in the look-up or in the get, depending on that.
  for (const auto& [isHard, isKnown] : {std::pair(true, true), {true, false}, {false, false}}) {
    client_->mountMode().Set(isHard);
    if (!isKnown) fs::Table::Of(*table).tablets().ClearTabletCache();
    Silence();
    constexpr int kGets = 30;
    std::atomic<int> ended{0};
    for (int i = 0; i < kGets; ++i) {
      hb_get_t get;
      hb_get_create(Bytes(key), 1, &get);
      hb_get_set_table(get, table_.data(), table_.size());
      const auto cb = [](int32_t result, hb_client_t, hb_get_t g, hb_result_t row, void* count) {
        EXPECT_EQ(result, 0);
        hb_result_destroy(row);
        hb_get_destroy(g);
        ++*static_cast<std::atomic<int>*>(count);
      };
      EXPECT_EQ(hb_get_send(client, get, cb, &ended), 0);
    }
    // Each of these waits for its answer. If the 30 gets held all threads, the test would get no
    // further.
    for (int i = 0; i < 20; ++i) hb_result_destroy(Read(client, "a"));
    // They are still under way, so the reads above really ran beside them.
    EXPECT_EQ(ended, 0);
    cluster_->Heal();
    EXPECT_TRUE(test::Eventually([&] { return ended == kGets; }));
  }
  client_->mountMode().Set(true);
  Destroy(client);
}

// Of their rows, those that hang are read first. Whatever comes of the others, a request that is
// sent again reads all anew.
TEST_F(TableApiTest, MultiGetsForASilentServerLeaveThreadsToOthers) {
  constexpr int kGets = 100;
  hb_client_t client = Client();
  ASSERT_TRUE(Spread({"a", "h", "z"}));
  // The first server has "a" and "h", the second has "z". So the healthy request needs only the
  // first server, the first one needs only the second, and the silent ones need both.
  MultiGet healthy(table_, {"h", "a"}), first(table_, {"z", "z"});
  std::deque<MultiGet> silent;
  for (int i = 0; i < kGets; ++i) silent.emplace_back(table_, std::vector<string>{"h", "z", "a"});
  // The clock moves by Advance, so the test decides how long a server seems to have been silent.
  fs::clk::TestTime time;
  // Both rounds send the same objects. In the first, their other rows are refused; in the second,
  // everything succeeds, and nothing of the first round's result may be left.
  for (const bool isRefused : {true, false}) {
    const auto put = [&] {
      std::atomic<int> ended{0}, failed{0};
      for (const char* key : {"a", "h", "z"}) {
        Put(client, new Change{key, key + string(isRefused ? "1" : "2"), &ended, &failed});
      }
      Flush(client);
    };
    put();
    time.Advance(1);  // the server answers no gets from now on
    const int fault = Silence();
    cluster_->Log();
    // Finds out about the silence. The clock moves on only after its get has reached the server.
    first.Send(client);
    ASSERT_TRUE(cluster_->AwaitRequests(1, fs::DBServerProgramId, fs::GetProc));
    time.Advance(isRefused ? 1200 : 3200);
    for (MultiGet& get : silent) {
      if (!isRefused) put();  // the server answers everything else
      get.Send(client);
      healthy.Send(client);
      // Sent after a request that hangs and answered before the next one is sent, a hundred times
      // in a row.
      EXPECT_EQ(healthy.Await(), isRefused ? "h1a1" : "h2a2");
    }
    const std::vector<test::Request> sent = cluster_->Requests(fs::DBServerProgramId, fs::GetProc);
    // Most of the hundred requests mustn't have reached the silent server, but wait on this side.
    EXPECT_LT(std::count_if(sent.begin(), sent.end(), [](auto& r) { return r.server == "fs1"; }),
              kGets / 2);
    if (isRefused) {
      // Set before the silence ends, so that what the waiting requests still read from the first
      // server is refused.
      cluster_->Inject({.server = "fs0",
                        .program = fs::DBServerProgramId,
                        .procedure = fs::GetProc,
                        .times = -1,
                        .status = EACCES});
    }
    // Heals the silence alone. The refusals, if there are any, last until the end of the round.
    cluster_->Heal(fault);
    // Has no rows on the first server, so the refusals don't concern it.
    EXPECT_EQ(first.Await(), isRefused ? "z1z1" : "z2z2");
    for (MultiGet& get : silent) {
      EXPECT_EQ(get.Await(), isRefused ? std::to_string(EACCES) : "h2z2a2");
    }
    cluster_->Heal();
  }
  Destroy(client);
}

// A get first waits for the program's own puts of its row.
TEST_F(TableApiTest, GetsBehindPutsThatHangLeaveThreadsToOthers) {
  hb_client_t client = Client();
  const fs::InodeRef table = Spread({"a", "h", "z"});
  ASSERT_TRUE(table);
  fs::TabletRef tablet;
  ASSERT_EQ(fs::Table::Of(*table).tablets().GetTabletEntry("a", &tablet), 0);
  // Tells whether the client has noticed that the container of "a" keeps gets waiting.
  const auto isHeldUp = [&] { return client_->cidCache().HoldsUpGets(tablet->fid_.cid); };
  fs::clk::TestTime time;
  time.Advance(1);  // the server answers no puts from now on
  cluster_->Inject({.program = fs::DBServerProgramId, .procedure = fs::PutProc, .holdMs = 600'000});
  std::atomic<int> ended{0}, failed{0};
  // Isn't flushed here. The get below asks for the same row, so it has to wait until this put is
  // through.
  Put(client, new Change{"a", "1", &ended, &failed});
  time.Advance(10);  // silence isn't noticed in the millisecond of an answer
  MultiGet get(table_, {"a", "z"});
  get.Send(client);
  // Lets a second pass in each round and reads "h" from the same server, until the hold-up is
  // noticed. These reads have to go through, as they are for another container.
  EXPECT_TRUE(test::Eventually([&] {
    time.Advance(1000);
    hb_result_destroy(Read(client, "h"));  // the server answers everything else
    return isHeldUp();
  }));
  cluster_->Heal();
  // The value of "a", which proves that the get has waited for the put. There is no row "z", and
  // it adds nothing.
  EXPECT_EQ(get.Await(), "1");
  EXPECT_FALSE(isHeldUp());
  Destroy(client);
}

// They wait for the table's server, which tells where the rows are.
TEST_F(TableApiTest, MultiGetsOfUnknownTabletsLeaveThreadsToOthers) {
  hb_client_t client = Client();
  int err = 0;
  const fs::InodeRef table = fs::OpenTable(*client_, table_, nullptr, &err);
  ASSERT_TRUE(table);
  cluster_->Order("split " + table_ + " m");
  fs::TabletCache& tablets = fs::Table::Of(*table).tablets();
  // Moves the tablet of "a" out of the table's own container, which answers the look-ups. Reads of
  // "a" can then go on while look-ups hang. Clearing the cache each time also leaves "z" unknown,
  // which the requests below need.
  for (fs::TabletRef a; !a || a->fid_.cid == table->primaryFid().cid;) {
    cluster_->Order("move " + table_ + " a");
    tablets.ClearTabletCache();
    ASSERT_EQ(tablets.GetTabletEntry("a", &a), 0);
  }
  fs::clk::TestTime time;
  const int fault = cluster_->Inject({.program = fs::DBServerProgramId,
                                      .procedure = fs::TabletLookupProc,
                                      .times = -1,
                                      .holdMs = 600'000});
  cluster_->Log();
  time.Advance(10);  // silence isn't noticed in the millisecond of an answer
  std::deque<MultiGet> gets;
  const auto send = [&] { gets.emplace_back(table_, std::vector<string>{"a", "z"}).Send(client); };
  const auto lookUps = [] {
    return cluster_->Requests(fs::DBServerProgramId, fs::TabletLookupProc).size();
  };
  send();
  ASSERT_TRUE(cluster_->AwaitRequests(1, fs::DBServerProgramId, fs::TabletLookupProc));
  time.Advance(3200);
  for (int i = 0; i < 100; ++i) {
    send();
    hb_result_destroy(Read(client, "a"));
  }
  // Of 101 requests that need the same look-up, fewer than half may have sent one.
  EXPECT_LT(lookUps(), 50u);
  cluster_->Heal(fault);
  // The table has no rows, so success is an empty text and an error would be a number.
  for (MultiGet& get : gets) EXPECT_EQ(get.Await(), "");
  Destroy(client);
}

// Requests of soft mounts that have waited for as long as they may take fail without being sent.
TEST_F(TableApiTest, LateRequestsArentSentToASilentServer) {
  constexpr int kGets = 200;
  const string key = "z";
  hb_client_t client = Client();
  ASSERT_TRUE(Spread({"a", key}));
  hb_result_destroy(Read(client, "a"));  // the table is open
  // Soft mounts give up after a while, which hard ones don't do here. The setting is put back at
  // the end, for the tests that follow.
  client_->mountMode().Set(false);
  cluster_->Inject({.server = "fs1", .times = -1, .holdMs = 600'000});
  cluster_->Log();
  std::deque<MultiGet> gets;
  std::atomic<int> ended{0}, failed{0};
  for (int i = 0; i < kGets; ++i) {
    // One key and two keys in turn, so that requests for a single row are covered as well.
    gets.emplace_back(table_, std::vector<string>(1 + i % 2, key)).Send(client);
    Increment(client, key, &ended, &failed);
  }
  {
    fs::clk::TestTime time;
    // Moves the clock by a second in about each millisecond, so the time-outs come quickly. The
    // thread is declared after the clock, so it is stopped and joined before the clock goes away.
    std::jthread clock([&](const std::stop_token& isOver) {
      for (; !isOver.stop_requested(); usleep(1000)) time.Advance(1000);
    });
    for (MultiGet& get : gets) EXPECT_EQ(get.Await(), std::to_string(EAGAIN));
    Flush(client);
  }
  EXPECT_EQ(failed, kGets);
  for (const int procedure : {fs::GetProc, fs::IncrementProc}) {
    // Gets and increments are counted apart: fewer than 100 of each 200 may have been sent.
    const std::vector<test::Request> sent = cluster_->Requests(fs::DBServerProgramId, procedure);
    EXPECT_LT(std::count_if(sent.begin(), sent.end(), [](auto& r) { return r.server == "fs1"; }),
              kGets / 2);
  }
  cluster_->Heal();
  EXPECT_EQ(GetError(client), 0);
  client_->mountMode().Set(true);
  Destroy(client);
}

// On a soft mount, requests fail as soon as the look-up of their tablet has, and those behind them
// don't try any more if look-ups hang, even if the same server answers gets.
TEST_F(TableApiTest, LookUpsThatFailArentRepeated) {
  constexpr int kIncrements = 100;
  const string key = "z";
  hb_client_t client = Client();
  const fs::InodeRef table = Spread({"a", key});
  ASSERT_TRUE(table);
  // Clears the tablets and reads "a", which makes that tablet known again and shows that the
  // server answers. The log begins after that, so the look-ups in it are those for "z".
  const auto forget = [&] {
    fs::Table::Of(*table).tablets().ClearTabletCache();
    hb_result_destroy(Read(client, "a"));
    cluster_->Log();
  };
  const auto lookUps = [] {
    return cluster_->Requests(fs::DBServerProgramId, fs::TabletLookupProc).size();
  };
  std::atomic<int> ended{0}, failed{0};
  client_->mountMode().Set(false);
  forget();
  Refuse(fs::TabletLookupProc, EAGAIN);
  Increment(client, key, &ended, &failed);
  Flush(client);
  EXPECT_EQ(failed, 1);
  // The request has failed with its first look-up and hasn't tried another.
  EXPECT_EQ(lookUps(), 1u);

  forget();
  cluster_->Inject({.program = fs::DBServerProgramId,
                    .procedure = fs::TabletLookupProc,
                    .times = -1,
                    .holdMs = 600'000});
  for (int i = 0; i < kIncrements; ++i) Increment(client, key, &ended, &failed);
  {
    fs::clk::TestTime time;
    // The count already has the one from above, so 101 are expected. Reading "a" each time keeps
    // the server busy with answers, so that only its look-ups seem to hang.
    while (ended <= kIncrements) {
      time.Advance(10'000);
      hb_result_destroy(Read(client, "a"));
    }
  }
  EXPECT_EQ(failed, kIncrements + 1);
  // Those that waited behind a look-up which failed have given up without one of their own.
  EXPECT_LT(lookUps(), kIncrements);
  cluster_->Heal();
  client_->mountMode().Set(true);
  Destroy(client);
}

// Although the first one has to look up the row's tablet, which has become known meanwhile.
TEST_F(TableApiTest, ASingleThreadKeepsTheOrderOfARowsRequests) {
  const string healthy = "a", unknown = "n", key = "z";
  hb_client_t client = Client();
  int err = 0;
  const fs::InodeRef table = fs::OpenTable(*client_, table_, nullptr, &err);
  ASSERT_TRUE(table);
  // Splits at "m" and "t" give "a", "n" and "z" a tablet each.
  for (const char* const row : {"m", "t"}) cluster_->Order("split " + table_ + " " + row);
  fs::TabletCache& tablets = fs::Table::Of(*table).tablets();
  std::map<string, fs::TabletRef> known;
  for (const string& row : {healthy, key, unknown}) {  // only the last in the table's container
    for (fs::TabletRef& tablet = known[row];
         !tablet || (tablet->fid_.cid == table->primaryFid().cid) != (row == unknown);) {
      cluster_->Order("move " + table_ + " " + row);
      tablets.ClearTabletCache();
      ASSERT_EQ(tablets.GetTabletEntry(row, &tablet), 0);
    }
  }
  tablets.ClearTabletCache();
  // Only the tablet of "a" is known now, so its reads need no look-up, while "z" and "n" do.
  tablets.AddTabletEntry(known[healthy]);
  // Starts the pool again with this many threads. With a single one, any request that blocks it
  // would stop all others, and the test with them.
  const auto limit = [](int threads) {
    fs::clientInitParams->numThreadPoolThreads = threads;
    ASSERT_EQ(fs::VexaThreadPool::Init(), 0);
  };
  limit(1);
  cluster_->Log();
  const auto hold = [](int procedure) {
    return cluster_->Inject(
        {.program = fs::DBServerProgramId, .procedure = procedure, .times = -1, .holdMs = 600'000});
  };
  const int lookUps = hold(fs::TabletLookupProc);
  std::atomic<int> ended{0}, failed{0};
  Increment(client, key, &ended, &failed);
  ASSERT_TRUE(cluster_->AwaitRequests(1, fs::DBServerProgramId, fs::TabletLookupProc));
  // The get below could go straight to the tablet now, but it mustn't overtake the increment,
  // which still waits for its look-up.
  tablets.AddTabletEntry(known[key]);
  EXPECT_EQ(fs::Table::Of(*table).schema().UpdateSchema(), 0);  // the server isn't silent
  MultiGet get(table_, {key});
  get.Send(client);
  for (int i = 0; i < 3; ++i) hb_result_destroy(Read(client, healthy));  // doesn't wait
  // The increment is still waiting, and so is the get behind it.
  EXPECT_EQ(ended, 0);

  // Afterwards, none waits for another row's look-up.
  const int increments = hold(fs::IncrementProc);
  // Ends the first look-up. The increment goes on to the server and hangs there, as increments are
  // held by now.
  cluster_->Heal(lookUps);
  ASSERT_TRUE(cluster_->AwaitRequests(1, fs::DBServerProgramId, fs::IncrementProc));
  hold(fs::TabletLookupProc);
  MultiGet other(table_, {unknown});
  other.Send(client);
  ASSERT_TRUE(cluster_->AwaitRequests(2, fs::DBServerProgramId, fs::TabletLookupProc));
  // While the look-up for "n" hangs, this one for "z" has only the first increment before it. So
  // both increments end as soon as increments are healed.
  Increment(client, key, &ended, &failed);
  cluster_->Heal(increments);
  EXPECT_TRUE(test::Eventually([&] { return ended == 2; }));
  cluster_->Heal();
  EXPECT_EQ(other.Await(), "");
  // The number 1 in eight bytes, the highest first. The get has seen the first increment but not
  // the second, so it kept its place between them.
  EXPECT_EQ(get.Await(), string(7, '\0') + '\1');

  // Nor does a look-up wait for a slow get in the same container.
  tablets.ClearTabletCache();
  hold(fs::GetProc);
  cluster_->Log();
  // The get for "n" hangs in the table's own container. The increment has to look up "z" in the
  // same container, and must get its answer there.
  other.Send(client);
  ASSERT_TRUE(cluster_->AwaitRequests(1, fs::DBServerProgramId, fs::GetProc));
  Increment(client, key, &ended, &failed);
  EXPECT_TRUE(test::Eventually([&] { return ended == 3; }));
  cluster_->Heal();
  EXPECT_EQ(other.Await(), "");
  Flush(client);
  EXPECT_EQ(failed, 0);
  limit(10);
  Destroy(client);
}

// A program may use many tables, one after the other.
TEST_F(TableApiTest, ClosesUnusedTablesWhenThereAreTooMany) {
  // This setting also limits how many tables stay open, and 2 is less than the four names below.
  const int most = std::exchange(fs::clientInitParams->maxThreadPoolQueueSize, 2);
  hb_client_t client = Client();
  cluster_->Log();
  // Returns how many paths a read has looked up: none if the table was still open under that name,
  // and one if it had to be opened again.
  const auto lookups = [&](const string& name) {
    const auto count = [&] {
      return cluster_->Requests(fs::FileServerProgramId, fs::PathWalkPlusProc).size();
    };
    const size_t before = count();
    table_ = name;
    hb_result_destroy(Read(client, "k"));
    return count() - before;
  };
  // Four spellings of one path, which count as four open tables.
  const string names[] = {table_, "/" + table_, "//" + table_, "///" + table_};
  // A request's thread may still be using its table when the callback has run.
  EXPECT_TRUE(test::Eventually([&] {
    for (const string& name : names) lookups(name);
    return lookups(names[0]) == 1;
  }));
  table_ = names[0];
  Destroy(client);
  fs::clientInitParams->maxThreadPoolQueueSize = most;
}

// The first row is still in the old table's buffers, which send it too late. It goes on as its
// user.
TEST_F(TableApiTest, OldRowsDontReplaceNewerOnesOfANewTable) {
  const string link = table_ + "-link";
  ASSERT_EQ(fs::createSymlink(client_, table_, link, false), 0);
  hb_connection_t connection;
  hb_client_t client;
  ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, "alice", &connection), 0);
  ASSERT_EQ(hb_client_create(connection, &client), 0);
  std::atomic<int> ended{0}, failed{0};
  Put(client, new Change{"k", "first", &ended, &failed});
  Flush(client);  // from now on, the table's buffers take rows at once
  cluster_->Log();
  const string names[] = {table_, "/" + table_, link};
  for (const string& before : names) {
    for (const string& after : names) {
      SCOPED_TRACE(before + ", " + after);
      // Each of the nine pairs of names puts a row before the table is replaced and one after it.
      // The second must win, even if the first is sent again to the new table later.
      Put(client, before, new Change{"k", "before", &ended, &failed});
      ASSERT_EQ(hb_admin_table_delete(admin_, nullptr, table_.c_str()), 0);
      Create();
      Put(client, after, new Change{"k", "after", &ended, &failed});
      Flush(client);
      EXPECT_EQ(Scan(client), (Model{{"k", "after"}}));
    }
  }
  // The first row, and two for each of the nine pairs.
  EXPECT_EQ(ended, 19);
  EXPECT_EQ(failed, 0);
  for (const test::Request& request : cluster_->Requests(fs::DBServerProgramId, fs::PutProc)) {
    // Also holds for rows that were sent again after the table was replaced. They must keep the
    // uid of their connection, not that of the thread or of the other client.
    EXPECT_EQ(request.As<fs::PutRequest>().creds().uid(), 2001u);
  }
  Destroy(client);
  EXPECT_EQ(hb_connection_destroy(connection), 0);
}

// Only the first of two rows is refused, when its tablet is looked up. The second one would find
// the tablet.
TEST_F(TableApiTest, RowsThatATableRefusesComeBeforeThoseThatItLoses) {
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  // The delay gives the second row time to arrive while the first one is still being refused.
  cluster_->Inject({.program = fs::DBServerProgramId,
                    .procedure = fs::TabletLookupProc,
                    .times = 2,  // the request is repeated once
                    .status = ESTALE,
                    .delayMs = 100});
  Put(client, new Change{"k", "before", &ended, &failed});
  Put(client, new Change{"k", "after", &ended, &failed});
  Flush(client);
  // If the first row went on behind the second, its older value would be left here.
  EXPECT_EQ(Scan(client), (Model{{"k", "after"}}));
  EXPECT_EQ(ended, 2);
  Destroy(client);
}

// They may have reached the table in another order, and more come while the first ones go on.
TEST_F(TableApiTest, RowsThatATableLosesGoOnInTheirOrder) {
  struct Row final : fs::ClientAsyncHandle {
    explicit Row(std::function<void()> f) : run(std::move(f)) {}
    void doWork() override { run(); }
    const std::function<void()> run;
  };
  TableRef table;
  // The pointer's deleter does nothing, because the client belongs to the fixture and lives on
  // after this cache.
  VexaDBTableCache tables(std::shared_ptr<fs::VexClient>(client_, [](fs::VexClient*) {}));
  ASSERT_EQ(tables.getVexaTableInode(table_, &table), 0);
  std::atomic<int> order{0};
  std::promise<void> gate;
  // Writes down the order as digits: 1, 2 and 3 in turn give 1, 12 and 123.
  const auto add = [&](int row) { order = 10 * order + row; };
  Row waits([&] { gate.get_future().wait(); });
  // The first row hands in the third while it runs itself, as a row does that learns of the loss
  // later. The number of a stale row gives its place, not the time when it came.
  Row third([&] { add(3); }), second([&] { add(2); }), first([&] {
    add(1);
    const TableLines::StaleRow stale{3, &third};
    table->lines->Leave(table, &stale);
  });
  // Stands at the head of the line for "k", so nothing goes on until both rows have been handed
  // in, the second one first.
  table->lines->Of("k").Enqueue(&waits, false);
  for (const TableLines::StaleRow& stale : {TableLines::StaleRow{2, &second}, {1, &first}}) {
    table->lines->Leave(table, &stale);
  }
  gate.set_value();
  // The cache and this test have the table, too.
  EXPECT_TRUE(test::Eventually([&] { return order > 99 && table.use_count() == 2; }));
  EXPECT_EQ(order, 123);
}

// Many rows wait when the first ones learn that the table has gone.
TEST_F(TableApiTest, RowsThatWaitArentTriedWhereOthersWereRefused) {
  constexpr size_t kRows = 500;
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  Put(client, new Change{"old", "1", &ended, &failed});
  Flush(client);
  int err = 0;
  // Keeps the old table, so that its tablets can be forgotten although its name leads to another
  // one by then.
  const fs::InodeRef old = fs::OpenTable(*client_, table_, nullptr, &err);
  ASSERT_TRUE(old);
  EXPECT_EQ(fs::remove(client_, table_, false), 0);
  Create();
  fs::Table::Of(*old).tablets().ClearTabletCache();

  cluster_->Log();
  // Holds the first look-ups until all 500 rows are waiting for the old table. They learn that it
  // has gone only after that.
  const int held = cluster_->Inject({.program = fs::DBServerProgramId,
                                     .procedure = fs::TabletLookupProc,
                                     .times = -1,
                                     .holdMs = 600'000});
  for (size_t i = 0; i < kRows; ++i) {
    Put(client, new Change{std::to_string(i), "2", &ended, &failed});
  }
  cluster_->Heal(held);
  Flush(client);
  EXPECT_EQ(failed, 0);
  // All 500 are in the new table. The row "old" has gone with the former one.
  EXPECT_EQ(Scan(client).size(), kRows);
  // Fewer than 100 look-ups for 500 rows: the rest go on without asking the old table themselves.
  EXPECT_LT(cluster_->Requests(fs::DBServerProgramId, fs::TabletLookupProc).size(), kRows / 5);
  Destroy(client);
}

// Each of the two has rows that come before those of the other.
TEST_F(TableApiTest, TablesThatSwapTheirNamesDontWaitForEachOther) {
  const string first = table_, second = table_ + "-second", between = table_ + "-between";
  table_ = second;
  Create();
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  // An instance of its own does the renaming, so the connection under test doesn't learn of it
  // from its own calls.
  const hdfsFS other = hdfsConnectNewInstance("local", 0);
  ASSERT_NE(other, nullptr);
  for (const string value : {"1", "2", "3"}) {
    for (const string& name : {first, second}) {
      Put(client, name, new Change{"k", name + value, &ended, &failed});
    }
    // Swaps the two tables by way of a third name. Three swaps leave each table under the other's
    // name.
    for (const auto& [from, to] : {std::pair(first, between), {second, first}, {between, second}}) {
      EXPECT_EQ(hdfsRename(other, from.c_str(), to.c_str()), 0);
    }
    for (const string& name : {first, second})
      vdb_admin_table_expire(admin_, nullptr, name.c_str());
  }
  Flush(client);
  // In the third round, the first name leads to the table that it had in the beginning. The swap
  // after it takes that table to the second name, so the last value put under the first name is
  // found here.
  EXPECT_EQ(Scan(client), (Model{{"k", first + "3"}}));  // of the second name
  table_ = first;
  EXPECT_EQ(Scan(client), (Model{{"k", second + "3"}}));
  EXPECT_EQ(ended, 6);
  EXPECT_EQ(failed, 0);
  Destroy(client);
  EXPECT_EQ(hdfsDisconnect(other), 0);
}

// The values of each row grow, and go through two names while another program replaces the table
// again and again. The last table has either a row's last value or nothing: an earlier table may
// have taken it along.
TEST_F(TableApiTest, AgreesWithAModelWhileTheTableIsReplaced) {
  constexpr int kThreads = 8, kRows = 40, kRounds = 15;
  const hdfsFS other = hdfsConnectNewInstance("local", 0);
  ASSERT_NE(other, nullptr);
  const string name = table_, otherName = "/" + table_;
  std::atomic<int> ended{0}, failed{0}, sent{0};
  std::atomic<bool> isOver{false};
  // Rows put between two tables fail.
  std::vector<std::atomic<int>> stored(kThreads * kRows);
  std::vector<std::thread> threads;
  hb_client_t shared = Client();
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      std::mt19937 random(static_cast<uint32_t>(t));
      // Threads with odd numbers share a client and the others have their own, so both ways are
      // tried.
      hb_client_t client = t % 2 ? shared : Client();
      for (int i = 1; !isOver; ++i) {
        // Thread 3 has the rows 3, 11, 19 and so on. No row has two writers, so a row's numbers
        // grow in the order in which they are put.
        const int row = static_cast<int>(random() % kRows) * kThreads + t;
        ++sent;
        Put(client, random() % 2 ? name : otherName,
            new Change{
                std::to_string(row), std::to_string(i), &ended, &failed, &stored[row], {}, i});
        if (random() % 500 == 0) Flush(client);
      }
      Flush(client);
      if (client != shared) Destroy(client);
    });
  }
  for (int round = 0; round < kRounds; ++round) {
    // The next table is ready before the current one goes, so the name is without a table only
    // between the deletion and the renaming.
    table_ = name + "-next";
    Create();
    EXPECT_EQ(hdfsDelete(other, name.c_str(), 0), 0);
    EXPECT_EQ(hdfsRename(other, table_.c_str(), name.c_str()), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  table_ = name;
  // Each thread may have been sending one row. The next ones reach the last table.
  EXPECT_TRUE(test::Eventually([&, before = sent.load()] { return sent > before + kThreads; }));
  isOver = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(ended, sent);
  EXPECT_LT(failed, sent);
  const Model rows = Scan(shared);
  EXPECT_FALSE(rows.empty());
  // Only rows that are there are compared. One that is missing is allowed, but an older value than
  // the last confirmed one isn't.
  for (const auto& [row, value] : rows) {
    EXPECT_EQ(value, std::to_string(stored[std::stoul(row)])) << row;
  }
  Destroy(shared);
  EXPECT_EQ(hdfsDisconnect(other), 0);
}

// Servers refuse rows of a tablet that is on its way, once or for some seconds. Whatever they do, a
// row is left as the last change said that didn't fail.
TEST_F(TableApiTest, TheLastChangeOfARowStaysWhileItsTabletIsRefused) {
  const int usualSize = std::exchange(fs::clientInitParams->dbPutBufSize, 300);  // many buffers
  const test::FastTime fast;
  constexpr int kRounds = 60, kRows = 5, kChanges = 100;
  // Each fourth number is a deletion: 4 gives an empty text and 5 gives "5". 0 is empty as well,
  // so a row that was never stored is expected to be missing.
  const auto value = [](int number) { return number % 4 ? std::to_string(number) : ""; };
  const auto refuse = [](int status, int times) {
    cluster_->Inject({.program = fs::DBServerProgramId,
                      .procedure = fs::PutProc,
                      .times = times,
                      .status = status});
  };
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  std::vector<std::atomic<int>> stored(kRows);
  std::mt19937 random(1);
  int sent = 0;
  const auto change = [&] {
    for (int i = 0; i < kChanges; ++i) {
      // A hundred changes for five rows, so each row has about twenty under way, some of which are
      // refused.
      const size_t row = random() % kRows;
      ++sent;
      Put(client,
          new Change{std::to_string(row), value(sent), &ended, &failed, &stored[row], {}, sent});
    }
  };
  for (int round = 0; round < kRounds; ++round) {
    SCOPED_TRACE(round);
    // Three kinds of rounds take turns. The first refuses a request with ESRCH and one with
    // ESTALE, the second refuses two with ESTALE, and the third refuses all until it is healed.
    const bool isLong = round % 3 == 2;
    if (round % 3 == 0) refuse(ESRCH, 1);
    refuse(ESTALE, isLong ? -1 : 1 + round % 3);
    change();
    // Up to 99 milliseconds, so that the refusals end at different points of the retries.
    if (isLong) std::this_thread::sleep_for(std::chrono::milliseconds(random() % 100));
    change();
    if (isLong) cluster_->Heal();
    Flush(client);
    Model expected;
    // Built from the numbers that callbacks have confirmed. A change that failed doesn't count,
    // even if it was sent last.
    for (size_t row = 0; row < kRows; ++row) {
      const string last = value(stored[row]);
      if (!last.empty()) expected[std::to_string(row)] = last;
    }
    EXPECT_EQ(Scan(client), expected);
  }
  EXPECT_EQ(ended, sent);
  EXPECT_LT(failed, sent / 3) << "only when they are refused for long";
  Destroy(client);
  fs::clientInitParams->dbPutBufSize = usualSize;
}

// It is as old as when it failed, even if it calls back later: newer rows have gone on.
TEST_F(TableApiTest, ARowThatOnlyItsTabletRefusesIsntSentAgain) {
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  int err = 0;
  const fs::InodeRef inode = fs::OpenTable(*client_, table_, nullptr, &err);
  ASSERT_TRUE(inode);
  fs::Table& table = fs::Table::Of(*inode);
  // It comes before the other row in the same buffer, and so do their callbacks.
  std::promise<void> gate;
  // Goes to the table directly, so that its callback can wait and hold up the one of "before",
  // which comes after it.
  fs::VexaCPut first("a", fs::TYPE_DELETE_ROW_ASYNC);
  first.cbParam = &gate;
  first.vdbCb = [](int, void* g) { static_cast<std::promise<void>*>(g)->get_future().wait(); };
  {
    const test::FastTime fast;
    cluster_->Inject({.program = fs::DBServerProgramId,
                      .procedure = fs::PutProc,
                      .times = -1,
                      .status = ESTALE});
    EXPECT_EQ(table.puts().PutRow(&first, 1, nullptr), 0);
    Put(client, new Change{"k", "before", &ended, &failed});
    table.puts().FlushRange({"k"});
  }
  cluster_->Heal();
  Put(client, new Change{"k", "after", &ended, &failed});
  table.puts().FlushRange({"k"});
  // Only "after" has ended. "before" has been refused already, but its callback still waits behind
  // the gate.
  EXPECT_TRUE(test::Eventually([&] { return ended == 1; }));

  // This one has to follow the table.
  table.tablets().ClearTabletCache();
  // Two refusals, as a look-up is repeated once. They make "x" a row that its table has lost, and
  // which goes on by the table's name.
  Refuse(fs::TabletLookupProc, ESTALE);
  Refuse(fs::TabletLookupProc, ESTALE);
  cluster_->Log();
  Put(client, new Change{"x", "1", &ended, &failed});
  EXPECT_TRUE(cluster_->AwaitRequests(2, fs::DBServerProgramId, fs::TabletLookupProc));
  gate.set_value();
  Flush(client);
  EXPECT_EQ(Scan(client), (Model{{"k", "after"}, {"x", "1"}}));
  EXPECT_EQ(ended, 3);
  // This is "before". Had it been sent again along with "x", it would have replaced the newer
  // value of "k".
  EXPECT_EQ(failed, 1);
  Destroy(client);
}

// The table that had the name before still has its tablets, but they refuse rows.
TEST_F(TableApiTest, PutsBehindARefusedOneGoToTheTableThatHasTheName) {
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  Put(client, new Change{"old", "1", &ended, &failed});
  Flush(client);
  // The renamed table keeps its tablets, so the program's open table still works until its puts
  // are refused.
  EXPECT_EQ(fs::rename(client_, table_, table_ + "-old"), 0);
  Create();
  {
    const test::FastTime fast;
    cluster_->Inject({.program = fs::DBServerProgramId,
                      .procedure = fs::PutProc,
                      .times = -1,
                      .status = ESTALE});
    Put(client, new Change{"lost", "2", &ended, &failed});
    Flush(client);
  }
  cluster_->Heal();
  EXPECT_EQ(failed, 1);
  // Comes after the failure and has to go by the name again, to the table that was created above.
  Put(client, new Change{"new", "3", &ended, &failed});
  Flush(client);
  EXPECT_EQ(Scan(client), (Model{{"new", "3"}}));
  EXPECT_EQ(failed, 1);
  Destroy(client);
}

// Another program replaces the table by one of the same name. What this program had open is useless
// then.
TEST_F(TableApiTest, FollowsATableThatWasReplaced) {
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0};
  Put(client, new Change{"old", "1", &ended, &failed});
  Flush(client);

  // Not through the connection, which forgets what it deletes itself.
  EXPECT_EQ(fs::remove(client_, table_, false), 0);
  Create();

  // All twenty begin with the table that was removed. They have to arrive in the new one without
  // an error, and the row "old" mustn't be there.
  for (int i = 0; i < 20; ++i) {
    Put(client, new Change{"new" + std::to_string(i), "2", &ended, &failed});
  }
  Flush(client);
  EXPECT_EQ(ended, 21);
  EXPECT_EQ(failed, 0);
  EXPECT_EQ(Scan(client).size(), 20u);
  Destroy(client);
}

// Also when it happens again and again, and for requests that a program has kept, or that name
// families of the new table.
TEST_F(TableApiTest, FollowsEveryReplacement) {
  hb_client_t client = Client();
  const auto make = [&](const string& wanted) {
    hb_get_t get;
    EXPECT_EQ(hb_get_create(Bytes(column), 1, &get), 0);
    EXPECT_EQ(hb_get_set_table(get, table_.data(), table_.size()), 0);
    if (!wanted.empty()) hb_get_add_column(get, Bytes(wanted), 1, nullptr, 0);
    return get;
  };
  // Doesn't destroy the get, so that the same one can be sent again after the table was replaced.
  const auto send = [&](hb_get_t get) {
    std::promise<int> done;
    const auto cb = [](int32_t err, hb_client_t, hb_get_t, hb_result_t row, void* promise) {
      if (row) hb_result_destroy(row);
      static_cast<std::promise<int>*>(promise)->set_value(err);
    };
    EXPECT_EQ(hb_get_send(client, get, cb, &done), 0);
    return done.get_future().get();
  };
  const hb_get_t kept = make("");
  for (const string added : {"g", "h"}) {
    EXPECT_EQ(send(kept), 0);
    // Made while the table hasn't got this family yet. It can succeed only if the names are looked
    // up again in the new table.
    const hb_get_t named = make(added);
    for (const hb_get_t get : {named, kept}) {
      EXPECT_EQ(fs::remove(client_, table_, false), 0);
      Create(added);
      // There is no such row, so the 0 says that the table and the family were found, not that
      // anything was read.
      EXPECT_EQ(send(get), 0) << (get == kept ? "kept" : "named") << ", " << added;
    }
    hb_get_destroy(named);
  }
  hb_get_destroy(kept);
  Destroy(client);
}

// Reads that name a column family find what another client has put into the new one of that name.
TEST_F(TableApiTest, FollowsAFamilyThatWasReplaced) {
  hb_client_t client = Client();
  // A second client in this process, with a schema of its own. The connection under test isn't
  // told what it does.
  fs::VexClient* const other = fs::connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_NE(other, nullptr);
  std::atomic<int> ended{0}, failed{0};
  // A scan and a get, both for the family by its name, whose id has changed since this client last
  // read the schema.
  const std::function<Model()> reads[] = {[&] { return Scan(client, family); },
                                          [&] {
                                            const hb_result_t row = Read(client, "k", family);
                                            const string value = Value(row);
                                            if (row) hb_result_destroy(row);
                                            return Model{{"k", value}};
                                          }};
  for (const auto& read : reads) {
    Put(client, new Change{"k", "old", &ended, &failed});
    Flush(client);
    int err = 0;
    const fs::InodeRef table = fs::OpenTable(*other, table_, nullptr, &err);
    ASSERT_TRUE(table);
    EXPECT_EQ(fs::DeleteColumnFamily(*other, table->primaryFid(), family), 0);
    EXPECT_EQ(fs::CreateColumnFamily(*other, table->primaryFid(), family, {}, nullptr), 0);
    fs::VexaCPut put("k", fs::TYPE_PUT_ROW);
    put.addCell(family, column, "new", fs::kRowColDefaultVersion, false);
    // This put is made below the C API, so the family's new id is set by hand, from the schema of
    // the other client.
    put.rc.columnFamilies[0].id =
        static_cast<int32_t>(fs::Table::Of(*table).schema().Get()->FindFamily(family)->id);
    std::vector<fs::ApiCommonPut*> puts = {&put};
    // Flushes and waits, so that the row is stored before it is read.
    EXPECT_EQ(apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true}),
              0);
    EXPECT_EQ(read(), (Model{{"k", "new"}}));
  }
  EXPECT_EQ(failed, 0);
  Destroy(client);
  fs::ReleaseClient(other, fs::WhenUnused::kPurge);
}

// This process isn't told of it, so it still remembers the way to the old table.
TEST_F(TableApiTest, FollowsATableThatAnotherClientReplaced) {
  hb_client_t client = Client();
  const hdfsFS other = hdfsConnectNewInstance("local", 0);
  ASSERT_NE(other, nullptr);
  string next = table_;
  std::atomic<int> ended{0}, failed{0};
  const auto put = [&](const string& key, const string& value) {
    Put(client, new Change{key, value, &ended, &failed});
    Flush(client);
  };
  // Each of these is the first thing that the program does after a replacement, as whichever comes
  // first has to notice it.
  const std::function<void()> uses[] = {
      [&] { EXPECT_EQ(Scan(client), (Model{{"k", "new"}})); },
      [&] {
        const hb_result_t row = Read(client, "k");
        EXPECT_EQ(Value(row), "new");
        if (row) hb_result_destroy(row);
      },
      [&] {
        put("l", "newer");
        EXPECT_EQ(Scan(client), (Model{{"k", "new"}, {"l", "newer"}}));
      },
      [&] {
        hb_columndesc added;
        ASSERT_EQ(hb_coldesc_create(Bytes("g"), 1, &added), 0);
        EXPECT_EQ(hb_admin_table_add_column_family(admin_, nullptr, table_.c_str(), added), 0);
        hb_coldesc_destroy(added);
      }};
  for (const auto& use : uses) {
    // Fills the next table under a longer name and then turns back to the usual one. The names
    // grow from round to round, such as "-next" and "-next-next".
    const string name = std::exchange(table_, next += "-next");
    Create();
    put("k", "new");
    table_ = name;
    // Opens the current table, so the program has something outdated when the other client
    // replaces it.
    put("old", "1");
    EXPECT_EQ(hdfsDelete(other, table_.c_str(), 0), 0);
    EXPECT_EQ(hdfsRename(other, next.c_str(), table_.c_str()), 0);
    use();
  }
  EXPECT_EQ(failed, 0);
  Destroy(client);
  EXPECT_EQ(hdfsDisconnect(other), 0);
}

// They wait for a row that is on its way, then for answers, and then for the table's new schema.
TEST_F(TableApiTest, ScansThatWaitKeepNoThreads) {
  constexpr int kScans = 1000;
  hb_client_t client = Client();
  std::atomic<int> ended{0}, failed{0}, scanned{0}, found{0}, closed{0};
  Put(client, new Change{"k", "1", &ended, &failed});
  Flush(client);
  // Goes into the scans' answers and tells them that their schema is old, so they have to fetch a
  // new one before they can go on.
  fs::ScanResponse news;
  news.set_schemaversionold(true);
  // Each kind of request hangs on its own, so the test can let the scans go on from one stage to
  // the next.
  std::map<int, int> silent;  // faults by procedure
  for (const int procedure : {fs::PutProc, fs::ScanProc, fs::ColumnFamilyScanProc}) {
    silent[procedure] = cluster_->Inject(
        {.program = fs::DBServerProgramId,
         .procedure = procedure,
         .times = -1,
         .delayMs = 600'000,
         .merge = procedure == fs::ScanProc ? news.SerializePartialAsString() : ""});
  }
  cluster_->Log();
  // Is under way when the scans begin, and they have to wait for it and find it.
  Put(client, new Change{"l", "2", &ended, &failed});
  std::vector<hb_scanner_t> scanners(kScans);
  std::pair counts{&scanned, &found};
  for (hb_scanner_t& scanner : scanners) {
    ASSERT_EQ(hb_scanner_create(client, &scanner), 0);
    hb_scanner_set_table(scanner, table_.data(), table_.size());
    const auto cb = [](int32_t, hb_scanner_t, hb_result_t* rows, size_t count, void* extra) {
      const auto& c = *static_cast<decltype(counts)*>(extra);
      for (size_t i = 0; i < count; ++i) hb_result_destroy(rows[i]);
      *c.second += static_cast<int>(count);
      ++*c.first;
    };
    ASSERT_EQ(hb_scanner_next(scanner, cb, &counts), 0);
  }
  // The order in which the scans wait: first for the one put, then each for its own answer, and
  // then for the schema.
  for (const auto& [procedure, waiting] :
       {std::pair(fs::PutProc, 1), {fs::ScanProc, kScans}, {fs::ColumnFamilyScanProc, 2}}) {
    EXPECT_TRUE(
        cluster_->AwaitRequests(static_cast<size_t>(waiting), fs::DBServerProgramId, procedure));
    // With a thread for each waiting scan, there would be more than a thousand.
    EXPECT_LT(fs::WorkerPool::Threads(), 400) << procedure;
    EXPECT_EQ(scanned, 0);
    cluster_->Heal(silent[procedure]);
  }
  EXPECT_TRUE(test::Eventually([&] { return scanned == kScans; }));
  // Each scan finds "k" and "l", so none has missed the put that was on its way.
  EXPECT_EQ(found, 2 * kScans);
  for (const hb_scanner_t scanner : scanners) {
    const auto cb = [](int32_t, hb_scanner_t, void* n) { ++*static_cast<std::atomic<int>*>(n); };
    hb_scanner_destroy(scanner, cb, &closed);
  }
  EXPECT_TRUE(test::Eventually([&] { return closed == kScans; }));
  Destroy(client);
}

// Requests go out on threads that serve all connections.
TEST_F(TableApiTest, EachConnectionActsForItsUser) {
  hb_connection_t connection;
  hb_client_t others, ours = Client();
  ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, "alice", &connection), 0);
  ASSERT_EQ(hb_client_create(connection, &others), 0);
  cluster_->Log();
  EXPECT_EQ(GetError(others), 0);
  EXPECT_EQ(Scan(others), Model());
  // Returns the users in whose names the requests of one kind were sent. The second parameter only
  // tells the type of the message.
  const auto users = [&]<typename Message>(int procedure, const Message&) {
    std::set<uint32_t> uids;
    for (const test::Request& request : cluster_->Requests(fs::DBServerProgramId, procedure)) {
      uids.insert(request.As<Message>().creds().uid());
    }
    return uids;
  };
  EXPECT_EQ(users(fs::GetProc, fs::GetRequest()), std::set{2001u});
  EXPECT_EQ(users(fs::ScanProc, fs::ScanRequest()), std::set{2001u});
  std::atomic<int> ended{0}, failed{0};
  for (int i = 0; i < 20; ++i) {
    // The two clients take turns with neighbouring rows, ten each, in the same table.
    Put(i % 2 ? others : ours, new Change{std::to_string(i), "1", &ended, &failed});
  }
  Flush(ours);
  Flush(others);
  EXPECT_EQ(failed, 0);
  std::map<uint32_t, int> rows;  // by user
  for (const test::Request& request : cluster_->Requests(fs::DBServerProgramId, fs::PutProc)) {
    const auto put = request.As<fs::PutRequest>();
    // Each row counts for the user of the request that carried it. Were rows of both users sent
    // together, the numbers wouldn't be ten and ten.
    rows[put.creds().uid()] += put.compressedrows_size();
  }
  EXPECT_EQ(rows, (std::map<uint32_t, int>{{getuid(), 10}, {2001, 10}}));
  fs::VexClntFileAttr onlyOurs;
  // Only the owner may enter the directory, so the table inside it can be opened by one client and
  // not by the other.
  onlyOurs.mode = 0700;
  ASSERT_EQ(fs::mkdirs(client_, "/private", onlyOurs, nullptr), 0);
  table_ = "/private/table";
  Create();
  EXPECT_EQ(GetError(others), EACCES);
  EXPECT_EQ(fs::ThreadUser(), nullptr) << "the caller's thread stays as it was";
  Destroy(ours);
  Destroy(others);
  EXPECT_EQ(hb_connection_destroy(connection), 0);
}

// Also when the schema is missing when the answer arrives.
TEST_F(TableApiTest, RowsAreReadAsTheConnectionsUser) {
  hb_connection_t connection;
  hb_client_t client;
  ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, "alice", &connection), 0);
  ASSERT_EQ(hb_client_create(connection, &client), 0);
  std::atomic<int> ended{0}, failed{0};
  Put(client, new Change{"row", "1", &ended, &failed});
  Flush(client);
  // The test uses this to take the schema away while a request is under way.
  int err = 0;
  const fs::InodeRef table = fs::OpenTable(*client_, table_, nullptr, &err);
  ASSERT_TRUE(table);

  const auto ask = [&](int procedure) {
    if (procedure == fs::ScanProc) {
      EXPECT_EQ(Scan(client).size(), 1u);
    } else {
      Append(client, "row", "2");
    }
  };
  for (const int procedure : {fs::ScanProc, fs::AppendProc}) {
    SCOPED_TRACE(procedure);
    // Leaves time between the request's arrival and its answer, in which the schema is forgotten.
    cluster_->Inject(
        {.program = fs::DBServerProgramId, .procedure = procedure, .times = -1, .delayMs = 100});
    cluster_->Log();
    std::vector<test::Request> looks;
    // The schema may be fetched again by something else before the answer comes, so this is
    // repeated until a look-up of the schema has been seen.
    EXPECT_TRUE(test::Eventually([&] {
      const size_t before = cluster_->Requests(fs::DBServerProgramId, procedure).size();
      // Runs on another thread, because the test has to act while the request waits for its
      // answer.
      const auto answered = std::async(std::launch::async, ask, procedure);
      EXPECT_TRUE(cluster_->AwaitRequests(before + 1, fs::DBServerProgramId, procedure));
      fs::Table::Of(*table).schema().Forget();
      answered.wait();
      looks = cluster_->Requests(fs::DBServerProgramId, fs::ColumnFamilyScanProc);
      return !looks.empty();
    }));
    for (const test::Request& look : looks) {
      EXPECT_EQ(look.As<fs::ColumnFamilyScanRequest>().creds().uid(), 2001u);
    }
  }
  EXPECT_EQ(failed, 0);
  Destroy(client);
  EXPECT_EQ(hb_connection_destroy(connection), 0);
}

// Destroying things in the wrong order causes no crash: requests that have begun still end.
TEST_F(TableApiTest, RequestsOutliveTheirConnection) {
  for (const bool isTableReplaced : {false, true}) {
    hb_connection_t connection;
    hb_client_t client;
    ASSERT_EQ(hb_connection_create(nullptr, nullptr, &connection), 0);
    ASSERT_EQ(hb_client_create(connection, &client), 0);
    std::atomic<int> ended{0}, failed{0};
    for (int i = 0; i < 100; ++i) {
      Put(client, new Change{std::to_string(i), "1", &ended, &failed});
    }
    if (isTableReplaced) {
      EXPECT_EQ(hb_admin_table_delete(admin_, nullptr, table_.c_str()), 0);
      Create();
    }
    // The connection goes first, while its client still has a hundred rows under way, in the
    // second round for a table that was replaced.
    EXPECT_EQ(hb_connection_destroy(connection), 0);
    Destroy(client);
    // Destroying the client has waited for them, so the counters are complete and may go.
    EXPECT_EQ(ended, 100);
    EXPECT_EQ(failed, 0);
  }
}

// Destroying a client twice doesn't take it away from its requests.
TEST_F(TableApiTest, AClientIsDestroyedOnce) {
  struct State {
    std::atomic<bool> isGone{false};
    std::promise<int> gone;
    std::promise<bool> wentEarly;
  } state;
  hb_get_t row;
  hb_get_create(Bytes(kKey), 1, &row);
  hb_get_set_table(row, table_.data(), table_.size());
  const auto cb = [](int32_t, hb_client_t client, hb_get_t g, hb_result_t found, void* extra) {
    hb_get_destroy(g);
    if (found) hb_result_destroy(found);
    auto* const s = static_cast<State*>(extra);
    const auto gone = [](int32_t err, hb_client_t, void* destroyed) {
      auto* const of = static_cast<State*>(destroyed);
      // Both calls below may report back, but a promise can be fulfilled only once.
      if (!of->isGone.exchange(true)) of->gone.set_value(err);
    };
    // Destroys the client within a callback of its own request, which hasn't ended yet.
    hb_client_destroy(client, gone, s);
    hb_client_destroy(client, gone, s);
    // The client has to stay until this callback returns, so its end can't have been reported
    // here.
    s->wentEarly.set_value(s->isGone);
  };
  hb_get_send(Client(), row, cb, &state);
  EXPECT_FALSE(state.wentEarly.get_future().get());
  EXPECT_EQ(state.gone.get_future().get(), 0);
}

// The administrator has taken the right to act for others away. This test comes last, because later
// ones would wait for pauses that go by its time.
TEST_F(TableApiTest, RefusedUsersHaveTheirSign) {
  if (getuid() != 0) GTEST_SKIP() << "the directory has to belong to root";
  hb_connection_t connection;
  hb_client_t client;
  hb_admin_t admin;
  ASSERT_EQ(hb_connection_create_as_user(nullptr, nullptr, "alice", &connection), 0);
  ASSERT_EQ(hb_client_create(connection, &client), 0);
  ASSERT_EQ(hb_admin_create(connection, &admin), 0);
  // Shows that the connection's user is accepted at first, so that the refusals below come from
  // the directory's new mode.
  ASSERT_EQ(PutError(client), 0);
  const string proxies = cluster_->home() + "/conf/proxy";
  fs::clk::TestTime time;
  // Lets the group write to the directory, and the rights that are described there don't count any
  // more.
  chmod(proxies.c_str(), 0775);
  // One second more than five minutes, after which the rights are checked again. The same wait is
  // needed once the mode has been put back.
  time.Advance(301'000);
  // Negative, also for the put. An EACCES that a server gives to a whole request is positive, so
  // programs can tell the two apart.
  EXPECT_EQ(GetError(client), -EACCES);
  EXPECT_EQ(PutError(client), -EACCES);
  EXPECT_EQ(hb_admin_table_exists(admin, nullptr, table_.c_str()), -EACCES);
  chmod(proxies.c_str(), 0755);
  time.Advance(301'000);
  EXPECT_EQ(GetError(client), 0);
  std::promise<int> gone;
  hb_admin_destroy(admin, &Done, &gone);
  gone.get_future().get();
  Destroy(client);
  EXPECT_EQ(hb_connection_destroy(connection), 0);
}

}  // namespace
}  // namespace vexa::db
