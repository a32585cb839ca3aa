// Holds the rows of one reply to a scan until the program has read them.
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
  StringRef key() const { return {data, keyLength}; }
  void* decoded = nullptr;  // made by a ScanFollower; in the buffer's arena
};

// A reader of a stream. New rows come at the end of its range, so the scan continues there. Called
// by the thread that fetches.
class ScanFollower {
 public:
  virtual ~ScanFollower() = default;
  // Whether the row has messages. Others are ignored.
  virtual bool Wants(const FetchedRow& row) = 0;
  // Sets `decoded`. 0, or an error for the row's `err`.
  virtual int Decode(Arena* arena, FetchedRow* row) = 0;
  // Where the scan goes on after this row.
  virtual std::string NextKey(const StringRef& key) = 0;
};

// Only one thread at a time may use it. The rows refer to it.
class ScanBuffer {
 public:
  // A few kilobytes can become very many when they are decoded.
  static constexpr size_t kFull = 64 << 20;

  // `payload`: the rows' bytes, in the arena. Their length must be the one in the reply.
  void TakeRows(const ScanResponse& reply, const iovec& payload);
  // Decompresses documents that are stored compressed. If that fails, they keep their bytes, and
  // their row gets the error.
  void DecompressRows();
  void DropOthers(ScanFollower* follower);
  // Needs a row. Leaves out those that come after it is full: they have to be fetched again.
  void DecodeRows(ScanFollower* follower);
  bool IsFull() const { return arena_.blocksMemSz() >= kFull; }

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
