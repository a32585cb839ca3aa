// Lays out the rows of a spill as a file, and describes the file for the table's server:
//
//   header 12 | key index: a sorted table of key entries | map entry | filter | data of families
//
// The file's own map entry lacks what is only known after writing. Only incremental loads have the
// filter in the file.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/proto/dbserver.pb.h"
#include "fs/server/db/ldb/tablebuilder.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Spill;

// Bytes for one place of the file.
struct SpillWriteRegion {
  uint64_t offset = 0;
  uint32_t len = 0;
  uint32_t padLen = 0;          // zeros after them, up to the end of a compressed block
  uint8_t compressorType = 31;  // CompressionType; 31: write them uncompressed
  std::span<const iovec> iovs;  // belong to the writer and the spill
};

// Where to write a spill: by default, into a file of its own that begins with a header. The
// pointers have to stay valid as long as the writer lives.
struct SpillPlace {
  bool addSpillHeader = true;
  const FidMsg* segFid = nullptr;  // the segment whose spills share files
  uint32_t spillId = 0;            // within it
  bool shouldLocalize = false;     // leave out the segment's container where the entry names it
  // A file that may have room for another spill, and how much of it is used.
  const FidMsg* oldSpillFid = nullptr;
  uint32_t oldKeyIdxEnd = 0, oldCFEnd = 0;
  // The bucket that has the values: see Spill::AddDataPointer.
  const FidMsg* backingBucketFid = nullptr;
};

// Does no I/O: the caller creates the file, writes families() and after them index(), and sends
// GetSpillMapEntry to the server. The spill has to last as long. One thread at a time.
class SpillWriter {
 public:
  // `isSortedBucket` is for incremental loads. `uuid` is the load's and may be empty.
  SpillWriter(const Spill& spill, bool isSortedBucket, const StringRef& uuid,
              const SpillPlace& place = {});
  SpillWriter(const SpillWriter&) = delete;
  SpillWriter& operator=(const SpillWriter&) = delete;

  // False when the spill has to be written to oldSpillFid.
  bool createNewSpill() const { return createNewSpill_; }
  // Call it once, with the file. EFBIG when the rows don't fit into one file.
  int UpdateSpillFid(const FidMsg& fid);
  std::span<const SpillWriteRegion> families() const { return families_; }
  std::span<const SpillWriteRegion> index() const { return index_; }

  // `numPhysicalBlocks` is the size of the file on disk. If the entry has no room for the filter,
  // that is put into `extension`, which has to be sent as an entry of its own; if `extension` is
  // null, it stays in the entry.
  SpillMapEntry GetSpillMapEntry(int64_t numPhysicalBlocks, int64_t numLogicalBlocks = 0,
                                 std::optional<SpillMapEntry>* extension = nullptr) const;

 private:
  void BuildKeyIndex();
  void ChoosePlace();
  void Localize(FidMsg* fid) const;
  int PlaceFamilies();
  int SerializeMapEntry();
  void AddIndexRegion(std::span<const iovec> iovs);
  void AddIndexRegion(const std::string& bytes, iovec* iov);

  const Spill& spill_;
  const bool isSortedBucket_;
  const SpillPlace place_;
  bool createNewSpill_ = true;
  uint64_t keyIndexOffset_ = 0, familiesStart_ = 0;
  FidMsg spillFid_;
  LDBTableBuilder ldbTable_;
  std::string bloom_;
  SpillMapEntry spillEntry_;
  std::string spillHdr_, sme_;  // sme_: the map entry in the file
  iovec shIov_ = {}, smeIov_ = {}, bloomIov_ = {};
  std::vector<SpillWriteRegion> families_, index_;
  uint64_t indexEnd_ = 0;
};

// Marks a key in the filter. A reader looks at the same bits.
void AddToBloomFilter(const StringRef& key, uint32_t bitsPerKey, std::string* filter);

}  // namespace vexa::fs
