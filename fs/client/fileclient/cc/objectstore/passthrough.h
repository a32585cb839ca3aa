// Requests whose messages the gateway builds and reads itself, and a few things more: see
// gateway.h. Servers are found, and requests repeated, by the same rules as for the library's own
// requests.
//
// A file server's status is the result of the call. For an answer from a ZUVE the result is 0, and
// the gateway finds the status in the reply.
#pragma once

#include <type_traits>

#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {

std::remove_pointer_t<decltype(GniFileClientCalls::sendRequestToBrenn)> SendRequestToBrenn;
std::remove_pointer_t<decltype(GniFileClientCalls::sendRequestToLocalService)>
    SendRequestToLocalService;
std::remove_pointer_t<decltype(GniProxyCalls::sendRequestToZuve)> SendRequestToZuve;
std::remove_pointer_t<decltype(GniProxyCalls::containerAssign)> ContainerAssign;

std::remove_pointer_t<decltype(GniFileClientCalls::getInterfaces)> GetHostInterfaces;
std::remove_pointer_t<decltype(GniFileClientCalls::getVipInterfaces)> GetHostVipInterfaces;
std::remove_pointer_t<decltype(GniFileClientCalls::setRdmaTransport)> SetRdmaTransport;
std::remove_pointer_t<decltype(GniFileClientCalls::invalClntCaches)> InvalClntCaches;

std::remove_pointer_t<decltype(GniShmemCalls::getSharedMemPages)> GetSharedMemPages;
std::remove_pointer_t<decltype(GniShmemCalls::freeSharedMemPages)> FreeSharedMemPages;
std::remove_pointer_t<decltype(GniShmemCalls::getSharedMemInfo)> GetSharedMemInfo;

}  // namespace vexa::fs
