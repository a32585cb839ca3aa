/*
 * Runs a read of chunk data that may be in the tier as a chain of callbacks: learn the volume's
 * tier, ask for changes of the file if that is due, fetch tokens, then make attempts until each
 * cluster is done. The requests of an attempt run together; PartsRead and Process take in their
 * results, and Judge turns what is left into another attempt, new tokens or an error. Clusters
 * keep their state in `fetch_.tokens`, so an attempt repeats only those that aren't done. UseTiers
 * connects this to TieredRead.
 */
#include "fs/client/fileclient/cc/tiers/tierread.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/async/together.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/tiers/tierahead.h"
#include "fs/client/fileclient/cc/tiers/tierpart.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"
#include "fs/common/throttle.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

// Gets attributes that aren't essential, so it doesn't wait as long as usual for servers that don't
// answer.
class AskForChangesOp : public GetAttrOp {
 protected:
  int Prepare(VexClient& client) override {
    const int err = GetAttrOp::Prepare(client);
    // Set after the base's Prepare, which could otherwise overwrite it.
    route.timeoutMs = 3000;
    return err;
  }
};

// Reads a part of a chunk.
class TieredReadWA : public AsyncOp<TieredReadWA> {
 public:
  static constexpr char kName[] = "tieredRead";

  TieredRead* read = nullptr;

  void Reset() {
    fetch_.Reset();
    stored_.reset();
    parts_.ops.clear();
  }

 private:
  friend AsyncOp;

  void Run(int) {
    if (TryGetVolumeTier(client(), read->chunk, &getTier_.tier)) return GotTier(0);
    getTier_.cid = read->chunk.cid;
    Do<&TieredReadWA::GotTier>(&getTier_);
  }
  void GotTier(int err) {
    tier_ = getTier_.tier;
    if (err) return Complete(err);
    isSizeKnown_ = false;
    if (!StripeletTokenCache::Of(read->inode).BeginChangeCheck()) return FetchFirstTokens();
    AskForChanges();
  }
  void AskForChanges() {
    isSizeKnown_ = true;
    changes_.fid = read->inode->primaryFid();
    changes_.forceSoftMount = true;
    Do<&TieredReadWA::ToldOfChanges>(&changes_);
  }
  void ToldOfChanges(int err) {
    // An error doesn't end the read, which goes on with the size it knows.
    StripeletTokenCache::Of(read->inode).ToldOfChanges(err);
    FetchFirstTokens();
  }
  void FetchFirstTokens() {
    // The file may have been cut since the caller looked at its size.
    const uint64_t size = std::max(read->inode->fileSize(), read->offset);
    // `size` is at least the offset, so a read from past the end gets length 0 and not a wrapped
    // difference. The shorter length stays in `read`.
    read->buffers.length =
        static_cast<uint32_t>(std::min<uint64_t>(read->buffers.length, size - read->offset));
    read->count = 0;
    if (read->buffers.length == 0) return Complete(0);
    const uint64_t start = read->buffers.startOff;
    const uint64_t end = start + read->buffers.length;
    fetch_.inode = read->inode;
    fetch_.chunk = read->chunk;
    // Checksums cover whole blocks, so the request is widened to their bounds: bytes 10000 to
    // 20000 become 8192 to 24576.
    fetch_.reqOff = start / kTierBlock * kTierBlock;
    fetch_.reqLength =
        static_cast<uint32_t>((end + kTierBlock - 1) / kTierBlock * kTierBlock - fetch_.reqOff);
    const uint64_t numClusters = (end - 1) / kTierCluster - start / kTierCluster + 1;
    // A second pass, after the size was in doubt, starts with fresh tries. Longer reads get more
    // token fetches: one that touches 3 clusters starts with 5.
    tries_ = {.isECTier = tier_.isECTier, .tokenFetches = static_cast<int>(numClusters) + 2};
    Do<&TieredReadWA::GotFirstTokens>(&fetch_);
  }
  uint64_t ecStripeletSize() const { return tier_.isECTier ? tier_.ecStripeletSize : 0; }

  void GotFirstTokens(int err) {
    if (!err) UpdateTierReadAhead(*read, ecStripeletSize());
    GotTokens(err);
  }
  void FetchTokens(int) { Do<&TieredReadWA::GotTokens>(&fetch_); }
  // Whether nothing is known of the last block: it is a hole, or the file was cut.
  bool EndInNothing() const {
    const StripeletTokenParam& last = fetch_.tokens.back();
    const size_t known = last.info->clusters.size();
    const size_t end = last.clusterIdx - last.info->firstCluster + 1;
    return end > known || (end == known && last.isOffloaded &&
                           last.cluster().blocks[last.startBlockIdx + last.numBlocks - 1].crc == 0);
  }
  void GotTokens(int err) {
    // EPROTO: a cluster has fewer blocks than the file's size demands.
    const bool doubtsSize = err ? err == EPROTO : EndInNothing();
    // Happens at most once in a read, as `isSizeKnown_` then stays set. Without it a real hole at
    // the end would lead here again and again.
    if (doubtsSize && !isSizeKnown_) return AskForChanges();
    if (err) return Complete(err);
    read->count = read->buffers.length;
    read->localBytesRead = 0;
    stored_.reset();
    Attempt(0);
  }
  // Where to keep stored bytes that have to be checked before they go to the buffers.
  uint8_t* StoredAt(uint32_t offset) {
    const StripeletTokenParam& last = fetch_.tokens.back();
    // One buffer serves all clusters of these tokens, as the last position plus the last length is
    // the sum of all. It is kept between attempts; GotTokens drops it, since new tokens may give
    // other positions.
    if (!stored_) {
      stored_ = std::make_unique_for_overwrite<uint8_t[]>(last.storedAt + last.totalLength);
    }
    return stored_.get() + offset;
  }

  // ---- One attempt for all clusters that are left

  void Attempt(int) {
    TRACE(Client, DEBUG, "TieredChunkRead: state %d", static_cast<int>(tries_.state));
    constexpr uint64_t kMostAtOnce = 512 << 10;
    const std::vector<StripeletTokenParam>& tokens = fetch_.tokens;
    // A failed request counts against all its clusters. With 0, which joins nothing, the later
    // ways keep each fragment apart, so that a failure costs less.
    const uint64_t most = tries_.state == ReadState::Clean ? kMostAtOnce : 0;
    const bool byVcd = tries_.state == ReadState::GWCrc;
    parts_.ops.clear();
    for (const TierFragRead& frag : PlanFragReads(tokens, most)) {
      // In GWCrc the loop below asks for whole offloaded clusters instead of their fragments. Data
      // that the chunk's own server has is still read as planned.
      if (!byVcd || !frag.isOffloaded) Add(frag, nullptr);
    }
    for (size_t i = 0; byVcd && i < tokens.size(); ++i) {
      const StripeletTokenParam& token = tokens[i];
      if (NeedsVcd(token)) Add({.frag = {}, .to = token.storedAt, .firstToken = i}, &token);
    }
    if (parts_.ops.empty()) return PartsRead(0);
    Do<&TieredReadWA::PartsRead>(&parts_);
  }
  static bool NeedsVcd(const StripeletTokenParam& token) {
    // An offloaded cluster that has no fragments and isn't torn holds only zeros, which Process
    // fills in without a request.
    return !token.isDone && token.isOffloaded && (token.isTorn || token.fragLength > 0);
  }
  void Add(const TierFragRead& frag, const StripeletTokenParam* vcd) {
    TierPartWA& part = parts_.ops.emplace_back();
    part.read = read;
    part.frag = frag;
    part.vcd = vcd;
    part.way = tries_.state;
    part.ecStripeletSize = ecStripeletSize();
    if (part.IsLocal()) return;
    const auto token = fetch_.tokens.begin() + static_cast<ptrdiff_t>(frag.firstToken);
    const auto end = token + static_cast<ptrdiff_t>(frag.numTokens);
    // A request goes in place for all its clusters or for none. The flag is set anew each time,
    // because a cluster that was in place in one attempt may go through `stored_` in the next.
    const bool fits =
        !vcd && part.way < ReadState::GW &&
        std::all_of(
            token, end,
            [this](const StripeletTokenParam& t) { return FitsInPlace(t, read->buffers); });
    std::for_each(token, end, [fits](StripeletTokenParam& t) { t.isInPlace = fits; });
    if (fits) {
      part.pages = read->buffers.iov + (PageOf(token->start()) - PageOf(read->buffers.startOff));
    } else {
      part.to = StoredAt(frag.to);
    }
  }

  void PartsRead(int) {
    std::vector<StripeletTokenParam>& tokens = fetch_.tokens;
    std::vector<bool> hasFailed(tokens.size(), false);
    int error = 0;
    for (const TierPartWA& part : parts_.ops) {
      const TierFragRead& frag = part.frag;
      if (const int err = part.error) {
        const Fid& fid = part.vcd ? read->chunk : frag.frag.fid;
        TRACE(Client, DEBUG, "TieredDataRead: failed for fid %u.%u.%u offset %lu length %u err %d",
              fid.cid, fid.cinum, fid.uniq, frag.frag.offset, frag.frag.length, err);
        // These errors put the tokens or the file's attributes in doubt, so the results of the
        // other parts are dropped and no cluster is marked as done.
        if (err == EMOVED2 || (!part.IsLocal() && (err == EACCES || err == EFAULT))) {
          return Judge(err);  // start again
        }
        // The other ways lead only to the tier, so they are no help for a local part and the read
        // ends.
        if (part.IsLocal()) return Complete(err);
        for (size_t i = 0; i < frag.numTokens; ++i) hasFailed[frag.firstToken + i] = true;
        if (error != kTierRebuildImpossible) error = err;  // prefer this error: it needs patience
      } else if (part.IsLocal()) {
        read->localBytesRead += part.bytesLocal;
        if (part.isCut) read->count = std::min(read->count, part.end);
      } else if (part.vcd && part.vcd->isTorn) {
        StripeletTokenParam& token = tokens[frag.firstToken];
        // The gateway has delivered all bytes of the cluster, so TieredDataProcess must no longer
        // take those after the old `fragLength` for a hole.
        token.isTorn = false;
        token.fragLength = token.totalLength;
      }
    }
    Process(hasFailed, error);
  }

  // ---- The result of an attempt

  void Process(const std::vector<bool>& hasFailed, int error) {
    bool isDone = true;
    for (size_t i = 0; i < fetch_.tokens.size(); ++i) {
      StripeletTokenParam& token = fetch_.tokens[i];
      if (token.isDone) continue;
      // Local data is already in its place. A hole has `fragLength` 0 and goes to the next branch,
      // which fills it with zeros.
      if (!token.isOffloaded && token.fragLength > 0) {
        token.isDone = true;
      } else if (!hasFailed[i] && !token.isTorn) {
        uint8_t* const stored = token.isInPlace ? nullptr : StoredAt(token.storedAt);
        token.isDone = TieredDataProcess(token, stored, read->buffers);
      }
      isDone &= token.isDone;
    }
    if (isDone) return Complete(0);
    // A torn cluster or a wrong checksum brings no error of its own; EIO then moves the read to
    // the next way.
    Judge(error ? error : EIO);
  }

  // Traced only now and then, as all readers of a tier may have to wait.
  void TellOfPause() const {
    static Throttle throttle;
    const int times = throttle.Count();
    if (times == 0) return;
    TRACE(Client, ERROR,
          "EC backend read failed as sufficient num of containers are unavailable for rebuild, fid "
          "%u.%u.%u, retrying .. %d times",
          read->chunk.cid, read->chunk.cinum, read->chunk.uniq, times);
  }

  void Judge(int err) {
    const TierVerdict verdict = JudgeTierRead(err, client().mountMode().IsHard(), &tries_);
    if (verdict.error) {
      const Fid& fid = read->chunk;
      TRACE(Client, ERROR, "TieredRead Failed for fid %u.%u.%u, off %lu len %u err %d", fid.cid,
            fid.cinum, fid.uniq, read->buffers.startOff, read->buffers.length, err);
      return Complete(verdict.error);
    }
    if (verdict.newTokens) {
      TieredTokenInvalidate(read->inode, read->chunk, fetch_.reqOff, fetch_.reqLength);
      if (!verdict.newAttrs) return FetchTokens(0);
      attrs_.fid = read->inode->primaryFid();
      attrs_.forceSoftMount = true;
      // FetchTokens ignores the outcome, so if this fails the read goes on with the old
      // attributes.
      return Do<&TieredReadWA::FetchTokens>(&attrs_);  // this updates the inode
    }
    if (verdict.delayMs > 0) TellOfPause();
    // Tokens and finished clusters are kept, so the next attempt reads only the rest.
    DoPause<&TieredReadWA::Attempt>(verdict.delayMs);
  }

  GetTierWA getTier_;
  VolumeTier tier_;
  AskForChangesOp changes_;
  bool isSizeKnown_ = false;  // it was asked for during this read
  TierTries tries_;
  FetchTieredTokensWA fetch_;
  std::unique_ptr<uint8_t[]> stored_;  // data of all clusters, as the tier stores it
  Together<TierPartWA> parts_;         // of the present attempt
  GetAttrOp attrs_;
};

}  // namespace

// Both functions hand over `read` as a pointer that the operation works through to the end, so the
// caller must keep it, and its buffers, until the read is over.
void UseTiers() {
  TieredRead::wait = [](VexClient& client, TieredRead* read) {
    TieredReadWA wa;
    wa.read = read;
    return wa.Wait(client);
  };
  TieredRead::start = [](VexClient& client, TieredRead* read, DispatchCallback cb, void* arg) {
    TieredReadWA* const wa = TieredReadWA::New();
    wa->read = read;
    wa->Start(client, cb, arg);
  };
}

}  // namespace vexa::fs
