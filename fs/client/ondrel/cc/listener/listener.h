// Reads the messages of streams' topics.
//
//   ListenerImpl* const consumer = ListenerImpl::GetListener({.config = &config});
//   consumer->SubscribeTopics({"/apps/s1:orders"}, nullptr);
//   while (consumer->Poll(&results, 1000) == 0) ...
//   consumer->Close(5000);
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <vector>

#include "fs/client/ondrel/cc/listener/callbacks.h"
#include "fs/client/ondrel/cc/listener/feedbuffer.h"
#include "fs/client/ondrel/cc/listener/listenertopicentry.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class HeartbeatRequest;
class HeartbeatResponse;
class JoinGroupDesc;
class JoinGroupResponse;
class MessageFetchResponse_FeedInfo;
class SubscriptionRequest;
class SubscriptionResponse;
struct GroupStream;       // groupstream.h
struct HeartbeatTarget;   // groupstream.h
struct TopicAssignment;   // groupstream.h
class ListenerResultSet;  // resultset.h
struct TopicPattern;      // topicpattern.h
class TopicWatch;         // topicwatch.h

// For a map from partitions' handles to their buffers, which keep the handles alive.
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
// release of scanners. After one of these, check whether the consumer was closed, and look
// partitions up again by their handles. Inner locks: those of scanners, and any that are marked as
// innermost.
//
// Changes of the subscription take turns, also while they wait for servers and callbacks; see
// SubscriptionTurn. Polls, heartbeats, pauses and seeks don't need a turn.
//
// The program holds it until Close. Background threads, jobs and requests share it, check closed_
// whenever they have the lock, and are woken by Close. The last of them destroys it; nobody waits
// for a request that a server has parked.
//
// Any thread may call it, also callbacks. But what needs a turn returns EDEADLK in a callback.
class ListenerImpl : public OndrelClient, public std::enable_shared_from_this<ListenerImpl> {
 public:
  struct Args {
    const OndrelConfig* config = nullptr;
    ApiCommonUserInfo* userInfo = nullptr;  // see OndrelClient::Connect
    const CredentialsMsg* creds = nullptr;
    std::shared_ptr<ListenerCommitCallback> autoCommitCb = {};  // may be null
    std::shared_ptr<void> owner = {};  // something of the face's that has to last as long
  };
  // Null when the cluster can't be reached or the user isn't known.
  static ListenerImpl* GetListener(const Args& args);
  ~ListenerImpl() override;

  // Revokes all partitions, finishes accepted commits, commits what was read (with
  // "enable.auto.commit"), and leaves the group. The call takes no longer than the time, which may
  // be negative for none, except for the program's own callback; what is left then goes on in the
  // background. In the callback of a commit, all of it does. The pointer can't be used afterwards.
  int32_t Close(int64_t timeoutMs);

  // All functions below that return int32_t return 0 or an errno; EINVAL for a closed consumer.

  // ---- What to read. Only one of the three kinds at a time; another one gives EINVAL.

  // Names that aren't valid are left out.
  int32_t SubscribeTopics(const std::vector<std::string>& topicFullNames,
                          std::shared_ptr<ListenerRebalanceCallback> callback);
  // `blacklist`: a pattern of the same form for topics to leave out; empty: none.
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

  // `metadatas`: as many as feeds, or none. Everything is copied. Without `sync`, the call returns
  // once the commit is scheduled, and the callback, which may be null, gets the commit's result.
  // Partitions that the consumer doesn't read are left out. The first error counts; EPERM means
  // that a partition has another reader.
  int32_t CommitFeeds(const TopicFeeds& feeds, const std::vector<int64_t>& offsets,
                      const std::vector<std::string>& metadatas, bool sync,
                      std::shared_ptr<ListenerCommitCallback> callback);
  int32_t CommitAll(bool sync, std::shared_ptr<ListenerCommitCallback> callback);
  // ENOMSG: nothing was committed. `metadata` may be null.
  int32_t QueryCommitted(OndrelTopicFeed* feed, int64_t* offset, std::string* metadata);
  int32_t QueryPosition(OndrelTopicFeed* feed, int64_t* offset);
  // -1: the beginning. INT64_MAX: the end, whose offset takes its place in the list.
  int32_t Seek(const TopicFeeds& feeds, std::vector<int64_t>* offsets);
  int32_t UniqIfReading(const OndrelTopicFeed& feed) override;
  // Takes the client's id from a consumer's name at the meta server, PREFIX:CLIENTID. False for
  // another text.
  static bool ExtractClientIdFromListener(std::string_view listener, std::string_view* clientId);

  // ---- Groups whose members share the partitions out among themselves

  void Join(const JoinGroupDesc& desc, std::shared_ptr<OndrelJoinCallback> callback,
            JoinGroupResponse* response);

  // ---- Topics to watch without reading them

  int32_t TopicRefresherList(const std::vector<std::string>& topicFullNames,
                             std::shared_ptr<TopicRefresherListCallback> callback);
  // An empty pattern ends the watch; the callback then gets an empty list.
  int32_t TopicRefresherRegex(std::string_view pattern, std::string_view blacklist,
                              std::shared_ptr<TopicRefresherRegexCallback> callback);

 private:
  class SubscriptionTurn;
  struct FetchCycle;

  // Which of the three kinds of subscription it has.
  enum class Kind : uint8_t { kNone, kTopics, kPattern, kFeeds };

  explicit ListenerImpl(const Args& args);
  bool RevokeToClose(int64_t untilMs) VEXA_EXCLUDES(listenerMtx_);
  void Shut(bool isRevoked) VEXA_EXCLUDES(listenerMtx_);

  // ---- What is subscribed. These calls need a turn, and no lock.

  static void TraceOtherKind(Kind wanted, Kind present);
  int Take(Kind kind, bool isToReplace, std::shared_ptr<ListenerRebalanceCallback> callback)
      VEXA_EXCLUDES(listenerMtx_);
  void DropSubscription() VEXA_EXCLUDES(listenerMtx_);
  // The two halves of DropSubscription. In between, partitions can be committed, but not read.
  void RevokeSubscription() VEXA_EXCLUDES(listenerMtx_);
  void RemoveSubscription() VEXA_EXCLUDES(listenerMtx_);
  std::vector<ListenerTopicRef> Topics() VEXA_EXCLUDES(listenerMtx_);
  std::vector<TopicFeedRef> Feeds() const VEXA_REQUIRES(listenerMtx_);
  // Returns normalized full names. Names that aren't valid are left out.
  std::vector<std::string_view> ValidTopics(const std::vector<std::string>& names) const;
  TopicSubscriptionType TypeOfTopics() const;
  ListenerTopicRef AddTopic(std::string_view name, TopicSubscriptionType type)
      VEXA_REQUIRES(listenerMtx_);
  void FirstLook() VEXA_EXCLUDES(listenerMtx_);
  void AddMatchingTopics() VEXA_EXCLUDES(listenerMtx_);

  // listener-refresh.cc: compares topics with what servers know of them.
  void ScheduleRefresher() VEXA_EXCLUDES(listenerMtx_);
  void Refresher() VEXA_EXCLUDES(listenerMtx_);
  void RefreshSoon() VEXA_REQUIRES(listenerMtx_);
  // A group's topics are dealt out by its servers; only missing ones are looked up, without a turn.
  enum class Which : uint8_t { kAll, kUnknown, kMissingInGroup };
  void RefreshTopics(Which which) VEXA_EXCLUDES(listenerMtx_);
  void RefreshTopicsOf(std::string_view streamName, std::span<const ListenerTopicRef> topics);
  int RefreshBatch(const OndrelStreamRef& stream, std::span<const ListenerTopicRef> topics);
  void TopicFailed(const ListenerTopicRef& topic, int err) VEXA_EXCLUDES(listenerMtx_);
  void UpdateTopic(const ListenerTopicRef& topic, const OndrelStreamRef& stream,
                   const OndrelTopicMetaEntry& meta, bool hasEnds) VEXA_EXCLUDES(listenerMtx_);
  void DropTopic(const ListenerTopicRef& topic) VEXA_EXCLUDES(listenerMtx_);

  // These run the callbacks.
  void SubscribePartitions(const ListenerTopicRef& topic, const OndrelStreamRef& stream,
                           const std::vector<TopicFeedRef>& added) VEXA_EXCLUDES(listenerMtx_);
  void UnsubscribePartitions(const std::vector<TopicFeedRef>& feeds) VEXA_EXCLUDES(listenerMtx_);
  void RevokePartitions(const std::vector<TopicFeedRef>& feeds) VEXA_EXCLUDES(listenerMtx_);
  void RemovePartitions(const std::vector<TopicFeedRef>& feeds) VEXA_EXCLUDES(listenerMtx_);

  // ---- Groups whose topics the meta servers deal out (listener-group.cc)

  using GroupStreamRef = std::shared_ptr<GroupStream>;
  using HeartbeatTargetRef = std::shared_ptr<HeartbeatTarget>;

  void AddToGroup(const ListenerTopicRef& topic) VEXA_REQUIRES(listenerMtx_);
  void SubscribeInGroup() VEXA_EXCLUDES(listenerMtx_);
  void AskFirst() VEXA_REQUIRES(listenerMtx_);
  void AskAgain(const ListenerTopicRef& topic) VEXA_EXCLUDES(listenerMtx_);
  void AskForAll() VEXA_REQUIRES(listenerMtx_);
  void GiveTopicsBack() VEXA_REQUIRES(listenerMtx_);
  void LeaveGroup() VEXA_EXCLUDES(listenerMtx_);
  bool BeginGroupPoll(uint64_t timeoutMs) VEXA_REQUIRES(listenerMtx_);
  bool AwaitsGroup() const VEXA_REQUIRES(listenerMtx_);
  void SettleSoon(GroupStream* stream) VEXA_REQUIRES(listenerMtx_);
  void Settle(const GroupStreamRef& stream) VEXA_EXCLUDES(listenerMtx_);
  // The steps of Settle. They return 0 or an errno; after an error they are tried again later.
  int TellWhatWasLeft(GroupStream* stream) VEXA_EXCLUDES(listenerMtx_);
  int AskForTopics(GroupStream* stream) VEXA_EXCLUDES(listenerMtx_);
  int UpdateTarget(GroupStream* stream) VEXA_EXCLUDES(listenerMtx_);
  int PrepareAssignments(GroupStream* stream) VEXA_EXCLUDES(listenerMtx_);
  int ChangeOver(GroupStream* stream) VEXA_EXCLUDES(listenerMtx_);
  int Acknowledge(GroupStream* stream) VEXA_EXCLUDES(listenerMtx_);
  int OpenGroupStream(const GroupStream& stream, OndrelStreamRef* open);
  void Introduce(SubscriptionRequest* request) const VEXA_REQUIRES(listenerMtx_);
  void ChangeOverAll() VEXA_EXCLUDES(listenerMtx_);
  // These two need a turn. False: nothing to change.
  bool ChangeOverTopics(GroupStream* stream) VEXA_EXCLUDES(listenerMtx_);
  void ChangeOverTopic(const ListenerTopicRef& topic, const TopicAssignment& next)
      VEXA_EXCLUDES(listenerMtx_);

  // listener-heartbeat.cc
  void BeatSoon() VEXA_REQUIRES(listenerMtx_);
  void Heartbeat() VEXA_EXCLUDES(listenerMtx_);
  int SendHeartbeat(const HeartbeatTarget& target, HeartbeatRequest* request,
                    HeartbeatResponse* reply) VEXA_EXCLUDES(listenerMtx_);
  void BeatForTopics(const HeartbeatTargetRef& target) VEXA_EXCLUDES(listenerMtx_);
  void TakeNews(GroupStream* stream, const SubscriptionResponse& told) VEXA_REQUIRES(listenerMtx_);
  int UpdateJoinerTarget() VEXA_EXCLUDES(listenerMtx_);
  void BeatForJoin(const HeartbeatTargetRef& target) VEXA_EXCLUDES(listenerMtx_);

  // ---- Partitions

  // Scanners that aren't needed any more, to be released after the lock.
  using Released = std::vector<std::shared_ptr<Scanner>>;
  FeedBuffer* FindFeed(const OndrelTopicFeed& feed) const VEXA_REQUIRES(listenerMtx_);
  void Forget(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void EnablePolling(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void DisablePolling(FeedBuffer* feed, Released* released) VEXA_REQUIRES(listenerMtx_);

  // listener-fetch.cc: gets their messages.
  void Activate(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void ActivateAsNews(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void LeaveFetcher(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void DropRows(FeedBuffer* feed, Released* released) VEXA_REQUIRES(listenerMtx_);
  void LeaveServer(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void ActivateLater(FeedBuffer* feed, int64_t ms, bool isAnew) VEXA_REQUIRES(listenerMtx_);
  // Doesn't wait.
  void RunNear(const std::string& key, const FeedBufferRef& feed, FeedBuffer::State state,
               std::function<void()> job);
  struct Start;
  void BeginFeed(const FeedBufferRef& feed);  // doesn't wait
  void BeginAtCommitOrEnd(const FeedBufferRef& feed, Start start) VEXA_EXCLUDES(listenerMtx_);
  void BeginAt(const FeedBufferRef& feed, Start start) VEXA_EXCLUDES(listenerMtx_);
  void ScanDirectly(const FeedBufferRef& feed, const std::shared_ptr<Scanner>& scanner)
      VEXA_EXCLUDES(listenerMtx_);
  void SetFetcher(FeedBuffer* feed, ServerIdx serverId) VEXA_REQUIRES(listenerMtx_);
  void WakeFetcher(MessageFetcher* fetcher) VEXA_REQUIRES(listenerMtx_);
  void RunFetcher(MessageFetcher* fetcher) VEXA_EXCLUDES(listenerMtx_);
  bool MayPark(const MessageFetcher* fetcher) VEXA_REQUIRES(listenerMtx_);
  std::shared_ptr<FetchCycle> NextCycle(MessageFetcher* fetcher) VEXA_REQUIRES(listenerMtx_);
  void Send(const std::shared_ptr<FetchCycle>& cycle) VEXA_EXCLUDES(listenerMtx_);
  void Fetched(FetchCycle* cycle, int err) VEXA_EXCLUDES(listenerMtx_);
  void EndFetch(FeedBuffer* feed, const std::shared_ptr<Scanner>& scanner)
      VEXA_REQUIRES(listenerMtx_);
  std::vector<FeedBuffer*> FindNotified(const MessageFetchResponse_FeedInfo& info)
      VEXA_REQUIRES(listenerMtx_);
  void EndNotification(const FetchCycle& cycle) VEXA_REQUIRES(listenerMtx_);
  void TakeNotifications(const FetchCycle& cycle) VEXA_REQUIRES(listenerMtx_);
  bool IsBufferFull() const VEXA_REQUIRES(listenerMtx_);
  void ReleaseBufferMemClaim(size_t bytes) VEXA_REQUIRES(listenerMtx_);
  // Called when the scanner has got or lost rows.
  void CountMemory(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);

  // ---- Commits (listener-commit.cc)

  struct Commit;
  struct CommitPart;
  using CommitRef = std::shared_ptr<Commit>;
  using CommitParts = std::vector<CommitPart*>;
  // The commits of a partition that haven't ended, in the order of the calls. One position is under
  // way. Of those that wait, only the last will be stored, and its result counts for all of them.
  struct OpenCommits {
    TopicFeedRef feed;
    CommitParts underWay = {}, waiting = {};
  };
  void AddAll(Commit* commit) VEXA_REQUIRES(listenerMtx_);
  void AddPosition(Commit* commit, FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void GoOnAfterCommit(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  const CommitPart* LastCommit(const FeedBuffer& feed) const VEXA_REQUIRES(listenerMtx_);
  // Whether partitions that the consumer has given up still have commits.
  bool HasLastCommits(const GroupStream& stream) const VEXA_REQUIRES(listenerMtx_);
  void Accept(const CommitRef& commit) VEXA_REQUIRES(listenerMtx_);
  void StartCommits(const CommitParts& parts, CommitParts* forCaller) VEXA_REQUIRES(listenerMtx_);
  void StoreCommits(CommitParts parts) VEXA_EXCLUDES(listenerMtx_);
  void EndCommit(const CommitRef& commit) VEXA_REQUIRES(listenerMtx_);
  void RunCommitCallbacks() VEXA_EXCLUDES(listenerMtx_);
  // Returns what the caller of a commit gets.
  int32_t Finish(const CommitRef& commit) VEXA_EXCLUDES(listenerMtx_);
  bool CommitEachStream(const std::vector<TopicFeedRef>& feeds, bool isLast)
      VEXA_REQUIRES(listenerMtx_);
  void ScheduleAutoCommit();
  void AutoCommit() VEXA_EXCLUDES(listenerMtx_);
  void CommitStart(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  bool CommitLast(const std::vector<TopicFeedRef>& feeds) VEXA_REQUIRES(listenerMtx_);
  void EndCommits() VEXA_EXCLUDES(listenerMtx_);

  // listener-positions.cc: for a seek. Returns the buffer that replaces the partition's old one.
  FeedBufferRef Restart(FeedBuffer* before, int64_t offset, Released* released)
      VEXA_REQUIRES(listenerMtx_);

  // ---- Topics that are watched (listener-watch.cc)

  using TopicWatchRef = std::shared_ptr<TopicWatch>;
  int32_t Watch(TopicWatchRef* place, TopicWatchRef watch) VEXA_EXCLUDES(listenerMtx_);
  void LookLater(int64_t ms, const TopicWatchRef& watch);
  void Look(const TopicWatchRef& watch) VEXA_EXCLUDES(listenerMtx_);
  bool IsCurrent(const TopicWatchRef& watch) VEXA_EXCLUDES(listenerMtx_);

  // ---- Poll

  void PollErrors(ListenerResultSet* results) VEXA_REQUIRES(listenerMtx_);
  void PollFeeds(ListenerResultSet* results, std::vector<ScanBufferRef>* retired)
      VEXA_REQUIRES(listenerMtx_);
  // What a poll leaves of a partition: nothing; a row, of which the next poll returns the rest; or
  // more rows or an error, which come after other partitions.
  enum class Rest : uint8_t { kNothing, kPartOfRow, kForLater };
  Rest PollFeed(FeedBuffer* feed, ListenerResultSet* results, std::vector<ScanBufferRef>* retired,
                bool* isFull) VEXA_REQUIRES(listenerMtx_);
  void AddFeedToHasDataList(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);
  void AddFeedWithError(TopicFeedRef feed, int err) VEXA_REQUIRES(listenerMtx_);
  void AddEndMark(FeedBuffer* feed) VEXA_REQUIRES(listenerMtx_);

  const std::shared_ptr<ListenerCommitCallback> autoCommitCb_;
  const std::shared_ptr<void> owner_;
  std::shared_ptr<ListenerImpl> self_;  // its opener's share, until Close
  bool changesOverInPoll_ = true;  // polls change over to new assignments; constant once it is open

  Mutex listenerMtx_;
  CondVar turnCv_;               // signalled when a turn has ended, or the consumer was closed
  CondVar listenerFetchDataCv_;  // signals rows, errors or a wake-up to Poll
  bool closing_ VEXA_GUARDED_BY(listenerMtx_) = false;  // Close has begun: no polls, no changes
  bool closed_ VEXA_GUARDED_BY(listenerMtx_) = false;   // it has no partitions any more
  bool wakeup_ VEXA_GUARDED_BY(listenerMtx_) = false;
  bool inTurn_ VEXA_GUARDED_BY(listenerMtx_) = false;
  std::thread::id turnOwner_ VEXA_GUARDED_BY(listenerMtx_);

  // How servers know it: the id that a group gave it when it joined, until then its own one.
  std::string listenerId_ VEXA_GUARDED_BY(listenerMtx_);

  Kind kind_ VEXA_GUARDED_BY(listenerMtx_) = Kind::kNone;
  std::shared_ptr<ListenerRebalanceCallback> rebalanceCallback_ VEXA_GUARDED_BY(listenerMtx_);
  std::shared_ptr<const TopicPattern> pattern_ VEXA_GUARDED_BY(listenerMtx_);
  bool hasMatched_ VEXA_GUARDED_BY(listenerMtx_) = false;  // all topics of that time were matched
  std::unordered_map<std::string_view, ListenerTopicRef> topicSubscriptions_
      VEXA_GUARDED_BY(listenerMtx_);
  int64_t refreshedMs_ VEXA_GUARDED_BY(listenerMtx_) = 0;  // when all topics were last read
  bool refreshesSoon_ VEXA_GUARDED_BY(listenerMtx_) = false;
  static constexpr int64_t kRefreshPauseMs = 1000;
  int64_t refreshPauseMs_ VEXA_GUARDED_BY(listenerMtx_) = kRefreshPauseMs;  // before the next one

  TopicFeedToFeedBuffer subscrToFeedBufferMap_ VEXA_GUARDED_BY(listenerMtx_);
  // The same, keyed by the servers' names for partitions. Different streams may have the same ones.
  std::unordered_multimap<std::string_view, FeedBuffer*> feedsByPrefix_
      VEXA_GUARDED_BY(listenerMtx_);
  // Keyed by the server's bindings. They stay as long as the consumer.
  std::unordered_map<const std::vector<RpcBinding*>*, std::unique_ptr<MessageFetcher>>
      msgFetcherMap_ VEXA_GUARDED_BY(listenerMtx_);
  size_t curBufferMemoryInUse_ VEXA_GUARDED_BY(listenerMtx_) = 0;  // also reserved for replies
  LinkedList<FeedBuffer, &FeedBuffer::hasDataLink_> hasData_ VEXA_GUARDED_BY(listenerMtx_);

  // Errors of partitions that polls have to report, oldest first.
  static constexpr size_t kMostFeedsWithError = 100;
  struct FeedWithError {
    TopicFeedRef feed;
    int err;
  };
  std::deque<FeedWithError> feedWithErrorList_ VEXA_GUARDED_BY(listenerMtx_);
  // Partitions that have no more messages yet, which polls have to report, too.
  LinkedList<FeedBuffer, &FeedBuffer::endMarkLink_> endMarks_ VEXA_GUARDED_BY(listenerMtx_);

  TopicWatchRef listWatch_ VEXA_GUARDED_BY(listenerMtx_);
  TopicWatchRef patternWatch_ VEXA_GUARDED_BY(listenerMtx_);

  // Groups.
  std::map<std::string, GroupStreamRef, std::less<>> groupStreams_ VEXA_GUARDED_BY(listenerMtx_);
  bool firstPollPending_ VEXA_GUARDED_BY(listenerMtx_) = false;  // subscribed, not yet polled
  bool hasAssignments_ VEXA_GUARDED_BY(listenerMtx_) = false;  // a poll has to change over to them
  bool isBeating_ VEXA_GUARDED_BY(listenerMtx_) = false;       // heartbeats come every second
  HeartbeatTargetRef joinerTarget_ VEXA_GUARDED_BY(listenerMtx_);  // null: it hasn't joined
  std::shared_ptr<OndrelJoinCallback> joinCallback_ VEXA_GUARDED_BY(listenerMtx_);
  bool isInJoinCallback_ VEXA_GUARDED_BY(listenerMtx_) = false;
  uint64_t groupGenerationID_ VEXA_GUARDED_BY(listenerMtx_) = 0;

  // Commits.
  CondVar commitCv_;  // signalled when commits have ended
  bool refusesCommits_ VEXA_GUARDED_BY(listenerMtx_) = false;
  size_t numCommits_ VEXA_GUARDED_BY(listenerMtx_) = 0;  // accepted, callbacks not finished
  std::unordered_map<const OndrelTopicFeed*, OpenCommits, TopicFeedHash, TopicFeedEqual>
      openCommits_ VEXA_GUARDED_BY(listenerMtx_);
  std::deque<CommitRef> endedCommits_ VEXA_GUARDED_BY(listenerMtx_);  // their callbacks have to run
  std::thread::id commitCallbackOwner_ VEXA_GUARDED_BY(listenerMtx_);
};

}  // namespace vexa::fs
