// The object tier, and the parts of file servers and gateways that know of it. It really moves
// data: offloaded data is stored in files of the tier, as it was written, and the file's own server
// forgets it. Before such a file is changed, all of its data is brought back.
#pragma once

#include <atomic>
#include <cstdint>
#include <istream>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/sorngateway.pb.h"
#include "tests/cluster/services/files.h"
#include "tests/cluster/services/gateway.h"

namespace vexa::cluster {

// Shared by the servers. Lock order: moving, mutex_, then the store's locks.
class Tier {
 public:
  explicit Tier(Store* store) : store_(*store) {}

  void AddOrders(Orders* orders);

  // Leaves every `keep`-th cluster where it is, as well; 0: none.
  int Offload(const fs::Fid& file, uint64_t keep) VEXA_EXCLUDES(moving, mutex_);
  int Recall(const fs::Fid& file) VEXA_EXCLUDES(moving, mutex_);

  bool Has(const fs::Fid& file) VEXA_EXCLUDES(mutex_);
  bool Owns(const fs::Fid& file) VEXA_EXCLUDES(mutex_) {
    fs::MutexLock lock(mutex_);
    return files_.contains(file);
  }

  fs::SharedMutex moving;  // held while local data is used, so that none is moved then

  bool isUsed() const { return isUsed_; }
  // 0, 13 if the token for a file of the tier is missing, or 20023 when the data isn't local.
  int Admit(const fs::ReadFileRequest& request) VEXA_EXCLUDES(mutex_);
  int Scan(const fs::ScanFileClustersRequest& request, fs::ScanFileClustersResponse* response)
      VEXA_EXCLUDES(mutex_);
  int Locate(const fs::sorngateway::GetVcdLocationsRequest& request,
             fs::sorngateway::GetVcdLocationsResponse* response) VEXA_EXCLUDES(mutex_);
  // ENOENT for data that isn't in the tier.
  int Read(const fs::sorngateway::VcdDataReadRequest& request, std::string* data)
      VEXA_EXCLUDES(mutex_);
  bool seals() const { return seals_; }

 private:
  struct Cluster {
    bool purged = false;
    fs::WriteFileRequest written;  // the request that would write it
    std::string bytes;             // as they are stored
    fs::sorngateway::VcdLocationInfo location;
  };
  using Clusters = std::map<uint64_t, Cluster>;

  fs::Fid Find(std::istream& words);
  std::vector<fs::Fid> Parts(const fs::Fid& file) const;
  int BringBack(const fs::Fid& file) VEXA_REQUIRES(mutex_);  // and `moving`
  static bool Load(const Chunk& chunk, uint64_t index, Cluster* cluster);
  void Keep(const std::string& bytes, fs::sorngateway::VcdLocationInfo* location)
      VEXA_REQUIRES(mutex_);
  void Append(std::string_view bytes, fs::sorngateway::VcdLocationFragment* fragment)
      VEXA_REQUIRES(mutex_);
  // tier-vcdmap.cc
  // With a vcd map, clients that can read it need no tokens for the tier's files.
  void AddToVcdMap(const fs::Fid& chunk, uint64_t index,
                   const fs::sorngateway::VcdLocationInfo& location) VEXA_REQUIRES(mutex_);
  void AddVcdMapOrder(Orders* orders);
  std::string TokenOf(const fs::Fid& file) VEXA_REQUIRES(mutex_) {
    return file.ToString() + " " + std::to_string(generation_);
  }

  vexa::cluster::Store& store_;
  std::atomic<bool> isUsed_{false};
  std::atomic<bool> seals_{false};
  fs::Mutex mutex_;
  bool hasVcdMap_ VEXA_GUARDED_BY(mutex_) = false;
  std::map<fs::Fid, Clusters> chunks_ VEXA_GUARDED_BY(mutex_);
  std::set<fs::Fid> files_ VEXA_GUARDED_BY(mutex_);
  fs::Fid newest_ VEXA_GUARDED_BY(mutex_);  // the newest file, and its size
  uint64_t newestSize_ VEXA_GUARDED_BY(mutex_) = 0;
  uint64_t fileSize_ VEXA_GUARDED_BY(mutex_) = 300'000;  // small, so that some clusters lie in two
  uint64_t moves_ VEXA_GUARDED_BY(mutex_) = 0;       // a scan's token is good until the next one
  uint64_t generation_ VEXA_GUARDED_BY(mutex_) = 1;  // of tokens
  uint32_t clustersInScan_ VEXA_GUARDED_BY(mutex_) = 1 << 20;  // at most
};

class TierFileServer : public FileServer {
 public:
  TierFileServer(vexa::cluster::Store* store, Tier* tier);

  void Answer(const Call& call, Reply* reply) override;

 private:
  int Scan(const Call&, const fs::ScanFileClustersRequest& request,
           fs::ScanFileClustersResponse* response) {
    return tier_.Scan(request, response);
  }
  void Read(const Call& call, fs::ReadFileRequest* read, Reply* reply);
  // Brings back all of the file's data first.
  void Change(const Call& call, const fs::Fid& fid, Reply* reply);

  Tier& tier_;
};

class TierGateway : public Gateway {
 public:
  explicit TierGateway(Tier* tier);

  void Answer(const Call& call, Reply* reply) override;
  void AddOrders(Orders* orders) override;

 private:
  int Locate(const Call&, const fs::sorngateway::GetVcdLocationsRequest& request,
             fs::sorngateway::GetVcdLocationsResponse* response) {
    return tier_.Locate(request, response);
  }

  Tier& tier_;
};

}  // namespace vexa::cluster
