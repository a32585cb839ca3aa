// What the calls of the object-store gateway (gateway.h) share: its handles, and how its process
// becomes one.
#pragma once

#include <bit>
#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/objectstore/gateway.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/fid.h"
#include "fs/common/ipaddr.h"

namespace vexa::fs {

// ---- Handles, as they were given out

inline VexClient* ClientOf(uint64_t fs) { return reinterpret_cast<VexClient*>(fs); }
inline InodePlus* StreamOf(uint64_t fh) { return reinterpret_cast<InodePlus*>(fh); }
inline uint64_t HandleOf(const void* object) { return reinterpret_cast<uint64_t>(object); }

// ---- Values. The gateway's types stand outside of the namespace

inline Fid FidOf(const ::Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }
inline IpAddr IpOf(const ::IpAddr& ip) { return std::bit_cast<IpAddr>(ip); }
inline ::Fid HostFidOf(const Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }

// Programs and procedures have 16 bits on their way.
constexpr bool IsRpcNumber(int number) { return number >= 0 && number <= UINT16_MAX; }

// Up to a zero byte, if there is one. Empty for a null pointer, or a length below 0.
std::string TextOf(const void* bytes, int64_t length);

// For whom a call acts; null: the client itself. False for more groups than there can be.
bool UserOf(const Creds* creds, IdentityRef* user);

// ---- Calls

int fsAsyncInit(int numPoolThreads);
void GetFileSystem(const char* clusterName, bool isZelk, uint64_t* fs, CallbackFunc* cb,
                   void* cbarg);

// Connects to the cluster that a path names, or to the default one. `rest` is the path there. Null
// with an errno: EINVAL for one that isn't absolute.
VexClient* GetClientFromPath(const char* uri, std::string* rest, int* err);

}  // namespace vexa::fs
