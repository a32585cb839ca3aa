// Stands in for the admin program until that is there. Weak: the real function wins.
#pragma once

#include "fs/rpc/rpcserver.h"

namespace vexa::fs {

[[gnu::weak]] std::unique_ptr<RpcProgram> NewRpcAdminServer(RpcServer&) {
  return std::make_unique<RpcProgram>(RpcAdminServerProgramId);
}

}  // namespace vexa::fs
