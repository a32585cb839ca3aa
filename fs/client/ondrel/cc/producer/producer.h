// Writes records to the topics of streams.
//
//   OndrelProducer* const producer = OndrelProducer::GetProducer({.config = &config});
//   producer->Send(record, callback, ctx, true);
//   producer->Close();
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/producer/bufferpool.h"
#include "fs/client/ondrel/cc/producer/flushschedule.h"
#include "fs/client/ondrel/cc/producer/producerrecord.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class OndrelTopicMetaEntry;
class OndrelTopicMetaEntryTag;
class ProducerTopicEntry;
struct ProducerInfo;  // idempotent.h
struct TopicSource;   // topiccreate.h

// Records wait in send buffers, one for each partition, until they fill a good row or have waited
// long enough; flushers of the write queue send them, and its jobs run the callbacks.
//
// Its opener holds it until Close. Buffers with records and flushes share it, so it lives as long
// as they do. Background work, which flushes old records and reads topics again, runs as steps of
// the worker pool, which end when the producer is closed. None of its locks is held during
// requests, callbacks, calls into Java, or while send buffers retire. They may be taken together in
// this order:
//   topicHashMapMtx_, ProducerTopicEntry::topicLock_, OndrelSendBuffer::mtx_, FlushSchedule's
//
// Any thread may call it, also callbacks: a Send from a callback never waits for memory, which
// might come back only after that callback. Flush and Close return EDEADLK there.
class OndrelProducer : public OndrelClient, public std::enable_shared_from_this<OndrelProducer> {
 public:
  // A topic that was read again, with the number of partitions it had before, or one that was
  // forgotten (0). Called without a lock, by threads of the library; a call that has begun may
  // outlast Close.
  struct TopicNews {
    std::string topicFullName;
    int32_t numFeeds;
  };
  struct Args {
    const OndrelConfig* config = nullptr;
    ApiCommonUserInfo* userInfo = nullptr;  // see OndrelClient::Connect
    const CredentialsMsg* creds = nullptr;
    bool isChangelog = false;
    bool isJava = false;  // message.max.bytes doesn't apply
    std::function<void(const std::vector<TopicNews>&)> onTopics = {};  // may be empty
  };
  // Null when the cluster can't be reached or the user isn't known.
  static OndrelProducer* GetProducer(const Args& args);
  ~OndrelProducer() override;

  // 0, and the callback will run exactly once; or an errno, and it won't. `block`: wait for memory
  // instead of returning ENOMEM. Waits for servers when the topic isn't known. EINVAL once the
  // producer is closing.
  int Send(ProducerRecordCommon* record, ProducerCallback cb, void* ctx, bool block);
  // Waits until the callbacks of all records sent before have run.
  int Flush();
  // Flushes, then releases the producer: the pointer can't be used afterwards. All callbacks have
  // run, also those of records that other threads were sending.
  int Close();

  // Creates the topic if the stream allows that.
  int GetNumPartitions(std::string_view topicFullName, int32_t* numFeeds);
  // `create`: as above; `fromDatabase`: read the topic again even if it is known. `tag` may be
  // null.
  int GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName, bool create,
                                      bool fromDatabase, int32_t* numFeeds, int32_t* topicUniq,
                                      OndrelTopicMetaEntryTag* tag);
  // For the changes of a table: makes sure that the topic exists and belongs to it.
  int MatchAndPossiblyCreateTopic(std::string_view topicFullName, const TopicSource& source,
                                  int32_t* topicUniq);
  // The number of partitions with records, in one of the topics that have some; 0: nothing is on
  // its way.
  void GetSendBuffersSize(int* count);

  bool isChangelog() const override { return isChangelog_; }

  // ---- For its buffers

  BufferPool& pool() { return pool_; }
  FlushSchedule& schedule() { return schedule_; }
  // Called when a server's answer, or the lack of one, suggests that the topic has changed.
  void RefreshTopicMetadataForTopic(const std::string& topicFullName);
  // Asks once for the id of a partition, and fills `info`. `isFinal`: another try is no use.
  // `beganMs`: when the first request for it was made.
  int InitProducerID(const SendTarget& target, int64_t beganMs, ProducerInfo* info, bool* isFinal);

 private:
  using TopicEntryRef = std::shared_ptr<ProducerTopicEntry>;

  explicit OndrelProducer(const Args& args);

  // producer.cc
  bool Refuses(ProducerRecordCommon* record) const {
    return shuttingDown_ && !record->isProducerExpiryMsg();
  }
  int AddToFeed(ProducerRecordCommon* record, uint32_t claim);
  // `hasChanged`: it failed only because the topic has just changed, so another try may help.
  int LookupOrPopulateSendBuffer(ProducerRecordCommon* record,
                                 std::shared_ptr<OndrelSendBuffer>* buffer, bool* hasChanged);
  void ActivateTimeBasedFlusher();
  void TimeBasedFlusher();
  // Flushes everything there is. `upTo`: see OndrelSendBuffer::StartFlush.
  struct StartedFlush {
    std::shared_ptr<OndrelSendBuffer> buffer;
    int64_t upTo;
  };
  std::vector<StartedFlush> StartFlushes();
  // Waits until all callbacks have run, also those of records that other threads are just sending.
  void Drain();
  void ExpireAllProducerIDs();  // idempotent.cc

  // producer-topics.cc
  std::string_view Normalized(std::string_view topicFullName) const;
  TopicEntryRef FindTopic(std::string_view topicFullName) const;
  // Creates the topic if necessary, and if the stream allows it. `source`: see MatchOrCreateTopic.
  int FetchTopicMetadataAndPossiblyCreateTopic(std::string_view topicFullName, bool create,
                                               const TopicSource* source, TopicEntryRef* entry);
  int ReadTopic(std::string_view stream, std::string_view topic, bool create,
                const TopicSource* source, OndrelTopicMetaEntry* meta);
  int InstallTopic(std::string_view topicFullName, const Fid& streamFid,
                   const OndrelTopicMetaEntry& meta, TopicEntryRef* entry);
  // Removes the entry from the table if it is there.
  void DropTopic(const TopicEntryRef& entry);

  // producer-refresh.cc
  void ScheduleRefresher(int64_t ms);
  void TopicMetadataRefresher();
  void RefreshRequested();
  void RefreshTopics(std::vector<TopicEntryRef> entries);
  void RefreshTopicsOf(std::string_view streamName, std::span<const TopicEntryRef> entries);
  int RefreshBatch(const OndrelStreamInfo& stream, std::span<const TopicEntryRef> entries);
  void PruneIdleTopics();

  const uint64_t id_;  // never used for another producer of the process
  const bool isChangelog_;
  const bool isJava_;
  const std::function<void(const std::vector<TopicNews>&)> onTopics_;
  std::shared_ptr<OndrelProducer> self_;  // its opener's share, until Close

  BufferPool pool_;
  FlushSchedule schedule_;
  std::atomic<bool> shuttingDown_{false};
  std::atomic<bool> timeBasedFlusherActivated_{false};

  mutable Mutex topicHashMapMtx_;
  // Keyed by full name, which the entry owns.
  std::unordered_map<std::string_view, TopicEntryRef> topicHashMap_
      VEXA_GUARDED_BY(topicHashMapMtx_);
  bool isClosed_ VEXA_GUARDED_BY(topicHashMapMtx_) = false;  // the table stays empty

  // Used by the refresher only.
  int64_t lastRefreshMs_ = 0;  // when all topics were last read
  int64_t lastPruneMs_ = 0;
  Mutex topicMetadataRefresherMtx_;  // innermost
  std::set<std::string> topicMetadataRefreshTopicList_ VEXA_GUARDED_BY(topicMetadataRefresherMtx_);
};

}  // namespace vexa::fs
