// Records of one partition that will be one row of its stream.
#pragma once

#include <cstdint>

#include "fs/client/ondrel/cc/producer/producerrecord.h"

namespace vexa::fs {

// Belongs to its send buffer, and under that one's lock, until it is flushed; then to the flush.
class ProducerRecordBatch {
 public:
  static constexpr int64_t kNoTimestamp = -1;

  // False: the record doesn't fit, and neither will any later one. `claim`: its bytes of the
  // producer's memory, which the batch gives back.
  //
  // Records with and without a time never share a batch, nor do those more than 30 s apart, nor an
  // expiry record and others.
  bool AddRecordToBatch(RecordCallbackCtx* record, uint32_t claim);

  // In the order in which they came.
  RecordCallbackCtx* records() const { return records_; }
  int numRecords() const { return numRecords_; }
  bool IsFull() const { return canBeFlushed_; }
  uint64_t claim() const { return claim_; }
  int64_t minTimestamp() const { return minTimestamp_; }
  int64_t maxTimestamp() const { return maxTimestamp_; }
  bool isExpiryMsg() const { return isExpiryMsg_; }

  ProducerRecordBatch* next_ = nullptr;  // the younger one, in whichever chain it is
  int64_t seqnum_ = 0;                   // counts the batches of its send buffer, from 1
  // Of an idempotent producer, given when the batch leaves.
  int32_t idempotentProdId_ = 0;
  int64_t idempotentSeqNum_ = -1;

 private:
  bool Suits(int64_t timestamp, bool isExpiryMsg) const;

  RecordCallbackCtx* records_ = nullptr;
  RecordCallbackCtx* recordsEnd_ = nullptr;
  int numRecords_ = 0;
  bool canBeFlushed_ = false;  // closed to further records
  bool isExpiryMsg_ = false;
  uint64_t claim_ = 0;
  int64_t minTimestamp_ = kNoTimestamp;
  int64_t maxTimestamp_ = kNoTimestamp;
};

// ---- Which batches leave together: a rule without I/O

enum class FlushKind : uint8_t {
  kReady,   // full ones, once they are worth a request
  kForced,  // what is there; but an open one may fill up when there are two others
  kAll,
};
struct FlushPlan {
  ProducerRecordBatch* last = nullptr;  // null: none leaves
  int numBatches = 0;
  uint64_t bytes = 0;
};
// Of the chain that begins with `head`. `readyBytes`: those of its full batches. `most`: how many
// batches may leave.
FlushPlan PlanFlush(ProducerRecordBatch* head, uint64_t readyBytes, FlushKind kind, int64_t most);

}  // namespace vexa::fs
