// Scans of tables whose tablets split, merge and move meanwhile, for callers that wait and for
// those that can't.
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <deque>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/fileclient/cc/tables/scanner/scanapi.h"
#include "fs/common/clock.h"
#include "fs/common/rowfmt/rowcol.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using std::string;
using Model = std::map<string, string>;

// Scans tables of a test cluster and compares the rows found with a Model, a sorted map of what
// the table should hold. Put() writes through the table's put buffers, Read() calls Next() until a
// batch is empty, and Value() decodes the rows. The parameter of a ScannerTest chooses between
// blocking calls and calls with a callback, and both must give the same results. Tests disturb the
// cluster with Inject() and Order(), and Heal() ends a fault. Log() starts a new count for
// Requests(), so it has to come before the traffic in question.
enum class Face { kWaits, kCallsBack };

class ScansTest : public test::TableTest {
 protected:
  static void SetUpTestSuite() { SetUpWithUsers(); }
  void SetUp() override {
    TableTest::SetUp();
    // The counter runs on from test to test, so each gets a table name of its own: "scans1",
    // "scans2" and so on.
    static int number = 0;
    name_ = "scans" + std::to_string(++number);
    path_ = "/" + name_;
  }

  // With a family "f".
  void CreateTable(const std::vector<StringRef>& splitKeys = {}, const TableAttr* attr = nullptr) {
    const Fid fid = Create(splitKeys, attr)->primaryFid();
    ColumnFamilyAttr family;
    // With one version, a row that is put again still has the single cell that Value() expects.
    family.mutable_schfamily()->set_maxversions(1);
    ASSERT_EQ(CreateColumnFamily(*client_, fid, "f", family, nullptr), 0);
    int err = 0;
    table_ = OpenTableWithFid(*client_, fid, nullptr, true, &err);
    ASSERT_TRUE(table_) << err;
  }

  // By default the rows have arrived when this returns. Tests that need puts still on their way
  // pass shouldFlush alone, and those that need them left in the client's buffer pass {}.
  void Put(const Model& rows,
           const PutOptions& options = {.shouldFlush = true, .shouldBlock = true}) {
    const int family = static_cast<int>(Table::Of(*table_).schema().Get()->families.at(0).id);
    std::vector<ApiCommonPut*> puts;
    // Goes over the copy in sent_ and not over `rows`, which may be a temporary of the caller. A
    // deque's elements stay in place when others are added at its end, so references to their
    // strings remain valid.
    for (const auto& [key, value] : sent_.emplace_back(rows)) {
      puts_.push_back(std::make_unique<VexaCPut>(key, TYPE_PUT_ROW));
      puts_.back()->addCell("f", "q", value, kRowColDefaultVersion, false);
      puts_.back()->rc.columnFamilies[0].id = family;
      puts.push_back(puts_.back().get());
    }
    ASSERT_EQ(apiCommonPutOrDelete(&puts, table_.get(), options), 0);
  }

  InodeRef table_;

 private:
  // Kept until the table's buffers have sent them.
  std::deque<Model> sent_;
  // Held by pointer, so that a put keeps its address when the vector grows.
  std::vector<std::unique_ptr<VexaCPut>> puts_;
};

class ScannerTest : public ScansTest, public testing::WithParamInterface<Face> {
 protected:
  // "key00000", "key00001", ...
  void Fill(int count, size_t valueSize) {
    // The letters repeat after 26 rows: row 1 and row 27 both consist of "b".
    for (int i = 0; i < count; ++i)
      rows_[Key(i)] = string(valueSize, static_cast<char>('a' + i % 26));
    Put(rows_);
  }
  // The zeros in front make the order of the keys that of the numbers, up to 99999. Rows() and the
  // tests that move the position rely on this.
  static string Key(int i) {
    char key[16];
    snprintf(key, sizeof key, "key%05d", i);
    return key;
  }

  // Gives one batch of at most `most` rows, whichever way the test's parameter chooses. An empty
  // batch without an error means the end.
  int Next(Scanner* scanner, size_t most, ScannedRows* rows) {
    if (GetParam() == Face::kWaits) return scanner->Next(most, rows);
    ScanNext next;
    next.scanner = scanner;
    next.most = most;
    // `next` and `done` are on this stack while the request runs, so Wait() has to come before the
    // return on every path.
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
    // A row with no cell or several gives a text that no test puts, so the comparison with the
    // Model fails instead of the index.
    return result.cells().size() == 1 ? string(result.cells()[0].value.view()) : "no value";
  }
  // Reads all rows that are left; `step` runs before each call.
  int Read(Scanner* scanner, Model* found, const std::function<void()>& step = {}) {
    // Starts out empty and is kept across batches, so a row that comes twice or out of order is
    // noticed even where one reply or tablet ends and the next begins.
    string last;
    for (;;) {
      if (step) step();
      ScannedRows rows;
      // On an error `found` keeps the rows of the batches before it.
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
  // `from` is included and `to` is not; an empty `to` means the end of the table. `from` must not
  // be greater than `to`, or the iterators would be in the wrong order.
  Model Rows(const string& from, const string& to) {
    return {rows_.lower_bound(from), to.empty() ? rows_.end() : rows_.lower_bound(to)};
  }

  // What the table should hold. Tests that put more rows after Fill() have to add them here if
  // they compare with it.
  Model rows_;
};

TEST_P(ScannerTest, FindsAllRowsWhereverTheyMove) {
  CreateTable({"key01000", "key02000"});
  Fill(3000, 400);
  // The fixed seed gives the same choices in each run; only their timing against the scan differs.
  std::mt19937 random(7);
  const auto any = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
  const auto disturb = [&] {
    const string key = path_ + " " + Key(any(3000));
    // Four of the twelve numbers do something, so about two calls in three are left in peace.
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
        // The connection closes in place of a reply, and the scan still has to end without an
        // error and with no row lost or doubled.
        cluster_->Inject(
            {.program = DBServerProgramId, .procedure = ScanProc, .reply = false, .close = true});
        break;
    }
  };
  for (int scan = 0; scan < 6; ++scan) {
    // The first scan takes the whole table. The others start at a row from 0 to 1499 and stop at
    // one from 1500 to 2999, so a range has at least one row.
    const string from = scan ? Key(any(1500)) : "", to = scan ? Key(1500 + any(1500)) : "";
    for (int i = 0; i < 5; ++i) {  // these are still on their way
      disturb();
      const string key = Key(any(3000));
      // Puts 0, 2 and 4 are sent at once, while 1 and 3 may still be in the buffer when the scan
      // begins. It must find the values of both kinds.
      Put({{key, rows_[key] = std::to_string(i)}}, {.shouldFlush = i % 2 == 0});
    }
    Scanner scanner(table_.get(), {.startKey = from, .stopKey = to, .shouldFlush = true});
    Model found;
    EXPECT_EQ(Read(&scanner, &found, disturb), 0);
    EXPECT_EQ(found, Rows(from, to)) << from << " - " << to;
    Close(&scanner);
  }
  // Waits for the puts that are left, as they use strings and objects that the fixture owns.
  EXPECT_EQ(Table::Of(*table_).puts().FlushPutBuffers(), 0);
}

// The first replies are small; from the fourth on the next one is there before it is wanted. All
// are for the user who began the scan.
TEST_P(ScannerTest, ReadsAhead) {
  CreateTable();
  Fill(2000, 400);
  cluster_->Log();
  // This identity is gone before the first request, so the scanner must have kept it from its
  // construction.
  std::optional<ActAs> user(std::make_shared<Identity>(Identity{.uid = 77, .gids = {7}}));
  Scanner scanner(table_.get(), {});
  user.reset();
  Model found;
  ScannedRows rows;
  while (Requests(ScanProc) < 4) {
    ASSERT_EQ(Next(&scanner, 1000, &rows), 0);
    for (const FetchedRow& row : rows) found[string(row.data, row.keyLength)] = Value(row);
  }
  // Nobody has called Next() since the fourth request, so the fifth can only be the one ahead.
  EXPECT_TRUE(cluster_->AwaitRequests(5, DBServerProgramId, ScanProc));
  // The values alone are 2000 * 400 = 800,000 bytes, more than the 524,288 allowed here, so
  // reading ahead mustn't go on to the end of the table.
  EXPECT_LT(scanner.MemoryUsage(), 512u << 10);
  EXPECT_EQ(Read(&scanner, &found), 0);
  EXPECT_EQ(found, rows_);
  const auto sent = cluster_->Requests(DBServerProgramId, ScanProc);
  for (size_t i = 0; i < sent.size(); ++i) {
    const auto request = sent[i].As<ScanRequest>();
    // Three requests for 64 KB each, then 128 KB for the rest.
    EXPECT_EQ(request.bufsz(), i < 3 ? 64u << 10 : 128u << 10);
    EXPECT_EQ(request.clientid(), sent[0].As<ScanRequest>().clientid());
    EXPECT_EQ(request.creds().uid(), 77u);
  }
  // There is nothing more, however often it is asked for.
  EXPECT_EQ(Next(&scanner, 1, &rows), 0);
  EXPECT_TRUE(rows.empty());
  // The end is remembered: asking again sends no request.
  EXPECT_EQ(Requests(ScanProc), sent.size());

  // One that is closed while it reads ahead.
  Scanner closed(table_.get(), {});
  // Four calls get as far as the fetch that is followed by one ahead, so Close() may meet a
  // request that is still running. Its rows must not stay behind either.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(Next(&closed, 1000, &rows), 0);
  Close(&closed);
  EXPECT_EQ(closed.MemoryUsage(), 0u);
}

TEST_P(ScannerTest, KeepsToItsRange) {
  CreateTable({"c"});
  rows_ = {{"a", "1"}, {"b", "2"}, {"ba", "3"}, {"c", "4"}, {"d", "5"}};
  Put(rows_);
  // Equal ends mean that single row: "b" to "b" finds "b", and "bb" to "bb" nothing, as there is
  // no such row. Otherwise the stop key is left out, so "b" to "c" finds "b" and "ba". Ends in the
  // wrong order give an empty result and no error.
  const struct {
    const char *from, *to;
    size_t count;
  } cases[] = {{"", "", 5},   {"b", "b", 1},   {"b", "c", 2},
               {"c", "b", 0}, {"bb", "bb", 0}, {"e", "", 0}};
  for (const auto& c : cases) {
    Scanner scanner(table_.get(), {.startKey = c.from, .stopKey = c.to});
    Model found;
    EXPECT_EQ(Read(&scanner, &found), 0);
    EXPECT_EQ(found.size(), c.count) << c.from << " - " << c.to;
  }

  // The second tablet goes on counting.
  VexaCScan fourRows;
  // The first tablet has three rows, "a", "b" and "ba", so one is left for the second, "c". If the
  // second tablet counted from the start again, "d" would be found too.
  ASSERT_EQ(fourRows.setFilter("PageFilter(4)"), 0);
  Scanner page(table_.get(), {.filter = fourRows.getFilterMsg()});
  Model found;
  EXPECT_EQ(Read(&page, &found), 0);
  EXPECT_EQ(found, Rows("", "d"));
}

TEST_P(ScannerTest, GoesOnWhereItIsTold) {
  CreateTable({"key01000"});
  Fill(2000, 400);
  Scanner scanner(table_.get(), {});
  ScannedRows rows;
  // Moves the position if there is a key, then reads one row and returns its key.
  const auto next = [&](const string& key) {
    if (!key.empty()) scanner.SetNextRowLocked(key);
    EXPECT_EQ(Next(&scanner, 1, &rows), 0);
    return rows.empty() ? "none" : string(rows[0].data, rows[0].keyLength);
  };
  EXPECT_EQ(next(""), Key(0));
  EXPECT_EQ(next(Key(5)), Key(5));
  // Row 5 has been read, so the earlier position is ignored and row 6 follows.
  EXPECT_EQ(next(Key(2)), Key(6));  // never back
  // A position needn't be an existing key: "key0001" sorts after "key00009" and before "key00010",
  // so row 10 is next.
  EXPECT_EQ(next("key0001"), Key(10));
  EXPECT_EQ(next("key00700"), Key(700));  // not there yet
  // Goes over the border between the tablets at "key01000" without a gap.
  for (int i = 701; i < 1100; ++i) ASSERT_EQ(next(""), Key(i));
  // Sorts right after "key01998", which leaves just the last row.
  EXPECT_EQ(next("key01998x"), Key(1999));
  EXPECT_EQ(next(""), "none");
  EXPECT_EQ(next(Key(1)), "none");

  // Skips the rest of the present rows to the last ones, which have been fetched already.
  Scanner whole(table_.get(), {.startKey = Key(1200)});
  // The last call takes 10 rows only, so that some are left over when the position moves on.
  for (const size_t most : {1000, 1000, 1000, 10}) EXPECT_EQ(Next(&whole, most, &rows), 0);
  whole.SetNextRowLocked(Key(1990));
  Model found;
  EXPECT_EQ(Read(&whole, &found), 0);
  EXPECT_EQ(found, Rows(Key(1990), ""));
}

// The last position counts, even if the next rows are on their way already.
TEST_P(ScannerTest, GoesBackToRowsThatItHasntPassed) {
  CreateTable();
  Fill(2000, 400);
  Scanner scanner(table_.get(), {});
  ScannedRows rows;
  for (int i = 0; i < 3; ++i) ASSERT_EQ(Next(&scanner, 1000, &rows), 0);
  // The fourth fetch is followed by one ahead, which has to be tried again.
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = ScanProc,
                    .skip = 1,
                    .status = ERANGE,
                    .delayMs = 100});
  ASSERT_EQ(Next(&scanner, 1000, &rows), 0);
  // Set while the fetch ahead is delayed, so that its repetition can start from here.
  scanner.SetNextRowLocked(Key(1900));
  // Four fetches, the failed one ahead and its repetition make six. After this the repetition has
  // been sent, and the next position comes too late for it.
  ASSERT_TRUE(cluster_->AwaitRequests(6, DBServerProgramId, ScanProc));
  scanner.SetNextRowLocked(Key(1000));
  ASSERT_EQ(Next(&scanner, 1, &rows), 0);
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(string(rows[0].data, rows[0].keyLength), Key(1000));
}

TEST_P(ScannerTest, ReportsErrors) {
  CreateTable();
  Put({{"a", "1"}, {"b", "2"}});
  // Runs one scan under the fault and returns its error. An error must come without rows, and
  // success with both rows of the table.
  const auto scan = [&](const test::Fault& fault, const char* from = "") {
    cluster_->Inject(fault);
    Scanner scanner(table_.get(), {.startKey = from});
    ScannedRows rows;
    const int err = Next(&scanner, 10, &rows);
    EXPECT_EQ(rows.size(), err ? 0u : 2u);
    // After an error the second call repeats it; after success it returns 0, as the end has been
    // reached.
    EXPECT_EQ(Next(&scanner, 10, &rows), err);  // the result stays
    // Ends what is left of the fault, so that the next scan doesn't meet it.
    cluster_->Heal();
    return err;
  };
  const auto status = [](int err, int times = 1) {
    return test::Fault{
        .program = DBServerProgramId, .procedure = ScanProc, .times = times, .status = err};
  };
  // The fault strikes once, so a second try would succeed. That these five errors arrive shows
  // that they aren't tried again.
  EXPECT_EQ(scan(status(EINVAL)), EINVAL);
  EXPECT_EQ(scan(status(EFBIG)), EFBIG);
  EXPECT_EQ(scan(status(EOPNOTSUPP)), EOPNOTSUPP);
  EXPECT_EQ(scan(status(EACCES)), EACCES);
  EXPECT_EQ(scan(status(ENOSPC)), ENOSPC);
  // Here the scanner does try again, and gets through at the fourth request.
  EXPECT_EQ(scan(status(ERANGE, 3)), 0);
  EXPECT_EQ(scan(status(ESTALE, 1)), 0);
  EXPECT_EQ(scan(status(ESTALE, -1)), ESTALE);  // the tablet is still the same one

  // A refusal can tell of a newer schema, which the next try then has.
  ScanResponse old;
  old.set_schemaversionold(true);
  test::Fault refusal = status(EINVAL);
  cluster_->Log();
  // The plain refusal fetches no schema. With schemaversionold the schema is fetched once, but the
  // caller gets the error all the same.
  EXPECT_EQ(scan(refusal), EINVAL);
  EXPECT_EQ(Requests(ColumnFamilyScanProc), 0u);
  refusal.merge = old.SerializeAsString();
  EXPECT_EQ(scan(refusal), EINVAL);
  EXPECT_EQ(Requests(ColumnFamilyScanProc), 1u);

  // Replies that can't be right.
  const auto merged = [](const ScanResponse& part) {
    return test::Fault{
        .program = DBServerProgramId, .procedure = ScanProc, .merge = part.SerializeAsString()};
  };
  ScanResponse back, still, more, huge;
  // "A" sorts before the start "a", and the next key below equals it. As the replies have rows,
  // going on from there would bring the same rows again.
  back.set_nextkey("A");
  still.set_nextkey("a");
  // Claims a row whose key byte isn't in the payload.
  more.add_rows()->set_keylength(1);
  // The two lengths add up to 2^32, which would be 0 in 32 bits and so seem to fit.
  for (int i = 0; i < 2; ++i) huge.add_rows()->set_keylength(1u << 31);
  EXPECT_EQ(scan(merged(back), "a"), EPROTO);
  EXPECT_EQ(scan(merged(still), "a"), EPROTO);
  EXPECT_EQ(scan(merged(more)), EPROTO);
  EXPECT_EQ(scan(merged(huge)), EPROTO);
  // The payload has to match the lengths exactly: a byte too few and a byte too many are both
  // errors.
  for (const int64_t bytes : {-1, 1}) {
    EXPECT_EQ(scan({.program = DBServerProgramId, .procedure = ScanProc, .data = bytes}), EPROTO);
  }
}

// Nothing for now, although there is more.
TEST_P(ScannerTest, AsksAgainAfterEmptyReplies) {
  CreateTable();
  ScanResponse nothing;
  nothing.set_nextkey("b");
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = ScanProc,
                    .times = 2,
                    .merge = nothing.SerializeAsString()});
  const int64_t began = clk::MonoMs();
  Scanner scanner(table_.get(), {.startKey = "b"});
  ScannedRows rows;
  EXPECT_EQ(Next(&scanner, 1, &rows), 0);
  EXPECT_TRUE(rows.empty());
  // Two empty replies and then the real one, which ends the scan because the table has no rows.
  EXPECT_EQ(Requests(ScanProc), 3u);
  // The scanner pauses before it asks again; the two pauses together take 300 ms or more.
  EXPECT_GE(clk::MonoMs() - began, 300);
}

// What the client has buffered is sent first. If some of it fails, the writer is still told.
TEST_P(ScannerTest, SeesFormerPuts) {
  CreateTable();
  Put({{"a", "1"}}, {});
  VexaCScan scan;
  // Nothing here asks for a flush, so the scanner made for a plain VexaCScan has to see to it.
  const std::unique_ptr<Scanner> scanner = apiCommonGetScanner(&scan, table_.get());
  // Room for two rows where there is one, so the count must tell how many results were filled.
  VexaCResult results[2] = {{"", 0}, {"", 0}};
  const std::vector<ApiCommonResult*> list = {&results[0], &results[1]};
  size_t count = 0;
  if (GetParam() == Face::kWaits) {
    EXPECT_EQ(apiCommonScanNext(list, table_.get(), scanner.get(), &count), 0);
  } else {
    // Points to the list, the table and the scanner, which must stay until Wait() has returned.
    ClientScanWA wa;
    wa.results = &list;
    wa.table = table_.get();
    wa.scanner = scanner.get();
    SyncWrapper done;
    apiCommonAsyncScan(&wa, &SyncWrapper::Signal, &done);
    EXPECT_EQ(done.Wait(), 0);
    count = wa.count;
  }
  ASSERT_EQ(count, 1u);
  EXPECT_EQ(results[0].rowKey().view(), "a");
  ASSERT_EQ(results[0].cells().size(), 1u);
  EXPECT_EQ(results[0].cells()[0].value.view(), "1");

  // Makes the server refuse the next row with EACCES.
  cluster_->Order("rows " + std::to_string(EACCES) + " 1 0");
  Put({{"b", "2"}}, {});
  Model found;
  Scanner lost(table_.get(), {.shouldFlush = true});
  // The failed put doesn't fail the scan, which just doesn't find "b". The error waits in
  // flushErrors() for the writer.
  EXPECT_EQ(Read(&lost, &found), 0);
  EXPECT_EQ(found, (Model{{"a", "1"}}));
  EXPECT_EQ(Table::Of(*table_).flushErrors().Take(), EACCES);
}

// The put of "d" takes long, and its tablet goes from "c" to "e".
TEST_P(ScannerTest, WaitsOnlyForPutsOfItsRange) {
  CreateTable({"c", "e"});
  // The stop key is left out, so "" to "c" doesn't touch the tablet of "d", and neither do ranges
  // from "e" on, nor one with its ends in the wrong order. The last four ranges reach into it.
  const struct {
    const char *from, *to;
    bool waits;
  } cases[] = {{"", "c", false}, {"a", "a", false}, {"e", "", false}, {"f", "b", false},
               {"d", "d", true}, {"", "", true},    {"", "d", true},  {"d", "", true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(string(c.from) + " - " + c.to);
    // The number of the case, 0 to 7, so that a value left from an earlier case can't pass for a
    // new one.
    const string value = std::to_string(&c - cases);
    const auto scan = [&](const string& from, const string& to, bool flush) {
      Scanner scanner(table_.get(), {.startKey = from, .stopKey = to, .shouldFlush = flush});
      Model found;
      EXPECT_EQ(Read(&scanner, &found), 0);
      return found;
    };
    cluster_->Log();
    // Where the scan shouldn't wait, the put is held for 10 seconds, far longer than the scan
    // needs.
    cluster_->Inject(
        {.program = DBServerProgramId, .procedure = PutProc, .holdMs = c.waits ? 100 : 10'000});
    Put({{"d", value}}, {.shouldFlush = true});
    // The held put has to be at the server before the others are written, or the fault could
    // strike one of those.
    ASSERT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, PutProc));
    Put({{"a", value}, {"f", value}}, {});
    for (const auto& [key, found] : scan(c.from, c.to, true)) EXPECT_EQ(found, value) << key;
    // Looks without a flush whether the put of "d" has arrived. If the first scan waited for it,
    // the new value is there; otherwise it is still held, and the row is missing or has the value
    // of the case before.
    EXPECT_EQ(scan("d", "d", false) == (Model{{"d", value}}), c.waits);
    cluster_->Heal();
    // Lets the put arrive before the next case writes the same rows.
    EXPECT_EQ(Table::Of(*table_).puts().FlushPutBuffers(), 0);
  }
}

// A tablet is read as soon as it has the former puts, even if others don't.
TEST_P(ScannerTest, WaitsForPutsTabletByTablet) {
  CreateTable({"m"});
  Put({{"a", "1"}, {"n", "1"}});
  cluster_->Log();
  // A scan that waited for this put would hang for a minute.
  cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .holdMs = 60'000});
  Put({{"n", "2"}}, {.shouldFlush = true});
  ASSERT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, PutProc));
  Put({{"a", "2"}}, {});

  // One row is enough for this filter, so the scan ends in the first tablet and has no need of the
  // held put in the second.
  VexaCScan firstRow;
  ASSERT_EQ(firstRow.setFilter("PageFilter(1)"), 0);
  Scanner page(table_.get(), {.filter = firstRow.getFilterMsg(), .shouldFlush = true});
  Model found;
  EXPECT_EQ(Read(&page, &found), 0);
  EXPECT_EQ(found, (Model{{"a", "2"}}));
  EXPECT_EQ(Requests(TabletLookupProc), 0u);  // the table's server could be away
  Scanner all(table_.get(), {.shouldFlush = true});
  ScannedRows rows;
  // Returns the first tablet's row although 100 were asked for, instead of waiting for the second
  // tablet.
  ASSERT_EQ(Next(&all, 100, &rows), 0);
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(Value(rows[0]), "2");
  cluster_->Heal();
  // The new rows are added to `found`, which has "a" from the first scan; this one brings "n".
  EXPECT_EQ(Read(&all, &found), 0);
  EXPECT_EQ(found, (Model{{"a", "2"}, {"n", "2"}}));
}

// The client doesn't know yet that the first tablet has the second one's rows.
TEST_P(ScannerTest, WaitsForPutsIntoMergedTablets) {
  CreateTable({"m"});
  Put({{"a", "1"}, {"n", "1"}});
  cluster_->Log();
  cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .holdMs = 100});
  Put({{"n", "2"}}, {.shouldFlush = true});
  ASSERT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, PutProc));
  cluster_->Order("merge " + path_ + " a");
  Scanner scanner(table_.get(), {.shouldFlush = true});
  Model found;
  EXPECT_EQ(Read(&scanner, &found), 0);
  // The value "1" for "n" would mean that the merged tablet was read before the put arrived.
  EXPECT_EQ(found, (Model{{"a", "1"}, {"n", "2"}}));
}

// Such a scan can't wait for callbacks, even when it reads ahead on another thread.
TEST_P(ScannerTest, CallbacksOfPutsMayScan) {
  CreateTable({"m"});
  // The values take 400,000 bytes, more than the first three replies of 64 KB can hold, so the
  // scan gets as far as reading ahead. These keys are in the first tablet, "n" and "z" in the
  // second.
  Fill(400, 1000);
  std::promise<Model> found;
  // Runs within the callback of the put of "n" and scans while the put of "z" is held. Waiting for
  // callbacks here would mean waiting for itself.
  const std::function<void()> scan = [&] {
    cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .holdMs = 100});
    Put({{"z", "2"}}, {.shouldFlush = true});
    Scanner scanner(table_.get(), {.shouldFlush = true});
    Model rows;
    EXPECT_EQ(Read(&scanner, &rows), 0);
    found.set_value(rows);
  };
  VexaCPut put("n", TYPE_PUT_ROW_ASYNC);
  put.addCell("f", "q", "1", kRowColDefaultVersion, false);
  put.rc.columnFamilies[0].id =
      static_cast<int>(Table::Of(*table_).schema().Get()->families.at(0).id);
  put.cbParam = const_cast<std::function<void()>*>(&scan);
  // Without captures the lambda converts to a plain function pointer; the function to run comes
  // through cbParam.
  put.vdbCb = [](int, void* step) { (*static_cast<std::function<void()>*>(step))(); };
  std::vector<ApiCommonPut*> puts = {&put};
  ASSERT_EQ(apiCommonPutOrDelete(&puts, table_.get(), {.shouldFlush = true}), 0);
  Model expected = rows_;
  expected.insert({{"n", "1"}, {"z", "2"}});
  // Blocks until the callback has set its rows, which also keeps `scan` and `put` alive for it.
  EXPECT_EQ(found.get_future().get(), expected);
  EXPECT_EQ(Table::Of(*table_).puts().FlushPutBuffers(), 0);
}

// Tablets of a stream whose messages are all too old needn't be asked. But what the client knows of
// them is as old as its cache.
TEST_P(ScannerTest, PassesOverOldMessages) {
  TableAttr stream;
  stream.set_isondreltable(true);
  CreateTable({"m"}, &stream);
  Put({{"a", "1"}, {"n", "2"}});
  RowConstraint recent;
  recent.set_mintimestamp(10);
  TabletCache& tablets = Table::Of(*table_).tablets();
  // Returns the keys found as one string, so "an" means that both tablets were read. The count of
  // requests starts anew with each scan.
  const auto scan = [&](bool shouldFlush = false) {
    cluster_->Log();
    Scanner scanner(table_.get(), {.constraint = recent, .shouldFlush = shouldFlush});
    Model found;
    EXPECT_EQ(Read(&scanner, &found), 0);
    string keys;
    for (const auto& [key, value] : found) keys += key;
    return keys;
  };
  TabletRef first, last;
  ASSERT_EQ(tablets.GetTabletEntry("a", &first), 0);
  ASSERT_EQ(tablets.GetTabletEntry("n", &last), 0);
  for (const TabletRef& tablet : {first, last}) {
    // Puts a changed copy into the cache and leaves the shared entry as it is.
    auto old = std::make_shared<TabletEntry>(*tablet);
    old->hasOndrelTimeRange_ = true;
    old->maxTime_ = 5;
    tablets.AddTabletEntry(old);
  }
  // The cache says that both tablets end at time 5, before the wanted 10, yet both are read: a
  // cached time isn't enough to pass over a tablet.
  EXPECT_EQ(scan(), "an");

  // Drops the cached entry and prepares the answer to the next lookup: the same tablet and range,
  // with `time` as its newest message.
  const auto tellNewest = [&](const TabletEntry& tablet, int64_t time) {
    tablets.InvalidateTabletEntry(tablet);
    TabletLookupResponse reply;
    reply.set_status(0);
    TabletDesc* const desc = reply.add_desc();
    tablet.fid_.CopyTo(desc->mutable_fid());
    desc->set_startkey(tablet.startKey_);
    desc->set_endkey(tablet.endKey_);
    desc->mutable_ondreltimerange()->set_maxts(time);
    cluster_->Inject({.program = DBServerProgramId,
                      .procedure = TabletLookupProc,
                      .body = reply.SerializeAsString()});
  };
  // A message of time 10 still belongs to the scan, so the tablet is passed over from 9 down.
  tellNewest(*first, 10);
  EXPECT_EQ(scan(), "an");
  tellNewest(*first, 9);
  EXPECT_EQ(scan(), "n");
  tablets.ClearTabletCache();
  // Looks up the first tablet before the answer is prepared, so that the lookup of the last one
  // gets it.
  ASSERT_EQ(tablets.GetTabletEntry("a", &first), 0);
  tellNewest(*last, 9);
  EXPECT_EQ(scan(), "a");  // and not from the beginning again
  // The one request is for the first tablet; the last is passed over without any.
  EXPECT_EQ(Requests(ScanProc), 1u);

  // A message that is still on its way is newer than what the server says.
  cluster_->Log();
  cluster_->Inject({.program = DBServerProgramId, .procedure = PutProc, .holdMs = 100});
  Put({{"o", "3"}}, {.shouldFlush = true});
  ASSERT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, PutProc));
  tellNewest(*last, 9);
  // The server's 9 alone would leave out "n" and "o". The put on its way makes the scan wait and
  // read the tablet.
  EXPECT_EQ(scan(true), "ano");
}

// The names end those of the tests, as in Faces/ScannerTest.ReadsAhead/Waits.
INSTANTIATE_TEST_SUITE_P(Faces, ScannerTest, testing::Values(Face::kWaits, Face::kCallsBack),
                         [](const auto& face) {
                           return face.param == Face::kWaits ? "Waits" : "CallsBack";
                         });

// A consumer's scan: new rows come at the end of the range.
TEST_F(ScansTest, FollowStreams) {
  struct Follower : ScanFollower {
    bool Wants(const FetchedRow&) override { return true; }
    int Decode(Arena* arena, FetchedRow* row) override {
      // Set before the error is returned, so "b" has a decoded part as well.
      row->decoded = arena->Allocate(1);
      return row->data[0] == 'b' ? EINVAL : 0;
    }
    // The key with a zero byte added is the smallest one after it, so no later row can be missed.
    string NextKey(const StringRef& key) override { return string(key.view()) + '\0'; }
  } follower;
  CreateTable();
  Put({{"a", "1"}, {"b", "2"}});
  Scanner scanner(table_.get(), {.follower = &follower, .consumerId = 5});
  std::vector<ScanBufferRef> retired;
  const FetchedRow* row;
  // Only looks at what has been fetched; a null row means that there is nothing yet.
  EXPECT_EQ(scanner.GetRowFromBuffer(&row, &retired), 0);
  EXPECT_EQ(row, nullptr);
  EXPECT_GT(scanner.FetchData(), 0u);
  // Finding nothing new doesn't end the scan. It is counted in emptyScans, and the position stays
  // for the row put below.
  EXPECT_EQ(scanner.FetchData(), 0u);
  EXPECT_EQ(scanner.LookAhead().emptyScans, 1);
  EXPECT_EQ(scanner.LookAhead().request.consumerid(), 5u);
  Put({{"c", "3"}});
  EXPECT_GT(scanner.FetchData(), 0u);
  for (const char* key : {"a", "b", "c"}) {
    // Looking doesn't consume the row; Advance() does. The row "b" is handed out too, with its
    // error in `err`.
    for (int i = 0; i < 2; ++i) {  // the row stays there
      EXPECT_EQ(scanner.GetRowFromBuffer(&row, &retired), 0);
      ASSERT_NE(row, nullptr);
      EXPECT_EQ(string(row->data, row->keyLength), key);
      EXPECT_NE(row->decoded, nullptr);
      EXPECT_EQ(row->err, *key == 'b' ? EINVAL : 0);
    }
    scanner.Advance();
  }
  // The first fetch brought "a" and "b", the second "c". Going on to "c" retired the first buffer,
  // while the second isn't retired yet.
  EXPECT_EQ(retired.size(), 1u);
  EXPECT_EQ(scanner.GetRowFromBuffer(&row, &retired), 0);
  EXPECT_EQ(row, nullptr);

  // Rows that came with those of other partitions.
  ScanResponse reply;
  // One row of three bytes: the key "d" and the value "xy".
  ScanRow* const told = reply.add_rows();
  told->set_keylength(1);
  told->add_values()->set_length(2);
  auto buffer = std::make_unique<ScanBuffer>();
  char* const bytes = buffer->arena()->Allocate(3);
  memcpy(bytes, "dxy", 3);
  EXPECT_GT(scanner.UpdateScanAheadBuffer(reply, std::move(buffer), {bytes, 3}), 0u);
  // The next fetch goes on after the row that was handed in. The length is given because the
  // literal would otherwise end at its zero byte.
  EXPECT_EQ(scanner.LookAhead().request.startkey(), string("d\0", 2));
  EXPECT_EQ(scanner.GetRowFromBuffer(&row, &retired), 0);
  ASSERT_NE(row, nullptr);
  EXPECT_EQ(row->rowLength, 2u);
}

}  // namespace
}  // namespace vexa::fs
