// The program by which operators look into a running process. Its procedures are not there yet:
// calls are refused.
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

class RpcAdminServer : public RpcProgram {
 public:
  RpcAdminServer() : RpcProgram(RpcAdminServerProgramId) {}

  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t, uint32_t,
                      const void*) override {
    binding->RejectCall(context);
  }
};

}  // namespace

std::unique_ptr<RpcProgram> NewRpcAdminServer(RpcServer&) {
  return std::make_unique<RpcAdminServer>();
}

}  // namespace vexa::fs
