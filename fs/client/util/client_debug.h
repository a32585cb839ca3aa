// A small program (779) by which an operator's tool looks into a client process: where containers
// are, which ZUVE nodes it uses, what is under way. It works on one of the process's clients, and
// serves those who may change the process (RpcThr::MayChangeThings).
#pragma once

#include "fs/proto/programs.h"
#include "fs/rpc/rpcprogram.h"

namespace vexa::fs {

class ClientDebugProgram : public RpcProgram {
 public:
  ClientDebugProgram() : RpcProgram(ClientDebugProgramId) {}

  // On a thread that may wait: see RpcThr::ExportProgram.
  void RequestArrived(RpcBinding* binding, RpcCallContext* context, uint16_t procedureId,
                      uint32_t msgLen, const void* msg) override;
};

// Serves it on all RPC servers of the process, once.
void ExportClientDebugProgram();

}  // namespace vexa::fs
