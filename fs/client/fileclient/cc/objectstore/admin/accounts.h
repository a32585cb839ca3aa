// Accounts of the object store. An account owns buckets; it has a volume of its own with tables of
// its users, groups and rights. The ZUVE keeps its record, in two steps: what is between them is
// done here.
//
// The functions wait. They act for the thread's user and return 0, an errno, or what
// volume_commands.h says of commands that fail. `why` may get a text for the caller's user.
// Progress is told on standard error.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class S3AccountProperties;

// After a failure, what was made stays; a repetition goes on with it.
int createS3Account(VexClient& client, const std::string& domain, const std::string& account,
                    const S3AccountProperties& props, std::string* why);

// With all its buckets.
int deleteS3Account(VexClient& client, const std::string& domain, const std::string& account,
                    std::string* why);

}  // namespace vexa::fs
