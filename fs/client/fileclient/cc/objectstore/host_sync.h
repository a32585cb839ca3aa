// The gateway's calls that keep an object, as gateway.h tells of them: it is written to a file
// without a name, which goes by itself unless its sync confirms it.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::createDanglingFid)> CreateDanglingFid;
std::remove_pointer_t<decltype(GniFileClientCalls::syncFileAndConfirm)> SyncHostFile;
std::remove_pointer_t<decltype(GniFileClientCalls::deleteFid)> DeleteDanglingFid;
// Makes files of their own the chunks of an open one, the last one first. What an import that fails
// has done stays.
std::remove_pointer_t<decltype(GniFileClientCalls::importFileChunks)> ImportFileChunks;

}  // namespace vexa::fs
