// What a client asks the ZUVE: volumes by name, sizes, users, tiers.
#include "fs/client/fileclient/cc/servers/zuve_queries.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <ostream>
#include <thread>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/diskstatus.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"

namespace vexa::fs {
namespace {

// Checks the questions a client puts to the ZUVE against a test cluster whose answers can be
// replaced, delayed or refused. A test mostly injects the answers it wants, makes the call, then
// looks at the result and at the requests the cluster has recorded. Client, cluster and clock are
// static and so shared by the suite: what one test leaves in the volume cache or in
// clientInitParams is still there for the next, which is why some tests remove volumes or restore
// a setting at their end.
class ZuveQueriesTest : public test::ClientTest {
 protected:
  // The clock is made before the base class sets up the suite and deleted after it has torn it
  // down, so the client doesn't outlive the clock it runs on.
  static void SetUpTestSuite() {
    time = new clk::TestTime;
    clientInitParams->shuffleZuveBindings = false;  // the master is the first to be asked
    ClientTest::SetUpTestSuite();
  }
  static void TearDownTestSuite() {
    ClientTest::TearDownTestSuite();
    delete time;
  }
  void SetUp() override { cluster_->Log(); }

  // Sets the next answer to the procedure, from whatever node.
  static void Answer(int procedure, int status, const MessageLite* merged = nullptr) {
    test::Fault fault{.program = ZuveProgramId, .procedure = procedure, .status = status};
    // The message is kept as bytes, so a caller may go on changing it, as Users does with its
    // reply.
    if (merged) fault.merge = merged->SerializeAsString();
    cluster_->Inject(fault);
  }
  // Counts from the last cluster_->Log() on. SetUp calls that for each test, and a test that wants
  // a fresh count calls it again.
  static size_t Asked(int procedure) { return cluster_->Requests(ZuveProgramId, procedure).size(); }
  static int Find(const VolumeLink& link, VolumeRoot* root) {
    return client_->volumes().GetCidForVolume(link, root);
  }

  static clk::TestTime* time;
};
clk::TestTime* ZuveQueriesTest::time = nullptr;

constexpr int kLookup = zuve::ContainerRootLookupProc;
constexpr char kRoot[] = "vexa.cluster.root";

// The nodes are there, but none has begun to serve.
TEST_F(ZuveQueriesTest, SoftMountsGiveUpWhileTheNodesStart) {
  // Holds for this thread until the end of the test. The thread started below has no such object,
  // so its lookup stays a hard one.
  const SoftTries soft;
  // With times = -1 the fault lasts until Heal(), however often the lookup is repeated.
  cluster_->Inject({.program = ZuveProgramId, .procedure = kLookup, .times = -1, .status = ESRCH});
  VolumeRoot root;
  const VolumeLink link{.name = "starts", .type = VolLinkAttrTypeWritable};
  EXPECT_EQ(Find(link, &root), EAGAIN);

  // Even while a hard one goes on asking for the same volume.
  cluster_->Log();
  std::thread hard([&] {
    VolumeRoot found;
    EXPECT_EQ(Find(link, &found), ENOENT);
  });
  // The second soft lookup must meet one that is under way. Log() was called before the thread
  // began, so the requests of the first lookup don't end this wait too early.
  cluster_->AwaitRequests(1, ZuveProgramId, kLookup);
  EXPECT_EQ(Find(link, &root), EAGAIN);
  // From here the cluster answers for itself. It has no volume called "starts", so the hard lookup
  // ends with ENOENT.
  cluster_->Heal();
  hard.join();
}

TEST_F(ZuveQueriesTest, VolumeIsAskedForOnceAtATime) {
  // The delay keeps the first lookup open long enough for the other threads to join it.
  cluster_->Inject({.program = ZuveProgramId, .procedure = kLookup, .delayMs = 50});
  const VolumeLink link{.name = kRoot, .type = VolLinkAttrTypeWritable};
  VolumeRoot roots[4];
  std::vector<std::thread> threads;
  for (VolumeRoot& root : roots) {
    // Capturing root by reference is fine although the loop moves on: it names an element of
    // roots, which outlives the threads, and each thread writes only its own.
    threads.emplace_back([&] { EXPECT_EQ(Find(link, &root), 0); });
  }
  for (std::thread& t : threads) t.join();
  // One of the four threads sends the request, and the other three take its result, which is
  // marked as coming from the cache.
  int remembered = 0;
  for (const VolumeRoot& root : roots) {
    EXPECT_EQ(root.fid, client_->GetRootFid());
    remembered += root.fromVolCache;
  }
  EXPECT_EQ(remembered, 3);
  EXPECT_EQ(Asked(kLookup), 1u);

  VolumeRoot root;
  // Looks only at what is remembered: the root volume was found above, while "other" was never
  // asked for.
  EXPECT_TRUE(client_->volumes().TryGetCidForVolume(link, &root));
  EXPECT_FALSE(client_->volumes().TryGetCidForVolume({.name = "other"}, &root));
}

TEST_F(ZuveQueriesTest, RememberedVolumesAge) {
  VolumeLookup& volumes = client_->volumes();
  VolumeLink link{.name = kRoot, .type = VolLinkAttrTypeWritable, .mtimeMs = 100};
  VolumeRoot root;
  ASSERT_EQ(Find(link, &root), 0);
  const uint32_t cid = root.fid.cid;
  // The steps build on each other, so their order matters. While the link has an mtime, a changed
  // one causes a new lookup and age doesn't; with mtimeMs 0 there is nothing to compare, and a day
  // (86,400,000 ms) is enough. Marking a volume stale counts only if the container is the one
  // remembered.
  const struct {
    const char* what;
    std::function<void()> change;
    bool asks;
  } steps[] = {
      {"nothing", [] {}, false},
      {"a day passes, but the link is the same", [] { time->Advance(86'400'000); }, false},
      {"another link", [&] { link.mtimeMs = 200; }, true},
      {"stale, for another container", [&] { volumes.MarkVolumeStale(kRoot, cid + 1); }, false},
      {"stale", [&] { volumes.MarkVolumeStale(kRoot, cid); }, true},
      {"unknown link", [&] { link.mtimeMs = 0; }, false},
      {"a day passes", [] { time->Advance(86'400'000); }, true},
      {"removed", [&] { volumes.RemoveVolume(kRoot); }, true},
      {"the container is removed", [&] { volumes.RemoveVolumeEntryForCid(cid); }, true},
      {"a mirror",
       [&] {
         link.type = VolLinkAttrTypeMirror;
         // Forgets the writable volume as well, so this step and the next both ask. The last step
         // doesn't: mirror and writable volume are remembered side by side.
         volumes.RemoveVolume(kRoot);
       },
       true},
      {"not the mirror", [&] { link.type = VolLinkAttrTypeWritable; }, true},
      {"the mirror again", [&] { link.type = VolLinkAttrTypeMirror; }, false},
  };
  for (const auto& step : steps) {
    SCOPED_TRACE(step.what);
    step.change();
    // Called after the change and before the lookup, so that Asked() sees the requests of this
    // step alone.
    cluster_->Log();
    EXPECT_EQ(Find(link, &root), 0);
    EXPECT_EQ(root.fromVolCache, !step.asks);
    EXPECT_EQ(Asked(kLookup), step.asks ? 1u : 0u);
  }
}

TEST_F(ZuveQueriesTest, NearestMirror) {
  zuve::ContainerRootLookupResponse mirrors;
  for (const char* place : {"/data/far/away", "/data/default-rack", "/data/other-rack"}) {
    // The two lists go together by index. The props are added after the id is set, so the size is
    // 0, 1 and 2 here and the ids are 7001, 7002 and 7003.
    mirrors.add_mirrorcontainers()->set_containerid(7001 + mirrors.mirrorvolprops_size());
    mirrors.add_mirrorvolprops()->mutable_topology()->set_topologyrestricted(place);
  }
  Answer(kLookup, 0, &mirrors);
  // An earlier test may have left a mirror in the cache, and then the injected answer would not be
  // asked for.
  client_->volumes().RemoveVolume(kRoot);
  VolumeRoot root;
  EXPECT_EQ(Find({.name = kRoot, .type = VolLinkAttrTypeMirror}, &root), 0);
  // The second place, "/data/default-rack", wins although it isn't first in the list.
  EXPECT_EQ(root.fid.cid, 7002u);
  // The invented container must not be found by later tests.
  client_->volumes().RemoveVolume(kRoot);
}

TEST_F(ZuveQueriesTest, VolumesThatCannotBeFound) {
  VolumeRoot root;
  EXPECT_EQ(Find({.name = "x", .type = static_cast<VolLinkAttributeType>(3)}, &root), ENOENT);
  // A type that isn't known is turned down by the client itself, without a request.
  EXPECT_EQ(Asked(kLookup), 0u);
  EXPECT_EQ(Find({.name = "no such volume"}, &root), ENOENT);
  // A success without a container must not keep others waiting.
  cluster_->Inject({.program = ZuveProgramId, .procedure = kLookup, .body = ""});
  client_->volumes().RemoveVolume(kRoot);
  EXPECT_EQ(Find({.name = kRoot}, &root), ENODEV);
  // The injected answer served one request, so this lookup gets the cluster's own. It would hang
  // if the failed one had left its entry waiting.
  EXPECT_EQ(Find({.name = kRoot}, &root), 0);

  VolumeProps props;
  // The two calls report errors differently: this one as a negative number, the next as a positive
  // errno.
  EXPECT_EQ(client_->volumes().GetVolumeProp(4711, &props), -2);
  EXPECT_EQ(client_->volumes().GetVolumeProperties(1, nullptr), EINVAL);
}

// Being 64 bits wide, it lets products such as 10 * kGiB go past 32 bits.
constexpr uint64_t kGiB = 1 << 30;

TEST_F(ZuveQueriesTest, DiskStatus) {
  // A quota of 10240 MB with 2048 used gives 10 and 2 GiB. Use above the quota is cut to it, so
  // nothing less than zero is left. Without a quota the cluster's 7 and 3 GiB count. ENOENT for
  // the volume leads to the question about the cluster, whose error is then the result, but EPERM
  // ends the matter at once.
  const struct {
    const char* what;
    int quotaMb, usedMb;
    int volumeStatus, clusterStatus;
    int expected;
    DiskStatus status;
  } cases[] = {
      {"quota", 10240, 2048, 0, 0, 0, {10 * kGiB, 2 * kGiB}},
      {"more than the quota", 1024, 2048, 0, 0, 0, {kGiB, kGiB}},
      {"no quota", 0, 2048, 0, 0, 0, {7 * kGiB, 3 * kGiB}},
      {"unknown volume", 0, 0, ENOENT, 0, 0, {7 * kGiB, 3 * kGiB}},
      {"nothing known", 0, 0, ENOENT, EACCES, EACCES, {}},
      {"refused", 0, 0, EPERM, 0, EPERM, {}},
  };
  zuve::ClusterInfoResponse sizes;
  sizes.set_clustercapacitysizemb(7 * 1024);
  sizes.set_clusteroccupiedsizemb(3 * 1024);
  for (const auto& c : cases) {
    for (const bool async : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.what << (async ? ", asynchronous" : ""));
      zuve::VolumeLookupResponse volume;
      volume.set_clustercapacitysizemb(7 * 1024);
      volume.set_clusteroccupiedsizemb(3 * 1024);
      volume.mutable_volinfo()->mutable_volproperties()->set_volumequotasizemb(c.quotaMb);
      volume.mutable_volinfo()->mutable_volquota()->set_volumequotasizemb(c.quotaMb);
      volume.mutable_volinfo()->mutable_volquota()->set_volumeusedsizemb(c.usedMb);
      Answer(zuve::VolumeLookupProc, c.volumeStatus, &volume);
      Answer(zuve::ClusterInfoProc, c.clusterStatus, &sizes);
      DiskStatusWA disk;
      disk.fid = client_->GetRootFid();
      if (async) {
        SyncWrapper done;
        // Both disk and done must live until Wait() returns, since the request reports to them
        // from elsewhere.
        disk.Start(*client_, &SyncWrapper::Signal, &done);
        EXPECT_EQ(done.Wait(), c.expected);
      } else {
        EXPECT_EQ(disk.Wait(*client_), c.expected);
      }
      EXPECT_EQ(disk.status.capacity, c.status.capacity);
      EXPECT_EQ(disk.status.used, c.status.used);
      // Not every case asks about the cluster. An answer left over would be taken by the next
      // case.
      cluster_->Heal();
    }
  }
}

TEST_F(ZuveQueriesTest, ConnectString) {
  zuve::ClusterInfoResponse info;
  info.set_zkconnectstring("old:5181");
  // Nothing is injected yet, so this is what the cluster itself says.
  EXPECT_EQ(GetZkConnectString(*client_), "127.0.0.1:5181");
  for (const bool known : {true, false}) {
    cluster_->Inject({.program = ZuveProgramId,
                      .procedure = zuve::GetZkConnectStringProc,
                      .reject = 2});  // a ZUVE that doesn't know the procedure
    Answer(zuve::ClusterInfoProc, 0);
    if (known) Answer(zuve::ClusterInfoProc, 0, &info);
    // When the newer procedure is refused, the string comes from the cluster info. If that has
    // none either, the result is empty.
    EXPECT_EQ(GetZkConnectString(*client_), known ? "old:5181" : "");
    cluster_->Heal();
  }
}

TEST_F(ZuveQueriesTest, Users) {
  zuve::ResolveUserResponse found;
  found.mutable_creds()->set_uid(7);
  found.mutable_creds()->set_username("grace");
  found.mutable_creds()->set_encryptedimpersonationmsg("secret");
  uint32_t uid = 0, gid = 0;
  UserInfo user;
  Answer(zuve::ResolveUserProc, 0, &found);
  // The reply has status 0 and a uid, but a user without any group counts as not found.
  EXPECT_EQ(GetUserInfoFromZUVE(*client_, "grace", 0, &uid, &user), ENOENT) << "no groups";
  found.mutable_creds()->add_gids(8);
  found.mutable_creds()->add_gids(9);
  // The call has to repeat the question by itself after this answer; the caller sees only the
  // success that follows.
  Answer(zuve::ResolveUserProc, ErrServerRetry);
  Answer(zuve::ResolveUserProc, 0, &found);
  EXPECT_EQ(GetUserInfoFromZUVE(*client_, nullptr, 7, &uid, &user), 0);
  EXPECT_EQ(uid, 7u);
  EXPECT_EQ(user.gids, (std::vector<uint32_t>{8, 9}));
  EXPECT_EQ(user.userName, "grace");
  EXPECT_EQ(user.encryptedImpersonationMsg, "secret");

  zuve::ResolveCredsResponse ids;
  ids.set_uid(11);
  ids.set_gid(12);
  Answer(zuve::ResolveCredsProc, 0, &ids);
  EXPECT_EQ(GetUserCredsFromZUVE(*client_, nullptr, "staff", &uid, &gid), 0);
  // Only a group was asked for, so uid keeps the 7 from before and the 11 in the reply is ignored.
  EXPECT_EQ(uid, 7u);
  EXPECT_EQ(gid, 12u);
  Answer(zuve::ResolveCredsProc, EOPNOTSUPP);
  EXPECT_EQ(GetUserCredsFromZUVE(*client_, "x", "y", &uid, &gid), EOPNOTSUPP);
}

// Requests of a handle that has just connected carry its own proof, or a newer one.
TEST_F(ZuveQueriesTest, TheLatestProofOfAUserCounts) {
  clientInitParams->resolveUserAtServer = true;
  for (const char* const proof : {"first", "second"}) {
    zuve::ResolveUserResponse found;
    found.mutable_creds()->set_uid(7);
    found.mutable_creds()->add_gids(8);
    found.mutable_creds()->set_encryptedimpersonationmsg(proof);
    Answer(zuve::ResolveUserProc, 0, &found);
    uint32_t uid = 0;
    UserInfo user;
    EXPECT_EQ(GetUserInfoFromZUVE(*client_, "grace", 0, &uid, &user), 0);
    // In the second round the cache has already seen "first", which must not come back in place of
    // the newer proof.
    EXPECT_EQ(client_->uidCache().getEncryptedImpersonationMsg(7, proof), proof);
  }
  // Each call goes to the server, even for a user resolved just before.
  EXPECT_EQ(Asked(zuve::ResolveUserProc), 2u);
  // The parameters are shared, so later tests would otherwise resolve users at the server too.
  clientInitParams->resolveUserAtServer = false;
}

// The node may be fine for others, but the next request goes elsewhere.
TEST_F(ZuveQueriesTest, ShortQuestionsLeaveASilentNode) {
  // On a hard mount a request would normally be repeated without end, so the timeout below can
  // come only from the limit given to the call.
  ASSERT_TRUE(client_->mountMode().IsHard());
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::ResolveUserProc,
                    .status = ENOENT,
                    .delayMs = 600'000});
  const auto ask = [] {
    uint32_t uid = 0;
    UserInfo user;
    return GetUserInfoFromZUVE(*client_, nullptr, 0, &uid, &user, 2'000);
  };
  // Errors are zero or positive, so -1 means that the call hasn't returned.
  std::atomic<int> err = -1;
  std::thread asker([&] { err = ask(); });
  EXPECT_TRUE(test::Eventually([&] {
    // The call waits by the test clock, which stands still unless it is moved here.
    time->Advance(10);
    return err >= 0;
  }));
  asker.join();
  EXPECT_EQ(err, ETIMEDOUT);
  // Runs without anyone moving the clock, so it must get its answer at once, from another node.
  EXPECT_EQ(ask(), 0);
  const std::vector<test::Request> asked = cluster_->Requests(ZuveProgramId, zuve::ResolveUserProc);
  ASSERT_EQ(asked.size(), 2u);
  EXPECT_NE(asked[0].server, asked[1].server);
}

TEST_F(ZuveQueriesTest, VolumesAndTiers) {
  const uint32_t root = client_->GetRootFid().cid;
  zuve::VolumeContainersResponse containers;
  EXPECT_EQ(ListVolumeContainers(*client_, root, root, &containers), 0);
  EXPECT_FALSE(containers.containers().empty());
  // Starts as true, so that the check shows the call has written it.
  bool isMirror = true;
  EXPECT_EQ(IsMirrorVolume(*client_, root, &isMirror), 0);
  EXPECT_FALSE(isMirror);

  Answer(zuve::TierLookupProc, ENOENT);
  zuve::TierLookupResponse tier;
  EXPECT_EQ(GetTierProps(*client_, 3, &tier), ENOENT);
}

}  // namespace
}  // namespace vexa::fs
