// The gateway's calls for open files, as gateway.h tells of them. Those for one file begin in the
// order in which they were made, so that a close follows on reads and writes that were.
//
// The page of a write that isn't waited for stays with the caller only if he gets EINVAL.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::fileOpen)> OpenFile;
std::remove_pointer_t<decltype(GniFileClientCalls::fileClose)> CloseFile;
std::remove_pointer_t<decltype(GniFileClientCalls::fileRead)> ReadFile;
std::remove_pointer_t<decltype(GniFileClientCalls::fileWrite)> WriteFile;

}  // namespace vexa::fs
