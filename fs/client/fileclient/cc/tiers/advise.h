// Telling file servers that data in the tier will be wanted soon, or won't be any more.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/tiers/tierfile.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"

namespace vexa::fs {

// A range of the data with this id, whatever there is.
class AdviseFidOp : public FileServerOp {
 public:
  Fid fid;
  Advice advice = Advice::kWillNeed;
  uint64_t offset = 0;
  uint64_t length = 0;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// Bytes of a tier's file that will be read. What the server says to that is only traced; an error
// tells that it couldn't be asked.
class TieredFragAdviseWA : public AsyncOp<TieredFragAdviseWA> {
 public:
  Inode* inode = nullptr;  // whose data it is; the caller holds it
  const TierFragRead* read = nullptr;
  uint64_t ecStripeletSize = 0;  // 0: the tier isn't erasure coded

 private:
  friend AsyncOp;
  void Run(int);
  void Opened(int err);
  void Advised(int err);

  OpenTierFileWA open_;
};

}  // namespace vexa::fs
