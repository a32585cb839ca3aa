// The vcd maps of volumes with a tier. A client has to create the table: /tier/VOLUME ID/vmap.db,
// with one family. From then on the tier fills it.
//
// An object's key lists the places of its parts, "FILE OFFSET LENGTH" each. The tests' cloud SDK
// reads it (tests/client/tiers/cloudsdk-plugin.cc).
#include <algorithm>
#include <cerrno>
#include <sstream>

#include "tests/cluster/control/orders.h"
#include "tests/cluster/services/tier.h"

namespace vexa::cluster {
namespace {

constexpr uint32_t kMostInCluster = 65536;

std::string KeyOf(uint64_t cycle, uint64_t number) {
  std::string key;
  for (const uint64_t part : {cycle, number}) {
    for (int shift = 56; shift >= 0; shift -= 8) key += static_cast<char>(part >> shift);
  }
  return key;
}

// The table with a volume's map. Null when there is none.
std::shared_ptr<Table> FindMap(Store* store, uint32_t container) {
  const auto volume = store->places.VolumeOf(container);
  if (!volume) return nullptr;
  fs::MutexLock lock(store->tree.mutex);
  const Node* const node = store->tree.FindPath(store->places.Volumes().front(),
                                                "/tier/" + std::to_string(volume->id) + "/vmap.db");
  return node ? std::dynamic_pointer_cast<Table>(node->content) : nullptr;
}

// An empty value deletes the row.
int PutRow(const Table& map, const std::string& key, std::string value) {
  const std::shared_ptr<const Schema> schema = map.schema();
  const std::shared_ptr<Tablet> tablet = map.Find(key);
  if (!tablet || schema->families.empty()) return EINVAL;
  fs::MutexLock lock(tablet->mutex);
  tablet->rows.erase(key);
  if (value.empty()) return 0;
  Cells& cells = tablet->rows[key].cells()[schema->families[0].schfamily().id()];
  cells.Put("entry", {.time = tablet->Now().time, .value = Piece::Of(std::move(value))});
  return 0;
}

}  // namespace

void Tier::AddToVcdMap(const fs::Fid& chunk, uint64_t index,
                       const fs::sorngateway::VcdLocationInfo& location) {
  const std::shared_ptr<Table> map = FindMap(&store_, chunk.cid);
  if (!map) return;
  hasVcdMap_ = true;
  // The object also has some of the data before it.
  constexpr uint64_t kMostBefore = 1000;
  const uint64_t before = std::min(location.firstfrag().offset(), kMostBefore);
  std::ostringstream key;
  const auto add = [&key](const fs::sorngateway::VcdLocationFragment& frag, uint64_t lead) {
    key << fs::Fid(frag.fid()).ToString() << ' ' << frag.offset() - lead << ' '
        << frag.length() + lead << ' ';
  };
  add(location.firstfrag(), before);
  if (location.has_lastfrag()) add(location.lastfrag(), 0);
  fs::sorngateway::ClVcdMapEntryVal entry;
  entry.set_version(1);
  entry.mutable_objectid()->set_id(1);
  entry.mutable_objectid()->set_cloudid(key.str());
  entry.set_offset(static_cast<uint32_t>(before));
  entry.set_len(location.firstfrag().length() + location.lastfrag().length());
  PutRow(*map, KeyOf(chunk.cinum, index), entry.SerializeAsString());
}

void Tier::AddVcdMapOrder(Orders* orders) {
  orders->Add(
      "vcdmap FID|PATH INDEX [ID KEY]",
      "the map says that this object has a cluster; without one, it doesn't know the cluster",
      [this](std::istream& words, Orders::Lines*) -> std::string {
        const fs::Fid chunk = Find(words);
        uint64_t index = 0, id = 0;
        words >> index;
        const std::shared_ptr<Table> map = FindMap(&store_, chunk.cid);
        if (!map) return "no map";
        fs::sorngateway::ClVcdMapEntryVal entry;
        if (words >> id) {
          std::string key;
          std::getline(words >> std::ws, key);
          entry.mutable_objectid()->set_id(id);
          entry.mutable_objectid()->set_cloudid(key);
          entry.set_len(kMostInCluster);
        }
        const int error = PutRow(*map, KeyOf(chunk.cinum, index), entry.SerializeAsString());
        return error ? "error " + std::to_string(error) : "";
      });
}

}  // namespace vexa::cluster
