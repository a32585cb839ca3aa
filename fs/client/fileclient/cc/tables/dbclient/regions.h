// Commands for the server of one tablet, which tools call a region. The functions wait and act for
// the thread's user. They return 0 or an error.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class TabletStatResponse;
enum ForcedCompactionType : int;

// The server chooses the key. `ignoreRegionTooSmallError`: return 0 when the tablet is too small to
// be split.
int SplitTableRegion(VexClient& client, const Fid& tablet, bool ignoreRegionTooSmallError);
int PackTableRegion(VexClient& client, const Fid& tablet, ForcedCompactionType type);
// Merges it with its neighbour.
int MergeTableRegion(VexClient& client, const Fid& tablet);

int TabletStat(VexClient& client, const Fid& tablet, TabletStatResponse* reply);

}  // namespace vexa::fs
