// The gateway's requests that it makes and reads itself, and what it needs besides, as gateway.h
// tells of them. Servers are found, and asked again, by the rules for the library's own requests.
//
// A file server's status is the result of the call. Of what a ZUVE answers, the result is 0: the
// gateway finds the status in the reply.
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
