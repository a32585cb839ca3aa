// Opens frames, and checks who sent them and that they weren't changed.
//
// A frame is clear, or sealed with one of two keys. The first request of a connection, and
// authentication, bring a ticket; the user key inside of it seals them. All others are sealed with
// the session key that authentication gave to both sides.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/common/socketaddr.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/framereader.h"
#include "fs/rpc/rpclog.h"

namespace vexa::fs {
namespace {

constexpr int kNoBinding = 72;

bool SameKey(const Key& a, const Key* b) { return b && !a.key().empty() && a.key() == b->key(); }

}  // namespace

bool UsedIds::Contains(uint32_t id) const {
  return id <= dropped_ || std::find(ids_.begin(), ids_.end(), id) != ids_.end();
}

void UsedIds::Add(uint32_t id) {
  constexpr size_t kKept = 64;
  ids_.push_back(id);
  if (ids_.size() <= kKept) return;
  const auto lowest = std::min_element(ids_.begin(), ids_.end());
  dropped_ = *lowest;
  ids_.erase(lowest);
}

std::string PeerText(int sock) {
  IpAddr ip;
  uint16_t port = 0;
  return GetPeer(sock, &ip, &port) ? SocketAddr(ip, port).toString() : "INVALID IP:PORT";
}

bool FrameReader::OpenHeader(const uint8_t* bytes) {
  ticket_.reset();
  knowsSessionKey_ = false;
  const uint8_t* hdr = bytes + prefix_.ticketLen;
  int len = static_cast<int>(prefix_.hdrLen);
  uint8_t clear[MaxHdrLen];
  if (prefix_.sealed) {
    if (prefix_.ticketLen > 0 && !OpenTicket(bytes)) return false;
    if (!Open(hdr, prefix_.hdrLen, clear, &len)) {
      RPCLOG(1, "Unable to decrypt packet header. Packet from %s appears to be tampered\n",
             PeerText(socket_.fd).c_str());
      if (ticket_) reject_ = RejectAuthFailed;
      return false;
    }
    hdr = clear;
  } else if (ComputeXor(hdr, prefix_.hdrLen) != prefix_.hdrXor) {
    RPCLOG(1, "hdr xor failed\n");
    return false;
  }
  hdr_.Clear();
  if (!hdr_.ParsePartialFromArray(hdr, len) || !hdr_.IsInitialized() || hdr_.version() != 1 ||
      !hdr_.has_request()) {
    RPCLOG(1, "Rpc header is incorrect\n");
    return false;
  }
  return true;
}

bool FrameReader::OpenTicket(const uint8_t* bytes) {
  const int len = static_cast<int>(prefix_.ticketLen);
  IpAddr ip;
  uint16_t port;
  // Once the sender has reset the connection, nobody can tell where the ticket comes from.
  if (!GetPeer(socket_.fd, &ip, &port)) return false;
  const auto ticket = std::make_shared<Ticket>();
  ticket_ = ticket;
  int err = Security::GetTicketKeyType(bytes, len, &keyType_);
  if (!err) {
    err = Security::GetSecurityInstance()->DecryptTicket(bytes, len, ticket.get(), &ip);
  }
  if (err) {
    // A client with an old ticket tries again and again.
    RPCLOG_RARELY(
        "Unable to decrypt server ticket from sock %d using serverkey, ipAddr %s, Err = %d",
        socket_.fd, PeerText(socket_.fd).c_str(), err);
    reject_ = err == ENOENT ? RejectAuthRetry : RejectAuthFailed;
    return false;
  }
  const char* const missing = !ticket_->has_usercreds()         ? "user credentials"
                              : !ticket_->usercreds().has_uid() ? "uid"
                              : !ticket_->has_userkey()         ? "user key"
                                                                : nullptr;
  if (missing) {
    RPCLOG(1, "Ticket from %d does not have %s. Invalid ticket\n", socket_.fd, missing);
    reject_ = RejectAuthFailed;
    return false;
  }
  return true;
}

bool FrameReader::Open(const uint8_t* in, uint32_t len, uint8_t* out, int* outLen) {
  const auto opens = [=](const Key* key) {
    return key && Security::Decrypt(key, in, static_cast<int>(len), out, static_cast<int>(len),
                                    outLen) == 0;
  };
  if (ticket_) return opens(&ticket_->userkey());
  if (!socket_.conn) return false;  // no session without authentication

  RpcBinding& binding = *socket_.conn->binding_;
  knowsSessionKey_ = true;
  if (opens(binding.sessionKey_.get())) return true;
  if (opens(binding.nextSessionKey_.get())) {
    RPCLOG(1, "Changing session key for %s\n", binding.GetPeerSockAddr().c_str());
    binding.RotateSessionKeys();
    return true;
  }
  // Frames that were on their way when the key changed.
  if (opens(binding.prevSessionKey_.get()) || opens(binding.unusedSessionKey_.get())) return true;
  // The answer to our authentication, which brings the session key.
  knowsSessionKey_ = false;
  for (const auto& ticket : {binding.ticketAndKeyToUse_.get(), binding.sentTicket_.get()}) {
    if (ticket && opens(&ticket->userkey())) return true;
  }
  return false;
}

const uint8_t* FrameReader::OpenBody(const uint8_t* bytes, uint8_t* room, int* len) {
  *len = static_cast<int>(prefix_.msgLen);
  if (!bodyIsSealed()) {
    const uint8_t sum = ComputeXor(bytes, prefix_.msgLen);
    if (sum == prefix_.msgXor) return bytes;
    RPCLOG(1, "proto xor failed, msgLen %u expected %u found %u \n", prefix_.msgLen, prefix_.msgXor,
           sum);
    return nullptr;
  }
  if (prefix_.msgLen == 0 || Open(bytes, prefix_.msgLen, room, len)) return room;
  RPCLOG(1, "Unable to decrypt message for prog %d, proc %d callid %u seqNo %lld\n",
         hdr_.program_proc() >> 16, hdr_.program_proc() & 0xffff, hdr_.callid(),
         static_cast<long long>(hdr_.sequence()));
  return nullptr;
}

bool FrameReader::IdentifySender() {
  if (!socket_.conn) {
    IpAddr ip;
    uint16_t port;
    if (hdr_.has_port() && (hdr_.ipaddr_size() > 0 || hdr_.ipv6addr_size() > 0)) {
      RpcBinding::FindExistingOrCreateAnon(hdr_, &socket_, ticket_.get(), keyType_);
    } else if (GetPeer(socket_.fd, &ip, &port)) {
      RpcBinding::CreateAnon(&socket_, ip, false);
    }
    if (Gone()) return false;
    // Nobody knows whose answer this is. Later ones on this connection would be lost, too, so the
    // peer has to use another.
    if (!hdr_.request() && socket_.conn && socket_.conn->binding_->nextCallId_ == 0) {
      Close(kNoBinding);
      return false;
    }
  }
  RpcConnection* const conn = socket_.conn;
  if (!conn) {
    RPCLOG_RARELY("Unable to obtain binding for request from %s. Closing connection",
                  PeerText(socket_.fd).c_str());
    Close(kNoBinding);
    return false;
  }
  RpcBinding* const binding = conn->binding_;
  const char* wrong = nullptr;
  // A peer refuses our ticket in clear. It may have used the session key in calls of its own, but
  // hasn't answered any of ours.
  const bool mayBeClear =
      IsTicketRefusal() && conn->sequence_ > 0 && (!conn->peerHasKey_ || conn->seenReplies_ == 0);

  if (binding->flags_.load(std::memory_order_relaxed) != 0 && hdr_.myid() != 0 &&
      binding->peerId_ != 0 && !binding->anon_.load(std::memory_order_relaxed) &&
      binding->peerId_ != hdr_.myid()) {
    RPCLOG_RARELY("peerid %llx in binding %s doesn't match peerid %llx in rpc hdr from %s",
                  static_cast<unsigned long long>(binding->peerId_),
                  binding->GetPeerSockAddr().c_str(), static_cast<unsigned long long>(hdr_.myid()),
                  PeerText(socket_.fd).c_str());
    Close(ECONNRESET);
    // In clear, anybody on the way could say that, and with a ticket, any caller. Our own id may
    // come from a frame of ours that was sent back.
    const bool isPeers = prefix_.sealed && !ticket_ && hdr_.myid() != socket_.server.hostId();
    if (!binding->secure_ || isPeers) binding->RemoveIP(conn);
    return false;
  }
  if (prefix_.sealed && !binding->secure_) {
    wrong = "encrypted message on non-secure binding";
  } else if (!prefix_.sealed && binding->secure_ && !mayBeClear) {
    wrong = "an unencrypted message on secure binding";
  } else if (ticket_ && !hdr_.request()) {
    wrong = "a reply with a ticket";
  } else if (ticket_ && !IsAuthRequest() && !KnowsSessionKey(*binding)) {
    // The binding was found by addresses that any peer can claim. Only a peer that has
    // authenticated on it knows its key.
    wrong = "a request without the session key";
  } else if (prefix_.sealed && hdr_.request() && IsOurs()) {
    wrong = "one of our own requests";
  } else if (prefix_.sealed && hdr_.request() && !RememberRequest(conn)) {
    wrong = "a request that was sent before";
  }
  if (!wrong) {
    if (ticket_ && !IsAuthRequest()) knowsSessionKey_ = true;
    return true;
  }
  RPCLOG_RARELY("Received %s (%d.%d) from %s. Closing connection", wrong, hdr_.program_proc() >> 16,
                hdr_.program_proc() & 0xffff, PeerText(socket_.fd).c_str());
  Close(EFAULT);
  return false;
}

bool FrameReader::IsAuthRequest() const {
  return prefix_.sealed && hdr_.request() &&
         hdr_.program_proc() == (uint32_t{SecureServerProgramId} << 16 | ChallengeResponseProc);
}

bool FrameReader::IsTicketRefusal() const {
  const uint16_t why = static_cast<uint16_t>(hdr_.program_proc());
  return !hdr_.request() && hdr_.program_proc() >> 16 == ReservedProgramId &&
         (why == RejectAuthFailed || why == RejectAuthRetry);
}

bool FrameReader::KnowsSessionKey(const RpcBinding& binding) const {
  const Key& key = hdr_.sessionkey();
  return SameKey(key, binding.sessionKey_.get()) || SameKey(key, binding.nextSessionKey_.get()) ||
         SameKey(key, binding.prevSessionKey_.get()) ||
         SameKey(key, binding.unusedSessionKey_.get());
}

// Both sides seal with the same keys, also on later connections while the peer keeps them, so
// somebody on the way could send our own requests back to us. A process that calls itself gets
// them, too, but on the connection on which it has sent them.
bool FrameReader::IsOurs() const {
  const RpcServer& server = socket_.server;
  if (hdr_.has_myid() && hdr_.myid() != server.hostId()) return false;
  if (!server.rbi().HasUsedEpoch(hdr_.epoch())) return false;
  bool isCallToItself = false;
  server.ForEachConnection([&](const RpcConnection* conn) {
    isCallToItself |=
        conn->myConnId_ == hdr_.connid() && AreEndsOfOne(conn->socket_->fd, socket_.fd);
  });
  return !isCallToItself;
}

// An attacker could record a connection and send the frames again on another one, even after the
// first is closed. The connection's id reveals that. Ids are recorded as used from the first
// request under the session key on: earlier frames may come from anyone, who could use up the
// peer's ids.
bool FrameReader::RememberRequest(RpcConnection* conn) {
  if (!hdr_.has_connid()) return false;
  if (!conn->knowPeerId_) {
    conn->knowPeerId_ = true;
    conn->peerConnId_ = hdr_.connid();
  }
  if (conn->peerConnId_ != hdr_.connid() || hdr_.sequence() <= conn->lastSeenSequence_) {
    return false;
  }
  if (!conn->tookPeerId_) {
    UsedIds& used = conn->binding_->usedConnIds_;
    if (used.Contains(hdr_.connid())) return false;
    if (ticket_ ? !IsAuthRequest() : knowsSessionKey_) {
      used.Add(hdr_.connid());
      conn->tookPeerId_ = true;
    }
  }
  conn->lastSeenSequence_ = hdr_.sequence();
  return true;
}

// Both sides may announce a new key at the same time: the smaller one wins.
void FrameReader::TakeNextSessionKey(RpcBinding* binding) {
  if (!hdr_.has_keynum() || hdr_.keynum() < binding->keyNum_) return;
  const std::string& offered = hdr_.nextsessionkey().key();
  if (offered.size() != Security::kKeyLen || offered == binding->sessionKey_->key()) return;
  if (binding->nextSessionKey_ && binding->nextSessionKey_->key() <= offered) return;
  binding->nextSessionKey_ = std::make_unique<Key>(hdr_.nextsessionkey());
  RPCLOG(2, "Got new session key, changing session key for %s\n",
         binding->GetPeerSockAddr().c_str());
  binding->RotateSessionKeys();
}

}  // namespace vexa::fs
