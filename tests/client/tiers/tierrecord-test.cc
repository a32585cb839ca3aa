// Where the data of offloaded files lies: random windows, as servers tell of them, against a model
// in which every stored byte has a number of its own.

#include "fs/client/fileclient/cc/tiers/tierrecord.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <random>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {
namespace {

// Tests how replies about clusters and their locations become a ClusterAccessInfo, and how
// FillTokens and PlanFragReads turn that into reads. RandomWindow makes up replies together with
// the files they describe, giving each stored byte its own number. Record takes in the replies in
// order, and the first test then carries out the planned reads on the model's files and compares
// the result. The other tests start from the small, regular pair in Replies, change one thing, and
// check the error or the tokens. The last one is about how long a record can be used.
const Fid kChunk(7, 8, 9);
// Not the first window of the chunk, so that mixing up positions in the window with those in the
// chunk would show.
constexpr uint64_t kFirstCluster = kClustersInWindow;

// Stored bytes, by their numbers; 0 for zeros.
using Bytes = std::vector<uint32_t>;

struct Window {
  std::vector<ScanFileClustersResponse> scans;
  std::vector<sorngateway::GetVcdLocationsResponse> locations;  // of each scan
  std::map<Fid, Bytes> files;                                   // of the tier, and the chunk
  std::map<uint64_t, std::vector<Bytes>> blocks;                // by cluster, as they are stored
};

// Make can be called once, since it moves the window out. A seed gives the same window again, as
// long as the order of the random draws stays as it is.
class RandomWindow {
 public:
  explicit RandomWindow(uint32_t seed) : random_(seed) {}

  Window Make() {
    // Covers the chunk from its start, so that an offset in the chunk is also the index here.
    window_.files[kChunk].resize((kFirstCluster + kClustersInWindow) * kTierCluster);
    NewScan();
    for (uint64_t i = 0; i < kClustersInWindow; ++i) {
      // A cluster left out of the replies is a hole, and the model has no blocks for it.
      if (Odds(5)) continue;
      if (Odds(8) && !window_.scans.back().clusters().empty()) NewScan();
      AddCluster(kFirstCluster + i);
    }
    // True only if the whole window is a hole, as a new scan is otherwise followed by a cluster at
    // once. The reply then says outright that nothing follows.
    if (window_.scans.back().clusters().empty()) window_.scans.back().set_hasmore(false);
    return std::move(window_);
  }

 private:
  bool Odds(uint32_t n) { return random_() % n == 0; }

  void NewScan() {
    if (!window_.scans.empty()) window_.scans.back().set_hasmore(true);
    window_.scans.emplace_back().set_vcdlocationtoken(std::to_string(window_.scans.size()));
    auto& locations = window_.locations.emplace_back();
    for (int i = 0; i < 3; ++i) {
      // Three tokens with two possible texts, so at least two are the same under different
      // indexes.
      locations.add_stripeletaccesstokens("token" + std::to_string(random_() % 2));
    }
  }

  void AddCluster(uint64_t idx) {
    ScanFileClustersResponse::Cluster& cluster = *window_.scans.back().add_clusters();
    cluster.set_idx(idx);
    cluster.set_purged(!Odds(4));
    Bytes stored;
    for (uint32_t b = 0; b < kBlocksInCluster; ++b) {
      auto& rep = *cluster.add_brep();
      Bytes block(kTierBlock);
      // Compressed blocks occur in offloaded clusters alone. Those left in the chunk are found by
      // their index there, so they need their full length.
      if (cluster.purged() && Odds(3)) {
        rep.set_compressed(true);
        rep.set_clen(1 + random_() % kTierBlock);
        block.resize(rep.clen());
      }
      // Counts from 1, which keeps 0 for zeros.
      for (uint32_t& byte : block) byte = ++last_;
      rep.set_crc(1);
      stored.insert(stored.end(), block.begin(), block.end());
      window_.blocks[idx].push_back(std::move(block));
    }
    if (cluster.purged()) {
      Offload(idx, &cluster, std::move(stored));
    } else {
      std::copy(stored.begin(), stored.end(),
                window_.files[kChunk].begin() + static_cast<ptrdiff_t>(idx * kTierCluster));
    }
  }

  void Offload(uint64_t idx, ScanFileClustersResponse::Cluster* cluster, Bytes stored) {
    // The tier may leave out zeros at the end.
    if (Odds(4)) {
      size_t end = stored.size();
      // Walks back from the last block and stops at random, possibly after dropping all of them.
      for (auto b = window_.blocks[idx].rbegin(); b != window_.blocks[idx].rend() && !Odds(3);
           ++b) {
        // The distance from the front: for the last of eight blocks, 8 - 0 - 1 = 7.
        const auto number = window_.blocks[idx].rend() - b - 1;
        // A sum of 0 tells the reader that the missing data is zeros. The model's block is zeroed
        // to match, but keeps its stored length.
        cluster->mutable_brep(static_cast<int>(number))->set_crc(0);
        end -= b->size();
        std::fill(b->begin(), b->end(), 0);
      }
      stored.resize(end);
    }
    auto& location = *window_.locations.back().add_vcdlocationinfo();
    // One in three is split in two. The + 1 allows for a first part that has everything, and keeps
    // the divisor from being 0 when all blocks were dropped.
    const size_t first = Odds(3) ? random_() % (stored.size() + 1) : stored.size();
    Place({stored.begin(), stored.begin() + static_cast<ptrdiff_t>(first)},
          location.mutable_firstfrag());
    if (first < stored.size()) {
      Place({stored.begin() + static_cast<ptrdiff_t>(first), stored.end()},
            location.mutable_lastfrag());
    }
  }

  // Mostly behind what came before, so that one request can read both.
  void Place(const Bytes& bytes, sorngateway::VcdLocationFragment* frag) {
    if (Odds(4)) ++file_;
    const Fid fid(100, file_, 1);
    Bytes& file = window_.files[fid];
    // A gap of 5 bytes, so that neighbours in the replies aren't always neighbours in the file.
    if (Odds(6)) file.resize(file.size() + 5);
    fid.CopyTo(frag->mutable_fid());
    // Has to be taken before the bytes are appended, when the size is still the place where they
    // will start.
    frag->set_offset(file.size());
    frag->set_length(static_cast<uint32_t>(bytes.size()));
    frag->set_tokenidx(random_() % 3);
    file.insert(file.end(), bytes.begin(), bytes.end());
  }

  std::mt19937 random_;
  Window window_;
  uint32_t last_ = 0;
  uint32_t file_ = 1;
};

std::shared_ptr<const ClusterAccessInfo> Record(const Window& window) {
  auto info = std::make_shared<ClusterAccessInfo>();
  info->firstCluster = kFirstCluster;
  for (size_t i = 0; i < window.scans.size(); ++i) {
    uint32_t numOffloaded = 0;
    bool isComplete = false;
    // The locations of a scan have to follow it before the next scan is added, since they are
    // matched to the clusters it has just brought.
    EXPECT_EQ(AddScan(window.scans[i], info.get(), &numOffloaded, &isComplete), 0);
    EXPECT_EQ(isComplete, i + 1 == window.scans.size());
    EXPECT_EQ(numOffloaded, window.locations[i].vcdlocationinfo_size());
    EXPECT_EQ(AddLocations(window.locations[i], info.get()), 0);
  }
  return info;
}

TEST(TierRecord, EveryStoredByteIsFoundOnce) {
  uint32_t numJoined = 0;
  for (uint32_t seed = 0; seed < 10; ++seed) {
    SCOPED_TRACE(seed);
    const Window window = RandomWindow(seed).Make();
    const auto info = Record(window);
    std::mt19937 random(seed);
    for (int i = 0; i < 20; ++i) {
      const uint64_t begin = kFirstCluster * kBlocksInCluster;
      const uint64_t first = begin + random() % (kClustersInWindow * kBlocksInCluster);
      // One to 70 blocks, cut at the end of the window, as the record knows nothing beyond it.
      const uint64_t last =
          std::min(first + 1 + random() % 70, begin + kClustersInWindow * kBlocksInCluster);
      std::vector<StripeletTokenParam> tokens;
      ASSERT_EQ(FillTokens(info, kChunk, first * kTierBlock, last * kTierBlock, &tokens), 0);

      Bytes expected;
      for (uint64_t b = first; b < last; ++b) {
        const auto cluster = window.blocks.find(b / kBlocksInCluster);
        // A hole counts with full blocks of zeros, while stored blocks count with the length they
        // have in the tier.
        const Bytes block = cluster == window.blocks.end() ? Bytes(kTierBlock)
                                                           : cluster->second[b % kBlocksInCluster];
        expected.insert(expected.end(), block.begin(), block.end());
      }
      for (const uint64_t most : {512 << 10, 0}) {
        // Zeros to begin with. No read is planned for holes and dropped blocks, so they have to
        // come out right by being left alone.
        Bytes found(tokens.back().storedAt + tokens.back().totalLength);
        ASSERT_EQ(found.size(), expected.size());
        for (const TierFragRead& read : PlanFragReads(tokens, most)) {
          const Bytes& file = window.files.at(read.frag.fid);
          // These come before the copy, which would otherwise run past the end of one of the
          // vectors.
          ASSERT_LE(read.frag.offset + read.frag.length, file.size());
          ASSERT_LE(read.to + read.frag.length, found.size());
          std::copy_n(file.begin() + static_cast<ptrdiff_t>(read.frag.offset), read.frag.length,
                      found.begin() + read.to);
          if (read.isOffloaded && read.numTokens > 1) ++numJoined;
          EXPECT_EQ(read.accessToken != nullptr, read.isOffloaded);
        }
        ASSERT_TRUE(found == expected) << first << " " << last;
      }
    }
  }
  // Makes sure that reads which serve several tokens did occur. Without them the comparison above
  // would say little about joining.
  EXPECT_GT(numJoined, 20u);
}

// A record of clusters 0 and 1, both offloaded; a case changes the replies.
struct Replies {
  ScanFileClustersResponse scan;
  sorngateway::GetVcdLocationsResponse locations;

  Replies() {
    locations.add_stripeletaccesstokens("token");
    for (uint32_t i = 0; i < 2; ++i) {
      auto& cluster = *scan.add_clusters();
      cluster.set_idx(i);
      cluster.set_purged(true);
      for (uint32_t b = 0; b < kBlocksInCluster; ++b) cluster.add_brep()->set_crc(1);
      auto& frag = *locations.add_vcdlocationinfo()->mutable_firstfrag();
      Fid(1, 2, 3).CopyTo(frag.mutable_fid());
      frag.set_offset(i * kTierCluster);
      frag.set_length(kTierCluster);
    }
  }
  // The error from taking the replies, or from reading `count` clusters.
  int Result(uint64_t cluster, uint64_t count, std::vector<StripeletTokenParam>* tokens) const {
    auto info = std::make_shared<ClusterAccessInfo>();
    uint32_t numOffloaded = 0;
    bool isComplete = false;
    // An error from taking the replies ends it here, so it comes out the same whichever clusters
    // are asked for.
    int err = AddScan(scan, info.get(), &numOffloaded, &isComplete);
    if (!err) err = AddLocations(locations, info.get());
    return err ? err
               : FillTokens(info, kChunk, cluster * kTierCluster, (cluster + count) * kTierCluster,
                            tokens);
  }
};

TEST(TierRecord, RepliesThatCantBeRight) {
  // Where both results are EPROTO, the replies are refused as a whole. Where the second is 0, the
  // fault concerns cluster 0 alone and shows when that is read: seven blocks give EPROTO, and
  // damage in the tier gives EIO. The falling index is really a repeated one, 0 after 0. With a
  // single token in the reply, index 1 is already out of range.
  const struct {
    const char* what;
    void (*change)(Replies*);
    int whole, second;  // results of reading both clusters, and the second one
  } cases[] = {
      {"as it should be", [](Replies*) {}, 0, 0},
      {"falling index", [](Replies* r) { r->scan.mutable_clusters(1)->set_idx(0); }, EPROTO,
       EPROTO},
      {"nine blocks", [](Replies* r) { r->scan.mutable_clusters(0)->add_brep(); }, EPROTO, EPROTO},
      {"few blocks", [](Replies* r) { r->scan.mutable_clusters(0)->mutable_brep()->RemoveLast(); },
       EPROTO, 0},
      {"long block",
       [](Replies* r) {
         auto& block = *r->scan.mutable_clusters(0)->mutable_brep(0);
         block.set_compressed(true);
         block.set_clen(kTierBlock + 1);
       },
       EPROTO, EPROTO},
      {"none in the window, but behind it",
       [](Replies* r) { r->scan.clear_clusters(), r->scan.set_hasmore(true); }, 0, 0},
      {"few locations", [](Replies* r) { r->locations.mutable_vcdlocationinfo()->RemoveLast(); },
       EPROTO, EPROTO},
      {"no such token",
       [](Replies* r) {
         r->locations.mutable_vcdlocationinfo(0)->mutable_firstfrag()->set_tokenidx(1);
       },
       EPROTO, EPROTO},
      {"damaged in the tier",
       [](Replies* r) { r->locations.mutable_vcdlocationinfo(0)->set_isvcdcorrupted(true); }, EIO,
       0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Replies replies;
    c.change(&replies);
    std::vector<StripeletTokenParam> tokens;
    EXPECT_EQ(replies.Result(0, 2, &tokens), c.whole);
    EXPECT_EQ(replies.Result(1, 1, &tokens), c.second);
  }
}

TEST(TierRecord, MissingDataIsAHoleOnlyWhereTheSumsSaySo) {
  Replies replies;
  // The tier has 5 of the 8 blocks of cluster 0, while all sums are still 1, so data is missing
  // that should be there.
  replies.locations.mutable_vcdlocationinfo(0)->mutable_firstfrag()->set_length(5 * kTierBlock);
  std::vector<StripeletTokenParam> tokens;
  ASSERT_EQ(replies.Result(0, 2, &tokens), 0);
  EXPECT_EQ(tokens[0].fragLength, 5 * kTierBlock);
  EXPECT_TRUE(tokens[0].isTorn);
  EXPECT_FALSE(tokens[1].isTorn);
  // Now the sums of blocks 5 to 7 agree with what is missing, and the same length is no longer
  // torn.
  for (int b = 5; b < 8; ++b) replies.scan.mutable_clusters(0)->mutable_brep(b)->set_crc(0);
  // Emptied, so that tokens[0] can only come from the new result.
  tokens.clear();
  ASSERT_EQ(replies.Result(0, 1, &tokens), 0);
  EXPECT_FALSE(tokens[0].isTorn);
  // A part of the last block that has data.
  replies.locations.mutable_vcdlocationinfo(0)->mutable_firstfrag()->set_length(5 * kTierBlock - 1);
  tokens.clear();
  ASSERT_EQ(replies.Result(0, 1, &tokens), 0);
  EXPECT_TRUE(tokens[0].isTorn);
}

TEST(TierRecord, IsUsableAsLongAsItsTokens) {
  // At second 1000, a record lasts 600 seconds at most, hence 1600 with tokens good until 2000. A
  // token that expires earlier sets the end, as with 1100 and 1200. An expiry of 0 for the first
  // token makes a record with offloaded clusters unusable, but without any the limit stays at
  // 1600.
  const struct {
    uint64_t vcdSec, accessSec;
    bool offloaded;
    int64_t until;
  } cases[] = {
      {2000, 2000, true, 1600}, {1100, 2000, true, 1100}, {2000, 1200, true, 1200},
      {0, 2000, true, 0},       {0, 0, false, 1600},      {1300, 0, false, 1300},
  };
  for (const auto& c : cases) {
    ClusterAccessInfo info;
    // Expiry is kept in milliseconds, whereas UsableUntil takes and returns seconds.
    info.vcdTokens.push_back({.token = "", .expiryMs = c.vcdSec * 1000});
    info.clusters.resize(1);
    if (c.offloaded) {
      info.clusters[0].state = TierClusterInfo::kOffloaded;
      info.accessTokens.push_back({.token = "", .expiryMs = c.accessSec * 1000});
    }
    EXPECT_EQ(info.UsableUntil(1000), c.until);
  }
}

}  // namespace
}  // namespace vexa::fs
