// One exchange in progress: a call to a peer, the reply to a peer's call, or the reading of the
// data that came with one.
//
// Callers describe what they want in a small struct (RpcCall, RpcMessage) and provide the work
// area, a member of their own. From the call until the completion has started, the work area,
// messages and buffers belong to the RPC layer; nothing is copied. A completion runs exactly once,
// always from a queue and never before the call has returned:
//
//   binding->SendRequest({.program = 28, .procedure = 22, .request = {&req}, .reply = &resp},
//                        &FileReadWA::ReadDone, this, &rpcWA_);
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#include "fs/common/compression.h"
#include "fs/common/linkedlist.h"
#include "fs/common/workarea.h"

namespace google::protobuf {
class MessageLite;
}

namespace vexa::fs {

class RpcConnection;
class RpcBinding;
class RpcCallContext;
using google::protobuf::MessageLite;

// The length of all buffers together.
inline uint64_t TotalLength(const iovec* iov, int iovlen) {
  uint64_t total = 0;
  for (int i = 0; i < iovlen; ++i) total += iov[i].iov_len;
  return total;
}

// The content of one frame.
struct RpcMessage {
  const MessageLite* msg = nullptr;
  // Data after the message. If there is no message, a single buffer is the message.
  const iovec* iov = nullptr;
  int iovlen = 0;
  // If false, a sealed frame may have the message in clear, when the peer accepts that. For bulk
  // data that is already sealed or needn't be secret.
  bool encryptProtobuf = true;
  bool hasRdmaPayload = false;  // the data goes over RDMA
};

// Chooses buffers for the data after a reply, once the reply's message is filled. Called once for
// every successful reply, even if no data follows. Runs on a thread of the RPC layer, so it must
// not wait. Any result other than 0 ends the call with that error; the connection stays open.
using RpcSetupIov = int (*)(void* arg, int length, bool hasRdmaPayload, int* iovlen, iovec** iov);

struct RpcCall {
  uint16_t program = 0;
  uint16_t procedure = 0;  // | kNeverTimeOut
  RpcMessage request = {};

  MessageLite* reply = nullptr;
  // Instead of `reply`: gets the bytes of the reply message, on a thread of the RPC layer.
  void (*rawReply)(void* arg, uint32_t len, const uint8_t* bytes) = nullptr;
  void* rawReplyArg = nullptr;

  // Buffers for the data after the reply. There may be less data than fits (see dataRecd); if there
  // is more, the call fails with EPROTO.
  iovec* iov = nullptr;
  int iovlen = 0;
  RpcSetupIov setupIov = nullptr;  // chooses the buffers when the reply has arrived
  void* setupIovArg = nullptr;

  uint64_t timeoutMs = 0;  // 0: RpcBinding::timeoutSeconds_
  // Memory that a peer on this host uses directly. It is kept until the peer has answered or the
  // connection is closed, even if the call has timed out. With it, only the peer heeds
  // kNeverTimeOut.
  std::shared_ptr<void> lent = nullptr;

  // Gives the caller the message of the reply. EPROTO when it isn't the expected one.
  int TakeReply(const uint8_t* bytes, size_t len) const;
};

// A built frame and how much of it is written. It owns only the head: prefix, ticket, header and
// usually the message. Data is written straight from the caller's buffers.
class RpcFrame {
 public:
  static constexpr int kInlineSize = 512;  // a head up to this size needs no allocation

  RpcFrame() = default;
  RpcFrame(const RpcFrame&) = delete;
  RpcFrame& operator=(const RpcFrame&) = delete;

  // Makes room for a head, and drops any earlier frame.
  uint8_t* Start(size_t headCapacity);
  // Ends the frame: the head's real length; a message that stays where it is, or null; the data.
  void Finish(size_t headLen, const void* body, size_t bodyLen, const iovec* iov, int iovlen);

  bool Built() const { return total_ != 0; }
  uint64_t Left() const { return total_ - written_; }

  // The bytes still to write, as up to `max` buffers; several frames can share one writev.
  int Pending(iovec* out, int max) const;
  // Counts written bytes, and returns how many of them belong to the next frame.
  size_t Advance(size_t written);
  // Starts again from the beginning, for another connection.
  void Rewind();
  // Frees the frame's memory.
  void Release();

 private:
  // Buffers in order: 0 is the head, 1 the message, then the data.
  iovec Buffer(int index) const;

  iovec fixed_[2] = {};
  const iovec* iov_ = nullptr;
  int numBuffers_ = 0;
  int index_ = 0;      // the first buffer that isn't completely written,
  size_t offset_ = 0;  // and how much of it is
  uint64_t total_ = 0;
  uint64_t written_ = 0;
  std::unique_ptr<uint8_t[]> heap_;
  uint8_t inline_[kInlineSize];
};

// Buffers into which data is read, and how full they are.
struct RpcIovReader {
  iovec* iov = nullptr;
  int iovlen = 0;
  int index = 0;      // the first buffer that has room,
  size_t offset = 0;  // and how much is in it

  // The remaining room, at most `len` bytes, as up to `max` buffers.
  int Room(size_t len, iovec* out, int max) const;
  void Advance(size_t len);
  // Copies bytes that were read ahead; returns how many fitted.
  size_t Copy(const uint8_t* bytes, size_t len);
};

// Everything below is for the RPC layer, except dataRecd. It is used on the server thread of the
// binding, by functions of RpcBinding, RpcConnection and RpcBindingInstance.
//
//   state            where the work area is
//   Invalid          with its owner: before the call, and again once the completion is posted
//   WaitingToXmit    with the binding: in xmitQ_ until a connection takes it
//   Xmitting         with a connection, which writes the frame (xmitQ_)
//   WaitingForReply  in the table of calls
//   InDispatch       with the reader that has taken it out of the table for its reply
//   InDataRead       with a connection, which reads data into the buffers (reading_)
//   AtCompression    with an offload thread that serialises or parses the message
//
// From WaitingToXmit to InDataRead it may also be in the time-out wheel, and a call is in the table
// from when its frame is built until its reply is matched. A peer can answer before it has the
// whole request: then the call also stays in the connection's xmitQ_ until the rest is sent.
// RpcBindingInstance::CallAllCBs takes it out of all of them at once: nothing completes twice.
class RpcWorkArea {
 public:
  enum State : uint8_t {
    Invalid,
    WaitingToXmit,
    Xmitting,
    WaitingForReply,
    InDispatch,  // its reply is being read
    InDataRead,
    AtCompression,
  };

  RpcWorkArea() = default;
  RpcWorkArea(const RpcWorkArea&) = delete;
  RpcWorkArea& operator=(const RpcWorkArea&) = delete;

  // The first step of every exchange: resets everything.
  void Begin(RpcBinding* binding, DispatchCallback cb, void* arg);
  // Called when the reply has arrived: finds the buffers for its data (in). Any result other than 0
  // ends the call.
  int PrepareData(uint64_t len, bool hasRdmaPayload);
  // Whether it is a part of authentication, which concerns only those at both ends of a connection.
  bool StaysOnConnection() const;

  uint64_t dataRecd = 0;  // bytes of data that came with the reply; valid in the completion

  GlobalDispatchWA globalWA;

  // The request.
  RpcCall call;  // for a reply, only program, procedure and `request` (the reply) are set
  RpcBinding* callBinding = nullptr;
  RpcCallContext* context = nullptr;  // for a reply or a data read: the peer's call
  DispatchCallback doneCB = nullptr;
  void* cbarg = nullptr;
  uint16_t srcCpuQid = 0;  // where the completion runs
  bool isReply = false;
  bool isAuthRequest = false;
  bool encryptMsg = true;  // seals the frame, on secure bindings
  bool doNotTimeout = false;

  // The progress.
  State state = Invalid;
  bool sentAgain = false;  // the peer may also answer what it got of the call before
  // It was handled before the request was completely sent; `err` is the result.
  bool responseReceived = false;
  int err = 0;
  uint32_t callId = 0;
  uint32_t callEpoch = 0;
  // The connection that it is sent on. Before that, the one it has to take, if any: for a reply,
  // that of the call.
  RpcConnection* conn = nullptr;
  uint32_t connId = 0;
  uint64_t seqNo = 0;
  uint64_t timeoutEra = 0;
  ptrdiff_t heldBytes = 0;  // for an answer: RpcBinding::CountHeld

  RpcFrame frame;
  RpcIovReader in;

  // A message that an offload thread has serialised, or has to parse.
  std::unique_ptr<uint8_t[]> serializedMsg;
  uint32_t serializedMsgLen = 0;
  CompressionWA cWA;

  ListLink<RpcWorkArea> queueLink;  // in a queue of the binding or the connection
  ListLink<RpcWorkArea> wheelLink;
  ListLink<RpcWorkArea> tableLink;
};

using RpcWAQueue = LinkedList<RpcWorkArea, &RpcWorkArea::queueLink>;
using RpcWAWheelSlot = LinkedList<RpcWorkArea, &RpcWorkArea::wheelLink>;
using RpcWACallChain = LinkedList<RpcWorkArea, &RpcWorkArea::tableLink>;

}  // namespace vexa::fs
