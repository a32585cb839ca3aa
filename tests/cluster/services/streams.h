// The program for streams (37), whose rows the table servers keep. Both file servers share this
// object.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/proto/ondrel.pb.h"
#include "tests/cluster/services/groups.h"
#include "tests/cluster/services/storeprogram.h"

namespace vexa::cluster {

class Table;
class TableServer;

class StreamServer : public StoreProgram {
 public:
  StreamServer(Store* store, TableServer* tables);

  void AddOrders(Orders* orders) override;

 private:
  int InitProducerId(const Call&, const fs::InitPIDRequest&, fs::InitPIDResponse*);
  int StatFeeds(const Call&, const fs::TopicFeedStatRequest&, fs::TopicFeedStatResponse*);
  void Describe(const Table& table, int32_t feedId, std::string_view prefix,
                fs::TopicFeedStatResponse* response);

  // streams-compaction.cc
  int SwitchCompaction(const Call&, const fs::LogCompactionEventRequest&,
                       fs::LogCompactionEventResponse*);

  // streams-fetch.cc
  int Fetch(const Call&, const fs::MessageFetchRequest&, fs::MessageFetchResponse*, Reply*);
  int Notify(const Call&, const fs::MessageFetchRequest&, fs::MessageFetchResponse*, Reply*);

  // streams-groups.cc
  int Subscribe(const Call&, const fs::SubscriptionRequest&, fs::SubscriptionResponse*);
  int Acknowledge(const Call&, const fs::SubscriptionUpdateAck&,
                  fs::SubscriptionUpdateAckResponse*);
  int Heartbeat(const Call&, const fs::HeartbeatRequest&, fs::HeartbeatResponse*);
  int Join(const Call&, const fs::JoinGroupRequest&, fs::JoinGroupResponse*);

  // A consumer of a group that subscribes.
  struct Member {
    std::string name;  // its id, a colon and its client id
    std::chrono::steady_clock::time_point heard;
  };
  struct Group {
    std::map<std::string, Member> members;
    std::map<std::string, SharedTopic> topics;
    std::map<std::string, std::map<int32_t, std::string>> stored;  // readers, as stored in rows

    // Returns whether there was such a member.
    template <typename Is>
    bool Forget(Is is) {
      return std::erase_if(members, [&](const auto& member) {
        if (!is(member.second)) return false;
        for (auto& [name, topic] : topics) topic.Remove(member.first);
        return true;
      });
    }
  };

  std::shared_ptr<Table> FindStream(const fs::FidMsg& tablet, int* error);
  void Refresh(const Table& table, const std::string& groupId, Group* group)
      VEXA_REQUIRES(groupsMutex_);
  int BeatStream(const Call&, const fs::HeartbeatRequest&, const fs::FidMsg& tablet,
                 fs::SubscriptionResponse*) VEXA_REQUIRES(groupsMutex_);
  bool Lapse(const std::string& name) VEXA_EXCLUDES(groupsMutex_);
  void AddGroupOrders(Orders* orders);

  // A consumer that waits for messages in partitions where it has found none.
  struct Listener {
    std::map<std::pair<fs::Fid, std::string>, int64_t> quiet;  // where they ended
    std::chrono::steady_clock::time_point parked;              // when its waiting request came
    bool isParked = false;
  };

  TableServer* const tables_;
  fs::Mutex mutex_;
  // Each server keeps its own. By server and id.
  std::map<std::pair<std::string, std::string>, Listener> listeners_ VEXA_GUARDED_BY(mutex_);

  fs::Mutex groupsMutex_;  // outermost
  std::map<std::pair<fs::Fid, std::string>, Group> groups_
      VEXA_GUARDED_BY(groupsMutex_);  // by stream and id
  std::map<std::string, JoinedGroup> joinedGroups_ VEXA_GUARDED_BY(groupsMutex_);
};

}  // namespace vexa::cluster
