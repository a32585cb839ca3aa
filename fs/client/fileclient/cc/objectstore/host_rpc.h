// The gateway's own remote calls, its tickets and its statistics: see gateway.h.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniRpcCalls::initSecurity)> InitSecurity;
std::remove_pointer_t<decltype(GniRpcCalls::initRpcServer)> InitRpcServer;
std::remove_pointer_t<decltype(GniRpcCalls::getBinding)> GetBinding;
std::remove_pointer_t<decltype(GniRpcCalls::sendRequest)> SendRequest;
std::remove_pointer_t<decltype(GniRpcCalls::sendReply)> SendReply;
std::remove_pointer_t<decltype(GniZELKStatsCalls::initZELKStats)> InitZELKStats;

}  // namespace vexa::fs
