// The thread that waits for the RDMA libraries: for events of connections, and for completions
// while they aren't polled. It uses no processor time while nothing happens, and hands all work to
// queue 28.
#pragma once

namespace vexa::fs {

class RdmaServer;
struct RdmaDevice;

// Starts it, once for each instance. False when the system refuses.
bool StartRdmaListener(int iid);

// From now on, the thread also waits for this server's events.
bool WatchRdmaEvents(RdmaServer* server);
bool WatchRdmaCompletions(RdmaDevice* device);

}  // namespace vexa::fs
