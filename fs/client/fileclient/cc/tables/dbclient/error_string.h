// The reason why a table server refused a request, for the log.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class AccessResponse;

// `accessResponse` says which right was missing; null when the reply doesn't have it. May wait for
// a server, to find the name of the column family.
std::string ErrorString(Inode* table, const std::string& user, int err,
                        const AccessResponse* accessResponse);

}  // namespace vexa::fs
