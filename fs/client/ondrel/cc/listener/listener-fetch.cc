// Fetches the next messages, so that polls find them ready. See fetcher.h.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/ondrel/cc/listener/cursor.h"
#include "fs/client/ondrel/cc/listener/fetcher.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"

namespace vexa::fs {

constexpr uint32_t kFeedBytes = 64 << 10;  // for one partition in a reply

// One request for messages. The one for news of partitions has no parts.
struct ListenerImpl::FetchCycle {
  struct Part {
    FeedBufferRef feed;
    std::shared_ptr<Scanner> scanner;
    int err = 0;
    bool isLeftOut = false;  // the reply was full before
    bool isCut = false;      // ... and lacks some of these rows
  };

  MessageFetcher* fetcher;
  uint64_t seq;          // the fetcher's seq_ when the request was made
  size_t claim;          // memory reserved for the reply
  bool mayPark = false;  // the server may wait for news
  std::vector<Part> parts = {};
  // The fetcher's when the request was made. Not 0: another one had failed by then.
  int64_t pauseMs = fetcher->pauseMs_;
  std::shared_ptr<MessageFetch> fetch = std::make_shared<MessageFetch>();

  bool IsNotification() const { return parts.empty(); }
  void Take(const TabletEntry& tablet, const ScanRequest& next);
  // Gives each partition its rows.
  void HandOut();
};

bool ListenerImpl::IsBufferFull() const {
  return curBufferMemoryInUse_ >= static_cast<size_t>(std::max<int64_t>(config_.bufferMaxSize_, 1));
}

void ListenerImpl::ReleaseBufferMemClaim(size_t bytes) {
  const bool wasFull = IsBufferFull();
  curBufferMemoryInUse_ -= bytes;
  if (!wasFull || IsBufferFull()) return;
  for (const auto& [server, fetcher] : msgFetcherMap_) WakeFetcher(fetcher.get());
}

void ListenerImpl::CountMemory(FeedBuffer* feed) {
  const size_t now = feed->scanner_ ? feed->scanner_->MemoryUsage() : 0;
  curBufferMemoryInUse_ += now;
  ReleaseBufferMemClaim(std::exchange(feed->heldBytes_, now));
}

// ---- Waiting for servers

// Runs a job that asks the server of this row, and waits. `state`: that of the partition until
// then. While a server is away, a few threads wait for each of its containers, and other partitions
// go on.
void ListenerImpl::RunNear(const std::string& key, const FeedBufferRef& feed,
                           FeedBuffer::State state, std::function<void()> job) {
  constexpr int kMost = 64;
  static auto &lookUps = *new ContainerLanes(kMost), &lanes = *new ContainerLanes(kMost);
  const auto run = [self = shared_from_this(), feed, state, job = std::move(job)] {
    {
      MutexLock lock(self->listenerMtx_);
      if (feed->state_ != state) return;  // given up in the meantime
    }
    job();
  };
  VexClient* const client = feed->sinfo_->vexclient_.get();
  if (const TabletRef known = Table::Of(*feed->sinfo_->inode_).tablets().Find(key)) {
    return lanes.Run(client, known->fid_.cid, run);
  }
  lookUps.Run(client, feed->sinfo_->fid().cid, [client, key, feed, run] {
    const ActAs user(feed->sinfo_->user_);
    TabletRef tablet;
    const int err = Table::Of(*feed->sinfo_->inode_).tablets().GetTabletEntry(key, &tablet);
    // After an error, the job finds out what is wrong.
    lanes.Run(client, err ? feed->sinfo_->fid().cid : tablet->fid_.cid, run);
  });
}

// ---- Where a partition stands

void ListenerImpl::Activate(FeedBuffer* feed) {
  if (closed_ || !feed->pollingEnabled_) return;
  LeaveFetcher(feed);
  if (feed->error_) return AddFeedToHasDataList(feed);
  const FeedBufferRef shared = feed->shared_from_this();
  const auto self = shared_from_this();
  if (!feed->startOffsetValid_) {
    feed->state_ = FeedBuffer::kStarting;
    return BeginFeed(shared);
  }
  if (!feed->scanner_) feed->InitNewScanner();
  if (!feed->fetcher_) {
    feed->state_ = FeedBuffer::kFetching;
    RunNear(feed->scanner_->LookAhead().request.startkey(), shared, FeedBuffer::kFetching,
            [self, shared, scanner = feed->scanner_] { self->ScanDirectly(shared, scanner); });
    return;
  }
  feed->state_ = FeedBuffer::kActive;
  feed->fetcher_->active_.PushBack(feed);
  feed->fetcher_->activeBytes_ += feed->expectedSize_;
  WakeFetcher(feed->fetcher_);
}

// Whatever the server has said about the partition so far doesn't count any more.
void ListenerImpl::ActivateAsNews(FeedBuffer* feed) {
  if (feed->fetcher_) feed->activatedAtSeq_ = ++feed->fetcher_->seq_;
  Activate(feed);
}

void ListenerImpl::LeaveFetcher(FeedBuffer* feed) {
  if (feed->state_ == FeedBuffer::kActive) feed->fetcher_->activeBytes_ -= feed->expectedSize_;
  MessageFetcher::Feeds::Unlink(feed);
  feed->state_ = FeedBuffer::kIdle;
  feed->waitsForRetry_ = false;
}

// The next scanner goes on after what the program has read.
void ListenerImpl::DropRows(FeedBuffer* feed, Released* released) {
  LeaveFetcher(feed);
  if (feed->hasDataLink_.linked()) hasData_.Remove(feed);
  if (feed->scanner_) released->push_back(feed->ReleaseScanner());
  CountMemory(feed);
  if (LacksFamily(feed->error_)) feed->error_ = 0;  // by now, the topic may name it
}

// Another server may have the partition by now: a scan of it alone finds out.
void ListenerImpl::LeaveServer(FeedBuffer* feed) {
  LeaveFetcher(feed);
  feed->fetcher_ = nullptr;
  Activate(feed);
}

void ListenerImpl::ActivateLater(FeedBuffer* feed, int64_t ms, bool isAnew) {
  if (std::exchange(feed->waitsForRetry_, true)) return;
  const uint32_t retry = ++feed->retry_;
  const auto goOn = [weak = weak_from_this(), feed = feed->shared_from_this(), isAnew, retry] {
    const auto self = weak.lock();
    if (!self) return;
    Released released;
    MutexLock lock(self->listenerMtx_);
    // It may have been activated, or given up, in the meantime.
    if (!feed->waitsForRetry_ || feed->retry_ != retry) return;
    if (isAnew) {
      self->DropRows(feed.get(), &released);
      feed->fetcher_ = nullptr;
      // By now, it may be allowed to find out where to begin.
      if (!feed->startOffsetValid_ && LacksRight(feed->error_)) feed->error_ = 0;
    }
    self->Activate(feed.get());
  };
  WorkerPool::RunAfter(ms, goOn);
}

// ---- Finding the offset to begin at

struct ListenerImpl::Start {
  int err = ENOMSG;    // for what the group has committed
  int64_t offset = 0;  // ... or, without that, the partition's end
  std::string metadata = {};
};

// "auto.offset.reset" only applies when nothing was committed for the partition. With "latest", it
// would skip messages otherwise.
void ListenerImpl::BeginFeed(const FeedBufferRef& feed) {
  const auto self = shared_from_this();
  if (config_.groupId_.empty()) {
    return WorkerPool::Run([self, feed] { self->BeginAtCommitOrEnd(feed, {}); });
  }
  const std::string key = CursorKey(*feed->feedInfo_, feed->topicUniq_, config_.groupId_);
  RunNear(key, feed, FeedBuffer::kStarting, [self, feed] {
    Start start;
    start.err = FetchCursor(*feed->sinfo_, *feed->feedInfo_, feed->topicUniq_,
                            self->config_.groupId_, &start.offset, &start.metadata);
    self->CloseStream(feed->sinfo_, start.err);
    self->BeginAtCommitOrEnd(feed, std::move(start));
  });
}

void ListenerImpl::BeginAtCommitOrEnd(const FeedBufferRef& feed, Start start) {
  if (start.err != ENOMSG || config_.autoOffsetReset_ != RESET_LATEST_OFFSET) {
    return BeginAt(feed, std::move(start));
  }
  start.offset = feed->feedInfo_->maxSeqNumAtCreate();
  if (start.offset != OndrelTopicFeed::kUnknownEnd) return BeginAt(feed, std::move(start));
  Arena arena(ArenaDbg::TagOndrel);
  const StringRef end = OndrelKeyFormat(&arena).EncodeMsgKey(
      feed->feedInfo_->topicName(), feed->feedInfo_->topicFeedID(), feed->topicUniq_);
  RunNear(std::string(end.view()), feed, FeedBuffer::kStarting, [self = shared_from_this(), feed] {
    Start atEnd;
    if (const int err = FindEnd(*feed, &atEnd.offset)) atEnd.err = err;
    self->CloseStream(feed->sinfo_, atEnd.err);
    self->BeginAt(feed, std::move(atEnd));
  });
}

void ListenerImpl::BeginAt(const FeedBufferRef& feed, Start start) {
  constexpr int64_t kPauseMs = 1000;
  const bool isLatest = config_.autoOffsetReset_ == RESET_LATEST_OFFSET;
  const bool isAtEnd = start.err == ENOMSG && isLatest;
  int err = start.err;
  MutexLock lock(listenerMtx_);
  if (feed->state_ != FeedBuffer::kStarting) return;  // given up in the meantime
  feed->state_ = FeedBuffer::kIdle;
  if (err == 0) {
    feed->commitOff_ = start.offset;
    feed->commitMetadata_ = std::move(start.metadata);
  } else if (err == ENOMSG) {
    start.offset = isLatest ? std::max<int64_t>(start.offset, 0) : 0;
    err = config_.autoOffsetReset_ == RESET_NONE ? ENOENT : 0;
  } else if (err != EINVAL && !LacksRight(err)) {
    if (err == ESTALE) RefreshSoon();
    return ActivateLater(feed.get(), kPauseMs, false);
  }
  feed->startOff_ = start.offset;
  feed->startOffsetValid_ = err == 0;  // without one, commits mustn't make it up
  feed->error_ = err;
  Activate(feed.get());
  if (isAtEnd) CommitStart(feed.get());
}

// ---- Partitions whose server isn't known yet

// Fetches by a scan of the partition alone, which finds the server.
void ListenerImpl::ScanDirectly(const FeedBufferRef& feed,
                                const std::shared_ptr<Scanner>& scanner) {
  const bool hasRows = scanner->FetchData() > 0;
  const Scanner::Ahead ahead = scanner->LookAhead();
  // The next open has to read the stream again.
  if (ahead.error == ESTALE) CloseStream(feed->sinfo_, ESTALE);
  Released released;
  MutexLock lock(listenerMtx_);
  if (feed->scanner_ != scanner) return;
  if (ahead.error == 0 && ahead.server) SetFetcher(feed.get(), ahead.server);
  if (ahead.error == ESTALE) RefreshSoon();
  // Requests to the server, which wait for room, fetch these rows again, unless only scans work.
  if (hasRows && !feed->error_ && feed->fetcher_ && feed->fetcher_ != feed->failedAt_ &&
      IsBufferFull()) {
    DropRows(feed.get(), &released);
    return ActivateAsNews(feed.get());
  }
  EndFetch(feed.get(), scanner);
}

void ListenerImpl::SetFetcher(FeedBuffer* feed, ServerIdx serverId) {
  const std::shared_ptr<VexClient>& client = feed->sinfo_->vexclient_;
  const auto* const server = client->cidCache().GetAllBindings(serverId);
  std::unique_ptr<MessageFetcher>& fetcher = msgFetcherMap_[server];
  if (!fetcher) {
    fetcher = std::make_unique<MessageFetcher>(client, feed->sinfo_->user_, serverId, server);
  }
  // What the server has said to an earlier reader of the partition, as before a seek, doesn't
  // count.
  feed->fetcher_ = fetcher.get();
  feed->activatedAtSeq_ = ++fetcher->seq_;
}

void ListenerImpl::EndFetch(FeedBuffer* feed, const std::shared_ptr<Scanner>& scanner) {
  // The partition was given up in the meantime, has another scanner, or can't go on.
  if (feed->scanner_ != scanner || feed->error_) return;
  constexpr int64_t kPauseMs = 50, kLongestMs = 1000;
  feed->state_ = FeedBuffer::kIdle;
  feed->failedAt_ = nullptr;
  CountMemory(feed);
  const Scanner::Ahead ahead = scanner->LookAhead();
  feed->expectedSize_ = ahead.expectedSize;
  feed->lastFetchWasEmpty_ = ahead.error == 0 && ahead.found != Found::kRows;
  if (feed->lastFetchWasEmpty_) feed->refusals_ = 0;
  feed->isAtEnd_ =
      feed->lastFetchWasEmpty_ && (ahead.found == Found::kEnd || ahead.found == Found::kLateEnd);
  if (!feed->lastFetchWasEmpty_) {
    AddFeedToHasDataList(feed);
    if (ahead.error == 0 && ahead.needsRefill) Activate(feed);
    return;
  }
  if (ahead.found == Found::kGap) return ActivateAsNews(feed);
  // If the server calls the partition quiet, it won't tell of messages that it already has.
  if (ahead.found != Found::kEnd && feed->fetcher_) {
    feed->activatedAtSeq_ = ++feed->fetcher_->seq_;
  }
  if (feed->isAtEnd_ && !feed->hasDataLink_.linked()) AddEndMark(feed);
  // Looks again after a pause, until the server calls the partition quiet.
  const int numEmpty = std::min(ahead.emptyScans, 10);
  ActivateLater(feed, std::min(kPauseMs << numEmpty, kLongestMs), false);
}

// ---- Requests for many partitions

void ListenerImpl::WakeFetcher(MessageFetcher* fetcher) {
  if (closed_ || std::exchange(fetcher->isRunning_, true)) return;
  const auto run = [self = shared_from_this(), fetcher] { self->RunFetcher(fetcher); };
  if (fetcher->pauseMs_) {
    WorkerPool::RunAfter(fetcher->pauseMs_, run);
  } else {
    WorkerPool::Run(run);
  }
}

void ListenerImpl::RunFetcher(MessageFetcher* fetcher) {
  MutexLock lock(listenerMtx_);
  while (const std::shared_ptr<FetchCycle> cycle = NextCycle(fetcher)) {
    lock.Unlock();
    Send(cycle);
    lock.Lock();
  }
  fetcher->isRunning_ = false;
}

// While the server's partitions can't become quiet, asking for many of them over and over costs too
// much. So the request that ends this has to be answered at once.
bool ListenerImpl::MayPark(const MessageFetcher* fetcher) {
  if (!fetcher->IsDoubtful()) return true;
  FetchSlots slots;
  return std::all_of(
      subscrToFeedBufferMap_.begin(), subscrToFeedBufferMap_.end(), [&](const auto& entry) {
        const FeedBuffer& feed = *entry.second;
        return feed.fetcher_ != fetcher || !feed.pollingEnabled_ || slots.Take(feed.expectedSize_);
      });
}

std::shared_ptr<ListenerImpl::FetchCycle> ListenerImpl::NextCycle(MessageFetcher* fetcher) {
  constexpr uint64_t kDoubtfulMs = 10'000;
  if (closed_) return nullptr;
  const uint64_t seq = fetcher->seq_;
  if (!fetcher->awaitsNews_ && fetcher->serverKnowsFeeds_ &&
      !(fetcher->quiet_.Empty() && fetcher->active_.Empty())) {
    fetcher->awaitsNews_ = true;
    auto cycle = std::make_shared<FetchCycle>(FetchCycle{fetcher, seq, 0, MayPark(fetcher)});
    cycle->fetch->request.set_listenerid(listenerId_);
    return cycle;
  }
  // Further requests only go out when there is enough to fill them.
  const bool isWorthIt = fetcher->numFetches_ == 0 || fetcher->activeBytes_ >= kFeedBytes;
  if (fetcher->active_.Empty() || fetcher->numFetches_ == MessageFetcher::kMostFetches ||
      !isWorthIt || IsBufferFull()) {
    return nullptr;
  }
  const auto cycle = std::make_shared<FetchCycle>(FetchCycle{fetcher, seq, kFeedBytes});
  cycle->fetch->request.set_listenerid(listenerId_);
  // The server may be away.
  if (fetcher->IsDoubtful()) cycle->fetch->timeoutMs = kDoubtfulMs;
  FetchSlots slots;
  while (FeedBuffer* const feed = fetcher->active_.Front()) {
    if (!slots.Take(feed->expectedSize_)) break;
    LeaveFetcher(feed);
    feed->state_ = FeedBuffer::kFetching;
    cycle->parts.push_back({feed->shared_from_this(), feed->scanner_});
  }
  curBufferMemoryInUse_ += cycle->claim;
  ++fetcher->numFetches_;
  return cycle;
}

void ListenerImpl::FetchCycle::Take(const TabletEntry& tablet, const ScanRequest& next) {
  ScanRequest& request = *fetch->request.add_requests();
  request = next;
  request.set_bufsz(kFeedBytes);
  tablet.fid_.CopyTo(request.mutable_tablet());
  *request.mutable_creds() = fetch->request.creds();
}

void ListenerImpl::Send(const std::shared_ptr<FetchCycle>& cycle) {
  constexpr uint32_t kReplyBytes = 256 << 10;
  MessageFetcher& fetcher = *cycle->fetcher;
  const ActAs user(fetcher.user_);
  MessageFetchRequest& request = cycle->fetch->request;
  if (const int err = fetcher.client_->AddCredentials(request.mutable_creds())) {
    return Fetched(cycle.get(), err);
  }
  request.set_bufsz(kReplyBytes);
  request.set_consumerid(config_.clientIdNum());
  request.set_canwait(cycle->mayPark);
  request.set_isnotificationrpc(cycle->IsNotification());
  if (cycle->IsNotification()) request.set_notificationrpcseq(cycle->seq + 1);
  for (FetchCycle::Part& part : cycle->parts) {
    const Scanner::Ahead ahead = part.scanner->LookAhead();
    const TabletRef tablet =
        Table::Of(*part.feed->sinfo_->inode_).tablets().Find(ahead.request.startkey());
    if (tablet) {
      cycle->Take(*tablet, ahead.request);
    } else {
      part.err = ESTALE;
    }
  }
  if (!cycle->IsNotification() && request.requests().empty()) return Fetched(cycle.get(), 0);
  size_t turn;
  {
    MutexLock lock(listenerMtx_);
    turn = ++fetcher.turn_;
  }
  cycle->fetch->Start(
      fetcher.server_[turn % fetcher.server_.size()],
      [self = shared_from_this(), cycle](int err) { self->Fetched(cycle.get(), err); });
}

void ListenerImpl::FetchCycle::HandOut() {
  MessageFetchResponse& reply = fetch->response;
  int next = 0;
  bool hasAnswer = false;
  size_t decoded = 0;
  for (Part& part : parts) {
    if (part.err) continue;  // not part of the request
    if (next == reply.responses_size() || decoded >= ScanBuffer::kFull) {
      part.err = EAGAIN;
      part.isLeftOut = hasAnswer;
      continue;
    }
    const int i = next++;
    const ScanResponse& response = reply.responses(i);
    MessageFetch::Rows& rows = fetch->rows[static_cast<size_t>(i)];
    part.err = response.status();
    if (part.err == 0 && response.rows_size() > 0 && !rows.buffer) part.err = EPROTO;
    // The old master still answers scans, so a scan alone wouldn't find the new one.
    if (part.err == ESRCH) {
      fetcher->client_->cidCache().HandleEsrchForCid(fetch->request.requests(i).tablet().cid(),
                                                     fetcher->serverId_);
    }
    if (part.err) continue;
    hasAnswer = true;
    const size_t size =
        part.scanner->UpdateScanAheadBuffer(response, std::move(rows.buffer), rows.payload);
    decoded += size;
    part.isCut = size >= ScanBuffer::kFull;
  }
}

void ListenerImpl::Fetched(FetchCycle* cycle, int err) {
  constexpr int64_t kPauseMs = 100, kLongestMs = 5000;
  MessageFetcher& fetcher = *cycle->fetcher;
  if (err == 0 && !cycle->IsNotification()) cycle->HandOut();
  // Its containers may have other masters by now. A request for news tells nothing: while there is
  // none, a living server may park it for longer than we wait.
  const bool isSilent = err == ETIMEDOUT && !cycle->IsNotification();
  if (isSilent) fetcher.client_->cidCache().ForgetContainersOf(fetcher.serverId_);
  MutexLock lock(listenerMtx_);
  const bool hasLostNews = err || cycle->fetch->response.isnewlistener();
  if (cycle->IsNotification()) {
    ++fetcher.seq_;
    if (err) {
      fetcher.quietFromSeq_ = MessageFetcher::kNever;
    } else if (hasLostNews || fetcher.IsDoubtful()) {
      fetcher.quietFromSeq_ = fetcher.seq_;
    }
    EndNotification(*cycle);
  } else {
    --fetcher.numFetches_;
  }
  fetcher.serverKnowsFeeds_ |= err == 0;
  ReleaseBufferMemClaim(cycle->claim);
  // Requests that fail together lengthen the pause only once.
  const int64_t pauseMs = std::clamp(2 * cycle->pauseMs, kPauseMs, kLongestMs);
  fetcher.pauseMs_ = err ? std::max(fetcher.pauseMs_, pauseMs) : 0;
  for (const FetchCycle::Part& part : cycle->parts) {
    FeedBuffer* const feed = part.feed.get();
    if (feed->scanner_ != part.scanner) continue;
    // The server may call a partition quiet because it has sent all rows. But some had no room.
    if (err == 0 && part.err == 0) {
      if (part.isCut) feed->activatedAtSeq_ = ++fetcher.seq_;
      EndFetch(feed, part.scanner);
      continue;
    }
    if (part.isLeftOut) {
      ActivateAsNews(feed);
      continue;
    }
    // The tablet may have moved, or the server may have trouble: a scan of the partition alone
    // finds out.
    TRACE(Ondrel, DEBUG, "SingleScan needed to fix error %d for binding %p, Topic: [%s] feedid %d",
          err ? err : part.err, static_cast<void*>(fetcher.server_.front()),
          feed->parentTopic_->streamTopicName().c_str(), feed->feedInfo_->topicFeedID());
    feed->failedAt_ = &fetcher;
    LeaveServer(feed);
  }
  // The server is away, not only a connection: the others needn't wait for requests of their own.
  if (isSilent || (err && cycle->pauseMs && !cycle->IsNotification())) {
    while (FeedBuffer* const feed = fetcher.active_.Front()) LeaveServer(feed);
  }
  if (err == 0) TakeNotifications(*cycle);
  if (cycle->IsNotification() && hasLostNews) {
    while (FeedBuffer* const feed = fetcher.quiet_.Front()) ActivateAsNews(feed);
  }
  WakeFetcher(&fetcher);
}

// Pauses after an answer without news, as servers may send these at once.
void ListenerImpl::EndNotification(const FetchCycle& cycle) {
  constexpr int64_t kPauseMs = 100;
  const MessageFetchResponse& reply = cycle.fetch->response;
  if (reply.inactivetoactivefeeds_size() > 0 || reply.activetoinactivefeeds_size() > 0) {
    cycle.fetcher->awaitsNews_ = false;
    return;
  }
  WorkerPool::RunAfter(kPauseMs, [weak = weak_from_this(), fetcher = cycle.fetcher] {
    const auto self = weak.lock();
    if (!self) return;
    MutexLock lock(self->listenerMtx_);
    fetcher->awaitsNews_ = false;
    self->WakeFetcher(fetcher);
  });
}

std::vector<FeedBuffer*> ListenerImpl::FindNotified(const MessageFetchResponse::FeedInfo& info) {
  std::vector<FeedBuffer*> feeds;
  const Fid table(info.tablefid());
  const auto [first, last] = feedsByPrefix_.equal_range(info.topicname());
  for (auto it = first; it != last; ++it) {
    FeedBuffer* const feed = it->second;
    if (feed->fetcher_ && feed->sinfo_->fid() == table) feeds.push_back(feed);
  }
  return feeds;
}

void ListenerImpl::TakeNotifications(const FetchCycle& cycle) {
  const MessageFetchResponse& reply = cycle.fetch->response;
  // The server keeps separate news for each listener id, and the consumer may have got a new one
  // since.
  const bool isForThis = cycle.fetch->request.listenerid() == listenerId_;
  for (const auto& info : reply.activetoinactivefeeds()) {
    if (!isForThis || cycle.seq < cycle.fetcher->quietFromSeq_) break;
    for (FeedBuffer* const feed : FindNotified(info)) {
      // News that came after this request was sent counts more.
      const bool isActive =
          feed->state_ == FeedBuffer::kActive || (feed->waitsForRetry_ && feed->lastFetchWasEmpty_);
      if (!isActive || feed->fetcher_ != cycle.fetcher || feed->activatedAtSeq_ > cycle.seq) {
        continue;
      }
      LeaveFetcher(feed);
      feed->state_ = FeedBuffer::kQuiet;
      feed->fetcher_->quiet_.PushBack(feed);
      feed->isAtEnd_ = true;
      if (!feed->hasDataLink_.linked()) AddEndMark(feed);
    }
  }
  for (const auto& info : reply.inactivetoactivefeeds()) {
    for (FeedBuffer* const feed : FindNotified(info)) {
      if (feed->state_ == FeedBuffer::kQuiet) {
        ActivateAsNews(feed);
      } else {
        feed->activatedAtSeq_ = ++feed->fetcher_->seq_;
      }
    }
  }
}

}  // namespace vexa::fs
