// The user for whom a request acts.
//
// A client acts for the user who runs the process, or the one whom its ticket names. A thread can
// act for another user: APIs that serve many users install the user for the time of a call.
// Identities never change after they were created; requests and deferred work keep them by shared
// pointer.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

struct Identity {
  static constexpr uint32_t kNoId = ~0u;

  uint32_t uid = kNoId;
  uint32_t egid = kNoId;            // kNoId: the first of the groups
  std::vector<uint32_t> gids = {};  // empty: the client looks them up when it needs them,
  bool hasNoGroups = false;         // it is known that there are none
  std::string userName = {};        // empty when it isn't known
  std::string encryptedImpersonationMsg = {};  // proves that the client may act for this user
  // Address of the end client that the thread serves; 0: none.
  uint32_t clientIp = 0;
  bool isServedAsOwn = false;  // see ServedAsOwn
};
using IdentityRef = std::shared_ptr<const Identity>;

// In any order: calls for the same user may list them differently.
bool HasSameGroups(const Identity& a, const Identity& b);

IdentityRef MakeIdentity(const CredentialsMsg& creds);

// The user for whom the calling thread acts; null: the client's own.
IdentityRef ThreadUser();
// Installs a user and returns the former one. Only for APIs that install a user permanently;
// everything else uses ActAs.
IdentityRef SetThreadUser(IdentityRef user);

// Installs a user for a scope, and then restores the former one.
class ActAs {
 public:
  explicit ActAs(IdentityRef user) : former_(SetThreadUser(std::move(user))) {}
  ~ActAs() { SetThreadUser(std::move(former_)); }
  ActAs(const ActAs&) = delete;
  ActAs& operator=(const ActAs&) = delete;

 private:
  IdentityRef former_;
};

// A client's own user, and whether it may act for others. Replaced as a whole when the ticket
// changes.
struct ClientIdentity {
  IdentityRef user;
  uint32_t gid = Identity::kNoId;     // new files belong to this group
  std::string ticketUserName;         // empty without a ticket
  bool impersonationEnabled = false;  // it may act for others; if not: ServesOthersAsItself
  // This machine's settings decide whether it may act for others: VexClient::UserValidForOperation.
  bool performImpersonationCheck = false;
  // The ticket names the users for whom it may act; requests need their impersonation messages.
  bool scopedImpersonation = false;
  bool isTenant = false;
};
using ClientIdentityRef = std::shared_ptr<const ClientIdentity>;

// The groups of a user of this machine, the primary one first, with uid and name. Looks up by name,
// or by `uid` if the name is null. 0 or an errno. To translate only names and numbers, use
// id_names.h.
int GetGidsForUser(const char* name, uint32_t uid, Identity* user);

// ---- client-identity.cc

// The user who runs this process.
std::shared_ptr<ClientIdentity> ProcessIdentity();
// Fills in whether the administrator of this machine lets that user act for others.
void CheckImpersonation(ClientIdentity* self);

}  // namespace vexa::fs
