// The rows of a bulk load for one tablet. They are collected in memory, written to a file in the
// tablet's container, and described to its server, which takes over the file.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/fid.h"
#include "fs/server/db/ldb/spill.h"

namespace vexa::fs {

class ImportBucketRequest;
class ImportSegment;
class SpillMapEntry;
struct SpillWriteRegion;

struct BulkLoadRow {
  struct FamilyInfo {
    int id = 0;
    StringRef data;         // in the row-column format
    DBTimeRange timeRange;  // of its cells; empty: unknown
  };

  StringRef key;
  std::span<const FamilyInfo> famInfos;
};

// Shared by all parts of a load. Once it has started, only the counts change.
struct BulkLoad {
  BulkLoad();
  ~BulkLoad();

  InodeRef table;
  bool isJson = false;
  // True when the table is in use. Then its rows come in fully sorted files, one for each partition
  // of a tablet. Otherwise the table takes no other rows until the load has ended.
  bool isIncremental = false;
  std::vector<SpillFamily> families;
  std::string uuid;
  IdentityRef user;
  std::unique_ptr<CredentialsMsg> creds;

  // Memory for spills. Shared by all loads, and kept for a while for the next one.
  std::shared_ptr<PageStock> pages;

  struct Counts {
    std::atomic<uint64_t> creates{0}, createMs{0};
    std::atomic<uint64_t> importRpcs{0}, importRpcMs{0}, importSpills{0}, importBytes{0};
    std::atomic<uint64_t> retries{0};
  };
  Counts counts;
};

// Used by one thread at a time: first by the one that appends the rows, then by a worker. Functions
// that return an int return 0 or an error.
class BulkLoadSpill {
 public:
  // Creates a spill for the tablet that holds the key. It takes rows from this key on, in ascending
  // order.
  static int Create(BulkLoad* load, const StringRef& key, std::unique_ptr<BulkLoadSpill>* spill);
  ~BulkLoadSpill();

  bool IsKeyInSpill(const StringRef& key) const {
    return maxAllowedKey_.empty() || key.lt(maxAllowedKey_);
  }
  // EINVAL when the table doesn't have a family, or a family comes twice.
  int AppendRow(const BulkLoadRow& row);
  uint64_t Size() const { return spill_.size(); }
  StringRef firstKey() const { return spill_.rows().front().key; }
  StringRef lastKey() const { return spill_.rows().back().key; }

  // WriteToFile creates a new file each time. It may return before all data is written; FlushFile
  // waits for that.
  int WriteToFile();
  int FlushFile();

  // To be called when the server has said that the tablet doesn't fit any more.
  int RefreshTablet(const TabletVerdict& why);
  // Divides the rows into those before the key and those from it on. The key must be greater than
  // the first row's.
  using Halves = std::array<std::unique_ptr<BulkLoadSpill>, 2>;
  int Split(const StringRef& key, Halves* halves) const;

  const Fid& tabletFid() const { return tabletFid_; }
  const Fid& spillFid() const { return spillFid_; }
  void AddSpillImportInfo(ImportSegment* segment) const;
  void AddBucketImportInfo(ImportBucketRequest* request) const;

  bool isFirstSpill = false;  // the first one of the whole load

  // For its import.
  int numBusy = 0;
  TabletTries tries;

 private:
  BulkLoadSpill(BulkLoad* load, const TabletEntry& tablet, const StringRef& key);

  int WriteRegions(std::span<const SpillWriteRegion> regions);
  int Failed(const char* what, int err) const;

  BulkLoad* const load_;
  Spill spill_;
  Fid tabletFid_;
  std::string maxAllowedKey_;  // keys must be less than this; empty: no limit
  Fid spillFid_;
  InodeRef spillInode_;  // set while data is being written
  int64_t totalNumLogicalBlocks_ = 0;
  std::unique_ptr<SpillMapEntry> mapEntry_;  // describes the file
};
using SpillList = std::deque<std::unique_ptr<BulkLoadSpill>>;

}  // namespace vexa::fs
