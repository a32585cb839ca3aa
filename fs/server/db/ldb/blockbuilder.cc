/*
 * Writes prefix-compressed entries straight to the stream and collects the offsets of whole keys
 * in memory, until Finish appends them and starts the next block. Offsets count from the block's
 * start, not the stream's.
 */
#include "fs/server/db/ldb/blockbuilder.h"

#include <algorithm>

#include "fs/server/common/coding.h"

namespace vexa::fs {

void LDBBlockBuilder::InitBlockBuilder() {
  start_ = out_->CurrentOffset();
  numEntries_ = 0;
  lastKey_.clear();
  restarts_.assign(1, 0);
}

void LDBBlockBuilder::Add(const StringRef& key, const StringRef& value) {
  const std::string_view k = key.view();
  size_t shared = 0;
  // Entries 0, 5, 10 and so on have whole keys. Otherwise, "apply" after "apple" shares 4 bytes
  // and stores just "y".
  if (numEntries_ % kRestartInterval != 0) {
    const size_t most = std::min(k.size(), lastKey_.size());
    while (shared < most && k[shared] == lastKey_[shared]) ++shared;
  } else if (numEntries_ > 0) {
    restarts_.push_back(static_cast<uint32_t>(out_->CurrentOffset() - start_));
  }
  PutVarint32(out_, static_cast<uint32_t>(shared));
  PutVarint32(out_, static_cast<uint32_t>(k.size() - shared));
  PutVarint32(out_, static_cast<uint32_t>(value.size()));
  out_->CopyIn(k.data() + shared, k.size() - shared);
  out_->CopyIn(value.data(), value.size());
  lastKey_ = k;
  ++numEntries_;
}

BlockHandle LDBBlockBuilder::Finish() {
  out_->CopyIn(restarts_.data(), restarts_.size() * sizeof(uint32_t));
  PutFixed32(out_, static_cast<uint32_t>(restarts_.size()));
  const BlockHandle handle{static_cast<uint32_t>(start_),
                           static_cast<uint32_t>(out_->CurrentOffset() - start_)};
  // Moves start_ to the end of the stream, so the handle has to be made before.
  InitBlockBuilder();
  return handle;
}

uint64_t LDBBlockBuilder::CurrentSizeEstimate() const {
  return out_->CurrentOffset() - start_ + 4 * restarts_.size() + 4;
}

}  // namespace vexa::fs
