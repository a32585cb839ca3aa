#include "fs/client/fileclient/cc/tiers/vcdmap.h"

#include <endian.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <deque>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/volcache.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"
#include "fs/common/clock.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {

using sorngateway::ClVcdMapEntryVal;

// ---- Opening

static InodeRef GetVcdMapInode(VexClient& client, uint32_t volId, uint32_t tierId) {
  zuve::TierLookupResponse tier;
  int err = GetTierProps(client, tierId, &tier);
  if (!err && !tier.tierproperties().has_metavolumepath()) err = ENOENT;
  InodeRef table;
  if (!err) {
    const std::string path =
        tier.tierproperties().metavolumepath() + '/' + std::to_string(volId) + "/vmap.db";
    TRACE(Client, DEBUG, "GetVcdMapInode: tablePath %s", path.c_str());
    table = OpenTable(client, path, nullptr, &err);
  }
  if (err) TRACE(Client, ERROR, "Error in getting VcdMapInode for volId %u err (%d)", volId, err);
  return table;
}

static void* CreateECClient(const CloudSdk& sdk, VexClient& client, uint32_t volId,
                            const zuve::VolumeProperties& volume) {
  constexpr uint32_t kCacheSize = 127;
  const int data = volume.has_numecdatacolumns() ? volume.numecdatacolumns() : 4;
  const int parity = volume.has_numecparitycolumns() ? volume.numecparitycolumns() : 2;
  const int localParity = volume.numeclocalparitycolumns();
  const int depthMb = volume.has_ecstripedepthmb() ? volume.ecstripedepthmb() : 4;
  const bool sealed = !volume.has_wiresecurityenabled() || volume.wiresecurityenabled();
  void* ecClient = nullptr;
  if (std::in_range<uint8_t>(data) && std::in_range<uint8_t>(parity) &&
      std::in_range<uint8_t>(localParity) && std::in_range<uint32_t>(int64_t{depthMb} << 20)) {
    ecClient =
        sdk.createECClient(volId, sealed, static_cast<uint8_t>(data), static_cast<uint8_t>(parity),
                           static_cast<uint8_t>(localParity), static_cast<uint32_t>(depthMb) << 20,
                           kCacheSize, kCacheSize, &client);
  }
  if (!ecClient) TRACE(Client, ERROR, "createECClient failed for volume %u", volId);
  return ecClient;
}

std::shared_ptr<const VcdMap> VcdMap::Open(VexClient& client, uint32_t volId) {
  VolumeTier tier;
  if (client.tiers().Get(volId, &tier) != 0 || !tier.isECTier) return nullptr;
  const CloudSdk* const sdk = InitForVcdReads();
  if (!sdk) return nullptr;
  zuve::VolumePropertiesLookupResponse reply;
  if (const int err = client.volumes().GetVolumeProperties(volId, &reply)) {
    TRACE(Client, ERROR, "Failed to get volume properties for volId: %u, err: %d", volId, err);
    return nullptr;
  }
  const zuve::VolumeProperties& volume = reply.volproperties();
  if (volume.ismirrorvol()) {
    TRACE(Client, DEBUG, "Volume with id %u is a mirror, direct tiered read not possible", volId);
    return nullptr;
  }
  InodeRef table = GetVcdMapInode(client, volId, volume.tierprops().tierid());
  if (!table) return nullptr;
  void* const ecClient = CreateECClient(*sdk, client, volId, volume);
  if (!ecClient) return nullptr;
  const auto map = std::make_shared<VcdMap>(sdk, ecClient);
  map->table_ = std::move(table);
  return map;
}

// ---- Looking up

static bool ReadEntry(const VexaCResult& row, size_t index, ClVcdMapEntryVal* entry) {
  VexaCCell cell;
  if (row.cells().empty() || row.getCellAt(0, &cell) != 0 || cell.value.empty()) {
    TRACE(Client, ERROR, "BatchGetForLVcdids: No cells for index %lu", index);
    return false;
  }
  if (entry->ParseFromArray(cell.value.data(), static_cast<int>(cell.value.size()))) return true;
  TRACE(Client, ERROR, "BatchGetForLVcdids: Failed to parse ClVcdMapEntryVal for index %lu", index);
  return false;
}

int VcdMap::BatchGetForLVcdids(const std::vector<LocalVcdid>& vcds,
                               std::vector<ClVcdMapEntryVal>* entries) const {
  struct Key {
    uint64_t cycleid, seqnum;  // most significant byte first
  };
  std::vector<Key> keys;
  std::deque<VexaCGet> gets;  // a deque, as they must not move
  std::vector<ApiCommonGet*> list;
  keys.reserve(vcds.size());
  for (const LocalVcdid& vcd : vcds) {
    const Key& key = keys.emplace_back(Key{htobe64(vcd.cycleid), htobe64(vcd.seqnum)});
    list.push_back(&gets.emplace_back(StringRef(reinterpret_cast<const char*>(&key), sizeof key)));
  }
  if (const int err = apiCommonGet(list, table_.get(), {.shouldFlush = false})) {
    TRACE(Client, ERROR, "BatchGetForLVcdids: apiCommonGet failed err=%d", err);
    return err;
  }
  entries->resize(vcds.size());
  for (size_t i = 0; i < vcds.size(); ++i) {
    if (!ReadEntry(*gets[i].result, i, &(*entries)[i])) return ENOENT;
  }
  return 0;
}

int VcdMap::GetObjectLocationInfo(const ClVcdMapEntryVal& entry, VcdLoc* location) const {
  constexpr size_t kMostInKey = 255;
  const std::string& key = entry.objectid().cloudid();
  if (key.size() > kMostInKey) {
    TRACE(Client, ERROR, "error converting id to key");
    return ENOENT;
  }
  if (entry.objectid().id() == 0) {
    location->isCorrupted = true;
    return 0;
  }
  const int err =
      sdk_.getECObjectLocationInfo(ecClient_, key.c_str(), entry.offset(), entry.len(), location);
  if (err) {
    TRACE(Client, ERROR, "GetObjectLocationInfo failed for objectId %s offset %u len %u err %d",
          key.c_str(), entry.offset(), entry.len(), err);
  }
  return std::abs(err);
}

static int BuildVcdLocationInfo(const VcdLoc& location, sorngateway::VcdLocationInfo* info) {
  if (location.isCorrupted) {
    info->set_isvcdcorrupted(true);
    return 0;
  }
  if (location.numFrags < 1 || location.numFrags > 2) return EPROTO;
  for (int i = 0; i < location.numFrags; ++i) {
    const VcdLocFrag& frag = location.frags[i];
    if (frag.len < 0) return EPROTO;
    auto* const told = i == 0 ? info->mutable_firstfrag() : info->mutable_lastfrag();
    frag.fid.CopyTo(told->mutable_fid());
    told->set_offset(frag.off);
    told->set_length(static_cast<uint32_t>(frag.len));
  }
  return 0;
}

int VcdMap::Locate(const std::vector<LocalVcdid>& vcds,
                   sorngateway::GetVcdLocationsResponse* locations) const {
  const ActAs self(nullptr);  // the platform's map: the reader needs no right to see it
  clientStats.load()->clientNumVcdLocations += static_cast<uint32_t>(vcds.size());
  std::vector<ClVcdMapEntryVal> entries;
  int err = BatchGetForLVcdids(vcds, &entries);
  for (auto entry = entries.begin(); !err && entry != entries.end(); ++entry) {
    VcdLoc location = {};
    err = GetObjectLocationInfo(*entry, &location);
    if (!err) err = BuildVcdLocationInfo(location, locations->add_vcdlocationinfo());
  }
  return err;
}

// ---- The maps of a client

namespace {

// Each volume's map is opened by one thread at a time; others that need it wait for that.
class VcdMaps : public ClientExtension {
 public:
  explicit VcdMaps(VexClient* client) : client_(*client) {}

  std::shared_ptr<const VcdMap> Get(uint32_t volId);

 private:
  static constexpr size_t kMost = 1023;
  static constexpr int64_t kLifetimeMs = 600'000;

  struct Entry {
    std::shared_ptr<const VcdMap> map;  // null: the volume has no usable map
    int64_t openedMs = 0;
  };

  VexClient& client_;
  Mutex mtx_;  // only for the tables, never held while a map is opened or released
  CondVar opened_;
  std::set<uint32_t> opening_ VEXA_GUARDED_BY(mtx_);
  std::map<uint32_t, Entry> maps_ VEXA_GUARDED_BY(mtx_);
};

std::shared_ptr<const VcdMap> VcdMaps::Get(uint32_t volId) {
  std::map<uint32_t, Entry>::node_type former, oldest;  // released after unlocking
  MutexLock lock(mtx_);
  for (;; opened_.Wait(mtx_)) {
    const auto known = maps_.find(volId);
    if (known != maps_.end() && clk::MonoMs() - known->second.openedMs < kLifetimeMs) {
      return known->second.map;
    }
    if (opening_.insert(volId).second) break;
  }
  lock.Unlock();
  std::shared_ptr<const VcdMap> map = VcdMap::Open(client_, volId);
  lock.Lock();
  former = maps_.extract(volId);
  if (maps_.size() == kMost) {
    oldest = maps_.extract(std::min_element(
        maps_.begin(), maps_.end(),
        [](const auto& a, const auto& b) { return a.second.openedMs < b.second.openedMs; }));
  }
  maps_[volId] = {.map = map, .openedMs = clk::MonoMs()};
  opening_.erase(volId);
  opened_.NotifyAll();
  return map;
}

}  // namespace

bool UsesVcdMaps() { return g_isZelk && clientInitParams->zelkDirectTieredDataRead; }

std::shared_ptr<const VcdMap> GetVcdMap(VexClient& client, const Fid& fid) {
  const ActAs self(nullptr);
  int err = 0;
  const uint64_t volId = client.cidCache().GetVolIdForCid(fid.cid, &err);
  if (err) {
    TRACE(Client, ERROR, "Failed to get volId for cid %u, err %d", fid.cid, err);
    return nullptr;
  }
  ClientExtension* maps = client.extension(VexClient::kVcdMaps);
  if (!maps) maps = client.SetExtension(VexClient::kVcdMaps, std::make_unique<VcdMaps>(&client));
  return static_cast<VcdMaps&>(*maps).Get(static_cast<uint32_t>(volId));
}

}  // namespace vexa::fs
