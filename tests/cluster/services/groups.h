// Consumer groups, as a stream's meta server knows them. It assigns partitions to the members that
// subscribe. Members that join assign them among themselves, and only learn from it who else is
// there. This code knows nothing of time, rows or requests.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "fs/proto/ondrel.pb.h"

namespace vexa::cluster {

// One topic, shared among the members of one group. A partition goes to another member only after
// its holder has acknowledged an assignment without it, or has left.
class SharedTopic {
 public:
  struct Share {
    std::vector<int32_t> feeds = {};
    int64_t seq = 0;       // the assignment's
    bool isNew = false;    // the topic came after the group's last assignment
    bool isKnown = false;  // the member has acknowledged it
  };

  // Takes a topic's description; null when the topic doesn't exist.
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

  fs::OndrelTopicMetaEntry topic_;  // empty when the topic doesn't exist
  std::map<std::string, Share> shares_;
  std::map<int32_t, std::string> holders_;  // who reads a partition, or may still read it
  int64_t lastSeq_ = 0;
  bool isNew_ = false;  // since partitions were last assigned
};

// A group whose members join. Each time a member comes or goes, all of them have to join again;
// then the group has a new generation and a leader.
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
