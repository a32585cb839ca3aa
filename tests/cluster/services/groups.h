// Consumer groups, as a stream's meta server knows them. Members that subscribe get their
// partitions from it; those that join share them out among themselves, and only hear of each other.
// Nothing here knows of time, rows or requests.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "fs/proto/ondrel.pb.h"

namespace vexa::cluster {

// One topic, shared out among the members of one group. A partition goes to another member only
// once the one who had it has acknowledged an assignment without it, or has gone.
class SharedTopic {
 public:
  struct Share {
    std::vector<int32_t> feeds = {};
    int64_t seq = 0;       // of the assignment
    bool isNew = false;    // the topic came after the group's last assignment
    bool isKnown = false;  // the member has acknowledged it
  };

  // What is known of the topic; null when there is none.
  void Update(const fs::OndrelTopicMetaEntry* topic);
  void Add(const std::string& member);
  void Remove(const std::string& member);
  void Acknowledge(const std::string& member, int64_t seq);

  bool exists() const { return topic_.has_topicuniq(); }
  bool empty() const { return shares_.empty(); }
  const fs::OndrelTopicMetaEntry& topic() const { return topic_; }
  const std::map<std::string, Share>& shares() const { return shares_; }  // by member
  int64_t lastSeq() const { return lastSeq_; }
  const std::map<int32_t, std::string>& holders() const { return holders_; }

 private:
  void ShareOut();

  fs::OndrelTopicMetaEntry topic_;  // empty: there is none
  std::map<std::string, Share> shares_;
  std::map<int32_t, std::string> holders_;  // who reads a partition, or may still do so
  int64_t lastSeq_ = 0;
  bool isNew_ = false;  // since it was shared out last
};

// A group whose members join. All of them have to, each time one comes or goes; then they have a
// new generation, and a leader.
class JoinedGroup {
 public:
  fs::JoinStatusCode Join(const fs::JoinGroupDesc& desc, std::string* memberId);
  void Beat(const std::string& memberId, uint64_t generation, fs::JoinGroupInfo* info) const;
  bool Remove(const std::string& memberId);  // false: there is no such member

 private:
  struct Member {
    fs::MemberProtocol protocol;
    bool hasJoined = false;
  };

  void Begin();
  void EndIfComplete();

  std::map<std::string, Member> members_;
  bool isJoining_ = false;
  uint64_t generation_ = 0;
  int lastMember_ = 0;
};

}  // namespace vexa::cluster
