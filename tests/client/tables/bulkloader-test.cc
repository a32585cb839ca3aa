// Bulk loads into a local cluster whose tablets move and split meanwhile.
#include "fs/client/fileclient/cc/tables/puts/bulkloader.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/storedrows.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;

// Runs BulkLoader against a local cluster: rows are appended in key order, FinishBulkLoad()
// reports the first error, and what the tablets hold is then read back. In the fixture, Make()
// creates the table and calls Begin() for a loader, Append() encodes and hands over rows, and
// Stored() comes last, as it ends the table's bulk load mode. Disturbances come from
// cluster_->Order() and Inject(), and tests with long waits move a test clock while another thread
// loads. The last test needs no cluster and only checks how sizes are chosen.
string Key(int i) {
  char key[16];
  // Leading zeros make the order of the texts that of the numbers: 20 becomes "000020" and sorts
  // before "000100".
  snprintf(key, sizeof key, "%06d", i);
  return key;
}

string Encode(const string& value) {
  string bytes;
  RowWriter row(
      [](void* arg, const uint8_t* b, size_t n) {
        static_cast<string*>(arg)->append(reinterpret_cast<const char*>(b), n);
      },
      &bytes, false);
  // Each family's value is encoded as a row of its own with the same number here; the real family
  // goes into FamilyInfo.
  row.BeginFamily(1);
  row.encoder.PutColumn("q", 1);
  row.encoder.PutValue(kRowColDefaultVersion, true);
  row.encoder.PutBinary(value.data(), value.size());
  EXPECT_EQ(row.EndFamily(), 0);
  return bytes;
}

class BulkLoaderTest : public test::TableTest {
 protected:
  using Model = std::map<string, std::map<int, string>>;  // by key and family

  void TearDown() override {
    // A test may end with refusals still ordered, which would otherwise hit whatever comes after
    // it.
    cluster_->Order("rows 0 0 0");
    TableTest::TearDown();
  }

  // Makes a table with a plain family, one that is compressed, and one whose values are kept with
  // the keys.
  void Make(bool isIncremental, const std::vector<StringRef>& splitKeys = {}) {
    TableAttr attr;
    // A full load needs a table in bulk load mode, an incremental one goes into an ordinary table.
    attr.set_bulkload(!isIncremental);
    table_ = Create(splitKeys, &attr);
    for (int i = 0; i < 3; ++i) {
      ColumnFamilyAttr family;
      family.mutable_schfamily()->set_maxversions(100);  // a row that came twice would show
      family.mutable_schfamily()->set_compression(i == 1 ? FCT_LZ4 : FCT_OFF);
      family.mutable_schfamily()->set_inmemory(i == 2);
      // The families are called "f", "g" and "h".
      const string name(1, static_cast<char>('f' + i));
      ASSERT_EQ(CreateColumnFamily(*client_, table_->primaryFid(), name, family, nullptr), 0);
    }
    Begin();
    for (const auto& family : Table::Of(*table_).schema().Get()->families) {
      // The ids are the table's choice, so they are read back once the families exist. The list
      // only grows, so a test should call Make() once.
      families_.push_back(static_cast<int>(family.id));
    }
  }

  void Begin() {
    // A loader that has met an error keeps it, so each load gets a new one.
    loader_ = std::make_unique<BulkLoader>();
    ASSERT_EQ(loader_->Init(table_.get(), "uuid"), 0);
  }

  int Append(const string& key, const std::map<int, string>& values) {
    std::vector<string> encoded;
    for (const auto& [family, value] : values) encoded.push_back(Encode(value));
    std::vector<BulkLoadRow::FamilyInfo> infos;
    // All values are encoded before this loop, so the strings no longer move while infos is
    // filled. infos.size() is read before the push and so counts 0, 1, 2 along with the map, which
    // yields families in ascending order.
    for (const auto& [family, value] : values) infos.push_back({family, encoded[infos.size()], {}});
    return loader_->AppendRow({key, infos});
  }
  int Append(int i) { return Append(Key(i), {{families_[0], "v" + Key(i)}}); }

  Model Stored() {
    TableAttr attr;  // the load has ended, so rows may be read
    attr.set_bulkload(false);
    uint64_t vn;
    EXPECT_EQ(ModifyTableAttr(*client_, table_->primaryFid(), {.attr = &attr}, &vn, nullptr), 0);
    Model model;
    for (const auto& [key, cells] : test::ReadStoredRows(cluster_, table_.get())) {
      for (const test::StoredCell& cell : cells) {
        // With up to 100 versions kept, a row that was imported twice has two cells for a family
        // and fails here.
        EXPECT_FALSE(model[key].contains(cell.family)) << key;
        model[key][cell.family] = cell.value;
      }
    }
    return model;
  }

  InodeRef table_;
  std::vector<int> families_;
  std::unique_ptr<BulkLoader> loader_;
};

class BulkLoaderModesTest : public BulkLoaderTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(, BulkLoaderModesTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "Incremental" : "Full"; });

TEST_P(BulkLoaderModesTest, EveryRowArrivesOnce) {
  const bool isIncremental = GetParam();
  // Each mode gets its own table, and the orders below find it by path_.
  path_ = "/" + (name_ = isIncremental ? "incremental" : "full");
  // Makes four tablets of unequal size: 3000, 6000, 6000 and 5000 of the 20,000 rows.
  Make(isIncremental, {"003000", "009000", "015000"});
  clk::TestTime time;
  std::atomic<bool> isRunning{true};
  // Loading blocks while servers are slow or tablets change, so it has its own thread; this one
  // moves the clock and makes the trouble.
  std::thread caller([&] {
    std::minstd_rand random(1);
    Model model;
    for (int i = 0; i < 20'000; ++i) {
      std::map<int, string> values;
      for (const int family : families_) {
        const size_t size = 1 + random() % (random() % 2 ? 20 : 1500);
        // Each family is left out one time in four, so about one row in 64 has no values at all.
        // Such a row is accepted but not stored, hence the check before it enters the model.
        if (random() % 4) values[family] = string(size, static_cast<char>('a' + i % 26));
      }
      ASSERT_EQ(Append(Key(i), values), 0);
      if (!values.empty()) model[Key(i)] = values;
    }
    EXPECT_EQ(loader_->FinishBulkLoad(), 0);
    // Ends the loop below, so that the table is soon left in peace while it is read.
    isRunning = false;
    EXPECT_TRUE(Stored() == model);
  });
  for (const int proc : {ImportSegmentProc, ImportBucketProc}) {
    // Every third import takes effect but its answer is lost. The loader has to send it again, and
    // the rows must still be there only once.
    cluster_->Inject({.program = DBServerProgramId,
                      .procedure = proc,
                      .every = 3,
                      .times = -1,
                      .close = true});  // after it has taken effect
  }
  // A generator of its own, as the one in the thread can't be shared without a lock. Fixed seeds
  // give the same choices each time.
  std::minstd_rand random(2);
  for (int i = 0; isRunning; ++i) {
    // Makes 50 disturbances, one in every eighth round, and then lets the load come to its end.
    if (i % 8 == 0 && i < 400) {
      const string key = Key(static_cast<int>(random() % 20'000));
      // A full load would end when its tablet moves.
      cluster_->Order((isIncremental && random() % 2 ? "move " : "split ") + path_ + " " + key);
      static const char* const kStatuses[] = {"16", "34", "77"};
      cluster_->Order(string("rows ") + kStatuses[random() % 3] + " 1 " +
                      std::to_string(random() % 3));
    }
    // Half a second passes on the test clock for about 3 ms of real time, which shortens the
    // loader's waits.
    time.Advance(500);
    usleep(3000);
  }
  caller.join();
}

// Each part of a file is compressed if its family wants it, and written as it is otherwise.
TEST_F(BulkLoaderTest, FamiliesAreCompressedAsTheTableSays) {
  Make(false);
  for (int i = 0; i < 300; ++i) {
    const string value(1000, static_cast<char>('a' + i % 26));
    EXPECT_EQ(Append(Key(i), {{families_[0], value}, {families_[1], value}}), 0);
  }
  EXPECT_EQ(loader_->FinishBulkLoad(), 0);
  EXPECT_EQ(Stored().size(), 300u);
  uint32_t compressed = 0, plain = 0;
  for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileWriteMCProc)) {
    const auto write = r.As<WriteFileRequest>();
    const auto& blocks = write.blockinfo();
    const auto count = static_cast<uint32_t>(std::count_if(
        blocks.begin(), blocks.end(), [](const auto& block) { return block.iscompressed(); }));
    if (count > 0) {
      EXPECT_EQ(write.compressortype(), CompressionType::LZ4);
      // One block that isn't compressed is allowed, whatever the number of blocks.
      EXPECT_GE(count + 1, static_cast<uint32_t>(blocks.size()));  // the last one is cut
      compressed += write.count();
    } else {
      EXPECT_TRUE(write.blockinfo(0).compressfailed());
      plain += write.count();
    }
  }
  // Each family has 300 values of 1000 bytes. Runs of one letter would shrink to far less, so
  // count() tells the size before compression.
  EXPECT_GT(compressed, 290'000u);
  EXPECT_GT(plain, 300'000u);
}

TEST_F(BulkLoaderTest, TheFirstErrorEndsTheLoad) {
  const auto answer = [&](const test::Fault& fault) {
    test::Fault import = fault;
    import.program = DBServerProgramId;
    import.procedure = ImportSegmentProc;
    cluster_->Inject(import);
  };
  // Success as a whole, but with nothing said about the segment itself.
  ImportSegmentResponse none;
  none.set_status(0);
  // Some errors are known as soon as a row is appended, and begin returns them. Others arise only
  // while files are written or imported; then begin returns 0 and FinishBulkLoad() has to tell.
  const struct Case {
    const char* what;
    std::function<int()> begin;  // returns what the loader's thread learns
    int err;
  } cases[] = {
      {"a key that comes again", [&] { return Append(1); }, EINVAL},
      {"an unknown family", [&] { return Append(Key(2), {{99, "v"}}); }, EINVAL},
      {"a spill that is refused", [&] { return cluster_->Order("rows 5 1 0"), 0; }, EIO},
      {"a status that is missing", [&] { return answer({.body = none.SerializeAsString()}), 0; },
       EPROTO},
      {"a table that isn't meant for it", [&] { return answer({.status = EOPNOTSUPP}), 0; },
       EOPNOTSUPP},
      {"a file that can't be written",
       [&] {
         cluster_->Inject(
             {.program = FileServerProgramId, .procedure = FileWriteMCProc, .status = EIO});
         return 0;
       },
       EIO},
      {"a tablet that has moved", [&] { return cluster_->Order("move " + path_ + " x"), 0; },
       ESTALE},
      {"nothing, then", [] { return 0; }, 0},
      {"nothing, although the tablet is split at the last row",
       [&] {
         // The split falls on a key that is already appended but not yet imported, so the file
         // must be fitted to two tablets.
         EXPECT_EQ(Append(2), 0);
         return cluster_->Order("split " + path_ + " " + Key(2)), 0;
       },
       0},
  };
  Make(false);
  EXPECT_EQ(loader_->Init(table_.get(), ""), EINVAL);
  EXPECT_EQ(loader_->FinishBulkLoad(), 0);  // no rows
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    Begin();
    EXPECT_EQ(Append(Key(0), {}), 0);  // is left out
    EXPECT_EQ(Append(1), 0);
    const int told = c.begin();
    EXPECT_EQ(told, told ? c.err : 0);
    if (told) {
      // Key 0 comes before key 1 and would be refused in a healthy load. After an error, rows are
      // no longer looked at.
      EXPECT_EQ(Append(0), 0);  // is dropped
    }
    // The first error is reported again, even if Append() has returned it already.
    EXPECT_EQ(loader_->FinishBulkLoad(), c.err);
  }
}

// A busy server gets time at first. If it stays busy, the file may be what it can't cope with.
TEST_F(BulkLoaderTest, BusyServersGetTime) {
  Make(false);
  // The next seven spills are answered with status 16.
  cluster_->Order("rows 16 7 0");
  const int64_t beganMs = clk::MonoMs();
  clk::TestTime time;
  std::atomic<bool> isRunning{true};
  std::thread caller([&] {
    EXPECT_EQ(Append(1), 0);
    EXPECT_EQ(loader_->FinishBulkLoad(), 0);
    isRunning = false;
  });
  while (isRunning) {
    // Waits of two minutes on this clock take little more than a second.
    time.Advance(100);
    usleep(1000);
  }
  caller.join();
  EXPECT_GE(clk::MonoMs() - beganMs, 120'000);
  // The second file shows that the loader gave up on the first and wrote the row anew.
  EXPECT_EQ(cluster_->Requests(FileServerProgramId, CreateDanglingWithTimeoutProc).size(), 2u);
  EXPECT_EQ(Stored().size(), 1u);
}

TEST(BulkLoadSizes, KeepWorkersBusyWhateverTheSetting) {
  // In these cases 0 acts like 128 MB. A full load may have a quarter of the megabytes pending, an
  // incremental one a 64th: 2112 / 4 is 528, and 128 / 64 is 2. Neither number falls below 1,
  // workers stop at 32, and INT_MAX must not overflow.
  const struct {
    int queueSizeMB;
    bool isIncremental;
    uint32_t workers;
    size_t pending;
  } cases[] = {{0, false, 2, 32},
               {0, true, 1, 2},
               {1, false, 1, 1},
               {1, true, 1, 1},
               {2112, false, 32, 528},
               {4096, false, 32, 1024},
               {INT_MAX, true, 32, INT_MAX / 64}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.queueSizeMB << " " << c.isIncremental);
    const BulkLoadSizes sizes = BulkLoadSizesFor(c.queueSizeMB, c.isIncremental);
    EXPECT_EQ(sizes.numWorkers, c.workers);
    EXPECT_EQ(sizes.maxFlushPending, c.pending);
  }
}

}  // namespace
}  // namespace vexa::fs
