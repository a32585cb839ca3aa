// A partition that a consumer reads.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/client/ondrel/cc/client.h"
#include "fs/client/ondrel/cc/listener/topicentry.h"
#include "fs/common/linkedlist.h"

namespace vexa::fs {

class ListenerImpl;
class MessageFetcher;

// In the consumer's table of partitions while it is subscribed. Fetches under way, commits and
// queries of positions share it, so it may outlast its subscription; they hold the consumer, too.
// Poll results don't: they have copies of the messages, and feedInfo_. A seek makes a new one.
//
// Where it stands with the fetcher of its servers:
//   kIdle     its buffers are full, it has an error, or it is paused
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
  FeedBuffer(ListenerImpl* listener, OndrelStreamRef sinfo, TopicFeedRef feedInfo,
             ListenerTopicRef parentTopic, const int64_t* startOff);
  ~FeedBuffer();

  // ---- Constant

  const OndrelStreamRef sinfo_;
  const TopicFeedRef feedInfo_;
  const ListenerTopicRef parentTopic_;
  const int32_t topicUniq_;      // which topic of that name it belongs to
  const bool snapshotFeed_;      // never committed
  const std::string seqPrefix_;  // with the stream's fid, how servers name it

  // ---- Positions

  // The offset after the last message that the program got, else where it begins. False: neither is
  // known.
  bool GetNextSeqNum(int64_t* offset) const;

  bool startOffsetValid_;
  int64_t startOff_;
  int64_t lastReadOff_ = kInvalidOffset;  // of the last message that the program got
  int64_t lastReadOffTS_ = 0;             // ... and the time of its row
  int64_t lastEOFOff_ = -2;               // lastReadOff_ when the partition's end was last reported
  int64_t commitOff_ = kInvalidOffset;
  std::string commitMetadata_;

  // ---- What is fetched

  // Reads from startOff_ on.
  void InitNewScanner();
  // The bytes that it held.
  size_t ReleaseScanner();
  // A fetch that goes on while the partition is let go keeps it.
  std::shared_ptr<Scanner> scanner_;
  int error_ = 0;  // for Poll, until a seek

  bool subscribed_ = false;
  bool pollingEnabled_ = true;  // false: paused, or about to go
  bool paused_ = false;         // ... by the program

  State state_ = kIdle;
  MessageFetcher* fetcher_ = nullptr;  // of its servers; the consumer's
  uint64_t activatedAtSeq_ = 0;        // no earlier request of the fetcher may quieten it
  ListLink<FeedBuffer> fetcherLink_;   // in the fetcher's list for its state
  ListLink<FeedBuffer> hasDataLink_;   // it may have rows, or an error, for Poll

 private:
  class Follower;  // decodes its rows, on whatever thread fetches them

  ListenerImpl* const listener_;
  std::shared_ptr<Follower> follower_;
};
using FeedBufferRef = std::shared_ptr<FeedBuffer>;

}  // namespace vexa::fs
