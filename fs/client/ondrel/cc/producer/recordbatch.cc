#include "fs/client/ondrel/cc/producer/recordbatch.h"

#include <algorithm>

#include "fs/common/ondrel/messagerow.h"

namespace vexa::fs {
namespace {

constexpr uint64_t kFullBatch = 16 << 10;
constexpr uint64_t kFullFlush = 128 << 10;

}  // namespace

bool ProducerRecordBatch::Suits(int64_t timestamp, bool isExpiryMsg, int64_t numHeaders) const {
  constexpr int64_t kLongestMs = 30'000;  // rows store how much older a message is in 16 bits
  if (numRecords_ == 0) return true;
  if (isExpiryMsg != isExpiryMsg_) return false;
  if (numHeaders_ + numHeaders > MessageRowWriter::kMostHeaders) return false;
  if (timestamp == kNoTimestamp || minTimestamp_ == kNoTimestamp) return timestamp == minTimestamp_;
  return timestamp - minTimestamp_ <= kLongestMs && maxTimestamp_ - timestamp <= kLongestMs;
}

bool ProducerRecordBatch::AddRecordToBatch(RecordCallbackCtx* record, uint32_t claim) {
  const int64_t timestamp = std::max(record->record_->timestamp(), kNoTimestamp);
  const bool isExpiryMsg = record->record_->isProducerExpiryMsg();
  const int64_t numHeaders = record->record_->numHeaders();
  if (canBeFlushed_ || !Suits(timestamp, isExpiryMsg, numHeaders)) {
    canBeFlushed_ = true;
    return false;
  }
  if (timestamp != kNoTimestamp) {
    constexpr int64_t kLeast = 2;  // servers give smaller ones another meaning
    maxTimestamp_ = std::max({maxTimestamp_, timestamp, kLeast});
    minTimestamp_ = minTimestamp_ == kNoTimestamp ? timestamp : std::min(minTimestamp_, timestamp);
  }
  isExpiryMsg_ = isExpiryMsg;
  numHeaders_ += numHeaders;
  record->next_ = nullptr;
  (records_ ? recordsEnd_->next_ : records_) = record;
  recordsEnd_ = record;
  claim_ += claim;
  canBeFlushed_ = ++numRecords_ == MessageRowWriter::kMaxMessages || claim_ >= kFullBatch;
  return true;
}

FlushPlan PlanFlush(ProducerRecordBatch* head, uint64_t readyBytes, FlushKind kind, int64_t most) {
  FlushPlan plan;
  if (kind == FlushKind::kReady && readyBytes < kFullFlush) return plan;
  for (ProducerRecordBatch* b = head; b && plan.numBatches < most && plan.bytes < kFullFlush;
       b = b->next_) {
    const bool mayStay =
        kind == FlushKind::kReady || (kind == FlushKind::kForced && plan.numBatches >= 2);
    if (!b->IsClosed() && mayStay) break;
    plan.last = b;
    ++plan.numBatches;
    plan.bytes += b->claim();
  }
  return plan;
}

}  // namespace vexa::fs
