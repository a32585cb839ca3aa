/*
 * Hashes a run of bytes in words of eight, then the rest, and mixes the result once more.
 */
#include "fs/server/common/murmur.h"

#include <cstring>

namespace vexa::fs {

uint64_t MurmurHash64A(const void* key, int len, uint64_t seed) {
  constexpr uint64_t m = 0xc6a4a7935bd1e995;
  constexpr int r = 47;
  const char* p = static_cast<const char*>(key);
  uint64_t h = seed ^ (static_cast<uint64_t>(len) * m);
  for (; len >= 8; len -= 8, p += 8) {
    uint64_t k;
    memcpy(&k, p, 8);
    k *= m;
    k ^= k >> r;
    k *= m;
    h ^= k;
    h *= m;
  }
  if (len > 0) {
    uint64_t tail = 0;
    // The last 1 to 7 bytes fill the low end of a little-endian word; its other bytes stay zero.
    memcpy(&tail, p, len);
    h ^= tail;
    h *= m;
  }
  h ^= h >> r;
  h *= m;
  h ^= h >> r;
  return h;
}

}  // namespace vexa::fs
