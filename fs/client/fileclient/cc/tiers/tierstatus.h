// Finds out whether a file's data has left the file servers for the object tier. The functions wait
// for servers, act for the thread's user, and return 0 or an errno.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class OwnedBlocks;
class ScanFileClustersResponse;

// Does the work of TierOp for FILE_TIERSTATUS. Prints the result for a person at the terminal and,
// when `verbose`, also that for each piece of the file.
TierOpResult TierStatus(VexClient& client, const TierOpArgs& args);

struct LocalData {
  bool offloaded = false;  // nothing of the piece is on the file servers
  bool hasVcds = false;    // its volume has a tier
};
// Checks one piece of a file. A mirror has no data of its own, so there the gateway is asked.
int CompletelyOffloaded(VexClient& client, const Fid& fid, bool isMirror, LocalData* out);

struct OwnedBlocksQuery {
  Fid fid = {};
  uint64_t offset = 0;
  bool forOffload = false;  // false: for a recall
  bool includeAllBlocks = true;
};
struct OwnedBlocksPage {
  std::vector<OwnedBlocks> blocks;  // adjacent runs are joined, up to 16 MiB
  bool hasMore = false;
  uint64_t next = 0;  // where the next page begins; 0 if this one names neither blocks nor clusters
  bool hasVcds = false;
  Fid primaryFid;  // if the server tells it
};
// Gets one page of the blocks of a piece that the file servers still have.
int GetOwnedBlockOffsets(VexClient& client, const OwnedBlocksQuery& query, OwnedBlocksPage* page);

}  // namespace vexa::fs
