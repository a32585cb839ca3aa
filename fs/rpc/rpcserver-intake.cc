// Reading frames and handing on what they carry.
#include <sys/uio.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "fs/common/compression.h"
#include "fs/common/socketaddr.h"
#include "fs/common/stats.h"
#include "fs/proto/rdma.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/framereader.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/scratch.h"

namespace vexa::fs {
namespace {

constexpr int kMaxIov = 1024;  // buffers that the system takes with one call
// After this many bytes that weren't requested, other work gets its turn.
constexpr size_t kBytesInTurn = 32768;
// And after this many calls: only when they are answered, we can see whether the peer reads the
// answers.
constexpr int kCallsInTurn = 64;
// For callers' messages: 32 of the largest.
constexpr size_t kMaxMessageBytes = 512 << 20;
// While there is no memory for one.
constexpr uint64_t kPauseMs = 100;
// Who sends a message while others have to wait for its memory may take so long to fill what it
// got, or for this many bytes of it.
constexpr int64_t kMaxArrivalMs = 10000;
constexpr size_t kProgressBytes = 1 << 20;

}  // namespace

void FrameReaderDeleter::operator()(FrameReader* reader) const { delete reader; }

void RpcServer::DataArrived(RpcSocket* socket) {
  if (socket->readsLater) return;
  if (!socket->reader) socket->reader.reset(new FrameReader(*socket));
  socket->reader->Run();
}

void RpcServer::ReadLater(RpcSocket* socket, uint64_t pauseMs) {
  if (socket->readsLater) return;
  socket->readsLater = true;
  const auto read = [](void* arg, int) {
    auto* const socket = static_cast<RpcSocket*>(arg);
    socket->readsLater = false;
    // It may be another socket with the same number, whose events were skipped meanwhile.
    if (socket->open) socket->server.DataArrived(socket);
  };
  if (pauseMs > 0) {
    GlobalDispatch::AddTimed(pauseMs, read, socket, 0, &socket->readWA);
  } else {
    GlobalDispatch::Execute(read, socket, 0, &socket->readWA);
  }
}

void RpcServer::CountPart(RpcSocket* socket, size_t bytes) {
  partBytes_ += bytes - socket->partBytes;
  socket->partBytes = bytes;
  PartialSockets::Unlink(socket);
  if (bytes == 0) return;
  socket->partSince = clk::MonoMs();
  parts_.PushBack(socket);
}

// If unfinished messages shared all of the memory, none might get to its end. So they share half of
// it, and the rest is for those that fit in whole.
size_t RoomForMessage(size_t length, size_t room, size_t others, size_t left) {
  if (length <= kFreeRoom) return length <= left ? length : room;
  const size_t next = std::min(length, 4 * std::max(room, kFreeRoom));
  if (others + next <= left / 2) return next;
  return others + length <= left ? length : room;
}

size_t RpcServer::GrantRoom(RpcSocket* socket, size_t length, size_t room) {
  // A peer's messages may take as much as is left for all others, so a few greedy ones leave room.
  const RpcBinding* const peer = socket->conn ? socket->conn->binding_ : nullptr;
  const size_t finished = rbi_.heldMessages() + (peer ? peer->held_.messages : 0);
  size_t left = kMaxMessageBytes - std::min(kMaxMessageBytes, finished);
  // If the peer owes us an answer, that may come behind this message.
  if (peer && peer->callsOut_ > 0) left = SIZE_MAX;

  PartialSockets::Unlink(socket);  // now it waits for us
  while (socket->open) {           // closing another connection of this peer may close it
    const size_t more = RoomForMessage(length, room, partBytes_ - socket->partBytes, left);
    if (more > room) {
      if (more > kFreeRoom) CountPart(socket, more);
      return more;
    }
    const RpcSocket* const oldest = parts_.Front();
    if (length > left || !oldest || clk::MonoMs() - oldest->partSince < kMaxArrivalMs) return room;
    RPCLOG_RARELY("Too many unfinished frames, closing the connection of %s",
                  PeerText(oldest->fd).c_str());
    oldest->reader->Close(ECONNRESET);
  }
  return room;
}

// ---- Bytes

void FrameReader::Run() {
  heldBack_ = false;
  drained_ = false;
  bytesInTurn_ = 0;
  callsInTurn_ = 0;
  const int mostCalls = socket_.server.rbi().HoldsManyAnswers() ? 1 : kCallsInTurn;
  do {
    while (callsInTurn_ < mostCalls && NextStep()) {
    }
    if (Gone() || waiting_ || heldBack_) return;
    if (callsInTurn_ == mostCalls || (!drained_ && bytesInTurn_ >= kBytesInTurn)) {
      return socket_.server.ReadLater(&socket_);
    }
    if (drained_) return;
  } while (Fill());
}

void FrameReader::Close(int err) {
  if (socket_.conn) {
    socket_.conn->CloseConnection(err);
  } else {
    socket_.server.RemoveSocket(&socket_);
  }
}

// Reads once. False when there was nothing, or the connection is closed.
bool FrameReader::Fill() {
  if (begin_ > 0) {
    memmove(buf_, buf_ + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
  }
  iovec iov[kMaxIov];
  int count = 0;
  uint64_t direct = 0;  // bytes that don't go through the buffer; it is empty then
  uint64_t wanted = 0;
  RpcWorkArea* const wa = step_ == Data && socket_.conn ? socket_.conn->reading_ : nullptr;
  if (wa) {
    count = wa->in.Room(left_, iov, kMaxIov - 1);
    for (int i = 0; i < count; ++i) direct += iov[i].iov_len;
    wanted = left_;
  } else if (large_ && step_ != Data) {
    wanted = largeLen_ - largeFill_;
    direct = room_ - largeFill_;
    iov[count++] = {large_.get() + largeFill_, direct};
  }
  size_t asked = direct;
  if (direct == wanted) {
    // Data that gets into the buffer has to be copied out of it.
    const bool careful = aheadOfBulk_ && (wa || step_ != Data);
    const size_t room = (careful ? std::max(kAheadOfBulk, need_) : kBufferSize) - end_;
    iov[count++] = {buf_ + end_, room};
    asked += room;
  }

  ssize_t got;
  do {
    got = readv(socket_.fd, iov, count);
  } while (got < 0 && errno == EINTR);
  if (got <= 0) {
    if (got == 0 || errno != EAGAIN) Close(got == 0 ? ECONNRESET : errno);
    return false;
  }
  MyRpcStats().bytesRecd.fetch_add(static_cast<uint64_t>(got), std::memory_order_relaxed);

  const size_t len = static_cast<size_t>(got);
  // After the end of the stream no further event comes, so that has to be read now.
  drained_ = len < asked && !socket_.hungUp;
  const size_t placed = std::min<size_t>(len, direct);
  if (wa) {
    wa->in.Advance(placed);
    left_ -= placed;
  } else {
    largeFill_ += placed;
    if (socket_.partBytes > 0 && largeFill_ % kProgressBytes < placed) {
      socket_.server.CountPart(&socket_, socket_.partBytes);
    }
  }
  end_ += len - placed;
  bytesInTurn_ += len - placed;
  return true;
}

// The next bytes of the frame, in one piece; null until all of them are there.
const uint8_t* FrameReader::Take(size_t len) {
  if (len > kBufferSize) return TakeLarge(len);
  if (len > RpcCallContext::TmpAreaLen && room_ == 0 && !MakeRoom(len)) return nullptr;
  need_ = len;
  if (end_ - begin_ < len) return nullptr;
  begin_ += len;
  return buf_ + begin_ - len;
}

// A call arrives in the buffer until that is full, and then in memory that grows with it. A block
// of the full length would take up real memory at once wherever the allocator reuses some.
const uint8_t* FrameReader::TakeLarge(size_t len) {
  need_ = 0;
  if (!large_ && end_ < kBufferSize && !IsAnswer()) {
    need_ = kBufferSize;
    return nullptr;
  }
  largeLen_ = len;
  if (largeFill_ == room_ && room_ < len) MakeRoom(len);
  return largeFill_ == len ? large_.get() : nullptr;
}

// Lets more of a part into memory. False when it has to wait in the socket.
bool FrameReader::MakeRoom(size_t len) {
  const size_t room = IsAnswer() ? len : socket_.server.GrantRoom(&socket_, len, room_);
  if (room > room_ && (len <= kBufferSize || Enlarge(room))) {
    room_ = room;
    return true;
  }
  if (socket_.partBytes > room_) socket_.server.CountPart(&socket_, room_);  // it got no memory
  heldBack_ = true;
  socket_.server.ReadLater(&socket_, kPauseMs);
  return false;
}

bool FrameReader::Enlarge(size_t room) {
  void* const larger = realloc(large_.get(), room);
  if (!larger) return false;
  const bool isNew = large_.release() == nullptr;
  large_.reset(static_cast<uint8_t*>(larger));
  if (isNew) {
    largeFill_ = end_ - begin_;
    memcpy(large_.get(), buf_ + begin_, largeFill_);
    begin_ = end_;
  }
  return true;
}

// Invalidates the last result of Take.
void FrameReader::Next(Step step) {
  step_ = step;
  need_ = 0;
  large_.reset();
  largeFill_ = 0;
  room_ = 0;
  if (socket_.partBytes > 0) socket_.server.CountPart(&socket_, 0);
}

void FrameReader::DropRest(uint64_t len) {
  left_ = len;
  Next(Data);
}

// ---- Frames

bool FrameReader::NextStep() {
  if (Gone()) return false;
  switch (step_) {
    case Prefix:
      if (socket_.conn && socket_.conn->binding_->HoldBackIfFull(*socket_.conn)) {
        heldBack_ = true;
        return false;
      }
      return IsOnc() ? ReadRecordMark() : ReadPrefix();
    case Header:
      return IsOnc() ? ReadOncCall() : ReadHeader();
    case Body:
      return ReadBody();
    case Data:
      return ReadData();
  }
  return false;
}

bool FrameReader::ReadPrefix() {
  secure_ = socket_.conn ? socket_.conn->binding_->secure_
                         : RpcServer::partOfSecureCluster.load(std::memory_order_relaxed);
  const uint8_t* const bytes = Take(static_cast<size_t>(FramePrefix::Size(secure_)));
  if (!bytes) return false;
  if (prefix_.Read(bytes, secure_) != 0 || (prefix_.ticketLen > 0 && !prefix_.sealed)) {
    const std::string peer = PeerText(socket_.fd);
    if (prefix_.totalLen > MaxTotalLen) {
      RPCLOG_RARELY("totalLen bad, %u, received from %s", prefix_.totalLen, peer.c_str());
    } else if (prefix_.hdrLen < MinHdrLen || prefix_.hdrLen > MaxHdrLen) {
      RPCLOG_RARELY("hdrlen bad, %u, secure %d, received from %s", prefix_.hdrLen, prefix_.sealed,
                    peer.c_str());
    } else {
      RPCLOG_RARELY("lengths all wrong total=%u, ticket=%u, hdr=%u, msg=%u, received from %s",
                    prefix_.totalLen, prefix_.ticketLen, prefix_.hdrLen, prefix_.msgLen,
                    peer.c_str());
    }
    Close(EPROTO);
    return false;
  }
  lastCall_ = socket_.conn ? socket_.conn->binding_->nextCallId_ : 0;
  Next(Header);
  return true;
}

bool FrameReader::ReadHeader() {
  const uint8_t* const bytes = Take(size_t{prefix_.ticketLen} + prefix_.hdrLen);
  if (!bytes) return false;
  const uint64_t rest = uint64_t{prefix_.msgLen} + prefix_.dataLen(secure_);
  reject_ = {};
  if (!OpenHeader(bytes)) {
    if (reject_ == 0) {
      Close(EFAULT);
      return false;
    }
    DropRest(rest);
    return true;
  }

  const uint16_t program = static_cast<uint16_t>(hdr_.program_proc() >> 16);
  const uint16_t procedure = static_cast<uint16_t>(hdr_.program_proc());
  program_ = hdr_.request() ? socket_.server.LookupProgram(program) : nullptr;
  if (hdr_.request() && !program_) {
    RPCLOG_RARELY("prog: %d, proc %d, RpcProgram not found", program, procedure);
    Close(EPROTO);  // not the error of a server that doesn't know our procedure
    return false;
  }
  if (!IdentifySender()) return false;

  RpcConnection* const conn = socket_.conn;
  RpcBinding* const binding = conn->binding_;
  if (!binding->secure_) {
    socket_.server.MarkKnown(&socket_);
  } else if (ticket_) {
    socket_.server.MarkTicketShown(&socket_);
  }
  binding->inBytes_ += rest;
  if (hdr_.has_rdmaaccessinfo() && g_RdmaHelper->SetRdmaAccessInfoFunc) {
    RdmaAccessInfo info;
    if (info.ParseFromString(hdr_.rdmaaccessinfo())) {
      g_RdmaHelper->SetRdmaAccessInfoFunc(binding, &info);
    }
  }
  RPCLOG(3, "<%s from %s proc %d.%d seq %lld callid %u sock %d epoch %u len %u data %u\n",
         hdr_.request() ? "RequestArrived" : "ReplyArrived", binding->GetPeerSockAddr().c_str(),
         program, procedure, static_cast<long long>(hdr_.sequence()), hdr_.callid(), socket_.fd,
         hdr_.epoch(), prefix_.msgLen, prefix_.dataLen(secure_));
  if (!hdr_.request() && !AcceptReplyHeader()) {
    if (Gone()) return false;
    DropRest(rest);
    return true;
  }
  if (knowsSessionKey_) {
    conn->MarkAuthenticated();
    socket_.server.MarkKnown(&socket_);
  }
  conn->updateCounters(hdr_.capabilities(), hdr_.request());
  Next(Body);
  return true;
}

// Whether this is the body of an answer that we asked for.
bool FrameReader::IsAnswer() const {
  return step_ == Body && !hdr_.request() && socket_.conn->binding_->callsOut_ > 0;
}

// False when the connection is closed, or no call is waiting for this reply.
bool FrameReader::AcceptReplyHeader() {
  const RpcConnection& conn = *socket_.conn;
  RpcBinding* const binding = conn.binding_;
  // A peer may answer on any of its connections, but answers can be copied. Only one to a call that
  // was sent here shows that the peer has the key.
  const bool mayBeCopy =
      knowsSessionKey_ && conn.MayBeStrangers() && hdr_.connid() != conn.myConnId_;
  if (IsTicketRefusal()) {
    if (mayBeCopy) return false;
    const bool isBusy = static_cast<uint16_t>(hdr_.program_proc()) == RejectAuthRetry;
    // The peer would refuse everything that we send on this binding, so all of its calls end. The
    // next ones use the ticket that the user has by then.
    binding->RenewTicket();
    binding->CloseAllConnections(isBusy && !socket_.server.isBrenn() ? ErrServerBusy
                                                                     : ErrInvalidTicket);
    return false;
  }
  if (knowsSessionKey_ && hdr_.has_nextsessionkey()) TakeNextSessionKey(binding);
  if (mayBeCopy) knowsSessionKey_ = false;
  if (hdr_.epoch() != binding->epoch_) {
    RPCLOG(1, "Dropping reply, seqno %lld binding epoch %u hdr epoch %u connid %u sock %d\n",
           static_cast<long long>(hdr_.sequence()), binding->epoch_, hdr_.epoch(), hdr_.connid(),
           socket_.fd);
    return false;
  }
  return true;
}

bool FrameReader::ReadBody() {
  // A small request is handed on together with its data.
  uint32_t dataLen = hdr_.request() ? prefix_.dataLen(secure_) : 0;
  if (uint64_t{prefix_.msgLen} + dataLen > RpcCallContext::TmpAreaLen) dataLen = 0;
  const uint8_t* const bytes = Take(size_t{prefix_.msgLen} + dataLen);
  if (!bytes) return false;
  if (hdr_.request()) {
    HandleRequest(bytes, dataLen);
  } else {
    HandleReply(bytes);
  }
  return true;
}

bool FrameReader::ReadData() {
  if (waiting_) return false;
  RpcWorkArea* const wa = socket_.conn ? socket_.conn->reading_ : nullptr;
  const size_t len = std::min<size_t>(left_, end_ - begin_);
  if (wa && len > 0) wa->in.Copy(buf_ + begin_, len);
  begin_ += len;
  left_ -= len;
  if (left_ > 0) return false;

  Next(Prefix);
  if (wa) {
    socket_.conn->reading_ = nullptr;
    wa->callBinding->rbi().CallAllCBs(wa, 0);
  } else if (reject_ != 0) {
    RejectUnopened();
  }
  return true;
}

void FrameReader::ReadDataInto(RpcWorkArea* wa) {
  waiting_ = nullptr;
  socket_.conn->reading_ = wa;
  Run();
}

void FrameReader::DropData() {
  waiting_ = nullptr;
  Run();
}

// ---- Requests

void FrameReader::HandleRequest(const uint8_t* body, uint32_t dataLen) {
  RpcServer& server = socket_.server;
  RpcConnection* const conn = socket_.conn;
  RpcCallContext* const context = RpcCallContext::Alloc(server.iid(), server.moduleIdx());

  uint8_t* const room = context->MakeMessageBuffer(prefix_.msgLen + dataLen);
  int len = 0;
  const uint8_t* const msg = OpenBody(body, room, &len);
  if (!msg) {
    context->Free();
    Close(EFAULT);
    return;
  }
  if (msg != room) memcpy(room, msg, static_cast<size_t>(len));
  memcpy(room + len, body + prefix_.msgLen, dataLen);
  context->decryptedMsgLen = static_cast<uint32_t>(len);

  context->program = program_;
  context->procedureId = static_cast<uint16_t>(hdr_.program_proc());
  context->dataLen = prefix_.dataLen(secure_);
  context->SetCaller(conn);
  context->callId = hdr_.callid();
  context->connId = hdr_.connid();
  context->peerEpoch = hdr_.epoch();
  context->sequenceNo = hdr_.sequence();
  context->capabilities_ = hdr_.capabilities();
  context->doNotTimeout = hdr_.donottimeout();
  context->isAuthRequest = IsAuthRequest();
  context->knowsSessionKey = knowsSessionKey_;
  if (ticket_ && !context->isAuthRequest) {
    conn->rights_ = conn->binding_->rights_ = PeerRights(*context, ticket_, keyType_);
  }
  context->keyType = ticket_ ? keyType_ : conn->rights().keyType;
  context->ticket = std::move(ticket_);

  if (hdr_.hasrdmapayload()) {
    context->state.store(RpcCallContext::WaitingForRdmaDataRead, std::memory_order_relaxed);
    DropRest(context->dataLen - dataLen);
  } else if (dataLen == context->dataLen) {
    Next(Prefix);
  } else {
    context->state.store(RpcCallContext::WaitingForDataRead, std::memory_order_relaxed);
    left_ = context->dataLen;
    waiting_ = context;
    Next(Data);
  }
  aheadOfBulk_ = waiting_ != nullptr;
  ++callsInTurn_;
  MyRpcStats().callsRecd.fetch_add(1, std::memory_order_relaxed);
  CountMemory(context);
  server.DispatchNewCall(context);
}

void FrameReader::CountMemory(RpcCallContext* context) {
  RpcBinding* const binding = context->conn->binding_;
  if (context->decryptedMsgLen > RpcCallContext::TmpAreaLen) {
    context->messageBytes = context->decryptedMsgLen;
    binding->CountHeld(&HeldBytes::messages, context->messageBytes);
  }
  binding->CountHeld(&HeldBytes::calls, sizeof(*context));
}

// The ticket was refused, so what the frame wanted can't be known.
void FrameReader::RejectUnopened() {
  RpcServer& server = socket_.server;
  IpAddr ip;
  uint16_t port;
  if (!socket_.conn && GetPeer(socket_.fd, &ip, &port)) {
    RpcBinding::CreateAnon(&socket_, ip, false);
  }
  RpcConnection* const conn = socket_.conn;
  if (!conn) {
    Close(EACCES);
    return;
  }
  RpcCallContext* const context = RpcCallContext::Alloc(server.iid(), server.moduleIdx());
  context->SetCaller(conn);
  context->peerEpoch = server.rbi().NextEpoch();
  CountMemory(context);
  conn->binding_->RejectCall(context, reject_, false);
}

// ---- Replies

void FrameReader::HandleReply(const uint8_t* body) {
  RpcConnection* const conn = socket_.conn;
  RpcBinding* const binding = conn->binding_;
  RpcBindingInstance& rbi = binding->rbi();

  Scratch scratch(bodyIsSealed() ? prefix_.msgLen : 0);
  int len = 0;
  const uint8_t* const msg = OpenBody(body, scratch.bytes(), &len);
  if (!msg) {
    Close(EFAULT);
    return;
  }
  // Unless a call turns out to need the data, it is skipped. `msg` is still needed.
  left_ = prefix_.dataLen(secure_);
  aheadOfBulk_ = left_ > 0;
  step_ = Data;
  need_ = 0;

  RpcWorkArea* const wa = rbi.RetrieveCallWA(binding, hdr_);
  if (!wa) return rbi.ReleaseLent(binding, hdr_.callid(), hdr_.epoch());
  // Data that the call didn't request means that the length is wrong, and the frames after it would
  // be lost, too.
  const bool takesData = wa->call.iovlen > 0 || wa->call.setupIov;
  if (wa->seqNo != hdr_.sequence() || (secure_ && wa->connId != hdr_.connid()) ||
      (left_ > 0 && !takesData)) {
    RPCLOG_RARELY("Wrong call, closing connection");
    rbi.CallAllCBs(wa, EPROTO);
    Close(EPROTO);
    return;
  }

  const Compression* const threads = socket_.server.compression();
  const bool isRejection = hdr_.program_proc() >> 16 == ReservedProgramId;
  if (threads && !isRejection && left_ == 0 && wa->call.reply &&
      prefix_.msgLen >= socket_.server.minLenForDeserialization()) {
    wa->serializedMsg = std::make_unique_for_overwrite<uint8_t[]>(static_cast<size_t>(len));
    wa->serializedMsgLen = static_cast<uint32_t>(len);
    memcpy(wa->serializedMsg.get(), msg, static_cast<size_t>(len));
    const auto parsed = [](void* arg, int err) {
      auto* const wa = static_cast<RpcWorkArea*>(arg);
      if (!err) err = wa->PrepareData(0, false);
      wa->callBinding->rbi().CallAllCBs(wa, err);
    };
    binding->OffloadDeserialize(wa, parsed);
    return;
  }

  int err = isRejection ? ENOSYS : wa->call.TakeReply(msg, static_cast<size_t>(len));
  if (!err) err = wa->PrepareData(left_, hdr_.hasrdmapayload());
  if (err || left_ == 0) {
    rbi.CallAllCBs(wa, err);
    return;
  }
  wa->state = RpcWorkArea::InDataRead;
  conn->reading_ = wa;
}

}  // namespace vexa::fs
