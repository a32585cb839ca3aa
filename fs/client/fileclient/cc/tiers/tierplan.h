// How a read of offloaded data goes on after a failure, and what becomes of the stored bytes. Plain
// functions; no I/O.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/readreply.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"

namespace vexa::fs {

// The ways to the data, in the order in which they are tried. Each reads only the clusters that the
// ones before couldn't.
enum class ReadState {
  Clean,       // from the servers that have the tier's files
  BackendCrc,  // once more; they check their data, too
  GW,          // through the gateway, which can rebuild files of an erasure-coded tier
  GWCrc,       // through the gateway, which looks for the data itself and checks it
  Error,
};

// Of one read.
struct TierTries {
  bool isECTier = false;
  int tokenFetches = 0;  // that are left when tokens are refused

  ReadState state = ReadState::Clean;
  int pauses = 0;
  int faults = 0;
  bool isLastRound = false;
};
struct TierVerdict {
  int error = 0;           // not 0: the read ends with it. Otherwise it goes on with `state`,
  int64_t delayMs = 0;     // after this time,
  bool newTokens = false;  // or all over again, with new tokens
  bool newAttrs = false;   // and the file's attributes, too
};
// The gateway's: too few servers are there to rebuild a file.
constexpr int kTierRebuildImpossible = 10033;
// `err`: why not all clusters could be read this way.
TierVerdict JudgeTierRead(int err, bool hard, TierTries* tries);

// Whether the stored bytes can go straight to the buffers: whole blocks, as they were written, that
// begin where pages of the tier's file do.
bool FitsInPlace(const StripeletTokenParam& token, const ReadBuffers& buffers);

// Checks the stored bytes of a cluster, unpacks them and puts what is wanted into the buffers.
// Zeros for holes. False when they can't be right. `stored` null: they are in the buffers already.
bool TieredDataProcess(const StripeletTokenParam& token, uint8_t* stored,
                       const ReadBuffers& buffers);

}  // namespace vexa::fs
