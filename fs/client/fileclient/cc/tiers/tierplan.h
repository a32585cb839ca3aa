// Decides how to go on after a failed read of offloaded data, and turns stored bytes into file
// data. Plain functions; no I/O.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/readreply.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"

namespace vexa::fs {

// The ways to the data, in the order in which they are tried. Each way reads only the clusters that
// earlier ones couldn't.
enum class ReadState {
  Clean,       // from the servers that have the tier's files
  BackendCrc,  // the same, but the servers check their data, too
  GW,          // through the gateway, which can rebuild files of an erasure-coded tier
  GWCrc,       // through the gateway, which looks for the data itself and checks it
  Error,
};

// For one read.
struct TierTries {
  bool isECTier = false;
  int tokenFetches = 0;  // how often new tokens may still be fetched after a refusal

  ReadState state = ReadState::Clean;
  int pauses = 0;
  int faults = 0;
  bool isLastRound = false;
};
struct TierVerdict {
  int error = 0;           // not 0: the read fails with it. Otherwise it goes on with
  int64_t delayMs = 0;     // `state` after this time,
  bool newTokens = false;  // or starts again with new tokens,
  bool newAttrs = false;   // and with new attributes of the file
};
// The gateway's error when too few servers are up to rebuild a file.
constexpr int kTierRebuildImpossible = 10033;
// `err`: why some clusters couldn't be read this way.
TierVerdict JudgeTierRead(int err, bool hard, TierTries* tries);

// Whether the stored bytes can go straight to the buffers: they must be whole blocks, uncompressed,
// that begin where pages of the tier's file do.
bool FitsInPlace(const StripeletTokenParam& token, const ReadBuffers& buffers);

// Checks the stored bytes of a cluster, unpacks them, and puts the wanted part into the buffers;
// holes become zeros. False when the bytes are damaged. `stored` null: they are in the buffers
// already.
bool TieredDataProcess(const StripeletTokenParam& token, uint8_t* stored,
                       const ReadBuffers& buffers);

}  // namespace vexa::fs
