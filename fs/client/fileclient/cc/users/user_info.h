// The user for whom an API is called, and how the client comes to act for that user.
#pragma once

#include <sys/types.h>

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/users/identity.h"

namespace vexa::fs {

// Gives access to the API's own record of the user: the C API keeps one itself, the Java API reads
// the caller's object. What the getters return is valid as long as this object. The setters fill
// the API's record and return 0 or an errno.
class ApiCommonUserInfo {
 public:
  virtual ~ApiCommonUserInfo() = default;

  // If false, it is the user who runs the process, whatever else the record says.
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
  virtual const char* getUserName() = 0;      // null when the API has none
  virtual const char* getFullUserName() = 0;  // the long form, tried if the short one is refused
};

// As whom the process acts with a handle for another user depends on its right to act for others.
// Whoever has had that right serves others, and these mustn't get the rights of its own user:
//
//   the right                          secure cluster   cluster without security
//   --------------------------------   --------------   ------------------------------------------
//   never had, on any cluster          as itself        as itself
//   has it on this cluster             as the user      as the user
//   has or had it, but not here        EACCES           as the user; EACCES if this machine's
//                                                       settings forbid it
//   got it after the handle was made   EACCES           as itself
//
// Each client remembers the right for the process when it has it, by its ticket or this machine's
// settings. As there may be no client of the default cluster yet, those of others look there, too:
// on clusters without security only when they serve somebody.
bool ServesOthersAsItself(const VexClient& client);  // the first case, after the look there
void RememberRightToActForOthers();
// Does so if the process has the right there, unless this is a client of that cluster.
void RememberRightOnDefaultCluster(const VexClient& client);
bool HasHadRightToActForOthers();
// What handles and streams keep for a user in the first case, so that the last one is known.
IdentityRef ServedAsOwn();
// The same for one who has the name of the client's own user. Once the process gets the right, he
// is served as a client's own user only where that has the same name. On other clusters without
// security he is himself, elsewhere he gets EACCES.
IdentityRef ServedAsOwn(const Identity& own);

// From now on, the calling thread acts for this user; or for the client's own, if `userInfo` is
// null or not impersonated, or the client serves others as its own user. Returns 0, or EACCES when
// the client may not act for this user; then the thread's user stays the same. If only the client's
// ticket doesn't allow it, later requests fail with EACCES.
int apiCommonSetThreadUser(VexClient* client, ApiCommonUserInfo* userInfo);

// Looks up the user whom the record names, and puts uid, groups and impersonation message into it.
// 0 or an errno; EINVAL when the record names no user.
int apiCommonGetUserInfo(VexClient* client, ApiCommonUserInfo* userInfo);

}  // namespace vexa::fs
