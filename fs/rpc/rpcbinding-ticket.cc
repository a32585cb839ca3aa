// Tickets change while connections live: users are shut out, and our own tickets are renewed.
#include <unistd.h>

#include <cerrno>
#include <utility>
#include <vector>

#include "fs/common/security.h"
#include "fs/common/socketaddr.h"
#include "fs/proto/programs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcprogram.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// ---- Blacklist

struct BlacklistWA {
  GlobalDispatchWA globalWA;
  std::vector<uint32_t> uids;
  std::vector<uint64_t> times;
  bool reinit = false;
  // Taken when the work area is made, so on the caller's thread; the posted function finds its
  // server by it.
  int iid = MyInstance();
  int serverId = 0;
};

// Goes by rights(), so a connection on which the peer showed no ticket is judged by the one proved
// on its binding. Where there is neither, it stays open.
void CloseBlacklistedConnections(const RpcServer& server) {
  std::vector<RpcConnection*> found;
  server.ForEachConnection([&found](RpcConnection* conn) {
    const Ticket* const ticket = conn->rights().ticket.get();
    if (ticket && Security::GetSecurityInstance()->IsTicketBlacklisted(*ticket)) {
      found.push_back(conn);
    }
  });
  for (RpcConnection* const conn : found) {
    RPCLOG(1, "Closing connection to %s because the ticket is blacklisted\n",
           SocketAddr(conn->ip_, conn->binding_->port()).toString().c_str());
    conn->CloseConnection(ECONNABORTED);
  }
}

// ---- Refresh

// Ends with the last of its calls.
struct RefreshPass {
  GlobalDispatchWA globalWA;
  DispatchCallback cb;
  void* cbarg;
  RpcBindingInstance* rbi;
  // With two peers to tell, it rises to 3; the loop's own Done() and two answers bring it to 0.
  // Without the 1 for the pass, an early answer could end it while the loop still adds calls.
  // Nothing locks it, so every Done() has to run on the server thread.
  int outstanding = 1;  // calls, and the pass itself
  int err = 0;

  void Done() {
    if (--outstanding > 0) return;
    // Freed after the callback, so nothing may use the pass after its last Done().
    const std::unique_ptr<RefreshPass> self(this);
    cb(cbarg, err);
  }
};

// Sends our ticket to the peer of one binding.
class RefreshTicketWA {
 public:
  RefreshTicketWA(RpcBinding* binding, RefreshPass* parent) : binding_(binding), parent_(parent) {
    ++parent->outstanding;
  }

  void Send() {
    // Read anew for each try, so a repeat carries the binding's present ticket. request_ keeps
    // what was sent, for the comparison in Refreshed.
    request_.set_encryptedticket(binding_->ticketAndKeyToUse_->encryptedticket());
    binding_->SendRequest({.program = SecureServerProgramId,
                           .procedure = RefreshTicketProc,
                           .request = {.msg = &request_},
                           .reply = &response_},
                          &Refreshed, this, &rpcWA_);
  }

 private:
  static constexpr int kMaxRetries = 5;

  // A ticket that changed during the call is looked at first, because then neither success nor
  // failure says anything about the present one. Each way through sends again or leads to Ended
  // once; otherwise the pass would never end, or end too early.
  static void Refreshed(void* arg, int err) {
    auto* const self = static_cast<RefreshTicketWA*>(arg);
    // The peer may have taken this ticket after a newer one.
    if (self->request_.encryptedticket() != self->binding_->ticketAndKeyToUse_->encryptedticket()) {
      self->Send();
      return;
    }
    if (err && self->retryCount_ < kMaxRetries) {
      RPCLOG(0, "Failed to refresh ticket to %s retry %d\n",
             self->binding_->GetPeerSockAddr().c_str(), ++self->retryCount_);
      self->Send();
      return;
    }
    // A peer that has refused the ticket won't accept it the next time.
    const bool isRefused = !err && self->response_.status() != 0;
    if (isRefused) err = self->response_.status();
    if (err) {
      RPCLOG(0, "Failed to update ticket to %s error %d\n",
             self->binding_->GetPeerSockAddr().c_str(), err);
      // A later failure replaces an earlier one, so the pass reports just one of them.
      self->parent_->err = err;
    }
    // Requests already name the new ticket's user, but the connection belongs to the old one's. The
    // next call authenticates again.
    if (isRefused) {
      self->binding_->CloseBinding(&Ended, self, &self->rpcWA_);
    } else {
      Ended(self, 0);
    }
  }

  static void Ended(void* arg, int) {
    // Done() may free the pass, so parent_ is not to be used after it.
    const std::unique_ptr<RefreshTicketWA> self(static_cast<RefreshTicketWA*>(arg));
    self->parent_->Done();
  }

  RpcBinding* const binding_;
  RefreshPass* const parent_;
  int retryCount_ = 0;
  RefreshTicketReq request_;
  RefreshTicketResp response_;
  RpcWorkArea rpcWA_;
};

}  // namespace

void RpcBinding::BlacklistUsersAndCloseConnections(const uint32_t* uids, const uint64_t* times,
                                                   int numUids, bool reinit, int serverIndex) {
  auto* const wa = new BlacklistWA;
  wa->uids.assign(uids, uids + numUids);
  // Parallel to uids: both arrays need numUids entries, as only one size is passed on.
  wa->times.assign(times, times + numUids);
  wa->reinit = reinit;
  wa->serverId = serverIndex;
  const auto run = [](void* arg, int) {
    const std::unique_ptr<BlacklistWA> wa(static_cast<BlacklistWA*>(arg));
    // Comes before the closing, which asks Security about each ticket and would miss the new
    // entries.
    Security::GetSecurityInstance()->UpdateBlacklistedAe(
        wa->uids.data(), wa->times.data(), static_cast<int>(wa->uids.size()), wa->reinit);
    CloseBlacklistedConnections(*RpcServer::Get(wa->iid, wa->serverId));
  };
  GlobalDispatch::ExecuteAt(GlobalDispatch::ServerQid(serverIndex), run, wa, 0, &wa->globalWA);
}

void RpcBinding::RemoveFromBlacklist(const uint32_t* uids, int numUids, int serverIndex) {
  auto* const wa = new BlacklistWA;
  wa->uids.assign(uids, uids + numUids);
  const auto run = [](void* arg, int) {
    const std::unique_ptr<BlacklistWA> wa(static_cast<BlacklistWA*>(arg));
    Security::GetSecurityInstance()->RemoveBlacklistedAe(wa->uids.data(),
                                                         static_cast<int>(wa->uids.size()));
  };
  GlobalDispatch::ExecuteAt(GlobalDispatch::ServerQid(serverIndex), run, wa, 0, &wa->globalWA);
}

void RpcBinding::RefreshTicketOnAllBinding(int serverIndex, DispatchCallback cb, void* arg) {
  // The server must be set up by now: Get returns null until then, and the pass lists the bindings
  // through it.
  auto* const pass = new RefreshPass{.globalWA = {},
                                     .cb = cb,
                                     .cbarg = arg,
                                     .rbi = RpcBindingInstance::Get(MyInstance(), serverIndex)};
  const auto run = [](void* arg, int) {
    auto* const pass = static_cast<RefreshPass*>(arg);
    for (RpcBinding* const binding : pass->rbi->WellKnownBindings()) {
      // Comes before the check, so that a disconnected binding also has the new ticket when it
      // connects.
      binding->RenewTicket();
      if (!binding->ticketAndKeyToUse_ || binding->connectState_ == ConnectState::Disconnect) {
        continue;
      }
      (new RefreshTicketWA(binding, pass))->Send();
    }
    // Gives back the pass's own count. When no binding needed a call, the callback runs here with
    // 0.
    pass->Done();
  };
  GlobalDispatch::ExecuteAt(GlobalDispatch::ServerQid(serverIndex), run, pass, 0, &pass->globalWA);
}

// ================ What peers may do

PeerRights::PeerRights(const RpcCallInfo& call, std::shared_ptr<const Ticket> shown,
                       ServerKeyType type)
    : ticket(std::move(shown)),
      keyType(type),
      epoch(call.peerEpoch),
      allowImpersonation(ticket->usercreds().uid() == getuid() || ticket->canuserimpersonate() ||
                         type == ClusterKey),
      impersonationScoped(allowImpersonation && (ticket->impersonateduids_size() > 0 ||
                                                 ticket->impersonatedgids_size() > 0)) {}

const PeerRights& RpcConnection::rights() const {
  return rights_.ticket ? rights_ : binding_->rights_;
}

void RpcBinding::RenewRights(const PeerRights& renewed) {
  for (int i = 0; i < numIps_.load(std::memory_order_acquire); ++i) {
    // A connection that showed its ticket under another epoch keeps it. One that showed none stays
    // without, since rights() falls back on rights_, which is set last.
    PeerRights& rights = conn(i)->rights_;
    if (rights.ticket && rights.epoch == renewed.epoch) rights = renewed;
  }
  rights_ = renewed;
}

// ================ Our tickets

void RpcBinding::RenewTicket() {
  const char* const cluster = clusterName();
  if (!cluster) return;
  auto ticket = std::make_unique<TicketAndKey>();
  if (Security::GetSecurityInstance()->GetTicketAndKeyForCluster(keyType_, cluster, ticket.get()) ==
      0) {
    // Replaced only on success, so after a failed lookup the old ticket stays in use. Other
    // holders, such as sentTicket_, keep the old object alive.
    ticketAndKeyToUse_ = std::move(ticket);
  }
}

}  // namespace vexa::fs
