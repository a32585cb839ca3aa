// Key-value stores through KVTable and KVScanner, and the requests below them.
#include "fs/client/fileclient/cc/tables/dbclient/kvtable.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <random>

#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvscanner.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcevent.h"
#include "tests/support/clienttest.h"

namespace vexa::fs {
namespace {

using Table = KVTable<unsigned int>;
using Scanner = KVScanner<unsigned int>;
using Entries = std::map<uint64_t, std::string>;

uint64_t NumberOf(const KvStoreKey& key) {
  return key.type() == LongKey ? key.longkey() : key.intkey();
}
// A key that is already there fails the test. As entries is carried from batch to batch, this also
// notices an entry that two batches of a scan return, or a list that wasn't emptied between them.
void Add(const KvList& list, Entries* entries) {
  for (const KvMsg& entry : list.entries()) {
    EXPECT_TRUE(entries->emplace(NumberOf(entry.key()), entry.value()).second) << "twice";
  }
}

// Results of completions, in their order.
class Results {
 public:
  static void Add(void* results, int err) {
    auto* const self = static_cast<Results*>(results);
    const std::lock_guard lock(self->mutex_);
    self->errors_.push_back(err);
    // Notified with the lock held, so that Next can't return, and its caller destroy this object,
    // before the notification is done.
    self->changed_.notify_all();
  }
  int Next() {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, std::chrono::seconds(60), [&] { return !errors_.empty(); })) {
      ADD_FAILURE() << "no completion";
      return -1;
    }
    const int err = errors_.front();
    errors_.pop_front();
    return err;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<int> errors_;
};

// Each test works on a store in the root directory, named after the test unless it sets name_
// itself. Scan and ScanWhole read a store back in two ways, batch by batch through a KVScanner and
// with one call to ScanKV, and both collect the entries in a map that can be compared with a
// model. Completions go to a Results object, from which tests take them one at a time.
class KvTableTest : public test::ClientTest {
 protected:
  void SetUp() override {
    name_ = testing::UnitTest::GetInstance()->current_test_info()->name();
    ASSERT_EQ(client_->AddCredentials(&creds_), 0);
    cluster_->Log();
  }
  void TearDown() override {
    // cluster_ is static and shared by the tests, so an order given in one has to be replaced for
    // the next.
    Batches(1000, true, true);
    ClientTest::TearDown();
  }

  int Open(Table* table, FSKeyType type = UintKey) {
    return table->Init(client_, "/", name_.c_str(), type, &creds_, &queue_);
  }
  // How servers answer scans.
  static void Batches(int entries, bool hasMore, bool full) {
    cluster_->Order("stores " + std::to_string(entries) + (hasMore ? " 1" : " 0") +
                    (full ? " 1" : " 0"));
  }
  static size_t Requests(int procedure) {
    return cluster_->Requests(FileServerProgramId, procedure).size();
  }
  // Runs the scanner to its end and notes the result of each batch. ENOSPC is no failure here: it
  // says that the batch was full and more follows. The result of one Next has to be taken before
  // the next call, since a second request at the same time is refused and list is filled anew.
  // After the end, another Next has to give 0 and no entries.
  int Scan(Table& table, Entries* entries, std::vector<int>* results) {
    Scanner scanner;
    KvList list;
    KVScannerWA<unsigned int> wa;
    Results done;
    EXPECT_EQ(scanner.Init(&table, &creds_, client_, &queue_, &list, &wa, &Results::Add, &done), 0);
    while (!scanner.ScanComplete()) {
      scanner.Next();
      const int err = done.Next();
      results->push_back(err);
      if (err && err != ENOSPC) return err;
      Add(list, entries);
    }
    scanner.Next();
    EXPECT_EQ(done.Next(), 0);
    EXPECT_EQ(list.entries_size(), 0);
    return 0;
  }
  Entries ScanWhole(const Table& table, int maxKeys = 0) {
    Fid fid;
    EXPECT_EQ(table.GetKVFid(&fid), 0);
    KvList list;
    EXPECT_EQ(ScanKV(*client_, fid, nullptr, nullptr, maxKeys, false, &list), 0);
    Entries entries;
    Add(list, &entries);
    return entries;
  }

  std::string name_;
  CredentialsMsg creds_;
  RpcEventQueue queue_{client_};
};

// However entries come and go, and however the server divides a scan.
TEST_F(KvTableTest, AgreesWithAMap) {
  std::minstd_rand random(7);
  for (const FSKeyType type : {UintKey, LongKey}) {
    SCOPED_TRACE(type);
    name_ = "map" + std::to_string(type);
    Table table;
    ASSERT_EQ(Open(&table, type), 0);
    bool empty = false;
    EXPECT_EQ(Table::IsEmpty(client_, "/", name_.c_str(), &empty), 0);
    EXPECT_TRUE(empty);

    Entries model;
    for (int i = 0; i < 300; ++i) {
      // A third each for the smallest key, the largest, and one of the first 60, so that the ends
      // of the range come up often and lookups meet keys both present and deleted.
      const unsigned int keys[] = {0, UINT32_MAX, static_cast<unsigned int>(random() % 60)};
      const unsigned int key = keys[random() % 3];
      const std::string value(random() % 40, static_cast<char>(random()));
      std::string found(40, 0);
      size_t length = found.size();
      const int missing = model.contains(key) ? 0 : ENOENT;
      switch (random() % 6) {
        case 0:
          EXPECT_EQ(table.Insert(key, value.data(), value.size()), 0);
          model[key] = value;
          continue;
        case 1:
          EXPECT_EQ(table.SyncInsert(key, value.data(), value.size()), 0);
          model[key] = value;
          continue;
        case 2:
          EXPECT_EQ(table.Delete(key), 0);
          model.erase(key);
          continue;
        case 3:
          EXPECT_EQ(table.SyncDelete(key), 0);
          model.erase(key);
          continue;
        case 4:
          EXPECT_EQ(table.Lookup(key, found.data(), &length), missing);
          break;
        case 5:
          EXPECT_EQ(table.SyncLookup(key, found.data(), &length), missing);
          break;
      }
      if (!missing) {
        EXPECT_EQ(found.substr(0, length), model[key]);
      }
    }
    // The changes above may have left anything, even an empty store.
    ASSERT_EQ(table.Insert(UINT32_MAX, "end", 3), 0);
    model[UINT32_MAX] = "end";
    EXPECT_EQ(Table::IsEmpty(client_, "/", name_.c_str(), &empty), 0);
    EXPECT_FALSE(empty);

    for (const auto& [hasMore, full] : {std::pair(true, true), {false, true}, {true, false}}) {
      Batches(7, hasMore, full);
      Entries scanned;
      std::vector<int> results;
      EXPECT_EQ(Scan(table, &scanned, &results), 0);
      EXPECT_EQ(scanned, model);
      // The result of every batch but the last, then 0. With 20 entries, 19 / 7 gives 2, for
      // batches of 7, 7 and 6. With 14 it gives 1, as the second batch is the last although it is
      // full. An empty model would make the subtraction wrap around, which the entry added above
      // rules out.
      std::vector<int> expected((model.size() - 1) / 7, full ? ENOSPC : 0);
      expected.push_back(0);
      EXPECT_EQ(results, expected);
      EXPECT_EQ(ScanWhole(table), model);
      // Nine is more than one batch of 7, so the limit has to hold across requests.
      EXPECT_EQ(ScanWhole(table, 9), Entries(model.begin(), std::next(model.begin(), 9)));
    }
    EXPECT_EQ(table.DeleteKv(), 0);
    EXPECT_FALSE(table.Exist());
  }
}

// Another client has renamed the store. Its entries stay.
TEST_F(KvTableTest, StoresOfTheSameName) {
  Table old, current;
  ASSERT_EQ(Open(&old), 0);
  ASSERT_EQ(old.Insert(1, "old", 3), 0);
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  const Fid root = other->GetRootFid();
  ASSERT_EQ(Rename(*other, root, name_, root, name_ + "-old"), 0);
  ReleaseClient(other, WhenUnused::kPurge);
  // The name is free now, so this makes a second store. Had it led to the old one, the insert
  // below would have overwritten "old".
  ASSERT_EQ(Open(&current), 0);
  ASSERT_EQ(current.Insert(1, "new", 3), 0);
  EXPECT_EQ(ScanWhole(old), (Entries{{1, "old"}}));
}

TEST_F(KvTableTest, ManyAtATime) {
  constexpr unsigned int kCount = 200;
  Table table;
  ASSERT_EQ(Open(&table), 0);
  Results done;
  // Each request under way has a work area of its own, and the vector gets its full size at the
  // start so that they stay in place.
  std::vector<KVStoreMultiopWA> changes(kCount);
  for (unsigned int i = 0; i < kCount; ++i) {
    // The value is read from the loop variable, which changes at once, so InsertAsync has to take
    // the bytes before it returns. The lookups of the odd keys confirm this below.
    table.InsertAsync(i, &i, sizeof(i), &Results::Add, &done, &changes[i]);
  }
  for (unsigned int i = 0; i < kCount; ++i) EXPECT_EQ(done.Next(), 0);
  for (unsigned int i = 0; i < kCount; i += 2) {  // the same work areas once more
    table.DeleteAsync(i, &Results::Add, &done, &changes[i]);
  }
  for (unsigned int i = 0; i < kCount; i += 2) EXPECT_EQ(done.Next(), 0);

  std::vector<KVStoreLookupWA> lookups(kCount);
  std::vector<unsigned int> values(kCount);
  std::vector<size_t> lengths(kCount, sizeof(unsigned int));
  int missing = 0;
  for (unsigned int i = 0; i < kCount; ++i) {
    table.LookupAsync(i, &values[i], &lengths[i], &Results::Add, &done, &lookups[i]);
  }
  // Completions may come in any order, so they are just counted. The 100 even keys were deleted.
  for (unsigned int i = 0; i < kCount; ++i) missing += done.Next() == ENOENT;
  EXPECT_EQ(missing, 100);
  for (unsigned int i = 1; i < kCount; i += 2) EXPECT_EQ(values[i], i);
}

// Batches that are reported to an object.
TEST_F(KvTableTest, ScanWithAnObject) {
  // BatchReceived gets the entries and a status, BatchDone the result of the scan request. Only
  // BatchDone wakes the test, so entries and statuses have no lock and rely on BatchReceived
  // coming first.
  struct Callback : KvScannerCallback {
    void BatchReceived(KvList* list, int status) override {
      Add(*list, &entries);
      statuses.push_back(status);
    }
    void BatchDone(int err) override { Results::Add(&done, err); }
    Entries entries;
    std::vector<int> statuses;
    Results done;
  } callback;
  Table table;
  Scanner scanner;
  KvList list;
  EXPECT_EQ(scanner.Init(&table, &creds_, client_, &queue_, &callback, &list), EPERM);
  ASSERT_EQ(Open(&table), 0);
  for (unsigned int i = 0; i < 5; ++i) ASSERT_EQ(table.Insert(i, "v", 1), 0);
  Batches(2, true, true);
  EXPECT_EQ(scanner.Init(&table, &creds_, client_, &queue_, nullptr, &list), EINVAL);
  ASSERT_EQ(scanner.Init(&table, &creds_, client_, &queue_, &callback, &list), 0);
  // Five entries in batches of 2 come as 2, 2 and 1. A call after the end gives ENOENT, though
  // BatchReceived is still called, with status 0 and no further entries.
  for (const int expected : {ENOSPC, ENOSPC, 0, ENOENT}) {
    EXPECT_EQ(scanner.DoScan(), 0);
    EXPECT_EQ(callback.done.Next(), expected);
  }
  EXPECT_EQ(callback.statuses, (std::vector{ENOSPC, ENOSPC, 0, 0}));
  EXPECT_EQ(callback.entries.size(), 5u);

  // A scan that reaches no server has no status.
  Scanner second;
  ASSERT_EQ(second.Init(&table, &creds_, client_, &queue_, &callback, &list), 0);
  callback.entries.clear();
  EXPECT_EQ(second.DoScan(), 0);
  EXPECT_EQ(callback.done.Next(), ENOSPC);
  Fid fid;
  ASSERT_EQ(table.GetKVFid(&fid), 0);
  // With the cached container gone and its lookup failing, the next batch finds no server.
  client_->cidCache().RemoveEntryForCid(fid.cid);
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::ContainerLookupProc,
                    .times = -1,
                    .status = ENOENT});
  EXPECT_EQ(second.DoScan(), 0);
  EXPECT_EQ(callback.done.Next(), ENOENT);
  // The status before was ENOSPC, so a 0 shows that BatchReceived was called once more, although
  // BatchDone got ENOENT.
  EXPECT_EQ(callback.statuses.back(), 0);
}

TEST_F(KvTableTest, OneScanRequestAtATime) {
  Table table;
  ASSERT_EQ(Open(&table), 0);
  ASSERT_EQ(table.Insert(1, "v", 1), 0);
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = KvstoreScanProc, .delayMs = 10'000});
  Scanner scanner;
  KvList list;
  KVScannerWA<unsigned int> wa;
  Results done;
  ASSERT_EQ(scanner.Init(&table, &creds_, client_, &queue_, &list, &wa, &Results::Add, &done), 0);
  scanner.Next();
  // The first request is still delayed, so the refusal of this one comes first. It must not
  // disturb the other, which still brings its entry.
  scanner.Next();
  EXPECT_EQ(done.Next(), ENODEV);
  cluster_->Heal();
  EXPECT_EQ(done.Next(), 0);
  EXPECT_EQ(list.entries_size(), 1);
}

// Servers that never let a scan end, or hide the rest of it.
TEST_F(KvTableTest, BadCookies) {
  Table table;
  ASSERT_EQ(Open(&table), 0);
  for (unsigned int i = 0; i < 4; ++i) ASSERT_EQ(table.Insert(i, "v", 1), 0);
  // Both answers claim that more follows. One doesn't say where, and the other names key 2 each
  // time, so a scan from the start moves to 2 and then no further.
  KvstoreScanResponse noCookie, standsStill;
  noCookie.set_status(0);
  noCookie.set_hasmore(true);
  standsStill = noCookie;
  *standsStill.mutable_cookie() = table.BuildKVKey(2);
  for (const auto& reply : {noCookie, standsStill}) {
    cluster_->Inject({.program = FileServerProgramId,
                      .procedure = KvstoreScanProc,
                      .times = -1,
                      .body = reply.SerializeAsString()});
    Entries entries;
    std::vector<int> results;
    EXPECT_EQ(Scan(table, &entries, &results), EPROTO);
    EXPECT_EQ(entries.size(), 0u);
    Fid fid;
    ASSERT_EQ(table.GetKVFid(&fid), 0);
    KvList list;
    EXPECT_EQ(ScanKV(*client_, fid, nullptr, nullptr, 0, false, &list), EPROTO);
    KvstoreScanResponse batch;
    // The cookie equals the start that is given here, so one batch is enough to notice it.
    EXPECT_EQ(ScanKVBatch(*client_, fid, table.BuildKVKey(2), nullptr, &batch), EPROTO);
    cluster_->Heal();
  }
}

TEST_F(KvTableTest, Refused) {
  Table table;
  Results done;
  KVStoreMultiopWA wa;
  size_t length = 0;
  bool empty;
  char* path = nullptr;
  // A table that isn't open refuses with EPERM or EINVAL, depending on the call, and InsertAsync
  // does so through its callback.
  EXPECT_EQ(table.Insert(1, "v", 1), EPERM);
  EXPECT_EQ(table.Lookup(1, nullptr, &length), EPERM);
  EXPECT_EQ(table.SyncDelete(1), EINVAL);
  EXPECT_EQ(table.DeleteKv(), EINVAL);
  EXPECT_EQ(table.GetKvPath(&path), EINVAL);
  table.InsertAsync(1, "v", 1, &Results::Add, &done, &wa);
  EXPECT_EQ(done.Next(), EINVAL);

  const std::string longName(4096, 'n');
  EXPECT_EQ(table.Init(client_, "", "s", UintKey, &creds_, nullptr), EINVAL);
  EXPECT_EQ(table.Init(client_, "/", "", UintKey, &creds_, nullptr), EINVAL);
  EXPECT_EQ(table.Init(client_, "/", "s", VarKey, &creds_, nullptr), EINVAL);
  EXPECT_EQ(table.Init(client_, "/", longName.c_str(), UintKey, &creds_, nullptr), EINVAL);
  EXPECT_EQ(table.Init(client_, "/none", "s", UintKey, &creds_, nullptr), ENOENT);
  EXPECT_EQ(Table::IsEmpty(client_, "/", "none", &empty), ENOENT);

  // The failed calls to Init leave the table unopened, so it can still be opened now, but only
  // once.
  ASSERT_EQ(Open(&table), 0);
  EXPECT_EQ(Open(&table), EEXIST);
  ASSERT_EQ(table.GetKvPath(&path), 0);
  EXPECT_STREQ(path, "//Refused");
  free(path);
  ASSERT_EQ(table.Insert(1, "0123456789", 10), 0);
  char value[10] = {};
  // One byte too few. Lookup then leaves the buffer alone and sets length to the 10 bytes needed,
  // with which the SyncLookup below succeeds.
  length = 9;
  EXPECT_EQ(table.Lookup(1, value, &length), ERANGE);
  EXPECT_EQ(length, 10u);
  EXPECT_EQ(value[0], 0);
  EXPECT_EQ(table.SyncLookup(1, value, &length), 0);
  EXPECT_EQ(std::string(value, length), "0123456789");
}

// When the answer to a creation was lost, the client recognises its own store, and doesn't take
// another's for it.
TEST_F(KvTableTest, LostAnswerToACreation) {
  const Fid root = client_->GetRootFid();
  const test::Fault lost = {.program = FileServerProgramId,
                            .procedure = CreateKvstoreProc,
                            .reply = false,
                            .close = true};
  VexClntFileAttr attr;
  attr.mode = 0600;
  attr.keytype = LongKey;
  Fid made, found;
  cluster_->Inject(lost);
  EXPECT_EQ(CreateKvStore(*client_, root, name_, attr, &made), 0);
  EXPECT_EQ(Requests(CreateKvstoreProc), 2u);
  cluster_->Inject(lost);
  // This time the store was there before the call, so the result is EEXIST even though the answer
  // was lost, and found is set to the existing store.
  EXPECT_EQ(CreateKvStore(*client_, root, name_, attr, &found), EEXIST);
  EXPECT_EQ(found, made);

  VexClntFileAttr stored;
  ASSERT_EQ(GetAttr(*client_, made, &stored, true), 0);
  EXPECT_EQ(stored.fileType, FTKvstore);
  EXPECT_EQ(stored.keytype, LongKey);
  EXPECT_EQ(stored.mode & 07777, 0600u);
}

// Somebody else makes the store between the lookup and the creation.
TEST_F(KvTableTest, MadeMeanwhile) {
  Table first, second;
  ASSERT_EQ(Open(&first), 0);
  ASSERT_EQ(first.Insert(1, "v", 1), 0);
  CreateKvstoreResponse exists;
  exists.set_status(EEXIST);
  client_->names().ForgetAll();  // so that the directory is looked up first
  // The first lookup, for the directory, goes through. The second, for the store, is answered with
  // ENOENT, so Open goes on to create it and meets the EEXIST injected below.
  cluster_->Inject(
      {.program = FileServerProgramId, .procedure = PathWalkPlusProc, .skip = 1, .status = ENOENT});
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = CreateKvstoreProc,
                    .body = exists.SerializeAsString()});
  ASSERT_EQ(Open(&second), 0);
  // One creation by each Open: after EEXIST the second uses the store that is there and doesn't
  // try to create it again.
  EXPECT_EQ(Requests(CreateKvstoreProc), 2u);
  char value;
  size_t length = 1;
  EXPECT_EQ(second.Lookup(1, &value, &length), 0);

  VexClntFileAttr stored;
  Fid fid;
  ASSERT_EQ(second.GetKVFid(&fid), 0);
  ASSERT_EQ(GetAttr(*client_, fid, &stored), 0);
  EXPECT_EQ(stored.mode & 07777, 0660u);
}

}  // namespace
}  // namespace vexa::fs
