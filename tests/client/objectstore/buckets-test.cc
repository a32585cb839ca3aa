// Accounts and buckets of the object store, against the local cluster: what is made and removed,
// and what is left after failures.

#include "fs/client/fileclient/cc/objectstore/admin/buckets.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <future>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/objectstore/admin/accounts.h"
#include "fs/client/fileclient/cc/objectstore/admin/volume_commands.h"
#include "fs/client/fileclient/cc/objectstore/host_admin.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/clock.h"
#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve_procs.h"
#include "fs/proto/zuves3server.pb.h"
#include "tests/support/clienttest.h"
#include "tests/support/network.h"

namespace vexa::fs {
namespace {

TEST(VolumeCommands, Arguments) {
  const std::string tail =
      " -objectstoreaccountid 7  -tieringenable true -allows3buckets true -s3accountsroot true"
      " -allows3wormbuckets false -inlineec false -createparent true -json";
  const NewVolume volume = {.name = "v", .path = "/p", .accountId = 7, .isAccountRoot = true};
  zuve::AeObjectStoreProperties props;
  std::string args;
  EXPECT_EQ(FillCreateCommandRequest(volume, props, &args), 0);
  EXPECT_EQ(args, "-name v -path /p" + tail);

  props.set_minreplication(2);
  props.set_labelname("fast");
  props.set_dareenabled(false);
  // Data columns alone aren't a scheme: nothing about erasure coding is added until the parity
  // columns are set too, and then the scheme is 4+2.
  props.set_numecdatacolumns(4);
  EXPECT_EQ(FillCreateCommandRequest(volume, props, &args), 0);
  EXPECT_EQ(args, "-name v -path /p -minreplication 2 -label fast -dare false" + tail);
  props.set_numecparitycolumns(2);
  props.set_eclabelname("cold");
  EXPECT_EQ(FillCreateCommandRequest(volume, props, &args), 0);
  EXPECT_EQ(args,
            "-name v -path /p -minreplication 2 -label fast -dare false -ecscheme 4+2"
            " -eclabel cold -ecenable true" +
                tail);

  // The arguments are joined into one text, so a label with a blank, a quote or a newline could
  // end early and add an option such as -force. Such labels are refused instead of being escaped,
  // and so is the plain but overlong one below.
  for (const char* bad : {"a -force true", "a\"b", "a\nb", "a'"}) {
    props.set_labelname(bad);
    EXPECT_EQ(FillCreateCommandRequest(volume, props, &args), EINVAL) << bad;
  }
  props.set_labelname(std::string(6000, 'x'));
  EXPECT_EQ(FillCreateCommandRequest(volume, props, &args), EINVAL);
}

TEST(VolumeCommands, Results) {
  // The first line that begins with a status, after blanks and tabs, decides. In the fourth case
  // the first line begins with x and is passed over, so PARTIAL gives -2; in the last, ERROR gives
  // -3 although OK follows. Without such a line the result is -1.
  const struct {
    std::vector<const char*> lines;
    int expected;
  } cases[] = {
      {{}, -1},
      {{"", "   ", "{"}, -1},
      {{"{", "\t \"status\":\"OK\", more"}, 0},
      {{"x \"status\":\"OK\",", "\"status\":\"PARTIAL\","}, -2},
      {{"\"status\":\"ERROR\",", "\"status\":\"OK\","}, -3},
  };
  for (const auto& c : cases) {
    clustermetrics::ExecuteCommandResponse reply;
    for (const char* line : c.lines) reply.add_stdoutlines(line);
    EXPECT_EQ(getExecCmdStatus(reply), c.expected);
  }
}

TEST(Buckets, Names) {
  std::string why;
  // Numbers with dots are a problem only if there are exactly four, as in an IPv4 address, and
  // dots alone only if they are one of the two special path components.
  for (const char* good : {"b", "vexa", "vexa-x", "10.1.2", "1.2.3.4.5", "a..b", "..."}) {
    EXPECT_TRUE(isBucketNameValid(good, &why)) << good;
  }
  for (const std::string& bad :
       {std::string(), std::string(4096, 'a'), std::string("vexa.data"), std::string("My-Bucket"),
        std::string("bucket_1"), std::string("10.1.2.3"), std::string("a/b"), std::string("."),
        std::string("..")}) {
    why.clear();
    EXPECT_FALSE(isBucketNameValid(bad, &why)) << bad;
    EXPECT_FALSE(why.empty());
  }
}

// The service for volumes has a fixed port, so these tests have a network of their own.
class ObjectStoreTest : public test::ClientTest {
 protected:
  // Without a private network nothing is set up and isAlone_ stays false. Each of the hooks below
  // has to check it, since googletest runs TearDown for a skipped test too, and there is no
  // cluster then.
  static void SetUpTestSuite() {
    isAlone_ = test::EnterPrivateNetwork();
    if (!isAlone_) return;
    ClientTest::SetUpTestSuite();
    cluster_->Start("commands");
    time_ = new clk::TestTime;
    time_->SkipSleeps();
  }
  static void TearDownTestSuite() {
    if (!isAlone_) return;
    ClientTest::TearDownTestSuite();
    delete time_;
  }
  void SetUp() override {
    if (!isAlone_) GTEST_SKIP() << "needs a network of its own";
  }
  void TearDown() override {
    if (isAlone_) ClientTest::TearDown();
  }

  static int Find(const std::string& path, Fid* fid = nullptr) {
    WalkResult found;
    // The cache is skipped so that the answer is what the cluster holds and not what this client
    // remembers. fid is written even after a failure, so it counts only if 0 is returned.
    const int err = LookupFid(*client_, path, {.skipCache = true}, &found);
    if (fid) *fid = found.fid;
    return err;
  }
  static int MakeAccount(const std::string& name) {
    std::string why;
    const int err = createS3Account(*client_, "primary", name, {}, &why);
    EXPECT_EQ(err != 0, !why.empty()) << why;
    return err;
  }
  static int RemoveAccount(const std::string& name) {
    std::string why;
    return deleteS3Account(*client_, "primary", name, &why);
  }
  static int MakeBucket(const NewBucket& bucket) {
    std::string why;
    const int err = createS3Bucket(*client_, bucket, &why);
    EXPECT_TRUE(err || why.empty()) << why;
    return err;
  }

  static inline bool isAlone_ = false;
  static inline clk::TestTime* time_ = nullptr;
};

constexpr char kAccounts[] = "/var/objstore/domains/primary/accounts/";

// An account with buckets is made and removed, and its neighbour keeps all it has. Each step fails
// once and is repeated.
TEST_F(ObjectStoreTest, EachStepFailsOnce) {
  ASSERT_EQ(MakeAccount("neighbour"), 0);  // 1
  ASSERT_EQ(MakeBucket({.name = "kept", .account = "neighbour", .accountId = 1}), 0);

  // Heal removes a former fault that may not have been used up. With apply false the request isn't
  // carried out, and skip lets that many matching requests pass first: with 3, the fourth table
  // fails while three exist already, and the next attempt has to accept those.
  const auto failAt = [&](int program, int procedure, int skip = 0) {
    cluster_->Heal();
    cluster_->Inject(
        {.program = program, .procedure = procedure, .skip = skip, .status = EIO, .apply = false});
  };
  const struct {
    int program, procedure, skip;
  } accountSteps[] = {{ZuveS3ServerProgramId, S3AccountCreateInitProc, 0},
                      {DBServerProgramId, TableCreateProc, 3},
                      {ZuveS3ServerProgramId, S3AccountCreateConfirmProc, 0}};
  // The volume is made, but the answer doesn't say so.
  cluster_->Inject({.program = HoststatsProgramId, .times = -1, .body = std::string("\x08\x05")});
  // This fault has no limit and lasts until the first failAt heals it. The -1 is also what
  // getExecCmdStatus returns for an answer without a status.
  EXPECT_EQ(MakeAccount("a"), -1);
  for (const auto& step : accountSteps) {
    failAt(step.program, step.procedure, step.skip);
    EXPECT_NE(MakeAccount("a"), 0) << step.procedure;
  }
  // The failed attempts haven't used up numbers: the account is still the second, as the paths
  // with 2 below show. EEXIST comes only once the account is complete.
  ASSERT_EQ(MakeAccount("a"), 0);  // 2
  EXPECT_EQ(MakeAccount("a"), EEXIST);
  for (const char* table : {"user", "username_id", "policies", "policyname_id", "groups",
                            "groupname_id", "role", "BucketListTable"}) {
    EXPECT_EQ(Find(kAccounts + std::string("2/meta/") + table), 0) << table;
  }

  const NewBucket bucket = {.name = "b", .domain = "primary", .account = "a", .accountId = 2};
  const struct {
    int program, procedure, skip;
  } bucketSteps[] = {{ZuveS3ServerProgramId, S3LookupBucketProc, 0},
                     {ZuveProgramId, zuve::GetBucketCreateLocationProc, 0},
                     {FileServerProgramId, S3CreateBucketDirProc, 0},
                     {DBServerProgramId, TableCreateProc, 1},
                     {FileServerProgramId, S3BucketCreateFinishProc, 0}};
  for (const auto& step : bucketSteps) {
    failAt(step.program, step.procedure, step.skip);
    EXPECT_NE(MakeBucket(bucket), 0) << step.procedure;
  }
  // With a fresh log, the single finish request is that of the attempt that succeeds. The ids it
  // registers have to be those that the path leads to, or users of the bucket would work on
  // something else.
  cluster_->Log();
  ASSERT_EQ(MakeBucket(bucket), 0);
  const auto finish = cluster_->Requests(FileServerProgramId, S3BucketCreateFinishProc);
  ASSERT_EQ(finish.size(), 1u);
  const auto props = finish[0].As<S3BucketCreateFinishRequest>().bucketprops();
  const std::string dir = kAccounts + std::string("2/bucketVols/1/b");
  Fid fid;
  EXPECT_EQ(Find(dir, &fid), 0);
  EXPECT_EQ(fid, Fid(props.bucketdirfid()));
  EXPECT_EQ(Find(dir + "/f2o", &fid), 0);
  EXPECT_EQ(fid, Fid(props.f2ofid()));
  EXPECT_EQ(MakeBucket(bucket), EEXIST);

  // A failure in either step leaves the account in a state from which it can be removed again.
  // ENOENT is returned only after a removal has gone through.
  for (const int procedure : {S3AccountRemoveInitProc, S3AccountRemoveConfirmProc}) {
    failAt(ZuveS3ServerProgramId, procedure);
    EXPECT_EQ(RemoveAccount("a"), EIO);
  }
  EXPECT_EQ(RemoveAccount("a"), 0);
  EXPECT_EQ(RemoveAccount("a"), ENOENT);
  EXPECT_EQ(Find(kAccounts + std::string("2")), ENOENT);
  EXPECT_EQ(Find(kAccounts + std::string("1/bucketVols/1/kept/olt")), 0);
  EXPECT_EQ(Find(kAccounts + std::string("1/meta/user")), 0);
}

// A volume with inline erasure coding needs a database of events. What one attempt hasn't made, the
// next one makes, also in directories of the service that owns the tier.
TEST_F(ObjectStoreTest, InlineErasureCoding) {
  const NewBucket bucket = {.name = "ec", .accountId = 70, .isStorageOptimizedEC = true};
  const auto failAt = [&](int program, int procedure) {
    cluster_->Heal();
    cluster_->Inject({.program = program, .procedure = procedure, .status = EIO});
    EXPECT_NE(MakeBucket(bucket), 0);
    // The list of the volume's buckets has to come after the database of events, so it must still
    // be missing whenever a step for the database fails.
    EXPECT_EQ(Find(kAccounts + std::string("70/bucketVols/2/BucketListTable")), ENOENT);
  };
  failAt(ZuveProgramId, zuve::TierLookupProc);
  EXPECT_EQ(Find("/tier"), ENOENT);
  failAt(DBServerProgramId, TableCreateProc);
  zuve::VolumeLookupResponse volume;
  ASSERT_EQ(LookupVolume(*client_, "vexa.s3bucketVol.70.ec", &volume), 0);
  const std::string dir = "/tier/" + std::to_string(volume.volinfo().volproperties().volumeid());
  for (const std::string& path : {std::string("/tier"), dir}) {
    Fid fid;
    ASSERT_EQ(Find(path, &fid), 0);
    // With UserBit alone in the mask, just the owner changes. The next attempts then have to make
    // entries in directories that belong to uid 5.
    VexClntFileAttr service;
    service.mask = UserBit;
    service.uid = 5;
    ASSERT_EQ(SetAttr(*client_, fid, service, false, false, nullptr), 0);
  }
  failAt(DBServerProgramId, ColumnFamilyCreateProc);
  cluster_->Log();
  EXPECT_EQ(MakeBucket(bucket), 0);
  const auto tables = cluster_->Requests(DBServerProgramId, TableCreateProc);
  ASSERT_FALSE(tables.empty());
  EXPECT_EQ(tables[0].As<TableCreateRequest>().name(), "fidevent.db");
  EXPECT_EQ(Find(dir + "/fidevent.db"), 0);

  // A volume that is complete is left alone.
  cluster_->Log();
  EXPECT_EQ(MakeBucket({.name = "ec2", .accountId = 70, .isStorageOptimizedEC = true}), 0);
  EXPECT_TRUE(cluster_->Requests(ZuveProgramId, zuve::TierLookupProc).empty());
}

// Whoever makes a bucket need not have the right to make the list of the volume's buckets.
TEST_F(ObjectStoreTest, TheListOfBucketsIsMadeOnce) {
  const auto creations = [](int procedure) {
    const std::vector<test::Request> all = cluster_->Requests(DBServerProgramId, procedure);
    return all.size();
  };
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = ColumnFamilyCreateProc,
                    .status = EIO,
                    .apply = false});
  EXPECT_NE(MakeBucket({.name = "l1", .accountId = 71}), 0);
  cluster_->Log();
  EXPECT_EQ(MakeBucket({.name = "l1", .accountId = 71}), 0);
  // The first attempt left the list's table without a column family. So this one asks for three
  // tables, olt, odt and f2o, but for four column families, 3 + 1. The next bucket finds the list
  // complete and asks for 3 and 3.
  EXPECT_EQ(creations(TableCreateProc), 3u);
  EXPECT_EQ(creations(ColumnFamilyCreateProc), 4u) << "the list had none yet";
  cluster_->Log();
  EXPECT_EQ(MakeBucket({.name = "l2", .accountId = 71}), 0);
  EXPECT_EQ(creations(TableCreateProc), 3u);
  EXPECT_EQ(creations(ColumnFamilyCreateProc), 3u);
}

// An answer without the account's id must not be taken for the default account.
TEST_F(ObjectStoreTest, AnswersWithoutAnAccount) {
  test::Fault fault = {.program = ZuveS3ServerProgramId, .procedure = S3AccountRemoveInitProc};
  fault.body = std::string("\x08\x00", 2);
  cluster_->Inject(fault);
  cluster_->Log();
  EXPECT_EQ(RemoveAccount("whoever"), EPROTO);
  // No command for volumes may go out, since without a proper id it could hit those of another
  // account.
  EXPECT_TRUE(cluster_->Requests(HoststatsProgramId).empty());

  std::string why;
  for (const char* domain : {"", ".", "..", "a/b", "a b"}) {
    EXPECT_EQ(createS3Account(*client_, domain, "x", {}, &why), EINVAL) << domain;
  }
  // Bad domain names are refused before the first request, so nothing has been started that would
  // have to be undone.
  EXPECT_TRUE(cluster_->Requests(ZuveS3ServerProgramId, S3AccountCreateInitProc).empty());
}

// Another client has moved the directory of buckets away.
TEST_F(ObjectStoreTest, BucketsGoWhereThePathLeadsNow) {
  // A separate client moves the directory, so client_ may still remember the old id of /buckets
  // from making the first bucket. Relying on that id would put the second bucket into /old.
  // Instead the path has to lead to a new /buckets.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  const Fid root = client_->GetRootFid();
  ASSERT_EQ(MakeBucket({.name = "first", .parent = "/buckets"}), 0);
  ASSERT_EQ(Rename(*other, root, "buckets", root, "old"), 0);
  ReleaseClient(other, WhenUnused::kPurge);
  EXPECT_EQ(MakeBucket({.name = "second", .parent = "/buckets"}), 0);
  EXPECT_EQ(Find("/buckets/second/olt"), 0);
  EXPECT_EQ(Find("/old/second"), ENOENT);
}

// A user who may write where a bucket is made can't lead it to somebody else's tables.
TEST_F(ObjectStoreTest, PreparedDirectories) {
  // root stays null, which is how the loop at the end tells the two makers apart. ActAs lasts for
  // its block, so the buckets of the first two parts are made after alice's blocks have ended or
  // on another thread.
  const IdentityRef root, alice = std::make_shared<Identity>(Identity{.uid = 2001, .gids = {2001}});
  ASSERT_EQ(MakeBucket({.name = "bobs", .parent = "/buckets"}), 0);
  Fid home;
  {
    const ActAs user(alice);
    MkdirsOptions options;
    options.attr.mode = 0755;
    ASSERT_EQ(TraverseAndCreateDirs(*client_, "/home/alice", "", options, &home, nullptr), 0);
  }
  // In both cases the tables are links to those of bobs. The directory that alice owns is refused
  // with EPERM. In the other one the owner is no obstacle, and the links lead to EINVAL.
  const struct {
    const char* name;
    IdentityRef owner;  // of the directory
    int err;
  } cases[] = {{"hers", alice, EPERM}, {"gateways", root, EINVAL}};
  for (const auto& c : cases) {
    {
      const ActAs user(c.owner);
      MkdirOp dir(home, c.name);
      dir.attr.mode = 0755;
      // Marked as a bucket's directory, it isn't turned away with ENOTDIR as an ordinary directory
      // would be, so the test gets to the owner and the links.
      dir.isBucketDir = true;
      ASSERT_EQ(dir.Wait(*client_), 0);
      for (const std::string table : {"olt", "odt", "f2o"}) {
        ASSERT_EQ(createSymlink(*client_, dir.child, "/buckets/bobs/" + table, table, nullptr), 0);
      }
    }
    EXPECT_EQ(MakeBucket({.name = c.name, .parent = "/home/alice"}), c.err) << c.name;
  }

  // She exchanges the directory between two of its tables.
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = ColumnFamilyCreateProc, .holdMs = 60'000});
  cluster_->Log();
  auto creation = std::async(
      std::launch::async, [] { return MakeBucket({.name = "swapped", .parent = "/home/alice"}); });
  // From here on the creation is held at its first column family: its directory exists, and there
  // are tables still to be made. The swap has to fall into this gap to test anything.
  ASSERT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, ColumnFamilyCreateProc));
  {
    // alice owns the parent and may rename what is in it. The creation has to go on in the
    // directory it has made, by id: by path, the remaining tables would be looked for in
    // /buckets/bobs. So f2o turns up under away, with the id that was registered.
    const ActAs user(alice);
    EXPECT_EQ(Rename(*client_, home, "swapped", home, "away"), 0);
    EXPECT_EQ(createSymlink(*client_, home, "/buckets/bobs", "swapped", nullptr), 0);
  }
  cluster_->Heal();
  EXPECT_EQ(creation.get(), 0);
  const auto finish = cluster_->Requests(FileServerProgramId, S3BucketCreateFinishProc);
  ASSERT_EQ(finish.size(), 1u);
  Fid made;
  EXPECT_EQ(Find("/home/alice/away/f2o", &made), 0);
  EXPECT_EQ(made, Fid(finish[0].As<S3BucketCreateFinishRequest>().bucketprops().f2ofid()));

  // Whoever has failed to make a bucket can go on.
  for (const IdentityRef& maker : {alice, root}) {
    const ActAs user(maker);
    const NewBucket bucket = {.name = maker ? "own" : "for-her", .parent = "/home/alice"};
    // The first table is made and the second isn't, so a directory with one table is left. Unlike
    // the prepared ones above, it has to be accepted when the same maker tries again.
    cluster_->Inject({.program = DBServerProgramId,
                      .procedure = TableCreateProc,
                      .skip = 1,
                      .status = EIO,
                      .apply = false});
    EXPECT_EQ(MakeBucket(bucket), EIO);
    EXPECT_EQ(MakeBucket(bucket), 0);
  }
}

// The same for the tables of accounts, and for those of events.
TEST_F(ObjectStoreTest, LinksInPlaceOfDirectories) {
  Fid ignored;
  ASSERT_EQ(TraverseAndCreateDirs(*client_, "/tier", "", {}, &ignored, nullptr), 0);
  const std::function<int()> creations[] = {
      [] { return MakeAccount("linked"); },
      [] { return MakeBucket({.name = "ec3", .accountId = 72, .isStorageOptimizedEC = true}); }};
  for (const auto& create : creations) {
    // The failed attempt serves to find out where the first directory would be made: its request
    // has the parent and the name, and a link to /tier is put there. The next attempt has to
    // return ENOTDIR rather than follow the link and fill /tier.
    cluster_->Inject({.procedure = MkdirSUProc, .status = EIO, .apply = false});
    cluster_->Log();
    EXPECT_NE(create(), 0);
    const auto dirs = cluster_->Requests(FileServerProgramId, MkdirSUProc);
    ASSERT_FALSE(dirs.empty());
    const auto dir = dirs[0].As<MkdirRequest>();
    ASSERT_EQ(createSymlink(*client_, dir.parent(), "/tier", dir.name(), nullptr), 0);
    EXPECT_EQ(create(), ENOTDIR) << dir.name();
  }
}

// Whatever fails when a bucket is removed, a new one of its name has nothing of it, also for those
// who have its tables open.
TEST_F(ObjectStoreTest, NewBucketsAreEmpty) {
  const NewBucket bucket = {.name = "again", .parent = "/buckets"};
  const auto remove = [] {
    std::string why;
    return removeS3Bucket(*client_, "again", "", &why);
  };
  // isKept is true for faults up to S3RemoveBucketProc. There the bucket still exists, and a
  // second removal succeeds. In the later ones the name is already free, and a second removal
  // gives ENOENT, even if files of the former bucket are left.
  const struct {
    int program, procedure;
    int times = 1;
    bool isKept = false;  // so its removal can be repeated
  } faults[] = {{FileServerProgramId, GetattrProc, -1, true},
                {ZuveS3ServerProgramId, S3RemoveBucketProc, 1, true},
                {FileServerProgramId, RenameProc},
                {FileServerProgramId, UnlinkProc, -1},
                {FileServerProgramId, ReaddirProc},
                {FileServerProgramId, RmdirProc}};
  for (const auto& fault : faults) {
    SCOPED_TRACE(fault.procedure);
    ASSERT_EQ(MakeBucket(bucket), 0);
    Fid former, formerTable, present, table;
    ASSERT_EQ(Find("/buckets/again", &former), 0);
    ASSERT_EQ(Find("/buckets/again/olt", &formerTable), 0);
    cluster_->Inject({.program = fault.program,
                      .procedure = fault.procedure,
                      .times = fault.times,
                      .status = EIO,
                      .apply = false});
    const int err = remove();
    cluster_->Heal();
    // A failed rename doesn't make the removal fail, while the other faults are reported although
    // the name may be free by then.
    EXPECT_EQ(err, fault.procedure == RenameProc ? 0 : EIO);
    EXPECT_EQ(remove(), fault.isKept ? 0 : ENOENT);
    EXPECT_EQ(Find("/buckets/again"), ENOENT);
    ASSERT_EQ(MakeBucket(bucket), 0);
    ASSERT_EQ(Find("/buckets/again", &present), 0);
    ASSERT_EQ(Find("/buckets/again/olt", &table), 0);
    EXPECT_NE(present, former);
    EXPECT_NE(table, formerTable);
    VexClntFileAttr attr;
    // The former table is asked for by its id. Unlink fails until Heal, so in that case the table
    // is still there; in the others it has to be gone. Whoever has it open then can't reach the
    // new bucket's table, whose id differs.
    EXPECT_EQ(GetAttr(*client_, formerTable, &attr, true),
              fault.procedure == UnlinkProc ? 0 : ESTALE);
    EXPECT_EQ(remove(), 0);
  }

  // Nor does the new one lose anything while the former one is still being set aside or emptied.
  for (const int procedure : {RenameProc, ReaddirProc}) {
    ASSERT_EQ(MakeBucket(bucket), 0);
    cluster_->Inject({.procedure = procedure, .holdMs = 60'000});
    cluster_->Log();
    auto removal = std::async(std::launch::async, remove);
    // Now the removal is held at the rename or the listing. A bucket of the same name can be made
    // meanwhile, and when Heal lets the removal go on, it has to keep to the former directory, or
    // it would empty the new one.
    ASSERT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, procedure));
    EXPECT_EQ(MakeBucket(bucket), 0);
    cluster_->Heal();
    EXPECT_EQ(removal.get(), 0);
    for (const char* table : {"olt", "odt", "f2o"}) {
      EXPECT_EQ(Find(std::string("/buckets/again/") + table), 0) << table;
    }
    EXPECT_EQ(remove(), 0);
    EXPECT_EQ(Find("/buckets/again"), ENOENT);
  }
}

// The gateway's calls, on buckets in a directory that it names.
TEST_F(ObjectStoreTest, GatewayCalls) {
  const auto fs = reinterpret_cast<uint64_t>(client_);
  char* why = nullptr;
  // Turns a call with a callback into one that waits. done is on the stack, so run must not return
  // before the callback has signalled, and the callback copies the reason before Signal, after
  // which done may be gone.
  const auto run = [&](const auto& start) {
    struct Done {
      SyncWrapper wrapper;
      char** why;
      std::string text;
    } done = {{}, &why, ""};
    start(
        [](void* arg, int err) {
          auto* const d = static_cast<Done*>(arg);
          if (*d->why) d->text = *d->why;
          SyncWrapper::Signal(&d->wrapper, err);
        },
        &done);
    const int err = done.wrapper.Wait();
    return std::pair(err, done.text);
  };
  const auto create = [&](const char* name) {
    return run([&](CallbackFunc* cb, void* arg) {
      CreateS3Bucket(fs, "/gateway", name, "primary", "x", 0, false, 0, nullptr, &why, cb, arg);
    });
  };
  const auto remove = [&](const char* name, const char* domain = "primary") {
    return run(
        [&](CallbackFunc* cb, void* arg) { RemoveS3Bucket(fs, name, domain, &why, cb, arg); });
  };
  EXPECT_EQ(remove("b", nullptr), std::pair(EINVAL, std::string()));
  EXPECT_EQ(create(std::string(64, 'b').c_str()).first, EINVAL);
  EXPECT_EQ(why, nullptr);
  // The answer to the last request is lost, here and below.
  test::Fault silence = {.program = FileServerProgramId, .procedure = S3BucketCreateFinishProc};
  silence.reply = false;
  silence.close = true;
  cluster_->Inject(silence);
  // When the finish request is repeated after the lost answer, the bucket may be complete already.
  // For the call that made it this has to count as success, while a second creation gives EEXIST.
  EXPECT_EQ(create("b"), std::pair(0, std::string()));
  EXPECT_EQ(create("b"), std::pair(EEXIST, std::string("createS3Bucket Failed[b]: BucketExist")));

  // A user's directory doesn't become a bucket, and removing a bucket removes nothing else.
  Fid fid;
  MkdirsOptions options;
  options.attr.mode = 0755;
  ASSERT_EQ(TraverseAndCreateDirs(*client_, "/gateway/mine", "sub", options, &fid, nullptr), 0);
  EXPECT_EQ(create("mine").first, ENOTDIR);
  ASSERT_EQ(Find("/gateway", &fid), 0);
  ASSERT_EQ(createSymlink(*client_, fid, "b", "alias", nullptr), 0);
  // A link to a bucket isn't taken for the bucket itself, so alias gives the same error as the
  // ordinary directory.
  EXPECT_EQ(create("alias").first, ENOTDIR);
  EXPECT_EQ(create("..").first, EINVAL);
  EXPECT_EQ(remove("..").first, EINVAL);
  EXPECT_EQ(remove("mine").first, ENOENT);

  silence.program = ZuveS3ServerProgramId;
  silence.procedure = S3RemoveBucketProc;
  cluster_->Inject(silence);
  silence.program = FileServerProgramId;
  silence.procedure = RmdirProc;
  cluster_->Inject(silence);
  // Requests repeated after a lost answer may find nothing left to remove. Within one call that
  // has to count as success and not as ENOENT.
  EXPECT_EQ(remove("b"), std::pair(0, std::string()));
  EXPECT_EQ(Find("/gateway/b"), ENOENT);
  EXPECT_EQ(Find("/gateway/mine/sub"), 0);

  // Somebody has put a directory where a bucket was.
  EXPECT_EQ(create("c").first, 0);
  ASSERT_EQ(Find("/gateway", &fid), 0);
  ASSERT_EQ(Rename(*client_, fid, "c", fid, "moved"), 0);
  ASSERT_EQ(TraverseAndCreateDirs(*client_, "/gateway", "c", options, &fid, nullptr), 0);
  // The tables of the bucket are removed in /gateway/moved, where its directory is now, so they
  // aren't looked for by name. The plain directory that has taken the name stays, and the call
  // reports an error.
  EXPECT_NE(remove("c").first, 0);
  EXPECT_EQ(Find("/gateway/c"), 0);
  EXPECT_EQ(Find("/gateway/moved/olt"), ENOENT);
}

}  // namespace
}  // namespace vexa::fs
