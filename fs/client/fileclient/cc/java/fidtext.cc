/*
 * Parses ids into a local, which reaches the caller only if all three numbers matched; "2049.16"
 * has just two.
 */
#include "fs/client/fileclient/cc/java/fidtext.h"

#include <cerrno>
#include <cstdio>

#include "fs/common/tracepoint.h"

namespace vexa::fs {

int createFidFromStr(const char* text, Fid* fid) {
  Fid found;
  if (text && sscanf(text, "%u.%u.%u", &found.cid, &found.cinum, &found.uniq) == 3) {
    *fid = found;
    return 0;
  }
  TRACE(JniCommon, ERROR, "Could not parse fid %s", text ? text : "(nil)");
  return EINVAL;
}

}  // namespace vexa::fs
