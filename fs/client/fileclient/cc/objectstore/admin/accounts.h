// Accounts of the object store. An account owns buckets, and has a volume of its own with tables of
// its users, groups and rights. The ZUVE creates and removes its record in two steps; these
// functions do the work in between.
//
// The functions wait, act for the thread's user, and return 0, an errno, or a result of a failed
// command as in volume_commands.h. `why` may get a text for the caller's user. Progress is printed
// to standard error.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class S3AccountProperties;

// After a failure, whatever was created stays, and another call continues from there.
int createS3Account(VexClient& client, const std::string& domain, const std::string& account,
                    const S3AccountProperties& props, std::string* why);

// Also deletes all its buckets.
int deleteS3Account(VexClient& client, const std::string& domain, const std::string& account,
                    std::string* why);

}  // namespace vexa::fs
