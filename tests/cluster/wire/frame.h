// The frames of remote calls, read and written by their wire format:
//
//   plain   totalLen:4 be | hdrLen:2 be | msgLen:3 le | hdrXor:1 | msgXor:1
//   secure  totalLen:4 be | sealed:1 | ticketLen:3 le | hdrLen:2 be | msgLen:3 le | hdrXor:1 |
//   msgXor:1
//
// After that come ticket, header, body and data. totalLen counts everything after itself; the data
// is what the other lengths leave of it. This is the local cluster's own code: it shares nothing
// with the library that it tests.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace vexa::cluster {

struct FramePrefix {
  static constexpr size_t kPlainSize = 11;
  static constexpr size_t kSecureSize = 15;
  // More than the library puts into any request; protects against damaged lengths.
  static constexpr uint32_t kMaxTotal = 256u << 20;

  bool sealed = false;
  uint32_t ticketLen = 0;
  uint32_t headerLen = 0;
  uint32_t bodyLen = 0;
  uint32_t dataLen = 0;
  uint8_t headerXor = 0;
  uint8_t bodyXor = 0;

  static size_t Size(bool secure) { return secure ? kSecureSize : kPlainSize; }
  size_t FrameSize(bool secure) const {
    return Size(secure) + ticketLen + headerLen + bodyLen + size_t{dataLen};
  }

  // Reads Size(secure) bytes. Returns what is wrong with them, or null.
  const char* Parse(const uint8_t* bytes, bool secure);
  // Writes Size(secure) bytes.
  void Write(uint8_t* bytes, bool secure) const;
};

// The one-byte check of clear headers and bodies.
uint8_t Xor(std::string_view bytes);

}  // namespace vexa::cluster
