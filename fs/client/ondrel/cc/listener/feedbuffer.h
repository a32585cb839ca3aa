// A partition that a consumer reads.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/client/ondrel/cc/listener/listenertopicentry.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/common/linkedlist.h"

namespace vexa::fs {

class MessageFetcher;

// In the consumer's table of partitions while it is subscribed. Fetches under way, commits and
// queries of positions share it, so it may outlast its subscription. Poll results don't need it:
// they have copies of the messages, and share feedInfo_. A seek makes a new buffer.
//
// Where it stands with the fetcher of its server:
//   kIdle     its buffers are full, it has an error, it is paused, or its next request waits a bit
//   kActive   the next request takes it along
//   kFetching a request for its messages is under way; nobody waits for it
//   kQuiet    the server says that there is nothing new, and will tell when there is
//   kStarting the offset to begin at isn't known yet
//
// All but what is constant, and the scanner, which has its own lock, is guarded by the consumer's
// listenerMtx_.
class FeedBuffer : public std::enable_shared_from_this<FeedBuffer> {
 public:
  static constexpr int64_t kInvalidOffset = -1;
  enum State : uint8_t { kIdle, kActive, kFetching, kQuiet, kStarting };

  // `startOff`: null when it isn't known yet.
  FeedBuffer(const OndrelConfig& config, OndrelStreamRef sinfo, TopicFeedRef feedInfo,
             ListenerTopicRef parentTopic, const int64_t* startOff);

  // ---- Constant

  const OndrelStreamRef sinfo_;
  const TopicFeedRef feedInfo_;
  const ListenerTopicRef parentTopic_;
  const int32_t topicUniq_;      // tells a stream's topics of the same name apart
  const bool snapshotFeed_;      // never committed
  const std::string seqPrefix_;  // how servers name it, together with the stream's fid

  // A topic, or its whole stream, may have been deleted and created again under the same name.
  bool IsOfSameTopic(const FeedBuffer& other) const {
    return topicUniq_ == other.topicUniq_ && sinfo_->fid() == other.sinfo_->fid();
  }

  // ---- Positions

  // The offset after the last message that the program got, else the one where it begins. False:
  // neither is known. Messages there may have expired: see FindFirstMessage.
  bool GetNextSeqNum(int64_t* offset) const;

  bool startOffsetValid_;
  int64_t startOff_;
  int64_t lastReadOff_ = kInvalidOffset;  // of the last message that the program got
  int64_t lastReadOffTS_ = 0;             // ... and the time of its row,
  int64_t lastReadRow_ = kInvalidOffset;  // whose own offset is this
  int64_t lastEOFOff_ = -2;               // lastReadOff_ when the partition's end was last reported
  int64_t commitOff_ = kInvalidOffset;
  std::string commitMetadata_;

  // ---- What is fetched

  // Reads from the next offset on.
  void InitNewScanner();
  // The caller releases it after the lock.
  std::shared_ptr<Scanner> ReleaseScanner() { return std::move(scanner_); }
  // A fetch that is under way keeps it alive when the partition is given up.
  std::shared_ptr<Scanner> scanner_;
  size_t heldBytes_ = 0;     // memory that the scanner uses
  size_t expectedSize_ = 0;  // of the scanner's next reply
  int error_ = 0;            // for Poll, until a seek: reading can't go on past it
  int refusals_ = 0;         // since Poll last got a message, or a fetch found that there is none

  bool lastFetchWasEmpty_ = false;
  bool isAtEnd_ = false;  // there are no messages behind those fetched

  bool pollingEnabled_ = false;  // false: not begun, paused, about to go, or gone
  bool paused_ = false;          // ... by the program

  State state_ = kIdle;
  MessageFetcher* fetcher_ = nullptr;  // of its server; owned by the consumer. Null: not known
  uint64_t activatedAtSeq_ = 0;        // earlier requests of the fetcher can't make it quiet
  bool waitsForRetry_ = false;         // idle, but will become active by itself
  uint32_t retry_ = 0;                 // tells that wait from earlier ones
  ListLink<FeedBuffer> fetcherLink_;   // in the fetcher's list for its state
  ListLink<FeedBuffer> hasDataLink_;   // it may have rows, or an error, for Poll
  ListLink<FeedBuffer> endMarkLink_;   // Poll has to report its end

  // The server at which the last request for its messages failed. Null: it didn't.
  MessageFetcher* failedAt_ = nullptr;

 private:
  class Follower;  // decodes its rows, on the thread that fetches them

  const bool wantsRawChanges_;
  const uint64_t consumerId_;
};
using FeedBufferRef = std::shared_ptr<FeedBuffer>;

// Finds where the partition ends. Waits for servers, without a lock. 0 or an errno.
int FindEnd(const FeedBuffer& feed, int64_t* offset);

// Finds the first message from that offset on that hasn't expired, or where the partition ends.
// Waits for servers, without a lock. 0 or an errno; EAGAIN when the message is too far away.
int FindFirstMessage(const FeedBuffer& feed, int64_t from, int64_t* offset);

}  // namespace vexa::fs
