// The user on whose behalf a face calls, and how the client comes to act for them.
#pragma once

#include <sys/types.h>

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// Over the face's own record of the user: the C face keeps one itself, the Java face reads the
// caller's object. What it lends stays its own and lives as long as it does. The setters fill the
// face's record and return 0 or an errno.
class ApiCommonUserInfo {
 public:
  virtual ~ApiCommonUserInfo() = default;

  // False: the user who runs the process, whatever else the record says.
  virtual bool isImpersonatedUser() = 0;
  virtual uid_t getUserID() = 0;
  virtual void setUserID(uid_t uid) = 0;
  virtual gid_t* getGroupIDList() = 0;
  virtual uint32_t getNumGroupIDs() = 0;
  virtual int setGroupIDList(gid_t* gids, uint32_t numGids) = 0;
  // Proves to servers that the client may act for the user.
  virtual int setEncryptedImpersonationMsg(const uint8_t* impMsg, int len) = 0;
  virtual const uint8_t* getEncryptedImpMsg() = 0;
  virtual int getEncryptedLen() = 0;
  virtual const char* getUserName() = 0;      // null when the face has none
  virtual const char* getFullUserName() = 0;  // the long form, tried when the short is refused
};

// Whether the client does as its own user what others ask for: it never could act for anybody else,
// and the process can't do so on its default cluster either. Where it can, there are users whom it
// serves, and on other clusters they mustn't get its rights.
bool ServesOthersAsItself(VexClient& client);

// From now on the calling thread acts for the user; for the client's own when `userInfo` is null or
// not impersonated, or when the client serves others as itself. 0; or EACCES, and the thread's
// user stays, when the client may not act for this one. Where its ticket doesn't allow it, requests
// give EACCES.
int apiCommonSetThreadUser(VexClient* client, ApiCommonUserInfo* userInfo);

// Looks up the user whom the record names, and puts uid, groups and impersonation message into it.
// 0 or an errno; EINVAL when it names nobody.
int apiCommonGetUserInfo(VexClient* client, ApiCommonUserInfo* userInfo);

}  // namespace vexa::fs
