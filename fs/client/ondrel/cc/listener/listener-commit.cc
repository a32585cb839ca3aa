// Commits store the offset at which a consumer's group goes on with each partition. Without a
// group, only the consumer remembers it.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/ondrel/cc/listener/cursor.h"
#include "fs/client/ondrel/cc/listener/groupstream.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

// What a commit does with one partition.
struct ListenerImpl::CommitPart {
  // It hasn't been tried, or failed for another reason than that the partition has another reader
  // or is gone, or that the user lacks the right.
  bool IsWorthATry() const { return feed && err && !IsRefused(err) && !IsStreamGone(err); }

  const Commit* commit;
  FeedBufferRef feed;  // null: the same commit names the partition again later, and that counts
  NewCursor cursor;
  int err = EAGAIN;     // not tried yet
  CommitRef next = {};  // the next commit of the partition, which waits for this one
};

// One call. It has copies of all that it needs, and goes on when its partitions are taken away.
// Before it runs, it waits for earlier commits of the same partitions.
struct ListenerImpl::Commit {
  Commit(bool s, std::shared_ptr<ListenerCommitCallback> cb) : isSync(s), callback(std::move(cb)) {}

  void Add(FeedBuffer* feed, int64_t offset, const std::string* metadata, bool isAssigned);
  void OwnFeeds(std::string_view clusterPath);
  void CallBack() const {
    if (callback) callback->OnCommitCompletion(committed, err);
  }

  const bool isSync;  // the calling thread runs it; else a job does
  const std::shared_ptr<ListenerCommitCallback> callback;
  CommittedOffsets committed = {};  // for the callback
  std::vector<TopicFeedRef> feeds = {};
  std::vector<CommitPart> parts = {};
  size_t numBefore = 0;  // earlier commits it waits for; guarded by the consumer's lock
  bool isAccepted = false;
  int mostTries = 1;
  std::shared_ptr<GroupStream> givenBackTo = {};  // hears from the consumer after this commit
  int err = 0;
};

void ListenerImpl::Commit::Add(FeedBuffer* feed, int64_t offset, const std::string* metadata,
                               bool isAssigned) {
  TRACE(Ondrel, DEBUG, "Committing offset for %s as %ld lastReadOff %ld commitOff %ld",
        feed->parentTopic_->streamTopicName().c_str(), feed->parentTopic_->updateSeqNum_,
        feed->lastReadOff_, offset);
  // Without an assignment, updateSeqNum_ counts changes of the topic. Such a number would lock the
  // group out.
  NewCursor cursor{.offset = offset,
                   .previous = feed->commitOff_,
                   .timestamp = feed->lastReadOffTS_,
                   .assignSeqNum = isAssigned ? feed->parentTopic_->updateSeqNum_ : 0,
                   .isAssigned = isAssigned};
  if (metadata) cursor.metadata = *metadata;
  parts.push_back({this, feed->shared_from_this(), std::move(cursor)});
}

// The program may release its handles before the commit ends. The copies have the names as it gave
// them.
void ListenerImpl::Commit::OwnFeeds(std::string_view clusterPath) {
  for (OndrelTopicFeed*& feed : committed.feeds) {
    const std::string_view topic = feed->topicName(), name = feed->originalTopicFullName();
    const std::string_view stream = name.substr(0, name.size() - topic.size() - 1);
    feeds.push_back(std::make_shared<OndrelTopicFeed>(stream, topic, feed->topicFeedID(), false));
    feed = feeds.back().get();
    feed->Normalize(clusterPath);
  }
}

// ---- What is committed

int32_t ListenerImpl::CommitFeeds(const TopicFeeds& feeds, const std::vector<int64_t>& offsets,
                                  const std::vector<std::string>& metadatas, bool sync,
                                  std::shared_ptr<ListenerCommitCallback> callback) {
  const bool isInGroup = !config_.groupId_.empty();
  const auto commit = std::make_shared<Commit>(sync || !isInGroup, std::move(callback));
  if (commit->callback) {
    commit->committed = {.feeds = feeds, .offsets = offsets, .metadatas = metadatas};
    if (!commit->isSync) commit->OwnFeeds(clusterPath());
  }
  for (OndrelTopicFeed* const feed : feeds) feed->Normalize(clusterPath());
  // Nobody could read from a negative offset.
  const bool isValid =
      std::all_of(offsets.begin(), offsets.end(), [](int64_t offset) { return offset >= 0; });
  {
    MutexLock lock(listenerMtx_);
    if (isValid && !refusesCommits_) {
      for (size_t i = 0; i < feeds.size(); ++i) {
        FeedBuffer* const feed = FindFeed(*feeds[i]);
        if (!feed) continue;
        const std::string* const metadata = metadatas.empty() ? nullptr : &metadatas[i];
        if (!isInGroup) {
          feed->commitOff_ = offsets[i];
          if (metadata) feed->commitMetadata_ = *metadata;
        } else if (!feed->snapshotFeed_) {
          commit->Add(feed, offsets[i], metadata, kind_ != Kind::kFeeds);
        }
      }
      Accept(commit);
    }
  }
  return Finish(commit);
}

int32_t ListenerImpl::CommitAll(bool sync, std::shared_ptr<ListenerCommitCallback> callback) {
  const auto commit =
      std::make_shared<Commit>(sync || config_.groupId_.empty(), std::move(callback));
  {
    MutexLock lock(listenerMtx_);
    if (!refusesCommits_) {
      AddAll(commit.get());
      Accept(commit);
    }
  }
  return Finish(commit);
}

// Adds each partition whose position differs from its last commit.
void ListenerImpl::AddAll(Commit* commit) {
  for (const auto& [info, feed] : subscrToFeedBufferMap_) AddPosition(commit, feed.get());
}

void ListenerImpl::AddPosition(Commit* commit, FeedBuffer* feed) {
  int64_t offset;
  if (!feed->GetNextSeqNum(&offset)) return;
  // A commit under way may change it.
  const auto last = lastCommits_.find(feed->feedInfo_.get());
  const NewCursor* const before = last == lastCommits_.end() ? nullptr : &last->second->cursor;
  if (offset == feed->commitOff_ && !before) return;
  if (!config_.groupId_.empty()) {
    if (feed->snapshotFeed_) return;
    // The same position again keeps the program's metadata.
    const bool isSame = before && before->offset == offset && before->metadata;
    commit->Add(feed, offset, isSame ? &*before->metadata : nullptr, kind_ != Kind::kFeeds);
  } else {
    if (feed->lastReadOff_ == FeedBuffer::kInvalidOffset) return;
    feed->commitOff_ = offset;
  }
  if (!commit->callback) return;
  commit->feeds.push_back(feed->feedInfo_);
  commit->committed.feeds.push_back(feed->feedInfo_.get());
  commit->committed.offsets.push_back(offset);
}

// A program may assign a partition anew while its last commit is under way. Servers would still
// tell an earlier position. (The topics of groups only come back after their commits.)
void ListenerImpl::GoOnAfterCommit(FeedBuffer* feed) {
  const auto last = lastCommits_.find(feed->feedInfo_.get());
  if (kind_ != Kind::kFeeds || last == lastCommits_.end()) return;
  const CommitPart& before = *last->second;
  if (before.feed->topicUniq_ != feed->topicUniq_) return;  // of a deleted topic
  feed->startOff_ = before.cursor.offset;
  feed->startOffsetValid_ = true;
}

// ---- Commits of the same partition run one after the other

void ListenerImpl::Accept(const CommitRef& commit) {
  commit->isAccepted = true;
  ++numCommits_;
  for (CommitPart& part : commit->parts) {
    const OndrelTopicFeed* const key = part.feed->feedInfo_.get();
    const auto last = lastCommits_.find(key);
    if (last != lastCommits_.end()) {
      CommitPart* const before = last->second;
      lastCommits_.erase(last);  // its key is owned by that commit
      if (before->commit == commit.get()) {
        before->feed.reset();
      } else {
        before->next = commit;
        ++commit->numBefore;
      }
    }
    lastCommits_.emplace(key, &part);
  }
  if (commit->numBefore == 0) StartCommit(commit);
}

void ListenerImpl::StartCommit(const CommitRef& commit) {
  if (commit->isSync) {
    commitCv_.NotifyAll();
    return;
  }
  AsyncTaskExecutor::Run([self = shared_from_this(), commit] {
    self->RunCommit(commit);
    self->RunCommitCallbacks();
  });
}

void ListenerImpl::RunCommit(const CommitRef& commit) {
  constexpr int64_t kPauseMs = 1000;
  for (int i = 1;; ++i) {
    AllAtOnce(&commit->parts, [&](CommitPart& part) {
      if (!part.IsWorthATry()) return;
      const FeedBuffer& feed = *part.feed;
      part.err =
          PutCursor(*feed.sinfo_, *feed.feedInfo_, feed.topicUniq_, config_.groupId_, part.cursor);
      CloseStream(feed.sinfo_, part.err);
    });
    if (i == commit->mostTries || std::ranges::none_of(commit->parts, &CommitPart::IsWorthATry)) {
      break;
    }
    clk::SleepMs(kPauseMs);
  }
  MutexLock lock(listenerMtx_);
  for (CommitPart& part : commit->parts) {
    if (!part.feed) continue;
    if (part.err == 0) {
      part.feed->commitOff_ = part.cursor.offset;
      part.feed->commitMetadata_ = part.cursor.metadata.value_or("");
    } else if (commit->err == 0) {
      commit->err = part.err;
    }
    const CommitRef next = std::move(part.next);
    if (!next) {
      lastCommits_.erase(part.feed->feedInfo_.get());
    } else if (--next->numBefore == 0) {
      StartCommit(next);
    }
  }
  if (commit->givenBackTo && --commit->givenBackTo->numLastCommits == 0) commitCv_.NotifyAll();
  if (!commit->isSync) {
    endedCommits_.push_back(commit);
  } else if (--numCommits_ == 0) {
    commitCv_.NotifyAll();
  }
}

// Runs the callbacks of commits that no caller waits for.
void ListenerImpl::RunCommitCallbacks() {
  MutexLock lock(listenerMtx_);
  if (commitCallbackOwner_ != std::thread::id()) return;  // that thread runs the new ones, too
  commitCallbackOwner_ = std::this_thread::get_id();
  while (!endedCommits_.empty()) {
    CommitRef commit = std::move(endedCommits_.front());
    endedCommits_.pop_front();
    lock.Unlock();
    commit->CallBack();
    commit.reset();
    lock.Lock();
    --numCommits_;
  }
  commitCallbackOwner_ = {};
  commitCv_.NotifyAll();
}

int32_t ListenerImpl::Finish(const CommitRef& commit) {
  if (!commit->isAccepted) {
    TRACE(Ondrel, DEBUG, "Commit failed as ListenerImpl is marked for close, or for its offsets");
    commit->committed.isRefused = true;
    commit->err = EINVAL;
  } else if (commit->isSync) {
    {
      MutexLock lock(listenerMtx_);
      while (commit->numBefore > 0) commitCv_.Wait(listenerMtx_);
    }
    RunCommit(commit);
  } else {
    return 0;
  }
  commit->CallBack();
  return commit->err;
}

// ---- Automatic commits

// Commits the positions of these partitions. Each stream has a commit of its own, as the servers of
// another one may hang. False: there is nothing to commit.
bool ListenerImpl::CommitEachStream(const std::vector<TopicFeedRef>& feeds, bool isLast) {
  constexpr int kMostTries = 3;
  std::map<std::string_view, CommitRef> commits;
  for (const TopicFeedRef& info : feeds) {
    FeedBuffer* const feed = FindFeed(*info);
    // While a commit is under way, only the last one queues up behind it.
    if (!feed || (!isLast && lastCommits_.contains(info.get()))) continue;
    CommitRef& commit = commits[info->streamName()];
    if (!commit) commit = std::make_shared<Commit>(false, autoCommitCb_);
    AddPosition(commit.get(), feed);
  }
  std::erase_if(commits, [](const auto& entry) {
    return entry.second->parts.empty() && entry.second->feeds.empty();
  });
  for (const auto& [name, commit] : commits) {
    if (isLast) {
      commit->mostTries = kMostTries;
      const auto stream = groupStreams_.find(name);
      if (stream != groupStreams_.end()) {
        commit->givenBackTo = stream->second;
        ++stream->second->numLastCommits;
      }
    }
    Accept(commit);
  }
  return !commits.empty();
}

void ListenerImpl::ScheduleAutoCommit() {
  WorkerPool::RunAfter(std::max<int64_t>(config_.autoCommitIntervalMS_, 1),
                       [weak = weak_from_this()] {
                         if (const auto listener = weak.lock()) listener->AutoCommit();
                       });
}

void ListenerImpl::AutoCommit() {
  {
    MutexLock lock(listenerMtx_);
    if (refusesCommits_) return;
    // Slow callbacks don't pile up.
    if (endedCommits_.empty() && !CommitEachStream(Feeds(), false) && autoCommitCb_) {
      Accept(std::make_shared<Commit>(false, autoCommitCb_));
    }
  }
  ScheduleAutoCommit();
}

// The group has begun to read a partition at its end. Until something is committed, the partition's
// next reader would begin at the end of that time, and skip what has arrived since.
void ListenerImpl::CommitStart(FeedBuffer* feed) {
  if (!config_.autoCommitEnabled_ || refusesCommits_) return;
  // The program's own commits count more.
  if (feed->commitOff_ < 0) CommitEachStream({feed->feedInfo_}, false);
}

// Partitions are about to be taken away: the next reader goes on after what was read here. False:
// there is nothing to commit.
bool ListenerImpl::CommitLast(const std::vector<TopicFeedRef>& feeds) {
  return config_.autoCommitEnabled_ && CommitEachStream(feeds, true);
}

// Called when polls have ended. With automatic commits, the partitions of each stream go back to
// its group once their last commit has ended.
void ListenerImpl::EndCommits() {
  MutexLock lock(listenerMtx_);
  refusesCommits_ = true;
  if (config_.autoCommitEnabled_) {
    if (!CommitLast(Feeds())) Accept(std::make_shared<Commit>(false, autoCommitCb_));
    lock.Unlock();
    RemoveSubscription();
    lock.Lock();
  }
  while (numCommits_ > 0) commitCv_.Wait(listenerMtx_);
}

}  // namespace vexa::fs
