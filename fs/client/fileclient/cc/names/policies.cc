/*
 * Translates between policy names, policy ids and the composite number that stands for a list of
 * policies, which is all that a file's attributes hold. Reading goes from the number to ids and
 * then to names; setting goes the other way and ends in SetComposite. Each translation looks in
 * client.policies() first and asks the policy server on a miss, storing what it learns. In these
 * caches 0, an empty name and an empty list mean "unknown", so such values are kept out of them.
 */
#include "fs/client/fileclient/cc/names/policies.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/policyserver.pb.h"

namespace vexa::fs {

namespace {

// Longer lists of policies aren't remembered.
constexpr size_t kMaxCachedPolicies = 16;

std::vector<std::string> Split(std::string_view text) {
  std::vector<std::string> names;
  while (!text.empty()) {
    const std::string_view name = text.substr(0, text.find(','));
    // The last name has no comma behind it, so the length is capped at what is left. Empty names
    // are dropped: "a,,b," gives a and b.
    text.remove_prefix(std::min(name.size() + 1, text.size()));
    if (!name.empty()) names.emplace_back(name);
  }
  return names;
}

size_t MaxNameLength() {
  return VexaSharedConfigInfo::default_instance().securitypolicynamemaxlen();
}

// ENOENT from the server is final: a mistyped name won't exist later.
template <typename Request, typename Reply>
int AskPolicyServer(VexClient& client, uint16_t procId, Request* request, Reply* reply) {
  // If this fails, nothing is sent and the reply stays empty, so callers may still look into it
  // after an error.
  if (const int err = client.AddCredentials(request->mutable_creds())) return err;
  return client.zuve().Call({.progId = PolicyServerProgramId,
                             .procId = procId,
                             .request = request,
                             .reply = reply,
                             .status = &ZuveClient::StatusOf<Reply>,
                             .rules = {.retryAgain = true}});
}

// ---- Single policies

void Remember(VexClient& client, const SecurityPolicyProperties& policy) {
  // An id of 0 or an empty name would read as a miss when looked up. Both directions are filled,
  // so a lookup by name also answers a later one by id.
  if (policy.policyid() == 0 || policy.policyname().empty()) return;
  client.policies().nameToId.Insert(policy.policyname(), policy.policyid());
  client.policies().idToName.Insert(policy.policyid(), policy.policyname());
}

int Lookup(VexClient& client, LookupSecurityPolicyRequest* request,
           SecurityPolicyProperties* policy) {
  LookupSecurityPolicyResponse reply;
  if (const int err = AskPolicyServer(client, LookupSecurityPolicyProc, request, &reply)) {
    return err;
  }
  // Callers ask for one policy at a time, so only the first entry is used. It needs both id and
  // name, because they go into the caches as a pair.
  if (reply.properties().empty()) return EINVAL;
  *policy = reply.properties(0);
  if (policy->policyid() == 0 || policy->policyname().empty()) return EPROTO;
  Remember(client, *policy);
  return 0;
}

// ---- Composites

void Remember(VexClient& client, const CompositePolicyInfo& composite, const PolicyIds& ids) {
  // An empty list would read as a miss in FillCompositePolicyIds. A list of 16 is still
  // remembered, one of 17 is looked up each time.
  if (ids.empty() || ids.size() > kMaxCachedPolicies) return;
  client.policies().compositeToIds.Insert(composite.compositepolicyid(), ids);
  client.policies().idsToComposite.Insert(ids, composite.compositepolicyid());
}

PolicyIds IdsOf(const CompositePolicyInfo& composite) {
  return {composite.policyids().begin(), composite.policyids().end()};
}

// Records the refusal without changing its outcome: a failed audit is only traced, and the caller
// returns its own error. refused is null if the server didn't name a policy.
void AuditRefusal(VexClient& client, const Fid& fid, const SecurityPolicyProperties* refused,
                  int err) {
  ExternalAuditRequest request;
  request.set_programid(FileServerProgramId);
  request.set_procid(SetAttrAuditProc);
  SetAttrAuditMsg* const details = request.mutable_setattraudit();
  details->set_status(err);
  if (refused) {
    details->set_policyname(refused->policyname());
    details->set_policyid(static_cast<int32_t>(refused->policyid()));
  }
  if (const int auditErr = DoExternalAudit(client, fid, &request)) {
    TRACE(Client, ERROR, "ExternalAudit failed for Fid %u.%u.%u with err: %d", fid.cid, fid.cinum,
          fid.uniq, auditErr);
  }
}

// Gets the composite's number for these policies, which are given by ids or by names. The server
// makes a new composite if necessary.
int CreateCompositePolicy(VexClient& client, const Fid& fid, const CompositePolicyInfo& wanted,
                          uint32_t* compositePolicyId, uint32_t* failedPolicyId) {
  GetCompositePolicyIdRequest request;
  GetCompositePolicyIdResponse reply;
  *request.add_compositepolicyinfos() = wanted;
  request.set_shouldcreate(true);
  // Asks for the names and ids of the single policies, which are remembered below and spare later
  // lookups.
  request.set_needsecurityproperties(true);
  int err = AskPolicyServer(client, GetCompositePolicyIdProc, &request, &reply);
  // An answer without a composite counts as a refusal, and from here on takes the same way as an
  // error from the server.
  if (!err && reply.retcompositepolicyinfo().empty()) err = EACCES;
  // Composite 0 would remove the file's policies.
  if (!err && reply.retcompositepolicyinfo(0).compositepolicyid() == 0) err = EPROTO;
  if (err) {
    TRACE(Client, ERROR, "GetCompositePolicyIdProc failed for Fid %u.%u.%u with err: %d", fid.cid,
          fid.cinum, fid.uniq, err);
    // The reply can name the policy at fault even though the call failed. Its id goes to the
    // caller, if wanted, and into the audit record.
    const bool named = reply.has_failedpolicyprop();
    if (named && failedPolicyId) *failedPolicyId = reply.failedpolicyprop().policyid();
    AuditRefusal(client, fid, named ? &reply.failedpolicyprop() : nullptr, err);
    return err;
  }
  const CompositePolicyInfo& composite = reply.retcompositepolicyinfo(0);
  Remember(client, composite, IdsOf(composite));
  // The server may list the policies in another order.
  const PolicyIds asked = IdsOf(wanted);
  if (!asked.empty() && asked.size() <= kMaxCachedPolicies) {
    client.policies().idsToComposite.Insert(asked, composite.compositepolicyid());
  }
  for (const SecurityPolicyProperties& policy : reply.policyprops()) Remember(client, policy);
  *compositePolicyId = composite.compositepolicyid();
  return 0;
}

int SetComposite(VexClient& client, const Fid& fid, uint32_t compositePolicyId) {
  VexClntFileAttr attr;
  // The mask restricts the change to this one attribute.
  attr.mask = CompositePolicyIdBit;
  attr.compositePolicyId = compositePolicyId;
  return SetAttr(client, fid, attr, /*checkOwner=*/false, /*flush=*/true, nullptr);
}

}  // namespace

// ---- What names, numbers and composites mean

int FillSecurityPolicyIds(VexClient& client, std::string_view names, PolicyIds* ids) {
  // The ids come out in the order of the names, with duplicates kept. After an error the list may
  // hold the ids found before it.
  ids->clear();
  for (const std::string& name : Split(names)) {
    if (name.size() > MaxNameLength()) {
      TRACE(Client, ERROR, "Invalid PolicyName %s length:%zu maxAllowed: %zu", name.c_str(),
            name.size(), MaxNameLength());
      return EINVAL;
    }
    // 0 is a miss. The server is then asked for this one name, and Lookup remembers the answer for
    // the next call.
    uint32_t id = client.policies().nameToId.Lookup(name);
    if (id == 0) {
      LookupSecurityPolicyRequest request;
      SecurityPolicyProperties policy;
      request.add_policynames(name);
      if (const int err = Lookup(client, &request, &policy)) return err;
      id = policy.policyid();
    }
    ids->push_back(id);
  }
  return 0;
}

int FillSecurityPolicyNames(VexClient& client, const PolicyIds& ids,
                            std::vector<std::string>* names) {
  names->clear();
  for (const uint32_t id : ids) {
    std::string name = client.policies().idToName.Lookup(id);
    if (name.empty()) {
      LookupSecurityPolicyRequest request;
      SecurityPolicyProperties policy;
      request.add_policyids(id);
      if (const int err = Lookup(client, &request, &policy)) return err;
      // Otherwise the name of another policy would be reported for this id.
      if (policy.policyid() != id) return EPROTO;
      name = policy.policyname();
    }
    names->push_back(std::move(name));
  }
  return 0;
}

int FillCompositePolicyIds(VexClient& client, uint32_t compositePolicyId, PolicyIds* ids) {
  ids->clear();
  // The file has no policies. This is a separate errno so that callers can tell it from a failure.
  if (compositePolicyId == 0) return ENODATA;
  *ids = client.policies().compositeToIds.Lookup(compositePolicyId);
  if (!ids->empty()) return 0;
  GetCompositePolicyIdListRequest request;
  GetCompositePolicyIdListResponse reply;
  request.set_startcompositepolicyid(compositePolicyId);
  // One entry is enough to see whether the composite exists: if 12 is asked for and the list
  // begins with 15, there is no 12, and the result is EACCES.
  request.set_maxcount(1);
  int err = AskPolicyServer(client, GetCompositePolicyIdListProc, &request, &reply);
  // If the composite doesn't exist, the list begins with the next one.
  const bool isOther =
      !err && (reply.compositepolicyinfo().empty() ||
               reply.compositepolicyinfo(0).compositepolicyid() != compositePolicyId);
  // EAGAIN is kept, so the caller can still see that the failure may pass. Any other status from
  // the server becomes EACCES, and an error without a status stays as it is.
  if (isOther || (reply.status() != 0 && err != EAGAIN)) err = EACCES;
  if (err) {
    TRACE(Client, ERROR, "GetCompositePolicyIdListProc failed for (%u,1) with err: %d status  %d",
          compositePolicyId, err, reply.status());
    return err;
  }
  *ids = IdsOf(reply.compositepolicyinfo(0));
  Remember(client, reply.compositepolicyinfo(0), *ids);
  return 0;
}

// ---- The policies of a file

bool IsSecurityPolicyOp(std::string_view xattrName) {
  return xattrName == FSDefaults::default_instance().securitypolicyxattrname();
}

int GetSecurityPolicyNames(VexClient& client, const Fid& fid, std::string* names) {
  VexClntFileAttr attr;
  if (const int err = GetAttr(client, fid, &attr)) return err;
  PolicyIds ids;
  std::vector<std::string> list;
  // ENODATA skips the lookup of names and is returned without a trace.
  int err = FillCompositePolicyIds(client, attr.compositePolicyId, &ids);
  if (!err) err = FillSecurityPolicyNames(client, ids, &list);
  if (err && err != ENODATA) {  // most files have none
    TRACE_FAILURE(Client, err, "GetSecurityPolicyNames failed for Fid %u.%u.%u with err: %d",
                  fid.cid, fid.cinum, fid.uniq, err);
  }
  if (err) return err;
  // Cleared only now, so the caller's string is unchanged after an error. The names a and b give
  // "a,b".
  names->clear();
  for (const std::string& name : list) *names += names->empty() ? name : ',' + name;
  return 0;
}

int SetSecurityPolicy(VexClient& client, const Fid& fid, std::string_view names) {
  names = names.substr(0, names.find('\0'));  // some callers count the end of a C string
  // An empty value or a single space removes the policies. A value such as "," also holds no
  // names, but it fails below with EINVAL instead of removing anything.
  if (names.empty() || names == " ") return SetComposite(client, fid, 0);
  const std::vector<std::string> list = Split(names);
  if (list.empty()) {
    TRACE(Client, ERROR, "Invalid policy input to Fid %u.%u.%u", fid.cid, fid.cinum, fid.uniq);
    return EINVAL;
  }
  PolicyIds ids;
  CompositePolicyInfo wanted;
  for (const std::string& name : list) {
    if (name.size() >= MaxNameLength()) return EINVAL;
    // Ids are collected only for names already in the cache, while the request gets all names.
    if (const uint32_t id = client.policies().nameToId.Lookup(name)) ids.push_back(id);
    wanted.add_policynames(name);
  }
  // Equal counts mean that all names were known, and the composite may be cached under their ids.
  // If only a is known of "a,b", the counts are 1 and 2, and the server gets both names, which
  // saves a lookup for b.
  if (ids.size() == list.size()) return SetSecurityPolicy(client, fid, ids, nullptr);
  uint32_t composite = 0;
  const int err = CreateCompositePolicy(client, fid, wanted, &composite, nullptr);
  return err ? err : SetComposite(client, fid, composite);
}

int SetSecurityPolicy(VexClient& client, const Fid& fid, const PolicyIds& ids,
                      uint32_t* failedPolicyId) {
  // Stays 0 unless the server names the policy it refused, so the caller can tell the two cases
  // apart.
  if (failedPolicyId) *failedPolicyId = 0;
  if (ids.empty()) return SetComposite(client, fid, 0);
  // A hit leaves only the change of the attribute to do; 0 is a miss, and the server finds or
  // makes the composite.
  uint32_t composite = client.policies().idsToComposite.Lookup(ids);
  if (composite == 0) {
    CompositePolicyInfo wanted;
    for (const uint32_t id : ids) wanted.add_policyids(id);
    if (const int err = CreateCompositePolicy(client, fid, wanted, &composite, failedPolicyId)) {
      return err;
    }
  }
  return SetComposite(client, fid, composite);
}

}  // namespace vexa::fs
