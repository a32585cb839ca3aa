// Positions of partitions: what is committed, where reading goes on, and seeks.
#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/ondrel/cc/listener/cursor.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// ---- Committed offsets

static int FetchTopicUniq(const OndrelStreamInfo& stream, const OndrelTopicFeed& feed,
                          int32_t* topicUniq) {
  OndrelTopicMetaEntry entry;
  // On failure topicUniq stays untouched.
  if (const int err = LookupTopicMetaEntry(stream, feed.topicName(), &entry)) return err;
  const std::string name(feed.topicName());
  // A deleted topic can still have an entry, so finding one isn't enough.
  if (entry.isdeleted()) {
    TRACE(Ondrel, DEBUG, "Stream %s topic %s is deleted", stream.streamName_.c_str(), name.c_str());
    return ENOENT;
  }
  const auto& ids = entry.feedids();
  // The topic exists but not this partition, hence EINVAL rather than the ENOENT of a missing
  // topic.
  if (std::find(ids.begin(), ids.end(), feed.topicFeedID()) == ids.end()) {
    TRACE(Ondrel, DEBUG, "Stream %s topic %s does not have feed with id %d",
          stream.streamName_.c_str(), name.c_str(), feed.topicFeedID());
    return EINVAL;
  }
  *topicUniq = entry.topicuniq();
  return 0;
}

int32_t ListenerImpl::QueryCommitted(OndrelTopicFeed* feed, int64_t* offset,
                                     std::string* metadata) {
  *offset = 0;
  // Has to come before FindFeed, which compares with normalized names.
  feed->Normalize(clusterPath());
  bool isRead;
  {
    MutexLock lock(listenerMtx_);
    if (closed_) return EINVAL;
    const FeedBuffer* const buffer = FindFeed(*feed);
    isRead = buffer != nullptr;
    // A commit known to this listener answers without asking a server. Otherwise the group's
    // stored cursor is fetched below.
    if (buffer && buffer->commitOff_ != FeedBuffer::kInvalidOffset) {
      *offset = buffer->commitOff_;
      if (metadata) *metadata = buffer->commitMetadata_;
      return 0;
    }
  }
  for (bool isSecondTry = false;; isSecondTry = true) {
    OndrelStreamRef stream;
    if (const int err = OpenStreamAndCache(feed->streamName(), &stream)) return err;
    int32_t topicUniq = 0;
    int err = FetchTopicUniq(*stream, *feed, &topicUniq);
    // Without a group there is no cursor to fetch. ENOMSG says that the partition is subscribed
    // but has no commit, which QueryPosition relies on; ENOENT says that it isn't subscribed.
    // Errors about the topic itself come first.
    if (err == 0 && config_.groupId_.empty()) return isRead ? ENOMSG : ENOENT;
    if (err == 0) {
      err = FetchCursor(*stream, *feed, topicUniq, config_.groupId_, offset, metadata);
    }
    CloseStream(stream, err);
    // That stream is gone, but there may be a new one of its name.
    if (err != ESTALE || isSecondTry) return err;
  }
}

// ---- Positions

int32_t ListenerImpl::QueryPosition(OndrelTopicFeed* feed, int64_t* offset) {
  *offset = 0;
  feed->Normalize(clusterPath());
  FeedBufferRef buffer;
  bool isKnown;
  {
    MutexLock lock(listenerMtx_);
    if (closed_) return EINVAL;
    FeedBuffer* const found = FindFeed(*feed);
    if (!found) {
      TRACE(Ondrel, ERROR, "Positioned queried for a unsubscribed feed");
      return ENOENT;
    }
    isKnown = found->GetNextSeqNum(offset);
    // Once a message has been read, the position follows from it and no server is asked.
    if (found->lastReadOff_ != FeedBuffer::kInvalidOffset) return 0;
    // Keeps the buffer alive for the calls below, which run without the lock.
    buffer = found->shared_from_this();
  }
  int64_t from = *offset;
  if (!isKnown) {
    const int err = QueryCommitted(feed, offset, nullptr);
    // ENOMSG just means that nothing is committed. Other errors end the query.
    if (err && err != ENOMSG) return err;
    isKnown = err == 0;
    const int64_t end = buffer->feedInfo_->maxSeqNumAtCreate();
    // Without a commit, a consumer that starts at the latest offset stands at the end noted when
    // the partition was created here. If that end is still unknown, the server is asked; if it is
    // -1, the first message decides.
    if (!isKnown && config_.autoOffsetReset_ == RESET_LATEST_OFFSET && end != -1) {
      if (end == OndrelTopicFeed::kUnknownEnd) return FindEnd(*buffer, offset);
      *offset = end;
      return 0;
    }
  }
  // Messages there may have expired.
  int64_t first = 0;
  const int err = FindFirstMessage(*buffer, from, &first);
  // With a commit at 40 and the first remaining message at 100, the position is 100; with a commit
  // at 250 it stays 250.
  if (err == 0) *offset = std::max(*offset, first);
  // A known position stands even if the first message couldn't be found.
  return isKnown ? 0 : err;
}

// ---- Seeks

int32_t ListenerImpl::Seek(const TopicFeeds& feeds, std::vector<int64_t>* offsets) {
  // The largest offset stands for the end of the partition. It is replaced in the caller's vector
  // by the offset found.
  constexpr int64_t kEnd = std::numeric_limits<int64_t>::max();
  struct End {
    FeedBufferRef feed;
    int64_t* offset;
    int err = 0;
  };
  for (OndrelTopicFeed* const feed : feeds) feed->Normalize(clusterPath());
  std::vector<FeedBufferRef> found;
  std::vector<End> ends;
  {
    MutexLock lock(listenerMtx_);
    if (closed_) return EINVAL;
    for (size_t i = 0; i < feeds.size(); ++i) {
      FeedBuffer* const feed = FindFeed(*feeds[i]);
      // All partitions are checked before one is moved, so this error leaves every position as it
      // was.
      if (!feed) {
        TRACE(Ondrel, ERROR, "Seek called on unsubscribed partitions");
        return ENOENT;
      }
      found.push_back(feed->shared_from_this());
      if ((*offsets)[i] == kEnd) ends.push_back({found.back(), &(*offsets)[i]});
    }
  }
  // Asks for all ends together, without the lock. Each entry writes through its own pointer into
  // offsets, which must not be resized meanwhile.
  AllAtOnce(&ends, [this](End& end) {
    end.err = FindEnd(*end.feed, end.offset);
    CloseStream(end.feed->sinfo_, end.err);
  });
  Released released;
  std::vector<FeedBufferRef> gone;  // released after the lock
  {
    MutexLock lock(listenerMtx_);
    for (size_t i = 0; i < feeds.size(); ++i) {
      // Looked up again, because the partition may have been dropped while the lock was free.
      const auto it = subscrToFeedBufferMap_.find(feeds[i]);
      // An offset that is still kEnd belongs to an end that couldn't be found; that partition
      // stays where it is.
      if (it == subscrToFeedBufferMap_.end() || (*offsets)[i] == kEnd) continue;
      // The name may by now belong to another topic, for which the offset means nothing.
      if (!it->second->IsOfSameTopic(*found[i])) continue;
      gone.push_back(it->second);
      // Negative offsets become 0: -5 seeks to the beginning.
      it->second = Restart(it->second.get(), std::max<int64_t>((*offsets)[i], 0), &released);
    }
  }
  const auto failed =
      std::find_if(ends.begin(), ends.end(), [](const End& end) { return end.err != 0; });
  // Returns the first failure among the ends. The other partitions have been moved all the same.
  return failed == ends.end() ? 0 : failed->err;
}

// What is under way for the partition doesn't reach the new buffer. A seek ends a pause, but
// doesn't revive a partition that is about to go.
FeedBufferRef ListenerImpl::Restart(FeedBuffer* before, int64_t offset, Released* released) {
  const auto feed = std::make_shared<FeedBuffer>(config_, before->sinfo_, before->feedInfo_,
                                                 before->parentTopic_, &offset);
  // Taken from the old buffer before DisablePolling changes it.
  feed->pollingEnabled_ = before->pollingEnabled_ || before->paused_;
  DisablePolling(before, released);
  Forget(before);
  // The index gets a plain pointer. Seek stores the returned reference under the same lock, which
  // keeps the buffer alive.
  feedsByPrefix_.emplace(feed->seqPrefix_, feed.get());
  Activate(feed.get());
  return feed;
}

}  // namespace vexa::fs
