// File data by RDMA: the server puts it right into pages of our shared segment, or fetches it from
// there. Only the first try of a request goes this way, and everybody else's data over TCP.
#pragma once

namespace vexa::fs {

class RpcBinding;
class VexClient;

// Whether the server behind the binding reaches the segment.
bool IsRdmaReady(const VexClient& client, RpcBinding* binding);

// Whether a server's status may only tell that the transfer failed: over TCP the request can work.
bool MayBeOfRdma(int status);

// A try got no answer. After a time-out the connections are made anew.
void RdmaTryFailed(RpcBinding* binding, int err);

}  // namespace vexa::fs
