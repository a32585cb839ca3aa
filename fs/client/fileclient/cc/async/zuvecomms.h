// The work area of an asynchronous request to the ZUVE: see ZuveClient::CallAsync.
#pragma once

#include "fs/client/fileclient/cc/zuve_client.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {

// Its steps run on two queues: 4 for requests that need the master, 5 for the others.
struct ZuveCallWA {
  WADebugInfo dbgInfo;
  GlobalDispatchWA globWA;
  ZuveClient* zuve = nullptr;
  ZuveRequest request;
  ZuveTries tries;
  ZuveVerdict verdict;
  RpcBinding* binding = nullptr;  // of the current try
  RpcWorkArea rpcWA;
  int qid = 0;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;
};

}  // namespace vexa::fs
