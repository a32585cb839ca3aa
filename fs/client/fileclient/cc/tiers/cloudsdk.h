// The platform's cloud SDK is a library of its own. It knows where the objects of an erasure-coded
// tier are.
#pragma once

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// Filled by the SDK, in its own layout.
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

// The SDK's functions. Any thread may call them.
struct CloudSdk {
  // Makes a client for one volume; `client` must outlive it. Null when that fails. Widths are
  // numbers of columns.
  void* (*createECClient)(uint64_t volId, bool wireSecurity, uint8_t dataWidth, uint8_t parityWidth,
                          uint8_t localParityWidth, uint32_t stripeDepth, uint32_t cgInfoCacheSize,
                          uint32_t cgBindingCacheSize, VexClient* client) = nullptr;
  void (*deleteECClient)(void* ecClient) = nullptr;
  // `loc` must be zeroed. Returns 0 on success.
  int (*getECObjectLocationInfo)(void* ecClient, const char* objKey, uint32_t offset,
                                 uint32_t length, VcdLoc* loc) = nullptr;
};

// False when the library or one of its functions is missing. It stays loaded.
bool LoadCloudSdk(const std::string& path, CloudSdk* sdk);

// The installed SDK, loaded by the first call. Null if that fails, and then for good.
const CloudSdk* InitForVcdReads();

}  // namespace vexa::fs
