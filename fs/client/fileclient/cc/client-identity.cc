// The user in requests: the client's own, the thread's, or one that a caller names.

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/client/fileclient/cc/users/user_info.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/common/throttle.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

namespace {

constexpr int64_t kImpersonationCheckMs = 300'000;

void AddGids(CredentialsMsg* creds, const std::vector<uint32_t>& gids) {
  creds->mutable_gids()->Add(gids.begin(), gids.end());
}

void SetOwner(SetattrMsg* owner, uint32_t uid, uint32_t gid) {
  if (!owner) return;
  owner->set_uid(uid);
  if (gid != Identity::kNoId) owner->set_gid(gid);
}

// Looks for the user in the directory with which an administrator allows users of this machine to
// act for others. It has a file for each of them. Directory and file have to belong to root.
bool ListedAsProxy(const std::string& userName) {
  const std::string dir = VexaHome() + "/conf/proxy";
  struct stat st;
  if (lstat(dir.c_str(), &st) != 0) {
    TRACE(Client, DEBUG, "CheckImpersonation: Unable to stat the directory %s, errno %d",
          dir.c_str(), errno);
    return false;
  }
  if (st.st_uid != 0) {
    TRACE(Client, ERROR, "CheckImpersonation: The directory %s is not owned by root", dir.c_str());
    return false;
  }
  if (!S_ISDIR(st.st_mode)) {
    TRACE(Client, ERROR, "CheckImpersonation: %s is no directory", dir.c_str());
    return false;
  }
  if ((st.st_mode & 07777) != 0755) {
    TRACE(Client, ERROR,
          "CheckImpersonation: The permissions for directory %s are not valid; permissions are "
          "%04o but should be 0755",
          dir.c_str(), st.st_mode & 07777);
    return false;
  }
  if (userName.empty() || userName[0] == '.' || userName.find('/') != std::string::npos) {
    return false;
  }
  const std::string file = dir + "/" + userName;
  if (lstat(file.c_str(), &st) != 0) {
    TRACE(Client, ERROR, "CheckImpersonation: Unable to stat the file %s. errno %d", file.c_str(),
          errno);
    return false;
  }
  if (S_ISLNK(st.st_mode)) {
    TRACE(Client, ERROR, "CheckImpersonation: The file %s is invalid, it is a symbolic link",
          file.c_str());
    return false;
  }
  return true;
}

}  // namespace

void CheckImpersonation(ClientIdentity* self) {
  // Without the setting, nothing is checked: see ServesOthersAsItself.
  self->performImpersonationCheck = getenv("VEXA_IMPERSONATION_ENABLED") != nullptr;
  self->impersonationEnabled =
      self->performImpersonationCheck && ListedAsProxy(self->user->userName);
}

std::shared_ptr<ClientIdentity> ProcessIdentity() {
  auto user = std::make_shared<Identity>();
  user->uid = getuid();
  user->gids = GetProcessGroups();
  user->egid = user->gids[0];
  user->userName = apiCommonGetUserName(user->uid);

  auto self = std::make_shared<ClientIdentity>();
  self->gid = getgid();
  self->user = std::move(user);
  return self;
}

ClientIdentityRef VexClient::identity() {
  MutexLock lock(mtx_);
  return identity_;
}

void VexClient::SetIdentity(ClientIdentityRef self) {
  if (self->impersonationEnabled) RememberRightToActForOthers();
  MutexLock lock(mtx_);
  ownUid_ = self->user->uid;
  identity_.swap(self);  // the old one goes after unlocking
}

bool VexClient::ActsForItself(const ClientIdentity& self, const Identity* user) const {
  if (!user) return true;
  if (!user->isServedAsOwn) return user->uid == self.user->uid;
  if (!HasHadRightToActForOthers()) return true;
  if (user->uid == Identity::kNoId) return !securityEnabled_;
  // Clusters may number their users differently.
  return user->userName.empty() ? user->uid == self.user->uid
                                : user->userName == self.user->userName;
}

// Without the right to act for others, a ticket may only be used for its own user. Otherwise others
// would get that user's rights: after a link into a cluster where the client lacks the right, or
// when a new ticket has lost it.
static bool MayActForOthers(const VexClient& client, const ClientIdentity& self,
                            const Identity& user) {
  return !client.securityEnabled() || (self.impersonationEnabled && !user.isServedAsOwn);
}

// Traced rarely, because a program may try again and again.
static int NoCredentials(int err, const std::string& user) {
  static Throttle throttle;
  if (const int times = throttle.Count()) {
    TRACE(Client, ERROR, "AddCreds err %s(%d) for user %s, %d times", STRERROR(err), err,
          user.c_str(), times);
  }
  return err;
}

int VexClient::AddCredentials(CredentialsMsg* creds, const CredsFor& who) {
  creds->Clear();
  if (setSeperateAuditPath.load(std::memory_order_relaxed)) creds->set_loginseperateauditpath(true);
  if (isSornGateway.load(std::memory_order_relaxed)) creds->set_fromsorngateway(true);
  if (g_clientSettings.isPrivilegedProcess.load(std::memory_order_relaxed)) {
    creds->set_isprivilegedprocess(true);
  }
  if (who.clusterOps) creds->mutable_capabilities()->set_clusteropsmask(*who.clusterOps);

  if (who.username) {
    const int err = AddNamedUser(creds, who.username, who.owner);
    return err ? NoCredentials(err, who.username) : 0;
  }
  const ClientIdentityRef self = identity();
  const IdentityRef user = who.user ? who.user : ThreadUser();
  if (!ActsForItself(*self, user.get())) {
    const int err = MayActForOthers(*this, *self, *user)
                        ? AddOtherUser(creds, *user, self->scopedImpersonation, who.owner)
                        : EACCES;
    return err ? NoCredentials(err, std::to_string(user->uid)) : 0;
  }
  creds->set_uid(self->user->uid);
  AddGids(creds, self->user->gids);
  SetOwner(who.owner, self->user->uid, self->gid);
  if (user && user->clientIp) creds->set_clientip(user->clientIp);
  return 0;
}

bool VexClient::MustAskForUser(const Identity* user) {
  const ClientIdentityRef self = identity();
  if (ActsForItself(*self, user) || !MayActForOthers(*this, *self, *user)) return false;
  if (self->scopedImpersonation &&
      uidCache_->MustAskForMessage(user->uid, user->encryptedImpersonationMsg)) {
    return true;
  }
  return user->gids.empty() && !user->hasNoGroups && !uidCache_->Knows(user->uid);
}

int VexClient::AddNamedUser(CredentialsMsg* creds, const char* name, SetattrMsg* owner) {
  Identity user;
  if (FindUser(name, &user) != 0) return EINVAL;
  creds->set_uid(user.uid);
  AddGids(creds, user.gids);
  if (!user.encryptedImpersonationMsg.empty()) {
    creds->set_encryptedimpersonationmsg(user.encryptedImpersonationMsg);
  }
  SetOwner(owner, user.uid, user.gids.empty() ? Identity::kNoId : user.gids[0]);
  return 0;
}

int VexClient::AddOtherUser(CredentialsMsg* creds, const Identity& user, bool scoped,
                            SetattrMsg* owner) {
  std::shared_ptr<const UserInfo> known;
  if (user.gids.empty() && !user.hasNoGroups) known = uidCache_->getUser(user.uid);
  const std::vector<uint32_t>& gids = known ? known->gids : user.gids;
  if (gids.empty() && user.egid == Identity::kNoId && !user.hasNoGroups) {
    TRACE(Client, INFO, "Could not retrieve group information for uid %u", user.uid);
    return EINVAL;
  }
  const std::string& name = known && user.userName.empty() ? known->userName : user.userName;
  std::string message = user.encryptedImpersonationMsg;
  if (message.empty() && known) message = known->encryptedImpersonationMsg;
  if (scoped) {
    message = uidCache_->getEncryptedImpersonationMsg(user.uid, std::move(message));
    if (message.empty()) return ENOENT;
  }

  creds->set_uid(user.uid);
  if (!name.empty()) creds->set_username(name);
  if (user.egid != Identity::kNoId) creds->add_gids(user.egid);
  for (const uint32_t gid : gids) {
    if (gid != user.egid) creds->add_gids(gid);
  }
  if (!message.empty()) creds->set_encryptedimpersonationmsg(std::move(message));
  if (user.clientIp) creds->set_clientip(user.clientIp);
  SetOwner(owner, user.uid, creds->gids().empty() ? Identity::kNoId : creds->gids(0));
  return 0;
}

int VexClient::GetCallerUid(uint32_t* uid, const CredsFor& who) {
  if (who.username) {
    Identity user;
    if (FindUser(who.username, &user) != 0) return NoCredentials(EINVAL, who.username);
    *uid = user.uid;
    return 0;
  }
  const IdentityRef user = who.user ? who.user : ThreadUser();
  if (!user) {
    *uid = ownUid_;
    return 0;
  }
  const ClientIdentityRef self = identity();
  const bool isOwn = ActsForItself(*self, user.get());
  if (!isOwn && !MayActForOthers(*this, *self, *user)) {
    return NoCredentials(EACCES, std::to_string(user->uid));
  }
  *uid = isOwn ? self->user->uid : user->uid;
  return 0;
}

int VexClient::FindUser(const char* name, Identity* user) {
  const ClientIdentityRef self = identity();
  if (!self->ticketUserName.empty() && self->ticketUserName == name) {
    *user = *self->user;
    return 0;
  }
  if (!resolveUserAtZUVE() && !self->impersonationEnabled) return GetGidsForUser(name, 0, user);
  UserInfo info;
  const int err = GetUserInfoFromZUVE(*this, name, 0, &user->uid, &info);
  if (err) {
    TRACE(Client, DEBUG, "Failed to fetch user: %s info from zuve, err: %d", name, err);
    return err;
  }
  user->gids = std::move(info.gids);
  user->encryptedImpersonationMsg = std::move(info.encryptedImpersonationMsg);
  return 0;
}

bool VexClient::resolveUserAtZUVE() {
  if (forceLocalResolution.load(std::memory_order_relaxed)) return false;
  if (!securityEnabled_) return clientInitParams->resolveUserAtServer;
  const ClientIdentityRef self = identity();
  return self->impersonationEnabled && !self->isTenant;
}

int VexClient::GetUserCreds(const char* username, const char* groupname, uint32_t* uid,
                            uint32_t* gid) {
  if (clientInitParams->resolveUserAtServer) {
    return GetUserCredsFromZUVE(*this, username, groupname, uid, gid);
  }
  if (username) {
    if (const int err = GetUid(username, uid)) return err;
  }
  return groupname ? GetGid(groupname, gid) : 0;
}

bool VexClient::UserValidForOperation(uint32_t uid, const std::string& userName) {
  ClientIdentityRef self = identity();
  if (!self->performImpersonationCheck || uid == self->user->uid) return true;
  if (userName.empty()) {
    TRACE(Client, ERROR,
          "User %u is attempting to impersonate user %u but no user name was found for user ID %u",
          self->user->uid, uid, uid);
    return false;
  }
  const int64_t now = clk::MonoMs();
  {
    MutexLock lock(mtx_);
    const bool isOld = now - lastImpersonationCheckMs_ > kImpersonationCheckMs;
    if (isOld) lastImpersonationCheckMs_ = now;
    lock.Unlock();
    if (isOld) {
      auto checked = std::make_shared<ClientIdentity>(*self);
      CheckImpersonation(checked.get());
      self = checked;
      SetIdentity(self);
    }
  }
  if (!self->impersonationEnabled) {
    TRACE(Client, ERROR,
          "User %u is attempting to impersonate user %u but impersonation is not enabled for %u.  "
          "Check your configuration to ensure that impersonation is enabled for %u",
          self->user->uid, uid, self->user->uid, self->user->uid);
  }
  return self->impersonationEnabled;
}

int VexClient::UpdateCredentials() {
  TicketAndKey ticket;
  const int err = Security::GetSecurityInstance()->GetTicketAndKeyForCluster(
      keyForZuve_, options_.clusterName.c_str(), &ticket);
  if (err) {
    TRACE(Client, ERROR, "Failed to get ticket Info error %d, cluster %s", err,
          clusterName().c_str());
    return err;
  }
  const CredentialsMsg& creds = ticket.usercreds();
  const ClientIdentityRef former = identity();
  auto user = std::make_shared<Identity>(*former->user);
  auto self = std::make_shared<ClientIdentity>();
  user->uid = creds.uid();
  user->userName = creds.username();
  self->gid = former->gid;
  if (creds.gids_size() > 0) {
    user->gids.assign(creds.gids().begin(), creds.gids().end());
    user->egid = self->gid = user->gids[0];
  } else {
    TRACE(Client, ERROR, "Failed to get groups info. User %s, cluster %s", creds.username().c_str(),
          clusterName().c_str());
  }
  self->user = user;
  self->ticketUserName = creds.username();
  self->impersonationEnabled = keyForZuve_ == ServerKeyType::ZuveKey || ticket.canuserimpersonate();
  self->scopedImpersonation =
      !ticket.impersonateduids().empty() || !ticket.impersonatedgids().empty();
  self->isTenant = ticket.istenant();
  if (!user->userName.empty()) apiCommonSetIdName(user->uid, user->userName);
  TRACE(Client, DEBUG, "Default uid,username set to secure uid = %u, %s", user->uid,
        user->userName.c_str());

  SetIdentity(std::move(self));
  return 0;
}

}  // namespace vexa::fs
