/*
 * Cuts ascending keys into blocks and indexes each block under a shortened key. A full block's
 * handle waits until the next key arrives, since the index key must separate the two; Finish has
 * no next key and uses a successor instead.
 */
#include "fs/server/db/ldb/tablebuilder.h"

#include <algorithm>

namespace vexa::fs {

void LDBTableBuilder::Add(const StringRef& key, const StringRef& value) {
  if (pendingHandle_.size_ > 0) {
    FindShortestSeparator(&lastKey_, key);
    AddToIndex();
  }
  lastKey_ = key.view();
  dataBlock_.Add(key, value);
  if (dataBlock_.CurrentSizeEstimate() >= kBlockSize && dataBlock_.numEntries() >= kMinEntries) {
    pendingHandle_ = dataBlock_.Finish();
  }
}

void LDBTableBuilder::Finish() {
  if (dataBlock_.numEntries() > 0) pendingHandle_ = dataBlock_.Finish();
  if (pendingHandle_.size_ > 0) {
    FindShortSuccessor(&lastKey_);
    AddToIndex();
  }
  dataBlock_.Finish();  // an empty block ends the data
  idxBlock_.Finish();
}

void LDBTableBuilder::AddToIndex() {
  static_assert(sizeof pendingHandle_ == 8);  // its bytes are stored directly
  idxBlock_.Add(lastKey_, {reinterpret_cast<const char*>(&pendingHandle_), sizeof pendingHandle_});
  pendingHandle_ = {};
}

void FindShortestSeparator(std::string* start, const StringRef& limit) {
  const std::string_view end = limit.view();
  const size_t most = std::min(start->size(), end.size());
  size_t i = 0;
  while (i < most && (*start)[i] == end[i]) ++i;
  if (i == most) return;
  const auto byte = static_cast<uint8_t>((*start)[i]);
  // The raised byte must stay below the limit's: "abcd" before "abzz" becomes "abd", but before
  // "abdz" it is kept whole.
  if (byte < 0xff && byte + 1 < static_cast<uint8_t>(end[i])) {
    (*start)[i] = static_cast<char>(byte + 1);
    start->resize(i + 1);
  }
}

void FindShortSuccessor(std::string* key) {
  // Bytes of 0xff can't be raised, so the first other one is; a key without one stays unchanged.
  const size_t i = key->find_first_not_of('\xff');
  if (i == std::string::npos) return;
  ++(*key)[i];
  key->resize(i + 1);
}

}  // namespace vexa::fs
