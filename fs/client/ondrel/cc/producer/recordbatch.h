// Records of one partition that will form one row of its stream.
#pragma once

#include <cstdint>

#include "fs/client/ondrel/cc/producer/producerrecord.h"

namespace vexa::fs {

// Until it is flushed it belongs to its send buffer, whose lock guards it; then it belongs to the
// flush.
class ProducerRecordBatch {
 public:
  static constexpr int64_t kNoTimestamp = -1;

  // False: the record doesn't fit, and no later one will either. `claim`: the record's share of the
  // producer's memory, which the batch gives back.
  //
  // A batch never mixes records with and without a time, records more than 30 s apart, or expiry
  // records and others. Nor does it take more headers than a row may have.
  bool AddRecordToBatch(RecordCallbackCtx* record, uint32_t claim);

  // In the order in which they came.
  RecordCallbackCtx* records() const { return records_; }
  int numRecords() const { return numRecords_; }
  bool IsClosed() const { return canBeFlushed_; }
  uint64_t claim() const { return claim_; }
  int64_t minTimestamp() const { return minTimestamp_; }
  int64_t maxTimestamp() const { return maxTimestamp_; }
  bool isExpiryMsg() const { return isExpiryMsg_; }

  ProducerRecordBatch* next_ = nullptr;  // the next younger one in its chain
  int64_t seqnum_ = 0;                   // counts the batches of its send buffer, from 1
  // For idempotent producers; set when the batch leaves.
  int32_t idempotentProdId_ = 0;
  int64_t idempotentSeqNum_ = -1;

 private:
  bool Suits(int64_t timestamp, bool isExpiryMsg, int64_t numHeaders) const;

  RecordCallbackCtx* records_ = nullptr;
  RecordCallbackCtx* recordsEnd_ = nullptr;
  int numRecords_ = 0;
  int64_t numHeaders_ = 0;     // of all records
  bool canBeFlushed_ = false;  // closed to further records
  bool isExpiryMsg_ = false;
  uint64_t claim_ = 0;
  int64_t minTimestamp_ = kNoTimestamp;
  int64_t maxTimestamp_ = kNoTimestamp;
};

// ---- Which batches leave together: a rule without I/O

enum class FlushKind : uint8_t {
  kReady,   // closed batches, once they are worth a request
  kForced,  // all there are; an open one may stay if two others leave
  kAll,
};
struct FlushPlan {
  ProducerRecordBatch* last = nullptr;  // null: none leaves
  int numBatches = 0;
  uint64_t bytes = 0;
};
// For the chain that begins with `head`. `readyBytes`: how many bytes its closed batches have.
// `most`: how many batches may leave.
FlushPlan PlanFlush(ProducerRecordBatch* head, uint64_t readyBytes, FlushKind kind, int64_t most);

}  // namespace vexa::fs
