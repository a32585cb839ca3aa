/*
 * Takes records from programs, puts each into the send buffer of its partition, and sees to it
 * that the buffers are flushed. Send claims memory from the pool, then AddToFeed finds the buffer,
 * in the cache of the record's feed or through the topic's entry, and starts over if the topic has
 * just changed. A timed step flushes old buffers while memory is in use. Close first turns new
 * records away, then waits until no memory is claimed, and only then closes the topics.
 */
#include "fs/client/ondrel/cc/producer/producer.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/ondrel/cc/producer/keyhash.h"
#include "fs/client/ondrel/cc/producer/producertopicentry.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

// ---- Opening and closing

static uint64_t NextId() {
  // The first id is 1. Feeds cache buffers by id, and as ids aren't reused, a new producer can't
  // be taken for a closed one, even at the same address.
  static std::atomic<uint64_t> last{0};
  return ++last;
}

OndrelProducer::OndrelProducer(const Args& args)
    : OndrelClient(kProducer, args.config),
      id_(NextId()),
      isChangelog_(args.isChangelog),
      isJava_(args.isJava),
      onTopics_(args.onTopics),
      pool_(config_.bufferMaxSize_),
      schedule_(&pool_) {}

OndrelProducer::~OndrelProducer() = default;

OndrelProducer* OndrelProducer::GetProducer(const Args& args) {
  // The constructor is private, so make_shared can't call it. If Connect fails, this share frees
  // the producer.
  std::shared_ptr<OndrelProducer> producer(new OndrelProducer(args));
  if (const int err = producer->Connect(args.userInfo, args.creds)) {
    TRACE(Ondrel, ERROR, "OndrelProducer ctor returned %d", err);
    return nullptr;
  }
  // The producer holds itself from here on, which is what keeps the returned pointer valid until
  // Close.
  producer->self_ = producer;
  // No topic is known yet, so the first full reading can wait for a whole maximum age. Set before
  // the refresher starts, as that runs on another thread.
  producer->lastRefreshMs_ = clk::MonoMs();
  producer->ScheduleRefresher(0);
  return producer.get();
}

int OndrelProducer::Close() {
  // Draining waits for all callbacks, and this thread is in the middle of one, so it would wait
  // for itself.
  if (RunsCallbacks::Here()) return EDEADLK;
  // Only the first caller goes on. Another one gets 0 at once, perhaps before the first is done.
  if (shuttingDown_.exchange(true)) return 0;
  InvalidateMagic();
  Drain();
  if (config_.isIdempotentProducer_) {
    // Refuses still lets expiry messages through, and the second Drain waits for those.
    ExpireAllProducerIDs();
    Drain();
  }
  decltype(topicHashMap_) topics;
  {
    MutexLock lock(topicHashMapMtx_);
    isClosed_ = true;
    topics.swap(topicHashMap_);
  }
  for (const auto& [name, entry] : topics) entry->Close();
  CloseClient();
  // If this is the last share, the producer is destroyed when the function returns, so no member
  // may be used below.
  const std::shared_ptr<OndrelProducer> last = std::move(self_);
  return 0;
}

// ---- Records

int OndrelProducer::Send(ProducerRecordCommon* record, ProducerCallback cb, void* ctx, bool block) {
  if (!record || (!cb && !isJava_) || Refuses(record)) {
    TRACE(Ondrel, ERROR, "Send:  invalid inputs record (%p), cb (%d), shuttingDown_ (%d)", record,
          cb != nullptr, shuttingDown_.load());
    return EINVAL;
  }
  const size_t keySz = record->key().size(), valueSz = record->value().size();
  // A negative limit counts as 0. Cast as it is, -1 would become a huge size, and no record would
  // be too big.
  if (!isJava_ && valueSz > static_cast<size_t>(std::max(config_.maxMessageSize_, 0))) {
    TRACE(Ondrel, ERROR, "Send:  message size too big (%zu), configued Max size (%d)", valueSz,
          config_.maxMessageSize_);
    return E2BIG;
  }
  using WhenFull = BufferPool::WhenFull;
  const WhenFull whenFull = !block                  ? WhenFull::kFail
                            : RunsCallbacks::Here() ? WhenFull::kExceed
                                                    : WhenFull::kWait;
  uint32_t claim = 0;
  if (const int err = pool_.GetClaimForRecord(keySz + valueSz, whenFull, &claim)) {
    TRACE(Ondrel, ERROR,
          "Send failed: Error %d, Message too large: keySz %zu, valueSz %zu or            "
          "producer buffer is full. Buffer memory %lu",
          err, keySz, valueSz, pool_.MaxPoolSz());
    return err;
  }
  *record->cbCtx() = {.record_ = record, .cb_ = cb, .ctx_ = ctx};
  if (const int err = AddToFeed(record, claim)) {
    // Without this, the pool would never become empty and Close would wait forever. After a
    // success the claim is no longer Send's to release.
    pool_.ReleaseClaim(claim);
    return err;
  }
  // From here on the record must not be touched: its callback may have run.
  if (shuttingDown_) StartFlushes();  // Close may have flushed before this record came
  ActivateTimeBasedFlusher();
  if (schedule_.NeedsForceFlush()) schedule_.CheckAndForceFlush();
  // Slows senders down while the flushers are behind. Callbacks run in jobs of this same queue, so
  // they mustn't wait for it.
  if (g_WriteQueue.IsFull() && !RunsCallbacks::Here()) g_WriteQueue.Wait();
  return 0;
}

// Tries the buffer that the feed has cached for this producer first, which spares the lookup of
// the topic. The loop ends with success or with an error that another try wouldn't mend.
int OndrelProducer::AddToFeed(ProducerRecordCommon* record, uint32_t claim) {
  OndrelTopicFeed* const feed = record->topicFeed();
  std::shared_ptr<OndrelSendBuffer> buffer;
  if (feed) {
    feed->Normalize(clusterPath());
    buffer = feed->GetCachedSendBufferWithRefCount(id_);
  }
  for (;;) {
    // Close waits for all claims, so either it sees this one, or the sender sees here that it has
    // begun.
    if (Refuses(record)) {
      TRACE(Ondrel, ERROR, "AddRecord: producer shutting down.  Cannot add record");
      return EINVAL;
    }
    int err = 0;
    bool hasChanged = false;
    if (!buffer) {
      err = LookupOrPopulateSendBuffer(record, &buffer, &hasChanged);
      if (err == 0 && feed) feed->SetCachedSendBufferWithRefCount(id_, buffer);
    }
    if (err == 0) {
      err = buffer->AddRecord(record->cbCtx(), claim);
      // Here ESTALE says that the buffer takes no more records, for instance a cached one whose
      // topic was dropped.
      hasChanged = err == ESTALE;
    }
    // The topic's new state is known, or will be looked up.
    if (!hasChanged) {
      if (err) {
        TRACE(Ondrel, ERROR, "AddRecord failed. %d, topic %s", err,
              std::string(record->topicFullName()).c_str());
      }
      return err;
    }
    // Makes the next round look the topic up; otherwise it would try the same buffer again.
    buffer.reset();
  }
}

int OndrelProducer::LookupOrPopulateSendBuffer(ProducerRecordCommon* record,
                                               std::shared_ptr<OndrelSendBuffer>* buffer,
                                               bool* hasChanged) {
  // AddToFeed has already normalized the name of a record with a feed.
  const std::string_view name =
      record->topicFeed() ? record->topicFullName() : Normalized(record->topicFullName());
  TopicEntryRef entry = FindTopic(name);
  if (!entry || entry->isDeleted()) {
    TRACE(Ondrel, DEBUG, "Send: auto-creating topic %.*s", static_cast<int>(name.size()),
          name.data());
    int err = FetchTopicMetadataAndPossiblyCreateTopic(name, true, nullptr, &entry);
    // That stream is gone, but there may be a new one of its name.
    if (err == ESTALE) {
      err = FetchTopicMetadataAndPossiblyCreateTopic(name, true, nullptr, &entry);
    }
    if (err) {
      TRACE(Ondrel, ERROR, "Send: fetch topic metadata and create failed, err %d, topic %.*s", err,
            static_cast<int>(name.size()), name.data());
      return err;
    }
  }
  const int32_t feedId = record->topicFeedID();
  const StringRef key = record->key();
  int err;
  // A partition that the record names wins, even over a key. A key picks the partition by its
  // hash, and a record with neither goes where the entry's sticky choice points.
  if (feedId != -1) {
    err = entry->GetSendBufferAtIndex(feedId, buffer);
  } else if (key.empty()) {
    err = entry->GetSendBufferForStickyRR(buffer);
  } else {
    err = entry->GetSendBufferForKey(CalculateTopicFeedHashFromKey(key), buffer);
  }
  if (err == EINVAL) {
    TRACE(Ondrel, ERROR, "Send: invalid partition id received. Partition %d, topic %.*s", feedId,
          static_cast<int>(name.size()), name.data());
  }
  *hasChanged = err == ESTALE || err == ENOENT;  // just deleted: it can be created again
  return err;
}

// ---- Flushes

// Runs only while there are records. Either a sender sees that it is about to stop, or it sees the
// sender's record.
void OndrelProducer::ActivateTimeBasedFlusher() {
  // The load is the cheap way out for the usual case, a flusher that is already active. The
  // exchange decides between senders that both saw false, so only one schedules the step.
  if (timeBasedFlusherActivated_.load() || timeBasedFlusherActivated_.exchange(true)) return;
  // With 3000 ms the step runs after 1500. 1 / 2 is 0, which is raised to 1.
  WorkerPool::RunAfter(std::max<int64_t>(config_.bufferMaxMillis_ / 2, 1),
                       [weak = weak_from_this()] {
                         if (const auto producer = weak.lock()) producer->TimeBasedFlusher();
                       });
}

void OndrelProducer::TimeBasedFlusher() {
  schedule_.FlushIdleBuffers();
  // Has to come before the look at the pool. The other way round, a sender could claim memory
  // after the look and still see the flag set, and its record would have no flusher.
  timeBasedFlusherActivated_ = false;
  if (pool_.BytesUsed() > 0) ActivateTimeBasedFlusher();
}

// Starts all flushes before the caller waits for any, so that they can go on side by side.
std::vector<OndrelProducer::StartedFlush> OndrelProducer::StartFlushes() {
  std::vector<StartedFlush> flushes;
  for (const auto& buffer : schedule_.Busy()) flushes.push_back({buffer, buffer->StartFlush()});
  return flushes;
}

void OndrelProducer::Drain() {
  StartFlushes();
  // Claims count from before a record reaches its buffer, so this covers records that no flush has
  // seen yet.
  pool_.WaitUntilEmpty();
}

int OndrelProducer::Flush() {
  if (RunsCallbacks::Here()) return EDEADLK;
  if (shuttingDown_) {
    TRACE(Ondrel, ERROR, "Flush:  shutting down producer, cannot flush anymore.");
    return EINVAL;
  }
  // Waits for each buffer only up to the point noted at the start, so records that other threads
  // keep adding don't hold it up.
  for (const StartedFlush& flush : StartFlushes()) flush.buffer->WaitForFlush(flush.upTo);
  return 0;
}

void OndrelProducer::GetSendBuffersSize(int* count) {
  if (shuttingDown_) return;
  const auto busy = schedule_.Busy();
  // Counts the buffers that share the topic of the first: for a, a, b it adds 2. It adds to
  // `count`, so the caller has to set that to 0 before.
  for (const auto& buffer : busy) {
    *count += buffer->target().topicFullName == busy.front()->target().topicFullName;
  }
}

}  // namespace vexa::fs
