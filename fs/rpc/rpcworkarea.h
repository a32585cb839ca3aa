// One exchange on its way: a call to a peer, the reply to a peer's call, or the reading of the
// data that came with one.
//
// Callers describe what they want in a small struct (RpcCall, RpcMessage) and provide the work
// area that carries it, a member of their own. From the call on until the completion has started,
// work area, messages and buffers belong to the RPC layer; nothing of them is copied. A completion
// runs exactly once, always from a queue and never before the call has returned:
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

// Of all buffers together.
inline uint64_t TotalLength(const iovec* iov, int iovlen) {
  uint64_t total = 0;
  for (int i = 0; i < iovlen; ++i) total += iov[i].iov_len;
  return total;
}

// What travels in one frame.
struct RpcMessage {
  const MessageLite* msg = nullptr;
  const iovec* iov = nullptr;  // data behind the message. Without one, a lone buffer is the message
  int iovlen = 0;
  // Off: a sealed frame may carry the message in clear, when the peer takes that. For bulk data
  // that is sealed already, or needs no secrecy.
  bool encryptProtobuf = true;
  bool hasRdmaPayload = false;  // the data goes over RDMA
};

// Says where the data behind a reply goes, once the reply itself is in its message. Called once
// for every successful reply, also when no data follows. Runs on a thread of the RPC layer, so it
// must not wait. Any result but 0 ends the call with that error; the connection lives on.
using RpcSetupIov = int (*)(void* arg, int length, bool hasRdmaPayload, int* iovlen, iovec** iov);

struct RpcCall {
  uint16_t program = 0;
  uint16_t procedure = 0;  // | kNeverTimeOut
  RpcMessage request = {};

  MessageLite* reply = nullptr;
  // Instead of `reply`: gets the bytes of the reply message, on a thread of the RPC layer.
  void (*rawReply)(void* arg, uint32_t len, const uint8_t* bytes) = nullptr;
  void* rawReplyArg = nullptr;

  // Buffers for data behind the reply. Less data than they hold is fine, see dataRecd; with more
  // the call fails with EPROTO.
  iovec* iov = nullptr;
  int iovlen = 0;
  RpcSetupIov setupIov = nullptr;  // chooses the buffers when the reply is there
  void* setupIovArg = nullptr;

  uint64_t timeoutMs = 0;  // 0: RpcBinding::timeoutSeconds_
  // Memory that the peer uses himself, as one on this host can. It stays until he has answered or
  // the connection is closed, also when the caller has given up: with it, kNeverTimeOut is for the
  // peer only.
  std::shared_ptr<void> lent = nullptr;

  // The message of the reply is there: gives it to the caller. EPROTO when it isn't what he
  // expects.
  int TakeReply(const uint8_t* bytes, size_t len) const;
};

// A built frame and how much of it is written. Only the head is its own: prefix, ticket, header
// and, as a rule, the message. Data is written from where it lies.
class RpcFrame {
 public:
  static constexpr int kInlineSize = 512;  // a head up to this size needs no allocation

  RpcFrame() = default;
  RpcFrame(const RpcFrame&) = delete;
  RpcFrame& operator=(const RpcFrame&) = delete;

  // Makes room for a head, in place of any earlier frame.
  uint8_t* Start(size_t headCapacity);
  // Ends the frame: the head's real length; a message that stays where it is, or null; the data.
  void Finish(size_t headLen, const void* body, size_t bodyLen, const iovec* iov, int iovlen);

  bool Built() const { return total_ != 0; }
  uint64_t Left() const { return total_ - written_; }

  // The bytes still to write, as up to `max` buffers; several frames can share one writev.
  int Pending(iovec* out, int max) const;
  // Takes what was written and returns how much of it belongs to the next frame.
  size_t Advance(size_t written);
  // As if nothing had been written: for another connection.
  void Rewind();
  // Forgets the frame and frees what it owns.
  void Release();

 private:
  // Buffers in order: 0 is the head, 1 the message, then the data.
  iovec Buffer(int index) const;

  iovec fixed_[2] = {};
  const iovec* iov_ = nullptr;
  int numBuffers_ = 0;
  int index_ = 0;      // the first buffer not written whole,
  size_t offset_ = 0;  // and how much of it is
  uint64_t total_ = 0;
  uint64_t written_ = 0;
  std::unique_ptr<uint8_t[]> heap_;
  uint8_t inline_[kInlineSize];
};

// Buffers that data is read into, and how full they are.
struct RpcIovReader {
  iovec* iov = nullptr;
  int iovlen = 0;
  int index = 0;      // the first buffer that has room,
  size_t offset = 0;  // and how much is in it

  // The room left, cut to `len` bytes, as up to `max` buffers.
  int Room(size_t len, iovec* out, int max) const;
  void Advance(size_t len);
  // Copies bytes that were read ahead; returns how many found room.
  size_t Copy(const uint8_t* bytes, size_t len);
};

// Everything below is for the RPC layer, except dataRecd. It is used on the server thread of the
// binding, by functions of RpcBinding, RpcConnection and RpcBindingInstance.
//
//   state            who holds the work area
//   Invalid          its owner: before the call, and again once the completion is posted
//   WaitingToXmit    the binding: in xmitQ_ until a connection takes it
//   Xmitting         a connection, which writes the frame (xmitQ_)
//   WaitingForReply  the table of calls
//   InDispatch       the reader that has taken it out of the table for its reply
//   InDataRead       a connection, which reads data into the buffers (reading_)
//   AtCompression    an offload thread that serialises or parses the message
//
// From WaitingToXmit to InDataRead it may be in the time-out wheel besides, and a call is in the
// table from the moment its frame is built until its reply is matched. A peer can answer before it
// has the whole request: then the call also stays in the connection's xmitQ_ until the rest is out.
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

  // The first step of every exchange: forgets all of an earlier one.
  void Begin(RpcBinding* binding, DispatchCallback cb, void* arg);
  // The reply is there: finds out where its data goes (in). The call ends with any result but 0.
  int PrepareData(uint64_t len, bool hasRdmaPayload);

  uint64_t dataRecd = 0;  // bytes of data that came with the reply; valid in the completion

  GlobalDispatchWA globalWA;

  // What is asked for.
  RpcCall call;  // of a reply only program, procedure and `request`, the reply
  RpcBinding* callBinding = nullptr;
  RpcCallContext* context = nullptr;  // of a reply or a data read: the peer's call
  DispatchCallback doneCB = nullptr;
  void* cbarg = nullptr;
  uint16_t srcCpuQid = 0;  // where the completion runs
  bool isReply = false;
  bool isAuthRequest = false;
  bool encryptMsg = true;  // seals the frame, on secure bindings
  bool doNotTimeout = false;

  // Where it stands.
  State state = Invalid;
  bool responseReceived = false;  // and handled, before the request was out; `err` is the result
  int err = 0;
  uint32_t callId = 0;
  uint32_t callEpoch = 0;
  RpcConnection* conn = nullptr;  // that it goes or went out on; before that the one it has to
                                  // take, if any: a reply that which the call came on
  uint32_t connId = 0;
  uint64_t seqNo = 0;
  uint64_t timeoutEra = 0;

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
