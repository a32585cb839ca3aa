// Gateways to data that was moved to an object tier. This library has no support for tiers yet:
// asking for such data fails with EOPNOTSUPP.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// The reply's status or the transport's error.
int SendReqToSORNGw(VexClient& client, const Fid& fid, uint16_t procId, const MessageLite& request,
                    MessageLite* reply);

}  // namespace vexa::fs
