// How a consumer tells its program what has happened. Java has its own implementations, which call
// its objects with the thread's environment (GetJniEnv); the consumer knows nothing of them.
//
// All calls come on threads that may wait, and without a lock of the consumer, so they may call the
// consumer. Their arguments are only valid during the call. The consumer shares its callbacks with
// the threads that call them: the last one destroys them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/ondrel/cc/topicfeed.h"

namespace vexa::fs {

class JoinGroupInfo;

using TopicFeeds = std::vector<OndrelTopicFeed*>;

// For a subscription to topics or to a pattern. Other changes of the subscription wait until the
// callback returns; the callback's own are refused (EDEADLK).
class ListenerRebalanceCallback {
 public:
  virtual ~ListenerRebalanceCallback() = default;
  // Called after partitions of a topic were added, with all that the topic has or, in a group, the
  // new ones. They are paused until it returns.
  virtual void DoPartitionAssignCallback(const TopicFeeds& feeds) = 0;
  // Called before partitions are removed; the list may be empty.
  virtual void DoPartitionRevokeCallback(const TopicFeeds& feeds) = 0;
};

// What a commit was about.
struct CommittedOffsets {
  TopicFeeds feeds;
  std::vector<int64_t> offsets;        // one for each partition
  std::vector<std::string> metadatas;  // one for each partition, or none
  bool isRefused = false;              // nothing was done: the call returns EINVAL, too
};
class ListenerCommitCallback {
 public:
  virtual ~ListenerCommitCallback() = default;
  // Called once for each commit. For commits that the program doesn't wait for, calls come one at a
  // time, and for the same set of partitions in the order of the commits.
  virtual void OnCommitCompletion(const CommittedOffsets& committed, int err) = 0;
};

// For topics that are watched without a subscription, by their names or by a pattern.
class TopicRefresherCallback {
 public:
  virtual ~TopicRefresherCallback() = default;
  virtual void DoUpdateTopicsCallback(const TopicFeeds& feeds) = 0;
};
// Gets each topic that exists, with its number of partitions as the partition id.
using TopicRefresherListCallback = TopicRefresherCallback;
// Gets each topic that matches, with partition 0.
using TopicRefresherRegexCallback = TopicRefresherCallback;

// For a group whose members share the partitions out among themselves.
class OndrelJoinCallback {
 public:
  virtual ~OndrelJoinCallback() = default;
  virtual void OnJoin(const JoinGroupInfo& info) = 0;
  virtual void OnRejoin(const JoinGroupInfo& info) = 0;  // the member has to join again
};

// ---- For C programs. Functions may be null; the context belongs to the program.

using OndrelListenerRebalanceCallback = void (*)(OndrelHandle* feeds, uint32_t numFeeds, void* ctx);
using OndrelListenerCommitCallback = void (*)(OndrelHandle* feeds, const int64_t* offsets,
                                              uint32_t numFeeds, int32_t err, void* ctx);

using OndrelTopicRefresherCallback = void (*)(OndrelHandle* feeds, uint32_t numFeeds, void* ctx);

inline std::vector<OndrelHandle> ToHandles(const TopicFeeds& feeds) {
  std::vector<OndrelHandle> handles;
  for (OndrelTopicFeed* const feed : feeds) handles.push_back(ToHandle(feed));
  return handles;
}

class TopicRefresherCallbackC final : public TopicRefresherCallback {
 public:
  TopicRefresherCallbackC(OndrelTopicRefresherCallback updateCb, void* ctx)
      : updateCb_(updateCb), ctx_(ctx) {}

  void DoUpdateTopicsCallback(const TopicFeeds& feeds) override {
    std::vector<OndrelHandle> all = ToHandles(feeds);
    if (updateCb_) updateCb_(all.data(), static_cast<uint32_t>(all.size()), ctx_);
  }

 private:
  const OndrelTopicRefresherCallback updateCb_;
  void* const ctx_;
};

class ListenerRebalanceCallbackC final : public ListenerRebalanceCallback {
 public:
  ListenerRebalanceCallbackC(OndrelListenerRebalanceCallback assignCb,
                             OndrelListenerRebalanceCallback revokeCb, void* ctx)
      : assignCb_(assignCb), revokeCb_(revokeCb), ctx_(ctx) {}

  void DoPartitionAssignCallback(const TopicFeeds& feeds) override { Call(assignCb_, feeds); }
  void DoPartitionRevokeCallback(const TopicFeeds& feeds) override { Call(revokeCb_, feeds); }

 private:
  void Call(OndrelListenerRebalanceCallback cb, const TopicFeeds& feeds) const {
    std::vector<OndrelHandle> all = ToHandles(feeds);
    if (cb) cb(all.data(), static_cast<uint32_t>(all.size()), ctx_);
  }

  const OndrelListenerRebalanceCallback assignCb_;
  const OndrelListenerRebalanceCallback revokeCb_;
  void* const ctx_;
};

class ListenerCommitCallbackC final : public ListenerCommitCallback {
 public:
  ListenerCommitCallbackC(OndrelListenerCommitCallback cb, void* ctx) : cb_(cb), ctx_(ctx) {}

  // C programs learn from the call's result that it was refused.
  void OnCommitCompletion(const CommittedOffsets& committed, int err) override {
    if (committed.isRefused) return;
    std::vector<OndrelHandle> feeds = ToHandles(committed.feeds);
    const auto count = static_cast<uint32_t>(feeds.size());
    if (cb_) cb_(feeds.data(), committed.offsets.data(), count, err, ctx_);
  }

 private:
  const OndrelListenerCommitCallback cb_;
  void* const ctx_;
};

}  // namespace vexa::fs
