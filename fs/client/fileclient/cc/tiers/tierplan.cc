/*
 * Judges failed reads of offloaded data, and checks and unpacks the stored bytes of those that
 * came through. An error moves a read to the next way in ReadState, or back to the first with new
 * tokens; the counters in TierTries outlive such restarts and limit them. FitsInPlace decides
 * before a request whether its bytes can land in the caller's buffers, and TieredDataProcess must
 * later be told of that choice by a null `stored`.
 */
#include "fs/client/fileclient/cc/tiers/tierplan.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/errors.h"
#include "fs/common/tracepoint.h"
#include "fs/common/xorcrc32.h"

namespace vexa::fs {

// Resets only the way. The counters stay as they are, so that repeated restarts come to an end.
static TierVerdict StartAgain(TierTries* tries) {
  tries->state = ReadState::Clean;
  return {.newTokens = true};
}

TierVerdict JudgeTierRead(int err, bool hard, TierTries* tries) {
  constexpr int kFaults = 3;
  ReadState& state = tries->state;
  const bool asksGateway = state == ReadState::GW || state == ReadState::GWCrc;
  switch (err) {
    case EACCES:   // the token was refused
    case EMOVED2:  // the cluster has left its server in the meantime
      // The count falls before it is tested: 3 allows two restarts, and the third refusal goes on
      // to the next way.
      if (tries->tokenFetches > 0 && --tries->tokenFetches > 0) return StartAgain(tries);
      break;
    case EFAULT:  // a file of the tier ends too early, so ours may have changed
      if (++tries->faults < kFaults) {
        TierVerdict verdict = StartAgain(tries);
        verdict.newAttrs = true;
        return verdict;
      }
      state = std::max(state, ReadState::BackendCrc);
      break;
    case ENODEV:
      // The increment below then leads past BackendCrc: from Clean straight to GW, or to GWCrc if
      // the tier isn't erasure coded.
      state = std::max(state, ReadState::BackendCrc);
      break;
    case kTierRebuildImpossible:
      // On a soft mount patience ends at kSoftTries and the read takes the next way; a hard mount
      // keeps pausing as long as this error comes.
      if (!asksGateway || (!hard && tries->pauses + 1 >= kSoftTries)) break;
      tries->pauses = std::min(tries->pauses + 1, kHardTries - 1);
      state = ReadState::BackendCrc;
      return {.delayMs = ZuveBackoffSecs(tries->pauses, hard) * int64_t{1000}};
    default:
      break;
  }
  state = static_cast<ReadState>(static_cast<int>(state) + 1);
  if (state == ReadState::GW && !tries->isECTier) state = ReadState::GWCrc;
  if (state != ReadState::Error) return {};
  if (tries->isLastRound) return {.error = EIO};
  // The data may have moved, so try everything once more.
  tries->isLastRound = true;
  return StartAgain(tries);
}

bool FitsInPlace(const StripeletTokenParam& token, const ReadBuffers& buffers) {
  const uint32_t length = token.numBlocks * kTierBlock;
  const TierBlock* const first = token.cluster().blocks + token.startBlockIdx;
  return token.numFrags == 1 && token.fragLength == length &&
         token.frags[0].offset % kTierBlock == 0 && token.start() >= buffers.startOff &&
         token.start() + length <= buffers.startOff + buffers.length &&
         std::none_of(first, first + token.numBlocks,
                      [](const TierBlock& b) { return b.compressed; });
}

bool TieredDataProcess(const StripeletTokenParam& token, uint8_t* stored,
                       const ReadBuffers& buffers) {
  const TierClusterInfo& cluster = token.cluster();
  // The checksums count missing bytes as zeros, so these must be there before the first block is
  // checked.
  if (stored) memset(stored + token.fragLength, 0, token.totalLength - token.fragLength);
  const uint64_t firstPage = PageOf(token.start()) - PageOf(buffers.startOff);
  uint32_t offset = 0;
  for (uint32_t i = 0; i < token.numBlocks; ++i) {
    const TierBlock& block = cluster.blocks[token.startBlockIdx + i];
    const auto page = static_cast<int>(firstPage + i);
    const uint32_t start = buffers.StartIn(page), wanted = buffers.LengthIn(page);
    auto* const to = static_cast<uint8_t*>(buffers.iov[page].iov_base);
    const iovec from = {stored ? stored + offset : to, block.storedLen};
    const uint32_t crc = XorCrc32::Compute(from.iov_base, from.iov_len);
    if (crc != block.crc) {
      TRACE(Client, DEBUG,
            "TieredDataProcess: CRC FAILURE cluster %lu block %u expect %x actual %x",
            token.clusterIdx, token.startBlockIdx + i, block.crc, crc);
      return false;
    }
    if (!stored) continue;
    if (offset >= token.fragLength) {
      memset(to, 0, wanted);
    } else if (!block.compressed) {
      memcpy(to, stored + offset + start, wanted);
    } else if (UnpackBlock(cluster.ctype, from, start, wanted, to) != 0) {
      return false;
    }
    // Stored blocks follow each other without gaps: after one of 3000 bytes the next begins at
    // 3000, not at 8192.
    offset += block.storedLen;
  }
  return true;
}

}  // namespace vexa::fs
