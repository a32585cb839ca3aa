// The policy server's program (5001): names, ids, and ids for sets of policies.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

#include "fs/common/mutex.h"
#include "fs/proto/policyserver.pb.h"
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class Policies : public Program {
 public:
  // Knows "public" (1), "internal" (2), "secret" (3), and "retired" (4), which can't be given to
  // files.
  Policies();

  void AddOrders(Orders* orders) override;

 private:
  void Add(const std::string& name, bool forFiles) VEXA_EXCLUDES(mutex_);
  int Lookup(const Call&, const fs::LookupSecurityPolicyRequest&, fs::LookupSecurityPolicyResponse*)
      VEXA_EXCLUDES(mutex_);
  int GetComposite(const Call&, const fs::GetCompositePolicyIdRequest&,
                   fs::GetCompositePolicyIdResponse*) VEXA_EXCLUDES(mutex_);
  int ListComposites(const Call&, const fs::GetCompositePolicyIdListRequest&,
                     fs::GetCompositePolicyIdListResponse*) VEXA_EXCLUDES(mutex_);

  const fs::SecurityPolicyProperties* FindByName(const std::string& name) const
      VEXA_REQUIRES(mutex_);

  fs::Mutex mutex_;
  std::map<uint32_t, fs::SecurityPolicyProperties> policies_ VEXA_GUARDED_BY(mutex_);
  std::map<uint32_t, std::set<uint32_t>> composites_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
