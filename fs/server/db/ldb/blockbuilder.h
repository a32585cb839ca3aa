// A sorted block of keys with values. Only the part of a key that differs from the one before is
// written; now and then a key is written whole, so that readers can start there:
//
//   entries: varints (shared, unshared, value's length), unshared bytes, value
//   offsets of the whole keys, and their number: 4 bytes each
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class FixedIOVWriter;

// The position and size of a block.
struct BlockHandle {
  uint32_t offset_ = 0;
  uint32_t size_ = 0;
};

// Writes blocks to a stream, one after the other: the next begins where one was finished.
class LDBBlockBuilder {
 public:
  explicit LDBBlockBuilder(FixedIOVWriter* out) : out_(out) { InitBlockBuilder(); }

  // Keys ascend within a block.
  void Add(const StringRef& key, const StringRef& value);
  BlockHandle Finish();

  uint32_t numEntries() const { return numEntries_; }
  uint64_t CurrentSizeEstimate() const;

 private:
  static constexpr uint32_t kRestartInterval = 5;

  void InitBlockBuilder();

  FixedIOVWriter* const out_;
  uint64_t start_ = 0;
  uint32_t numEntries_ = 0;
  std::string lastKey_;
  std::vector<uint32_t> restarts_;
};

}  // namespace vexa::fs
