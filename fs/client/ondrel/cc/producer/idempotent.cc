#include "fs/client/ondrel/cc/producer/idempotent.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/client/ondrel/cc/producer/producertopicentry.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Errors for which another try is no use.
static bool IsFinalForId(int err) { return err == EACCES || err == ENOSYS || err == EPROTO; }

int OndrelProducer::InitProducerID(const SendTarget& target, int64_t beganMs, ProducerInfo* info,
                                   bool* isFinal) {
  OndrelStreamRef stream;
  int cause = 0;
  int err = OpenStreamAndCache(target.streamName(), &stream, &cause);
  if (err == 0 && stream->fid() != target.streamFid) cause = err = ESTALE;
  if (err == 0) {
    const ActAs user(stream->user_);
    InitPIDResponse reply;
    cause = err = ::vexa::fs::InitProducerID(stream->inode_.get(), &reply);
    if (err == 0 && reply.windowsize() == 0) cause = err = EPROTO;
    info->producerID_ = static_cast<int32_t>(reply.producerid());
    info->windowSize_ = reply.windowsize();
    CloseStream(stream, err);
  }
  const bool isSoft = !GetDefaultVexClient().mountMode().IsHard();
  *isFinal = IsFinalForId(err) || IsStreamGone(cause) ||
             (isSoft && clk::MonoMs() - beganMs >= kSoftProducerIdMs);
  return err;
}

// ---- The end of the ids

namespace {

struct ExpiryRecord {
  explicit ExpiryRecord(const ProducerTopicEntry& topic, int32_t feedId)
      : feed(topic.streamName(), topic.topicName(), feedId, false) {}

  OndrelTopicFeed feed;
  ProducerRecordC record{&feed, {}, {}, -1, true};
};

void ExpirationDone(int, OndrelHandle, int, int64_t, void* ctx) {
  delete static_cast<ExpiryRecord*>(ctx);
}

}  // namespace

void OndrelProducer::ExpireAllProducerIDs() {
  std::vector<TopicEntryRef> topics;
  {
    MutexLock lock(topicHashMapMtx_);
    for (const auto& [name, entry] : topicHashMap_) topics.push_back(entry);
  }
  for (const TopicEntryRef& topic : topics) {
    const int32_t numFeeds = topic->numFeeds();
    for (int32_t i = 0; i < numFeeds; ++i) {
      auto* const expiry = new ExpiryRecord(*topic, i);
      if (Send(&expiry->record, ExpirationDone, expiry, true) != 0) delete expiry;
    }
  }
}

}  // namespace vexa::fs
