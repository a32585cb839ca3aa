// Records of where offloaded data lies, for blocking and asynchronous callers. The test answers for
// the servers.

#include "fs/client/fileclient/cc/tiers/tiertokens.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/common/clock.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Fetches the places and tokens of offloaded clusters and checks how often the servers are asked
// for them. Answer plants a cluster scan and the gateway's reply to it, Fetch sends a request down
// the blocking or the asynchronous road, and Scans shows whether the inode's StripeletTokenCache
// spared the server a question. Planted answers are used in the order of injection, and one with
// times -1 stays. OfflineCidCache is tested apart from all this.
constexpr int kGateway = SORNGatewayServerProgramId;
constexpr int kLocations = sorngateway::GetVcdLocationsProc;

class TierTokensTest : public test::ClientTest, public testing::WithParamInterface<bool> {
 protected:
  void SetUp() override {
    time_.SkipSleeps();
    file_ = test::NewFile(*client_);
    // The record starts after the file is made, so that its creation isn't counted in a test.
    cluster_->Log();
  }

  // Answers with offloaded clusters and where they are. `token` is that of the scan.
  static void Answer(uint64_t first, uint64_t end, const std::string& token, bool hasMore,
                     const test::Fault& how = {.times = -1}, bool isCorrupt = false) {
    // Both replies expire in an hour, long after the 601 seconds that a test lets pass. What is
    // dropped there is too old for the cache, though its token is still good.
    const auto expiryMs = static_cast<uint64_t>(clk::WallMs() + 3'600'000);
    ScanFileClustersResponse scan;
    sorngateway::GetVcdLocationsResponse locations;
    scan.set_status(0);
    scan.set_hasmore(hasMore);
    scan.set_vcdlocationtoken(token);
    scan.set_vcdtokenexpirytime(expiryMs);
    locations.set_status(0);
    locations.add_stripeletaccesstokens("for " + token);
    locations.set_accesstokenexpirytime(expiryMs);
    // A cluster has the same position in both replies. The fragments follow each other in file
    // 9.9.9, cluster i at i * kTierCluster, so neighbours can be joined to one read.
    for (uint64_t i = first; i < end; ++i) {
      auto& cluster = *scan.add_clusters();
      cluster.set_idx(i);
      cluster.set_purged(true);
      for (uint32_t b = 0; b < kBlocksInCluster; ++b) cluster.add_brep()->set_crc(1);
      auto& location = *locations.add_vcdlocationinfo();
      location.set_isvcdcorrupted(isCorrupt);
      auto& frag = *location.mutable_firstfrag();
      Fid(9, 9, 9).CopyTo(frag.mutable_fid());
      frag.set_offset(i * kTierCluster);
      frag.set_length(kTierCluster);
    }
    test::Fault fault = how;
    fault.program = FileServerProgramId;
    fault.procedure = FileClusterScanProc;
    fault.body = scan.SerializeAsString();
    cluster_->Inject(fault);
    fault.program = kGateway;
    fault.procedure = kLocations;
    fault.body = locations.SerializeAsString();
    cluster_->Inject(fault);
  }

  // The caller keeps fetch and can look at its tokens afterwards. On the asynchronous road fetch
  // and done are in use until Signal comes, hence the wait before returning.
  int Fetch(uint64_t firstCluster, uint32_t numClusters, FetchTieredTokensWA* fetch) {
    fetch->inode = file_.get();
    fetch->chunk = file_->primaryFid();
    fetch->reqOff = firstCluster * kTierCluster;
    fetch->reqLength = numClusters * kTierCluster;
    if (!GetParam()) return fetch->Wait(*client_);
    SyncWrapper done;
    fetch->Start(*client_, &SyncWrapper::Signal, &done);
    return done.Wait();
  }
  int Fetch(uint64_t firstCluster = 0, uint32_t numClusters = 2) {
    FetchTieredTokensWA fetch;
    return Fetch(firstCluster, numClusters, &fetch);
  }
  static size_t Scans() {
    return cluster_->Requests(FileServerProgramId, FileClusterScanProc).size();
  }

  clk::TestTime time_;
  InodeRef file_;
};

INSTANTIATE_TEST_SUITE_P(Roads, TierTokensTest, testing::Bool(), [](const auto& info) {
  return std::string(info.param ? "Asynchronous" : "Blocking");
});

TEST_P(TierTokensTest, EachScanHasItsToken) {
  Answer(0, 40, "one", true, {.times = 1});
  Answer(40, 64, "two", false, {.times = 1});
  FetchTieredTokensWA fetch;
  // Clusters 38 and 39 come from the first scan, 40 and 41 from the second. Their fragments
  // adjoin, yet two reads are planned, the second from cluster 40, as a read carries one token.
  ASSERT_EQ(Fetch(38, 4, &fetch), 0);
  ASSERT_EQ(fetch.tokens.size(), 4u);
  const auto reads = PlanFragReads(fetch.tokens, kTierCluster * 4);
  ASSERT_EQ(reads.size(), 2u);
  EXPECT_EQ(reads[0].accessToken->token, "for one");
  EXPECT_EQ(reads[1].accessToken->token, "for two");
  EXPECT_EQ(reads[1].frag.offset, 40 * kTierCluster);

  std::vector<std::string> asked;
  for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileClusterScanProc)) {
    const auto scan = r.As<ScanFileClustersRequest>();
    asked.push_back(std::to_string(scan.idx()) + "+" + std::to_string(scan.count()));
  }
  for (const test::Request& r : cluster_->Requests(kGateway, kLocations)) {
    asked.push_back(r.As<sorngateway::GetVcdLocationsRequest>().vcdlocationtoken());
  }
  // The window of 64 clusters is asked for, not just the four wanted. The first answer ends at 40
  // with more to come, so the next scan starts there and asks for 64 - 40 = 24.
  EXPECT_EQ(asked, (std::vector<std::string>{"0+64", "40+24", "one", "two"}));
}

TEST_P(TierTokensTest, KeptUntilSomethingChanges) {
  Answer(0, 64, "token", false);
  // An unchanged number of scans means that the cache answered. A call that returns false has
  // filled the cache again, so the next one is expected to return true.
  const auto isKept = [this] {
    const size_t before = Scans();
    EXPECT_EQ(Fetch(), 0);
    return Scans() == before;
  };
  EXPECT_FALSE(isKept());
  EXPECT_TRUE(isKept());
  EXPECT_GT(StripeletTokenCache::Of(file_.get()).cachedBytes(), 0u);
  {
    const ActAs other(std::make_shared<Identity>(Identity{.uid = 77, .gids = {77}}));
    EXPECT_FALSE(isKept());
    EXPECT_TRUE(isKept());
    // This runs as user 77 and drops that user's entry. The first user's entry outlives it, as the
    // check after this block shows.
    TieredTokenInvalidate(file_.get(), file_->primaryFid(), 0, kTierCluster);
    EXPECT_FALSE(isKept());
  }
  EXPECT_TRUE(isKept());

  const struct {
    const char* what;
    std::function<void()> change;
  } changes[] = {
      {"a write",
       [&] {
         char byte = 'x';
         const iovec iov = {&byte, 1};
         EXPECT_EQ(file_->writes().WriteBuffered({.iov = &iov, .numIov = 1, .length = 1}), 1);
         EXPECT_EQ(file_->writes().FlushBuffers(), 0);
       }},
      {"a cut",
       [&] {
         VexClntFileAttr attr;
         attr.mask = TruncateBit;
         EXPECT_EQ(SetAttr(*client_, file_->primaryFid(), attr, true, false, nullptr), 0);
       }},
      {"somebody else's write",
       [&] {
         VexClntFileAttr attr = file_->fattr();
         ++attr.mtime;
         file_->SetAttrs(attr);
       }},
      {"the same, and the time is set back",
       [&] {
         VexClntFileAttr attr = file_->fattr();
         ++attr.ctime;
         file_->SetAttrs(attr);
       }},
      {"another opens it", [&] { file_->Opened(false); }},
      {"memory is short", [&] { StripeletTokenCache::Of(file_.get()).DropCaches(); }},
      {"ten minutes", [&] { time_.Advance(601'000); }},
  };
  for (const auto& c : changes) {
    SCOPED_TRACE(c.what);
    c.change();
    EXPECT_FALSE(isKept());
    EXPECT_TRUE(isKept());
  }
  file_->Closed(false);
}

TEST_P(TierTokensTest, DamageIsForgottenOnceRepaired) {
  Answer(0, 64, "token", false, {.times = 1}, true);
  Answer(0, 64, "token", false);
  // This call uses up the answer with the corrupt locations. If EIO were kept, the next call
  // wouldn't get to the good answer.
  EXPECT_EQ(Fetch(), EIO);
  EXPECT_EQ(Fetch(), 0);
}

TEST_P(TierTokensTest, ALargeFileNeedsLittleMemory) {
  Answer(0, 0, "none", false);
  // Empty replies are kept too: window 299 costs no second scan. Window 0 has been pushed out by
  // then and costs the 301st.
  for (uint64_t window = 0; window < 300; ++window) {
    ASSERT_EQ(Fetch(window * kClustersInWindow, 1), 0);
  }
  EXPECT_EQ(Scans(), 300u);
  EXPECT_EQ(Fetch(299 * kClustersInWindow, 1), 0);
  EXPECT_EQ(Scans(), 300u);
  EXPECT_EQ(Fetch(0, 1), 0);
  EXPECT_EQ(Scans(), 301u);
  EXPECT_LT(StripeletTokenCache::Of(file_.get()).cachedBytes(), 8u << 20);
}

TEST_P(TierTokensTest, TriesAgainWhereThatHelps) {
  const struct {
    const char* what;
    test::Fault fault;
    int result;
    size_t scans, locations;
  } cases[] = {
      {"gateway is busy",
       {.program = kGateway, .procedure = kLocations, .times = 4, .status = EAGAIN},
       0,
       1,
       5},
      {"gateway refuses",
       {.program = kGateway, .procedure = kLocations, .status = EACCES},
       EACCES,
       1,
       1},
      {"no right to read",
       {.program = FileServerProgramId, .procedure = FileClusterScanProc, .status = EACCES},
       EACCES,
       1,
       0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    cluster_->Heal();
    cluster_->Log();
    StripeletTokenCache::Of(file_.get()).DropCaches();
    // Injected ahead of the good answers, so it is used first. A busy gateway fails 4 times and
    // answers the 5th request without another scan; EACCES from either server ends the fetch at
    // once.
    cluster_->Inject(c.fault);
    Answer(0, 64, "token", false);
    EXPECT_EQ(Fetch(), c.result);
    EXPECT_EQ(Scans(), c.scans);
    EXPECT_EQ(cluster_->Requests(kGateway, kLocations).size(), c.locations);
  }
}

// One caller asks, the others wait. When that fails, each of them tries for itself.
TEST_P(TierTokensTest, WhoeverWaitsAsksHimselfAfterAFailure) {
  // The first scan fails one reader, the second scan fails the next one who asks, and the third
  // serves the other 6. The delay lets readers gather behind the one who is asking.
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = FileClusterScanProc,
                    .times = 2,
                    .status = EACCES,
                    .delayMs = 300});
  Answer(0, 64, "token", false);
  std::atomic<int> failed{0};
  std::vector<std::thread> readers;
  for (int i = 0; i < 8; ++i) {
    readers.emplace_back([&] { failed += Fetch() != 0; });
  }
  for (std::thread& reader : readers) reader.join();
  EXPECT_EQ(failed, 2);
  EXPECT_EQ(Scans(), 3u);
}

TEST(OfflineContainers, AreForgottenTogether) {
  clk::TestTime time;
  OfflineCidCache cids;
  // There is room for 8, so the ninth mark pushes out 1. Marking 9 again takes no further place,
  // else 2 would be gone as well.
  for (uint32_t cid = 1; cid <= 9; ++cid) cids.MarkContainerOffline(cid);
  cids.MarkContainerOffline(9);
  EXPECT_FALSE(cids.IsContainerOffline(1));
  EXPECT_TRUE(cids.IsContainerOffline(2));
  time.Advance(200'000);
  cids.MarkContainerOffline(10);
  EXPECT_FALSE(cids.IsContainerOffline(2));
  // Now 10 is 101 seconds old and the first marks are 301. It goes with them: a late mark doesn't
  // outlive the group.
  time.Advance(101'000);
  EXPECT_FALSE(cids.IsContainerOffline(10));
}

}  // namespace
}  // namespace vexa::fs
