// Writes records to the topics of streams.
//
//   OndrelProducer* const producer = OndrelProducer::GetProducer({.config = &config});
//   producer->Send(record, callback, ctx, true);
//   producer->Close();
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/client.h"
#include "fs/client/ondrel/cc/producer/producerrecord.h"

namespace vexa::fs {

class OndrelTopicMetaEntryTag;
struct TopicSource;  // topiccreate.h

// Records wait in send buffers, one for each partition, until they make a good row or have waited
// long enough; flushers of the write queue send them, and its jobs run the callbacks.
//
// Whoever opened it holds it until Close; buffers with records, flushes and background threads
// share it, so that it goes after the last of them. None of its locks is held during requests,
// callbacks, calls into Java, or while send buffers retire. In the order in which they may be held
// together:
//   topicHashMapMtx_, ProducerTopicEntry::topicLock_, OndrelSendBuffer::mtx_, bucketsMtx_
//
// Any thread may call it, also callbacks: a Send from one never waits for memory, for that may only
// come back after it; Flush and Close return EDEADLK there.
class OndrelProducer : public OndrelClient, public std::enable_shared_from_this<OndrelProducer> {
 public:
  // A topic that was read anew, with the partitions it had before, or one that was forgotten (0).
  // Called by the producer's own thread, without a lock.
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
  // memory, else ENOMEM. Waits for servers when the topic isn't known.
  int Send(ProducerRecordCommon* record, ProducerCallback cb, void* ctx, bool block);
  // Until the callbacks of all records sent before have run.
  int Flush();
  // Flushes, then lets the producer go: the pointer is of no use afterwards.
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

 private:
  explicit OndrelProducer(const Args& args);

  const bool isChangelog_;
  std::shared_ptr<OndrelProducer> self_;  // of whoever opened it, until Close
};

}  // namespace vexa::fs
