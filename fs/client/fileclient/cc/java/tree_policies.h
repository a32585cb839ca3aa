// Security policies of files, changed and shown by path. Like all walks (readdiriter.h) the
// functions wait, act for the thread's user and don't follow links below the path.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/names/policy_caches.h"

namespace vexa::fs {

enum class PolicyChange { kAdd, kSet, kRemove };

// Changes the policies of the path and, when `recursive`, of everything below it. Ends when one of
// the new policies is refused; other errors don't stop it. Returns the first error, or 0. EINVAL,
// without any change, when an id is given twice.
int ChangePolicies(VexClient* client, const std::string& path, PolicyChange change, PolicyIds ids,
                   bool recursive);

// Prints a line for each file to standard output: its path and the names of its policies.
int PrintPolicies(VexClient* client, const std::string& path, bool recursive);

}  // namespace vexa::fs
