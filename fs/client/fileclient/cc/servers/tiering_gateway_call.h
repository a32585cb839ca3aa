// Requests to tiering gateways, the servers that move and read data in the object tier. One engine
// for blocking and asynchronous callers finds the gateway of the file's volume, sends the request,
// tries again and moves to another gateway.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/fileclient/cc/servers/server_steps.h"
#include "fs/client/fileclient/cc/servers/volcache.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// ---- The rules, without I/O

struct GatewayTries {
  bool soft = false;  // give up after a few
  int count = 0;
  int notServed = 0;   // how many of them were told that the gateway doesn't serve the volume
  int64_t sentNs = 0;  // the last one: see RequestTrace
};
struct GatewayVerdict {
  bool again = false;  // send again after `delay`, to the gateway that then serves the volume
  int error = 0;       // the request's error if it ends here; 0 for success
  int64_t delayMs = 0;
};
// `rpcError` is the error of the transport; without one, `status` is the reply's.
GatewayVerdict JudgeGatewayReply(int rpcError, int status, GatewayTries* tries);

// ---- Requests

struct GatewayRequest {
  Fid fid = {};  // the gateway of its volume answers
  uint16_t procId = 0;
  const MessageLite* request = nullptr;  // credentials included
  MessageLite* reply = nullptr;
  int (*status)(const MessageLite& reply) = nullptr;

  // Buffers for the data after the reply, or a function that chooses them: see RpcCall. A request
  // for data has no time limit.
  iovec* iov = nullptr;
  int iovlen = 0;
  RpcSetupIov setupIov = nullptr;
  void* setupIovArg = nullptr;
};

// Waits. Returns 0, the reply's status, or the error when there is no reply.
int SendReqToSORNGw(VexClient& client, const GatewayRequest& request);

// The same for typed messages.
template <typename Request, typename Reply>
int SendReqToSORNGw(VexClient& client, const Fid& fid, uint16_t procId, const Request& request,
                    Reply* reply) {
  return SendReqToSORNGw(client, {.fid = fid,
                                  .procId = procId,
                                  .request = &request,
                                  .reply = reply,
                                  .status = [](const MessageLite& r) -> int {
                                    return static_cast<const Reply&>(r).status();
                                  }});
}

// The engine: one request and its tries, an operation, which waits or calls back (async/steps.h).
// The caller keeps it, and what the request points to, until the call has ended. Then it can be
// used for the next one.
class SendReqToSORNGwWA : public ServerSteps<SendReqToSORNGwWA> {
 public:
  GatewayRequest request;

 private:
  friend AsyncOp;
  void Run(int);
  void FindGateway(int);
  void GatewayFound(int err);
  void Send(int err);
  void Answered(int rpcError);

  RequestTrace Trace() const;
  GatewayVerdict Judge(int rpcError);

  GetTierWA tier_;
  RpcBinding* gateway_ = nullptr;
  GatewayTries tries_;
};

// ---- Which gateways there are

// A binding for each port, at most four; none of them is null.
std::vector<RpcBinding*> GetBindingToSornGw(const VexClient& client, const GatewayInfo& gateway);

// What the tier of a file's volume is like, if that is known. GetTierWA also asks the ZUVE.
bool TryGetVolumeTier(VexClient& client, const Fid& fid, VolumeTier* tier);

// The gateways of the servers that have a container, in the order of its replicas. Asks the ZUVE.
int GetSornGatewayInfo(VexClient& client, uint32_t cid, std::vector<GatewayInfo>* gateways);

// ---- For the process of a gateway

// Sends the gateway's requests to the ZUVE. Heartbeats are repeated every second, unlike other
// requests.
int SORNGwSendReqToZUVE(VexClient& client, ZuveRequest request);
template <typename Request, typename Reply>
int SORNGwSendReqToZUVE(VexClient& client, uint16_t procId, const Request& request, Reply* reply,
                        bool needsMaster) {
  return SORNGwSendReqToZUVE(client, {.procId = procId,
                                      .request = &request,
                                      .reply = reply,
                                      .status = &ZuveClient::StatusOf<Reply>,
                                      .rules = {.needsMaster = needsMaster}});
}

}  // namespace vexa::fs
