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

// Records wait in send buffers, one for each partition, until they make a good row or have waited
// long enough; flushers of the write queue send them, and its jobs run the callbacks.
//
// Whoever opened it holds it until Close; buffers with records and flushes share it, so that it
// goes after the last of them. What it does by itself, old records and news of topics, are steps of
// the worker pool, which end when it is closed. None of its locks is held during requests,
// callbacks, calls into Java, or while send buffers retire. In the order in which they may be held
// together:
//   topicHashMapMtx_, ProducerTopicEntry::topicLock_, OndrelSendBuffer::mtx_, FlushSchedule's
//
// Any thread may call it, also callbacks: a Send from one never waits for memory, for that may only
// come back after it; Flush and Close return EDEADLK there.
class OndrelProducer : public OndrelClient, public std::enable_shared_from_this<OndrelProducer> {
 public:
  // A topic that was read anew, with the partitions it had before, or one that was forgotten (0).
  // Called without a lock, by threads of the library; a call that has begun may outlast Close.
  struct TopicNews {
    std::string topicFullName;
    int32_t numFeeds;
  };
  struct Args {
    const OndrelConfig* config = nullptr;
    ApiCommonUserInfo* userInfo = nullptr;  // see OndrelClient::Connect
    const CredentialsMsg* creds = nullptr;
    bool isChangelog = false;
    bool isJava = false;  // message.max.bytes doesn't count
    std::function<void(const std::vector<TopicNews>&)> onTopics = {};  // may be empty
  };
  // Null when the cluster can't be reached or the user isn't known.
  static OndrelProducer* GetProducer(const Args& args);
  ~OndrelProducer() override;

  // 0, and the callback will run exactly once; or an errno, and it won't. `block`: may wait for
  // memory, else ENOMEM. Waits for servers when the topic isn't known. EINVAL once it is closing.
  int Send(ProducerRecordCommon* record, ProducerCallback cb, void* ctx, bool block);
  // Until the callbacks of all records sent before have run.
  int Flush();
  // Flushes, then lets the producer go: the pointer is of no use afterwards. All callbacks have
  // run, also those of records that other threads were sending.
  int Close();

  // Creates the topic if the stream allows that.
  int GetNumPartitions(std::string_view topicFullName, int32_t* numFeeds);
  // `create` as above; `fromDatabase`: whatever is known, read it again. `tag` may be null.
  int GetNumPartitionsTopicUniqAndTag(std::string_view topicFullName, bool create,
                                      bool fromDatabase, int32_t* numFeeds, int32_t* topicUniq,
                                      OndrelTopicMetaEntryTag* tag);
  // For the changes of a table: makes sure that the topic is there and belongs to it.
  int MatchAndPossiblyCreateTopic(std::string_view topicFullName, const TopicSource& source,
                                  int32_t* topicUniq);
  // The number of partitions with records, of one topic that has some; 0: nothing is on its way.
  void GetSendBuffersSize(int* count);

  bool isChangelog() const override { return isChangelog_; }

  // ---- For its buffers

  BufferPool& pool() { return pool_; }
  FlushSchedule& schedule() { return schedule_; }
  // Something that the server said, or didn't, makes it likely that the topic has changed.
  void RefreshTopicMetadataForTopic(const std::string& topicFullName);
  // Asks once for the id of a partition, and fills `info`. `isFinal`: there is no use in asking
  // again. `beganMs`: when the first request for it was made.
  int InitProducerID(const SendTarget& target, int64_t beganMs, ProducerInfo* info, bool* isFinal);

 private:
  using TopicEntryRef = std::shared_ptr<ProducerTopicEntry>;

  explicit OndrelProducer(const Args& args);

  // producer.cc
  bool Refuses(ProducerRecordCommon* record) const {
    return shuttingDown_ && !record->isProducerExpiryMsg();
  }
  int AddToFeed(ProducerRecordCommon* record, uint32_t claim);
  int LookupOrPopulateSendBuffer(ProducerRecordCommon* record,
                                 std::shared_ptr<OndrelSendBuffer>* buffer);
  void ActivateTimeBasedFlusher();
  void TimeBasedFlusher();
  // All that is there leaves; `upTo`: see OndrelSendBuffer::StartFlush.
  struct StartedFlush {
    std::shared_ptr<OndrelSendBuffer> buffer;
    int64_t upTo;
  };
  std::vector<StartedFlush> StartFlushes();
  // Until all callbacks have run, also those of records that other threads are just sending.
  void Drain();
  void ExpireAllProducerIDs();  // idempotent.cc

  // producer-topics.cc
  std::string_view Normalized(std::string_view topicFullName) const;
  TopicEntryRef FindTopic(std::string_view topicFullName) const;
  // Creates it if need be, and if the stream allows it. `source`: see MatchOrCreateTopic.
  int FetchTopicMetadataAndPossiblyCreateTopic(std::string_view topicFullName, bool create,
                                               const TopicSource* source, TopicEntryRef* entry);
  int ReadTopic(std::string_view stream, std::string_view topic, bool create,
                const TopicSource* source, OndrelTopicMetaEntry* meta);
  int InstallTopic(std::string_view topicFullName, const Fid& streamFid,
                   const OndrelTopicMetaEntry& meta, TopicEntryRef* entry);
  // Out of the table, if it is there.
  void DropTopic(const TopicEntryRef& entry);

  // producer-refresh.cc
  void ScheduleRefresher(int64_t ms);
  void TopicMetadataRefresher();
  void RefreshRequested();
  void RefreshTopics(std::vector<TopicEntryRef> entries);
  void RefreshTopicsOf(std::string_view streamName, std::span<const TopicEntryRef> entries);
  int RefreshBatch(const OndrelStreamInfo& stream, std::span<const TopicEntryRef> entries);
  void PruneIdleTopics();

  const uint64_t id_;  // no other producer of the process ever has it
  const bool isChangelog_;
  const bool isJava_;
  const std::function<void(const std::vector<TopicNews>&)> onTopics_;
  std::shared_ptr<OndrelProducer> self_;  // of whoever opened it, until Close

  BufferPool pool_;
  FlushSchedule schedule_;
  std::atomic<bool> shuttingDown_{false};
  std::atomic<bool> timeBasedFlusherActivated_{false};

  mutable Mutex topicHashMapMtx_;
  // By full name, which the entry owns.
  std::unordered_map<std::string_view, TopicEntryRef> topicHashMap_
      VEXA_GUARDED_BY(topicHashMapMtx_);
  bool isClosed_ VEXA_GUARDED_BY(topicHashMapMtx_) = false;  // the table stays empty

  // The refresher's alone.
  int64_t lastRefreshMs_ = 0;  // of all topics
  int64_t lastPruneMs_ = 0;
  Mutex topicMetadataRefresherMtx_;  // innermost
  std::set<std::string> topicMetadataRefreshTopicList_ VEXA_GUARDED_BY(topicMetadataRefresherMtx_);
};

}  // namespace vexa::fs
