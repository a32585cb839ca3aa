// Replicas and upstreams through the C table API.

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <future>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/vdb.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/tabletest.h"

namespace vexa::db {
namespace {

using std::string;

// Joins the columns in the order in which the descriptor lists them: a whole family as "b", a
// single qualifier as "a:1", so both together give "a:1 b". A descriptor without columns gives an
// empty text.
string Printed(hb_repl_desc_t desc) {
  hb_repl_column_t* columns;
  size_t count;
  string text;
  EXPECT_EQ(hb_repl_get_column_list(desc, &columns, &count), 0);
  for (size_t i = 0; i < count; ++i) {
    char *family, *qualifier;
    size_t familyLen, qualifierLen;
    hb_repl_desc_get_family(columns[i], &family, &familyLen);
    hb_repl_desc_get_qualifier(columns[i], &qualifier, &qualifierLen);
    text += (i ? " " : "") + string(family, familyLen);
    // A null qualifier stands for the whole family, which is printed without a colon.
    if (qualifier) text += ":" + string(qualifier, qualifierLen);
  }
  return text;
}

TEST(ReplicaColumns, FamiliesWithAllOrSomeOfTheirQualifiers) {
  constexpr int kMissing = -10025;
  hb_repl_desc_t desc;
  ASSERT_EQ(hb_create_repl_desc(&desc), 0);
  // The steps share one descriptor, so each starts from what the one before has left, and their
  // order matters. A step that fails has to leave the list as it was. Adding "b" to "b:x" takes
  // the qualifier's place, while removing "b:x" from a whole "b" fails.
  const struct {
    bool adds;
    const char* column;
    int err;
    const char* columns;
  } steps[] = {
      {true, "b", 0, "b"},
      {true, "a:2", 0, "a:2 b"},
      {true, "a:1", 0, "a:1 a:2 b"},
      {true, "a:1", 0, "a:1 a:2 b"},
      {true, "", 0, "a:1 a:2 b"},
      {false, "b:x", kMissing, "a:1 a:2 b"},
      {false, "c", kMissing, "a:1 a:2 b"},
      {false, "a:1", 0, "a:2 b"},
      {false, "a:2", 0, "b"},
      {false, "a:2", kMissing, "b"},
      {true, "b:x", 0, "b:x"},
      {true, "b", 0, "b"},
      {false, "b", 0, ""},
  };
  for (const auto& step : steps) {
    const auto change = step.adds ? hb_repl_desc_add_column : hb_repl_desc_remove_column;
    EXPECT_EQ(change(desc, step.column, strlen(step.column)), step.err) << step.column;
    EXPECT_EQ(Printed(desc), step.columns);
  }
  // The length ends the name, not the terminator: 3 bytes of "family:qualifier" are the family
  // "fam", without any qualifier.
  EXPECT_EQ(hb_repl_desc_add_column(desc, "family:qualifier", 3), 0);
  EXPECT_EQ(Printed(desc), "fam");
  EXPECT_EQ(hb_repl_desc_add_column(nullptr, "f", 1), EINVAL);
  EXPECT_EQ(hb_repl_desc_destroy(desc), 0);
}

// Gives each test a source and a replica table with the families "f" and "g", and a descriptor
// that names both. The admin's calls answer through callbacks; Do waits for the answer and returns
// its error, while Start returns a future, for tests that need two requests at a time.
class ReplicationTest : public test::TableTest {
 protected:
  void SetUp() override {
    TableTest::SetUp();
    Make("source", {"f", "g"});
    Make("replica", {"f", "g"});
    ASSERT_EQ(hb_connection_create(nullptr, nullptr, &connection_), 0);
    ASSERT_EQ(hb_admin_create(connection_, &admin_), 0);
    ASSERT_EQ(hb_create_repl_desc(&desc_), 0);
    Name(source_, replica_);
  }
  void TearDown() override {
    hb_repl_desc_destroy(desc_);
    // A test may have destroyed the admin itself, which leaves null here. The connection goes only
    // after the admin's callback has run.
    if (admin_) DestroyAdmin().get();
    EXPECT_EQ(hb_connection_destroy(connection_), 0);
    TableTest::TearDown();
  }

  // /NAME_of_the_test.KIND
  void Make(const char* kind, const std::vector<string>& families, bool isLoaded = false) {
    (kind == string("source") ? source_ : replica_) = "/" + name_ + "." + kind;
    fs::TableAttr attr;
    // Such a table is refused as a source later on, with -10030.
    attr.set_bulkload(isLoaded);
    fs::NewTable table = New(&attr);
    const string name = name_ + "." + kind;
    // The request takes the name without the slash that source_ and replica_ begin with.
    table.name = name;
    fs::Fid fid;
    ASSERT_EQ(CreateTableRPC(*client_, table, &fid, nullptr), 0);
    for (const string& family : families) {
      ASSERT_EQ(fs::CreateColumnFamily(*client_, fid, family, {}, nullptr), 0);
    }
  }
  // May be called again to replace either path; the descriptor keeps the last ones. Make changes
  // source_ or replica_ but not the descriptor, so a new table counts only after another call of
  // this.
  void Name(const string& source, const string& replica) {
    EXPECT_EQ(hb_repl_desc_set_src(desc_, source.c_str()), 0);
    EXPECT_EQ(hb_repl_desc_set_replica(desc_, replica.c_str()), 0);
  }

  // Returns before the admin has gone. Taking admin_ away first keeps TearDown from destroying it
  // a second time.
  std::future<int> DestroyAdmin() {
    auto* const gone = new std::promise<int>;
    // The future has to be taken before the call, as the callback deletes the promise and may run
    // at once.
    std::future<int> result = gone->get_future();
    hb_admin_destroy(std::exchange(admin_, nullptr), &DoneWithAdmin, gone);
    return result;
  }
  static void DoneWithAdmin(int32_t err, hb_admin_t, void* promise) { Tell(err, promise); }
  // Takes over the promise, so it may run only once for each. The future stays valid without the
  // promise, because the two share their state.
  static void Tell(int err, void* extra) {
    auto* const promise = static_cast<std::promise<int>*>(extra);
    promise->set_value(err);
    delete promise;
  }

  // For the calls that take a descriptor. The 0 that is expected here only says that the request
  // was accepted; how it ended comes through the future.
  std::future<int> Start(decltype(hb_admin_repl_add_replica)* call) {
    auto* const done = new std::promise<int>;
    std::future<int> result = done->get_future();
    EXPECT_EQ(
        call(
            admin_, desc_,
            [](int32_t err, hb_admin_t, hb_repl_desc_t, void* extra) { Tell(err, extra); }, done),
        0);
    return result;
  }
  int Do(decltype(hb_admin_repl_add_replica)* call) { return Start(call).get(); }
  // The type of the function chooses between the two versions of Do. Calls for upstreams take the
  // two paths from the fixture and don't look at the descriptor.
  int Do(decltype(hb_admin_repl_add_upstream)* call) {
    auto* const done = new std::promise<int>;
    std::future<int> result = done->get_future();
    EXPECT_EQ(call(
                  admin_, source_.c_str(), replica_.c_str(),
                  [](int32_t err, hb_admin_t, const char*, const char*, void* extra) {
                    Tell(err, extra);
                  },
                  done),
              0);
    return result.get();
  }

  // Receives one listing and owns its descriptors until it goes out of scope. Its promise can be
  // used once, so another listing needs another object.
  struct Listed {
    std::promise<int> err;
    std::vector<hb_repl_desc_t> descs;
    void Take(int32_t result, hb_repl_desc_iter_t it) {
      hb_repl_desc_t desc = nullptr;
      while (it && hb_repl_next_desc(it, &desc) == 0 && desc) descs.push_back(desc);
      // Asks once more after the end, where the iterator has to stay and give null again.
      if (it) hb_repl_next_desc(it, &desc);
      EXPECT_EQ(desc, nullptr);
      // Comes last, because the waiting thread reads the descriptors as soon as it has the result.
      err.set_value(result);
    }
    ~Listed() {
      for (hb_repl_desc_t desc : descs) hb_repl_desc_destroy(desc);
    }
  };
  int ListReplicas(Listed* listed) {
    hb_admin_repl_list_replica(
        admin_, source_.c_str(), true,
        [](int32_t err, hb_admin_t, const char*, hb_repl_desc_iter_t it, bool, void* extra) {
          static_cast<Listed*>(extra)->Take(err, it);
        },
        listed);
    return listed->err.get_future().get();
  }
  // Asks from the other side: it names the replica and gets the sources that feed it.
  int ListUpstreams(Listed* listed) {
    hb_admin_repl_list_upstream(
        admin_, replica_.c_str(),
        [](int32_t err, hb_admin_t, const char*, hb_repl_desc_iter_t it, void* extra) {
          static_cast<Listed*>(extra)->Take(err, it);
        },
        listed);
    return listed->err.get_future().get();
  }

  string source_, replica_;
  hb_connection_t connection_ = nullptr;
  hb_admin_t admin_ = nullptr;
  hb_repl_desc_t desc_ = nullptr;
};

TEST_F(ReplicationTest, ReplicasAreAddedEditedAndRemoved) {
  // 9 is more than any of these names has. The listing below expects "f:a f:b g", so the
  // terminator ends a name that is shorter than its length says.
  for (const char* column : {"f:a", "f:b", "g"}) hb_repl_desc_add_column(desc_, column, 9);
  hb_repl_desc_set_compression(desc_, lz4);
  hb_repl_desc_set_throttle(desc_, true);
  // Paused at first, so that the false which is expected below comes from the resume and isn't
  // just a default.
  hb_repl_desc_set_pause(desc_, true);
  EXPECT_EQ(Do(hb_admin_repl_add_replica), 0);
  EXPECT_EQ(Do(hb_admin_repl_add_replica), -10026);
  EXPECT_EQ(Do(hb_admin_repl_resume_replica), 0);

  char* text;
  bool flag;
  {
    Listed listed;
    ASSERT_EQ(ListReplicas(&listed), 0);
    ASSERT_EQ(listed.descs.size(), 1u);
    const hb_repl_desc_t replica = listed.descs[0];
    EXPECT_EQ(Printed(replica), "f:a f:b g");
    EXPECT_EQ(hb_repl_desc_get_table(replica, &text), 0);
    EXPECT_EQ(text, "/vexa/" + client_->clusterName() + replica_);
    hb_compression_type_t compression;
    EXPECT_EQ(hb_repl_desc_get_compression(replica, &compression), 0);
    EXPECT_EQ(compression, lz4);
    EXPECT_EQ(hb_repl_desc_get_isthrottled(replica, &flag), 0);
    EXPECT_TRUE(flag);
    EXPECT_EQ(hb_repl_desc_get_ispaused(replica, &flag), 0);
    EXPECT_FALSE(flag);
    hb_replication_state_t state;
    EXPECT_EQ(hb_repl_desc_get_replication_state(replica, &state), 0);
    EXPECT_EQ(state, REPLICATING);
    EXPECT_EQ(hb_repl_desc_get_uuid(replica, &text), 0);
    // The usual text of a UUID: 32 hexadecimal digits and 4 hyphens.
    EXPECT_EQ(strlen(text), 36u);
    hb_repl_stats_t stats;
    EXPECT_EQ(hb_repl_get_stats(replica, &stats), 0);
    uint8_t percent;
    int32_t err;
    EXPECT_EQ(hb_repl_stats_get_copy_table_percentage(stats, &percent), 0);
    // Nobody has put a row into the source, so there is nothing left to copy.
    EXPECT_EQ(percent, 100);
    EXPECT_EQ(hb_repl_stats_get_isuptodate(stats, &flag), 0);
    EXPECT_TRUE(flag);
    EXPECT_EQ(hb_repl_stats_get_error_code(stats, &err), 0);
    EXPECT_EQ(err, 0);
  }

  const string old = replica_;
  // This moves replica_ to the new table, while the descriptor still names the former one. The
  // edit needs both: the replica that exists, and the new one that is set below.
  Make("other", {"f"});
  hb_repl_desc_clear_columns(desc_);
  hb_repl_desc_add_column(desc_, "g", 1);
  hb_repl_desc_set_newreplica(desc_, replica_.c_str());
  EXPECT_EQ(Do(hb_admin_repl_edit_replica), 0);
  Listed listed;
  ASSERT_EQ(ListReplicas(&listed), 0);
  ASSERT_EQ(listed.descs.size(), 1u);
  EXPECT_EQ(Printed(listed.descs[0]), "g");
  EXPECT_EQ(hb_repl_desc_get_table(listed.descs[0], &text), 0);
  EXPECT_EQ(text, "/vexa/" + client_->clusterName() + replica_);

  EXPECT_EQ(Do(hb_admin_repl_remove_replica), 0);
  EXPECT_EQ(Do(hb_admin_repl_remove_replica), -10023);
}

// The replica keeps its own list of sources, apart from the source's list of replicas. Adding the
// same one twice gives -10027, removing it twice gives -10022.
TEST_F(ReplicationTest, ReplicasKnowTheirUpstreams) {
  EXPECT_EQ(Do(hb_admin_repl_add_upstream), 0);
  EXPECT_EQ(Do(hb_admin_repl_add_upstream), -10027);
  {
    Listed listed;
    ASSERT_EQ(ListUpstreams(&listed), 0);
    ASSERT_EQ(listed.descs.size(), 1u);
    char* text;
    // Starts as true, so that the false below must have been written by the call.
    bool flag = true;
    hb_repl_stats_t stats;
    EXPECT_EQ(hb_repl_desc_get_table(listed.descs[0], &text), 0);
    EXPECT_EQ(text, "/vexa/" + client_->clusterName() + source_);
    EXPECT_EQ(hb_repl_desc_get_uuid(listed.descs[0], &text), 0);
    EXPECT_EQ(hb_repl_desc_get_ispaused(listed.descs[0], &flag), 0);
    EXPECT_FALSE(flag);
    // An upstream has neither a throttle nor statistics, and asking for them is an invalid
    // argument rather than a false or a zero.
    EXPECT_EQ(hb_repl_desc_get_isthrottled(listed.descs[0], &flag), EINVAL);
    EXPECT_EQ(hb_repl_get_stats(listed.descs[0], &stats), EINVAL);
    EXPECT_EQ(Printed(listed.descs[0]), "");
  }
  EXPECT_EQ(Do(hb_admin_repl_remove_upstream), 0);
  EXPECT_EQ(Do(hb_admin_repl_remove_upstream), -10022);
}

TEST_F(ReplicationTest, WhatIsWrongIsTold) {
  const auto answer = [&](int procedure, int status) {
    cluster_->Inject({.program = fs::DBServerProgramId, .procedure = procedure, .status = status});
  };
  fs::TableReplicaAddResponse noCopies;
  noCopies.set_dcinfo(fs::DC_SUPPORTED_NOT_ENABLED);
  const string longName = "/" + string(5000, 'x');
  // Each case changes a fresh descriptor or the cluster through prepare, and then makes one call.
  // The errors arrive in the callback, since Do expects the call itself to return 0.
  const struct {
    const char* what;
    std::function<void()> prepare;
    decltype(hb_admin_repl_add_replica)* call;
    int err;
  } cases[] = {
      {"no source", [&] { Name("/none", replica_); }, hb_admin_repl_add_replica, -10020},
      {"no path", [&] { Name("/vexa/", replica_); }, hb_admin_repl_add_replica, -10020},
      {"no replica", [&] { Name(source_, "/none"); }, hb_admin_repl_add_replica, -10021},
      {"long names", [&] { Name(source_, longName); }, hb_admin_repl_edit_replica, -10021},
      {"the same table", [&] { Name(source_, "/vexa/" + client_->clusterName() + source_); },
       hb_admin_repl_add_replica, -10029},
      {"no new replica", [&] { hb_repl_desc_set_newreplica(desc_, "/none"); },
       hb_admin_repl_edit_replica, -10024},
      {"old servers", [&] { answer(fs::TableReplicaAddProc, ENOSYS); }, hb_admin_repl_add_replica,
       -10028},
      {"old servers, set-up", [&] { answer(fs::TableReplicaAddWithCopyProc, ENOSYS); },
       hb_admin_repl_auto_setup, -10028},
      {"no copies",
       [&] {
         cluster_->Inject({.program = fs::DBServerProgramId,
                           .procedure = fs::TableReplicaAddWithCopyProc,
                           .apply = false,
                           .merge = noCopies.SerializeAsString()});
       },
       hb_admin_repl_auto_setup, -10035},
      {"no family, add", [&] { hb_repl_desc_add_column(desc_, "none:q", 6); },
       hb_admin_repl_add_replica, -10025},
      {"no family, edit", [&] { hb_repl_desc_add_column(desc_, "none:q", 6); },
       hb_admin_repl_edit_replica, -10025},
      {"no family, everything",
       [&] {
         // The empty name after "none:q" doesn't drop that column, so its unknown family is still
         // noticed.
         for (const char* column : {"none:q", ""})
           hb_repl_desc_add_column(desc_, column, strlen(column));
       },
       hb_admin_repl_auto_setup, -10025},
      {"a bulk load",
       [&] {
         // The usual name is taken by the fixture's own source, so this table needs another one.
         name_ += "2";
         Make("source", {}, true);
         Name(source_, replica_);
       },
       hb_admin_repl_add_replica, -10030},
      {"both options",
       [&] {
         hb_repl_desc_set_multimaster(desc_, true);
         hb_repl_desc_set_use_existing_replica(desc_, true);
       },
       hb_admin_repl_auto_setup, -10034},
  };
  // The bulk load's Make overwrites source_, so each case starts from this copy.
  const string source = source_;
  for (const auto& c : cases) {
    // Columns, options and paths of one case would otherwise reach the next.
    hb_repl_desc_destroy(desc_);
    ASSERT_EQ(hb_create_repl_desc(&desc_), 0);
    Name(source_ = source, replica_);
    c.prepare();
    EXPECT_EQ(Do(c.call), c.err) << c.what;
  }
  // Without a callback there is no way to tell the error later, so the call returns it.
  EXPECT_EQ(hb_admin_repl_add_replica(admin_, desc_, nullptr, nullptr), EINVAL);
}

// The descriptor belongs to its request, and the admin stays until that has ended.
TEST_F(ReplicationTest, RequestsEndBeforeTheirAdmin) {
  // Keeps the first request under way while the edit and the admin's destruction are tried. Heal
  // lets its answer go long before the 10 seconds are over.
  cluster_->Inject(
      {.program = fs::DBServerProgramId, .procedure = fs::TableReplicaAddProc, .delayMs = 10'000});
  std::future<int> added = Start(hb_admin_repl_add_replica);
  // The descriptor is still in use by the first request, which this error tells.
  EXPECT_EQ(Do(hb_admin_repl_edit_replica), -10031);
  std::future<int> gone = DestroyAdmin();
  // Long enough to see that the admin doesn't go while a request is unfinished.
  EXPECT_EQ(gone.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  cluster_->Heal();
  EXPECT_EQ(added.get(), 0);
  EXPECT_EQ(gone.get(), 0);
}

}  // namespace
}  // namespace vexa::db
