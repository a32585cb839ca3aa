// How a face makes the client act for the user whom its caller names.
#pragma once

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/id_names.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/client/fileclient/cc/user_info.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

// From now on the calling thread acts for the user; for the client's own when `userInfo` is null or
// not impersonated, or when the client acts for nobody else at all. EACCES, and the thread's user
// stays, when it may not act for this one.
inline int apiCommonSetThreadUser(VexClient* client, ApiCommonUserInfo* userInfo) {
  if (!userInfo || !userInfo->isImpersonatedUser() || !client->identity()->impersonationEnabled) {
    SetThreadUser(nullptr);
    return 0;
  }
  const uid_t uid = userInfo->getUserID();
  if (!client->UserValidForOperation(uid, apiCommonGetUserName(uid))) {
    TRACE(ApiCommon, ERROR,
          "ApiCommonSetThreadUser: User %u is not authorized to perform this operation, check the "
          "impersonation configuration",
          uid);
    return EACCES;
  }
  SetThreadUser(MakeIdentity(*userInfo));
  return 0;
}

// Looks up the user whom the record names, and puts uid, groups and impersonation message into it.
// 0 or an errno; EINVAL when it names nobody.
inline int apiCommonGetUserInfo(VexClient* client, ApiCommonUserInfo* userInfo) {
  const char* name = userInfo->getUserName();
  if (!name) {
    TRACE(ApiCommon, ERROR, "ApiCommonGetUserInfo: The user info has no user name");
    return EINVAL;
  }
  const bool impersonated = userInfo->isImpersonatedUser();
  CredentialsMsg creds;
  int err =
      client->AddCredentials(&creds, {.user = nullptr, .username = impersonated ? name : nullptr});
  if (err && impersonated && userInfo->getFullUserName()) {
    err =
        client->AddCredentials(&creds, {.user = nullptr, .username = userInfo->getFullUserName()});
  }
  return err ? err : SetUserInfo(creds, userInfo);
}

}  // namespace vexa::fs
