#include "fs/client/fileclient/cc/users/vexasso.h"

#include "fs/common/tracepoint.h"

namespace vexa::fs {

int getTicketFromToken(const char*, const char* accessTokenPath, const char*, bool, const char*,
                       const char*, const char*, const char*) {
  TRACE(Client, ERROR, "Single sign-on isn't supported: the token in %s gives no ticket",
        accessTokenPath);
  return -1;
}

}  // namespace vexa::fs
