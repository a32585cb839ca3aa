// Who a request acts for.
//
// A client acts for the user who runs the process, or the one that its ticket names. A thread can
// act for somebody else: faces that serve many users install the user for the time of a call.
// Identities never change once they are made; requests and deferred work hold them by shared
// pointer, however long they take.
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
  bool hasNoGroups = false;         // unless it is known that there are none
  std::string userName = {};        // empty when it isn't known
  std::string encryptedImpersonationMsg = {};  // proves that the client may do this
  uint32_t clientIp = 0;                       // of the end client that the thread serves; 0: none
};
using IdentityRef = std::shared_ptr<const Identity>;

IdentityRef MakeIdentity(const CredentialsMsg& creds);

// The user that the calling thread acts for; null: the client's own.
IdentityRef ThreadUser();
// Returns the former one. Faces that install a user for good call it; others use ActAs.
IdentityRef SetThreadUser(IdentityRef user);

// Installs a user for a scope and puts the former one back.
class ActAs {
 public:
  explicit ActAs(IdentityRef user) : former_(SetThreadUser(std::move(user))) {}
  ~ActAs() { SetThreadUser(std::move(former_)); }
  ActAs(const ActAs&) = delete;
  ActAs& operator=(const ActAs&) = delete;

 private:
  IdentityRef former_;
};

// A client's own user, and for whom else it may act. Replaced as a whole when the ticket changes.
struct ClientIdentity {
  IdentityRef user;
  uint32_t gid = Identity::kNoId;  // what it creates belongs to this group
  std::string ticketUserName;      // empty without a ticket
  // Whether it may act for others. A client that never could may do what they ask as its own user
  // (ServesOthersAsItself); one that has lost the right refuses it.
  enum class Impersonation : uint8_t { kNever, kEnabled, kRevoked };
  Impersonation impersonation = Impersonation::kNever;
  // The right to act for others hangs on this machine's settings: VexClient::UserValidForOperation.
  bool performImpersonationCheck = false;
  // The ticket names those it may act for; requests need their impersonation messages.
  bool scopedImpersonation = false;
  bool isTenant = false;

  bool impersonationEnabled() const { return impersonation == Impersonation::kEnabled; }
  // As it is now.
  void SetImpersonation(bool enabled) {
    if (enabled) {
      impersonation = Impersonation::kEnabled;
    } else if (impersonationEnabled()) {
      impersonation = Impersonation::kRevoked;
    }
  }
};
using ClientIdentityRef = std::shared_ptr<const ClientIdentity>;

// Who runs this process.
std::shared_ptr<ClientIdentity> ProcessIdentity();
// Whether the administrator of this machine lets that user act for others.
void CheckImpersonation(ClientIdentity* self);

// The groups of a user of this machine, the primary one first, with uid and name. By name, or by
// `uid` when it is null. 0 or an errno. Names and numbers alone: id_names.h.
int GetGidsForUser(const char* name, uint32_t uid, Identity* user);

}  // namespace vexa::fs
