// Security policies of files, changed and shown by path. Like all walks (readdiriter.h) the
// functions wait, act for the thread's user and follow links.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/names/policy_caches.h"

namespace vexa::fs {

enum class PolicyChange { kAdd, kSet, kRemove };

// Of the path, and when `recursive` of all below it. It ends when one of the new policies is
// refused; other errors don't stop it. The first error, or 0. EINVAL, and nothing changes, when an
// id is given twice.
int ChangePolicies(VexClient* client, const std::string& path, PolicyChange change, PolicyIds ids,
                   bool recursive);

// To standard output, a line for each file: its path and the names of its policies.
int PrintPolicies(VexClient* client, const std::string& path, bool recursive);

}  // namespace vexa::fs
