// The ticket by which a client proves to a secure cluster who it is.
#pragma once

#include <memory>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class TicketAndKey;

// Part of a client. Used by the thread that makes the client, then by its monitor. Both may wait.
//
// Tickets come from a file that the user, or somebody for him, replaces now and then. With a token
// of single sign-on the client gets them itself.
class ClientTicket {
 public:
  // `tokenPath` is empty without a token.
  ClientTicket(VexClient* client, std::string tokenPath);

  // Gives the client the identity of its ticket, if there is one. With a token, there has to be: it
  // is got if need be. 0 or an errno.
  int Start();

  // Gets a new ticket if this one ends within `marginSec`. A new ticket in the file, however it
  // came there, becomes the client's and that of all connections.
  void CheckAndRefresh(int64_t marginSec);

 private:
  struct Distribution;

  int GetTicket(TicketAndKey* ticket);
  bool HasValidUserTicket();
  int CheckAndGetTicket();
  int CheckAndRenewTicket(int64_t marginSec);
  int GetTicketUsingToken();
  void DistributeTicket();

  VexClient* const client_;
  const std::string tokenPath_;
  std::string sealedTicket_;                  // that the client acts with
  std::weak_ptr<Distribution> distribution_;  // empty when none is under way
};

}  // namespace vexa::fs
