// For NFS gateways: the cluster refers their clients to external NFS servers, and wants to know
// what those export. A helper program of the platform finds that out.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

struct Referral {
  std::string name;
  std::string ips;  // between commas
};

// A list with its names and addresses as the host is given them. He may keep these arrays until a
// newer list has taken their place.
struct ReferralSet {
  explicit ReferralSet(std::vector<Referral> servers);

  std::vector<Referral> list;
  std::vector<char*> names, ips;
};

// The servers to ask from now on; any thread may call it.
void SetReferrals(std::unique_ptr<ReferralSet> referrals);

// Runs the helper every ten minutes while there are any, until the client closes. It writes what it
// learns to the file.
void StartReferralMonitor(VexClient& client, const std::string& extnfsInfoPath);

// The servers as the helper is told them: the first 16, each with its first address.
std::string ReferralList(const std::vector<Referral>& referrals);

}  // namespace vexa::fs
