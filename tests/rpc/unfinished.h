// Stands in for parts of the RPC layer that are being written, so that the finished ones can be
// tested. Weak: the real functions win. To be deleted with the last of them.
#pragma once

#include <unistd.h>

#include "fs/rpc/rpcserver.h"

#define VEXA_UNFINISHED [[gnu::weak]]

namespace vexa::fs {

struct NoProgram : RpcProgram {
  using RpcProgram::RpcProgram;
};
VEXA_UNFINISHED std::unique_ptr<RpcProgram> NewRpcAdminServer(RpcServer&) {
  return std::make_unique<NoProgram>(RpcAdminServerProgramId);
}
VEXA_UNFINISHED std::unique_ptr<RpcProgram> NewSecureServer(RpcServer&) {
  return std::make_unique<NoProgram>(SecureServerProgramId);
}
VEXA_UNFINISHED void FrameReaderDeleter::operator()(FrameReader*) const {}
// Nothing that strangers send is a frame.
VEXA_UNFINISHED void RpcServer::DataArrived(RpcSocket* socket) {
  char byte;
  if (read(socket->fd, &byte, 1) >= 0) RemoveSocket(socket);
}
VEXA_UNFINISHED void RpcBinding::CloseAllConnections(int) {}
VEXA_UNFINISHED void RpcBinding::ConsumeStaleOrFreeContext(RpcCallContext* context) {
  context->Free();
}
VEXA_UNFINISHED const Key* RpcBinding::ReplyKey(const RpcCallContext&) const { return nullptr; }
VEXA_UNFINISHED void RpcBinding::XmitOnAnyConnection(RpcWorkArea*, bool) {}
VEXA_UNFINISHED void RpcBindingInstance::CallAllCBs(RpcWorkArea*, int) {}
VEXA_UNFINISHED bool RpcBindingInstance::SendQueued() { return false; }
VEXA_UNFINISHED void RpcBindingInstance::StartCallTimer() {}
VEXA_UNFINISHED void RpcConnection::NotifyConnected() {}
VEXA_UNFINISHED void RpcConnection::NotifyReadyToWrite() {}
VEXA_UNFINISHED void StartKeepalive(int) {}

}  // namespace vexa::fs
