#include "fs/client/ondrel/cc/producer/sendbuffer.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/ondrel/cc/producer/flushschedule.h"
#include "fs/client/ondrel/cc/producer/idempotent.h"
#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

OndrelSendBuffer::OndrelSendBuffer(std::shared_ptr<OndrelProducer> producer, SendTarget target,
                                   OndrelTimestampType timestampType)
    : producer_(std::move(producer)),
      target_(std::move(target)),
      allowMultipleFlushBuffers_(producer_->config().parallelFlushersPerPartition_),
      timestampType_(timestampType) {}

OndrelSendBuffer::~OndrelSendBuffer() = default;

// ---- Adding records

void OndrelSendBuffer::AddBatch() {
  auto* const batch = new ProducerRecordBatch;
  batch->seqnum_ = ++numTotalBatches_;
  (head_ ? end_->next_ : head_) = batch;
  end_ = batch;
}

int OndrelSendBuffer::AddRecord(RecordCallbackCtx* record, uint32_t claim) {
  constexpr size_t kMostBytes = 1 << 20;
  const bool mayWait = !RunsCallbacks::Here();
  MutexLock lock(mtx_);
  for (;;) {
    if (state_ != kOpen) return ESTALE;
    if (pInfo_ && pInfo_->expired_) {
      TRACE(Ondrel, ERROR,
            "AddRecord: Producer id has expired for producer client id %s and partition %d",
            producer_->config().clientId().c_str(), target_.feedId);
      return ErrTicketExpired;
    }
    if (end_ && end_->AddRecordToBatch(record, claim)) break;
    if (totalSize_ < kMostBytes || !mayWait) {
      AddBatch();
      continue;  // a new batch takes any record
    }
    TRACE(Ondrel, DEBUG, "AddRecord: waiting on flushers, flushPendingSize_ %zu, totalSize_ %zu",
          flushPendingSize_, totalSize_.load());
    FlushReady();  // the last batch has just been closed
    cv_.Wait(mtx_);
  }
  if (!wasActive_.load(std::memory_order_relaxed)) {
    wasActive_.store(true, std::memory_order_relaxed);
  }
  if (totalSize_ == 0) {
    self_ = shared_from_this();
    producer_->schedule().Enter(this);
  }
  totalSize_ += claim;
  flushPendingSize_ += claim;
  UpdateSchedule();
  if (end_ != head_ || end_->IsClosed()) FlushReady();
  return 0;
}

// ---- Sending batches

void OndrelSendBuffer::UpdateSchedule() {
  const bool isEligible = allowMultipleFlushBuffers_ || inFlight_.Empty();
  producer_->schedule().SetPending(this, isEligible ? flushPendingSize_ : 0, totalSize_);
}

void OndrelSendBuffer::FlushReady() {
  while (EnqueueFlush(IsFlushing() ? FlushKind::kAll : FlushKind::kReady) > 0) {
  }
}

size_t OndrelSendBuffer::EnqueueFlush(FlushKind kind) {
  if (!head_ || (!allowMultipleFlushBuffers_ && !inFlight_.Empty())) return 0;
  const uint64_t ready = flushPendingSize_ - (end_->IsClosed() ? 0 : end_->claim());
  int64_t most = std::numeric_limits<int64_t>::max();
  if (producer_->config().isIdempotentProducer_) most = pInfo_ ? pInfo_->Room() : 0;
  FlushPlan plan = PlanFlush(head_, ready, kind, std::max<int64_t>(most, 1));
  if (!plan.last) return 0;
  if (most <= 0) {
    if (pInfo_ || initPIdInProgress_) return 0;  // continues when a flush or that request is done
    initPIdInProgress_ = true;
    WorkerPool::RunAfter(0, [self = shared_from_this()] { self->InitPID(clk::MonoMs(), 0); });
    return 0;
  }
  Leave(plan, 0);
  return plan.bytes;
}

void OndrelSendBuffer::Leave(const FlushPlan& plan, int err) {
  ProducerRecordBatch* const first = head_;
  head_ = std::exchange(plan.last->next_, nullptr);
  if (!head_) end_ = nullptr;
  if (pInfo_ && err == 0) {
    for (ProducerRecordBatch* b = first; b; b = b->next_) {
      b->idempotentProdId_ = pInfo_->producerID_;
      b->idempotentSeqNum_ = pInfo_->seqNum_++;
    }
  }
  auto* const flush =
      new OndrelFlushBuffer(shared_from_this(), first, plan.numBatches, plan.bytes, err);
  inFlight_.PushBack(flush);
  flushPendingSize_ -= plan.bytes;
  UpdateSchedule();
  g_WriteQueue.Enq(flush);
}

void OndrelSendBuffer::FailAll(int err) {
  if (!head_) return;
  FlushPlan all{.last = end_, .bytes = flushPendingSize_};
  for (const ProducerRecordBatch* b = head_; b; b = b->next_) ++all.numBatches;
  Leave(all, err);
}

void OndrelSendBuffer::FlusherDone(OndrelFlushBuffer* flush, int err) {
  std::shared_ptr<OndrelSendBuffer> last;  // released after the lock
  MutexLock lock(mtx_);
  if (pInfo_) {
    for (const ProducerRecordBatch* b = flush->batches(); b; b = b->next_) {
      if (b->idempotentSeqNum_ >= 0) pInfo_->Complete(b->idempotentSeqNum_);
    }
    if (err == ErrTicketExpired) pInfo_->expired_ = true;
  }
  inFlight_.Remove(flush);
  totalSize_ -= flush->size();
  UpdateSchedule();
  FlushReady();
  if (totalSize_ == 0) {
    producer_->schedule().Leave(this);
    last = std::move(self_);
  }
  cv_.NotifyAll();
}

// ---- Flushes

size_t OndrelSendBuffer::FlushNonBlocking() {
  MutexLock lock(mtx_);
  return EnqueueFlush(IsFlushing() ? FlushKind::kAll : FlushKind::kForced);
}

int64_t OndrelSendBuffer::StartFlush() {
  MutexLock lock(mtx_);
  flushUpTo_ = numTotalBatches_;
  FlushReady();
  return flushUpTo_;
}

void OndrelSendBuffer::WaitForFlush(int64_t upTo) {
  MutexLock lock(mtx_);
  while ((head_ && head_->seqnum_ <= upTo) ||
         (!inFlight_.Empty() && inFlight_.Front()->batches()->seqnum_ <= upTo)) {
    cv_.Wait(mtx_);
  }
}

void OndrelSendBuffer::Retire(Why why) {
  MutexLock lock(mtx_);
  if (state_ != kTopicDeleted) state_ = why == Why::kTopicDeleted ? kTopicDeleted : kReplaced;
  if (state_ == kTopicDeleted) FailAll(ENOENT);
  flushUpTo_ = numTotalBatches_;
  FlushReady();
  cv_.NotifyAll();  // senders that wait for room have to look elsewhere
}

// ---- The id of an idempotent producer

void OndrelSendBuffer::InitPID(int64_t beganMs, int numTries) {
  constexpr int64_t kPauseMs = 100, kLongestPauseMs = 1000;
  auto info = std::make_unique<ProducerInfo>();
  bool isFinal = false;
  const int err = producer_->InitProducerID(target_, beganMs, info.get(), &isFinal);
  if (err) {
    TRACE(Ondrel, ERROR, "InitProducerID failed, error = %d, topic %s", err,
          target_.topicFullName.c_str());
  }
  if (err && !isFinal) {
    WorkerPool::RunAfter(
        std::min((numTries + 1) * kPauseMs, kLongestPauseMs),
        [self = shared_from_this(), beganMs, numTries] { self->InitPID(beganMs, numTries + 1); });
    return;
  }
  MutexLock lock(mtx_);
  initPIdInProgress_ = false;
  if (err) {
    FailAll(err);
    return;
  }
  pInfo_ = std::move(info);
  // Sends what should have left in the meantime.
  flushUpTo_ = numTotalBatches_;
  FlushReady();
}

}  // namespace vexa::fs
