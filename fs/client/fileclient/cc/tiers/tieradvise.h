// Tells file servers that data in the tier will be needed soon, or isn't needed any more.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"

namespace vexa::fs {

// Advice for a range of the data with this id, whatever it holds.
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

// Announces that bytes of a tier's file will be read, for the inode whose data it has. Waits. The
// server's answer is only traced; an errno means that it couldn't be asked.
int TieredFragAdvise(VexClient& client, Inode* inode, const TierFragRead& read,
                     uint64_t ecStripeletSize);

}  // namespace vexa::fs
