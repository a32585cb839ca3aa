/*
 * Keeps records of where offloaded clusters are and what gives access to them, by chunk, window
 * and user, and fetches the missing ones. FetchTieredTokensWA walks a range window by window. For
 * each, GetStripeletTokenWA takes the record from the cache or builds it, alternating between
 * scans on the file server and locations from a map or the gateway. Once a key is in fetching_,
 * its steps have to end in Fetched, which wakes the waiting threads. The cache's mutex guards the
 * shared state and is not held while servers are asked.
 */
#include "fs/client/fileclient/cc/tiers/tiertokens.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/tiers/vcdmap.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"

namespace vexa::fs {

// ---- The cache

StripeletTokenCache& StripeletTokenCache::Of(Inode* inode) {
  InodeExtension* cache = inode->extension(Inode::kTier);
  if (!cache) {
    cache = inode->SetExtension(Inode::kTier, std::make_unique<StripeletTokenCache>(inode));
  }
  return static_cast<StripeletTokenCache&>(*cache);
}

std::shared_ptr<const ClusterAccessInfo> StripeletTokenCache::Find(const Key& key) {
  const auto it = records_.find(key);
  if (it == records_.end()) return nullptr;
  if (clk::WallSec() > it->second.usableUntilSec) {
    Erase(it);
    return nullptr;
  }
  it->second.lastUse = ++uses_;
  return it->second.info;
}

void StripeletTokenCache::Keep(const Key& key,
                               const std::shared_ptr<const ClusterAccessInfo>& info) {
  // The key must not be in the map yet, or the bytes of the replaced record would stay counted.
  // GetStripeletTokenWA sees to that: it puts the key into fetching_ under the same lock under
  // which Find failed.
  if (records_.size() == kMaxRecords) {
    Erase(std::min_element(records_.begin(), records_.end(), [](const auto& a, const auto& b) {
      return a.second.lastUse < b.second.lastUse;
    }));
  }
  records_[key] = {
      .info = info, .usableUntilSec = info->UsableUntil(clk::WallSec()), .lastUse = ++uses_};
  SetCachedBytes(cachedBytes() + info->MemoryUsed());
}

void StripeletTokenCache::Erase(std::map<Key, Record>::iterator record) {
  SetCachedBytes(cachedBytes() - record->second.info->MemoryUsed());
  records_.erase(record);
}

void StripeletTokenCache::InvalidateStripeletToken(const Fid& chunk, uint64_t clusterIdx,
                                                   uint32_t uid) {
  MutexLock lock(mtx_);
  const auto it = records_.find({chunk, clusterIdx / kClustersInWindow, uid});
  if (it != records_.end()) Erase(it);
}

bool StripeletTokenCache::BeginChangeCheck() {
  const int64_t nowMs = clk::MonoMs();
  MutexLock lock(mtx_);
  if (nowMs < askAgainMs_) return false;
  // Moving the time under the same lock lets just one thread through: after a yes at 10,000 ms,
  // others get false until 13,000 ms.
  askAgainMs_ = nowMs + kAskEveryMs;
  return true;
}

void StripeletTokenCache::ToldOfChanges(int err) {
  constexpr int64_t kPauseMs = 60'000;
  if (!err) return;  // the inode has dropped the records if necessary
  // With these errors the user has lost access or the file is gone, so the records must not serve
  // more reads. Drop locks mtx_ itself and so has to come before the lock below.
  if (err == EACCES || err == EPERM || err == ENOENT || err == ESTALE) return Drop();
  MutexLock lock(mtx_);
  askAgainMs_ = clk::MonoMs() + kPauseMs;
}

void StripeletTokenCache::Drop() {
  std::map<Key, Record> dropped;  // released after unlocking
  MutexLock lock(mtx_);
  // Tells fetches under way not to keep their records. fetching_ is left alone, since each fetch
  // removes its own key.
  ++drops_;
  records_.swap(dropped);
  SetCachedBytes(0);
}

void TieredTokenInvalidate(Inode* inode, const Fid& chunk, uint64_t reqOff, uint32_t reqLength) {
  uint32_t uid;
  if (reqLength == 0 || inode->client()->GetCallerUid(&uid) != 0) return;
  StripeletTokenCache& cache = StripeletTokenCache::Of(inode);
  constexpr uint64_t kWindow = uint64_t{kClustersInWindow} * kTierCluster;
  // The last byte counts, not the end, so a range that stops exactly at a window's end leaves the
  // next window alone. A length of 0 at offset 0 would wrap around here, hence the test above.
  for (uint64_t window = reqOff / kWindow; window <= (reqOff + reqLength - 1) / kWindow; ++window) {
    cache.InvalidateStripeletToken(chunk, window * kClustersInWindow, uid);
  }
}

// ---- The scan

int GetClusterDescOp::Prepare(VexClient& client) {
  route = {.procId = FileClusterScanProc, .fid = fid, .name = "FileClusterScanProc"};
  auto& request = Messages<ScanFileClustersRequest, ScanFileClustersResponse>();
  fid.CopyTo(request.mutable_fid());
  request.set_idx(clusterIdx);
  request.set_includeallblocks(true);
  request.set_count(count);
  request.set_needvcdlocationtoken(true);
  request.set_isfileop(true);
  return client.AddCredentials(request.mutable_creds());
}

int GetClusterDescOp::Finish(VexClient&, int err) {
  if (err) {
    TRACE_FAILURE(Client, err, "GetClusterDesc failed with err %d for fid %u.%u.%u", err, fid.cid,
                  fid.cinum, fid.uniq);
  }
  return err;
}

// ---- One record

void GetStripeletTokenWA::Run(int) {
  info = nullptr;
  cache_ = &StripeletTokenCache::Of(inode);
  key_ = {.chunk = chunk, .window = clusterIdx / kClustersInWindow};
  if (const int err = client().GetCallerUid(&key_.uid)) return Complete(err);
  MutexLock lock(cache_->mtx_);
  // The wait leads back to the start of Run, because fetched_ is woken for other keys as well and
  // the fetch may have failed. This thread then finds the record or fetches it itself.
  if (cache_->fetching_.contains(key_)) {
    return DoWaitIn<&GetStripeletTokenWA::Run>(&cache_->fetched_, cache_->mtx_);
  }
  info = cache_->Find(key_);
  if (!info) cache_->fetching_.insert(key_);
  lock.Unlock();
  if (info) return Complete(0);
  staleTries_ = 0;
  Fetch();
}

void GetStripeletTokenWA::Fetch() {
  {
    // Read before the first scan, so that a change during the fetch shows as a different count. A
    // retry reads it anew.
    MutexLock lock(cache_->mtx_);
    dropsBefore_ = cache_->drops_;
  }
  fetched_ = std::make_shared<ClusterAccessInfo>();
  fetched_->firstCluster = key_.window * kClustersInWindow;
  Scan();
}

void GetStripeletTokenWA::Scan() {
  // A scan may describe fewer clusters than asked for. With 5 known, the next one begins 5 after
  // firstCluster and asks for 5 fewer.
  const auto known = static_cast<uint32_t>(fetched_->clusters.size());
  scan_.fid = chunk;
  scan_.clusterIdx = fetched_->firstCluster + known;
  scan_.count = kClustersInWindow - known;
  Do<&GetStripeletTokenWA::Scanned>(&scan_);
}

void GetStripeletTokenWA::Scanned(int err) {
  uint32_t numOffloaded = 0;
  if (!err) err = AddScan(scan_.reply(), fetched_.get(), &numOffloaded, &isComplete_);
  if (err) return Fetched(err);
  if (numOffloaded == 0) return ScanOn();
  Locate();
}

void GetStripeletTokenWA::Locate() {
  request_.Clear();
  *request_.mutable_creds() = scan_.creds();
  request_.set_expirytime(scan_.reply().vcdtokenexpirytime());
  request_.set_vcdlocationtoken(scan_.reply().vcdlocationtoken());
  gatewayTries_ = 0;
  // All locations of a record have to come from the same source.
  if (!UsesVcdMaps() || !fetched_->accessTokens.empty()) return AskGateway(0);
  DoWaiting<&GetStripeletTokenWA::LookedUp>([this] {
    const std::shared_ptr<const VcdMap> map = GetVcdMap(client(), chunk);
    // Having no map is not an error here, so the step returns 0 and this flag tells LookedUp which
    // case it is.
    hasVcdMap_ = map != nullptr;
    locations_.Clear();
    return map ? map->Locate(VcdsToLocate(*fetched_), &locations_) : 0;
  });
}

void GetStripeletTokenWA::LookedUp(int err) {
  if (hasVcdMap_) {
    fetched_->isZelkDirectRead = true;
    Located(err);
  } else if (fetched_->isZelkDirectRead) {
    // Locations of an earlier scan came from a map that is gone now. ESTALE makes Fetched begin
    // again with an empty record, so that the sources don't mix.
    Fetched(ESTALE);
  } else {
    AskGateway(0);
  }
}

void GetStripeletTokenWA::AskGateway(int) {
  gateway_.request = {
      .fid = chunk,
      .procId = sorngateway::GetVcdLocationsProc,
      .request = &request_,
      .reply = &locations_,
      .status = [](const MessageLite& reply) -> int {
        return static_cast<const sorngateway::GetVcdLocationsResponse&>(reply).status();
      }};
  Do<&GetStripeletTokenWA::GatewayAnswered>(&gateway_);
}

void GetStripeletTokenWA::GatewayAnswered(int err) {
  constexpr int kTries = 5;
  constexpr int64_t kPauseMs = 300;
  // Pauses of 300, 600, 900 and 1200 ms lie between five calls. After the fifth, EAGAIN goes up to
  // FetchTieredTokensWA, which has pauses of its own.
  if (err == EAGAIN && ++gatewayTries_ < kTries) {
    return DoPause<&GetStripeletTokenWA::AskGateway>(kPauseMs * gatewayTries_);
  }
  Located(err);
}

void GetStripeletTokenWA::Located(int err) {
  if (!err) err = AddLocations(locations_, fetched_.get());
  if (err) return Fetched(err);
  ScanOn();
}

void GetStripeletTokenWA::ScanOn() {
  if (isComplete_) return Fetched(0);
  Scan();
}

void GetStripeletTokenWA::Fetched(int err) {
  constexpr int kStaleTries = 4;
  // Allows four fetches in all. The key stays in fetching_ meanwhile, so other threads keep
  // waiting.
  if (err == ESTALE && ++staleTries_ < kStaleTries) return Fetch();
  if (err) {
    TRACE_FAILURE(Client, err, "GetAccessToken failed with err %d for fid %u.%u.%u", err, chunk.cid,
                  chunk.cinum, chunk.uniq);
  } else {
    fetched_->clusters.shrink_to_fit();
    info = fetched_;
  }
  fetched_ = nullptr;
  {
    MutexLock lock(cache_->mtx_);
    if (info && dropsBefore_ == cache_->drops_) cache_->Keep(key_, info);
    // Follows Keep under the same lock, so that a woken thread finds a kept record instead of
    // fetching it again.
    cache_->fetching_.erase(key_);
    cache_->fetched_.WakeAll();
  }
  if (info) client().itab().CheckAndReleaseCacheMemory();
  Complete(err);
}

// ---- The tokens of a range

void FetchTieredTokensWA::Run(int) {
  tokens.clear();
  offset_ = reqOff;
  tries_ = 0;
  Next(0);
}

void FetchTieredTokensWA::Next(int) {
  if (offset_ == reqOff + reqLength) {
    inode->isOffloaded = true;
    return Complete(0);
  }
  get_.inode = inode;
  get_.chunk = chunk;
  get_.clusterIdx = offset_ / kTierCluster;
  Do<&FetchTieredTokensWA::GotRecord>(&get_);
}

void FetchTieredTokensWA::GotRecord(int err) {
  // tries_ counts over the whole range, not for each window. A hard mount keeps trying; otherwise
  // EAGAIN is returned in the end. Next resumes at offset_, so the tokens gathered so far are
  // kept.
  if (err == EAGAIN && (++tries_ < kSoftTries || client().mountMode().IsHard())) {
    return DoPause<&FetchTieredTokensWA::Next>(GatewayBackoffSecs(tries_) * int64_t{1000});
  }
  const uint64_t end = reqOff + reqLength;
  if (!err) {
    err = FillTokens(get_.info, chunk, offset_, end, &tokens);
    // The data may be repaired soon, so the next reader has to ask again.
    if (err) TieredTokenInvalidate(inode, chunk, offset_, 1);
  }
  if (err) return Complete(err);
  // Goes on to the end of the window, but not past the range, as Next tests for equality.
  offset_ = std::min(end, (get_.info->firstCluster + kClustersInWindow) * kTierCluster);
  Next(0);
}

}  // namespace vexa::fs
