// Gets and keeps what is needed to read a file's data in the tier: the location of each cluster,
// and the tokens that give access. See tierrecord.h.
#pragma once

#include <compare>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/tiers/offlinecids.h"
#include "fs/client/fileclient/cc/tiers/rastate.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"
#include "fs/common/clock.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/sorngateway.pb.h"

namespace vexa::fs {

// The records of one file; part of its inode. Any thread may call it. When a window is already
// being fetched, other threads that need it wait for that; if it fails, they ask themselves.
//
// A change of the file drops all records. A record whose fetch began before the change is only used
// by the reader that asked for it, as this read began before the change, too.
class StripeletTokenCache : public InodeExtension {
 public:
  // Readers and read-ahead need about a hundred. The least recently used ones are dropped.
  static constexpr size_t kMaxRecords = 256;

  static StripeletTokenCache& Of(Inode* inode);
  using InodeExtension::InodeExtension;

  // To be called after a server has refused what the record says.
  void InvalidateStripeletToken(const Fid& chunk, uint64_t clusterIdx, uint32_t uid);

  // Others may change the file, and only its attributes tell that. So one reader asks for them
  // every few seconds. If nobody answers, it goes on without them, and readers don't ask again for
  // a minute.
  bool BeginChangeCheck();
  void ToldOfChanges(int err);

  void DropCaches() override { Drop(); }
  void Forget() override { Drop(); }

  // See RAState.
  RAState::Windows TrackRead(uint64_t offset, uint32_t length, uint64_t limit) {
    MutexLock lock(mtx_);
    return raState_.TrackRead(offset, length, limit);
  }
  void ReadAheadEnded(bool tokensOnly) {
    MutexLock lock(mtx_);
    raState_.Fetched(tokensOnly);
  }

  OfflineCidCache offlineCids;

 private:
  static constexpr int64_t kAskEveryMs = 3000;

  friend class GetStripeletTokenWA;
  friend class OpenTierFileWA;

  struct Key {
    Fid chunk;  // its id, as another chunk may replace it in the file
    uint64_t window = 0;
    uint32_t uid = 0;
    auto operator<=>(const Key&) const = default;
  };
  struct Record {
    std::shared_ptr<const ClusterAccessInfo> info;
    int64_t usableUntilSec = 0;
    uint64_t lastUse = 0;
  };

  std::shared_ptr<const ClusterAccessInfo> Find(const Key& key) VEXA_REQUIRES(mtx_);
  void Keep(const Key& key, const std::shared_ptr<const ClusterAccessInfo>& info)
      VEXA_REQUIRES(mtx_);
  void Erase(std::map<Key, Record>::iterator record) VEXA_REQUIRES(mtx_);
  void Drop();

  Mutex mtx_;  // innermost
  std::map<Key, Record> records_ VEXA_GUARDED_BY(mtx_);
  std::set<Key> fetching_ VEXA_GUARDED_BY(mtx_);
  WaitList fetched_ VEXA_GUARDED_BY(mtx_);  // woken when any of them is done
  uint64_t drops_ VEXA_GUARDED_BY(mtx_) = 0;
  uint64_t uses_ VEXA_GUARDED_BY(mtx_) = 0;
  // When to ask for changes again. Opening the file counts as asking.
  int64_t askAgainMs_ VEXA_GUARDED_BY(mtx_) = clk::MonoMs() + kAskEveryMs;
  RAState raState_ VEXA_GUARDED_BY(mtx_);

  std::set<Fid> opening_ VEXA_GUARDED_BY(mtx_);  // files of the tier: see OpenTierFileWA
  WaitList opened_ VEXA_GUARDED_BY(mtx_);        // woken when any of them is done
};

// Describes clusters of a chunk, with the token by which the gateway finds the offloaded ones.
class GetClusterDescOp : public FileServerOp {
 public:
  Fid fid;
  uint64_t clusterIdx = 0;
  uint32_t count = 0;

  ScanFileClustersResponse& reply() { return Reply<ScanFileClustersResponse>(); }
  const CredentialsMsg& creds() { return Request<ScanFileClustersRequest>().creds(); }

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// Gets the record of the window that has a cluster, from the cache or from the servers.
class GetStripeletTokenWA : public AsyncOp<GetStripeletTokenWA> {
 public:
  Inode* inode = nullptr;  // the caller holds it
  Fid chunk;
  uint64_t clusterIdx = 0;

  std::shared_ptr<const ClusterAccessInfo> info;

 private:
  friend AsyncOp;
  void Run(int);
  void Fetch();
  void Scan();
  void Scanned(int err);
  // Finds the locations of the scan's offloaded clusters.
  void Locate();
  void LookedUp(int err);
  void AskGateway(int);
  void GatewayAnswered(int err);
  void Located(int err);
  void ScanOn();
  void Fetched(int err);

  StripeletTokenCache* cache_ = nullptr;
  StripeletTokenCache::Key key_;
  uint64_t dropsBefore_ = 0;
  std::shared_ptr<ClusterAccessInfo> fetched_;  // as far as it is fetched
  bool isComplete_ = false;
  bool hasVcdMap_ = false;
  int staleTries_ = 0;
  int gatewayTries_ = 0;
  GetClusterDescOp scan_;
  sorngateway::GetVcdLocationsRequest request_;
  sorngateway::GetVcdLocationsResponse locations_;
  SendReqToSORNGwWA gateway_;
};

// Gets what a read of a range needs from each cluster.
class FetchTieredTokensWA : public AsyncOp<FetchTieredTokensWA> {
 public:
  Inode* inode = nullptr;  // the caller holds it
  Fid chunk;
  uint64_t reqOff = 0;  // in the chunk; whole blocks, and so is the length
  uint32_t reqLength = 0;

  std::vector<StripeletTokenParam> tokens;

  void Reset() {
    tokens.clear();
    get_.info = nullptr;
  }

 private:
  friend AsyncOp;
  void Run(int);
  void Next(int);
  void GotRecord(int err);

  uint64_t offset_ = 0;  // there are tokens up to here
  int tries_ = 0;
  GetStripeletTokenWA get_;
};

// To be called after a server has refused the tokens of a range, so that the next fetch gets new
// ones. For the thread's user.
void TieredTokenInvalidate(Inode* inode, const Fid& chunk, uint64_t reqOff, uint32_t reqLength);

}  // namespace vexa::fs
