// The gateway's calls for open files: see gateway.h. Calls for the same file begin in the order in
// which they were made, so a close comes after earlier reads and writes.
//
// The page of a write without waiting only stays with the caller if the write returns EINVAL.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::fileOpen)> OpenFile;
std::remove_pointer_t<decltype(GniFileClientCalls::fileClose)> CloseFile;
std::remove_pointer_t<decltype(GniFileClientCalls::fileRead)> ReadFile;
std::remove_pointer_t<decltype(GniFileClientCalls::fileWrite)> WriteFile;

}  // namespace vexa::fs
