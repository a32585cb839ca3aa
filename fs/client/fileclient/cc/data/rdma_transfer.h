// File data by RDMA: the server writes it straight into pages of our shared segment, or fetches it
// from there. Only the first try of a request uses RDMA; all others send the data over TCP.
#pragma once

namespace vexa::fs {

class RpcBinding;
class VexClient;

// Whether the server at the other end can reach the segment.
bool IsRdmaReady(const VexClient& client, RpcBinding* binding);

// Whether this status of a server may only mean that the transfer failed: the request can succeed
// over TCP.
bool MayBeOfRdma(int status);

// To be called when a try got no answer. After a time-out the connections are made again.
void RdmaTryFailed(RpcBinding* binding, int err);

}  // namespace vexa::fs
