// Telling file servers that data in the tier will be wanted soon, or won't be any more.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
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

// Bytes of a tier's file that will be read, for the inode whose data it is. Waits. What the server
// says to that is only traced; an errno tells that it couldn't be asked.
int TieredFragAdvise(VexClient& client, Inode* inode, const TierFragRead& read,
                     uint64_t ecStripeletSize);

}  // namespace vexa::fs
