// The gateway's calls that find open files, attributes, chunks and paths by ids and paths. See
// gateway.h.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::openFid)> OpenHostFid;
std::remove_pointer_t<decltype(GniFileClientCalls::statFid)> FidStat;
std::remove_pointer_t<decltype(GniFileClientCalls::statFile)> FileStat;
std::remove_pointer_t<decltype(GniFileClientCalls::getPathFromFid)> GetHostPathFromFid;
std::remove_pointer_t<decltype(GniFileClientCalls::pathWalk)> WalkHostPath;
std::remove_pointer_t<decltype(GniFileClientCalls::adviseFid)> AdviseFid;
std::remove_pointer_t<decltype(GniFileClientCalls::fetchFids)> FetchFids;

}  // namespace vexa::fs
