/*
 * Gives out ids for security policies and for sets of them, all kept in memory under one mutex.
 * The constructor and the order both enter policies through Add; GetComposite turns names and ids
 * into a set and finds or makes the set's id, which ListComposites later returns in pages. Nothing
 * is ever removed, and the code relies on that: new ids are counted from the sizes of the maps,
 * and sets refer to policies by id.
 */
#include "tests/cluster/services/policies.h"

#include <cerrno>

#include "fs/proto/programs.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {
namespace {

// The first set gets 1000, the next 1001, well above the small ids of single policies.
constexpr uint32_t kFirstComposite = 1000;

}  // namespace

Policies::Policies() {
  On(fs::LookupSecurityPolicyProc, &Policies::Lookup);
  On(fs::GetCompositePolicyIdProc, &Policies::GetComposite);
  On(fs::GetCompositePolicyIdListProc, &Policies::ListComposites);
  // The order matters, because ids are given in the order of the calls.
  for (const char* name : {"public", "internal", "secret"}) Add(name, true);
  Add("retired", false);
}

void Policies::AddOrders(Orders* orders) {
  orders->Add("policy NAME TAGGING", "one more security policy; files may get it when TAGGING is 1",
              [this](std::istream& words, Orders::Lines*) {
                std::string name;
                // Stays true when the order leaves out TAGGING.
                bool forFiles = true;
                words >> name >> forFiles;
                Add(name, forFiles);
                return "";
              });
}

void Policies::Add(const std::string& name, bool forFiles) {
  fs::MutexLock lock(mutex_);
  // With four policies the next id is 5. A name that is added again gets another id, and
  // FindByName still returns the older policy.
  const auto id = static_cast<uint32_t>(policies_.size() + 1);
  fs::SecurityPolicyProperties& policy = policies_[id];
  policy.set_policyid(id);
  policy.set_policyname(name);
  policy.set_policyversion(1);
  policy.set_taggingallowed(forFiles);
}

// Goes by ascending id. The pointer leads into the map, so it may be used only while the mutex is
// held.
const fs::SecurityPolicyProperties* Policies::FindByName(const std::string& name) const {
  for (const auto& [id, policy] : policies_) {
    if (policy.policyname() == name) return &policy;
  }
  return nullptr;
}

// Unknown names and ids are left out of the response, and the count then shows that something is
// missing: two found of three asked gives ENOENT, as does an empty request. A policy asked for by
// name and by id is returned twice and counts twice.
int Policies::Lookup(const Call&, const fs::LookupSecurityPolicyRequest& request,
                     fs::LookupSecurityPolicyResponse* response) {
  fs::MutexLock lock(mutex_);
  for (const std::string& name : request.policynames()) {
    if (const auto* const policy = FindByName(name)) *response->add_properties() = *policy;
  }
  for (const uint32_t id : request.policyids()) {
    if (policies_.contains(id)) *response->add_properties() = policies_[id];
  }
  const int asked = request.policynames_size() + request.policyids_size();
  return response->properties_size() == asked && asked > 0 ? 0 : ENOENT;
}

int Policies::GetComposite(const Call&, const fs::GetCompositePolicyIdRequest& request,
                           fs::GetCompositePolicyIdResponse* response) {
  fs::MutexLock lock(mutex_);
  for (const fs::CompositePolicyInfo& asked : request.compositepolicyinfos()) {
    // A set, so order and repetition don't matter: the ids 2 and 1, or "public" and "internal" by
    // name, lead to the same composite.
    std::set<uint32_t> ids(asked.policyids().begin(), asked.policyids().end());
    for (const std::string& name : asked.policynames()) {
      const auto* const policy = FindByName(name);
      if (!policy) {
        response->mutable_failedpolicyprop()->set_policyname(name);
        return ENOENT;
      }
      ids.insert(policy->policyid());
    }
    fs::CompositePolicyInfo* const info = response->add_retcompositepolicyinfo();
    for (const uint32_t id : ids) {
      // Has to come before the access by key, which would enter an empty policy for an unknown id
      // and so shift the ids that Add gives out.
      if (!policies_.contains(id)) return ENOENT;
      const fs::SecurityPolicyProperties& policy = policies_[id];
      if (!policy.taggingallowed()) {
        *response->mutable_failedpolicyprop() = policy;
        return EPERM;
      }
      info->add_policyids(id);
      info->add_policynames(policy.policyname());
      if (request.needsecurityproperties()) *response->add_policyprops() = policy;
    }
    uint32_t composite = 0;
    for (const auto& [known, members] : composites_) {
      // Only exactly the same members match, not a larger or smaller set.
      if (members == ids) composite = known;
    }
    // An empty set isn't stored and keeps the id 0. A new set is stored only if the request allows
    // it.
    if (composite == 0 && !ids.empty()) {
      if (!request.shouldcreate()) return ENOENT;
      composite = kFirstComposite + static_cast<uint32_t>(composites_.size());
      composites_[composite] = ids;
    }
    info->set_compositepolicyid(composite);
  }
  return 0;
}

int Policies::ListComposites(const Call&, const fs::GetCompositePolicyIdListRequest& request,
                             fs::GetCompositePolicyIdListResponse* response) {
  fs::MutexLock lock(mutex_);
  // The start is included. With 1000 to 1004 known, a start of 1000 and a count of 2 give 1000 and
  // 1001 and say that there is more; the next page starts at 1002.
  auto next = composites_.lower_bound(request.startcompositepolicyid());
  const uint32_t most = request.maxcount() > 0 ? request.maxcount() : 100;
  for (uint32_t i = 0; i < most && next != composites_.end(); ++i, ++next) {
    fs::CompositePolicyInfo* const info = response->add_compositepolicyinfo();
    info->set_compositepolicyid(next->first);
    for (const uint32_t id : next->second) {
      info->add_policyids(id);
      // The id is known, since GetComposite stores only sets whose ids it has checked.
      info->add_policynames(policies_[id].policyname());
    }
  }
  response->set_hasmore(next != composites_.end());
  return 0;
}

}  // namespace vexa::cluster
