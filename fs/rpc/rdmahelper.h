// The functions through which the RPC layer calls the RDMA transport, which is optional. They are
// null when there is no RDMA; callers then use TCP. Their code is in rdma/helper.cc.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/common/workarea.h"

namespace vexa::fs {

class RpcConnection;
class RdmaAccessInfo;
class RdmaDumpServerInfoRequest;
class RdmaDumpServerInfoResponse;
class RdmaListEndPointRequest;
class RdmaListEndPointResponse;
class RdmaServer;
class RpcBinding;
class RpcWorkArea;

// Describes an RDMA server that accompanies a listen port.
struct rpc_rdma_attrs {
  int port_type = 0;  // RpcPortType
  bool use_srq = false;
  uint16_t rdmaPort = 0;
  uint16_t rpcPort = 0;
  int sq_depth = 0;
  int max_send_sge = 0;
  int rq_depth = 0;
  int max_recv_sge = 0;
  int credits = 0;
};

// The RDMA side of a binding.
struct RdmaEPInfo {
  uint64_t inBytes = 0;
  uint64_t outBytes = 0;
  int connected = 0;  // connections that are open
};

struct RdmaHelper {
  void (*InitRdmaServerFunc)(int iid, int serverId, uint64_t hostId, const uint32_t* ips,
                             int numIps, const rpc_rdma_attrs* attrs);
  RdmaServer* (*GetRdmaServerFunc)(int iid, int serverId);
  // Reports for the admin program, about the RDMA side of the server that `binding` belongs to.
  void (*DumpServerInfoFunc)(const RpcBinding* binding, const RdmaDumpServerInfoRequest& request,
                             RdmaDumpServerInfoResponse* response, DispatchCallback cb, void* arg,
                             RpcWorkArea* wa);
  void (*ListEndPointFunc)(const RpcBinding* binding, const RdmaListEndPointRequest& request,
                           RdmaListEndPointResponse* response, DispatchCallback cb, void* arg,
                           RpcWorkArea* wa);
  void (*RegisterMemoryFunc)(int iid, void* start, uint64_t len);
  void (*GetRdmaMemoryFunc)(int iid, void** start, uint64_t* len);
  // These four are queued. From the connection's slotNumber() they can tell whether it still has
  // the peer address for which the request was made.
  void (*AddRdmaConnectionFunc)(RpcConnection* conn);
  void (*RemoveRdmaConnectionFunc)(RpcConnection* conn);
  void (*RdmaConnectFunc)(RpcConnection* conn);
  void (*RdmaDisconnectFunc)(RpcConnection* conn);
  void (*SetRdmaAccessInfoFunc)(RpcBinding* binding, const RdmaAccessInfo* info);
  void (*GetRdmaAccessInfoFunc)(RpcBinding* binding, RdmaAccessInfo* info);
  void (*RdmaReadFunc)(RpcConnection* conn, int iovlen, const iovec* local, const iovec* remote,
                       DispatchCallback cb, void* arg);
  void (*RdmaWriteFunc)(RpcBinding* binding, int iovlen, const iovec* local, const iovec* remote,
                        DispatchCallback cb, void* arg);
  int (*IsRdmaReadyFunc)(RpcBinding* binding);
  // ENOENT when the binding has no RDMA side.
  int (*RdmaEndPointInfoFunc)(RpcBinding* binding, RdmaEPInfo* info);
  int (*PrepareRdmaIovecsFunc)(const iovec* local, int numLocal, const iovec* remote, int numRemote,
                               iovec* localOut, iovec* remoteOut, int* numOut);
  void (*OncSendRdmaReplyFunc)(void* call, const iovec* iov, int iovlen, DispatchCallback cb,
                               void* arg);
  void (*OncSendRdmaReadFunc)(void* call, const iovec* iov, int iovlen, DispatchCallback cb,
                              void* arg);
  void (*OncSendRdmaErrReplyFunc)(void* call);
  bool isRdmaLibrariesLoaded;

  uint16_t (*RdmaServerPortFunc)(const RdmaServer* server);
};

// Filled, if at all, before the first RPC server starts.
extern RdmaHelper* g_RdmaHelper;

}  // namespace vexa::fs
