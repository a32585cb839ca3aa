// Ids that are unique among all processes.
#pragma once

#include <cstdint>

namespace vexa::fs {

union GUID {
  uint8_t id8[16];
  uint64_t id64[2];  // a hash of host, time and chance; a time stamp
};

void GenerateGuid(GUID* guid);
// As "XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX"; `text` takes 37 bytes.
void GenerateGuidAsString(char* text);
uint64_t GenerateUid_64();

// A bucket below 8192.
inline uint64_t GUIDHashFunc(const GUID& g) { return (g.id64[0] + g.id64[1]) & 0x1FFF; }
inline bool GUIDEquals(const GUID& a, const GUID& b) {
  return a.id64[0] == b.id64[0] && a.id64[1] == b.id64[1];
}

}  // namespace vexa::fs
