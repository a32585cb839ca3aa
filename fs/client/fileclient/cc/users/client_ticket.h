// The ticket with which a client proves its identity to a secure cluster.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class TicketAndKey;

// Part of a client. Used by the thread that creates the client, then by its monitor. Both may wait.
//
// Tickets come from a file that the user or another program replaces now and then. If there is a
// token for single sign-on, the client gets the tickets itself.
class ClientTicket {
 public:
  // `tokenPath` is empty without a token.
  ClientTicket(VexClient* client, std::string tokenPath);

  // Gives the client the identity of its ticket, if there is one. If there is a token, it fetches a
  // missing ticket, and fails without one. 0 or an errno.
  int Start();

  bool hasToken() const { return !tokenPath_.empty(); }

  // Gets a new ticket if this one expires within `marginSec`. Whenever the file has a new ticket,
  // the client and all connections take that.
  void CheckAndRefresh(int64_t marginSec);

 private:
  int GetTicket(TicketAndKey* ticket);
  bool HasValidUserTicket();
  // Waits until the file has a valid one, two seconds at most.
  bool AwaitTicket(const std::string& path);
  int CheckAndGetTicket();
  int CheckAndRenewTicket(int64_t marginSec);
  int GetTicketUsingToken(bool* wasRefused);
  void DistributeTicket();

  VexClient* const client_;
  const std::string tokenPath_;
  std::string sealedTicket_;  // the ticket that the client uses
};

}  // namespace vexa::fs
