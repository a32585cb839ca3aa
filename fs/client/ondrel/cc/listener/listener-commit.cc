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
  FeedBufferRef feed;
  NewCursor cursor;
  CommitRef commit = {};  // until this part has ended
  int err = EAGAIN;       // not tried yet
};

// One call. It has copies of all that it needs, and goes on when its partitions are taken away.
struct ListenerImpl::Commit {
  Commit(bool s, std::shared_ptr<ListenerCommitCallback> cb) : isSync(s), callback(std::move(cb)) {}

  void Add(FeedBuffer* feed, int64_t offset, const std::string* metadata, bool isAssigned);
  void OwnFeeds(std::string_view clusterPath);
  void CallBack() const {
    if (callback) callback->OnCommitCompletion(committed, err);
  }

  const bool isSync;  // its caller waits
  const std::shared_ptr<ListenerCommitCallback> callback;
  CommittedOffsets committed = {};  // for the callback
  std::vector<TopicFeedRef> feeds = {};
  std::vector<CommitPart> parts = {};
  CommitParts forCaller = {};  // parts that the calling thread stores; jobs store the others
  bool isAccepted = false;
  int mostTries = 1;
  size_t numOpen = 0;  // parts that haven't ended; guarded by the consumer's lock, and so is `err`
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
  parts.push_back({feed->shared_from_this(), std::move(cursor)});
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
  const CommitPart* const last = LastCommit(*feed);
  const NewCursor* const before = last ? &last->cursor : nullptr;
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
  const CommitPart* const last = LastCommit(*feed);
  if (kind_ != Kind::kFeeds || !last) return;
  feed->startOff_ = last->cursor.offset;
  feed->startOffsetValid_ = true;
}

// ---- Commits of the same partition run one after the other

const ListenerImpl::CommitPart* ListenerImpl::LastCommit(const FeedBuffer& feed) const {
  const auto open = openCommits_.find(feed.feedInfo_.get());
  if (open == openCommits_.end()) return nullptr;
  const auto& [key, underWay, waiting] = open->second;
  const CommitPart* const last = waiting.empty() ? underWay.back() : waiting.back();
  return last->feed->IsOfSameTopic(feed) ? last : nullptr;
}

// Other members of the group may have the stream's partitions only after that.
bool ListenerImpl::HasLastCommits(const GroupStream& stream) const {
  for (const auto& [feed, open] : openCommits_) {
    if (feed->streamName() == stream.name && !FindFeed(*feed)) return true;
  }
  return false;
}

void ListenerImpl::Accept(const CommitRef& commit) {
  commit->isAccepted = true;
  commit->numOpen = commit->parts.size();
  ++numCommits_;
  CommitParts first;
  for (CommitPart& part : commit->parts) {
    part.commit = commit;
    const TopicFeedRef& feed = part.feed->feedInfo_;
    OpenCommits& open = openCommits_.try_emplace(feed.get(), OpenCommits{feed}).first->second;
    const bool isFirst = open.underWay.empty();
    (isFirst ? open.underWay : open.waiting).push_back(&part);
    if (isFirst) first.push_back(&part);
  }
  StartCommits(first, commit->isSync ? &commit->forCaller : nullptr);
  if (commit->parts.empty()) EndCommit(commit);
}

// Each stream has a job of its own, as the servers of another one may hang. A caller that waits
// does the first one's.
void ListenerImpl::StartCommits(const CommitParts& parts, CommitParts* forCaller) {
  std::map<std::string_view, CommitParts> streams;
  for (CommitPart* const part : parts) {
    streams[part->feed->feedInfo_->streamName()].push_back(part);
  }
  for (auto& [name, own] : streams) {
    if (forCaller && forCaller->empty()) {
      *forCaller = std::move(own);
    } else {
      AsyncTaskExecutor::Run(
          [self = shared_from_this(), own = std::move(own)] { self->StoreCommits(own); });
    }
  }
}

void ListenerImpl::StoreCommits(CommitParts parts) {
  constexpr int64_t kPauseMs = 1000;
  int tries = 0;
  // Not if the partition has another reader or is gone, or the user lacks the right.
  const auto isWorthATry = [&](const CommitPart* part) {
    return tries < part->commit->mostTries && part->err && !LacksRight(part->err) &&
           !IsStreamGone(part->err);
  };
  for (;; clk::SleepMs(kPauseMs)) {
    AllAtOnce(&parts, [&](CommitPart* part) {
      if (!isWorthATry(part)) return;
      const FeedBuffer& feed = *part->feed;
      part->err =
          PutCursor(*feed.sinfo_, *feed.feedInfo_, feed.topicUniq_, config_.groupId_, part->cursor);
      CloseStream(feed.sinfo_, part->err);
    });
    ++tries;
    if (std::ranges::none_of(parts, isWorthATry)) break;
  }
  CommitParts next;
  MutexLock lock(listenerMtx_);
  for (const CommitPart* const stored : parts) {
    const int err = stored->err;
    // A seek or a new assignment may have replaced the partition's buffer.
    FeedBuffer* const feed = FindFeed(*stored->feed->feedInfo_);
    const bool isStillRead = feed && feed->IsOfSameTopic(*stored->feed);
    if (err == 0 && isStillRead) {
      feed->commitOff_ = stored->cursor.offset;
      feed->commitMetadata_ = stored->cursor.metadata.value_or("");
    }
    if (err == ESTALE && isStillRead) RefreshSoon();
    const auto open = openCommits_.find(stored->feed->feedInfo_.get());
    auto& [key, underWay, waiting] = open->second;
    const CommitParts ended = std::exchange(underWay, std::exchange(waiting, {}));
    if (underWay.empty()) {
      openCommits_.erase(open);
    } else {
      next.push_back(underWay.back());
    }
    for (CommitPart* const part : ended) {
      const CommitRef commit = std::move(part->commit);
      if (commit->err == 0) commit->err = err;
      if (--commit->numOpen == 0) EndCommit(commit);
    }
  }
  StartCommits(next, nullptr);
  commitCv_.NotifyAll();
}

void ListenerImpl::EndCommit(const CommitRef& commit) {
  if (commit->isSync) {
    --numCommits_;
    return;
  }
  if (endedCommits_.empty()) {
    AsyncTaskExecutor::Run([self = shared_from_this()] { self->RunCommitCallbacks(); });
  }
  endedCommits_.push_back(commit);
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
    StoreCommits(std::move(commit->forCaller));
    MutexLock lock(listenerMtx_);
    while (commit->numOpen > 0) commitCv_.Wait(listenerMtx_);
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
    if (!feed || (!isLast && openCommits_.contains(info.get()))) continue;
    CommitRef& commit = commits[info->streamName()];
    if (!commit) commit = std::make_shared<Commit>(false, autoCommitCb_);
    AddPosition(commit.get(), feed);
  }
  std::erase_if(commits, [](const auto& entry) {
    return entry.second->parts.empty() && entry.second->feeds.empty();
  });
  for (const auto& [name, commit] : commits) {
    if (isLast) commit->mostTries = kMostTries;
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

// Called when polls have ended. The partitions of each stream go back to its group once their
// commits have ended.
void ListenerImpl::EndCommits() {
  {
    MutexLock lock(listenerMtx_);
    refusesCommits_ = true;
    if (config_.autoCommitEnabled_ && !CommitLast(Feeds())) {
      Accept(std::make_shared<Commit>(false, autoCommitCb_));
    }
  }
  RemoveSubscription();
  MutexLock lock(listenerMtx_);
  while (numCommits_ > 0) commitCv_.Wait(listenerMtx_);
}

}  // namespace vexa::fs
