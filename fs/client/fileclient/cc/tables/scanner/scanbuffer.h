// The rows of one reply to a scan, until the program has read them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/common/arena.h"

namespace vexa::fs {

class ScanResponse;

struct FetchedRow : ScannedRow {
  void* decoded = nullptr;  // what a ScanFollower has made of it; in the buffer's arena
};

// Whoever reads a stream: new rows come at the end of its range, so the scan goes on there. Called
// by the thread that fetches.
class ScanFollower {
 public:
  virtual ~ScanFollower() = default;
  // 0, or an error for the row's `err`.
  virtual int Decode(Arena* arena, FetchedRow* row) = 0;
  // The first key that can follow this one.
  virtual std::string NextKey(const StringRef& key) = 0;
};

// One thread at a time uses it. The rows refer to it.
class ScanBuffer {
 public:
  // `payload`: the rows' bytes, in the arena, and as long as the reply tells.
  void TakeRows(const ScanResponse& reply, const iovec& payload);
  // Documents that are stored compressed. Those that can't be read keep their bytes, and their row
  // has the error.
  void DecompressRows();
  void DecodeRows(ScanFollower* follower);

  Arena* arena() { return &arena_; }
  const std::vector<FetchedRow>& rows() const { return rows_; }
  size_t size() const { return size_; }  // of the payload
  size_t MemoryUsage() const {
    return arena_.blocksMemSz() + rows_.capacity() * sizeof(FetchedRow);
  }

 private:
  void DecompressRow(FetchedRow* row);

  Arena arena_{ArenaDbg::TagPrefetchScanner};
  std::vector<FetchedRow> rows_;
  size_t size_ = 0;
};
using ScanBufferRef = std::unique_ptr<ScanBuffer>;

}  // namespace vexa::fs
