// A partition that a consumer reads.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/client/ondrel/cc/listener/listenertopicentry.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/common/linkedlist.h"

namespace vexa::fs {

class MessageFetcher;

// In the consumer's table of partitions while it is subscribed. Fetches under way, commits and
// queries of positions share it, so it may outlast its subscription. Poll results don't: they have
// copies of the messages, and feedInfo_. A seek makes a new one.
//
// Where it stands with the fetcher of its server:
//   kIdle     its buffers are full, it has an error, it is paused, or its next request waits a bit
//   kActive   the next request takes it along
//   kFetching a request has it, which nobody waits for
//   kQuiet    the server has told that there is nothing, and will tell when there is
//   kStarting where to begin isn't known yet
//
// All but what is constant, and the scanner, which has its own lock, is guarded by the consumer's
// listenerMtx_.
class FeedBuffer : public std::enable_shared_from_this<FeedBuffer> {
 public:
  static constexpr int64_t kInvalidOffset = -1;
  enum State : uint8_t { kIdle, kActive, kFetching, kQuiet, kStarting };

  // `startOff`: null when it has to be found out.
  FeedBuffer(const OndrelConfig& config, OndrelStreamRef sinfo, TopicFeedRef feedInfo,
             ListenerTopicRef parentTopic, const int64_t* startOff);

  // ---- Constant

  const OndrelStreamRef sinfo_;
  const TopicFeedRef feedInfo_;
  const ListenerTopicRef parentTopic_;
  const int32_t topicUniq_;      // which topic of that name it belongs to
  const bool snapshotFeed_;      // never committed
  const std::string seqPrefix_;  // with the stream's fid, how servers name it

  // ---- Positions

  // The offset after the last message that the program got, else where it begins. False: neither is
  // known. Messages there may have expired: see FindFirstMessage.
  bool GetNextSeqNum(int64_t* offset) const;

  bool startOffsetValid_;
  int64_t startOff_;
  int64_t lastReadOff_ = kInvalidOffset;  // of the last message that the program got
  int64_t lastReadOffTS_ = 0;             // ... and the time of its row
  int64_t lastEOFOff_ = -2;               // lastReadOff_ when the partition's end was last reported
  int64_t commitOff_ = kInvalidOffset;
  std::string commitMetadata_;

  // ---- What is fetched

  // Reads from the next offset on.
  void InitNewScanner();
  // It goes with its last user: after the lock.
  std::shared_ptr<Scanner> ReleaseScanner();
  // A fetch that goes on while the partition is let go keeps it.
  std::shared_ptr<Scanner> scanner_;
  size_t heldBytes_ = 0;     // in the scanner
  size_t expectedSize_ = 0;  // of its next reply
  int error_ = 0;            // for Poll, until a seek: there is no way past it

  bool isAtEnd_ = false;  // the last fetch found nothing more

  bool pollingEnabled_ = false;  // false: not begun, paused, about to go, or gone
  bool paused_ = false;          // ... by the program

  State state_ = kIdle;
  MessageFetcher* fetcher_ = nullptr;  // of its server; the consumer's. Null: not known
  uint64_t activatedAtSeq_ = 0;        // no earlier request of the fetcher may quieten it
  bool waitsForRetry_ = false;         // idle, but will become active by itself
  uint32_t retry_ = 0;                 // the number of that wait
  ListLink<FeedBuffer> fetcherLink_;   // in the fetcher's list for its state
  ListLink<FeedBuffer> hasDataLink_;   // it may have rows, or an error, for Poll

 private:
  class Follower;  // decodes its rows, on whatever thread fetches them

  const bool wantsRawChanges_;
  const uint64_t consumerId_;
  std::shared_ptr<Follower> follower_;  // of the scanner, which keeps it, too
};
using FeedBufferRef = std::shared_ptr<FeedBuffer>;

// Where the partition ends. Waits for servers, without a lock. 0 or an errno.
int FindEnd(const FeedBuffer& feed, int64_t* offset);

// The first message from that offset on that hasn't expired, or where the partition ends. Waits for
// servers, without a lock. 0 or an errno; EAGAIN when it lies too far.
int FindFirstMessage(const FeedBuffer& feed, int64_t from, int64_t* offset);

}  // namespace vexa::fs
