#include "fs/client/fileclient/cc/user_info.h"

#include <vector>

#include "fs/proto/security.pb.h"

namespace vexa::fs {

IdentityRef MakeIdentity(ApiCommonUserInfo& userInfo) {
  auto identity = std::make_shared<Identity>();
  identity->uid = userInfo.getUserID();
  // A record may learn lengths only with what they are of.
  if (const gid_t* gids = userInfo.getGroupIDList()) {
    identity->gids.assign(gids, gids + userInfo.getNumGroupIDs());
  }
  if (const uint8_t* message = userInfo.getEncryptedImpMsg()) {
    identity->encryptedImpersonationMsg.assign(reinterpret_cast<const char*>(message),
                                               userInfo.getEncryptedLen());
  }
  return identity;
}

int SetUserInfo(const CredentialsMsg& creds, ApiCommonUserInfo* userInfo) {
  if (creds.gids_size() > 0) {
    std::vector<gid_t> gids(creds.gids().begin(), creds.gids().end());
    const int err = userInfo->setGroupIDList(gids.data(), static_cast<uint32_t>(gids.size()));
    if (err) return err;
  }
  userInfo->setUserID(creds.uid());
  if (!creds.has_encryptedimpersonationmsg()) return 0;
  const std::string& message = creds.encryptedimpersonationmsg();
  return userInfo->setEncryptedImpersonationMsg(reinterpret_cast<const uint8_t*>(message.data()),
                                                static_cast<int>(message.size()));
}

}  // namespace vexa::fs
