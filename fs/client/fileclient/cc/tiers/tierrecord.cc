/*
 * Builds the record of where a window's clusters are, and works out from it what to request.
 * AddScan adds clusters, then AddLocations gives fragments and access tokens to those that this
 * scan found offloaded, before another scan is added. FillTokens cuts a read into one token per
 * cluster, with the stored bytes it wants, and PlanFragReads joins these into requests. A reply
 * with too many blocks or with clusters out of order gives EPROTO.
 */
#include "fs/client/fileclient/cc/tiers/tierrecord.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {
namespace {

int TakeCluster(const ScanFileClustersResponse::Cluster& msg, TierClusterInfo* cluster) {
  // `blocks` has room for 8, so this must come before the loop that fills it.
  if (msg.brep_size() > static_cast<int>(kBlocksInCluster)) return EPROTO;
  cluster->numBlocks = static_cast<uint8_t>(msg.brep_size());
  cluster->state = msg.purged() ? TierClusterInfo::kOffloaded : TierClusterInfo::kLocal;
  cluster->ctype = static_cast<uint8_t>(msg.has_ctype() ? msg.ctype() : FCT_LZF);
  const LocalVcdidMsg& id = msg.lvcdid();
  cluster->lvcdid = {.cycleid = id.cycleid(), .seqnum = id.seqnum(), .localext = id.localext()};
  TierBlock* block = cluster->blocks;
  for (const auto& given : msg.brep()) {
    block->crc = given.crc();
    block->compressed = given.compressed();
    if (block->compressed) {
      // Keeps `storedLen` within a block and so within its 16 bits. An uncompressed block keeps
      // the default of 8192.
      if (given.clen() > kTierBlock) return EPROTO;
      block->storedLen = static_cast<uint16_t>(given.clen());
    }
    ++block;
  }
  return 0;
}

// `numTokens` tokens came with it. They follow `firstToken` older ones.
int TakeFragment(const sorngateway::VcdLocationFragment& msg, size_t firstToken, int numTokens,
                 bool needsToken, TierClusterInfo* cluster) {
  // Direct reads don't look up a token, so the index matters only otherwise. It counts within this
  // reply: index 1 after 3 older tokens becomes 4.
  if (needsToken && msg.tokenidx() >= static_cast<uint32_t>(numTokens)) return EPROTO;
  cluster->frags[cluster->numFrags++] = {
      .fid = msg.fid(),
      .offset = msg.offset(),
      .length = msg.length(),
      .tokenIdx = static_cast<uint32_t>(firstToken) + msg.tokenidx()};
  return 0;
}

// Finds the wanted blocks in the fragments, which hold the cluster's stored bytes one after the
// other. For blocks 2 and 3 of an uncompressed cluster, 16384 bytes are skipped and 16384 wanted;
// if the first fragment has 24576 bytes, its last 8192 are taken and then the first 8192 of the
// second.
void FitOffloaded(const TierClusterInfo& cluster, StripeletTokenParam* token) {
  const TierBlock* const first = cluster.blocks + token->startBlockIdx;
  const TierBlock* const last = first + token->numBlocks;
  token->isOffloaded = true;
  for (const TierBlock* b = cluster.blocks; b != first; ++b) token->startOffset += b->storedLen;
  for (const TierBlock* b = first; b != last; ++b) token->totalLength += b->storedLen;

  uint32_t skip = token->startOffset;
  for (int i = 0; i < cluster.numFrags && token->fragLength < token->totalLength; ++i) {
    StripeletTokenFrag frag = cluster.frags[i];
    if (skip >= frag.length) {
      skip -= frag.length;
      continue;
    }
    frag.offset += skip;
    frag.length = std::min(frag.length - skip, token->totalLength - token->fragLength);
    skip = 0;
    token->fragLength += frag.length;
    token->frags[token->numFrags++] = frag;
  }

  uint32_t offset = 0;
  // Fragments may end early only where the rest is zeros. If they give 16384 bytes for three
  // blocks of 8192, the third is a hole if its checksum is 0; otherwise the cluster is torn.
  for (const TierBlock* b = first; b != last; ++b) {
    offset += b->storedLen;
    if (offset > token->fragLength && b->crc != 0) token->isTorn = true;
  }
}

}  // namespace

// ---- The record

int64_t ClusterAccessInfo::UsableUntil(int64_t filledSec) const {
  constexpr int64_t kTrustedSec = 600;
  // The earliest end counts: for a record filled at 1000, a token that expires at 1300500 ms makes
  // it 1300 instead of 1600.
  int64_t until = filledSec + kTrustedSec;
  const auto limit = [&until](const TierToken& token) {
    until = std::min(until, static_cast<int64_t>(token.expiryMs / 1000));
  };
  const bool hasOffloaded = std::any_of(clusters.begin(), clusters.end(), [](const auto& c) {
    return c.state == TierClusterInfo::kOffloaded;
  });
  for (const TierToken& token : vcdTokens) {
    // Without offloaded clusters, an expiry of 0 sets no limit. With them it counts as a time long
    // past, and the record can't be used again.
    if (hasOffloaded || token.expiryMs != 0) limit(token);
  }
  for (const TierToken& token : accessTokens) limit(token);
  return until;
}

// An estimate that counts reserved capacity, not just what is filled.
uint32_t ClusterAccessInfo::MemoryUsed() const {
  size_t bytes = sizeof(*this) + clusters.capacity() * sizeof(TierClusterInfo);
  for (const auto* tokens : {&vcdTokens, &accessTokens}) {
    for (const TierToken& token : *tokens) bytes += sizeof(token) + token.token.capacity();
  }
  return static_cast<uint32_t>(bytes);
}

int AddScan(const ScanFileClustersResponse& scan, ClusterAccessInfo* info, uint32_t* numOffloaded,
            bool* isComplete) {
  *numOffloaded = 0;
  *isComplete = !scan.hasmore();
  if (scan.clusters().empty()) {
    // A reply that was cut holds at least one cluster, so the rest of the window is a hole. The
    // token is only needed if there is no other.
    *isComplete = true;
    if (!info->clusters.empty()) return 0;
  }
  const auto number = static_cast<uint32_t>(info->vcdTokens.size());
  info->vcdTokens.push_back(
      {.token = scan.vcdlocationtoken(), .expiryMs = scan.vcdtokenexpirytime()});
  for (const ScanFileClustersResponse::Cluster& msg : scan.clusters()) {
    // Clusters must come in rising order and without repeats. This also keeps the subtraction
    // below from wrapping.
    if (msg.idx() < info->firstCluster + info->clusters.size()) return EPROTO;
    const uint64_t position = msg.idx() - info->firstCluster;
    if (position >= kClustersInWindow) {
      *isComplete = true;
      break;
    }
    // Positions that the reply leaves out become default clusters, which are holes: if 3 are known
    // and position 5 comes next, 3 and 4 are holes.
    info->clusters.resize(position + 1);
    TierClusterInfo& cluster = info->clusters.back();
    if (const int err = TakeCluster(msg, &cluster)) return err;
    cluster.scan = number;
    if (msg.purged()) ++*numOffloaded;
  }
  if (info->clusters.size() == kClustersInWindow) *isComplete = true;
  return 0;
}

// True only for clusters of the latest scan, whose index is one less than the number of scan
// tokens. VcdsToLocate and AddLocations both select with it, so no AddScan may come between them.
static bool NeedsPlace(const TierClusterInfo& cluster, const ClusterAccessInfo& info) {
  return cluster.state == TierClusterInfo::kOffloaded && cluster.scan + 1 == info.vcdTokens.size();
}

std::vector<LocalVcdid> VcdsToLocate(const ClusterAccessInfo& info) {
  std::vector<LocalVcdid> vcds;
  for (const TierClusterInfo& cluster : info.clusters) {
    if (NeedsPlace(cluster, info)) vcds.push_back(cluster.lvcdid);
  }
  return vcds;
}

int AddLocations(const sorngateway::GetVcdLocationsResponse& locations, ClusterAccessInfo* info) {
  const size_t firstToken = info->accessTokens.size();
  const int numTokens = locations.stripeletaccesstokens_size();
  for (const std::string& token : locations.stripeletaccesstokens()) {
    info->accessTokens.push_back({.token = token, .expiryMs = locations.accesstokenexpirytime()});
  }

  int next = 0;
  for (TierClusterInfo& cluster : info->clusters) {
    if (!NeedsPlace(cluster, *info)) continue;
    // Locations are matched by order alone: the first belongs to the first cluster that
    // VcdsToLocate listed, and so on. Too few of them are an error.
    if (next == locations.vcdlocationinfo_size()) return EPROTO;
    const sorngateway::VcdLocationInfo& location = locations.vcdlocationinfo(next++);
    if (location.isvcdcorrupted()) {
      cluster.state = TierClusterInfo::kCorrupt;
      continue;
    }
    for (const auto* frag : {location.has_firstfrag() ? &location.firstfrag() : nullptr,
                             location.has_lastfrag() ? &location.lastfrag() : nullptr}) {
      const int err =
          frag ? TakeFragment(*frag, firstToken, numTokens, !info->isZelkDirectRead, &cluster) : 0;
      if (err) return err;
    }
  }
  return 0;
}

// ---- What a read needs from it

const TierClusterInfo& StripeletTokenParam::cluster() const {
  static constexpr TierClusterInfo kNothing;
  const uint64_t position = clusterIdx - info->firstCluster;
  // The difference is unsigned, so a cluster before the window also gives a huge position and
  // counts as a hole.
  return position < info->clusters.size() ? info->clusters[position] : kNothing;
}

// Finds out where the wanted blocks are.
static int FillTokenParamFragInfo(const Fid& chunk, StripeletTokenParam* token) {
  const TierClusterInfo& cluster = token->cluster();
  const uint32_t length = token->numBlocks * kTierBlock;
  if (cluster.state == TierClusterInfo::kCorrupt) return EIO;
  if (cluster.numBlocks == 0) {
    token->totalLength = length;
  } else if (cluster.state == TierClusterInfo::kLocal) {
    token->frags[0] = {.fid = chunk, .offset = token->start(), .length = length};
    token->numFrags = 1;
    token->totalLength = token->fragLength = length;
  } else if (token->startBlockIdx + token->numBlocks > cluster.numBlocks) {
    // TieredReadWA takes this error as a sign that the file may have been cut, and asks for its
    // size once.
    return EPROTO;
  } else {
    FitOffloaded(cluster, token);
  }
  return 0;
}

// Both bounds must be multiples of a block. From 57344 to 139264 there are three tokens: block 7
// of cluster 0, all of cluster 1, and block 0 of cluster 2. Data after the window is left out, so
// the caller needs another record for it. On an error, tokens appended earlier stay.
int FillTokens(const std::shared_ptr<const ClusterAccessInfo>& info, const Fid& chunk,
               uint64_t start, uint64_t end, std::vector<StripeletTokenParam>* tokens) {
  end = std::min(end, (info->firstCluster + kClustersInWindow) * kTierCluster);
  while (start < end) {
    const uint64_t offset = start % kTierCluster;
    const uint64_t length = std::min(end - start, kTierCluster - offset);
    StripeletTokenParam token;
    token.info = info;
    token.clusterIdx = start / kTierCluster;
    token.startBlockIdx = static_cast<uint32_t>(offset / kTierBlock);
    token.numBlocks = static_cast<uint32_t>(length / kTierBlock);
    if (!tokens->empty()) token.storedAt = tokens->back().storedAt + tokens->back().totalLength;
    if (const int err = FillTokenParamFragInfo(chunk, &token)) return err;
    tokens->push_back(std::move(token));
    start += length;
  }
  return 0;
}

// The bytes must adjoin both in the file and in the buffer. The stored bytes of a skipped cluster
// leave a gap in the buffer, so requests on either side of it aren't joined.
static bool Follows(const TierFragRead& next, const TierFragRead& read) {
  const auto isSame = [](const TierToken* a, const TierToken* b) {
    return a == b || (a && b && *a == *b);
  };
  return next.frag.fid == read.frag.fid && next.isOffloaded == read.isOffloaded &&
         next.frag.offset == read.frag.offset + read.frag.length &&
         next.to == read.to + read.frag.length && isSame(next.accessToken, read.accessToken);
}

std::vector<TierFragRead> PlanFragReads(const std::vector<StripeletTokenParam>& tokens,
                                        uint64_t most) {
  std::vector<TierFragRead> reads;
  for (size_t i = 0; i < tokens.size(); ++i) {
    const StripeletTokenParam& token = tokens[i];
    if (token.isDone || token.isTorn) continue;
    uint32_t to = token.storedAt;
    for (int f = 0; f < token.numFrags; ++f) {
      TierFragRead read = {
          .frag = token.frags[f], .isOffloaded = token.isOffloaded, .to = to, .firstToken = i};
      if (token.isOffloaded && !token.info->isZelkDirectRead) {
        // Points into the record, which the token's `info` keeps alive, so the tokens must outlive
        // the planned requests.
        read.accessToken = &token.info->accessTokens[read.frag.tokenIdx];
      }
      to += read.frag.length;
      // With a limit of 512 KiB, eight whole uncompressed clusters in a row become one request,
      // and a ninth starts another.
      if (!reads.empty() && Follows(read, reads.back()) &&
          uint64_t{reads.back().frag.length} + read.frag.length <= most) {
        reads.back().frag.length += read.frag.length;
        reads.back().numTokens = i + 1 - reads.back().firstToken;
      } else {
        reads.push_back(read);
      }
    }
  }
  return reads;
}

}  // namespace vexa::fs
