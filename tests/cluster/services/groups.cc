/*
 * Divides a topic's feeds among consumers in two ways. SharedTopic decides itself: each change of
 * topic or members leads to ShareOut, which numbers every new share, and a feed changes hands only
 * after its holder acknowledged a share without it. JoinedGroup leaves the division to the
 * members: it runs rounds of joining, counts generations and tells members through Beat where they
 * stand.
 */
#include "tests/cluster/services/groups.h"

#include <algorithm>
#include <utility>

namespace vexa::cluster {

// ---- Partitions assigned by the server

void SharedTopic::Update(const fs::OndrelTopicMetaEntry* topic) {
  if (!topic || topic->isdeleted()) {
    topic_.Clear();
    holders_.clear();
    // Members stay registered, but with sequence number 0, so each gets a new share once the topic
    // is back.
    for (auto& [member, share] : shares_) share = {};
    isNew_ = true;
    return;
  }
  if (topic->updateseq() == topic_.updateseq() && topic->topicuniq() == topic_.topicuniq()) return;
  // Another topic under the same entry: the old holders mean nothing for its feeds.
  if (exists() && topic->topicuniq() != topic_.topicuniq()) {
    holders_.clear();
    isNew_ = true;
  }
  topic_ = *topic;
  ShareOut();
}

void SharedTopic::Add(const std::string& member) {
  if (shares_.try_emplace(member).second) ShareOut();
}

void SharedTopic::Remove(const std::string& member) {
  if (shares_.erase(member)) ShareOut();
}

void SharedTopic::Acknowledge(const std::string& member, int64_t seq) {
  const auto it = shares_.find(member);
  // An answer to an outdated share must not release feeds.
  if (it == shares_.end() || it->second.seq != seq) return;
  it->second.isKnown = true;
  const std::vector<int32_t>& feeds = it->second.feeds;
  for (auto& [feed, holder] : holders_) {
    if (holder == member && std::find(feeds.begin(), feeds.end(), feed) == feeds.end()) {
      holder.clear();
    }
  }
  ShareOut();
}

// Deals feeds in turn, but one that another present member holds waits. If A holds 1 and 2 and B
// joins, A's share becomes 1 and B's is empty; once A acknowledges, 2 is free and goes to B.
void SharedTopic::ShareOut() {
  if (!exists() || shares_.empty()) return;
  std::map<std::string, std::vector<int32_t>> next;
  auto due = shares_.begin();
  for (const int32_t feed : topic_.feedids()) {
    std::string& holder = holders_[feed];
    if (!shares_.contains(holder)) holder = due->first;
    if (holder == due->first) next[holder].push_back(feed);
    if (++due == shares_.end()) due = shares_.begin();
  }
  for (auto& [member, share] : shares_) {
    // Number 0 marks a member that was never given a share, so it gets one even if that is empty.
    if (share.seq != 0 && !isNew_ && share.feeds == next[member]) continue;
    share = {.feeds = std::move(next[member]), .seq = ++lastSeq_, .isNew = isNew_};
  }
  isNew_ = false;
}

// ---- Partitions assigned by the members

void JoinedGroup::Begin() {
  // In a running round, those who have joined stay joined; a new round makes everybody join again.
  if (std::exchange(isJoining_, true)) return;
  for (auto& [id, member] : members_) member.hasJoined = false;
}

void JoinedGroup::EndIfComplete() {
  isJoining_ = !std::all_of(members_.begin(), members_.end(),
                            [](const auto& entry) { return entry.second.hasJoined; });
  if (!isJoining_) ++generation_;
}

fs::JoinStatusCode JoinedGroup::Join(const fs::JoinGroupDesc& desc, std::string* memberId) {
  if (desc.memberprotocols().empty()) return fs::INCONSISTENT_GROUP_PROTOCOL;
  *memberId = desc.memberid();
  if (memberId->empty()) {
    *memberId = "member-" + std::to_string(++lastMember_);
  } else if (!members_.contains(*memberId)) {
    return fs::UNKNOWN_MEMBER_ID;
  }
  // Must precede the insertion, or a new round would clear the joining member's own mark.
  Begin();
  members_[*memberId] = {desc.memberprotocols(0), true};
  EndIfComplete();
  return fs::STATUS_OK;
}

bool JoinedGroup::Remove(const std::string& memberId) {
  if (members_.erase(memberId) == 0) return false;
  Begin();
  return true;
}

void JoinedGroup::Beat(const std::string& memberId, uint64_t generation,
                       fs::JoinGroupInfo* info) const {
  const auto member = members_.find(memberId);
  if (member == members_.end()) {
    info->set_joinstatus(fs::UNKNOWN_MEMBER_ID);
  } else if (isJoining_) {
    // Who has joined waits for the others; who hasn't is told to join again.
    info->set_joinstatus(member->second.hasJoined ? fs::JOIN_IN_PROGRESS
                                                  : fs::REBALANCE_IN_PROGRESS);
  } else if (generation == generation_) {
    info->set_joinstatus(fs::MEMBER_RUNNING);
  } else {
    // The member doesn't know the current generation yet, so it learns the leader, the protocol
    // and all members. The first entry of members_ supplies both leader and protocol.
    info->set_joinstatus(fs::LEADER_ELECTED);
    info->set_groupleaderid(members_.begin()->first);
    info->set_groupgenerationid(generation_);
    info->set_groupprotocol(members_.begin()->second.protocol.protocol());
    for (const auto& [id, one] : members_) {
      fs::Member* const told = info->add_members();
      told->set_memberid(id);
      told->set_membermetadata(one.protocol.membermetadata());
    }
  }
}

}  // namespace vexa::cluster
