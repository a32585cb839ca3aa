// The program by which operators look into a running process. Its procedures are not there yet:
// calls are refused.

#include "fs/rpc/rpcserver.h"

namespace vexa::fs {

std::unique_ptr<RpcProgram> NewRpcAdminServer(RpcServer&) {
  return std::make_unique<RpcProgram>(RpcAdminServerProgramId);
}

}  // namespace vexa::fs
