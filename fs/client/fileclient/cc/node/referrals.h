// For NFS gateways: the cluster refers their clients to external NFS servers, and wants to know
// what those export. A helper program of the platform finds this out.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

struct Referral {
  std::string name;
  std::string ips;  // separated by commas
};

// A list of servers, and their names and addresses as arrays for the host program. It may keep the
// arrays until it gets a newer list.
struct ReferralSet {
  explicit ReferralSet(std::vector<Referral> servers);

  std::vector<Referral> list;
  std::vector<char*> names, ips;
};

// Sets the servers to ask from now on. Any thread may call it.
void SetReferrals(std::unique_ptr<ReferralSet> referrals);

// Runs the helper every ten minutes while there are any servers, until the client closes. The
// helper writes its results to the file.
void StartReferralMonitor(VexClient& client, const std::string& extnfsInfoPath);

// The list for the helper: the first 16 servers, each with its first address.
std::string ReferralList(const std::vector<Referral>& referrals);

}  // namespace vexa::fs
