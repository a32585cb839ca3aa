/*
 * Makes 128-bit ids from a hash of MAC address, wall time and a random number, followed by a time
 * stamp. The string form and the 64-bit id both come from GenerateGuid; the latter is the hash
 * alone.
 */
#include "fs/common/guid.h"

#include <sys/random.h>

#include <cstdio>
#include <cstring>

#include "fs/common/clock.h"
#include "fs/common/hashtable.h"
#include "fs/common/util.h"
#include "fs/server/common/murmur.h"

namespace vexa::fs {

void GenerateGuid(GUID* guid) {
  // Packed, so that the hash covers exactly 30 bytes and no padding with undefined content.
  struct [[gnu::packed]] {
    uint8_t mac[6] = {};
    uint64_t seconds;
    uint64_t micros;
    uint64_t chance = 0;
  } seed;
  uint64_t now = static_cast<uint64_t>(clk::WallUs());
  GetOneMacAddress(seed.mac);
  seed.seconds = now / 1000000;
  seed.micros = now % 1000000;
  // Not from rand(): processes that never seed it would all draw the same.
  uint64_t chance = 0;
  // Doesn't wait for randomness: if there is none yet, chance stays 0.
  if (getrandom(&chance, sizeof chance, GRND_NONBLOCK) > 0) seed.chance = chance;
  guid->id64[0] = MurmurHash64A(&seed, sizeof seed, kHashSeed);
  now = static_cast<uint64_t>(clk::WallUs());
  // Microseconds are below 2^20 and so fit under the seconds, which start at bit 24.
  guid->id64[1] = now / 1000000 << 24 | now % 1000000;
}

void GenerateGuidAsString(char* text) {
  GUID guid;
  GenerateGuid(&guid);
  for (int i = 0; i < 16; ++i) {
    const bool dash = i == 4 || i == 6 || i == 8 || i == 10;
    text += sprintf(text, "%s%02X", dash ? "-" : "", guid.id8[i]);
  }
}

uint64_t GenerateUid_64() {
  GUID guid;
  GenerateGuid(&guid);
  return guid.id64[0];
}

}  // namespace vexa::fs
