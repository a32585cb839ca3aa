// The gateway's requests for rows. Whatever the gateway sends belongs to the library from then on,
// even if the request is refused; only scanners still belong to the gateway. Each request completes
// once, by the first function in its table. The rows are only valid during that call.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::db {

// The gateway holds handles as numbers.
inline void* Handle(uint64_t number) { return reinterpret_cast<void*>(number); }

std::remove_pointer_t<decltype(GniVdbCalls::vdbPutSend)> VdbMutationSend, VdbGetSend,
    VdbMultiGetSend;
std::remove_pointer_t<decltype(GniVdbCalls::vdbScannerNext)> VdbScannerNext;
std::remove_pointer_t<decltype(GniVdbMsiCalls::vdbMsiPutSend)> VdbMsiPutSend;

}  // namespace vexa::db
