// Where the data of an offloaded file is: what its file server and the tiering gateway say about a
// window of 4 MiB, and which parts of that a read needs. Plain functions; no I/O.
//
// A cluster is 64 KiB of a chunk, in blocks of 8 KiB. The tier keeps the blocks of a cluster one
// after the other, each compressed or not, in one or two fragments of its own files.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class ScanFileClustersResponse;
namespace sorngateway {
class GetVcdLocationsResponse;
}

constexpr uint32_t kTierBlock = 8192;
constexpr uint32_t kTierCluster = 65536;
constexpr uint32_t kBlocksInCluster = kTierCluster / kTierBlock;
constexpr uint32_t kClustersInWindow = 64;

// Gives access to data until it expires.
struct TierToken {
  std::string token;
  uint64_t expiryMs = 0;  // since 1970

  bool operator==(const TierToken&) const = default;
};

struct StripeletTokenFrag {
  Fid fid;  // the file that has the bytes
  uint64_t offset = 0;
  uint32_t length = 0;
  uint32_t tokenIdx = 0;  // in the record's `accessTokens`
};

// Identifies a cluster's data in the tier.
struct LocalVcdid {
  uint64_t cycleid = 0;
  uint64_t seqnum = 0;
  uint32_t localext = 0;
};

struct TierBlock {
  uint32_t crc = 0;  // of the stored bytes; 0 for zeros
  uint16_t storedLen = kTierBlock;
  bool compressed = false;
};

struct TierClusterInfo {
  enum State : uint8_t {
    kLocal,      // the file server has the data
    kOffloaded,  // only the tier has it
    kCorrupt,    // ... and knows that it is damaged
  };
  State state = kLocal;
  uint8_t ctype = 0;      // FileCompressionType
  uint8_t numBlocks = 0;  // 0: a hole
  uint8_t numFrags = 0;
  uint32_t scan = 0;  // the scan that found it: an index in `vcdTokens`
  LocalVcdid lvcdid;
  TierBlock blocks[kBlocksInCluster];
  StripeletTokenFrag frags[2];
};

// What one user may read of a window. One thread fills it; then it never changes.
struct ClusterAccessInfo {
  uint64_t firstCluster = 0;              // in the chunk
  std::vector<TierClusterInfo> clusters;  // clusters after the last one are holes
  std::vector<TierToken> vcdTokens;       // one for each scan; the gateway finds its data with it
  std::vector<TierToken> accessTokens;    // for the tier's files
  bool isZelkDirectRead = false;          // the locations came without access tokens

  // Until when it can be used if it was filled at `filledSec`. Both are seconds since 1970.
  int64_t UsableUntil(int64_t filledSec) const;
  uint32_t MemoryUsed() const;
};

// Adds the clusters of a scan after those that are known already. `numOffloaded` of them need
// locations. Unless `isComplete`, another scan has to follow, from the last known cluster on.
int AddScan(const ScanFileClustersResponse& scan, ClusterAccessInfo* info, uint32_t* numOffloaded,
            bool* isComplete);
// The clusters that the last scan found offloaded; AddLocations adds where they are.
std::vector<LocalVcdid> VcdsToLocate(const ClusterAccessInfo& info);
int AddLocations(const sorngateway::GetVcdLocationsResponse& locations, ClusterAccessInfo* info);

// What a read needs from one cluster. Lengths and offsets count stored bytes.
struct StripeletTokenParam {
  std::shared_ptr<const ClusterAccessInfo> info;
  uint64_t clusterIdx = 0;  // in the chunk
  uint32_t startBlockIdx = 0;
  uint32_t numBlocks = 0;

  StripeletTokenFrag frags[2] = {};  // their wanted parts
  uint8_t numFrags = 0;
  uint32_t startOffset = 0;  // of the first block, in the cluster's data
  uint32_t totalLength = 0;
  uint32_t fragLength = 0;  // in the fragments; the rest is a hole
  bool isTorn = false;      // only the gateway can find all data, as the checksums show
  uint32_t storedAt = 0;    // position of its data, after that of earlier clusters
  bool isOffloaded = false;
  bool isInPlace = false;  // received at its final place: see FitsInPlace
  bool isDone = false;     // read, and found correct

  const TierClusterInfo& cluster() const;  // a hole after the last known one
  uint64_t start() const { return clusterIdx * kTierCluster + startBlockIdx * kTierBlock; }
};

// Appends what a read of whole blocks, from `start` to `end` in `chunk`, needs from each cluster of
// the record's window. EIO for damaged data, EPROTO when a cluster has fewer blocks.
int FillTokens(const std::shared_ptr<const ClusterAccessInfo>& info, const Fid& chunk,
               uint64_t start, uint64_t end, std::vector<StripeletTokenParam>* tokens);

// One request for bytes of a file.
struct TierFragRead {
  StripeletTokenFrag frag;
  const TierToken* accessToken = nullptr;  // null: needs none
  bool isOffloaded = false;                // else the chunk itself has them
  uint32_t to = 0;                         // see `storedAt`
  size_t firstToken = 0;                   // the first cluster whose data it reads
  size_t numTokens = 1;
};
// Plans the requests for all clusters that aren't done or torn. Data without gaps is requested
// together, up to `most` bytes.
std::vector<TierFragRead> PlanFragReads(const std::vector<StripeletTokenParam>& tokens,
                                        uint64_t most);

}  // namespace vexa::fs
