/*
 * Decides whether a request may try RDMA and which failures deserve another try over TCP, and has
 * the binding renew its connections after a time-out; other errors leave them alone.
 */
#include "fs/client/fileclient/cc/data/rdma_transfer.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/rpc/rdmahelper.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

bool IsRdmaReady(const VexClient& client, RpcBinding* binding) {
  // The helper's function pointer can be null, so it is tested before the call.
  return g_RdmaHelper->IsRdmaReadyFunc &&
         client.supportRdmaTransport.load(std::memory_order_relaxed) &&
         g_RdmaHelper->IsRdmaReadyFunc(binding) > 0;
}

bool MayBeOfRdma(int status) {
  switch (status) {
    case EPERM:
    case EIO:
    case EAGAIN:
    case ENOMEM:
    case EINVAL:
    case EOPNOTSUPP:
    case ENOTCONN:
    case ESTALE:
      return true;
    default:
      return false;
  }
}

void RdmaTryFailed(RpcBinding* binding, int err) {
  if (err == ETIMEDOUT) binding->RefreshRdmaConnections();
}

}  // namespace vexa::fs
