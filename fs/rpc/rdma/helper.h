// What the RPC layer can ask of the RDMA transport; InitRdmaHelper puts these functions into the
// table of rdmahelper.h, which describes them.
#pragma once

#include "fs/rpc/rdmahelper.h"

namespace vexa::fs {

// Binds the transport when the environment asks for it (VEXA_RDMA_SUPPORT) and the libraries are
// there. Call it before the first RPC server starts; further calls do no harm.
void InitRdmaHelper(bool useStdErrForTrace);

class RdmaServerHelper {
 public:
  static void InitRdmaServer(int iid, int serverId, uint64_t hostId, const uint32_t* ips,
                             int numIps, const rpc_rdma_attrs* attrs);
  static RdmaServer* GetRdmaServer(int iid, int serverId);
  static uint16_t RdmaServerPort(const RdmaServer* server);

  // ---- reports.cc
  static void DumpServerInfo(const RpcBinding* binding, const RdmaDumpServerInfoRequest& request,
                             RdmaDumpServerInfoResponse* response, DispatchCallback cb, void* arg,
                             RpcWorkArea* wa);
  static void ListEndPoint(const RpcBinding* binding, const RdmaListEndPointRequest& request,
                           RdmaListEndPointResponse* response, DispatchCallback cb, void* arg,
                           RpcWorkArea* wa);

  // Of a binding's connections
  static void AddRdmaConnection(RpcConnection* conn);
  static void RemoveRdmaConnection(RpcConnection* conn);
  static void RdmaConnect(RpcConnection* conn);
  static void RdmaDisconnect(RpcConnection* conn);
  static void SetRdmaAccessInfo(RpcBinding* binding, const RdmaAccessInfo* info);
  static void GetRdmaAccessInfo(RpcBinding* binding, RdmaAccessInfo* info);
  static int IsRdmaReady(RpcBinding* binding);
  static int RdmaEndPointInfo(RpcBinding* binding, RdmaEPInfo* info);

  // ---- transfer.cc
  static void RdmaRead(RpcConnection* conn, int iovlen, const iovec* local, const iovec* remote,
                       DispatchCallback cb, void* arg);
  static void RdmaWrite(RpcBinding* binding, int iovlen, const iovec* local, const iovec* remote,
                        DispatchCallback cb, void* arg);
  static int PrepareRdmaIovecs(const iovec* local, int numLocal, const iovec* remote, int numRemote,
                               iovec* localOut, iovec* remoteOut, int* numOut);

  // ---- onc_reply.cc
  static void OncSendRdmaRead(void* call, const iovec* iov, int iovlen, DispatchCallback cb,
                              void* arg);
  static void OncSendRdmaReply(void* call, const iovec* iov, int iovlen, DispatchCallback cb,
                               void* arg);
  static void OncSendRdmaErrReply(void* call);
};

}  // namespace vexa::fs
