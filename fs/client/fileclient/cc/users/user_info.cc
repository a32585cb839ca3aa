/*
 * Installs users from ApiCommonUserInfo records on the calling thread, fills such records from a
 * client's credentials, and decides whether the process acts for others at all. That decision
 * rests on a process-wide flag which, once set, stays set. While it is unset,
 * apiCommonSetThreadUser ignores the requested user and leaves the thread with the client's own
 * identity. Afterwards it checks the user where the client's identity demands that, and then
 * installs it.
 */
#include "fs/client/fileclient/cc/users/user_info.h"

#include <atomic>
#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

static IdentityRef MakeIdentity(ApiCommonUserInfo& userInfo) {
  auto identity = std::make_shared<Identity>();
  identity->uid = userInfo.getUserID();
  // Some records know the lengths only after these getters were called.
  if (const gid_t* gids = userInfo.getGroupIDList()) {
    // A null list leaves gids empty, which for an Identity means that the client looks the groups
    // up when it needs them.
    identity->gids.assign(gids, gids + userInfo.getNumGroupIDs());
  }
  if (const uint8_t* message = userInfo.getEncryptedImpMsg()) {
    identity->encryptedImpersonationMsg.assign(reinterpret_cast<const char*>(message),
                                               userInfo.getEncryptedLen());
  }
  return identity;
}

// Whether the process may act for others on a cluster, by its ticket or this machine's settings. It
// needn't be connected to the cluster.
static bool ActsForOthersOn(const char* name) {
  // With security enabled for the cluster, only tickets decide: the server ticket if there is one,
  // or else the owner of the ZUVE ticket. If that names uid 1000, the process must run as 1000,
  // too. Without either ticket the answer is no. The machine's settings count only for clusters
  // without security.
  Security& security = *Security::GetSecurityInstance();
  if (security.vexaClusterOptions_.IsSecurityEnabled(name)) {
    const NoSecurityLog quiet;  // the process may have no business there
    TicketAndKey ticket;
    if (security.GetTicketAndKeyForCluster(ServerKey, name, &ticket) == 0) {
      return ticket.canuserimpersonate();
    }
    // A service gets that ticket when it connects, and then has the right if it is its own user's.
    if (security.GetTicketAndKeyForCluster(ZuveKey, name, &ticket) != 0) return false;
    CredentialsMsg process;
    security.CopyCredentials(&process);
    return ticket.usercreds().uid() == process.uid();
  }
  const std::shared_ptr<ClientIdentity> self = ProcessIdentity();
  CheckImpersonation(self.get());
  return self->impersonationEnabled;
}

static std::atomic<bool> hasHadRightToActForOthers{false};

void RememberRightToActForOthers() { hasHadRightToActForOthers = true; }

bool HasHadRightToActForOthers() { return hasHadRightToActForOthers; }

// One shared object for the whole process, never destroyed, so calls don't allocate an identity.
IdentityRef ServedAsOwn() {
  static const auto& user =
      *new IdentityRef(std::make_shared<Identity>(Identity{.isServedAsOwn = true}));
  return user;
}

IdentityRef ServedAsOwn(const Identity& own) {
  // Works on a copy, because identities that are already shared must not change.
  auto user = std::make_shared<Identity>(own);
  user->isServedAsOwn = true;
  return user;
}

void RememberRightOnDefaultCluster(const VexClient& client) {
  if (hasHadRightToActForOthers) return;
  FCClusterConfParser* const clusters = ccp.load(std::memory_order_acquire);
  const char* const byDefault = clusters ? clusters->GetDefaultClusterName() : nullptr;
  // A client of the default cluster is skipped, so its own right has to be recorded through
  // RememberRightToActForOthers. For a client of cluster B while A is the default, the right on A
  // is enough to set the flag for the whole process.
  if (!byDefault || client.clusterName() == byDefault || !ActsForOthersOn(byDefault)) return;
  RememberRightToActForOthers();
}

bool ServesOthersAsItself(const VexClient& client) {
  // Has to come before the flag is read, since it may set it.
  RememberRightOnDefaultCluster(client);
  return !hasHadRightToActForOthers;
}

int apiCommonSetThreadUser(VexClient* client, ApiCommonUserInfo* userInfo) {
  // Success here doesn't mean that the requested user was installed: without the right to act for
  // others, the call only clears the thread's user and returns 0.
  if (!userInfo || !userInfo->isImpersonatedUser() || ServesOthersAsItself(*client)) {
    SetThreadUser(nullptr);
    return 0;
  }
  const ClientIdentityRef self = client->identity();
  const uid_t uid = userInfo->getUserID();
  if (self->performImpersonationCheck &&
      !client->UserValidForOperation(uid, apiCommonGetUserName(uid))) {
    TRACE(ApiCommon, ERROR,
          "ApiCommonSetThreadUser: User %u is not authorized to perform this operation, check the "
          "impersonation configuration",
          uid);
    return EACCES;
  }
  SetThreadUser(MakeIdentity(*userInfo));
  return 0;
}

int apiCommonGetUserInfo(VexClient* client, ApiCommonUserInfo* userInfo) {
  const char* name = userInfo->getUserName();
  if (!name) {
    TRACE(ApiCommon, ERROR,
          "ApiCommonGetUserInfo: Unable to get the value of userName field of VexaUserInfo object");
    return EINVAL;
  }
  const bool impersonated = userInfo->isImpersonatedUser();
  // Takes away the thread's installed user while the credentials are gathered, so that the
  // client's own identity applies. Each return below restores it.
  const ActAs self(nullptr);
  CredentialsMsg creds;
  int err = client->AddCredentials(&creds, {.username = impersonated ? name : nullptr});
  if (err && impersonated && userInfo->getFullUserName()) {
    // The second attempt's result replaces the first error, so a failure of both reports the one
    // for the full name.
    err = client->AddCredentials(&creds, {.username = userInfo->getFullUserName()});
  }
  if (err) return err;

  if (creds.gids_size() > 0) {
    std::vector<gid_t> gids(creds.gids().begin(), creds.gids().end());
    err = userInfo->setGroupIDList(gids.data(), static_cast<uint32_t>(gids.size()));
    if (err) return err;
  }
  // Set only after the groups were accepted; if setGroupIDList fails, the record keeps its former
  // user ID.
  userInfo->setUserID(creds.uid());
  // A missing message isn't an error: the record then has its ID and any groups, and the call
  // succeeds.
  if (!creds.has_encryptedimpersonationmsg()) return 0;
  const std::string& message = creds.encryptedimpersonationmsg();
  return userInfo->setEncryptedImpersonationMsg(reinterpret_cast<const uint8_t*>(message.data()),
                                                static_cast<int>(message.size()));
}

}  // namespace vexa::fs
