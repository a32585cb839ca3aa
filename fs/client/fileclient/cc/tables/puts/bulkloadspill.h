// The rows of a bulk load for one tablet: gathered in memory, written to a file in the tablet's
// container, and described to its server, which takes the file over.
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
    DBTimeRange timeRange;  // of its cells; empty: not known
  };

  StringRef key;
  std::span<const FamilyInfo> famInfos;
};

// What all parts of a load share. Only the counts change once it has begun.
struct BulkLoad {
  BulkLoad();
  ~BulkLoad();

  InodeRef table;
  bool isJson = false;
  // The table is in use, so it gets its rows in files that are sorted for good, one for each
  // partition of a tablet. Else it takes no other rows until it has all of these.
  bool isIncremental = false;
  std::vector<SpillFamily> families;
  std::string uuid;
  IdentityRef user;
  std::unique_ptr<CredentialsMsg> creds;

  // Of spills. Loads share them, and those that follow each other find them ready.
  std::shared_ptr<PageStock> pages;

  struct Counts {
    std::atomic<uint64_t> creates{0}, createMs{0};
    std::atomic<uint64_t> importRpcs{0}, importRpcMs{0}, importSpills{0}, importBytes{0};
    std::atomic<uint64_t> retries{0};
  };
  Counts counts;
};

// Belongs to one thread at a time: to the one that brings the rows, then to a worker. What returns
// an int returns 0 or an error.
class BulkLoadSpill {
 public:
  // For the tablet that holds the key. Rows from this key on may come, in ascending order.
  static int Create(BulkLoad* load, const StringRef& key, std::unique_ptr<BulkLoadSpill>* spill);
  ~BulkLoadSpill();

  bool IsKeyInSpill(const StringRef& key) const {
    return maxAllowedKey_.empty() || key.lt(maxAllowedKey_);
  }
  // EINVAL for families that the table doesn't have, or that come twice.
  int AppendRow(const BulkLoadRow& row);
  uint64_t Size() const { return spill_.size(); }
  StringRef firstKey() const { return spill_.rows().front().key; }
  StringRef lastKey() const { return spill_.rows().back().key; }

  // A new file each time. The data may still be on its way when it returns; then FlushFile waits.
  int WriteToFile();
  int FlushFile();

  // After the server has said that its tablet doesn't fit any more.
  int RefreshTablet(const TabletVerdict& why);
  // Two spills with the rows below and from the key, which lies behind the first one.
  using Halves = std::array<std::unique_ptr<BulkLoadSpill>, 2>;
  int Split(const StringRef& key, Halves* halves) const;

  const Fid& tabletFid() const { return tabletFid_; }
  const Fid& spillFid() const { return spillFid_; }
  void AddSpillImportInfo(ImportSegment* segment) const;
  void AddBucketImportInfo(ImportBucketRequest* request) const;

  bool isFirstSpill = false;  // of the whole load

  // Of its import.
  int numBusy = 0;
  TabletTries tries;

 private:
  BulkLoadSpill(BulkLoad* load, const TabletEntry& tablet, const StringRef& key);

  int WriteRegions(std::span<const SpillWriteRegion> regions);
  int Failed(const char* what, int err) const;

  BulkLoad* const load_;
  Spill spill_;
  Fid tabletFid_;
  std::string maxAllowedKey_;  // no key from here on; empty: all
  Fid spillFid_;
  InodeRef spillInode_;  // while data is on its way
  int64_t totalNumLogicalBlocks_ = 0;
  std::unique_ptr<SpillMapEntry> mapEntry_;  // of the file
};
using SpillList = std::deque<std::unique_ptr<BulkLoadSpill>>;

}  // namespace vexa::fs
