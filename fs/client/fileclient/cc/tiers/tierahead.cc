#include "fs/client/fileclient/cc/tiers/tierahead.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/chunk_lookup.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/tiers/advise.h"
#include "fs/client/fileclient/cc/tiers/tiergateway.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

// Windows of one client's files that are being fetched. The client waits for them before it goes.
class TierReadAheads : public ClientExtension {
 public:
  static TierReadAheads& Of(VexClient& client) {
    ClientExtension* e = client.extension(VexClient::kTiers);
    if (!e) e = client.SetExtension(VexClient::kTiers, std::make_unique<TierReadAheads>());
    return static_cast<TierReadAheads&>(*e);
  }
  ~TierReadAheads() override {
    MutexLock lock(mtx_);
    while (running_ != 0) ended_.Wait(mtx_);
  }

  void Started() {
    MutexLock lock(mtx_);
    ++running_;
  }
  void Ended() {
    MutexLock lock(mtx_);
    if (--running_ == 0) ended_.NotifyAll();
  }

 private:
  Mutex mtx_;
  CondVar ended_;
  int running_ VEXA_GUARDED_BY(mtx_) = 0;
};

// One window. Failures concern nobody: the reader will try for himself. So it isn't patient either.
class TieredDoReadAheadWA : public AsyncOp<TieredDoReadAheadWA> {
 public:
  InodeRef file;
  uint64_t start = 0;  // what is left of it
  uint64_t end = 0;
  uint64_t ecStripeletSize = 0;
  bool tokensOnly = false;

 private:
  friend AsyncOp;

  void Run(int) {
    if (start >= end || !file->isOpen() || client().closeInProgress()) return Complete(0);
    lookup_.inode = file.get();
    lookup_.offset = start;
    Do<&TieredDoReadAheadWA::ChunkFound>(&lookup_);
  }

  // The part that one record tells of.
  void ChunkFound(int err) {
    constexpr uint64_t kRecord = uint64_t{kClustersInWindow} * kTierCluster;
    const ChunkFid& chunk = lookup_.chunk;
    if (err || chunk.eof) return Complete(err);
    const ChunkSlice slice = SliceAt(LayoutOf(*file), start, end - start);
    offset_ = slice.offset;
    length_ = std::min(slice.length, kRecord - offset_ % kRecord);
    start += length_;
    if (chunk.fid.cid == 0) return Run(0);
    get_.inode = file.get();
    get_.chunk = chunk.fid;
    get_.clusterIdx = offset_ / kTierCluster;
    get_.forceSoftMount = true;
    Do<&TieredDoReadAheadWA::GotRecord>(&get_);
  }
  void GotRecord(int err) {
    if (err) return Complete(err);
    if (tokensOnly) return Run(0);
    constexpr uint64_t kMostAdvised = 4 << 20;
    const uint64_t first = offset_ / kTierBlock * kTierBlock;
    const uint64_t last = (offset_ + length_ + kTierBlock - 1) / kTierBlock * kTierBlock;
    tokens_.clear();
    FillTokens(get_.info, get_.chunk, first, last, &tokens_);  // up to the first damaged cluster
    reads_ = PlanFragReads(tokens_, kMostAdvised);
    std::erase_if(reads_, [](const TierFragRead& read) { return !read.isOffloaded; });
    next_ = 0;
    AdviseNext(0);
  }

  void AdviseNext(int) {
    if (next_ == reads_.size()) return Run(0);
    advise_.inode = file.get();
    advise_.read = &reads_[next_++];
    advise_.ecStripeletSize = ecStripeletSize;
    Do<&TieredDoReadAheadWA::Advised>(&advise_);
  }
  void Advised(int) {
    const TierFragRead& read = *advise_.read;
    OfflineCidCache& offline = StripeletTokenCache::Of(file.get()).offlineCids;
    if (!offline.IsContainerOffline(read.frag.fid.cid) ||
        !TieredGatewayReadWA::CanAskForObject(read)) {
      return AdviseNext(0);
    }
    gateway_.chunk = get_.chunk;
    gateway_.AskForObject(read);
    Do<&TieredDoReadAheadWA::AdviseNext>(&gateway_);
  }

  GetFidForOffsetWA lookup_;
  uint64_t offset_ = 0;  // in the chunk
  uint64_t length_ = 0;
  GetStripeletTokenWA get_;
  std::vector<StripeletTokenParam> tokens_;
  std::vector<TierFragRead> reads_;
  size_t next_ = 0;
  TieredFragAdviseWA advise_;
  TieredGatewayReadWA gateway_;
};

void IssueTierReadAhead(Inode* file, const RAState::Window& window, uint64_t ecStripeletSize,
                        bool tokensOnly) {
  const uint64_t end = std::min(window.start + window.length, file->fileSize());
  if (window.start >= end) return;
  const Fid& fid = file->primaryFid();
  TRACE(Client, DEBUG, "Issue TRA %s fid %u.%u.%u RA %lu %lu",
        tokensOnly ? "tokensOnly" : "tokensAndAdvise", fid.cid, fid.cinum, fid.uniq, window.start,
        end - window.start);
  auto* const wa = new TieredDoReadAheadWA;
  wa->file = InodeRef::Share(file);
  wa->start = window.start;
  wa->end = end;
  wa->ecStripeletSize = ecStripeletSize;
  wa->tokensOnly = tokensOnly;
  VexClient& client = *file->client();
  TierReadAheads::Of(client).Started();
  const DispatchCallback ended = [](void* arg, int) {
    auto* const done = static_cast<TieredDoReadAheadWA*>(arg);
    TierReadAheads& all = TierReadAheads::Of(*done->file->client());
    delete done;
    all.Ended();
  };
  wa->Start(client, ended, wa);
}

}  // namespace

void UpdateTierReadAhead(const TieredRead& read, uint64_t ecStripeletSize) {
  Inode* const file = read.inode;
  if (!file->isRegular() || !file->isOpen()) return;
  // Into the next chunk only from the last window of this one.
  const uint64_t chunkEnd = read.offset + SliceAt(LayoutOf(*file), read.offset, INT64_MAX).length;
  const RAState::Windows windows =
      StripeletTokenCache::Of(file).TrackRead(read.offset, read.buffers.length, chunkEnd);
  IssueTierReadAhead(file, windows.tokens, ecStripeletSize, true);
  IssueTierReadAhead(file, windows.advise, ecStripeletSize, false);
}

}  // namespace vexa::fs
