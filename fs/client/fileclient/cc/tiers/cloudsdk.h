// The platform's cloud SDK, a library of its own that knows where the objects of an erasure-coded
// tier lie.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// What the SDK fills, in its own layout.
struct VcdLocFrag {
  Fid fid;  // the tier's file
  uint64_t off;
  int32_t len;
  uint64_t cookie;
};
struct VcdLoc {
  VcdLocFrag frags[2];
  uint8_t numFrags;
  bool isCorrupted;
};
static_assert(sizeof(VcdLocFrag) == 40 && sizeof(VcdLoc) == 88);

// Its functions. Any thread may call them.
struct CloudSdk {
  // For one volume, whose `client` outlives it; null when that fails. Widths are numbers of
  // columns.
  void* (*createECClient)(uint64_t volId, bool wireSecurity, uint8_t dataWidth, uint8_t parityWidth,
                          uint8_t localParityWidth, uint32_t stripeDepth, uint32_t cgInfoCacheSize,
                          uint32_t cgBindingCacheSize, VexClient* client) = nullptr;
  void (*deleteECClient)(void* ecClient) = nullptr;
  // `loc` comes zeroed. 0 on success.
  int (*getECObjectLocationInfo)(void* ecClient, const char* objKey, uint32_t offset,
                                 uint32_t length, VcdLoc* loc) = nullptr;
};

// False when the library or one of its functions is missing. It stays loaded.
bool LoadCloudSdk(const std::string& path, CloudSdk* sdk);

// The installed one, loaded by the first call; null, from then on, when it can't be had.
const CloudSdk* InitForVcdReads();

}  // namespace vexa::fs
