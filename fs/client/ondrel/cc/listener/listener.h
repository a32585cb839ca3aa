// Reads the messages of streams' topics.
//
//   ListenerImpl* const consumer = ListenerImpl::GetListener({.config = &config});
//   consumer->SubscribeTopics({"/apps/s1:orders"}, nullptr);
//   while (consumer->Poll(&results, 1000) == 0) ...
//   consumer->Close(5000);
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "fs/client/ondrel/cc/client.h"
#include "fs/client/ondrel/cc/listener/callbacks.h"
#include "fs/client/ondrel/cc/listener/feedbuffer.h"
#include "fs/client/ondrel/cc/listener/topicentry.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class JoinGroupDesc;
class JoinGroupResponse;
class ListenerResultSet;  // resultset.h

// Partitions by their handles, which the value keeps.
struct TopicFeedHash {
  size_t operator()(const OndrelTopicFeed* feed) const { return feed->hash(); }
};
struct TopicFeedEqual {
  bool operator()(const OndrelTopicFeed* a, const OndrelTopicFeed* b) const {
    return a->equals(*b);
  }
};
using TopicFeedToFeedBuffer =
    std::unordered_map<const OndrelTopicFeed*, FeedBufferRef, TopicFeedHash, TopicFeedEqual>;

// One lock, listenerMtx_, guards everything that isn't constant, also in topic entries, feed
// buffers and fetchers. It is free during requests, callbacks, the opening of streams and the
// release of scanners. Whoever does one of these looks afterwards whether the consumer was closed,
// and finds partitions again by their handles. Inner locks: those of scanners, and the client's
// openStreamMutex_.
//
// Changes of what is subscribed take turns, also while they wait for servers and callbacks; see
// SubscriptionTurn. Polls, heartbeats, pauses and seeks don't need a turn.
//
// The program holds it until Close. Background threads, jobs and requests share it, check closed_
// whenever they have the lock, and are woken by Close: the last of them destroys it, and nobody
// waits for a request that a server has parked.
//
// Any thread may call it, also callbacks, but for what needs a turn: that gives EDEADLK there.
class ListenerImpl : public OndrelClient, public std::enable_shared_from_this<ListenerImpl> {
 public:
  struct Args {
    const OndrelConfig* config = nullptr;
    ApiCommonUserInfo* userInfo = nullptr;  // see OndrelClient::Connect
    const CredentialsMsg* creds = nullptr;
    std::shared_ptr<ListenerCommitCallback> autoCommitCb = {};  // may be null
  };
  // Null when the cluster can't be reached or the user isn't known.
  static ListenerImpl* GetListener(const Args& args);
  ~ListenerImpl() override;

  // Revokes all partitions, ends accepted commits, commits once more what was read (with
  // "enable.auto.commit"), and leaves the group. All that within the time, which may be negative
  // for none; what is left then goes on by itself. The pointer is of no use afterwards.
  int32_t Close(int64_t timeoutMs);

  // All int32_t below are 0 or an errno; EINVAL from a closed consumer.

  // ---- What to read. Only one of the three kinds at a time: EINVAL for another one.

  // Names that aren't valid are left out.
  int32_t SubscribeTopics(const std::vector<std::string>& topicFullNames,
                          std::shared_ptr<ListenerRebalanceCallback> callback);
  // `blacklist`: a pattern of the same form for what to leave out; empty: none.
  int32_t SubscribeRegex(std::string_view pattern, std::string_view blacklist,
                         std::shared_ptr<ListenerRebalanceCallback> callback);
  enum AssignMode { REPLACE = 0, INCREMENTAL = 1 };
  int32_t SubscribeFeeds(const TopicFeeds& feeds, AssignMode mode);
  int32_t UnsubscribeFeeds(const TopicFeeds& feeds);
  int32_t Unsubscribe();

  int32_t GetSubscriptionList(std::vector<std::string>* topicFullNames);
  int32_t GetAssignmentList(std::vector<TopicFeedRef>* feeds);
  // Partitions that aren't read are ignored.
  int32_t Pause(const TopicFeeds& feeds);
  int32_t Resume(const TopicFeeds& feeds);
  int32_t Paused(std::vector<TopicFeedRef>* feeds);

  // ---- Messages

  // EINTR after Wakeup.
  int32_t Poll(ListenerResultSet* results, uint64_t timeoutMs);
  int32_t Wakeup();

  // ---- Positions

  // `metadatas`: as many as feeds, or none. Everything is copied. Without `sync` the result is that
  // of the scheduling, and the callback gets the commit's. It may be null.
  int32_t CommitFeeds(const TopicFeeds& feeds, const std::vector<int64_t>& offsets,
                      const std::vector<std::string>& metadatas, bool sync,
                      std::shared_ptr<ListenerCommitCallback> callback);
  int32_t CommitAll(bool sync, std::shared_ptr<ListenerCommitCallback> callback);
  // ENOMSG: nothing was committed. `metadata` may be null.
  int32_t QueryCommitted(OndrelTopicFeed* feed, int64_t* offset, std::string* metadata);
  int32_t QueryPosition(OndrelTopicFeed* feed, int64_t* offset);
  // -1: the beginning. INT64_MAX: the end, whose offset takes its place in the list.
  int32_t Seek(const TopicFeeds& feeds, std::vector<int64_t>* offsets);
  int32_t ReadTopicUniq(const OndrelTopicFeed& feed) override;

  // ---- Groups whose members share the partitions out among themselves

  void Join(const JoinGroupDesc& desc, std::shared_ptr<OndrelJoinCallback> callback,
            JoinGroupResponse* response);

  // ---- Topics to watch without reading them

  int32_t TopicRefresherList(const std::vector<std::string>& topicFullNames,
                             std::shared_ptr<TopicRefresherListCallback> callback);
  // An empty pattern ends it.
  int32_t TopicRefresherRegex(std::string_view pattern, std::string_view blacklist,
                              std::shared_ptr<TopicRefresherRegexCallback> callback);

 private:
  class SubscriptionTurn;

  explicit ListenerImpl(const Args& args);

  const std::shared_ptr<ListenerCommitCallback> autoCommitCb_;
  std::shared_ptr<ListenerImpl> self_;  // of whoever opened it, until Close

  Mutex listenerMtx_;
  CondVar turnCv_;               // a turn has ended
  CondVar listenerFetchDataCv_;  // for Poll: rows, errors, subscription work, or a wake-up
  bool closed_ VEXA_GUARDED_BY(listenerMtx_) = false;
  bool wakeup_ VEXA_GUARDED_BY(listenerMtx_) = false;
  bool inTurn_ VEXA_GUARDED_BY(listenerMtx_) = false;
  std::string listenerId_ VEXA_GUARDED_BY(listenerMtx_);  // how servers know it
  std::shared_ptr<ListenerRebalanceCallback> rebalanceCallback_ VEXA_GUARDED_BY(listenerMtx_);

  std::unordered_map<std::string_view, ListenerTopicRef> topicSubscriptions_
      VEXA_GUARDED_BY(listenerMtx_);
  TopicFeedToFeedBuffer subscrToFeedBufferMap_ VEXA_GUARDED_BY(listenerMtx_);
  LinkedList<FeedBuffer, &FeedBuffer::hasDataLink_> hasData_ VEXA_GUARDED_BY(listenerMtx_);
};

}  // namespace vexa::fs
