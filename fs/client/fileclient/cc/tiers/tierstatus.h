// Whether a file's data has left the file servers for the object tier. The functions wait for
// servers, act for the thread's user and return 0 or an errno.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class OwnedBlocks;
class ScanFileClustersResponse;

// What TierOp does for FILE_TIERSTATUS. Tells a person at the terminal, too: the verdict always,
// each piece of the file when `verbose`.
TierOpResult TierStatus(VexClient& client, const TierOpArgs& args);

struct LocalData {
  bool offloaded = false;  // nothing of the piece is on the file servers
  bool hasVcds = false;    // its volume has a tier
};
// For one piece of a file. A mirror has no data of its own: there the gateway knows.
int CompletelyOffloaded(VexClient& client, const Fid& fid, bool isMirror, LocalData* out);

struct OwnedBlocksQuery {
  Fid fid = {};
  uint64_t offset = 0;
  bool forOffload = false;  // else for a recall
  bool includeAllBlocks = true;
};
struct OwnedBlocksPage {
  std::vector<OwnedBlocks> blocks;  // runs that follow each other are joined, up to 16 MiB
  bool hasMore = false;
  bool hasVcds = false;
  Fid primaryFid;  // when the server tells
};
// A page of the blocks that the file servers still have of a piece.
int GetOwnedBlockOffsets(VexClient& client, const OwnedBlocksQuery& query, OwnedBlocksPage* page);

}  // namespace vexa::fs
