// Polls return what has been fetched, and change over to what a group's meta servers have assigned.
// They never ask a server themselves, but the first poll of a group's member waits until the meta
// servers have been asked, even beyond its own timeout; after 5 s, until there are messages.
#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/ondrel/cc/listener/fetcher.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/resultset.h"
#include "fs/common/clock.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

int32_t ListenerImpl::Poll(ListenerResultSet* results, uint64_t timeoutMs) {
  constexpr uint64_t kForEver = uint64_t{1} << 50;
  constexpr int64_t kFirstMs = 5000;     // not less: programs may poll once, and then seek
  const auto self = shared_from_this();  // keeps it alive if another thread closes it
  std::vector<ScanBufferRef> retired;    // released after the lock
  const int64_t startMs = clk::MonoMs();
  const int64_t deadlineMs = startMs + static_cast<int64_t>(std::min(timeoutMs, kForEver));
  const int64_t enoughMs = startMs + config_.fetchMaxWaitMs_;  // then a few bytes are enough
  MutexLock lock(listenerMtx_);
  const bool isFirstInGroup = BeginGroupPoll(timeoutMs);
  for (;;) {
    // These messages already count as read, so return them. The rest is for the next poll.
    if (!results->IsEmpty() && (closing_ || wakeup_ || hasAssignments_)) return 0;
    if (closing_) {
      TRACE(Ondrel, ERROR, "Poll failed as ListenerImpl is marked for close");
      return EINVAL;
    }
    if (std::exchange(wakeup_, false)) return EINTR;
    if (hasAssignments_ && !inTurn_) {
      lock.Unlock();
      ChangeOverAll();
      lock.Lock();
      continue;
    }
    if (isFirstInGroup && AwaitsGroup()) {
      if (clk::MonoMs() < startMs + kFirstMs) {
        listenerFetchDataCv_.WaitUntil(listenerMtx_, startMs + kFirstMs);
        continue;
      }
      if (hasData_.Empty() && results->IsEmpty()) {
        listenerFetchDataCv_.Wait(listenerMtx_);
        continue;
      }
    }
    PollErrors(results);
    PollFeeds(results, &retired);
    const int64_t nowMs = clk::MonoMs();
    if (!results->ShouldWaitForMoreRows(nowMs >= enoughMs)) return 0;
    // An error or end mark has just come up; there may be messages after it.
    const bool hasMarks = !feedWithErrorList_.empty() || !endMarks_.Empty();
    if (!results->HasBytes() && hasMarks) continue;
    if (nowMs >= deadlineMs) return 0;
    listenerFetchDataCv_.WaitUntil(listenerMtx_,
                                   nowMs < enoughMs ? std::min(enoughMs, deadlineMs) : deadlineMs);
  }
}

int32_t ListenerImpl::Wakeup() {
  MutexLock lock(listenerMtx_);
  if (closing_) {
    TRACE(Ondrel, ERROR, "Wakeup failed as ListenerImpl is marked for close");
    return 0;
  }
  wakeup_ = true;
  listenerFetchDataCv_.NotifyAll();
  return 0;
}

// ---- Errors and ends of partitions

void ListenerImpl::AddFeedWithError(TopicFeedRef feed, int err) {
  if (feedWithErrorList_.size() >= kMostFeedsWithError) return;
  feedWithErrorList_.push_back({std::move(feed), err});
  listenerFetchDataCv_.NotifyAll();
}

// Adds one mark for each message after which the partition had nothing more.
void ListenerImpl::AddEndMark(FeedBuffer* feed) {
  if (!config_.negativeOffsetOnEof_ || feed->lastEOFOff_ == feed->lastReadOff_) return;
  feed->lastEOFOff_ = feed->lastReadOff_;
  if (!feed->endMarkLink_.linked()) endMarks_.PushBack(feed);
  listenerFetchDataCv_.NotifyAll();
}

void ListenerImpl::PollErrors(ListenerResultSet* results) {
  constexpr int64_t kEndOffset = -1001;
  while (!feedWithErrorList_.empty() && !results->HasExceededFetchMaxMsgs()) {
    const FeedWithError& first = feedWithErrorList_.front();
    results->LookupOrCreateFeed(first.feed)->set_error(first.err);
    feedWithErrorList_.pop_front();
  }
  while (!endMarks_.Empty() && !results->HasExceededFetchMaxMsgs()) {
    ListenerResultSetFeed* const result = results->LookupOrCreateFeed(endMarks_.Front()->feedInfo_);
    bool isFull = false;
    if (results->AddMessage(result, {.timestampType = NoTimestampType}, {.offset = kEndOffset},
                            &isFull)) {
      return;
    }
    endMarks_.PopFront();
  }
}

// ---- Messages

void ListenerImpl::AddFeedToHasDataList(FeedBuffer* feed) {
  if (!feed->pollingEnabled_) return;
  if (!feed->hasDataLink_.linked()) hasData_.PushBack(feed);
  listenerFetchDataCv_.NotifyAll();
}

void ListenerImpl::PollFeeds(ListenerResultSet* results, std::vector<ScanBufferRef>* retired) {
  bool isFull = false;
  const FeedBuffer* firstSeen = nullptr;  // first one moved to the end of the list
  for (FeedBuffer* feed = hasData_.Front(); feed && feed != firstSeen && !isFull;) {
    if (results->HasExceededFetchMaxMsgs()) return;
    FeedBuffer* const next = hasData_.Next(feed);
    const Rest rest = PollFeed(feed, results, retired, &isFull);
    if (rest != Rest::kPartOfRow) hasData_.Remove(feed);
    if (rest == Rest::kForLater) {
      // Next time, others come first.
      hasData_.PushBack(feed);
      if (!firstSeen) firstSeen = feed;
    }
    feed = next;
  }
}

// The first offset of a row that can't be decoded.
static int64_t BeginOf(const FetchedRow& row) {
  int64_t seq = 0;
  OndrelKeyFormat::DecodeMsgKey({row.data, row.keyLength}, nullptr, nullptr, nullptr, nullptr,
                                &seq);
  return seq;
}

ListenerImpl::Rest ListenerImpl::PollFeed(FeedBuffer* feed, ListenerResultSet* results,
                                          std::vector<ScanBufferRef>* retired, bool* isFull) {
  constexpr int64_t kRetryMs = 500;
  constexpr int kMostDoublings = 4;
  // Reports the error, and again after each pause while it lasts. A poll that already has another
  // one leaves it to the next. Those that may soon be over aren't reported, and don't end the poll.
  const auto report = [&](int err) VEXA_REQUIRES(listenerMtx_) {
    // A right may be missing for days, and the name of a column family for ever.
    const int refusals = LacksRight(err) || LacksFamily(err) ? feed->refusals_++ : 0;
    ActivateLater(feed, kRetryMs << std::min(refusals, kMostDoublings), true);
    if (err == ESTALE || err == kFamilyIsLate) return Rest::kNothing;
    ListenerResultSetFeed* const result = results->LookupOrCreateFeed(feed->feedInfo_);
    if (result->error()) return Rest::kForLater;
    result->set_error(err == kFamilyIsUnknown ? EIO : err);
    return Rest::kNothing;
  };
  const auto stop = [&](int err) VEXA_REQUIRES(listenerMtx_) {
    feed->error_ = err;
    feed->lastFetchWasEmpty_ = false;  // even if the server calls it quiet, the error is due again
    LeaveFetcher(feed);
    return report(err);
  };
  if (feed->error_) return report(feed->error_);

  ListenerResultSetFeed* result = nullptr;
  for (Rest rest = Rest::kPartOfRow;; rest = Rest::kForLater) {
    // Whatever follows the last wanted message, even an error, is for the next poll.
    if (results->HasExceededFetchMaxMsgs()) return rest;
    const FetchedRow* row = nullptr;
    const size_t before = retired->size();
    const int err = feed->scanner_->GetRowFromBuffer(&row, retired);
    if (retired->size() != before) CountMemory(feed);
    if (feed->state_ == FeedBuffer::kIdle && !feed->waitsForRetry_ && err == 0 &&
        feed->scanner_->HasRoom()) {
      Activate(feed);
    }
    if (!row && err) return report(err);
    if (!row) {
      if (feed->isAtEnd_) AddEndMark(feed);
      return Rest::kNothing;
    }
    if (row->err) {
      // Skip rows that begin before the wanted offset: no seek could get past them.
      if (BeginOf(*row) < feed->startOff_) {
        feed->scanner_->Advance();
        continue;
      }
      return stop(row->err);
    }
    const auto& messages = *static_cast<const MessageRow*>(row->decoded);
    for (const StreamMessage& message : messages.messages) {
      if (message.offset < feed->startOff_) continue;
      // A later row's messages are new, whatever offsets an earlier one claimed.
      if (messages.seq <= feed->lastReadRow_ && message.offset <= feed->lastReadOff_) continue;
      if (LacksFamily(message.err)) return stop(message.err);
      if (message.err) {
        if (feedWithErrorList_.size() >= kMostFeedsWithError) return rest;
        AddFeedWithError(feed->feedInfo_, message.err);
      } else {
        if (!result) result = results->LookupOrCreateFeed(feed->feedInfo_);
        if (results->AddMessage(result, messages, message, isFull)) return rest;
      }
      feed->refusals_ = 0;
      feed->lastReadOff_ = message.offset;
      feed->lastReadOffTS_ = messages.timestamp;
      feed->lastReadRow_ = messages.seq;
      if (message.err) return rest;  // has to be reported before the next messages
    }
    feed->scanner_->Advance();
  }
}

}  // namespace vexa::fs
