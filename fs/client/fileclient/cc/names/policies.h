// Security policies. A file carries the number of a composite policy, which stands for a list of
// policies; the cluster's policy server knows names, numbers and composites. The functions wait;
// they act for the thread's user and return 0 or an errno. For callers that can't wait:
// AsyncTaskExecutor::Run.
//
// Where a text holds several names they stand between commas; empty ones are skipped.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/names/policy_caches.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// One for each client. A list of policies is a key as it stands: in another order it is another.
struct PolicyCaches {
  PolicyNameToIdCache nameToId;
  PolicyIdToNameCache idToName;
  CompositeIdToPolicyIdCache compositeToIds;
  PolicyIdToCompositeIdCache idsToComposite;
};

// ---- What names, numbers and composites mean. After an error the result holds what was found
// before it.

int FillSecurityPolicyIds(VexClient& client, std::string_view names, PolicyIds* ids);
int FillSecurityPolicyNames(VexClient& client, const PolicyIds& ids,
                            std::vector<std::string>* names);
// ENODATA for composite 0: no policy.
int FillCompositePolicyIds(VexClient& client, uint32_t compositePolicyId, PolicyIds* ids);

// ---- The policies of a file

// Attribute by which they are read and set as text: "security.vexa.policy".
bool IsSecurityPolicyOp(std::string_view xattrName);

// ENODATA for a file without any.
int GetSecurityPolicyNames(VexClient& client, const Fid& fid, std::string* names);
// Replaces them all. No text, or a blank, takes them away.
int SetSecurityPolicy(VexClient& client, const Fid& fid, std::string_view names);
// The same by number. `failedPolicyId`, which may be null, tells which one the server refused; 0
// when it wasn't about one. Refusals are recorded in the audit of the file.
int SetSecurityPolicy(VexClient& client, const Fid& fid, const PolicyIds& ids,
                      uint32_t* failedPolicyId);

}  // namespace vexa::fs
