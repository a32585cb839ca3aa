// Topics that a consumer shares with the other members of its group. A stream's meta server deals
// their partitions out. The consumer asks it for topics; its answers, also those to heartbeats,
// tell which partitions the consumer has. Once the consumer has changed over to them, it
// acknowledges that.
//
// All this belongs to the consumer, and is guarded by its listenerMtx_. The code is in
// listener-group.cc and listener-heartbeat.cc.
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

// A server that gets heartbeats: one for all streams of which it is the meta server.
struct HeartbeatTarget {
  static constexpr int kMissedHBThreshold = 10;

  const MetaServer server;
  const IdentityRef user;
  int missed = 0;          // heartbeats that failed in a row
  bool isBeating = false;  // one is under way
};
using HeartbeatTargetRef = std::shared_ptr<HeartbeatTarget>;

// What a meta server says of a topic. Never changes once it is ready.
struct TopicAssignment {
  TopicAssignment(OndrelStreamRef from, const TopicSubscription& told);
  TopicAssignment(OndrelStreamRef from, int error) : stream(std::move(from)), err(error) {}

  // Identifies the assignment: topics are deleted and created again, and dealt out again and again.
  std::pair<int32_t, int64_t> number() const { return {meta.topicuniq(), meta.updateseq()}; }

  OndrelStreamRef stream;  // null: the stream is gone
  int err = 0;             // the topic can't be read: then the rest has no meaning
  bool isNew = false;      // the topic is new: nobody has missed any of its messages
  // Has the consumer's partitions, and the assignment's number as `updateseq`.
  OndrelTopicMetaEntry meta;
  int32_t numFeeds = 0;  // partitions of the whole topic; 0: not looked up
  // The server may have taken the consumer for dead, and given its partitions to others for a
  // while.
  bool mayHaveLapsed = false;
  std::set<int32_t> taken = {};  // partitions that others have read in the meantime
  bool isReady = false;          // `taken` is known, and the partitions' ends if needed
};

struct GroupTopic {
  ListenerTopicRef topic;
  bool isAsked = false;                        // the server may know that the topic is wanted
  bool mustAskAgain = false;                   // it was missing, but exists now
  std::shared_ptr<TopicAssignment> next = {};  // waits until the consumer changes over to it
  std::pair<int32_t, int64_t> lastNumber = {-1, -1};  // of the last assignment
  bool owesAck = false;  // the server hasn't heard that the consumer has changed over

  void Assign(std::shared_ptr<TopicAssignment> assignment);
};

struct GroupStream : std::enable_shared_from_this<GroupStream> {
  explicit GroupStream(std::string_view streamName) : name(streamName) {}

  const std::string name;
  std::map<std::string_view, GroupTopic> topics;  // by the topics' own names, which `topic` owns
  std::set<std::string> left;  // topics that the server doesn't know yet to be unwanted
  bool wantsAll = false;       // the server has to tell about all topics again

  OndrelStreamRef stream;     // as it was at the server's last answer
  HeartbeatTargetRef target;  // null: not known yet
  Fid tablet;                 // how heartbeats name the stream
  bool isMoved = false;       // the target may be another one
  // Counts up when the server is asked, and when it has answered: answers to earlier heartbeats
  // tell nothing new.
  uint64_t asks = 0;

  // Only one thread at a time settles things with the server.
  bool isBusy = false;
  bool hasNews = false;   // there is something to settle
  bool isPaused = false;  // a step has failed, and will be tried again
  // How many subscriptions the program has made, and how many of them have been tried.
  uint32_t numWanted = 0, numTried = 0;
};
using GroupStreamRef = std::shared_ptr<GroupStream>;

}  // namespace vexa::fs
