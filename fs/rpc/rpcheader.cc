/*
 * Converts the frame prefix to and from bytes, and computes the check of clear headers and bodies.
 * Write and Read follow one layout and must change together; both ends must agree on `secure`,
 * which adds the flag and the ticket length.
 */
#include "fs/rpc/rpcheader.h"

#include <cerrno>
#include <cstring>

namespace vexa::fs {

void FramePrefix::Write(uint8_t* out, bool secure) const {
  for (int shift = 24; shift >= 0; shift -= 8) *out++ = static_cast<uint8_t>(totalLen >> shift);
  if (secure) {
    *out++ = sealed;
    for (int shift = 0; shift < 24; shift += 8) *out++ = static_cast<uint8_t>(ticketLen >> shift);
  }
  *out++ = static_cast<uint8_t>(hdrLen >> 8);
  *out++ = static_cast<uint8_t>(hdrLen);
  for (int shift = 0; shift < 24; shift += 8) *out++ = static_cast<uint8_t>(msgLen >> shift);
  *out++ = hdrXor;
  *out++ = msgXor;
}

int FramePrefix::Read(const uint8_t* in, bool secure) {
  totalLen = 0;
  for (int i = 0; i < 4; ++i) totalLen = totalLen << 8 | *in++;
  sealed = false;
  ticketLen = 0;
  if (secure) {
    sealed = *in++ & 1;
    ticketLen = in[0] | in[1] << 8;  // peers leave the third byte undefined
    in += 3;
  }
  hdrLen = in[0] << 8 | in[1];
  msgLen = in[2] | in[3] << 8 | in[4] << 16;
  hdrXor = in[5];
  msgXor = in[6];

  if (totalLen > MaxTotalLen || hdrLen < MinHdrLen || hdrLen > MaxHdrLen) return E2BIG;
  // Like totalLen, this leaves out the first four bytes. In a plain frame with hdrLen 20 and
  // msgLen 100, used is 7 + 20 + 100 = 127; a totalLen of 126 is refused, as dataLen would wrap
  // around.
  const uint64_t used =
      uint64_t{static_cast<uint32_t>(Size(secure) - 4)} + ticketLen + hdrLen + msgLen;
  return used > totalLen ? E2BIG : 0;
}

uint8_t ComputeXor(const void* bytes, size_t len) {
  const uint8_t* p = static_cast<const uint8_t*>(bytes);
  uint64_t sum = 0;
  for (; len >= 8; p += 8, len -= 8) {
    uint64_t word;
    memcpy(&word, p, 8);
    sum ^= word;
  }
  // Folds the eight bytes into the lowest one. Xor ignores order, so the host's endianness doesn't
  // matter.
  sum ^= sum >> 32;
  sum ^= sum >> 16;
  sum ^= sum >> 8;
  uint8_t result = static_cast<uint8_t>(sum);
  while (len--) result ^= *p++;
  return result;
}

}  // namespace vexa::fs
