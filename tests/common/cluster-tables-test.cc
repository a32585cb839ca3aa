// The tables of the local cluster, tested with plain frames whose rows are written by hand.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <map>
#include <memory>
#include <random>
#include <thread>

#include "fs/common/arena.h"
#include "fs/common/fid.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/server/db/ldb/spill.h"
#include "fs/server/db/ldb/spillwriter.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"

namespace vexa::test {
namespace {

using std::string;

// Tests tables by sending requests directly: Value, DeletedColumn and Family build rows as bytes,
// Describe packs them with lengths and a checksum, and the tests compare them with the bytes that
// come back. Client finds a container's server through zuve0 and keeps its connection. Its table
// helpers work on the table that Create stores, so Create comes first unless a test sets the table
// itself. Calls by key look up the tablet again, and so follow rows while tablets split, merge and
// move. Other tests cover conditional changes, filters, documents, snapshots and spill files.
constexpr int64_t kLatest = INT64_MAX;

// Takes the low bytes from the value's own memory, so it relies on a little-endian host and a size
// of at most 8. Little(300, 2) is 2C 01.
string Little(uint64_t value, size_t size) { return {reinterpret_cast<const char*>(&value), size}; }

// One column with one value, in the row-column format.
string Value(const string& column, const string& value, int64_t time = kLatest) {
  // The parts are the name's length, the name, a mark, the time, the value's length and the value.
  // Value("a", "1", 10) takes 2 + 1 + 1 + 8 + 1 + 1 = 14 bytes. The value's length has one byte,
  // so a value can't be longer than 255 bytes.
  return Little(column.size(), 2) + column + '\x90' + Little(static_cast<uint64_t>(time), 8) +
         Little(value.size(), 1) + value;
}
// A deletion has its own mark and ends after the time, with no value length or value.
string DeletedColumn(const string& column, int64_t time = kLatest) {
  return Little(column.size(), 2) + column + '\x81' + Little(static_cast<uint64_t>(time), 8);
}
// One mark stands before the whole family, so several columns are joined first and wrapped once.
string Family(const string& columns) { return '\x84' + columns; }

// Families by id.
using Row = std::map<int, string>;

// Works with one table, from one thread.
class Client {
 public:
  explicit Client(LocalCluster* cluster) : zuve_(cluster->Port("zuve0")) {
    fs::zuve::ContainerRootLookupRequest request;
    fs::zuve::ContainerRootLookupResponse response;
    request.set_rootpath("vexa.cluster.root");
    EXPECT_EQ(zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerRootLookupProc, request, &response),
              0);
    // The lookup gives just the container's id. The other two parts of the root's id are fixed.
    root_ = {static_cast<uint32_t>(response.container().containerid()), 16, 2};
  }

  // Sends the request to the container's master.
  template <typename Response, typename Request>
  int Ask(uint32_t container, int procedure, const Request& request, Response* response,
          const string& data = {}, string* replyData = nullptr,
          int program = fs::DBServerProgramId) {
    // The reference is to the map's own slot, so filling it below keeps the connection for later
    // calls. A container's server is looked up once per client, and thus must stay the same while
    // the client lives.
    std::unique_ptr<RawClient>& server = servers_[container];
    if (!server) {
      fs::zuve::ContainerLookupRequest lookup;
      fs::zuve::ContainerLookupResponse found;
      lookup.add_containerid(static_cast<int>(container));
      EXPECT_EQ(zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerLookupProc, lookup, &found), 0);
      server = std::make_unique<RawClient>(found.containers(0).mserver().ips(0).port());
    }
    return server->Ask(program, procedure, request, response, data, replyData);
  }

  // The table made here becomes the one that the other helpers use. A failed assertion leaves this
  // method but not the test that called it.
  void Create(const string& name, bool json = false) {
    fs::TableCreateRequest request;
    fs::TableCreateResponse response;
    root_.CopyTo(request.mutable_parent());
    request.set_name(name);
    request.mutable_tattr()->set_json(json);
    ASSERT_EQ(Ask(root_.cid, fs::TableCreateProc, request, &response), 0);
    // Must come before the second call, which writes into the same response.
    table_ = response.child();
    EXPECT_EQ(Ask(root_.cid, fs::TableCreateProc, request, &response), EEXIST);
  }
  // Returns the status unchecked, so that a test can also expect a failure such as EEXIST.
  int AddFamily(const string& name, int versions = 1) {
    fs::ColumnFamilyCreateRequest request;
    fs::ColumnFamilyCreateResponse response;
    table_.CopyTo(request.mutable_table());
    request.mutable_schfamily()->set_name(name);
    request.mutable_schfamily()->set_maxversions(versions);
    return Ask(table_.cid, fs::ColumnFamilyCreateProc, request, &response);
  }
  fs::ColumnFamilyScanResponse Schema() {
    fs::ColumnFamilyScanRequest request;
    fs::ColumnFamilyScanResponse response;
    table_.CopyTo(request.mutable_table());
    request.set_wantbasicstats(true);
    EXPECT_EQ(Ask(table_.cid, fs::ColumnFamilyScanProc, request, &response), 0);
    return response;
  }
  // Nothing is cached, so the answer reflects splits and moves made since the last call. An empty
  // key finds the first tablet.
  fs::TabletDesc Lookup(const string& key) {
    fs::TabletLookupRequest request;
    fs::TabletLookupResponse response;
    table_.CopyTo(request.mutable_table());
    request.set_key(key);
    EXPECT_EQ(Ask(table_.cid, fs::TabletLookupProc, request, &response), 0);
    EXPECT_EQ(response.desc_size(), 1);
    return response.desc(0);
  }

  // Appends the key and then the families, in order of their ids, to the data, and records their
  // lengths. The key "row" with one family of 15 bytes gives a key length of 3 and a payload
  // length of 18. The checksum covers this row's bytes and not what the data held before.
  static void Describe(const string& key, const Row& row, fs::CompressedRow* described,
                       string* data) {
    string bytes = key;
    for (const auto& [id, family] : row) {
      fs::FamilyValueIndex* const index = described->add_families();
      index->set_id(id);
      index->set_length(static_cast<uint32_t>(family.size()));
      bytes += family;
    }
    described->set_compressedkeylength(static_cast<uint32_t>(key.size()));
    described->set_payloadlength(static_cast<uint32_t>(bytes.size()));
    described->set_crc(fs::XorCrc32::Compute(bytes.data(), bytes.size()));
    *data += bytes;
  }
  // Returns the status of the call, or if that is 0, of the row.
  int Put(const fs::FidMsg& tablet, const string& key, const Row& row) {
    fs::PutRequest request;
    fs::PutResponse response;
    string data;
    *request.mutable_tablet() = tablet;
    Describe(key, row, request.add_compressedrows(), &data);
    // An empty row means that the whole row is deleted. Its payload is then just the key.
    if (row.empty()) request.mutable_compressedrows(0)->set_isdelete(true);
    const int status = Ask(tablet.cid(), fs::PutProc, request, &response, data);
    return status != 0 ? status : response.row_status(0);
  }
  int Put(const string& key, const Row& row) { return Put(Lookup(key).fid(), key, row); }

  // The bytes of each family; -1 has the status of the row.
  Row Get(const string& key, const fs::RowConstraint& constraint = {}) {
    fs::GetRequest request;
    fs::GetResponse response;
    string data;
    *request.mutable_tablet() = Lookup(key).fid();
    request.add_keys()->set_key(key);
    *request.mutable_keys(0)->mutable_constraint() = constraint;
    const int status = Ask(request.tablet().cid(), fs::GetProc, request, &response, {}, &data);
    // A failed call gives a row with nothing but -1 in it, while a failed row below may have
    // families beside its -1. A row that doesn't exist gives an empty map.
    if (status != 0) return {{-1, std::to_string(status)}};
    Row row;
    if (response.rows(0).row_status() != 0) {
      row[-1] = std::to_string(response.rows(0).row_status());
    }
    // The reply has lengths but no position for each family, so positions are found by adding up
    // from the row's offset.
    size_t at = response.rows(0).offset();
    for (const fs::FamilyValueIndex& value : response.rows(0).values()) {
      row[value.id()] = data.substr(at, value.length());
      at += value.length();
    }
    // The lengths must use up the data exactly, or bytes came back that no family accounts for.
    EXPECT_EQ(at, data.size());
    return row;
  }

  // All keys in the range, read with several small scans.
  std::vector<string> Keys(string start = "", const string& end = "") {
    // Each round looks up the tablet that holds the start key, since the next key may lie in
    // another tablet. The loop ends when a reply names no next key.
    std::vector<string> keys;
    while (true) {
      fs::ScanRequest request;
      fs::ScanResponse response;
      string data;
      *request.mutable_tablet() = Lookup(start).fid();
      request.set_startkey(start);
      request.set_endkey(end);
      request.set_bufsz(100);
      EXPECT_EQ(Ask(request.tablet().cid(), fs::ScanProc, request, &response, {}, &data), 0);
      size_t at = 0;
      for (const fs::ScanRow& row : response.rows()) {
        keys.push_back(data.substr(at, row.keylength()));
        at += row.keylength();
        // The values aren't wanted, but they lie between the keys and have to be stepped over.
        for (const fs::FamilyValueIndex& value : row.values()) at += value.length();
      }
      EXPECT_EQ(at, data.size());
      if (!response.has_nextkey()) return keys;
      // A next key that doesn't advance would have the same rows read again.
      EXPECT_GT(response.nextkey(), start);
      start = response.nextkey();
    }
  }

  RawClient zuve_;
  // Connections by container id, opened on first use by Ask. Code that uses an entry directly
  // needs an earlier Ask to that container.
  std::map<uint32_t, std::unique_ptr<RawClient>> servers_;
  // The threads and the snapshot test set table_ themselves instead of calling Create.
  fs::Fid root_, table_;
};

// Holds the cluster in a base class because bases are built before members, and Client's
// constructor already needs a running cluster.
struct Running {
  LocalCluster cluster_;
};

// The order of the bases matters: the cluster starts before the client connects, and the client's
// connections close before the cluster goes.
class TablesTest : public testing::Test, protected Running, protected Client {
 protected:
  TablesTest() : Client(&cluster_) {}
};

TEST_F(TablesTest, KeepRowsByColumnAndVersion) {
  Create("t");
  ASSERT_EQ(AddFamily("f", 3), 0);
  ASSERT_EQ(AddFamily("g"), 0);
  EXPECT_EQ(AddFamily("g"), EEXIST);
  const fs::ColumnFamilyScanResponse schema = Schema();
  ASSERT_EQ(schema.cfattrlist_size(), 2);
  // The ids are chosen by the server, so they are read from the schema, which lists the families
  // in the order they were added.
  const int f = schema.cfattrlist(0).schfamily().id(), g = schema.cfattrlist(1).schfamily().id();

  EXPECT_EQ(Put("row", {{f, Family(Value("a", "1", 10) + Value("b", "2", 20))},
                        {g, Family(Value("c", "3", 30))}}),
            0);
  // Adds a version at 40 beside the one at 10. A plain read shows just the newest version of a
  // column, but f keeps three, so the older one can still be found below.
  EXPECT_EQ(Put("row", {{f, Family(Value("a", "4", 40))}}), 0);
  // The family 99 was never added, so the row is refused.
  EXPECT_EQ(Put("row", {{99, Family(Value("a", "4"))}}), EINVAL);
  EXPECT_EQ(Get("row"), (Row{{f, Family(Value("a", "4", 40) + Value("b", "2", 20))},
                             {g, Family(Value("c", "3", 30))}}));
  EXPECT_EQ(Get("none"), Row());

  fs::RowConstraint constraint;
  constraint.add_qualifiers()->set_family(f);
  constraint.mutable_qualifiers(0)->add_qualifiers("a");
  // The limit itself is excluded: the cell at 40 is left out, and the one at 10 is found.
  constraint.set_maxtimestamp(40);
  EXPECT_EQ(Get("row", constraint), (Row{{f, Family(Value("a", "1", 10))}}));

  // Deletes only affect older cells.
  EXPECT_EQ(Put("row", {{f, Family(DeletedColumn("a", 25) + DeletedColumn("b"))}}), 0);
  EXPECT_EQ(Get("row"), (Row{{f, Family(Value("a", "4", 40))}, {g, Family(Value("c", "3", 30))}}));
  EXPECT_EQ(Put("row", {}), 0);
  EXPECT_EQ(Get("row"), Row());
  // A cell put after the row was deleted is visible even with a time as low as 5.
  EXPECT_EQ(Put("row", {{f, Family(Value("a", "5", 5))}}), 0);
  EXPECT_EQ(Get("row"), (Row{{f, Family(Value("a", "5", 5))}}));
  // The family's mark is followed by half of a two-byte name length. The checksum fits the bytes,
  // so the put succeeds and the damage shows when the row is read.
  EXPECT_EQ(Put("row", {{f, "\x84\x01"}}), 0);
  EXPECT_EQ(Get("row"), (Row{{-1, std::to_string(EIO)}})) << "what was put can't be read";
}

TEST_F(TablesTest, TabletsSplitJoinAndMoveUnderTheirRows) {
  Create("t");
  ASSERT_EQ(AddFamily("f"), 0);
  const int f = Schema().cfattrlist(0).schfamily().id();
  // The fixed seed gives the same series of orders in each run.
  std::mt19937 random(1);
  std::vector<string> keys;
  // The keys have three digits throughout, so their order as text is their order as numbers and
  // the list is already sorted as a scan returns it.
  for (int i = 100; i < 400; ++i) {
    keys.push_back(std::to_string(i));
    ASSERT_EQ(Put(keys.back(), {{f, Family(Value("c", keys.back()))}}), 0);
  }
  // This id is kept on purpose while the tablets change, to see how requests with an outdated id
  // are refused.
  const fs::FidMsg first = Lookup("").fid();
  cluster_.Order("split /t 200");
  // After the split the old tablet ends before "200". The key "250" lies outside it, which gives
  // ERANGE, while a tablet that has moved gives ESTALE below.
  EXPECT_EQ(Put(first, "250", {{f, Family(Value("c", "x"))}}), ERANGE);
  // A tablet includes its start key and excludes its end key: "200" starts the second one, and
  // "199" is still in the first.
  EXPECT_EQ(Lookup("200").startkey(), "200");
  EXPECT_EQ(Lookup("199").endkey(), "200");
  cluster_.Order("move /t 100");
  EXPECT_EQ(Put(first, "150", {{f, Family(Value("c", "x"))}}), ESTALE);
  for (int i = 0; i < 30; ++i) {
    const string key = keys[random() % keys.size()];
    const char* const orders[] = {"split /t ", "merge /t ", "move /t "};
    cluster_.Order(orders[random() % 3] + key);
    // Compares the full list after every order, so a row that is lost, doubled or out of order
    // shows in the round that caused it.
    ASSERT_EQ(Keys(), keys) << i;
  }
  // The end key isn't part of the range, so "153" is missing.
  EXPECT_EQ(Keys("150", "153"), (std::vector<string>{"150", "151", "152"}));
  // A request that is held back is applied after the next one, even on the same connection.
  cluster_.Inject({.program = fs::DBServerProgramId, .procedure = fs::PutProc, .holdMs = 20});
  const fs::FidMsg tablet = Lookup("150").fid();
  uint32_t ids[2];
  for (const int i : {0, 1}) {
    fs::PutRequest request;
    string data;
    *request.mutable_tablet() = tablet;
    Describe("150", {{f, Family(Value("c", i == 0 ? "held" : "next"))}},
             request.add_compressedrows(), &data);
    // Sends without waiting, which Ask can't do. The connection exists because the scan from "150"
    // above went to the same container.
    ids[i] = servers_[tablet.cid()]->Send(fs::DBServerProgramId, fs::PutProc,
                                          request.SerializeAsString(), data);
  }
  // The replies come in the opposite order to the requests: the second request is answered while
  // the first is held.
  for (const int i : {1, 0}) {
    RawClient::Reply reply;
    ASSERT_TRUE(servers_[tablet.cid()]->Receive(&reply));
    EXPECT_EQ(reply.callId, ids[i]);
  }
  // The held request is applied last, so its value is the one that stays.
  EXPECT_NE(Get("150")[f].find("held"), string::npos);
  // After this order one put still succeeds and the next fails with ERANGE, which is 34 on Linux.
  cluster_.Order("rows 34 1 1");
  EXPECT_EQ(Put("150", {{f, Family(Value("c", "x"))}}), 0);
  EXPECT_EQ(Put("150", {{f, Family(Value("c", "x"))}}), ERANGE);
  // The puts since the start went to keys that were there already, so the number of rows is
  // unchanged.
  EXPECT_EQ(Schema().tablebasicstats().numrows(), keys.size());
}

TEST_F(TablesTest, ManyThreadsWhileTabletsChange) {
  Create("t");
  ASSERT_EQ(AddFamily("f"), 0);
  const int f = Schema().cfattrlist(0).schfamily().id();
  // Counts the threads that are still at work. The main thread keeps changing tablets until it
  // reaches 0.
  std::atomic<int> working{4};
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    // Each thread gets a client of its own, as Client works from one thread only. The shared
    // pointer captured by the lambda keeps it alive after this round of the loop.
    const auto owned = std::make_shared<Client>(&cluster_);
    owned->table_ = table_;
    // The thread's number and client are copied because they change or end with the round. The
    // rest can be captured by reference, since the threads are joined before this function
    // returns.
    threads.emplace_back([&, t, owned] {
      Client& client = *owned;
      std::mt19937 random(static_cast<unsigned>(t));
      std::map<string, Row> model;
      // The suffix keeps the threads' keys apart: "7.2" belongs to thread 2 alone. So each model
      // can say exactly what its thread's rows must hold.
      const string mine = std::to_string(t);
      for (int i = 0; i < 1000; ++i) {
        const string key = std::to_string(random() % 50) + "." + mine;
        Row row;
        // About one step in four leaves the row empty, which deletes it. The time grows with the
        // step, so a later put is newer than an earlier one.
        if (random() % 4 != 0) row[f] = Family(Value("c", std::to_string(i), i + 1));
        int status;
        // A tablet may change between the lookup and the put. Put by key looks the tablet up
        // again, so trying again reaches the new one.
        while ((status = client.Put(key, row)) == ERANGE || status == ESTALE) {
        }
        EXPECT_EQ(status, 0);
        if (row.empty()) {
          model.erase(key);
        } else {
          model[key] = row;
        }
      }
      for (int i = 0; i < 50; ++i) {
        const string key = std::to_string(i) + "." + mine;
        Row row;
        // A read can meet a changing tablet too, and is repeated until no status is reported.
        do {
          row = client.Get(key);
        } while (row.contains(-1));
        // For a key that was deleted or never put, the model gives an empty row, which is also
        // what Get returns for a missing one.
        EXPECT_EQ(row, model[key]) << key;
      }
      --working;
    });
  }
  std::mt19937 random(7);
  while (working > 0) {
    // Splits are listed twice, so half of the orders are splits and a quarter are merges.
    const char* const orders[] = {"split /t ", "split /t ", "merge /t ", "move /t "};
    cluster_.Order(orders[random() % 4] + std::to_string(random() % 50));
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(TablesTest, ChangeRowsByWhatIsInThem) {
  Create("t");
  ASSERT_EQ(AddFamily("f"), 0);
  const int f = Schema().cfattrlist(0).schfamily().id();
  // Nothing splits or moves tablets in this test, so one id serves throughout.
  const fs::FidMsg tablet = Lookup("").fid();

  fs::IncrementRequest increment;
  fs::IncrementResponse incremented;
  *increment.mutable_tablet() = tablet;
  increment.set_key("row");
  increment.mutable_constraint()->add_qualifiers()->set_family(f);
  increment.mutable_constraint()->mutable_qualifiers(0)->add_qualifiers("n");
  increment.add_amount(-5);
  // The cell doesn't exist yet and counts as 0, so two calls with -5 give -10.
  EXPECT_EQ(Ask(tablet.cid(), fs::IncrementProc, increment, &incremented), 0);
  EXPECT_EQ(Ask(tablet.cid(), fs::IncrementProc, increment, &incremented), 0);
  EXPECT_EQ(incremented.cells(0).newvalue(), -10);

  fs::AppendRequest append;
  fs::AppendResponse appended;
  *append.mutable_tablet() = tablet;
  append.set_key("row");
  // Asks for the new value in the reply, which is compared after the second append: "ab" twice is
  // "abab".
  append.set_needresults(true);
  append.mutable_constraint()->add_qualifiers()->set_family(f);
  append.mutable_constraint()->mutable_qualifiers(0)->add_qualifiers("text");
  append.add_values("ab");
  EXPECT_EQ(Ask(tablet.cid(), fs::AppendProc, append, &appended), 0);
  EXPECT_EQ(Ask(tablet.cid(), fs::AppendProc, append, &appended), 0);
  EXPECT_EQ(appended.newvalues(0), "abab");
  EXPECT_EQ(Ask(tablet.cid(), fs::IncrementProc, increment, &incremented), 0);
  *increment.mutable_constraint() = append.constraint();
  // The same increment now points at the column "text". The call itself succeeds, and the refusal
  // is in the cell's status.
  EXPECT_EQ(Ask(tablet.cid(), fs::IncrementProc, increment, &incremented), 0);
  EXPECT_EQ(incremented.cells(0).status(), EINVAL) << "no counter";

  fs::CheckAndPutRequest put;
  fs::CheckAndPutResponse answer;
  *put.mutable_tablet() = tablet;
  put.set_key("row");
  put.set_family(f);
  put.set_qualifier("text");
  put.set_putdata(Family(Value("text", "new", 7)));
  put.add_putfamilies()->set_id(f);
  put.mutable_putfamilies(0)->set_length(static_cast<uint32_t>(put.putdata().size()));
  // The checksum covers the key followed by the families, the same bytes that Describe would use.
  const string all = put.key() + put.putdata();
  put.set_putcrc(fs::XorCrc32::Compute(all.data(), all.size()));
  // No expected value is set, which asks for the cell to be absent. It exists, so the put isn't
  // carried out, though the call returns 0.
  EXPECT_EQ(Ask(tablet.cid(), fs::CheckAndPutProc, put, &answer), 0);
  EXPECT_FALSE(answer.executedput()) << "the cell is there";
  put.set_value("abab");
  EXPECT_EQ(Ask(tablet.cid(), fs::CheckAndPutProc, put, &answer), 0);
  EXPECT_TRUE(answer.executedput());

  // Updates with a condition on a value, which is sent after the row.
  const auto update = [&](const string& expected) {
    fs::UpdateAndGetRequest request;
    fs::UpdateAndGetResponse response;
    *request.mutable_tablet() = tablet;
    auto* const row = request.add_rows();
    string data;
    Describe("row", {{f, Family(Value("done", "1"))}}, row->add_mutations(), &data);
    fs::SingleColumnValueFilterProto column;
    column.set_columnfamily("f");
    column.set_columnqualifier("text");
    // A row without the column must not pass the condition.
    column.set_filterifmissing(true);
    column.mutable_filtercomparator()->set_compareop(fs::EQUAL);
    column.mutable_filtercomparator()->mutable_comparator()->set_name("05f39865");
    fs::BinaryComparatorProto value;
    value.set_comparable(expected);
    column.mutable_filtercomparator()->mutable_comparator()->set_serializedcomparator(
        value.SerializeAsString());
    fs::FilterMsg filter;
    filter.set_id("3d83d73d");
    filter.set_serializedstate(column.SerializeAsString());
    // The filter's bytes follow the row's in the same data, and this length tells them apart. The
    // row's own length and checksum, set by Describe, don't include the filter.
    row->set_filtermsglength(static_cast<uint32_t>(filter.ByteSizeLong()));
    data += filter.SerializeAsString();
    EXPECT_EQ(Ask(tablet.cid(), fs::UpdateAndGetProc, request, &response, data), 0);
    return response.rows(0).condition_status() == 1;
  };
  // "new" was put with the time 7, so the appended "abab" is still the newest value and the
  // condition compares with that.
  EXPECT_TRUE(update("abab")) << "the one put with an older time isn't the newest";
  EXPECT_FALSE(update("new"));
}

TEST_F(TablesTest, FiltersTakeRowsAndCells) {
  Create("t");
  ASSERT_EQ(AddFamily("f"), 0);
  const int f = Schema().cfattrlist(0).schfamily().id();
  for (const string row : {"a1", "a2", "b1", "b2"}) {
    ASSERT_EQ(
        Put(row, {{f, Family(Value("c1", "x", 1) + Value("c2", row, 2) + Value("d", "", 3))}}), 0);
  }
  // Takes any of the filter messages, and wraps its serialized bytes together with the id of its
  // kind.
  const auto message = [](const string& id, const auto& state) {
    fs::FilterMsg filter;
    filter.set_id(id);
    filter.set_serializedstate(state.SerializeAsString());
    return filter;
  };
  // Returns the rows, each with the number of bytes in its cells.
  const auto scan = [&](const fs::FilterMsg& filter) {
    fs::ScanRequest request;
    fs::ScanResponse response;
    string data, found;
    *request.mutable_tablet() = Lookup("").fid();
    *request.mutable_filter() = filter;
    EXPECT_EQ(Ask(request.tablet().cid(), fs::ScanProc, request, &response, {}, &data), 0);
    // The table has one family, so a row's data is its key followed by a single value.
    for (size_t at = 0; const fs::ScanRow& row : response.rows()) {
      const string cells = data.substr(at + row.keylength(), row.values(0).length());
      found += data.substr(at, row.keylength()) + ":";
      for (const char* column : {"c1", "c2", "d"}) {
        // The name is searched for together with its two-byte length, which keeps a short name
        // like "d" from matching other bytes. The result reads "a1:c1c2d ", with the names of the
        // columns that were found.
        if (cells.find(Little(strlen(column), 2) + column) != string::npos) found += column;
      }
      found += " ";
      at += row.keylength() + row.values(0).length();
    }
    return found;
  };
  fs::PrefixFilterProto prefix;
  prefix.set_prefix("a");
  const fs::FilterMsg onlyA = message("e560ec58", prefix);
  EXPECT_EQ(scan(onlyA), "a1:c1c2d a2:c1c2d ");
  fs::PageFilterProto page;
  page.set_pagesize(3);
  // Three of the four rows fit in the page, so "b2" is missing.
  EXPECT_EQ(scan(message("36affe15", page)), "a1:c1c2d a2:c1c2d b1:c1c2d ");
  fs::ColumnPrefixFilterProto column;
  column.set_prefix("c");
  const fs::FilterMsg onlyC = message("9c81c84e", column);
  fs::ColumnPaginationFilterProto second;
  // Skips one column and takes one. Behind the column prefix filter, which leaves c1 and c2, that
  // is c2.
  second.set_limit(1);
  second.set_offset(1);
  fs::FilterListProto list;
  list.set_operator_(fs::FilterListProto::MUST_PASS_ALL);
  *list.add_filters() = onlyA;
  *list.add_filters() = onlyC;
  *list.add_filters() = message("8285f556", second);
  EXPECT_EQ(scan(message("a42ebf64", list)), "a1:c2 a2:c2 ");
  list.set_operator_(fs::FilterListProto::MUST_PASS_ONE);
  // Now one filter is enough. The rows with "a" pass whole through the first filter, and in the
  // others c1 and c2 pass through the column prefix while d has no filter that takes it.
  EXPECT_EQ(scan(message("a42ebf64", list)), "a1:c1c2d a2:c1c2d b1:c1c2 b2:c1c2 ");
  fs::SkipFilterProto skip;
  *skip.mutable_filter() = onlyC;
  // A row is dropped entirely when one of its cells is refused. Every row here has a "d", so
  // nothing is left.
  EXPECT_EQ(scan(message("f3df8d05", skip)), "");
}

TEST_F(TablesTest, DocumentsAreMerged) {
  Create("t", true);
  // A JSON table has a family from the start, so none is added.
  const int id = Schema().cfattrlist(0).schfamily().id();
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  // The encoder hands over its output through this callback, with the string to extend as the
  // untyped pointer.
  const auto append = [](void* out, const uint8_t* bytes, size_t length) {
    static_cast<string*>(out)->append(reinterpret_cast<const char*>(bytes), length);
  };
  const auto encode = [&](const std::map<string, int64_t>& fields, bool replaces) {
    fs::Document* const document = fs::Document::Alloc(&arena, true, false);
    for (const auto& [name, value] : fields) document->set(name, value);
    // With its delete time reset, the document is merged into the stored one. If the time is kept,
    // it replaces what was there.
    if (!replaces) document->Times().ResetDeleteTime();
    string bytes;
    fs::RowColEncoder encoder;
    encoder.Init(append, &bytes, 0, false, true, false, nullptr);
    encoder.SetJsonDoc(document);
    EXPECT_GT(encoder.JsonDocGetSerializedSize(), 0u);
    EXPECT_EQ(encoder.SerializeJsonDoc(nullptr), 0);
    return bytes;
  };
  const auto get = [&](std::vector<string> wanted = {}) {
    fs::RowConstraint constraint;
    if (!wanted.empty()) constraint.add_qualifiers()->set_family(id);
    for (const string& field : wanted) constraint.mutable_qualifiers(0)->add_qualifiers(field);
    const Row row = Get("row", constraint);
    fs::Document* document = nullptr;
    // Tells a missing row apart from a document without fields, which would give an empty text.
    if (!row.contains(id)) return string("none");
    EXPECT_EQ(fs::DecodeJsonDocFromBuffer(&arena, row.at(id).data(),
                                          static_cast<uint32_t>(row.at(id).size()), true, nullptr,
                                          nullptr, 0, &document),
              0);
    string text;
    for (const fs::DocKeyValue* const field : *document) {
      if (!field) continue;
      text += string(field->Key().view()) + std::to_string(field->GetValue()->INT64Value()) + " ";
    }
    return text;
  };
  EXPECT_EQ(Put("row", {{id, encode({{"a", 1}, {"b", 2}}, true)}}), 0);
  EXPECT_EQ(Put("row", {{id, encode({{"b", 3}, {"c", 4}}, false)}}), 0);
  // The second document changes b, adds c and leaves a as it was.
  EXPECT_EQ(get(), "a1 b3 c4 ");
  EXPECT_EQ(get({"a", "c"}), "a1 c4 ");
  EXPECT_EQ(Put("row", {{id, encode({{"d", 5}}, true)}}), 0);
  // The last document replaces the others, so a, b and c are gone.
  EXPECT_EQ(get(), "d5 ");

  const auto update = [&](int64_t expected) {
    fs::ConditionFilterProto condition;
    condition.set_familyid(id);
    condition.set_fieldpath("d");
    condition.mutable_filtercomparator()->set_compareop(fs::EQUAL);
    condition.mutable_filtercomparator()->mutable_comparator()->set_name("45a94888");
    fs::BinaryComparatorProto value;
    // The number to compare with is sent as a small document that has it in the field "X".
    value.set_comparable(encode({{"X", expected}}, true));
    condition.mutable_filtercomparator()->mutable_comparator()->set_serializedcomparator(
        value.SerializeAsString());
    fs::FilterMsg filter;
    filter.set_id("8cbdcd12");
    filter.set_serializedstate(condition.SerializeAsString());
    fs::UpdateAndGetRequest request;
    fs::UpdateAndGetResponse response;
    *request.mutable_tablet() = Lookup("").fid();
    auto* const row = request.add_rows();
    string data;
    Describe("row", {{id, encode({{"d", expected + 1}}, false)}}, row->add_mutations(), &data);
    row->set_filtermsglength(static_cast<uint32_t>(filter.ByteSizeLong()));
    data += filter.SerializeAsString();
    // Here the payload's length and checksum cover the filter as well, so the values that Describe
    // set for the row alone are replaced once the filter is appended.
    row->mutable_mutations(0)->set_payloadlength(static_cast<uint32_t>(data.size()));
    row->mutable_mutations(0)->set_crc(fs::XorCrc32::Compute(data.data(), data.size()));
    EXPECT_EQ(Ask(request.tablet().cid(), fs::JsonUpdateAndGetProc, request, &response, data), 0);
    // In this call 0 means that the condition held, while UpdateAndGet above reports that with 1.
    return response.rows(0).condition_status() == 0;
  };
  // The first update finds 5 and stores 6. The same condition then fails, and d stays 6.
  EXPECT_TRUE(update(5));
  EXPECT_FALSE(update(5));
  EXPECT_EQ(get(), "d6 ");
  EXPECT_EQ(Put("row", {}), 0);
  EXPECT_EQ(get(), "none");
}

TEST_F(TablesTest, SnapshotsKeepTheirRows) {
  Create("t");
  ASSERT_EQ(AddFamily("f"), 0);
  const int f = Schema().cfattrlist(0).schfamily().id();
  const Row before = {{f, Family(Value("c", "1", 1))}};
  ASSERT_EQ(Put("row", before), 0);
  fs::SnapVolumeV2Request request;
  fs::SnapVolumeResponse response;
  request.set_rwrootcid(root_.cid);
  request.set_snapname("s");
  ASSERT_EQ(Ask(root_.cid, fs::SnapVolumeV2Proc, request, &response, {}, nullptr,
                fs::FileServerProgramId),
            0);
  // Written after the snapshot, so it must not show when the row is read through the snapshot.
  ASSERT_EQ(Put("row", {{f, Family(Value("c", "2", 2))}}), 0);

  fs::Fid at = root_;
  // Walks in two steps, because each request goes to the container of the directory it starts
  // from. The second step starts inside the snapshot, at the node that the first one found.
  for (const std::vector<string>& names : {std::vector<string>{".snapshot", "s"}, {"t"}}) {
    fs::PathWalkPlusRequest walk;
    fs::PathWalkPlusResponse walked;
    at.CopyTo(walk.mutable_parent());
    for (const string& name : names) walk.add_pathcomponents(name);
    ASSERT_EQ(
        Ask(at.cid, fs::PathWalkPlusProc, walk, &walked, {}, nullptr, fs::FileServerProgramId), 0);
    at = walked.presult().rbegin()->node();
  }
  // From here on the helpers read the snapshot's table instead of the original.
  table_ = at;
  const fs::TabletDesc tablet = Lookup("row");
  // The tablet in the snapshot names two different containers. Reading it gives the old row, and
  // writing to it fails with EROFS.
  EXPECT_NE(tablet.rwcid(), tablet.fid().cid());
  EXPECT_EQ(Get("row"), before);
  EXPECT_EQ(Put("row", before), EROFS);
}

// A sorted block of the keys "k1" and "k2", or of one key.
string Block(const std::vector<std::pair<string, string>>& entries) {
  string block, last;
  for (const auto& [key, value] : entries) {
    // Each key after the first takes one byte from the key before it, so the keys must share their
    // first letter. "k2" after "k1" is stored as just "2".
    const size_t shared = last.empty() ? 0 : 1;
    block += Little(shared, 1) + Little(key.size() - shared, 1) + Little(value.size(), 1) +
             key.substr(shared) + value;
    last = key;
  }
  // Ends like a LevelDB block with one restart point: its offset, 0, and then the number of
  // restart points, 1.
  return block + Little(0, 4) + Little(1, 4);
}

TEST_F(TablesTest, TakeOverSpillFiles) {
  Create("t");
  ASSERT_EQ(AddFamily("f"), 0);
  const int f = Schema().cfattrlist(0).schfamily().id();
  const string inlined = Family(Value("c", "in", 1)), outside = Family(Value("c", "out", 2));
  const auto entry = [&](bool isInlined, const string& value) {
    // An inlined value sets bit 31 beside the family's id, puts its size above bit 10 of the first
    // word, and follows the entry. For 16 bytes the first word is 1 + 16 * 1024 = 16385. Other
    // values give just their length and lie in the family's part of the file.
    return Little(1 | (isInlined ? value.size() << 10 : 0), 4) +
           Little(static_cast<uint64_t>(f) | uint64_t{isInlined} << 31, 4) + Little(0, 4) +
           Little(value.size(), 4) + (isInlined ? value : "");
  };
  const string keys = Block({{"k1", entry(true, inlined)}, {"k2", entry(false, outside)}});
  // The index has one entry, whose key "l" sorts after "k1" and "k2". It holds the offset and the
  // length of the block of keys.
  const string index = Block({{"l", Little(0, 4) + Little(keys.size(), 4)}});
  fs::SpillMapEntry map;
  // With every bit set, the bloom filter rules out no key, so lookups go on to the index.
  map.set_bloom(string(1000, '\xff'));
  map.set_bloombitsperkey(10);
  // The index starts after three fields of 4 bytes: the mark, the length of the index and the size
  // of the map.
  map.set_keyidxoffset(12);
  map.set_ldbidxlength(static_cast<uint32_t>(index.size()));
  // Counts both the index and the keys, which follow each other in the file.
  map.set_keyidxlength(static_cast<uint32_t>(index.size() + keys.size()));
  map.set_keyidxfmtversion(2);
  map.add_families()->set_id(f);
  // The family's values start at the second block of 8192 bytes, where the file is padded to
  // below.
  map.mutable_families(0)->set_offset(8192);
  map.mutable_families(0)->set_length(static_cast<uint32_t>(outside.size()));

  const auto import = [&](const string& mark, string* splitKey = nullptr) {
    fs::CreateDanglingWithTimeoutRequest create;
    fs::CreateDanglingWithTimeoutResponse created;
    create.set_cid(root_.cid);
    create.mutable_sattr()->set_chunksize(0);
    EXPECT_EQ(Ask(root_.cid, fs::CreateDanglingWithTimeoutProc, create, &created, {}, nullptr,
                  fs::FileServerProgramId),
              0);
    string bytes = mark + Little(map.keyidxlength(), 4) + Little(map.ByteSizeLong() << 8, 4) +
                   index + keys + map.SerializeAsString();
    // Fills up the first block, so that the outside value lands at the family's offset.
    bytes.resize(8192);
    bytes += outside;
    fs::WriteFileRequest write;
    fs::WriteFileResponse written;
    *write.mutable_fid() = created.child();
    write.set_count(static_cast<uint32_t>(bytes.size()));
    write.set_isremote(true);
    // Each block has its own length and checksum. The second block is short, as it holds just the
    // outside value.
    for (const size_t at : {0, 8192}) {
      const string block = bytes.substr(at, 8192);
      fs::WriteRequestBlockInfo* const info = write.add_blockinfo();
      info->set_length(static_cast<uint32_t>(block.size()));
      info->set_crc(fs::XorCrc32::Compute(block.data(), block.size()));
    }
    EXPECT_EQ(Ask(root_.cid, fs::FileWriteMCProc, write, &written, bytes, nullptr,
                  fs::FileServerProgramId),
              0);
    fs::ImportSegmentRequest request;
    fs::ImportSegmentResponse response;
    *request.mutable_tablet() = Lookup("k1").fid();
    fs::ImportSegment* const segment = request.add_segments();
    *segment->mutable_smentry() = map;
    *segment->mutable_smentry()->mutable_fid() = created.child();
    // The range includes its end here: "k2" is the last key in the file.
    segment->set_startkey("k1");
    segment->set_endkey("k2");
    for (int i = 0; i < 2; ++i) {  // the second time as after a lost reply
      EXPECT_EQ(Ask(request.tablet().cid(), fs::ImportSegmentProc, request, &response), 0);
    }
    if (splitKey) *splitKey = response.segments(0).splitkey();
    return response.segments(0).status();
  };
  EXPECT_EQ(import("SPIL"), 0);
  EXPECT_EQ(Get("k1"), (Row{{f, inlined}}));
  EXPECT_EQ(Get("k2"), (Row{{f, outside}}));
  EXPECT_EQ(import("spil"), EINVAL);
  // The bad mark was refused in both rounds of the import, which makes two complaints.
  EXPECT_EQ(cluster_.Order("complaints").size(), 2u);
  cluster_.Order("split /t k2");
  string splitKey;
  // The tablet of "k1" now ends at "k2", so the file reaches beyond it. The reply names the key at
  // which the file has to be split.
  EXPECT_EQ(import("SPIL", &splitKey), EBADFD);
  EXPECT_EQ(splitKey, "k2");
}

// The library's writer makes the files, and the cluster's own reader reads them.
TEST_F(TablesTest, ReadTheSpillFilesOfBulkLoads) {
  Create("t");
  for (const char* name : {"f", "g", "h"}) ASSERT_EQ(AddFamily(name), 0);
  std::vector<fs::SpillFamily> families;
  for (int i = 0; i < 3; ++i) {
    // Only the second family gets the flag, so that both settings are written.
    families.push_back({static_cast<int>(Schema().cfattrlist(i).schfamily().id()), i == 1});
  }
  for (const bool isSortedBucket : {false, true}) {
    fs::Spill spill(families, false);
    std::map<string, Row> rows;
    std::mt19937 random(1);
    for (int i = 0; i < 2000; ++i) {
      char key[16];
      // The zeros in front keep the keys sorted as text in the order they are added. The first
      // letter differs between the two rounds, so their rows don't mix.
      snprintf(key, sizeof key, "%c%05d", isSortedBucket ? 's' : 'k', i);
      spill.StartRow(key);
      Row& row = rows[key];
      for (const fs::SpillFamily& f : families) {
        // About a quarter of the values are left out, so rows lack some of their families.
        if (random() % 4 == 0) continue;
        // Mixes short values with longer ones. The largest is 250 bytes, which still fits the
        // one-byte length in Value.
        const size_t size = 1 + random() % (random() % 2 ? 20 : 250);
        const string value = Family(Value("c", string(size, static_cast<char>('a' + i % 26)), 1));
        EXPECT_EQ(spill.AddData(f.id, value, {1, 1}, nullptr), 0);
        // A family can be given once per row, and an id that isn't among the spill's families is
        // refused below.
        EXPECT_EQ(spill.AddData(f.id, value, {1, 1}, nullptr), EINVAL);
        row[f.id] = value;
      }
      EXPECT_EQ(spill.AddData(12345, "value", {}, nullptr), EINVAL);
      spill.FinishRow({});
      // A row that got no values isn't expected in the table, so the map can end up with fewer
      // than 2000 rows.
      if (row.empty()) rows.erase(key);
    }

    fs::CreateDanglingWithTimeoutRequest create;
    fs::CreateDanglingWithTimeoutResponse created;
    create.set_cid(root_.cid);
    create.mutable_sattr()->set_chunksize(0);
    ASSERT_EQ(Ask(root_.cid, fs::CreateDanglingWithTimeoutProc, create, &created, {}, nullptr,
                  fs::FileServerProgramId),
              0);
    fs::SpillWriter writer(spill, isSortedBucket, "load");
    // The writer needs the file's id before its regions are collected and the map entry is read.
    ASSERT_EQ(writer.UpdateSpillFid(created.child()), 0);
    string bytes;
    for (const auto regions : {writer.families(), writer.index()}) {
      for (const fs::SpillWriteRegion& region : regions) {
        // Regions carry their own offsets, so the buffer grows to the end of the farthest one and
        // is filled in place.
        bytes.resize(std::max<size_t>(bytes.size(), region.offset + region.len));
        size_t at = region.offset;
        for (const iovec& v : region.iovs) {
          memcpy(&bytes[at], v.iov_base, v.iov_len);
          at += v.iov_len;
        }
        // The pieces of a region must add up to the length it states.
        EXPECT_EQ(at, region.offset + region.len);
      }
    }
    // Writes the file in parts of 64 KiB, each with its offset and a checksum for every 8 KiB.
    for (size_t at = 0; at < bytes.size(); at += 65536) {
      const string part = bytes.substr(at, 65536);
      fs::WriteFileRequest write;
      fs::WriteFileResponse written;
      *write.mutable_fid() = created.child();
      write.set_offset(at);
      write.set_count(static_cast<uint32_t>(part.size()));
      write.set_isremote(true);
      for (size_t i = 0; i < part.size(); i += 8192) {
        const string block = part.substr(i, 8192);
        fs::WriteRequestBlockInfo* const info = write.add_blockinfo();
        info->set_length(static_cast<uint32_t>(block.size()));
        info->set_crc(fs::XorCrc32::Compute(block.data(), block.size()));
      }
      ASSERT_EQ(Ask(root_.cid, fs::FileWriteMCProc, write, &written, part, nullptr,
                    fs::FileServerProgramId),
                0);
    }

    // The table has a single tablet, so this one holds the keys of both rounds.
    const fs::FidMsg tablet = Lookup("k").fid();
    const string &first = rows.begin()->first, &last = rows.rbegin()->first;
    if (isSortedBucket) {  // the server reads the map entry from the file
      fs::ImportBucketRequest request;
      fs::ImportBucketResponse response;
      *request.mutable_tablet() = tablet;
      *request.mutable_bucketfid() = created.child();
      request.set_startkey(first);
      request.set_endkey(last);
      ASSERT_EQ(Ask(tablet.cid(), fs::ImportBucketProc, request, &response), 0);
    } else {
      fs::ImportSegmentRequest request;
      fs::ImportSegmentResponse response;
      *request.mutable_tablet() = tablet;
      fs::ImportSegment* const segment = request.add_segments();
      *segment->mutable_smentry() = writer.GetSpillMapEntry(1);
      segment->set_startkey(first);
      segment->set_endkey(last);
      ASSERT_EQ(Ask(tablet.cid(), fs::ImportSegmentProc, request, &response), 0);
      // The call can succeed while the segment is refused, so the segment's own status is checked
      // too.
      ASSERT_EQ(response.segments(0).status(), 0);
    }
    // Samples 55 rows, from 0 to 1998 in steps of 37. The remainder keeps the position inside the
    // map when empty rows were left out.
    for (int i = 0; i < 2000; i += 37) {
      const auto row = std::next(rows.begin(), i % static_cast<int>(rows.size()));
      EXPECT_EQ(Get(row->first), row->second) << row->first;
    }
  }
}

}  // namespace
}  // namespace vexa::test
