/*
 * Converts frame prefixes between bytes and FramePrefix and computes the one-byte check. Parse()
 * derives the data's length from the total and refuses lengths that contradict each other, so that
 * callers can cut up a frame by them; Write() is its inverse.
 */
#include "tests/cluster/wire/frame.h"

#include <cstring>

namespace vexa::cluster {
namespace {

// The bytes 01 02 03 give 0x010203 here and 0x030201 in Little3().
uint32_t Big(const uint8_t* p, int bytes) {
  uint32_t value = 0;
  for (int i = 0; i < bytes; ++i) value = value << 8 | p[i];
  return value;
}

uint32_t Little3(const uint8_t* p) { return p[0] | p[1] << 8 | p[2] << 16; }

void PutBig(uint8_t* p, int bytes, uint32_t value) {
  for (int i = bytes; i-- > 0; value >>= 8) p[i] = static_cast<uint8_t>(value);
}

void PutLittle3(uint8_t* p, uint32_t value) {
  for (int i = 0; i < 3; ++i, value >>= 8) p[i] = static_cast<uint8_t>(value);
}

}  // namespace

const char* FramePrefix::Parse(const uint8_t* bytes, bool secure) {
  const uint32_t total = Big(bytes, 4);
  const uint8_t* p = bytes + 4;
  sealed = false;
  ticketLen = 0;
  if (secure) {
    if (p[0] > 1) return "sealed flag is neither 0 nor 1";
    sealed = p[0] == 1;
    ticketLen = Little3(p + 1);
    p += 4;
  }
  headerLen = Big(p, 2);
  bodyLen = Little3(p + 2);
  headerXor = p[5];
  bodyXor = p[6];
  if (total > kMaxTotal) return "frame length is too large";
  if (headerLen < 10 || headerLen > 512) return "header length is not within 10 to 512";
  if (!sealed && ticketLen != 0) return "a ticket in a clear frame";
  if (sealed && (headerXor != 0 || headerLen <= 32)) return "sealed header has a check or no seal";
  // The total doesn't count its own 4 bytes. In a plain frame with a header of 20 and a body of
  // 30, the known parts are 11 - 4 + 50 = 57; a total of 157 leaves 100 bytes of data.
  const uint64_t known = Size(secure) - 4 + uint64_t{ticketLen} + headerLen + bodyLen;
  if (total < known) return "frame length is less than its parts";
  dataLen = static_cast<uint32_t>(total - known);
  return nullptr;
}

void FramePrefix::Write(uint8_t* bytes, bool secure) const {
  PutBig(bytes, 4, static_cast<uint32_t>(FrameSize(secure) - 4));
  uint8_t* p = bytes + 4;
  if (secure) {
    p[0] = sealed;
    PutLittle3(p + 1, ticketLen);
    p += 4;
  }
  PutBig(p, 2, headerLen);
  PutLittle3(p + 2, bodyLen);
  p[5] = headerXor;
  p[6] = bodyXor;
}

uint8_t Xor(std::string_view bytes) {
  uint64_t wide = 0;
  const char* p = bytes.data();
  size_t left = bytes.size();
  for (; left >= 8; left -= 8, p += 8) {
    uint64_t word;
    memcpy(&word, p, 8);
    wide ^= word;
  }
  // Folds eight bytes into one by shifts of 32, 16 and 8. XOR ignores order, so the machine's byte
  // order doesn't matter.
  for (int shift = 32; shift >= 8; shift /= 2) wide ^= wide >> shift;
  auto result = static_cast<uint8_t>(wide);
  for (; left > 0; --left, ++p) result ^= static_cast<uint8_t>(*p);
  return result;
}

}  // namespace vexa::cluster
