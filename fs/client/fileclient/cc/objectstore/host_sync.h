// The gateway's calls that store an object: see gateway.h. The object is written to a file without
// a name, which is removed by itself unless a sync confirms it.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::createDanglingFid)> CreateDanglingFid;
std::remove_pointer_t<decltype(GniFileClientCalls::syncFileAndConfirm)> SyncHostFile;
std::remove_pointer_t<decltype(GniFileClientCalls::deleteFid)> DeleteDanglingFid;
// Turns other files into the chunks of an open one, beginning with the last chunk. If it fails, the
// chunks imported so far stay. The code is in import_chunks.cc.
std::remove_pointer_t<decltype(GniFileClientCalls::importFileChunks)> ImportFileChunks;

}  // namespace vexa::fs
