// Tiers of volumes: which gateway serves the data that a volume has there, and how it is laid out.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/agingmap.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct VolumeTier {
  RpcBinding* gateway = nullptr;  // belongs to the RPC layer, which never frees it
  bool isECTier = false;          // erasure coded
  uint64_t ecStripeletSize = 0;   // bytes; of such a tier only
};

// One for each client, which owns it. Any thread may call it. A volume is asked for once at a time;
// threads that need the same one wait for that answer, whatever it is.
//
// mtx_ covers the tables only, never a request.
class VolCache {
 public:
  explicit VolCache(VexClient* client) : client_(client) {}

  // All but TryGet may ask the ZUVE and wait, for up to a minute or so while it is choosing a
  // gateway: EAGAIN then. EINVAL for a volume without one.
  int Get(uint32_t volId, VolumeTier* tier);
  bool TryGet(uint32_t volId, VolumeTier* tier);
  // `failed` doesn't serve the volume any more. Asks, unless another gateway is known by now.
  int Replace(uint32_t volId, const RpcBinding* failed, VolumeTier* tier);
  // Asks the master, whatever is known.
  int Renew(uint32_t volId, VolumeTier* tier);

 private:
  struct Lookup {
    CondVar ended;
    bool hasEnded = false;
    bool patient = false;  // the thread that asks tries for as long as a hard mount does
    int err = 0;
    VolumeTier tier;
  };
  struct Patience {
    bool needsMaster;
    int tries;  // while the ZUVE is choosing
  };

  // Asks, or waits for another thread that does; without the lock meanwhile.
  int Share(uint32_t volId, const Patience& patience, VolumeTier* tier) VEXA_REQUIRES(mtx_);
  int Ask(uint32_t volId, const Patience& patience, VolumeTier* tier);

  VexClient* const client_;
  Mutex mtx_;
  AgingMap<uint32_t, VolumeTier> volumes_ VEXA_GUARDED_BY(mtx_){1023};
  std::unordered_map<uint32_t, std::shared_ptr<Lookup>> lookups_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
