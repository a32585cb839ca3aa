/*
 * Runs read-ahead windows for files in the tier on worker threads. After a read,
 * UpdateTierReadAhead lets the file's StripeletTokenCache decide on two windows, one for tokens
 * and one for advice, and IssueTierReadAhead starts a task for each that isn't empty. The task
 * walks its window in TieredDoReadAhead, fetching token records and, for the advice window,
 * passing them to Advise. TierReadAheads hangs on the client, counts the running tasks and holds
 * up its own destruction until they have ended.
 */
#include "fs/client/fileclient/cc/tiers/tierahead.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/tiers/tieradvise.h"
#include "fs/client/fileclient/cc/tiers/tiergatewayread.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {
namespace {

// The windows that are being fetched for one client's files. Each has its own thread, which may
// have to wait for minutes. The client waits for them before it is destroyed.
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

  // A look at the count, not a reservation: UpdateTierReadAhead asks once and may then start two
  // windows, so 31 running can become 33.
  bool HasRoom() {
    constexpr int kMost = 32;
    MutexLock lock(mtx_);
    return running_ < kMost;
  }
  void Run(std::function<void()> window) {
    {
      MutexLock lock(mtx_);
      // Counted before the task is handed over, so the destructor can't miss a window that hasn't
      // begun yet.
      ++running_;
    }
    WorkerPool::Run([this, window = std::move(window)]() mutable {
      window();
      // The window holds an InodeRef, which has to go before the count drops: after that the
      // destructor may return.
      window = nullptr;  // releases what it holds
      MutexLock lock(mtx_);
      if (--running_ == 0) ended_.NotifyAll();
    });
  }

 private:
  Mutex mtx_;
  CondVar ended_;
  int running_ VEXA_GUARDED_BY(mtx_) = 0;
};

// Asked again between the steps of a window, so that a long one ends soon after the file or the
// client is closed.
bool IsWanted(const Inode& file) { return file.isOpen() && !file.client()->closeInProgress(); }

// Asks the servers to get a part of a chunk ready. False when there is no use in going on.
bool Advise(VexClient& client, const GetStripeletTokenWA& record, const ChunkSlice& part,
            uint64_t ecStripeletSize) {
  constexpr uint64_t kMostAtOnce = 4 << 20;
  // Widens the part to whole blocks. A part that begins at 1.5 blocks and is one block long
  // becomes blocks 1 and 2.
  const uint64_t start = part.offset / kTierBlock * kTierBlock;
  const uint64_t end = (part.offset + part.length + kTierBlock - 1) / kTierBlock * kTierBlock;
  std::vector<StripeletTokenParam> tokens;
  FillTokens(record.info, record.chunk, start, end, &tokens);  // up to the first damaged cluster
  OfflineCidCache& offline = StripeletTokenCache::Of(record.inode).offlineCids;
  for (const TierFragRead& read : PlanFragReads(tokens, kMostAtOnce)) {
    if (!read.isOffloaded) continue;
    if (!IsWanted(*record.inode)) return false;
    // The result isn't needed: the container's state, looked up after the call, decides whether
    // the gateway is asked as well.
    TieredFragAdvise(client, record.inode, read, ecStripeletSize);
    if (!offline.IsContainerOffline(read.frag.fid.cid)) continue;
    const bool isObject = TieredGatewayReadWA::CanAskForObject(read);
    // One object request covers the whole read; otherwise there is a request for each of its
    // tokens. `to` stays null, so no data comes back.
    for (size_t i = 0; i < (isObject ? 1 : read.numTokens); ++i) {
      TieredGatewayReadWA gateway;
      gateway.chunk = record.chunk;
      if (isObject) {
        gateway.AskForObject(read);
      } else {
        gateway.AskForVcd(tokens[read.firstToken + i]);
      }
      if (!IsWanted(*record.inode) || gateway.Wait(client) != 0) return false;
    }
  }
  return true;
}

// Failures are ignored, as readers fetch the data themselves.
void TieredDoReadAhead(Inode* file, RAState::Window window, uint64_t ecStripeletSize,
                       bool tokensOnly) {
  constexpr uint64_t kRecord = uint64_t{kClustersInWindow} * kTierCluster;
  const SoftTries soft;
  VexClient& client = *file->client();
  const uint64_t end = std::min(window.start + window.length, file->fileSize());
  SecondaryFid memo;
  for (uint64_t at = window.start; at < end && IsWanted(*file);) {
    ChunkFid chunk;
    if (client.fidmap().GetFidForOffset(file, at, false, &chunk, &memo) != 0 || chunk.eof) return;
    ChunkSlice part = SliceAt(LayoutOf(*file), at, end - at);
    // Cuts the piece at the next record boundary, so that one token record covers it. A piece that
    // begins three quarters into a record is at most a quarter of a record long.
    part.length = std::min(part.length, kRecord - part.offset % kRecord);
    // Must come before the check for cid 0, or the loop would look up the same chunk forever.
    at += part.length;
    if (chunk.fid.cid == 0) continue;
    GetStripeletTokenWA record;
    record.inode = file;
    record.chunk = chunk.fid;
    record.clusterIdx = part.offset / kTierCluster;
    if (record.Wait(client) != 0) return;
    if (!tokensOnly && !Advise(client, record, part, ecStripeletSize)) return;
  }
}

void IssueTierReadAhead(Inode* file, const RAState::Window& window, uint64_t ecStripeletSize,
                        bool tokensOnly) {
  if (window.length == 0) return;
  const Fid& fid = file->primaryFid();
  TRACE(Client, DEBUG, "Issue TRA %s fid %u.%u.%u RA %lu %lu",
        tokensOnly ? "tokensOnly" : "tokensAndAdvise", fid.cid, fid.cinum, fid.uniq, window.start,
        window.length);
  TierReadAheads::Of(*file->client())
      .Run(
          [file = InodeRef::Share(file), window, ecStripeletSize, tokensOnly, user = ThreadUser()] {
            // The worker thread acts for the user whose read started the window, which was
            // captured on the reader's thread.
            const ActAs as(user);
            TieredDoReadAhead(file.get(), window, ecStripeletSize, tokensOnly);
            // Also reached when the walk gave up early, as it just returns then.
            StripeletTokenCache::Of(file.get()).ReadAheadEnded(tokensOnly);
          });
}

}  // namespace

void UpdateTierReadAhead(const TieredRead& read, uint64_t ecStripeletSize) {
  Inode* const file = read.inode;
  if (!file->isRegular() || !file->isOpen()) return;
  // Asked before TrackRead, so that the cache doesn't hand out windows that wouldn't be started.
  // Such a read goes untracked.
  if (!TierReadAheads::Of(*file->client()).HasRoom()) return;
  // Windows only reach into the next chunk when they begin in this one.
  const uint64_t chunkEnd = read.offset + SliceAt(LayoutOf(*file), read.offset, INT64_MAX).length;
  const RAState::Windows windows = StripeletTokenCache::Of(file).TrackRead(
      read.offset, read.buffers.length, std::min(chunkEnd, file->fileSize()));
  IssueTierReadAhead(file, windows.tokens, ecStripeletSize, true);
  IssueTierReadAhead(file, windows.advise, ecStripeletSize, false);
}

}  // namespace vexa::fs
