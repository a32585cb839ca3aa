// The thread that waits for the RDMA libraries: for events of connections, and for completions
// while nobody polls. It takes no time while nothing happens, and hands all work to queue 28.
#pragma once

namespace vexa::fs {

class RdmaServer;
struct RdmaDevice;

// One for each instance. False when the system refuses.
bool StartRdmaListener(int iid);

// From now on it looks after them.
bool WatchRdmaEvents(RdmaServer* server);
bool WatchRdmaCompletions(RdmaDevice* device);

}  // namespace vexa::fs
