// The tiers of volumes: which gateway serves a volume's data there, and how the data is laid out.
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
  uint64_t ecStripeletSize = 0;   // in bytes; only for such a tier
};

// One for each client, which owns it. Any thread may call it. While a volume is being looked up,
// other threads that need it wait for the same answer.
//
// mtx_ guards only the tables, and is never held during a request.
class VolCache {
 public:
  explicit VolCache(VexClient* client) : client_(client) {}

  // All except TryGet may ask the ZUVE and wait. While the ZUVE is choosing a gateway, they wait
  // for up to a minute or so, and then return EAGAIN. EINVAL for a volume without a tier.
  int Get(uint32_t volId, VolumeTier* tier);
  bool TryGet(uint32_t volId, VolumeTier* tier);
  // Call it when `failed` doesn't serve the volume any more. Asks the ZUVE, unless another gateway
  // is known by now.
  int Replace(uint32_t volId, const RpcBinding* failed, VolumeTier* tier);
  // Asks the ZUVE's master, even if the tier is known.
  int Renew(uint32_t volId, VolumeTier* tier);

 private:
  struct Lookup {
    CondVar ended;
    bool hasEnded = false;
    bool patient = false;  // the thread that asks tries as long as on a hard mount
    int err = 0;
    VolumeTier tier;
  };
  struct Patience {
    bool needsMaster;
    int tries;  // while the ZUVE is choosing
  };

  // Asks, or waits for another thread that does. Releases the lock meanwhile.
  int Share(uint32_t volId, const Patience& patience, VolumeTier* tier) VEXA_REQUIRES(mtx_);
  int Ask(uint32_t volId, const Patience& patience, VolumeTier* tier);

  VexClient* const client_;
  Mutex mtx_;
  AgingMap<uint32_t, VolumeTier> volumes_ VEXA_GUARDED_BY(mtx_){1023};
  std::unordered_map<uint32_t, std::shared_ptr<Lookup>> lookups_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
