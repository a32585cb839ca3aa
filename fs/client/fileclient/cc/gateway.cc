/*
 * Turns down each request for a tier's gateway: it logs a warning with the fid and procedure,
 * leaving the reply untouched.
 */
#include "fs/client/fileclient/cc/gateway.h"

#include <cerrno>

#include "fs/common/tracepoint.h"

namespace vexa::fs {

int SendReqToSORNGw(VexClient&, const Fid& fid, uint16_t procId, const MessageLite&, MessageLite*) {
  TRACE(Client, WARN, "fid %u.%u.%u is in a tier, request %u to its gateway isn't supported",
        fid.cid, fid.cinum, fid.uniq, procId);
  return EOPNOTSUPP;
}

}  // namespace vexa::fs
