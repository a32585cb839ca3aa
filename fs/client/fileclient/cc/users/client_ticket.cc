#include "fs/client/fileclient/cc/users/client_ticket.h"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/client/fileclient/cc/users/vexasso.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

// The first of two files below the home directory, if it can be read, else the second.
static std::string FirstReadable(const char* first, const char* second) {
  const std::string path = VexaHome() + first;
  return access(path.c_str(), R_OK) == 0 ? path : VexaHome() + second;
}

ClientTicket::ClientTicket(VexClient* client, std::string tokenPath)
    : client_(client), tokenPath_(std::move(tokenPath)) {}

int ClientTicket::GetTicket(TicketAndKey* ticket) {
  return Security::GetSecurityInstance()->GetTicketAndKeyForCluster(
      client_->keyForZuve(), client_->clusterName().c_str(), ticket);
}

bool ClientTicket::HasValidUserTicket() {
  TicketAndKey ticket;
  const int err = GetTicket(&ticket);
  if (!err && Security::IsTicketAndKeyUsable(ticket)) return true;
  TRACE(Client, ERROR, "cluster %s has invalid ticket %s err %d", client_->clusterName().c_str(),
        Security::GetUserTicketAndKeyFileLocation().c_str(), err);
  return false;
}

int ClientTicket::Start() {
  if (!tokenPath_.empty()) {
    if (const int err = CheckAndGetTicket()) return err;
  }
  // Read the ticket before the credentials: if a new one comes in between, that is noticed later.
  TicketAndKey ticket;
  if (GetTicket(&ticket) == 0) sealedTicket_ = ticket.encryptedticket();
  client_->UpdateCredentials();
  return 0;
}

bool ClientTicket::AwaitTicket(const std::string& path) {
  constexpr int64_t kMaxWaitMs = 2000, kPauseMs = 20;
  const NoSecurityLog quiet;
  const int64_t end = clk::MonoMs() + kMaxWaitMs;
  TicketAndKey ticket;
  while (access(path.c_str(), R_OK) != 0 || GetTicket(&ticket) != 0 ||
         !Security::IsTicketAndKeyUsable(ticket)) {
    if (clk::MonoMs() >= end) return false;
    clk::SleepMs(kPauseMs);
  }
  return true;
}

int ClientTicket::CheckAndGetTicket() {
  const std::string path = Security::GetUserTicketAndKeyFileLocation();
  if (access(path.c_str(), R_OK) == 0) {
    if (HasValidUserTicket()) return 0;
  } else if (errno != ENOENT) {
    const int err = errno;
    TRACE(Client, ERROR, "%s is not a valid TicketPath for cluster %s errno %d", path.c_str(),
          client_->clusterName().c_str(), err);
    return err;
  }
  bool wasRefused = false;
  const int err = GetTicketUsingToken(&wasRefused);
  // A server may accept a token only once. If another process has just used it, that one is about
  // to store the ticket.
  if (wasRefused && AwaitTicket(path)) return 0;
  if (err) return err;
  return HasValidUserTicket() ? 0 : EINVAL;  // logs why
}

int ClientTicket::GetTicketUsingToken(bool* wasRefused) {
  const std::string path = Security::GetUserTicketAndKeyFileLocation();
  if (access(path.c_str(), W_OK) != 0 && errno != ENOENT) {
    const int err = errno;
    TRACE(Client, ERROR, "cluster %s Ticket %s has no write permissions set err: %d",
          client_->clusterName().c_str(), path.c_str(), err);
    return err;
  }
  const std::string clusters =
      FirstReadable("/conf/global-vexa-clusters.conf", "/conf/vexa-clusters.conf");
  const std::string trustStore =
      FirstReadable("/conf/global-ssl-truststore", "/conf/ssl_truststore.pem");
  if (getTicketFromToken(nullptr, tokenPath_.c_str(), path.c_str(), false, clusters.c_str(),
                         trustStore.c_str(), getenv("VEXA_JWT_REFRESH_TOKEN_LOCATION"),
                         client_->clusterName().c_str(), wasRefused) == 0) {
    return 0;
  }
  TRACE(Client, ERROR, "Could not fetch Ticket %s from token %s for cluster %s", path.c_str(),
        tokenPath_.c_str(), client_->clusterName().c_str());
  return EACCES;
}

int ClientTicket::CheckAndRenewTicket(int64_t marginSec) {
  TicketAndKey ticket;
  if (const int err = GetTicket(&ticket)) {
    TRACE(Client, ERROR, "Cannot get UserTicket for key %d clusterName %s", client_->keyForZuve(),
          client_->clusterName().c_str());
    return err;
  }
  if (static_cast<uint64_t>(clk::WallSec() + marginSec) < ticket.expirytime()) return 0;
  bool ignored;
  if (!tokenPath_.empty()) return GetTicketUsingToken(&ignored);
  TRACE(Client, ERROR, "cluster %s has no valid Ticket and no Token",
        client_->clusterName().c_str());
  return ENOENT;
}

// Called when one RPC server's bindings have the ticket. The messages that prove the client's right
// to act for others have to be made again for it.
static void Distributed(void* arg, int err) {
  const std::unique_ptr<std::shared_ptr<UidCache>> users(
      static_cast<std::shared_ptr<UidCache>*>(arg));
  (*users)->resetCache();
  if (err) TRACE(Client, WARN, "Not all servers have taken the new ticket, error %d", err);
}

// May go on for longer than the client lives, because it waits long for peers that don't answer.
void ClientTicket::DistributeTicket() {
  for (int server = 0; server < RpcThr::numRpcThrServers(); ++server) {
    RpcBinding::RefreshTicketOnAllBinding(server, &Distributed,
                                          new std::shared_ptr<UidCache>(client_->uidCacheRef()));
  }
}

void ClientTicket::CheckAndRefresh(int64_t marginSec) {
  CheckAndRenewTicket(marginSec);
  TicketAndKey ticket;
  if (GetTicket(&ticket) != 0) return;
  if (ticket.encryptedticket() == sealedTicket_) return;
  if (const int err = client_->UpdateCredentials()) {
    TRACE(Client, ERROR, "Failed to read credential from new ticket err %d", err);
    return;
  }
  DistributeTicket();
  sealedTicket_ = ticket.encryptedticket();
}

}  // namespace vexa::fs
