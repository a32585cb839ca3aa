/*
 * Answers from a table of tiers or asks the ZUVE, with one request shared by callers who need the
 * same volume. Get and Renew block on a GetTierWA. Its Run turns a container into a volume, and
 * Look takes the tier from the table, joins a running Lookup or starts one. The starter goes
 * through Asked, which publishes the answer and wakes the others in Await. Both paths meet in End,
 * which may start again at Look.
 */
#include "fs/client/fileclient/cc/servers/volcache.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

// A miss leaves *tier as it was.
bool VolCache::TryGet(uint32_t volId, VolumeTier* tier) {
  MutexLock lock(mtx_);
  const VolumeTier* const known = volumes_.FindAndRenew(volId);
  if (known) *tier = *known;
  return known;
}

// Writes *tier on failure too: Run has emptied it, and Ask fills it only once nothing can fail any
// more.
int VolCache::Get(uint32_t volId, VolumeTier* tier) {
  GetTierWA get;
  get.volId = volId;
  const int err = get.Wait(*client_);
  *tier = get.tier;
  return err;
}

int VolCache::Renew(uint32_t volId, VolumeTier* tier) {
  GetTierWA get;
  get.volId = volId;
  get.what = GetTierWA::kRenew;
  const int err = get.Wait(*client_);
  *tier = get.tier;
  return err;
}

// Blocks its thread between tries. Only EAGAIN is repeated: four tries make three pauses, 30 s in
// all, and the eight of a renewal make seven, 70 s.
int VolCache::Ask(uint32_t volId, bool isRenewal, VolumeTier* tier) {
  constexpr int64_t kPauseMs = 10'000;
  const int maxTries = isRenewal ? 8 : 4;
  zuve::VolumeTierGatewayRequest request;
  zuve::VolumeTierGatewayResponse reply;
  request.set_volumeid(static_cast<int32_t>(volId));
  request.set_needectierprops(true);
  request.set_iptype(IPTypeOf(client_->clientClass()));
  for (int tries = 1;; ++tries) {
    const int err = client_->zuve().Call(zuve::VolumeTierGatewayProc, request, &reply,
                                         {.needsMaster = isRenewal, .tellWhy = true});
    if (err == 0) break;
    if (err != EAGAIN || tries == maxTries) {
      TRACE(Client, ERROR, "Error %d in getting volid %u to sorngateway mapping", err, volId);
      return err;
    }
    TRACE(Client, ERROR, "Got Eagain from zuve for vol %u, next try in %ld s", volId,
          kPauseMs / 1000);
    clk::SleepMs(kPauseMs);
  }
  if (static_cast<uint32_t>(reply.volumeid()) != volId) {
    TRACE(Client, ERROR, "Cannot determine gateway for volume %u", volId);
    return EINVAL;
  }
  const std::vector<RpcBinding*> gateways = GetBindingToSornGw(*client_, reply.gatewayinfo());
  // Having no gateway is no error here; End decides by `what` whether the caller can use such a
  // tier.
  tier->gateway = gateways.empty() ? nullptr : gateways[0];
  tier->isECTier = reply.isectier();
  // From megabytes to bytes: 4 becomes 4,194,304.
  tier->ecStripeletSize = reply.isectier() ? reply.ecstripedepthmb() << 20 : 0;
  return 0;
}

// ---- The operation

bool GetTierWA::IsHard() { return !soft && client().mountMode().IsHard(); }

void GetTierWA::Run(int) {
  tier = {};
  volId_ = volId ? volId : static_cast<uint32_t>(client().cidCache().TryGetVolIdForCid(cid));
  if (volId_) return Look(0);
  DoWaiting<&GetTierWA::Look>([this] {
    const SoftTries tries(soft);
    int err = 0;
    volId_ = static_cast<uint32_t>(client().cidCache().GetVolIdForCid(cid, &err));
    return err;
  });
}

void GetTierWA::Look(int err) {
  if (err) return Complete(err);
  VolCache& cache = client().tiers();
  MutexLock lock(cache.mtx_);
  const VolumeTier* const known = what == kRenew ? nullptr : cache.volumes_.FindAndRenew(volId_);
  // For kReplace, a known gateway other than `failed` will do. If A failed and the table already
  // has B, B is returned without a request.
  if (known && (what == kGet || (known->gateway && known->gateway != failed))) {
    tier = *known;
    lock.Unlock();
    return Complete(0);
  }
  // Kept in a member because Asked must erase the same key, even if the mount mode changes during
  // the request.
  isHard_ = IsHard();
  const auto [slot, isFirst] = cache.lookups_.try_emplace({volId_, isHard_});
  if (isFirst) slot->second = std::make_shared<VolCache::Lookup>();
  lookup_ = slot->second;
  // Joins the list under mtx_. Asked sets hasEnded and wakes under it too, so the end can't slip
  // in between.
  if (!isFirst) return DoWaitIn<&GetTierWA::Await>(&lookup_->ended, cache.mtx_);
  lock.Unlock();
  DoWaiting<&GetTierWA::Asked>([this] {
    const SoftTries tries(soft);
    return client().tiers().Ask(volId_, what == kRenew, &tier);
  });
}

void GetTierWA::Asked(int err) {
  VolCache& cache = client().tiers();
  {
    MutexLock lock(cache.mtx_);
    // A volume without a tier may get one.
    if (!err && (tier.gateway || tier.isECTier)) cache.volumes_.Put(volId_, tier);
    lookup_->err = err;
    lookup_->tier = tier;
    lookup_->hasEnded = true;
    // In the same critical section as the Put, so a newcomer finds the lookup or its stored tier.
    // Those who wait keep the Lookup alive through their shared_ptr.
    cache.lookups_.erase({volId_, isHard_});
    lookup_->ended.WakeAll();
  }
  End(err);
}

void GetTierWA::Await(int) {
  VolCache& cache = client().tiers();
  MutexLock lock(cache.mtx_);
  if (!lookup_->hasEnded) return DoWaitIn<&GetTierWA::Await>(&lookup_->ended, cache.mtx_);
  tier = lookup_->tier;
  const int err = lookup_->err;
  lock.Unlock();
  End(err);
}

void GetTierWA::End(int err) {
  lookup_ = nullptr;
  // The mount has become hard meanwhile.
  if (err && !isHard_ && IsHard()) return Look(0);
  // The tier is in the table by now, if it is erasure coded; only this caller gets an error.
  if (!err && what != kGet && !tier.gateway) {
    TRACE(Client, ERROR, "Cannot determine gateway for volume %u", volId_);
    err = EINVAL;
  }
  Complete(err);
}

}  // namespace vexa::fs
