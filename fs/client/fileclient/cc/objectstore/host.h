// What the calls of the object-store gateway (gateway.h) share: its handles, and how its process
// becomes a gateway.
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

// ---- Handles, as the gateway got them

inline VexClient* ClientOf(uint64_t fs) { return reinterpret_cast<VexClient*>(fs); }
inline InodePlus* StreamOf(uint64_t fh) { return reinterpret_cast<InodePlus*>(fh); }
inline uint64_t HandleOf(const void* object) { return reinterpret_cast<uint64_t>(object); }

// ---- Values. The gateway's types are outside of the namespace

inline Fid FidOf(const ::Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }
inline IpAddr IpOf(const ::IpAddr& ip) { return std::bit_cast<IpAddr>(ip); }
inline ::Fid HostFidOf(const Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }

// Programs and procedures are sent as 16 bits.
constexpr bool IsRpcNumber(int number) { return number >= 0 && number <= UINT16_MAX; }

// The text up to a zero byte, if there is one. Empty for a null pointer or a negative length.
std::string TextOf(const void* bytes, int64_t length);

// The user for whom a call acts; null: the client itself. False for too many groups.
bool UserOf(const Creds* creds, IdentityRef* user);

// ---- Calls

int fsAsyncInit(int numPoolThreads);
// Connects to the cluster. With `isZelk`, the process becomes a gateway.
void GetFileSystem(const char* clusterName, bool isZelk, uint64_t* fs, CallbackFunc* cb,
                   void* cbarg);

// Connects to the cluster that a path names, or to the default one. `rest` is the path there. Null
// with an errno; EINVAL when the path isn't absolute.
VexClient* GetClientFromPath(const char* uri, std::string* rest, int* err);

}  // namespace vexa::fs
