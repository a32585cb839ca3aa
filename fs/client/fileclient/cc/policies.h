// Security policies. A file carries the number of a composite policy, which stands for a list of
// policies; the cluster's policy server knows names, numbers and composites. The functions wait;
// they act for the thread's user and return 0 or an errno.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/policy_caches.h"
#include "fs/client/fileclient/cc/zuve_client.h"
#include "fs/common/fid.h"

namespace vexa::fs {

struct PolicyCaches {
  PolicyNameToIdCache nameToId;
  PolicyIdToNameCache idToName;
  CompositeIdToPolicyIdCache compositeToIds;
  PolicyIdToCompositeIdCache idsToComposite;
};

// Attribute by which policies are read and set: "security.vexa.policy".
bool IsSecurityPolicyOp(std::string_view xattrName);

// ---- Shared with the asynchronous road: what a lookup still has to ask, and what replies mean --

// Names between commas; empty ones are skipped. EINVAL for one that is too long.
int SplitPolicyNames(std::string_view names, std::vector<std::string>* list);
// One question for the policy server; Take puts the answer into the caches.
class PolicyQuery {
 public:
  enum Kind { kIdOfName, kNameOfId, kIdsOfComposite, kCompositeOfIds };
  PolicyQuery(Kind kind, std::string name, PolicyIds ids);
  ~PolicyQuery();

  // From the caches; otherwise Request() has to be sent.
  bool AnswerFromCaches(PolicyCaches& caches);
  int Prepare(VexClient& client, ZuveRequest* request);
  int Take(VexClient& client, int err);

  std::string name;  // the answer, as far as it is one
  PolicyIds ids;
  uint32_t failedPolicyId = 0;  // that the server refused

 private:
  const Kind kind_;
  std::unique_ptr<MessageLite> request_;
  std::unique_ptr<MessageLite> reply_;
};

// ----------------------------------------------------------------------------------------------

int FillSecurityPolicyIds(VexClient& client, const std::vector<std::string>& names, PolicyIds* ids);
int FillSecurityPolicyNames(VexClient& client, const PolicyIds& ids,
                            std::vector<std::string>* names);
int FillCompositePolicyIds(VexClient& client, uint32_t compositePolicyId, PolicyIds* ids);

// The number for this list of policies, made if need be. A refusal is recorded in the audit of the
// file for which it was asked.
int CreateCompositePolicy(VexClient& client, const Fid& fid, const PolicyIds& ids,
                          uint32_t* compositePolicyId, uint32_t* failedPolicyId);

int SetSecurityPolicy(VexClient& client, const Fid& fid, const PolicyIds& ids,
                      uint32_t* failedPolicyId);
int SetSecurityPolicy(VexClient& client, const Fid& fid, std::string_view names);
int GetSecurityPolicyNames(VexClient& client, const Fid& fid, std::string* names);

}  // namespace vexa::fs
