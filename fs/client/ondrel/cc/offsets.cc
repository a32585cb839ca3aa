/*
 * Both entry points retry under a growing pause until nothing is open or the time is up. For
 * times, each partition becomes a question: the stream is opened from the client's cache, the
 * topic's metadata is looked up, then message rows are scanned for the first match. For ends,
 * partitions are grouped by stream and topic, and one metadata lookup answers all topics of a
 * stream. Work handed to AskUntil owns copies of its input, and results reach the caller's objects
 * on the calling thread. Every opened stream goes through CloseStream with the result, so that a
 * stale one is opened afresh at the next try.
 */
#include "fs/client/ondrel/cc/offsets.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/streamrows.h"
#include "fs/client/ondrel/cc/timelimit.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

// Doubles as the outTime for a partition's end, so FindInRow must not return a message that
// carries this value as its own time.
constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

// Pauses that grow longer, until the time is up.
class Pauses {
 public:
  // The cap at 2^50 ms keeps the sum from overflowing when a caller passes INT64_MAX to wait
  // without limit. A time-out of zero or less gives pauses that are over from the start.
  explicit Pauses(int64_t timeoutMs)
      : deadline_(clk::MonoMs() + std::min(timeoutMs, int64_t{1} << 50)) {}

  int64_t deadlineMs() const { return deadline_; }
  bool IsOver() const { return clk::MonoMs() >= deadline_; }
  // Sleeps 1, 3, 7, 15 ms and so on; after 65535 ms the next step would be 131071, so it becomes
  // 120000 and stays there. The time left also limits each pause, so a sleep isn't planned past
  // the deadline. Once the deadline has passed that limit is negative, and the sleep is then 0.
  void Wait() {
    constexpr int64_t kLongestMs = 120'000;
    pauseMs_ = std::min({2 * pauseMs_ + 1, kLongestMs, deadline_ - clk::MonoMs()});
    clk::SleepMs(std::max<int64_t>(pauseMs_, 0));
  }

 private:
  const int64_t deadline_;
  int64_t pauseMs_ = 0;
};

// ---- Offsets for a time

// Finds the first message of the row that isn't older than the wanted time. False without one.
bool FindInRow(const MessageRow& row, FeedOffset* wanted) {
  // Takes the first match in row order, not the closest time. For a wanted time of 7 and messages
  // with times 5, 9, 7, the result is the offset of the message with 9.
  const auto it = std::find_if(
      row.messages.begin(), row.messages.end(),
      [&](const StreamMessage& m) { return m.timestamp >= wanted->time && m.timestamp != kNever; });
  if (it == row.messages.end()) return false;
  wanted->outOffset = it->offset;
  wanted->outTime = it->timestamp;
  return true;
}

// Sets `found`, unless all messages are older.
int ScanForTime(const OndrelStreamInfo& stream, int32_t topicUniq, FeedOffset* wanted,
                bool* found) {
  // Holds the encoded keys, which the scanner may use until the function returns, so it's declared
  // before them.
  Arena arena(ArenaDbg::TagOndrel);
  const OndrelKeyFormat keys(&arena);
  const StringRef topic = wanted->feed->topicName();
  const int32_t feedId = wanted->feed->topicFeedID();
  // Both keys name the same topic, partition and uniq, so the scan stays within one partition. It
  // starts at number 0 and goes forward, which makes the first match the one with the lowest
  // offset.
  ScanArgs args{.startKey = keys.EncodeMsgKey(topic, feedId, topicUniq, 0, false),
                .stopKey = keys.EncodeMsgKey(topic, feedId, topicUniq)};
  // The server leaves out rows that are too old, so a late time doesn't mean reading the partition
  // from its start. The check on the row's timestamp below relies on this filter.
  args.constraint.set_mintimestamp(wanted->time);
  args.constraint.add_qualifiers()->set_family(stream.messagesFamily_);
  // One row usually settles the question, so rows are fetched singly.
  args.rowsAtATime = 1;
  Scanner scanner(stream.inode_.get(), args);
  for (;;) {
    ScannedRows rows;
    if (const int err = scanner.Next(1, &rows)) return err;
    // The end of the range isn't an error: `found` stays false and the caller turns to FillEnd.
    if (rows.empty()) return 0;
    const FetchedRow& row = rows.front();
    if (row.err) return row.err;
    // A new arena for each row, so that memory doesn't grow with the length of the scan. It comes
    // before `messages`, which is decoded into it and must go first.
    Arena rowArena(ArenaDbg::TagOndrel);
    MessageRow messages;
    // A row that holds no messages doesn't hide later ones.
    if (DecodeMessageRow(&rowArena, {row.data, row.keyLength},
                         FindFamily(row, stream.messagesFamily_), &messages) != 0) {
      continue;
    }
    // With the time filter at work, no such row can arrive. One that does shows that the server
    // ignored the filter, so the scan stops with ENOSYS instead of reading on through old rows.
    if (messages.timestamp < wanted->time) {
      TRACE(Ondrel, ERROR,
            "offsetsfortimes: row timestamp %ld input timestamp %ld Server should be upgraded",
            messages.timestamp, wanted->time);
      return ENOSYS;
    }
    *found = FindInRow(messages, wanted);
    // A row can pass the filter and still have no match, for instance when its late messages all
    // have the time kNever. The scan then goes on with the next row.
    if (*found) return 0;
  }
}

// For when all messages are older. A consumer that reads the partition goes on at its end.
int FillEnd(OndrelClient& client, const OndrelStreamInfo& stream, FeedOffset* wanted) {
  // These values stay if the client doesn't read the partition, which counts as a full answer with
  // error 0, and also if the lookup of the last number fails.
  wanted->outOffset = wanted->outTime = -1;
  // The uniq is the one that the consumer reads with, not the one from the topic's metadata.
  const int32_t topicUniq = client.UniqIfReading(*wanted->feed);
  if (topicUniq == 0) return 0;
  int64_t last = 0;
  const int err = FindLastSeqNum(stream.inode_.get(), wanted->feed->topicName(),
                                 wanted->feed->topicFeedID(), topicUniq, &last);
  if (err) return err;
  // If the last message has number 41, the end is 42.
  wanted->outOffset = last + 1;
  wanted->outTime = kNever;
  return 0;
}

// Tries once. False when another try may bring an answer; `err` has the reason.
bool FindOffsetIn(OndrelClient& client, const OndrelStreamInfo& stream, FeedOffset* wanted) {
  const std::string topic(wanted->feed->topicName());
  OndrelTopicMetaEntry entry;
  wanted->err = LookupTopicMetaEntry(stream, topic, &entry);
  // The entry of a deleted topic can still be read without error, so the flag is turned into
  // ENOENT here and takes the same way as a missing topic.
  if (entry.isdeleted()) wanted->err = ENOENT;
  const auto& feeds = entry.feedids();
  const int32_t feedId = wanted->feed->topicFeedID();
  if (wanted->err == 0 && std::find(feeds.begin(), feeds.end(), feedId) == feeds.end()) {
    TRACE(Ondrel, ERROR,
          "OffsetsForTimes for stream %s hit error. Topic %s : partition %d doesn't exist.",
          stream.streamName_.c_str(), topic.c_str(), feedId);
    wanted->err = ENOENT;
  }
  if (wanted->err) {
    TRACE(Ondrel, ERROR, "offsetsfortimes: lookup topic %s in stream %s failed with error %d",
          topic.c_str(), stream.streamName_.c_str(), wanted->err);
    // ENOENT and ESTALE lead to another try: the topic or partition may yet appear, and a stale
    // stream is dropped from the cache by CloseStream. Other lookup errors are final.
    return wanted->err != ENOENT && wanted->err != ESTALE;
  }
  // From here to the end of the function the thread acts for the stream's user, so this covers the
  // scan and also FillEnd.
  const ActAs user(stream.user_);
  bool found = false;
  wanted->err = ScanForTime(stream, entry.topicuniq(), wanted, &found);
  if (wanted->err) {
    TRACE(Ondrel, ERROR, "offsetsfortimes: scanner returned error %d for topic %s", wanted->err,
          topic.c_str());
    // An error of the scan ends the question and is reported as it is, unlike one from FillEnd
    // below, which leads to another try.
    return true;
  }
  if (!found) wanted->err = FillEnd(client, stream, wanted);
  return wanted->err == 0;
}

bool AskForOffset(OndrelClient& client, FeedOffset* wanted) {
  const std::string streamName(wanted->feed->streamName());
  OndrelStreamRef stream;
  wanted->err = client.OpenStreamAndCache(streamName, &stream);
  // A failed open is worth another try, whatever its cause, since OpenStream reports each failure
  // as EINVAL.
  if (wanted->err) {
    TRACE(Ondrel, ERROR, "open stream on %s failed with error %d", streamName.c_str(), wanted->err);
    return false;
  }
  // The answer must be in before CloseStream, which needs its error to decide whether the cached
  // stream is stale.
  const bool isFinal = FindOffsetIn(client, *stream, wanted);
  client.CloseStream(stream, wanted->err);
  return isFinal;
}

// What is asked about one partition. It may outlast the caller, and with it `wanted`.
struct Question {
  // Copies the names and the partition id, so that later work doesn't touch the caller's feed.
  // `answer` points to the `feed` in the same object, which therefore has to stay at its address;
  // it is held by shared_ptr.
  explicit Question(FeedOffset* w)
      : wanted(w),
        feed(w->feed->streamName(), w->feed->topicName(), w->feed->topicFeedID(), false),
        answer{.feed = &feed, .time = w->time} {
    feed.Normalize({});
  }

  // Used by the calling thread alone after construction, as it may dangle once the caller has
  // left.
  FeedOffset* const wanted;
  OndrelTopicFeed feed;
  FeedOffset answer;
  bool isFinal = false;
  // Set last, after `answer` and `isFinal`. The caller reads those two only when this is true, and
  // so can't see a half-written answer.
  std::atomic<bool> isAnswered{false};
};

// Tries once, and keeps those that need another try. Without an answer in time, the error is that
// of the try before.
void FindOffsets(const std::shared_ptr<OndrelClient>& client, int64_t deadlineMs,
                 std::vector<FeedOffset*>* open) {
  // Shared by all calls in the process, and static so that it's still there for work that outlasts
  // this call.
  static std::atomic<int> helpers{0};
  std::vector<std::shared_ptr<Question>> questions;
  for (FeedOffset* const wanted : *open) questions.push_back(std::make_shared<Question>(wanted));
  // Everything is captured by value: the shared pointers keep the client and the questions alive
  // if AskUntil gives up first.
  AskUntil(deadlineMs, [client, deadlineMs, questions]() mutable {
    const auto ask = [&](const std::shared_ptr<Question>& question) {
      // Questions that haven't begun by the deadline are skipped and stay unanswered, so late work
      // ends soon.
      if (clk::MonoMs() >= deadlineMs) return;
      question->isFinal = AskForOffset(*client, &question->answer);
      question->isAnswered = true;
    };
    AllAtOnce(&questions, ask, &helpers);
    return true;
  });
  // Refilled below in the same order with those that need another try.
  open->clear();
  for (const auto& question : questions) {
    FeedOffset* const wanted = question->wanted;
    if (question->isAnswered) {
      wanted->outOffset = question->answer.outOffset;
      wanted->outTime = question->answer.outTime;
      wanted->err = question->answer.err;
      if (question->isFinal) continue;
    } else if (wanted->err == 0) {
      wanted->err = ETIME;
    }
    open->push_back(wanted);
  }
}

// ---- Ends

struct WantedFeed {
  // The pointer leads into the caller's result vector, which must not be resized while any of
  // these exist.
  int32_t id;
  int64_t* offset;
};
using WantedTopics = std::map<std::string_view, std::vector<WantedFeed>>;

// False when a partition is missing.
bool TakeEnds(const std::string& streamName, const std::string& topicName,
              const OndrelTopicMetaEntry& entry, const std::vector<WantedFeed>& wanted) {
  // Stops at the first missing partition. Ends stored before that are harmless, as the topic stays
  // open and the next try writes them again.
  return std::all_of(wanted.begin(), wanted.end(), [&](const WantedFeed& feed) {
    // The position of the id in `feedids` is also the index of its highest number. With ids 3, 5,
    // 8, partition 5 reads entry 1; a highest number of 41 gives the end 42.
    const auto it = std::find(entry.feedids().begin(), entry.feedids().end(), feed.id);
    if (it == entry.feedids().end()) {
      TRACE(Ondrel, ERROR,
            "EndOffsetsSync for stream %s hit error. Topic %s : partition %d doesn't exist.",
            streamName.c_str(), topicName.c_str(), feed.id);
      return false;
    }
    *feed.offset = entry.perfeedmaxseqnum(static_cast<int>(it - entry.feedids().begin())) + 1;
    return true;
  });
}

// Keeps a failed open, which ends the whole call, apart from a failed lookup, which leaves
// `openErr` at 0 and is tried again.
struct ReadTopics {
  int openErr = 0;
  std::vector<TopicLookup> topics = {};  // empty after an error
};

ReadTopics AskForEnds(OndrelClient& client, const std::string& streamName,
                      const std::vector<std::string>& names) {
  OndrelStreamRef stream;
  if (const int err = client.OpenStreamAndCache(streamName, &stream)) {
    TRACE(Ondrel, ERROR, "EndOffsetsSync: error opening stream %s (%d)", streamName.c_str(), err);
    return {.openErr = err};
  }
  ReadTopics read;
  for (const std::string& name : names) read.topics.push_back({.topicName = name});
  const int err = LookupTopicMetaEntries(*stream, true, &read.topics);
  client.CloseStream(stream, err);
  if (err) {
    TRACE(Ondrel, ERROR, "EndOffsetsSync for stream %s hit error %d", streamName.c_str(), err);
    read.topics.clear();
  }
  return read;
}

// Tries once. Takes out the topics whose partitions are all known. EINVAL: there is no such stream.
int FindEnds(const std::shared_ptr<OndrelClient>& client, int64_t deadlineMs,
             const std::string& streamName, WantedTopics* wanted) {
  // Copies, since the keys in `wanted` are views into the caller's feeds, which the work may
  // outlast. Their order also ties each result to its name by index.
  std::vector<std::string> names;
  for (const auto& [name, feeds] : *wanted) names.emplace_back(name);
  const auto read = AskUntil(
      deadlineMs, [client, streamName, names] { return AskForEnds(*client, streamName, names); });
  // No answer in time: nothing is taken out, and the caller's own time check ends the loop.
  if (!read) return 0;
  for (size_t i = 0; i < read->topics.size(); ++i) {
    const TopicLookup& topic = read->topics[i];
    // A topic that can't be read, or whose ends can't, stays in `wanted` for the next try.
    const int err = topic.err ? topic.err : topic.endErr;
    if (err || topic.entry.isdeleted()) {
      TRACE(Ondrel, ERROR, "EndOffsetsSync for stream %s topic %s hit error %d", streamName.c_str(),
            names[i].c_str(), err ? err : ENOENT);
    } else if (TakeEnds(streamName, names[i], topic.entry, wanted->at(names[i]))) {
      wanted->erase(names[i]);
    }
  }
  return read->openErr;
}

}  // namespace

int OffsetsForTimes(const std::shared_ptr<OndrelClient>& client, int64_t timeoutMs,
                    std::vector<FeedOffset>* feeds) {
  std::vector<FeedOffset*> open;
  // The pointers stay valid because `feeds` isn't resized during the call.
  for (FeedOffset& feed : *feeds) open.push_back(&feed);
  const int64_t deadlineMs = FirstDeadlineMs(timeoutMs);
  for (Pauses pauses(timeoutMs);; pauses.Wait()) {
    FindOffsets(client, deadlineMs, &open);
    if (open.empty()) break;
    // Checked after a try, so partitions that were settled by the last one still count. The
    // entries left in `open` already have their errors.
    if (pauses.IsOver()) return ETIME;
  }
  const auto failed = std::find_if(feeds->begin(), feeds->end(),
                                   [](const FeedOffset& feed) { return feed.err != 0; });
  return failed == feeds->end() ? 0 : failed->err;
}

int EndOffsetsSync(const std::shared_ptr<OndrelClient>& client,
                   const std::vector<OndrelTopicFeed*>& feeds, int64_t timeoutMs,
                   std::vector<int64_t>* offsets) {
  // Done before the addresses of the elements are taken, as a later resize could move them. A
  // partition listed twice gets both of its elements filled.
  offsets->resize(feeds.size());
  std::map<std::string_view, WantedTopics> streams;
  for (size_t i = 0; i < feeds.size(); ++i) {
    streams[feeds[i]->streamName()][feeds[i]->topicName()].push_back(
        {feeds[i]->topicFeedID(), &(*offsets)[i]});
  }
  // One deadline for all streams together. The length of the pause also carries over from one
  // stream to the next.
  Pauses pauses(timeoutMs);
  for (auto& [name, topics] : streams) {
    const std::string streamName(name);
    while (!topics.empty()) {
      // Comes before the first try, so a time-out of 0 gives ETIME unless `feeds` is empty.
      // Elements not yet known then keep what they had.
      if (pauses.IsOver()) {
        TRACE(Ondrel, ERROR, "EndOffsetsSync: Timeoout while processing EndOffsetsSync %s (%d)",
              streamName.c_str(), ETIME);
        return ETIME;
      }
      if (const int err = FindEnds(client, pauses.deadlineMs(), streamName, &topics)) return err;
      if (!topics.empty()) pauses.Wait();
    }
  }
  return 0;
}

}  // namespace vexa::fs
