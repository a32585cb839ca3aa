// Topics that a consumer shares with the other members of its group. A stream's meta server deals
// their partitions out: it is asked for topics, tells in its answers and in those to heartbeats
// which partitions the consumer has, and wants to hear when it has changed over to them.
//
// All this is the consumer's, and guarded by its listenerMtx_.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/client/ondrel/cc/listener/listenertopicentry.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"

namespace vexa::fs {

// A server that gets heartbeats, one for all streams whose meta server it is.
struct HeartbeatTarget {
  static constexpr int kMissedHBThreshold = 10;

  const MetaServer server;
  const IdentityRef user;
  int missed = 0;          // heartbeats that failed, one after the other
  bool isBeating = false;  // one is under way
};
using HeartbeatTargetRef = std::shared_ptr<HeartbeatTarget>;

// What a meta server says of a topic. Never changes once it is ready.
struct TopicAssignment {
  TopicAssignment(OndrelStreamRef from, const TopicSubscription& told);
  TopicAssignment(OndrelStreamRef from, int error) : stream(std::move(from)), err(error) {}

  // Which one it is: topics are made anew, and dealt out again and again.
  std::pair<int32_t, int64_t> number() const { return {meta.topicuniq(), meta.updateseq()}; }

  OndrelStreamRef stream;  // null: it is gone
  int err = 0;             // the topic can't be read: nothing else counts then
  bool isNew = false;      // the topic is: nobody has missed any of its messages
  // With the consumer's partitions, and the assignment's number as `updateseq`.
  OndrelTopicMetaEntry meta;
  int32_t numFeeds = 0;  // that the whole topic has; 0: it wasn't asked for
  // The server may have taken the consumer for dead before, and given its partitions to others.
  bool mayHaveLapsed = false;
  std::set<int32_t> taken = {};  // those that others have read on meanwhile
  bool isReady = false;          // that is known, and the ends of partitions, where they matter
};

struct GroupTopic {
  ListenerTopicRef topic;
  bool isAsked = false;                               // the server may know that it is wanted
  std::shared_ptr<TopicAssignment> next = {};         // waits until the consumer changes over to it
  std::pair<int32_t, int64_t> lastNumber = {-1, -1};  // of the last assignment
  bool owesAck = false;                               // the server hasn't heard that it has

  void Assign(std::shared_ptr<TopicAssignment> assignment);
};

struct GroupStream : std::enable_shared_from_this<GroupStream> {
  explicit GroupStream(std::string_view streamName) : name(streamName) {}

  const std::string name;
  std::map<std::string_view, GroupTopic> topics;  // by their own names, which the entries have
  std::set<std::string> left;  // of which the server doesn't know yet that they aren't wanted
  bool wantsAll = false;       // to be told of all topics anew
  // Under way for partitions that the consumer has given back. The server hears of that afterwards.
  size_t numLastCommits = 0;

  OndrelStreamRef stream;     // as it was when the server answered last
  HeartbeatTargetRef target;  // null: not known yet
  Fid tablet;                 // how heartbeats name the stream
  bool isMoved = false;       // the target may be another one
  // Counts up when the server is asked, and when it has answered: heartbeats of before tell nothing
  // new.
  uint64_t asks = 0;

  // One thread at a time settles things with the server.
  bool isBusy = false;
  bool hasNews = false;   // there is something to settle
  bool isPaused = false;  // something has failed
  // The program's subscriptions, and those of them that have been tried.
  uint32_t numWanted = 0, numTried = 0;
};
using GroupStreamRef = std::shared_ptr<GroupStream>;

}  // namespace vexa::fs
