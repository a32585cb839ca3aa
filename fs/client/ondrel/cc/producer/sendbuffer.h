// The records of one partition on their way to its server.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "fs/client/ondrel/cc/producer/flushbuffer.h"
#include "fs/client/ondrel/cc/producer/recordbatch.h"
#include "fs/common/fid.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class OndrelProducer;
struct ProducerInfo;  // idempotent.h
enum OndrelTimestampType : int;

// What a send buffer has to know of its topic. Stays valid when the topic's entry changes or goes.
struct SendTarget {
  std::string topicFullName;
  size_t streamNameSz = 0;
  Fid streamFid;  // the stream's table: another table means another stream of that name
  int32_t topicUniq = 0;
  int32_t feedIndex = 0;  // the partition's number for callbacks
  int32_t feedId = 0;

  std::string_view streamName() const {
    return std::string_view(topicFullName).substr(0, streamNameSz);
  }
  std::string_view topicName() const {
    return std::string_view(topicFullName).substr(streamNameSz + 1);
  }
};

// Where a batch is, and who may touch it:
//   waiting   in the chain, and the last one takes records. Guarded by mtx_
//   leaving   an OndrelFlushBuffer has it, which a flusher of the write queue sends. After the
//             server's answer a job runs the callbacks, then gives the memory back
//
// Shared by the topic's entry, by handles that cache it, by senders for the time of a call, and by
// its flushes. While it holds records it also keeps itself alive, so that they leave whatever
// happens to the entry, and the destructor never has to wait.
//
// mtx_ is free during requests, callbacks and the release of batches. Under it only the lock of the
// producer's FlushSchedule and innermost ones are taken. Any thread may call it.
class OndrelSendBuffer : public std::enable_shared_from_this<OndrelSendBuffer> {
 public:
  OndrelSendBuffer(std::shared_ptr<OndrelProducer> producer, SendTarget target,
                   OndrelTimestampType timestampType);
  ~OndrelSendBuffer();
  OndrelSendBuffer(const OndrelSendBuffer&) = delete;
  OndrelSendBuffer& operator=(const OndrelSendBuffer&) = delete;

  const SendTarget& target() const { return target_; }
  OndrelProducer& producer() const { return *producer_; }
  // A topic's type can change without a new incarnation.
  OndrelTimestampType timestampType() const {
    return timestampType_.load(std::memory_order_relaxed);
  }
  void SetTimestampType(OndrelTimestampType type) {
    timestampType_.store(type, std::memory_order_relaxed);
  }

  // 0, and the record belongs to the producer until its callback. ESTALE: this buffer takes no more
  // records, and the sender has to look the topic up again. ErrTicketExpired (127): the server has
  // forgotten the id of an idempotent producer.
  //
  // Waits while the partition has too many bytes, unless called by a callback.
  int AddRecord(RecordCallbackCtx* record, uint32_t claim);

  // Flushes what is there; the last batch may stay if it isn't closed. Returns the number of bytes.
  size_t FlushNonBlocking();
  // Lets everything that is there leave as soon as it can. Returns the number for `WaitForFlush`.
  int64_t StartFlush();
  // Waits until the callbacks of all records that were there at that time have run.
  void WaitForFlush(int64_t upTo);

  // Called when the entry doesn't need it any more. Its records are still sent, unless the topic
  // was deleted: then they fail with ENOENT.
  enum class Why : uint8_t { kReplaced, kTopicDeleted };
  void Retire(Why why);

  // No records, or all have had their callbacks.
  bool IsEmpty() const { return totalSize_.load(std::memory_order_relaxed) == 0; }
  // Whether records came since the last call, or are there.
  bool TakeActive() { return wasActive_.exchange(false, std::memory_order_relaxed) || !IsEmpty(); }

  // For OndrelFlushBuffer, when the callbacks have run. `err`: the first error of the flush.
  void FlusherDone(OndrelFlushBuffer* flush, int err);

  // For FlushSchedule, under its lock.
  ListLink<OndrelSendBuffer> busyLink, sizeBucketLink;
  std::atomic<bool> markedForIdleFlush{false};
  size_t bucketSize = 0, heldSize = 0;  // under mtx_

 private:
  enum State : uint8_t { kOpen, kReplaced, kTopicDeleted };

  void AddBatch() VEXA_REQUIRES(mtx_);
  bool IsFlushing() const VEXA_REQUIRES(mtx_) { return head_ && head_->seqnum_ <= flushUpTo_; }
  // Sends whatever may and must leave. Never waits.
  void FlushReady() VEXA_REQUIRES(mtx_);
  size_t EnqueueFlush(FlushKind kind) VEXA_REQUIRES(mtx_);
  // Takes these batches from the front of the chain. With an error they fail instead of being sent.
  void Leave(const FlushPlan& plan, int err) VEXA_REQUIRES(mtx_);
  void FailAll(int err) VEXA_REQUIRES(mtx_);
  void UpdateSchedule() VEXA_REQUIRES(mtx_);
  // Asks for the id of an idempotent producer until there is one, or no hope of one.
  void InitPID(int64_t beganMs, int numTries);

  const std::shared_ptr<OndrelProducer> producer_;
  const SendTarget target_;
  const bool allowMultipleFlushBuffers_;
  std::atomic<OndrelTimestampType> timestampType_;
  std::atomic<size_t> totalSize_{0};  // changed under mtx_
  std::atomic<bool> wasActive_{false};

  Mutex mtx_;
  CondVar cv_;  // signalled when a flush is done
  State state_ VEXA_GUARDED_BY(mtx_) = kOpen;
  ProducerRecordBatch* head_ VEXA_GUARDED_BY(mtx_) = nullptr;  // the oldest
  ProducerRecordBatch* end_ VEXA_GUARDED_BY(mtx_) = nullptr;
  int64_t numTotalBatches_ VEXA_GUARDED_BY(mtx_) = 0;  // ever made
  int64_t flushUpTo_ VEXA_GUARDED_BY(mtx_) = 0;        // batches up to this one don't fill up
  size_t flushPendingSize_ VEXA_GUARDED_BY(mtx_) = 0;  // of the chain
  LinkedList<OndrelFlushBuffer, &OndrelFlushBuffer::link> inFlight_ VEXA_GUARDED_BY(mtx_);
  std::unique_ptr<ProducerInfo> pInfo_ VEXA_GUARDED_BY(mtx_);  // null: no id yet
  bool initPIdInProgress_ VEXA_GUARDED_BY(mtx_) = false;
  std::shared_ptr<OndrelSendBuffer> self_ VEXA_GUARDED_BY(mtx_);  // while it isn't empty
};

}  // namespace vexa::fs
