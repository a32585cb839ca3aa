// One request of a read in the tier. The requests of an attempt run at the same time.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/tiers/tierfile.h"
#include "fs/client/fileclient/cc/tiers/tiergatewayread.h"
#include "fs/client/fileclient/cc/tiers/tierplan.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"

namespace vexa::fs {

// Data that the chunk's own server still has goes straight to its place. Stored bytes go to a
// buffer where they are unpacked later.
class TierPartWA : public AsyncOp<TierPartWA> {
 public:
  const TieredRead* read = nullptr;
  TierFragRead frag;
  const StripeletTokenParam* vcd = nullptr;  // if set, its data is read, wherever it is, not `frag`
  ReadState way = ReadState::Clean;
  uint64_t ecStripeletSize = 0;  // 0: the tier isn't erasure coded
  uint8_t* to = nullptr;
  const iovec* pages = nullptr;  // used instead of `to` for data that fits in place

  bool IsLocal() const { return !vcd && !frag.isOffloaded; }

  int error = 0;
  // For a local part:
  uint32_t bytesLocal = 0;  // through shared memory
  uint32_t end = 0;         // there is data up to here
  bool isCut = false;       // the file has become shorter

 private:
  friend AsyncOp;
  void Run(int);
  void ReadLocal();
  void LocalDataRead(int err);
  void ReadFile(int err);
  void TierFileRead(int err);
  void End(int err) { Complete(error = err); }

  OpenTierFileWA open_;
  ReadArgs args_;
  std::vector<iovec> iov_;
  ReadChunkOp op_;
  TieredGatewayReadWA gateway_;
};

}  // namespace vexa::fs
