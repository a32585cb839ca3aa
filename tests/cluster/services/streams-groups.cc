// The meta server of streams: members of consumer groups subscribe, join, and send heartbeats.
#include <algorithm>
#include <cerrno>
#include <istream>

#include "tests/cluster/control/orders.h"
#include "tests/cluster/services/streams.h"
#include "tests/cluster/store/topics.h"

namespace vexa::cluster {

// Null with the error when the tablet isn't the first one of a stream.
std::shared_ptr<Table> StreamServer::FindStream(const fs::FidMsg& tabletFid, int* error) {
  const std::shared_ptr<Tablet> tablet = store_.tablets.Find(tabletFid);
  // The tablet refers to its table weakly. The shared pointer returned from here keeps the table
  // alive after the tablet's lock is released.
  std::shared_ptr<Table> table = tablet ? tablet->table.lock() : nullptr;
  *error = ESTALE;
  if (!table) return nullptr;
  fs::MutexLock lock(tablet->mutex);
  *error = tablet->gone ? ESTALE : tablet->Holds("") ? 0 : ERANGE;
  // The empty key sorts before all others, so only the tablet where the table begins holds it. Any
  // other one yields ERANGE, and one that is gone ESTALE.
  return *error ? nullptr : table;
}

// Reads the topics again, and assigns the partitions of those that changed.
void StreamServer::Refresh(const Table& table, const std::string& groupId, Group* group) {
  constexpr auto kSession = std::chrono::seconds(30);
  const auto now = std::chrono::steady_clock::now();
  // Silent members go first, so that the topics are worked out below without them.
  group->Forget([&](const Member& member) { return now - member.heard > kSession; });
  for (auto& [name, topic] : group->topics) {
    fs::OndrelTopicMetaEntry stored;
    topic.Update(ReadTopic(table, name, &stored) ? &stored : nullptr);
    if (!topic.exists()) continue;
    std::map<int32_t, std::string> readers;
    if (!topic.empty()) {
      // A holder must still be in the members, since the index operator would otherwise add a
      // nameless one. Forget keeps this by removing a member from the topics as it erases it, and
      // Subscribe by adding the member before its topics.
      for (const auto& [feed, holder] : topic.holders())
        readers[feed] = group->members[holder].name;
    }
    // Refresh runs at every heartbeat of a subscriber, so rows are written only when the readers
    // differ from those written last. A topic without an entry compares as an empty map: as long
    // as nobody reads it, nothing is written.
    if (readers == group->stored[name]) continue;
    WriteAssignment(table, name, topic.topic().topicuniq(), groupId, topic.lastSeq(), readers);
    group->stored[name] = std::move(readers);
  }
}

// A topic that doesn't exist is told by its name and ENOENT alone; the other fields stay unset.
static void Tell(const std::string& name, const SharedTopic& topic, const SharedTopic::Share& share,
                 fs::TopicSubscription* told) {
  told->set_topic(name);
  if (!topic.exists()) {
    told->set_error(ENOENT);
    return;
  }
  told->set_topicuniq(topic.topic().topicuniq());
  told->set_newtopic(share.isNew);
  told->set_assignseqnum(share.seq);
  for (const int32_t feed : share.feeds) told->add_feedids(feed);
  if (topic.topic().has_tag()) *told->mutable_tag() = topic.topic().tag();
}

// The order matters: the member is entered, topics are dropped and then added, Refresh works out
// the partitions, and only then are the shares told. A topic that is in both lists of the request
// ends up subscribed, because the removal comes first.
int StreamServer::Subscribe(const Call&, const fs::SubscriptionRequest& request,
                            fs::SubscriptionResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindStream(request.tabletfid(), &error);
  if (!table) return error;
  const std::string& id = request.listenerid();
  const auto& wanted = request.subscriptiontopics();
  fs::MutexLock lock(groupsMutex_);
  Group& group = groups_[{table->fid, request.listenergrpid()}];
  // A repeated subscription replaces the entry, which also renews the time of the last sign of
  // life.
  group.members[id] = {id + ":" + request.clientid(), std::chrono::steady_clock::now()};
  for (const std::string& name : request.unsubscriptiontopics()) group.topics[name].Remove(id);
  for (auto& [name, topic] : group.topics) {
    const bool isWanted = std::find(wanted.begin(), wanted.end(), name) != wanted.end();
    // In a full discovery the wanted list is complete. A member of topics a and b that now wants
    // only a loses b, though it never named b as unsubscribed.
    if (request.fulldiscovery() && !isWanted) topic.Remove(id);
  }
  for (const std::string& name : wanted) group.topics[name].Add(id);
  Refresh(*table, request.listenergrpid(), &group);
  const auto reads = [&](const auto& topic) { return topic.second.shares().contains(id); };
  // A member that reads no topic any more is dropped, and its later heartbeats get ENOENT.
  if (std::none_of(group.topics.begin(), group.topics.end(), reads)) group.members.erase(id);

  *response->mutable_fid() = request.tabletfid();
  for (const std::string& name : wanted) {
    const SharedTopic& topic = group.topics[name];
    // The share exists because of the Add above, and Refresh can't have forgotten a member that
    // was heard just now.
    Tell(name, topic, topic.shares().at(id), response->add_subscriptions());
  }
  return 0;
}

// Passes the number of each acknowledged assignment to its topic. Refresh comes after all of them,
// so that a change of holders which they bring about is written at once.
int StreamServer::Acknowledge(const Call&, const fs::SubscriptionUpdateAck& request,
                              fs::SubscriptionUpdateAckResponse*) {
  int error = 0;
  const std::shared_ptr<Table> table = FindStream(request.tabletfid(), &error);
  if (!table) return error;
  fs::MutexLock lock(groupsMutex_);
  Group& group = groups_[{table->fid, request.listenergrpid()}];
  if (!group.members.contains(request.listenerid())) return ENOENT;
  for (const fs::TopicSubscription& ack : request.topicacks()) {
    group.topics[ack.topic()].Acknowledge(request.listenerid(), ack.assignseqnum());
  }
  Refresh(*table, request.listenergrpid(), &group);
  return 0;
}

// A joined group needs no stream, so its heartbeat ends after the first branch. Otherwise each
// stream is handled on its own, and only those with an error or with news appear in the reply. The
// lock is held throughout, and BeatStream takes the tablet's lock inside it.
int StreamServer::Heartbeat(const Call& call, const fs::HeartbeatRequest& request,
                            fs::HeartbeatResponse* response) {
  fs::MutexLock lock(groupsMutex_);
  if (request.hbtype() == fs::HB_JOIN) {
    joinedGroups_[request.listenergrpid()].Beat(request.listenerid(), request.groupgenerationid(),
                                                response->mutable_joininfo());
    return 0;
  }
  for (const fs::FidMsg& tablet : request.streamfids()) {
    fs::SubscriptionResponse told;
    *told.mutable_fid() = tablet;
    told.set_status(BeatStream(call, request, tablet, &told));
    if (told.status() != 0 || told.subscriptions_size() > 0) {
      *response->add_perstreamsubscrresp() = std::move(told);
    }
  }
  return 0;
}

int StreamServer::BeatStream(const Call& call, const fs::HeartbeatRequest& request,
                             const fs::FidMsg& tablet, fs::SubscriptionResponse* response) {
  // The request may name several tablets, so each is admitted here and can fail without affecting
  // the others.
  int error = places_.Admit(call.server, tablet.cid(), true);
  if (error) return error;
  const std::shared_ptr<Table> table = FindStream(tablet, &error);
  if (!table) return error;
  Group& group = groups_[{table->fid, request.listenergrpid()}];
  const auto member = group.members.find(request.listenerid());
  // A heartbeat never creates a member; one that was forgotten has to subscribe again.
  if (member == group.members.end()) return ENOENT;
  // This has to precede Refresh. A member that beats after 31 seconds then stays, unless another
  // call has refreshed the group in between.
  member->second.heard = std::chrono::steady_clock::now();
  Refresh(*table, request.listenergrpid(), &group);
  for (const auto& [name, topic] : group.topics) {
    const auto share = topic.shares().find(request.listenerid());
    // Telling a share doesn't mark it as known, so the next heartbeat repeats it as long as it
    // isn't.
    if (share == topic.shares().end() || share->second.isKnown) continue;
    Tell(name, topic, share->second, response->add_subscriptions());
  }
  return 0;
}

// The tablet is only checked for being the first of a stream; the group is found by its id alone.
// The outcome of joining goes into the response, while the returned error is about the tablet.
int StreamServer::Join(const Call&, const fs::JoinGroupRequest& request,
                       fs::JoinGroupResponse* response) {
  int error = 0;
  if (!FindStream(request.metatabletfid(), &error)) return error;
  fs::MutexLock lock(groupsMutex_);
  response->set_joinstatus(joinedGroups_[request.joindesc().groupid()].Join(
      request.joindesc(), response->mutable_memberid()));
  return 0;
}

// Makes the groups treat the member as dead. False when there is no such member.
bool StreamServer::Lapse(const std::string& name) {
  fs::MutexLock lock(groupsMutex_);
  bool isKnown = false;
  for (auto& [id, group] : groups_) {
    // For the name app, this matches a member called c1:app. Partitions aren't handed out or
    // written here; that waits for the next Refresh of the group.
    isKnown |=
        group.Forget([&](const Member& member) { return member.name.ends_with(":" + name); });
  }
  for (auto& [id, group] : joinedGroups_) isKnown |= group.Remove(name);
  return isKnown;
}

// The order keeps a pointer to this server, which therefore has to outlive the orders.
void StreamServer::AddGroupOrders(Orders* orders) {
  orders->Add("lapse NAME",
              "a consumer group takes a member for dead: by its client id, or by its member id if "
              "it has joined",
              [this](std::istream& words, Orders::Lines*) {
                std::string name;
                words >> name;
                return Lapse(name) ? "" : "no member " + name;
              });
}

}  // namespace vexa::cluster
