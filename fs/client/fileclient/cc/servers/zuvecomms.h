// The work area of an asynchronous request to the ZUVE: see ZuveClient::CallAsync.
#pragma once

#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/workarea.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {

// Its steps run on the queue of the thread that started the request; a renewal of the list of
// nodes, which takes long, on a worker.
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

 private:
  friend class ZuveClient;

  static void RereadList(void* arg, int err);  // on a worker
  static void Send(void* arg, int err);
  static void Replied(void* arg, int rpcError);
  static void RefreshList(void* arg, int err);  // on a worker
  static void Moved(void* arg, int newNodes);
  void GoOn();
};

}  // namespace vexa::fs
