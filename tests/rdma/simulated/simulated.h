// Simulated RDMA devices: two shared libraries with the names and functions of the real ones.
//
// A process that loads them has the devices that SIMULATED_RDMA names, "sim0:eth0,eth1 sim1:eth2"
// for instance: two devices, with their network interfaces. Each process has a thread that serves
// the reads and writes of its registered memory, which come over local sockets; so peers have to
// share a network namespace, and need no rights on each other's memory. The devices check keys,
// ranges, access rights and queue depths as real ones do. They prove protocols and lifetimes,
// neither speed nor drivers.
//
// With the functions here a test changes what the devices of its own process do.
#pragma once

namespace vexa::sim {

// The next `times` calls of that function fail with the error, after `skip` more successful ones.
// For ibv_post_send and ibv_post_recv, each request of a chain counts.
void FailCalls(const char* function, int err, int times = 1, int skip = 0);
void FailNothing();

// Breaks all connections as if the peers had vanished.
void BreakConnections();
// While this is on, nothing arrives and requests don't end.
void HoldTraffic(bool hold);

// The number of existing objects.
struct Objects {
  int ids = 0;
  int queuePairs = 0;
  int regions = 0;
};
Objects CountObjects();

}  // namespace vexa::sim
