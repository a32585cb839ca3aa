// Takes apart what arrives on one socket: replies to our calls, and calls to our programs.
//
// It reads into a buffer, many small frames with one system call, and handles a frame without
// copying it. A part that is too large for the buffer gets memory of its own, and data goes
// straight into the buffers of the caller that asked for it. Bytes may arrive in pieces of any
// size: it continues where it had to stop.
//
// The data after a call stays in the socket until the call's program asks for it or has answered.
// Until then, nothing else is read from this connection. Calls stay there, too, while their peer
// takes up too much memory (RpcBinding::HoldBackIfFull), or there is none for their message.
//
// ONC callers send records instead of frames, which are read in the same steps.
//
// Owned by its RpcSocket, on the server thread. When the socket is closed, it gives up its reader;
// so the reader checks after each step whether it is still in use.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>

#include "fs/proto/rpcheader.pb.h"
#include "fs/rpc/rpcheader.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {

class RpcContextInfo;

// So much of a message may arrive whatever the others take up.
constexpr size_t kFreeRoom = 16384;

// How much of a caller's message may be in memory: `room` as before if it has to wait. Finished
// messages leave `left` bytes for unfinished ones, of which others have got `others`.
size_t RoomForMessage(size_t length, size_t room, size_t others, size_t left);

class FrameReader {
 public:
  explicit FrameReader(RpcSocket& socket) : socket_(socket) {}

  // Handles everything that has arrived, or everything before data that no program has asked for
  // yet.
  void Run();

  // Whether it has stopped before the data of this call. Then one of the following functions
  // continues.
  bool HoldsDataOf(const RpcCallContext* context) const { return waiting_ == context; }
  bool WaitsForProgram() const { return waiting_ != nullptr; }
  // Only a part of a call has arrived; reports show what is known about it.
  bool IsInCall() const { return step_ == Body && hdr_.request(); }
  void DescribeCall(RpcContextInfo* info) const;
  void ReadDataInto(RpcWorkArea* wa);  // wa->in has room for it
  void DropData();

  // Whether it is in the middle of a frame that began before we sent this call. Then the answer can
  // only come after that frame.
  bool HasFrameBefore(uint32_t callId) const {
    return step_ != Prefix && !waiting_ && static_cast<int32_t>(callId - lastCall_) > 0;
  }

  void Close(int err);

 private:
  enum Step : uint8_t { Prefix, Header, Body, Data };

  struct Free {
    void operator()(uint8_t* bytes) const { free(bytes); }
  };

  static constexpr size_t kBufferSize = kFreeRoom;
  static constexpr size_t kAheadOfBulk = 1536;

  // ---- rpcserver-intake.cc

  bool Gone() const { return socket_.reader.get() != this; }
  bool Fill();
  const uint8_t* Take(size_t len);
  const uint8_t* TakeLarge(size_t len);
  bool MakeRoom(size_t len);
  bool Enlarge(size_t room);
  void Next(Step step);
  void DropRest(uint64_t len);

  // These return false when more bytes are needed, or the connection is closed.
  bool NextStep();
  bool ReadPrefix();
  bool ReadHeader();
  bool ReadBody();
  bool ReadData();

  // ---- rpcserver-onc.cc: the same for records of ONC callers

  bool IsOnc() const;
  bool ReadRecordMark();
  bool ReadOncCall();

  // ---- rpcserver-intake.cc

  bool IsAnswer() const;
  bool AcceptReplyHeader();
  void HandleRequest(const uint8_t* body, uint32_t dataLen);
  void CountMemory(RpcCallContext* context);
  void HandleReply(const uint8_t* body);
  void RejectUnopened();

  // ---- rpcserver-open.cc

  // False: the frame is refused with reject_, or the connection has to be closed.
  bool OpenHeader(const uint8_t* bytes);
  bool OpenTicket(const uint8_t* bytes);
  bool Open(const uint8_t* in, uint32_t len, uint8_t* out, int* outLen);
  // The clear body, either where it is or in `room`, which has space for msgLen bytes. Null when it
  // is damaged.
  const uint8_t* OpenBody(const uint8_t* bytes, uint8_t* room, int* len);
  bool bodyIsSealed() const { return prefix_.sealed && !(hdr_.flags() & kRpcClearBody); }
  // Finds out which peer sent the frame, and verifies that. If that fails, the connection is
  // closed.
  bool IdentifySender();
  bool IsAuthRequest() const;
  bool IsTicketRefusal() const;
  bool KnowsSessionKey(const RpcBinding& binding) const;
  bool IsOurs() const;
  // False when the peer has sent this request before.
  bool RememberRequest(RpcConnection* conn);
  void TakeNextSessionKey(RpcBinding* binding);

  RpcSocket& socket_;

  Step step_ = Prefix;
  bool heldBack_ = false;              // has to wait until there is less memory in use for calls
  bool drained_ = false;               // the last read took all that the socket had
  bool aheadOfBulk_ = false;           // the last frame had data, so the next one may as well
  size_t bytesInTurn_ = 0;             // read into the buffer by this run
  int callsInTurn_ = 0;                // calls of the peer that this run has handed on
  RpcCallContext* waiting_ = nullptr;  // its data comes next
  uint64_t left_ = 0;                  // of the data

  // The frame at hand.
  uint32_t lastCall_ = 0;  // our last call to this peer when the frame began
  bool secure_ = false;    // it has the secure form of a prefix
  FramePrefix prefix_;
  RpcHeader hdr_;
  std::shared_ptr<const Ticket> ticket_;
  ServerKeyType keyType_ = ServerKey;
  bool knowsSessionKey_ = false;  // the frame's sender knows it, too
  RpcRejection reject_{};         // to be sent once the rest of the frame was skipped; 0: none
  RpcProgram* program_ = nullptr;

  // What has arrived and isn't handled yet.
  size_t begin_ = 0;
  size_t end_ = 0;
  size_t need_ = 0;                         // the next step needs this many bytes; 0: any number
  std::unique_ptr<uint8_t[], Free> large_;  // a part that doesn't fit into the buffer
  size_t largeLen_ = 0;
  size_t largeFill_ = 0;
  size_t room_ = 0;  // so much of the part may be in memory
  uint8_t buf_[kBufferSize];
};

// The other end of a socket, for logs: "10.0.0.1:7222".
std::string PeerText(int sock);

}  // namespace vexa::fs
