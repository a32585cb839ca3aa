// Calls by ONC RPC (RFC 5531), for programs that speak a protocol on top of that. A program gets
// the whole call, from its transaction id on, and answers with SendONCReply.
//
// A TCP record has a length of four bytes in front and is one call. Only an NFS write may be longer
// than 1536 bytes; the program reads the rest like the data of any other call.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/rpc/framereader.h"
#include "fs/rpc/rpclog.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kMinRecord = 24;  // up to the procedure
constexpr uint32_t kMaxRecord = 131072 + 499;

constexpr uint32_t kNfsProgram = 100003, kNfsVersion = 3, kNfsWrite = 7;

uint32_t BigEndian32(const uint8_t* bytes) {
  return uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | bytes[3];
}

// The start of a call.
struct OncCall {
  explicit OncCall(const uint8_t* bytes)
      : msgtype(BigEndian32(bytes + 4)),
        rpcvers(BigEndian32(bytes + 8)),
        prog(BigEndian32(bytes + 12)),
        vers(BigEndian32(bytes + 16)),
        proc(BigEndian32(bytes + 20)) {}

  // Null, with a line in the log, when it isn't a call or no program serves it. These callers show
  // no tickets, so they can't call programs that rely on tickets.
  RpcProgram* FindProgram(const RpcServer& server, uint32_t len) const {
    const bool good = msgtype == 0 && rpcvers == 2 && proc <= UINT16_MAX;
    const bool isOurs = prog == RpcAdminServerProgramId || prog == SecureServerProgramId;
    RpcProgram* const program = good && !isOurs ? server.LookupProgram(prog) : nullptr;
    if (!program) {
      RPCLOG_RARELY("***ONC %s, len %u, msgtype %u, rpcvers %u, prog %u, proc %u",
                    good ? "prog not found" : "bad call", len, msgtype, rpcvers, prog, proc);
    }
    return program;
  }

  const uint32_t msgtype;
  const uint32_t rpcvers;
  const uint32_t prog;
  const uint32_t vers;
  const uint32_t proc;
};

RpcCallContext* NewContext(RpcServer& server, RpcConnection* conn, RpcProgram* program,
                           uint32_t procedure) {
  RpcCallContext* const context = RpcCallContext::Alloc(server.iid(), server.moduleIdx());
  context->program = program;
  context->procedureId = static_cast<uint16_t>(procedure);
  context->SetCaller(conn);
  return context;
}

}  // namespace

bool FrameReader::IsOnc() const {
  return socket_.port != 0 && socket_.port == socket_.server.portONC();
}

bool FrameReader::ReadRecordMark() {
  const uint8_t* const bytes = Take(4);
  if (!bytes) return false;
  // The top bit says that no other piece of the record follows; there never is one.
  const uint32_t len = BigEndian32(bytes) & INT32_MAX;
  if (len < kMinRecord || len > kMaxRecord) {
    const bool tooShort = len < kMinRecord;
    RPCLOG_RARELY("*****ONC: total Len too %s, %u", tooShort ? "short" : "long", len);
    Close(tooShort ? ESPIPE : E2BIG);
    return false;
  }
  prefix_.totalLen = len;
  Next(Header);
  return true;
}

bool FrameReader::ReadOncCall() {
  const uint32_t len = prefix_.totalLen;
  const uint32_t msgLen = std::min<uint32_t>(len, RpcCallContext::TmpAreaLen);
  const uint8_t* const bytes = Take(msgLen);
  if (!bytes) return false;
  RpcServer& server = socket_.server;
  const OncCall call(bytes);
  RpcProgram* const program = call.FindProgram(server, len);
  if (!program) {
    Close(ENOSYS);
    return false;
  }
  const bool mayHaveData =
      call.prog == kNfsProgram && call.vers == kNfsVersion && call.proc == kNfsWrite;
  if (len > msgLen && !mayHaveData) {
    RPCLOG_RARELY("***ONC: no support for >1k packets, except NFSv3 write");
    Close(E2BIG);
    return false;
  }
  IpAddr ip;
  uint16_t port;
  if (!socket_.conn && GetPeer(socket_.fd, &ip, &port)) {
    RpcBinding::CreateAnon(&socket_, ip, true);
  }
  if (!socket_.conn) {
    Close(ENOTCONN);
    return false;
  }
  server.MarkKnown(&socket_);

  RpcCallContext* const context = NewContext(server, socket_.conn, program, call.proc);
  memcpy(context->MakeMessageBuffer(msgLen), bytes, msgLen);
  context->dataLen = len - msgLen;
  socket_.conn->binding_->inBytes_ += context->dataLen;
  if (context->dataLen == 0) {
    Next(Prefix);
  } else {
    context->state.store(RpcCallContext::WaitingForDataRead, std::memory_order_relaxed);
    left_ = context->dataLen;
    waiting_ = context;
    Next(Data);
  }
  CountMemory(context);
  server.DispatchNewCall(context);
  return true;
}

bool RpcServer::HandleDataArrivedOnRdmaOnc(RpcConnection* conn, const uint8_t* recvBuf,
                                           uint32_t recvBufLen, uint8_t* replyBuf,
                                           uint32_t replyBufSize, uint32_t rdmaHeaderSize,
                                           void* rdmaWA) {
  if (recvBufLen < kMinRecord) {
    RPCLOG_RARELY("*****ONC: total Len too short, %u", recvBufLen);
    return false;
  }
  RpcServer& server = conn->binding_->server();
  const OncCall call(recvBuf);
  RpcProgram* const program = call.FindProgram(server, recvBufLen);
  if (!program) return false;
  RpcCallContext* const context = NewContext(server, conn, program, call.proc);
  context->decryptedMsg = recvBuf;  // it stays where it is until the answer
  context->decryptedMsgLen = recvBufLen;
  context->replyBuf = replyBuf;
  context->replyBufLen = replyBufSize;
  context->rdmaHeaderSize = rdmaHeaderSize;
  context->rdmaWA = rdmaWA;
  server.DispatchNewCall(context);
  return true;
}

}  // namespace vexa::fs
