// A sorted table: blocks of keys with values, and an index block with a key for each of them that
// is at least its last one and below the next one's first, and its handle. In files the index comes
// first; handles count from its end.
#pragma once

#include <string>

#include "fs/server/common/coding.h"
#include "fs/server/db/ldb/blockbuilder.h"

namespace vexa::fs {

class LDBTableBuilder {
 public:
  // Keys have to ascend.
  void Add(const StringRef& key, const StringRef& value);
  void Finish();

  // Valid when the table is finished.
  const FixedIOVWriter& index() const { return idxFiov_; }
  const FixedIOVWriter& data() const { return dataFiov_; }

 private:
  static constexpr size_t kBlockSize = 8192;
  static constexpr uint32_t kMinEntries = 10;  // of a block, however large they are

  void AddToIndex();

  FixedIOVWriter idxFiov_{kBlockSize}, dataFiov_{kBlockSize};
  LDBBlockBuilder idxBlock_{&idxFiov_}, dataBlock_{&dataFiov_};
  std::string lastKey_;
  BlockHandle pendingHandle_;  // not in the index yet, unless its size is 0
};

// Shortens `start` to something that is at least as large and below `limit`, if it can.
void FindShortestSeparator(std::string* start, const StringRef& limit);
// Shortens the key to something that is at least as large, if it can.
void FindShortSuccessor(std::string* key);

}  // namespace vexa::fs
