// Building frames. The layout is in rpcheader.h.
#include <cerrno>

#include "fs/common/security.h"
#include "fs/proto/rdma.pb.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcserver.h"
#include "fs/rpc/scratch.h"

namespace vexa::fs {
namespace {

constexpr int kMaxHdrWithRdmaInfo = 511;

int SealedSize(bool sealed, uint32_t len) {
  return sealed ? Security::GetEncryptedSize(static_cast<int>(len)) : static_cast<int>(len);
}

int Seal(const Key* key, const uint8_t* in, uint32_t len, uint8_t* out) {
  int sealedLen = 0;
  return Security::Encrypt(key, in, static_cast<int>(len), out,
                           Security::GetEncryptedSize(static_cast<int>(len)), &sealedLen);
}

// With these, the peer finds its binding to us.
void AddAddresses(const RpcBinding& binding, const RpcServer& server, RpcHeader* hdr) {
  IpAddr ips[RpcAddresses::kMaxIps];
  const RpcAddresses& addresses = server.addresses();
  const uint32_t flags = binding.flags_.load(std::memory_order_relaxed);
  const bool external = addresses.numExternal() > 0 && (flags & kRpcExternal);
  int count = 0;
  if (external) {
    count = addresses.GetExternalIPAddresses(ips, RpcAddresses::kMaxIps);
  } else if (addresses.numExternal() == 0 || flags == 0 || (flags & kRpcInternal)) {
    count = addresses.GetLocalIpAddresses(ips, RpcAddresses::kMaxIps);
  }
  if (count == 0) return;  // the peer uses the socket's address

  hdr->set_port(external ? binding.extListenPort_ : binding.listenPort_);
  for (int i = 0; i < count; ++i) {
    if (ips[i].family() == IPV4) {
      hdr->add_ipaddr(ips[i].ipv4());
    } else {
      hdr->add_ipv6addr(ips[i].ipv6(), 16);
    }
  }
  hdr->set_myid(server.hostId());
  const RdmaServer* const rdma =
      g_RdmaHelper->GetRdmaServerFunc
          ? g_RdmaHelper->GetRdmaServerFunc(server.iid(), server.moduleIdx())
          : nullptr;
  hdr->set_rdmaport(rdma ? g_RdmaHelper->RdmaServerPortFunc(rdma) : 0);
}

// Once enough frames were seen on every connection, the peer's capabilities are final.
void SettleHandshake(RpcBinding* binding) {
  bool any = false;
  uint32_t common = 0;
  for (int i = 0; i < binding->numIps_.load(std::memory_order_acquire); ++i) {
    const RpcConnection& conn = *binding->conn(i);
    if (conn.connectState_ != ConnectState::Connecting &&
        conn.connectState_ != ConnectState::Connected &&
        conn.connectState_ != ConnectState::Authenticating) {
      continue;
    }
    if (!conn.handshake_) return;
    common = !any || common == conn.peerCapabilities_ ? conn.peerCapabilities_ : 0;
    any = true;
  }
  if (!any) return;
  binding->handshake_ = true;
  binding->peerCapabilities_ = common;
}

void AddRdmaAccessInfo(RpcBinding* binding, bool sealed, RpcHeader* hdr) {
  if (!g_RdmaHelper->GetRdmaAccessInfoFunc) return;
  RdmaAccessInfo info;
  g_RdmaHelper->GetRdmaAccessInfoFunc(binding, &info);
  const size_t len = info.ByteSizeLong();
  if (len == 0) return;
  const uint32_t total = static_cast<uint32_t>(hdr->ByteSizeLong() + len);
  if (SealedSize(sealed, total) <= kMaxHdrWithRdmaInfo) {
    info.SerializeToString(hdr->mutable_rdmaaccessinfo());
  } else {
    binding->sendAccessInfo_ = 16;  // the header is too full now; one of the next may have room
  }
}

// If we know a peer by separate addresses, it still takes our bindings to it for one, so they
// change their keys together. Those who only call us have one binding each, and may be many.
template <typename F>
void ForEachWithSameKey(RpcBinding* binding, F f) {
  const std::string key = binding->sessionKey_->key();
  f(binding);
  if (binding->anon_.load(std::memory_order_relaxed)) return;
  binding->server().ForEachConnection([&](const RpcConnection* conn) {
    const Key* const other = conn->binding_->sessionKey_.get();
    if (other && other->key() == key) f(conn->binding_);
  });
}

}  // namespace

bool RpcBinding::MakeNextKeyIfDue() {
  if (!sessionKeyServer_ || !sessionKey_ || renewalEra_ > rbi().era() || !isConnected()) {
    return false;
  }
  if (!nextSessionKey_) {
    Key next;
    Security::GenerateRandomKey(&next);
    ForEachWithSameKey(this, [&next](RpcBinding* binding) {
      binding->nextSessionKey_ = std::make_unique<Key>(next);
    });
  }
  return true;
}

void RpcBinding::RotateSessionKeys() {
  const Key next = *nextSessionKey_;
  ForEachWithSameKey(this, [&next](RpcBinding* binding) {
    binding->unusedSessionKey_.reset();
    binding->nextSessionKey_.reset();
    binding->prevSessionKey_ = std::move(binding->sessionKey_);
    binding->sessionKey_ = std::make_unique<Key>(next);
    ++binding->keyNum_;
    binding->renewalEra_ = binding->rbi().era() + SessionKeyRenewalTimeSecs * 10;
  });
}

int RpcBinding::FormatMsg(RpcWorkArea* wa, const FrameInfo& info) {
  RpcServer& server = this->server();
  const RpcCall& call = wa->call;
  const RpcMessage& out = call.request;
  const bool sealed = wa->encryptMsg;

  // ---- What the header says
  RpcHeader& hdr = *rbi().scratchHeader_;
  hdr.Clear();
  hdr.set_version(1);
  hdr.set_epoch(info.epoch);
  hdr.set_program_proc(uint32_t{call.program} << 16 | call.procedure);
  hdr.set_sequence(info.sequence);
  hdr.set_callid(info.callId);
  hdr.set_request(info.isRequest);
  hdr.set_connid(info.connId);
  if (info.doNotTimeout) hdr.set_donottimeout(true);
  if (out.hasRdmaPayload) hdr.set_hasrdmapayload(true);
  if (info.withSessionKey && sessionKey_) {
    // If the peer makes the keys, it may not know yet that we have taken the last one.
    const bool isKnown = sessionKeyServer_ || !prevSessionKey_;
    *hdr.mutable_sessionkey() = isKnown ? *sessionKey_ : *prevSessionKey_;
  }

  if (!handshake_) SettleHandshake(this);
  if (!handshake_ || (!info.isRequest && info.peerCapabilities != 0)) {
    hdr.set_capabilities(kRpcTakesClearBody);
  }
  const bool sealBody =
      sealed && (out.encryptProtobuf || !handshake_ || !(peerCapabilities_ & kRpcTakesClearBody));

  uint32_t flags = flags_.load(std::memory_order_relaxed) & ~kRpcAnonDontGrow;
  if (server.isBrenn() && !(flags & kRpcMirror)) flags |= kRpcFileServer;
  if (sealed && !sealBody) flags |= kRpcClearBody;
  hdr.set_flags(flags);

  AddAddresses(*this, server, &hdr);
  if (sealed && MakeNextKeyIfDue()) {
    if (rights_.ticket && Security::IsTicketExpired(*rights_.ticket)) return ETIME;
    *hdr.mutable_nextsessionkey() = *nextSessionKey_;
    hdr.set_keynum(keyNum_);
  }
  AddRdmaAccessInfo(this, sealed, &hdr);

  // ---- Where the body comes from, and how long everything is
  const iovec* iov = out.iov;
  int iovlen = out.hasRdmaPayload ? 0 : out.iovlen;
  const uint8_t* bytes = nullptr;  // an existing body; null: use out.msg, if any
  uint64_t bodyLen = 0;
  if (wa->serializedMsg) {
    bytes = wa->serializedMsg.get();
    bodyLen = wa->serializedMsgLen;
  } else if (out.msg) {
    if (!out.msg->IsInitialized()) {
      RPCLOG(1, "rpcbinding: message of program %d, procedure %d lacks required fields\n",
             call.program, call.procedure);
      return E2BIG;
    }
    bodyLen = out.msg->ByteSizeLong();
  } else if (iovlen == 1) {
    bytes = static_cast<const uint8_t*>(iov->iov_base);
    bodyLen = iov->iov_len;
    iovlen = 0;
  }
  if (bodyLen + (sealBody ? Security::kOverhead : 0) >= MaxMsgLenExtended) {
    RPCLOG(1, "rpcbinding: message too big - RPC to %s program %d, procedure %d msglen %llu\n",
           GetPeerSockAddr().c_str(), call.program, call.procedure,
           static_cast<unsigned long long>(bodyLen));
    return E2BIG;
  }
  const uint32_t clearBodyLen = static_cast<uint32_t>(bodyLen);
  const uint32_t clearHdrLen = static_cast<uint32_t>(hdr.ByteSizeLong());
  const std::string* ticket = nullptr;
  if (sealed && info.withTicket && ticketAndKeyToUse_) {
    ticket = &ticketAndKeyToUse_->encryptedticket();
  }
  const uint64_t dataLen = TotalLength(iov, iovlen);

  FramePrefix prefix;
  prefix.sealed = sealed;
  prefix.ticketLen = ticket ? static_cast<uint32_t>(ticket->size()) : 0;
  prefix.hdrLen = static_cast<uint32_t>(SealedSize(sealed, clearHdrLen));
  prefix.msgLen = static_cast<uint32_t>(SealedSize(sealBody, clearBodyLen));
  const int prefixLen = FramePrefix::Size(secure_);
  const uint64_t totalLen = uint64_t{static_cast<uint32_t>(prefixLen - 4)} + prefix.ticketLen +
                            prefix.hdrLen + prefix.msgLen + dataLen;
  if (prefix.ticketLen > MaxTicketLen || prefix.hdrLen > MaxHdrLen || totalLen > MaxTotalLen) {
    return E2BIG;
  }
  prefix.totalLen = static_cast<uint32_t>(totalLen);

  // ---- The bytes. Existing bytes that aren't sealed are written without copying
  const bool bodyInHead = sealBody || !bytes;
  const size_t headLen = static_cast<size_t>(prefixLen) + prefix.ticketLen + prefix.hdrLen +
                         (bodyInHead ? prefix.msgLen : 0);
  uint8_t* const head = wa->frame.Start(headLen);
  uint8_t* at = head + prefixLen;
  if (ticket) at = std::copy(ticket->begin(), ticket->end(), at);

  if (sealed) {
    Scratch clear(clearHdrLen);
    hdr.SerializeWithCachedSizesToArray(clear.bytes());
    if (int err = Seal(info.key, clear.bytes(), clearHdrLen, at)) return err;
  } else {
    hdr.SerializeWithCachedSizesToArray(at);
    prefix.hdrXor = ComputeXor(at, clearHdrLen);
  }
  at += prefix.hdrLen;

  if (sealBody && clearBodyLen > 0) {
    Scratch clear(bytes ? 0 : clearBodyLen);
    if (!bytes) out.msg->SerializeWithCachedSizesToArray(clear.bytes());
    if (int err = Seal(info.key, bytes ? bytes : clear.bytes(), clearBodyLen, at)) return err;
  } else if (!sealBody) {
    if (!bytes && out.msg) out.msg->SerializeWithCachedSizesToArray(at);
    prefix.msgXor = ComputeXor(bytes ? bytes : at, clearBodyLen);
  }
  prefix.Write(head, secure_);
  wa->frame.Finish(headLen, bodyInHead ? nullptr : bytes, bodyInHead ? 0 : clearBodyLen, iov,
                   iovlen);

  wa->seqNo = info.sequence;
  wa->callId = info.callId;
  wa->connId = info.connId;
  if (info.isRequest) server.CountIPStat(ipStatIdx_, false);
  return 0;
}

void RpcBinding::FormatNewMsg(RpcWorkArea* wa) {
  RpcCallContext* const context = wa->context;
  const ConnectState state = connectState_.load(std::memory_order_relaxed);
  const Key* const key = wa->encryptMsg ? ReplyKey(*context) : nullptr;
  int err = 0;
  if (context->bindingEpoch != epoch_ || (wa->encryptMsg && !key)) {
    err = ESTALE;  // the caller is gone, and the binding may belong to another peer by now
  } else if (state == ConnectState::Failed || state == ConnectState::Unusable) {
    err = ENOTCONN;
  } else {
    err = FormatMsg(wa, {.isRequest = false,
                         .doNotTimeout = context->doNotTimeout,
                         .withTicket = false,
                         .withSessionKey = false,
                         .key = key,
                         .callId = context->callId,
                         .epoch = context->peerEpoch,
                         .sequence = context->sequenceNo,
                         .connId = context->connId,
                         .peerCapabilities = context->capabilities_});
  }
  // The reply uses the connection on which the call came, unless that was closed.
  wa->conn = context->conn->myConnId_ == context->myConnId ? context->conn : nullptr;
  wa->context = nullptr;
  if (!err) {
    XmitAnswer(wa);
  } else {
    rbi().CallAllCBs(wa, err);
    if (err == ETIME) {
      RPCLOG(1, "Closing the binding %s as the ticket of user %u has expired\n",
             GetPeerSockAddr().c_str(), rights_.ticket->usercreds().uid());
      CloseAllConnections(ETIME);
    }
  }
  ConsumeStaleOrFreeContext(context);  // may find the end of the connection, also for the reply
}

void RpcBinding::OffloadSerialize(RpcWorkArea* wa) {
  const MessageLite* const msg = wa->call.request.msg;
  const size_t len = msg->ByteSizeLong();
  wa->state = RpcWorkArea::AtCompression;
  wa->serializedMsg = std::make_unique_for_overwrite<uint8_t[]>(len);
  const auto next = [](void* arg, int err) {
    auto* const wa = static_cast<RpcWorkArea*>(arg);
    RpcBinding* const binding = wa->callBinding;
    // Without the result, the frame is built from the message itself, which reports the error.
    if (err) wa->serializedMsg.reset();
    binding->FormatNewMsg(wa);
  };
  server().compression()->SerializeResponse(msg, wa->serializedMsg.get(),
                                            static_cast<uint32_t>(len), &wa->serializedMsgLen, next,
                                            wa, &wa->cWA);
}

void RpcBinding::OffloadDeserialize(RpcWorkArea* wa, DispatchCallback next) {
  wa->state = RpcWorkArea::AtCompression;
  const auto parse = [](void* arg, CompressorScratchMem*) -> int {
    auto* const wa = static_cast<RpcWorkArea*>(arg);
    return wa->call.reply->ParseFromArray(wa->serializedMsg.get(),
                                          static_cast<int>(wa->serializedMsgLen))
               ? 0
               : EPROTO;
  };
  server().compression()->RunWorker(wa, parse, next, wa, &wa->cWA);
}

}  // namespace vexa::fs
