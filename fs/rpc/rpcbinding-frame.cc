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

// Turns a request or reply into the bytes of a frame. FormatMsg has the header filled first, then
// measures all parts against the limits, and only then writes them into the work area's frame,
// sealed or with checksums. Replies come through FormatNewMsg, directly or after OffloadSerialize
// has serialized the message ahead, and go on to XmitAnswer. The header object is shared by all
// bindings of an instance, so its content lasts only until the next frame is built. Session keys
// are renewed along the way: sealed frames offer the next key until RotateSessionKeys makes it the
// current one.
constexpr int kMaxHdrWithRdmaInfo = 511;

int SealedSize(bool sealed, uint32_t len) {
  return sealed ? Security::GetEncryptedSize(static_cast<int>(len)) : static_cast<int>(len);
}

// `out` needs room for GetEncryptedSize(len) bytes. The callers have already reserved that much
// through SealedSize, so the length that Encrypt reports isn't passed on.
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
  // With external addresses configured, a binding whose flags are set but include neither
  // kRpcExternal nor kRpcInternal gets no addresses at all. Flags of 0 count as internal.
  if (external) {
    count = addresses.GetExternalIPAddresses(ips, RpcAddresses::kMaxIps);
  } else if (addresses.numExternal() == 0 || flags == 0 || (flags & kRpcInternal)) {
    count = addresses.GetLocalIpAddresses(ips, RpcAddresses::kMaxIps);
  }
  if (count == 0) return;  // the peer uses the socket's address

  // The port has to belong to the same kind of address as the list below.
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
    // Connections in other states carry no frames now, so they neither delay the result nor
    // influence it.
    if (conn.connectState_ != ConnectState::Connecting &&
        conn.connectState_ != ConnectState::Connected &&
        conn.connectState_ != ConnectState::Authenticating) {
      continue;
    }
    // Nothing is stored yet, so the next header that is filled tries again.
    if (!conn.handshake_) return;
    // Connections that disagree give 0, not the bits they share, and it stays 0 from then on: 1,
    // 3, 3 leads to 1, 0, 0. With 0, bodies of sealed frames go on being sealed, which any peer
    // can read.
    common = !any || common == conn.peerCapabilities_ ? conn.peerCapabilities_ : 0;
    any = true;
  }
  // Without a usable connection, the handshake would otherwise be settled with capabilities that
  // nobody told.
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
  // The limit applies to the header as it is sent, so sealing uses up part of it. In a clear
  // frame, a header of 200 bytes has room for 311 bytes of info, but not for 312.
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
  // A copy, because `f` may move the key out of the binding, and the others are still compared
  // with the old one. The binding must have a session key.
  const std::string key = binding->sessionKey_->key();
  f(binding);
  if (binding->anon_.load(std::memory_order_relaxed)) return;
  binding->server().ForEachConnection([&](const RpcConnection* conn) {
    const Key* const other = conn->binding_->sessionKey_.get();
    // A binding with several connections comes up several times, and the first one was already
    // handled above. That does no harm: setting the same next key again changes nothing, and after
    // a rotation the key no longer matches.
    if (other && other->key() == key) f(conn->binding_);
  });
}

// ---- The first two steps of FormatMsg

// What a frame consists of.
struct Layout {
  // The lengths in the prefix are those after sealing. The clear ones below are what serializing,
  // sealing and the checksums work on.
  FramePrefix prefix;
  bool sealBody = false;
  // Like the pointers below, it's borrowed, here from the binding's current ticket. It has to be
  // used before that is renewed.
  const std::string* ticket = nullptr;
  uint32_t clearHdrLen = 0;
  uint32_t clearBodyLen = 0;
  const uint8_t* body = nullptr;  // an existing body; null: the request's message, if any
  const iovec* iov = nullptr;     // the data
  int iovlen = 0;
};

// ETIME: the peer's ticket has expired.
int FillHeader(RpcBinding* binding, const RpcServer& server, const RpcWorkArea& wa,
               const RpcBinding::FrameInfo& info, RpcHeader* hdr, bool* sealBody) {
  // For a reply, too, the outgoing message is in `request`.
  const RpcMessage& out = wa.call.request;
  const bool sealed = wa.encryptMsg;
  // The header still holds the last frame's fields, and many of those below are set only under a
  // condition.
  hdr->Clear();
  hdr->set_version(1);
  hdr->set_epoch(info.epoch);
  // The program is in the upper 16 bits: program 2, procedure 5 gives 0x20005.
  hdr->set_program_proc(uint32_t{wa.call.program} << 16 | wa.call.procedure);
  hdr->set_sequence(info.sequence);
  hdr->set_callid(info.callId);
  hdr->set_request(info.isRequest);
  hdr->set_connid(info.connId);
  if (info.doNotTimeout) hdr->set_donottimeout(true);
  if (out.hasRdmaPayload) hdr->set_hasrdmapayload(true);
  if (info.withSessionKey && binding->sessionKey_) {
    // If the peer makes the keys, it may not know yet that we have taken the last one.
    const bool isKnown = binding->sessionKeyServer_ || !binding->prevSessionKey_;
    *hdr->mutable_sessionkey() = isKnown ? *binding->sessionKey_ : *binding->prevSessionKey_;
  }

  // Has to come before the capabilities and `sealBody`, which depend on the result.
  if (!binding->handshake_) SettleHandshake(binding);
  // After the handshake, only callers that told their own capabilities are still told ours, in the
  // reply.
  if (!binding->handshake_ || (!info.isRequest && info.peerCapabilities != 0)) {
    hdr->set_capabilities(kRpcTakesClearBody);
  }
  *sealBody = sealed && (out.encryptProtobuf || !binding->handshake_ ||
                         !(binding->peerCapabilities_ & kRpcTakesClearBody));

  // kRpcAnonDontGrow is kept for ourselves and isn't sent.
  uint32_t flags = binding->flags_.load(std::memory_order_relaxed) & ~kRpcAnonDontGrow;
  if (server.isBrenn() && !(flags & kRpcMirror)) flags |= kRpcFileServer;
  // Tells the peer that only the header is sealed. This happens when the handshake is settled, the
  // peer takes clear bodies, and the message doesn't ask for encryption itself.
  if (sealed && !*sealBody) flags |= kRpcClearBody;
  hdr->set_flags(flags);

  AddAddresses(*binding, server, hdr);
  // `sealed` is tested first, so a new key never travels in a clear header.
  if (sealed && binding->MakeNextKeyIfDue()) {
    const Ticket* const ticket = binding->rights_.ticket.get();
    // An expired user gets no new key. For a reply, FormatNewMsg then closes all connections of
    // the binding.
    if (ticket && Security::IsTicketExpired(*ticket)) return ETIME;
    *hdr->mutable_nextsessionkey() = *binding->nextSessionKey_;
    hdr->set_keynum(binding->keyNum_);
  }
  // Comes last, because it needs the size of everything else in the header.
  AddRdmaAccessInfo(binding, sealed, hdr);
  return 0;
}

// Finds out where the body comes from, and how long everything is.
int Measure(const RpcBinding& binding, const RpcWorkArea& wa, const RpcHeader& hdr, bool withTicket,
            Layout* layout) {
  const RpcCall& call = wa.call;
  const RpcMessage& out = call.request;
  layout->iov = out.iov;
  // An RDMA payload doesn't travel in the frame, so its buffers aren't counted or written here.
  layout->iovlen = out.hasRdmaPayload ? 0 : out.iovlen;
  uint64_t bodyLen = 0;
  if (wa.serializedMsg) {
    layout->body = wa.serializedMsg.get();
    bodyLen = wa.serializedMsgLen;
  } else if (out.msg) {
    if (!out.msg->IsInitialized()) {
      RPCLOG(1, "rpcbinding: message of program %d, procedure %d lacks required fields\n",
             call.program, call.procedure);
      return E2BIG;
    }
    // This also caches the sizes inside the message, which FormatMsg relies on when it serializes.
    // The message mustn't change in between; the same holds for the header below.
    bodyLen = out.msg->ByteSizeLong();
  } else if (layout->iovlen == 1) {
    // Without a message, a single buffer becomes the body, and so gets sealed or a checksum like
    // one. Clearing `iovlen` keeps it from being sent a second time as data. Two or more buffers
    // stay data, and the body is empty.
    layout->body = static_cast<const uint8_t*>(out.iov->iov_base);
    bodyLen = out.iov->iov_len;
    layout->iovlen = 0;
  }
  // Compared in 64 bits, before the length is narrowed below.
  if (bodyLen + (layout->sealBody ? Security::kOverhead : 0) >= MaxMsgLenExtended) {
    RPCLOG(1, "rpcbinding: message too big - RPC to %s program %d, procedure %d msglen %llu\n",
           binding.GetPeerSockAddr().c_str(), call.program, call.procedure,
           static_cast<unsigned long long>(bodyLen));
    return E2BIG;
  }
  layout->clearBodyLen = static_cast<uint32_t>(bodyLen);
  layout->clearHdrLen = static_cast<uint32_t>(hdr.ByteSizeLong());
  // A ticket goes only with sealed frames.
  if (wa.encryptMsg && withTicket && binding.ticketAndKeyToUse_) {
    layout->ticket = &binding.ticketAndKeyToUse_->encryptedticket();
  }

  FramePrefix& prefix = layout->prefix;
  prefix.sealed = wa.encryptMsg;
  prefix.ticketLen = layout->ticket ? static_cast<uint32_t>(layout->ticket->size()) : 0;
  prefix.hdrLen = static_cast<uint32_t>(SealedSize(prefix.sealed, layout->clearHdrLen));
  prefix.msgLen = static_cast<uint32_t>(SealedSize(layout->sealBody, layout->clearBodyLen));
  // The total leaves out 4 bytes of the prefix. A clear frame with a header of 60 bytes, a body of
  // 100 and data of 1000 has the prefix size - 4 + 1160. The sum is made in 64 bits, so that it
  // can't wrap before it's compared with the limit.
  const uint64_t totalLen = static_cast<uint64_t>(FramePrefix::Size(binding.secure_) - 4) +
                            prefix.ticketLen + prefix.hdrLen + prefix.msgLen +
                            TotalLength(layout->iov, layout->iovlen);
  if (prefix.ticketLen > MaxTicketLen || prefix.hdrLen > MaxHdrLen || totalLen > MaxTotalLen) {
    return E2BIG;
  }
  prefix.totalLen = static_cast<uint32_t>(totalLen);
  return 0;
}

}  // namespace

bool RpcBinding::MakeNextKeyIfDue() {
  // Eras count tenths of a second, hence the factor 10 where `renewalEra_` is set. Only the side
  // that makes the keys gets past this.
  if (!sessionKeyServer_ || !sessionKey_ || renewalEra_ > rbi().era() || !isConnected()) {
    return false;
  }
  if (!nextSessionKey_) {
    Key next;
    Security::GenerateRandomKey(&next);
    // All bindings that share the current key must get the same next one, or they would part at
    // the rotation.
    ForEachWithSameKey(this, [&next](RpcBinding* binding) {
      binding->nextSessionKey_ = std::make_unique<Key>(next);
    });
  }
  // Also true if the key was made earlier: each sealed frame repeats the offer until the rotation
  // moves `renewalEra_` on.
  return true;
}

void RpcBinding::RotateSessionKeys() {
  // Must exist. It's copied because the loop resets this very pointer, beginning with our own
  // binding.
  const Key next = *nextSessionKey_;
  ForEachWithSameKey(this, [&next](RpcBinding* binding) {
    binding->unusedSessionKey_.reset();
    binding->nextSessionKey_.reset();
    // Kept because FillHeader still sends it to a peer that may not know the new key yet.
    binding->prevSessionKey_ = std::move(binding->sessionKey_);
    binding->sessionKey_ = std::make_unique<Key>(next);
    ++binding->keyNum_;
    binding->renewalEra_ = binding->rbi().era() + SessionKeyRenewalTimeSecs * 10;
  });
}

int RpcBinding::FormatMsg(RpcWorkArea* wa, const FrameInfo& info) {
  RpcServer& server = this->server();
  RpcHeader& hdr = *rbi().scratchHeader_;
  Layout layout;
  // Measure needs the finished header: a field added later would make the lengths and the cached
  // sizes wrong.
  int err = FillHeader(this, server, *wa, info, &hdr, &layout.sealBody);
  if (!err) err = Measure(*this, *wa, hdr, info.withTicket, &layout);
  if (err) return err;

  const MessageLite* const msg = wa->call.request.msg;
  const uint8_t* const body = layout.body;
  FramePrefix prefix = layout.prefix;  // a copy, so that the rest can stay in registers
  // Existing bytes that aren't sealed are written without copying.
  const bool bodyInHead = layout.sealBody || !body;
  const size_t prefixLen = static_cast<size_t>(FramePrefix::Size(secure_));
  // A body that is written from where it lies isn't part of the head, though `msgLen` still counts
  // it.
  const size_t headLen =
      prefixLen + prefix.ticketLen + prefix.hdrLen + (bodyInHead ? prefix.msgLen : 0);
  uint8_t* const head = wa->frame.Start(headLen);
  uint8_t* at = head + prefixLen;
  if (layout.ticket) at = std::copy(layout.ticket->begin(), layout.ticket->end(), at);

  if (prefix.sealed) {
    Scratch clear(layout.clearHdrLen);
    hdr.SerializeWithCachedSizesToArray(clear.bytes());
    if ((err = Seal(info.key, clear.bytes(), layout.clearHdrLen, at))) return err;
  } else {
    hdr.SerializeWithCachedSizesToArray(at);
    // Sealed parts get no checksum. A clear body gets one even behind a sealed header.
    prefix.hdrXor = ComputeXor(at, layout.clearHdrLen);
  }
  at += prefix.hdrLen;

  if (layout.sealBody && layout.clearBodyLen > 0) {
    // An existing body is sealed straight from its place and needs no scratch space.
    Scratch clear(body ? 0 : layout.clearBodyLen);
    if (!body) msg->SerializeWithCachedSizesToArray(clear.bytes());
    if ((err = Seal(info.key, body ? body : clear.bytes(), layout.clearBodyLen, at))) return err;
  } else if (!layout.sealBody) {
    if (!body && msg) msg->SerializeWithCachedSizesToArray(at);
    prefix.msgXor = ComputeXor(body ? body : at, layout.clearBodyLen);
  }
  // Written last, because the checksums are known only now.
  prefix.Write(head, secure_);
  // A body passed by pointer, and the data, have to stay in place until the frame is sent.
  wa->frame.Finish(headLen, bodyInHead ? nullptr : body, bodyInHead ? 0 : layout.clearBodyLen,
                   layout.iov, layout.iovlen);

  wa->seqNo = info.sequence;
  wa->callId = info.callId;
  wa->connId = info.connId;
  if (info.isRequest) server.CountIPStat(ipStatIdx_, false);
  return 0;
}

void RpcBinding::FormatNewMsg(RpcWorkArea* wa) {
  RpcCallContext* const context = wa->context;
  const ConnectState state = connectState_.load(std::memory_order_relaxed);
  // No key for a sealed reply means that the caller's session is gone, which ends as ESTALE below.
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
  // The local pointer keeps the context until the end, where it's released on every path. From
  // here on the work area may complete, so it isn't touched after being handed over.
  wa->context = nullptr;
  if (!err) {
    XmitAnswer(wa);
  } else {
    rbi().CallAllCBs(wa, err);
    if (err == ETIME) {
      // FillHeader reports ETIME only if there is a ticket. This has to be logged before the
      // close, which can reset `rights_`.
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
  // Left uninitialized, since the serializer overwrites it. Measure later takes it as the body,
  // instead of the message.
  wa->serializedMsg = std::make_unique_for_overwrite<uint8_t[]>(len);
  const auto next = [](void* arg, int err) {
    auto* const wa = static_cast<RpcWorkArea*>(arg);
    RpcBinding* const binding = wa->callBinding;
    // Without the result, the frame is built from the message itself, which reports the error.
    if (err) wa->serializedMsg.reset();
    // The binding may have been closed or reused meanwhile; FormatNewMsg compares the epochs and
    // then fails the reply with ESTALE.
    binding->FormatNewMsg(wa);
  };
  server().compression()->SerializeResponse(msg, wa->serializedMsg.get(),
                                            static_cast<uint32_t>(len), &wa->serializedMsgLen, next,
                                            wa, &wa->cWA);
}

void RpcBinding::OffloadDeserialize(RpcWorkArea* wa, DispatchCallback next) {
  wa->state = RpcWorkArea::AtCompression;
  // Reads the bytes in `serializedMsg` and fills the caller's reply object, so both have to stay
  // until `next` runs. Bytes that don't parse, or lack required fields, give EPROTO.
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
