// The program by which operators change the trace of this process while it runs, and read what is
// in the buffer. It serves users who may change the process (RpcThr::MayChangeThings), on the
// dispatch threads: RpcThr::ExportProgram(new GTraceProgram).
#pragma once

#include "fs/proto/programs.h"
#include "fs/rpc/rpcprogram.h"

namespace vexa::fs {

class GTraceProgram : public RpcProgram {
 public:
  GTraceProgram() : RpcProgram(GTraceProgramId) {}

  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedureId,
                      uint32_t msgLen, const void* msg) override;
  void JniRequestArrived(void*, RpcBinding* binding, RpcCallContext* context, uint16_t procedureId,
                         uint32_t msgLen, const void* msg) override {
    RequestArrived(binding, context, procedureId, msgLen, msg);
  }
};

}  // namespace vexa::fs
