#include "fs/client/fileclient/cc/servers/volcache.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

bool VolCache::TryGet(uint32_t volId, VolumeTier* tier) {
  MutexLock lock(mtx_);
  const VolumeTier* const known = volumes_.FindAndRenew(volId);
  if (known) *tier = *known;
  return known;
}

int VolCache::Get(uint32_t volId, VolumeTier* tier) { return Replace(volId, nullptr, tier); }

int VolCache::Replace(uint32_t volId, const RpcBinding* failed, VolumeTier* tier) {
  MutexLock lock(mtx_);
  const VolumeTier* const known = volumes_.FindAndRenew(volId);
  if (known && known->gateway != failed) {
    *tier = *known;
    return 0;
  }
  return Share(volId, {.needsMaster = false, .tries = 4}, tier);
}

int VolCache::Renew(uint32_t volId, VolumeTier* tier) {
  MutexLock lock(mtx_);
  return Share(volId, {.needsMaster = true, .tries = 8}, tier);
}

int VolCache::Share(uint32_t volId, const Patience& patience, VolumeTier* tier) {
  const auto [slot, isFirst] = lookups_.try_emplace(volId);
  if (isFirst) {
    slot->second = std::make_shared<Lookup>();
    slot->second->patient = client_->mountMode().IsHard();
  }
  const std::shared_ptr<Lookup> lookup = slot->second;
  if (isFirst) {
    mtx_.Unlock();
    VolumeTier found;
    const int err = Ask(volId, patience, &found);
    mtx_.Lock();
    if (!err) volumes_.Put(volId, found);
    lookup->err = err;
    lookup->tier = found;
    lookup->hasEnded = true;
    lookups_.erase(volId);
    lookup->ended.NotifyAll();
  }
  while (!lookup->hasEnded) lookup->ended.Wait(mtx_);
  // On a hard mount, a thread tries again what another one gave up.
  if (lookup->err && !lookup->patient && client_->mountMode().IsHard()) {
    return Share(volId, patience, tier);
  }
  *tier = lookup->tier;
  return lookup->err;
}

int VolCache::Ask(uint32_t volId, const Patience& patience, VolumeTier* tier) {
  constexpr int64_t kPauseMs = 10'000;
  zuve::VolumeTierGatewayRequest request;
  zuve::VolumeTierGatewayResponse reply;
  request.set_volumeid(static_cast<int32_t>(volId));
  request.set_needectierprops(true);
  request.set_iptype(IPTypeOf(client_->clientClass()));
  for (int tries = 1;; ++tries) {
    const int err = client_->zuve().Call(zuve::VolumeTierGatewayProc, request, &reply,
                                         {.needsMaster = patience.needsMaster, .tellWhy = true});
    if (err == 0) break;
    if (err != EAGAIN || tries == patience.tries) {
      TRACE(Client, ERROR, "Error %d in getting volid %u to sorngateway mapping", err, volId);
      return err;
    }
    TRACE(Client, ERROR, "Got Eagain from zuve for vol %u, next try in %ld s", volId,
          kPauseMs / 1000);
    clk::SleepMs(kPauseMs);
  }
  const std::vector<RpcBinding*> gateways = GetBindingToSornGw(*client_, reply.gatewayinfo());
  if (static_cast<uint32_t>(reply.volumeid()) != volId || gateways.empty()) {
    TRACE(Client, ERROR, "Cannot determine gateway for volume %u", volId);
    return EINVAL;
  }
  tier->gateway = gateways[0];
  tier->isECTier = reply.isectier();
  tier->ecStripeletSize = reply.isectier() ? reply.ecstripedepthmb() << 20 : 0;
  return 0;
}

}  // namespace vexa::fs
