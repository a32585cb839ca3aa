/*
 * Keeps the user for whom each thread acts, and builds identities from credentials or from the
 * machine's user database. The thread's slot is allocated only when a user is first installed, so
 * threads that never act for another pay nothing. Before that, a null user can be read and set
 * without allocating.
 */
#include "fs/client/fileclient/cc/users/identity.h"

#include <unistd.h>

#include <algorithm>

#include "baseutils/src/cc/unix_users.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

static thread_local IdentityRef* threadUser = nullptr;  // made by the first SetThreadUser

// The main thread keeps its user until the process ends: static objects and atexit handlers may
// still close files, after its variables are gone.
struct FreeThreadUser {
  ~FreeThreadUser() {
    if (gettid() != getpid()) delete std::exchange(threadUser, nullptr);
  }
};

bool HasSameGroups(const Identity& a, const Identity& b) {
  // Duplicates count: {1, 2, 2} matches {2, 1, 2} but not {1, 1, 2}.
  return a.egid == b.egid && a.hasNoGroups == b.hasNoGroups &&
         std::is_permutation(a.gids.begin(), a.gids.end(), b.gids.begin(), b.gids.end());
}

IdentityRef ThreadUser() { return threadUser ? *threadUser : nullptr; }

IdentityRef SetThreadUser(IdentityRef user) {
  if (!threadUser) {
    if (!user) return nullptr;
    // Constructed once per thread, when control first gets here; that registers the destructor
    // that frees the slot.
    static thread_local const FreeThreadUser atEnd;
    threadUser = new IdentityRef;
  }
  // After the swap the parameter holds the former user, which ActAs needs to restore it.
  threadUser->swap(user);
  return user;
}

IdentityRef MakeIdentity(const CredentialsMsg& creds) {
  auto user = std::make_shared<Identity>();
  if (creds.has_uid()) user->uid = creds.uid();
  user->gids.assign(creds.gids().begin(), creds.gids().end());
  // Without groups, egid stays kNoId.
  if (!user->gids.empty()) user->egid = user->gids[0];
  user->userName = creds.username();
  user->encryptedImpersonationMsg = creds.encryptedimpersonationmsg();
  user->clientIp = creds.clientip();
  return user;
}

int GetGidsForUser(const char* name, uint32_t uid, Identity* user) {
  UnixUser found;
  int err = name ? FindUnixUser(name, &found) : FindUnixUser(uid, &found);
  if (!err) err = GetUnixGroups(found, &user->gids);
  if (err) {
    TRACE(Client, ERROR, "Failed to get group information for user %s (%u), error %d",
          name ? name : "", uid, err);
    return err;
  }
  user->uid = found.uid;
  user->userName = std::move(found.name);
  return 0;
}

}  // namespace vexa::fs
