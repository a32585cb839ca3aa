// The tiers of volumes: which gateway serves a volume's data there, and how the data is laid out.
#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/async/waitlist.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/agingmap.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct VolumeTier {
  RpcBinding* gateway = nullptr;  // belongs to the RPC layer, which never frees it
  bool isECTier = false;          // erasure coded
  uint64_t ecStripeletSize = 0;   // in bytes; only for such a tier
};

// Holds the tiers of volumes, not the volumes (volume_lookup.h). One for each client, which owns
// it. Any thread may call it. While a volume is being looked up, others that need it wait for the
// same answer.
//
// mtx_ guards only the tables, and is never held during a request.
class VolCache {
 public:
  explicit VolCache(VexClient* client) : client_(client) {}

  // All except TryGet may ask the ZUVE and wait. While the ZUVE is choosing a gateway, they wait
  // for up to a minute or so, and then return EAGAIN. Data can also be read without a gateway, so
  // Get may find none.
  int Get(uint32_t volId, VolumeTier* tier);
  bool TryGet(uint32_t volId, VolumeTier* tier);
  // Asks the ZUVE's master, even if the tier is known. EINVAL for a volume without a gateway.
  int Renew(uint32_t volId, VolumeTier* tier);

 private:
  friend class GetTierWA;

  struct Lookup {
    WaitList ended;
    bool hasEnded = false;
    int err = 0;
    VolumeTier tier;
  };
  // Those who give up after a few tries don't wait for those who don't.
  struct LookupId {
    uint32_t volId = 0;
    bool hard = false;
    auto operator<=>(const LookupId&) const = default;
  };

  int Ask(uint32_t volId, bool isRenewal, VolumeTier* tier);

  VexClient* const client_;
  Mutex mtx_;
  AgingMap<uint32_t, VolumeTier> volumes_ VEXA_GUARDED_BY(mtx_){1023};
  std::map<LookupId, std::shared_ptr<Lookup>> lookups_ VEXA_GUARDED_BY(mtx_);
};

// Finds a volume's tier. An operation, which waits or calls back: async/steps.h. Only the one who
// asks the ZUVE keeps a thread.
class GetTierWA : public AsyncOp<GetTierWA> {
 public:
  uint32_t volId = 0;  // 0: the volume of
  uint32_t cid = 0;    // this container
  enum : uint8_t {
    kGet,      // see VolCache
    kReplace,  // another gateway than `failed`, from the ZUVE if none is known; EINVAL without one
    kRenew,
  } what = kGet;
  const RpcBinding* failed = nullptr;
  bool soft = false;  // give up after a few tries, whatever the mount mode

  VolumeTier tier;

 private:
  friend AsyncOp;
  void Run(int);
  void Look(int err);
  void Asked(int err);
  void Await(int);
  void End(int err);
  bool IsHard();

  uint32_t volId_ = 0;
  bool isHard_ = false;
  std::shared_ptr<VolCache::Lookup> lookup_;
};

}  // namespace vexa::fs
