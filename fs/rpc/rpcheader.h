// The bytes of a frame between programs: a prefix, a sealed ticket, a header (an RpcHeader), a
// body (the request or reply message) and data.
//
// The ticket comes with the first request of a connection and with authentication. Header and body
// are sealed separately, or sent in clear with a one-byte check. Data is never changed. Its length
// isn't stored: it is the rest of the frame.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/common/errors.h"
#include "fs/proto/programs.h"

namespace vexa::fs {

// Why a call was rejected: the procedure of a reply whose program is ReservedProgramId.
enum RpcRejection : uint16_t {
  RejectUnknown = 2,     // no such program or procedure
  RejectAuthFailed = 3,  // the ticket was refused
  RejectAuthRetry = 4,   // the server has no key for the ticket yet
};

// Set in a procedure number by callers that never want their call to time out. Not sent.
constexpr uint16_t kNeverTimeOut = 0x8000;

// Flags of bindings, of requests for them and of frame headers.
enum RpcFlag : uint32_t {
  kRpcInternal = 0x1,
  kRpcExternal = 0x2,    // reached through translated addresses
  kRpcFileServer = 0x4,  // headers: the sender is a file server
  kRpcClient = 0x8,
  kRpcMirror = 0x10,
  kRpcAnonDontGrow = 0x20,  // requests: an anonymous one adds no addresses to a binding
  // Headers: the body of this sealed frame is clear. Bindings never have it.
  kRpcClearBody = 0x40,
  kRpcMatchPeerId = 0x80,  // requests: the peer's id has to agree
  kRpcGateway = 0x100,     // the peer is a tiering gateway
  kRpcNotLocal = 0x200,    // requests: never answer with this process's own binding
};

// What a peer can do, in its headers.
enum RpcCapability : uint32_t { kRpcTakesClearBody = 1 };

constexpr uint32_t MaxTicketLen = 65535;  // readers look at 16 bits only
constexpr uint32_t MaxHdrLen = 512, MinHdrLen = 10;
constexpr uint32_t MaxMsgLenExtended = 16777215;  // bodies are shorter
constexpr uint32_t MaxTotalLen = 2181103623;

// The start of a frame. Between secure peers, it also has a flag and a ticket length, in every
// frame, sealed or not. The format mixes big- and little-endian numbers.
struct FramePrefix {
  static constexpr int kPlainSize = 11;
  static constexpr int kSecureSize = 15;
  static constexpr int Size(bool secure) { return secure ? kSecureSize : kPlainSize; }

  uint32_t totalLen = 0;  // without its own four bytes
  bool sealed = false;
  uint32_t ticketLen = 0;
  uint32_t hdrLen = 0;
  uint32_t msgLen = 0;
  uint8_t hdrXor = 0;
  uint8_t msgXor = 0;

  // These write or read Size(secure) bytes.
  void Write(uint8_t* out, bool secure) const;
  // E2BIG when the lengths cannot be true.
  int Read(const uint8_t* in, bool secure);

  // The number of bytes after the prefix,
  uint32_t restLen(bool secure) const { return totalLen - static_cast<uint32_t>(Size(secure) - 4); }
  // and how many of them are data.
  uint32_t dataLen(bool secure) const { return restLen(secure) - ticketLen - hdrLen - msgLen; }
};

// The check of clear headers and bodies: all bytes, xored.
uint8_t ComputeXor(const void* bytes, size_t len);

}  // namespace vexa::fs
