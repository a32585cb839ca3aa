// The RDMA devices of an RDMA server: a slot for each local address that belongs to one of them.
#pragma once

#include <atomic>
#include <cstdint>

#include "fs/common/workarea.h"
#include "fs/rpc/rdma/verbs.h"

namespace vexa::fs {

class RdmaServer;

struct RdmaDevice {
  // Opens the slot. It stays unusable, without `pd`, when a step fails.
  void Init(RdmaServer* server, uint32_t ip, uint32_t devId);
  // For the server's memory. Any thread.
  void RegisterMemory(void* start, uint64_t len, int access);

  // Wakes the polling thread at the next completion. False when the device refuses.
  bool Arm();
  // Reserves room for this many completions, until it is added to `cqRoom` again. Leaves enough for
  // the sends of a queue pair. False when there isn't enough room.
  bool Reserve(int completions);

  bool usable() const { return pd != nullptr; }
  // The memory region; null until there is one.
  ibv_mr* memory() const { return mr.load(std::memory_order_acquire); }

  RdmaServer* rdmaServer = nullptr;
  uint32_t ip = 0;  // in host order
  uint32_t devId = 0;
  rdma_cm_id* id = nullptr;  // stays bound for ever, which keeps the device open
  ibv_context* ctx = nullptr;
  ibv_pd* pd = nullptr;
  ibv_comp_channel* ch = nullptr;
  ibv_cq* cq = nullptr;
  ibv_qp_init_attr qp_init_attr = {};
  std::atomic<ibv_mr*> mr{nullptr};

  // Only queue 28 uses this.
  int cqRoom = 0;  // room for completions, beyond those of everything that is posted
  bool armed = false;
  GlobalDispatchWA eventWA;  // tells that a completion is there
};

// Whether one of the device's network interfaces has the address.
bool RdmaDeviceHasIP(const ibv_device& device, uint32_t ip);

// Whether the interface with ip2 is that with ip1 or, by its name, a child of it.
bool CanUseSameRdmaDevice(uint32_t ip1, uint32_t ip2);

}  // namespace vexa::fs
