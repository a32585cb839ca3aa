// The tables of the local cluster, asked with bare frames whose rows are written by hand.
#include <gtest/gtest.h>

#include <cerrno>
#include <map>
#include <memory>
#include <random>

#include "fs/common/fid.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"

namespace vexa::test {
namespace {

using std::string;

constexpr int64_t kLatest = INT64_MAX;

string Little(uint64_t value, size_t size) { return {reinterpret_cast<const char*>(&value), size}; }

// One column with one value, in the row-column format.
string Value(const string& column, const string& value, int64_t time = kLatest) {
  return Little(column.size(), 2) + column + '\x90' + Little(static_cast<uint64_t>(time), 8) +
         Little(value.size(), 1) + value;
}
string DeletedColumn(const string& column, int64_t time = kLatest) {
  return Little(column.size(), 2) + column + '\x81' + Little(static_cast<uint64_t>(time), 8);
}
string Family(const string& columns) { return '\x84' + columns; }

// Families by id.
using Row = std::map<int, string>;

class TablesTest : public testing::Test {
 protected:
  TablesTest() : zuve_(cluster_.Port("zuve0")) {
    fs::zuve::ContainerRootLookupRequest request;
    fs::zuve::ContainerRootLookupResponse response;
    request.set_rootpath("vexa.cluster.root");
    EXPECT_EQ(zuve_.Ask(fs::ZuveProgramId, fs::zuve::ContainerRootLookupProc, request, &response),
              0);
    root_ = {static_cast<uint32_t>(response.container().containerid()), 16, 2};
  }

  // Asks the master of the container.
  template <typename Response, typename Request>
  int Ask(uint32_t container, int procedure, const Request& request, Response* response,
          const string& data = {}, string* replyData = nullptr,
          int program = fs::DBServerProgramId) {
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

  void Create(const string& name, bool json = false) {
    fs::TableCreateRequest request;
    fs::TableCreateResponse response;
    root_.CopyTo(request.mutable_parent());
    request.set_name(name);
    request.mutable_tattr()->set_json(json);
    ASSERT_EQ(Ask(root_.cid, fs::TableCreateProc, request, &response), 0);
    table_ = response.child();
    EXPECT_EQ(Ask(root_.cid, fs::TableCreateProc, request, &response), EEXIST);
  }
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
  fs::TabletDesc Lookup(const string& key) {
    fs::TabletLookupRequest request;
    fs::TabletLookupResponse response;
    table_.CopyTo(request.mutable_table());
    request.set_key(key);
    EXPECT_EQ(Ask(table_.cid, fs::TabletLookupProc, request, &response), 0);
    EXPECT_EQ(response.desc_size(), 1);
    return response.desc(0);
  }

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
  // The status of the call, or else of the row.
  int Put(const fs::FidMsg& tablet, const string& key, const Row& row) {
    fs::PutRequest request;
    fs::PutResponse response;
    string data;
    *request.mutable_tablet() = tablet;
    Describe(key, row, request.add_compressedrows(), &data);
    if (row.empty()) request.mutable_compressedrows(0)->set_isdelete(true);
    const int status = Ask(tablet.cid(), fs::PutProc, request, &response, data);
    return status != 0 ? status : response.row_status(0);
  }
  int Put(const string& key, const Row& row) { return Put(Lookup(key).fid(), key, row); }

  // The bytes of each family; the status of the row stands under -1.
  Row Get(const string& key, const fs::RowConstraint& constraint = {}) {
    fs::GetRequest request;
    fs::GetResponse response;
    string data;
    *request.mutable_tablet() = Lookup(key).fid();
    request.add_keys()->set_key(key);
    *request.mutable_keys(0)->mutable_constraint() = constraint;
    const int status = Ask(request.tablet().cid(), fs::GetProc, request, &response, {}, &data);
    if (status != 0) return {{-1, std::to_string(status)}};
    Row row;
    if (response.rows(0).row_status() != 0) {
      row[-1] = std::to_string(response.rows(0).row_status());
    }
    size_t at = response.rows(0).offset();
    for (const fs::FamilyValueIndex& value : response.rows(0).values()) {
      row[value.id()] = data.substr(at, value.length());
      at += value.length();
    }
    EXPECT_EQ(at, data.size());
    return row;
  }

  // All keys in the range, asked for in small pieces.
  std::vector<string> Keys(string start = "", const string& end = "") {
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
        for (const fs::FamilyValueIndex& value : row.values()) at += value.length();
      }
      EXPECT_EQ(at, data.size());
      if (!response.has_nextkey()) return keys;
      EXPECT_GT(response.nextkey(), start);
      start = response.nextkey();
    }
  }

  LocalCluster cluster_;
  RawClient zuve_;
  std::map<uint32_t, std::unique_ptr<RawClient>> servers_;
  fs::Fid root_, table_;
};

TEST_F(TablesTest, KeepRowsByColumnAndVersion) {
  Create("t");
  ASSERT_EQ(AddFamily("f", 3), 0);
  ASSERT_EQ(AddFamily("g"), 0);
  EXPECT_EQ(AddFamily("g"), EEXIST);
  const fs::ColumnFamilyScanResponse schema = Schema();
  ASSERT_EQ(schema.cfattrlist_size(), 2);
  const int f = schema.cfattrlist(0).schfamily().id(), g = schema.cfattrlist(1).schfamily().id();

  EXPECT_EQ(Put("row", {{f, Family(Value("a", "1", 10) + Value("b", "2", 20))},
                        {g, Family(Value("c", "3", 30))}}),
            0);
  EXPECT_EQ(Put("row", {{f, Family(Value("a", "4", 40))}}), 0);
  EXPECT_EQ(Put("row", {{99, Family(Value("a", "4"))}}), EINVAL);
  EXPECT_EQ(Get("row"), (Row{{f, Family(Value("a", "4", 40) + Value("b", "2", 20))},
                             {g, Family(Value("c", "3", 30))}}));
  EXPECT_EQ(Get("none"), Row());

  fs::RowConstraint constraint;
  constraint.add_qualifiers()->set_family(f);
  constraint.mutable_qualifiers(0)->add_qualifiers("a");
  constraint.set_maxtimestamp(39);
  EXPECT_EQ(Get("row", constraint), (Row{{f, Family(Value("a", "1", 10))}}));

  // Deletes concern what was there before them.
  EXPECT_EQ(Put("row", {{f, Family(DeletedColumn("a", 25) + DeletedColumn("b"))}}), 0);
  EXPECT_EQ(Get("row"), (Row{{f, Family(Value("a", "4", 40))}, {g, Family(Value("c", "3", 30))}}));
  EXPECT_EQ(Put("row", {}), 0);
  EXPECT_EQ(Get("row"), Row());
  EXPECT_EQ(Put("row", {{f, Family(Value("a", "5", 5))}}), 0);
  EXPECT_EQ(Get("row"), (Row{{f, Family(Value("a", "5", 5))}}));
  EXPECT_EQ(Put("row", {{f, "\x84\x01"}}), 0);
  EXPECT_EQ(Get("row"), (Row{{-1, std::to_string(EIO)}})) << "what was put can't be read";
}

TEST_F(TablesTest, TabletsSplitJoinAndMoveUnderTheirRows) {
  Create("t");
  ASSERT_EQ(AddFamily("f"), 0);
  const int f = Schema().cfattrlist(0).schfamily().id();
  std::mt19937 random(1);
  std::vector<string> keys;
  for (int i = 100; i < 400; ++i) {
    keys.push_back(std::to_string(i));
    ASSERT_EQ(Put(keys.back(), {{f, Family(Value("c", keys.back()))}}), 0);
  }
  const fs::FidMsg first = Lookup("").fid();
  cluster_.Order("split /t 200");
  EXPECT_EQ(Put(first, "250", {{f, Family(Value("c", "x"))}}), ERANGE);
  EXPECT_EQ(Lookup("200").startkey(), "200");
  EXPECT_EQ(Lookup("199").endkey(), "200");
  cluster_.Order("move /t 100");
  EXPECT_EQ(Put(first, "150", {{f, Family(Value("c", "x"))}}), ESTALE);
  for (int i = 0; i < 30; ++i) {
    const string key = keys[random() % keys.size()];
    const char* const orders[] = {"split /t ", "merge /t ", "move /t "};
    cluster_.Order(orders[random() % 3] + key);
    ASSERT_EQ(Keys(), keys) << i;
  }
  EXPECT_EQ(Keys("150", "153"), (std::vector<string>{"150", "151", "152"}));
  cluster_.Order("rows 34 1 1");
  EXPECT_EQ(Put("150", {{f, Family(Value("c", "x"))}}), 0);
  EXPECT_EQ(Put("150", {{f, Family(Value("c", "x"))}}), ERANGE);
  EXPECT_EQ(Schema().tablebasicstats().numrows(), keys.size());
}

}  // namespace
}  // namespace vexa::test
