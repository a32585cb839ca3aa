// The program with which callers authenticate themselves. A caller sends a ticket and a number; the
// answer has the session key, and is sealed with the user key, which only the caller and the
// servers can know. Later the caller may send a newer ticket.
#include <cerrno>

#include "fs/common/security.h"
#include "fs/proto/programs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// A message on its way to the caller.
template <typename Message>
struct Answer {
  Message message;
  RpcBinding* binding;
  bool closeBinding = false;
  RpcWorkArea wa;

  static void Send(std::unique_ptr<Answer> answer, RpcCallContext* context) {
    Answer* const self = answer.release();
    self->binding->SendReply(context, {.msg = &self->message}, &Sent, self, &self->wa);
  }

 private:
  static void Sent(void* arg, int) {
    const std::unique_ptr<Answer> answer(static_cast<Answer*>(arg));
    if (answer->closeBinding) answer->binding->CloseAllConnections(EACCES);
  }
};

// Runs on the server thread.
class SecureServer : public RpcProgram {
 public:
  explicit SecureServer(RpcServer& server) : RpcProgram(SecureServerProgramId), server_(server) {}

  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedureId,
                      uint32_t msgLen, const void* msg) override {
    if (context->conn->myConnId_ != context->myConnId) {
      // The connection is closed: changes to the binding would affect the next one.
      binding->ReleaseResources(context);
      return;
    }
    switch (procedureId) {
      case ChallengeResponseProc:
        RespondToChallenge(binding, context, msgLen, msg);
        break;
      case RefreshTicketProc:
        RefreshTicket(binding, context, msgLen, msg);
        break;
      default:
        binding->RejectCall(context);
    }
  }

 private:
  void RespondToChallenge(RpcBinding* binding, RpcCallContext* context, uint32_t msgLen,
                          const void* msg);
  void RefreshTicket(RpcBinding* binding, RpcCallContext* context, uint32_t msgLen,
                     const void* msg);

  RpcServer& server_;
};

// The binding is found by addresses that any caller can claim, and sealed tickets are sent in
// clear. So a binding stays with the user who authenticated on it first.
bool BelongsToAnother(const RpcBinding& binding, const Ticket& ticket) {
  const Ticket* const first = binding.rights_.ticket.get();
  return first && first->usercreds().uid() != ticket.usercreds().uid();
}

bool IsBlacklisted(const RpcBinding& binding, const Ticket& ticket) {
  if (!Security::GetSecurityInstance()->IsTicketBlacklisted(ticket)) return false;
  RPCLOG_RARELY("SecureServer: Ticket from %s for %u has been blacklisted",
                binding.GetPeerSockAddr().c_str(), ticket.usercreds().uid());
  return true;
}

void SecureServer::RespondToChallenge(RpcBinding* binding, RpcCallContext* context, uint32_t msgLen,
                                      const void* msg) {
  AuthenticationReq request;
  const char* wrong = nullptr;
  if (!request.ParseFromArray(msg, static_cast<int>(msgLen))) {
    wrong = "Unable to parse authentication request";
  } else if (!request.has_challenge()) {
    wrong = "Missing challenge in authentication request";
  } else if (!context->ticket) {
    wrong = "Missing ticket in authentication request";
  } else if (BelongsToAnother(*binding, *context->ticket)) {
    wrong = "Authentication as another user than before";
  } else if (IsBlacklisted(*binding, *context->ticket)) {
    wrong = "Ticket refused";
  }
  if (wrong) {
    RPCLOG_RARELY("SecureServer: %s from %s", wrong, binding->GetPeerSockAddr().c_str());
    binding->RejectCall(context, RejectAuthFailed, false);
    return;
  }

  context->conn->rights_ = PeerRights(*context, context->ticket, context->keyType);
  if (!binding->rights_.ticket) {
    binding->rights_ = context->conn->rights_;
    binding->allowImpersonation_ = false;  // that was for the peer before
  }

  binding->sessionKeyServer_ =
      !request.has_exchangeid() || server_.exchangeId() >= request.exchangeid();
  if (!binding->sessionKey_) {
    binding->sessionKey_ = std::make_unique<Key>();
    Security::GenerateRandomKey(binding->sessionKey_.get());
    binding->renewalEra_ = binding->rbi().era() + RpcBinding::SessionKeyRenewalTimeSecs * 10;
  }
  auto answer = std::make_unique<Answer<AuthenticationResp>>();
  answer->binding = binding;
  answer->message.set_status(0);
  answer->message.set_challengeresponse(request.challenge() + Security::HandshakeAddend());
  answer->message.set_exchangeresponse(!binding->sessionKeyServer_);
  *answer->message.mutable_sessionkey() = *binding->sessionKey_;
  binding->gaveKeyOn_ = context->conn;
  Answer<AuthenticationResp>::Send(std::move(answer), context);
}

void SecureServer::RefreshTicket(RpcBinding* binding, RpcCallContext* context, uint32_t msgLen,
                                 const void* msg) {
  auto answer = std::make_unique<Answer<RefreshTicketResp>>();
  answer->binding = binding;
  RefreshTicketReq request;
  const auto ticket = std::make_shared<Ticket>();
  ServerKeyType keyType = ServerKey;
  // As in authentication, the socket's address counts: callers can claim any other. Only calls from
  // this process have no socket.
  const RpcSocket* const socket = context->conn->socket_;
  IpAddr ip;
  uint16_t port;
  const bool hasAddress = !socket || GetPeer(socket->fd, &ip, &port);
  int err = EINVAL;
  if (!request.ParseFromArray(msg, static_cast<int>(msgLen))) {
    RPCLOG(1, "SecureServer: Unable to parse refreshTicket request\n");
  } else if (!request.has_encryptedticket()) {
    RPCLOG(1, "SecureServer: missing ticket in refreshTicket request\n");
  } else if (const std::string& sealed = request.encryptedticket();
             !hasAddress ||
             Security::GetTicketKeyType(reinterpret_cast<const uint8_t*>(sealed.data()),
                                        static_cast<int>(sealed.size()), &keyType) != 0 ||
             Security::GetSecurityInstance()->DecryptTicket(
                 reinterpret_cast<const uint8_t*>(sealed.data()), static_cast<int>(sealed.size()),
                 ticket.get(), socket ? &ip : nullptr) != 0) {
    RPCLOG(1, "SecureServer: unable to decrypt ticket\n");
  } else if (BelongsToAnother(*binding, *ticket)) {
    RPCLOG_RARELY("SecureServer: Refresh of another user's ticket from %s",
                  binding->GetPeerSockAddr().c_str());
    answer->closeBinding = true;
  } else if (!IsBlacklisted(*binding, *ticket)) {
    binding->RenewRights(PeerRights(*context, ticket, keyType));
    err = 0;
  }
  if (!err) {
    RPCLOG(1, "Secureserver: Updated ticket for %s\n", binding->GetPeerSockAddr().c_str());
  }
  answer->message.set_status(err);
  Answer<RefreshTicketResp>::Send(std::move(answer), context);
}

}  // namespace

std::unique_ptr<RpcProgram> NewSecureServer(RpcServer& server) {
  return std::make_unique<SecureServer>(server);
}

}  // namespace vexa::fs
