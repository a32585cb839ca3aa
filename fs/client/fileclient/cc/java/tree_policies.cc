#include "fs/client/fileclient/cc/java/tree_policies.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <iterator>

#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/readdiriter.h"
#include "fs/client/fileclient/cc/names/policies.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// False when an id comes twice.
static bool sortAndCheckDuplicatePolicies(PolicyIds* ids) {
  bool ok = true;
  std::sort(ids->begin(), ids->end());
  for (size_t i = 1; i < ids->size(); ++i) {
    if ((*ids)[i] != (*ids)[i - 1]) continue;
    TRACE(JniCommon, ERROR, "sortAndCheckDuplicatePolicies found duplicate policyId %u", (*ids)[i]);
    ok = false;
  }
  return ok;
}

// Both lists are sorted.
static PolicyIds Changed(PolicyChange change, const PolicyIds& current, const PolicyIds& ids) {
  PolicyIds result;
  const auto out = std::back_inserter(result);
  switch (change) {
    case PolicyChange::kAdd:
      std::set_union(current.begin(), current.end(), ids.begin(), ids.end(), out);
      break;
    case PolicyChange::kSet:
      result = ids;
      break;
    case PolicyChange::kRemove:
      std::set_difference(current.begin(), current.end(), ids.begin(), ids.end(), out);
      break;
  }
  return result;
}

// Traces that an entry's policies can't be found out. That is at INFO, as a tree may have millions
// of entries; the caller gets the error in any case.
static int Unknown(const char* who, const DirEntryCtx& entry, int err) {
  const Fid &fid = entry.fid, &parent = entry.parentFid;
  TraceLongLine(TraceLevel::INFO,
                "%s failed for %s fid %u.%u.%u parentFid %u.%u.%u,compid: %u error %d", who,
                entry.name.c_str(), fid.cid, fid.cinum, fid.uniq, parent.cid, parent.cinum,
                parent.uniq, entry.fattr.compositePolicyId, err);
  return err;
}

// `ids` are sorted.
static int ChangePoliciesOf(const DirEntryCtx& entry, PolicyChange change, const PolicyIds& ids) {
  static constexpr struct {
    const char *callback, *step;
  } kNames[] = {{"AddSecurityPoliciesCb", "AddSecurityPolicyIds"},
                {"SetSecurityPoliciesCb", "SetSecurityPolicyIds"},
                {"RemoveSecurityPoliciesCb", "RemoveSecurityPolicyIds"}};
  const auto& names = kNames[static_cast<int>(change)];
  const uint32_t composite = entry.fattr.compositePolicyId;
  PolicyIds current;
  if (composite) {
    if (const int err = FillCompositePolicyIds(entry.vexClnt, composite, &current)) {
      return Unknown(names.callback, entry, err);
    }
    // They come in the order in which they were set, which may be that of their names.
    std::sort(current.begin(), current.end());
  }
  const PolicyIds wanted = Changed(change, current, ids);
  // An empty list is sent even for a file that seems to have no policies.
  if (wanted == current && (composite || change != PolicyChange::kSet)) return 0;
  uint32_t refused = 0;
  const int err = SetSecurityPolicy(entry.vexClnt, entry.fid, wanted, &refused);
  if (!err) return 0;
  const bool isHopeless =
      change != PolicyChange::kRemove && std::binary_search(ids.begin(), ids.end(), refused);
  if (isHopeless) {
    TRACE(JniCommon, ERROR, "%s setShouldAbort on readdiriter", names.step);
    entry.iter.setShouldAbort(true);
  }
  const Fid &fid = entry.fid, &parent = entry.parentFid;
  TraceLongLine(TraceLevel::INFO,
                "%s failed for %s, fid %u.%u.%u parentFid %u.%u.%u,error %d, failedPolicyId %u "
                "readdiriterabort %d",
                names.step, entry.name.c_str(), fid.cid, fid.cinum, fid.uniq, parent.cid,
                parent.cinum, parent.uniq, err, refused, isHopeless);
  return err;
}

int ChangePolicies(VexClient* client, const std::string& path, PolicyChange change, PolicyIds ids,
                   bool recursive) {
  if (!sortAndCheckDuplicatePolicies(&ids)) return EINVAL;
  ReaddirIter iter([&](const DirEntryCtx& entry) { return ChangePoliciesOf(entry, change, ids); },
                   recursive);
  return iter.ForEachDirEntry(client, path);
}

static int printPolicy(const DirEntryCtx& entry) {
  std::string line = entry.name;
  if (const uint32_t composite = entry.fattr.compositePolicyId) {
    PolicyIds ids;
    std::vector<std::string> names;
    int err = FillCompositePolicyIds(entry.vexClnt, composite, &ids);
    if (!err) err = FillSecurityPolicyNames(entry.vexClnt, ids, &names);
    if (err) return Unknown("printPolicy", entry, err);
    char separator = ' ';
    for (const std::string& name : names) {
      line += separator + name;
      separator = ',';
    }
  }
  return puts(line.c_str()) < 0 ? EIO : 0;
}

int PrintPolicies(VexClient* client, const std::string& path, bool recursive) {
  ReaddirIter iter(&printPolicy, recursive);
  const int err = iter.ForEachDirEntry(client, path);
  // Java prints past this buffer: flushing it keeps the lines in order.
  return fflush(stdout) != 0 && !err ? EIO : err;
}

}  // namespace vexa::fs
