// The gateway's requests for rows. What it sends belongs to the library from then on, also when it
// is refused; a scanner stays the gateway's. Each request completes once, through the first place
// of its table, and rows are lent for the time of that call.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::db {

// The gateway has handles as numbers.
inline void* Handle(uint64_t number) { return reinterpret_cast<void*>(number); }

std::remove_pointer_t<decltype(GniVdbCalls::vdbPutSend)> VdbMutationSend, VdbGetSend,
    VdbMultiGetSend;
std::remove_pointer_t<decltype(GniVdbCalls::vdbScannerNext)> VdbScannerNext;
std::remove_pointer_t<decltype(GniVdbMsiCalls::vdbMsiPutSend)> VdbMsiPutSend;

}  // namespace vexa::db
