/*
 * Decides how a topic's stored entry must look, and writes it so that callers who change the same
 * topic at a time don't overwrite each other. PlanTopic, with the help of MergeColumnFamily, only
 * computes a TopicPlan from the entry that was read. FollowRule reads the entry, asks a rule, and
 * writes the plan on condition that the stored entry is still the one read; if it isn't, it begins
 * again. MatchOrCreateTopic and ChangeTopic go this way, while CreateNewTopicWithStreamFid writes
 * once, without a look at what exists.
 */
#include "fs/client/ondrel/cc/topiccreate.h"

#include <algorithm>
#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

int32_t MostFeeds() { return OndrelInternalDefaults::default_instance().maxfeedspertopic(); }

// Replaces the whole list, so callers pass the families to keep as well as the new ones.
void SetFamilies(const std::vector<ColumnFamily>& families, OndrelTopicMetaEntryTag* tag) {
  tag->mutable_srccolumnfamilymap()->Assign(families.begin(), families.end());
  tag->mutable_upstreamdesc();  // without this, nobody reads the families
}

// With numFeeds 3 the partitions get the ids 0, 1 and 2. PlanTopic raises both numbers afterwards
// where a deleted topic had the name.
OndrelTopicMetaEntry NewTopic(const TopicArgs& args) {
  OndrelTopicMetaEntry entry;
  entry.set_topicuniq(1);
  entry.set_updateseq(1);
  entry.set_isdeleted(false);
  entry.set_timestamptype(args.timestampType);
  for (int32_t i = 0; i < args.numFeeds; ++i) entry.add_feedids(i);
  if (!args.source) return entry;
  const TopicSource& source = *args.source;
  if (!source.families.empty()) SetFamilies(source.families, entry.mutable_tag());
  // Comes after SetFamilies, which only makes sure that a description is there; this fills it.
  if (source.upstreamDesc) *entry.mutable_tag()->mutable_upstreamdesc() = *source.upstreamDesc;
  if (source.cdcInfo) *entry.mutable_tag()->mutable_cdcinfo() = *source.cdcInfo;
  return entry;
}

TopicPlan Write(OndrelTopicMetaEntry entry) {
  return {.mustWrite = true, .entry = std::move(entry)};
}

// For an existing topic, and a table that is known.
TopicPlan PlanMatch(const OndrelTopicMetaEntry& old, const TopicSource& source) {
  std::vector<ColumnFamily> families(old.tag().srccolumnfamilymap().begin(),
                                     old.tag().srccolumnfamilymap().end());
  // Empty when no table is recorded. Protobuf returns empty defaults for absent messages, so a
  // topic without any tag gets here, too.
  const std::string& uuid = old.tag().upstreamdesc().tableuuid();
  if (!uuid.empty()) {
    if (uuid != source.upstreamDesc->tableuuid()) return {.result = EEXIST, .entry = old};
    // Same table, and each family of the list is recorded under its name: result 0 without a
    // write.
    if (!MergeColumnFamily(source.families, old.tag(), &families)) return {.entry = old};
  } else {
    if (!source.useExistingTopic) return {.result = EEXIST, .entry = old};
    families.insert(families.end(), source.families.begin(), source.families.end());
  }
  // Starts from the old entry, so topicuniq, partitions and timestamp type stay as they are,
  // whatever the caller asked for.
  OndrelTopicMetaEntry entry = old;
  SetFamilies(families, entry.mutable_tag());
  *entry.mutable_tag()->mutable_upstreamdesc() = *source.upstreamDesc;
  if (source.cdcInfo) *entry.mutable_tag()->mutable_cdcinfo() = *source.cdcInfo;
  // The conditional write compares this number. If it stayed the same, another caller that has
  // read the old entry could still write, and undo this change.
  entry.set_updateseq(old.updateseq() + 1);
  return Write(std::move(entry));
}

// Tries to change a topic that others change, too. Each try starts from the topic's latest state.
class Attempts {
 public:
  // Waits a little after a lost race. False after too many of them.
  bool Next() {
    // The pause grows by 10 ms with each lost race: 10 ms before the second try, 20 before the
    // third, and 500 from the 51st on. All 100 tries together sleep for about 37 seconds.
    constexpr int kMost = 100;
    constexpr int64_t kPauseMs = 10, kLongestPauseMs = 500;
    if (count_ == kMost) return false;
    if (count_ > 0) {
      TRACE(Ondrel, INFO, "checkAndPut hit a race, retrying op");
      clk::SleepMs(std::min(count_ * kPauseMs, kLongestPauseMs));
    }
    ++count_;
    return true;
  }

 private:
  int count_ = 0;
};

}  // namespace

// ---- The rules

TopicPlan PlanTopic(const OndrelTopicMetaEntry* old, const TopicArgs& args) {
  const TopicSource* const source = args.source;
  if (!old) {
    // There is nothing to take over, and this caller wants no new topic.
    if (source && source->useExistingTopic) return {.result = ENOENT};
    return Write(NewTopic(args));
  }
  // The row of a deleted topic can still be there, and the new entry replaces it. A new topicuniq
  // keeps the topic apart from its predecessor, since the ends of partitions and the compaction
  // statistics are looked up by that number; updateseq goes on, so that the conditional write
  // notices the change. From 2 and 7 they become 3 and 8.
  if (old->isdeleted()) {
    OndrelTopicMetaEntry entry = NewTopic(args);
    entry.set_topicuniq(old->topicuniq() + 1);
    entry.set_updateseq(old->updateseq() + 1);
    return Write(std::move(entry));
  }
  // Without a table to compare, an existing topic can't be matched. The caller gets its entry
  // along with the error.
  if (!source || !source->upstreamDesc) return {.result = EEXIST, .entry = *old};
  return PlanMatch(*old, *source);
}

// Walks both sorted lists side by side. With 1 "a" and 3 "c" in the tag, and 2 "b" and 3 "d" in
// the list, the result is 1 "a", 2 "b", 3 "d", and true. `merged` must not be the list itself, as
// it is cleared first.
bool MergeColumnFamily(const std::vector<ColumnFamily>& families,
                       const OndrelTopicMetaEntryTag& tag, std::vector<ColumnFamily>* merged) {
  merged->clear();
  bool hasChanged = false;
  auto known = tag.srccolumnfamilymap().begin();
  const auto end = tag.srccolumnfamilymap().end();
  for (const ColumnFamily& family : families) {
    while (known != end && known->id() < family.id()) merged->push_back(*known++);
    merged->push_back(family);
    // New to the tag. `known` stays where it is: its id, if there is one, is greater and may match
    // a later family.
    if (known == end || known->id() != family.id()) {
      hasChanged = true;
      continue;
    }
    hasChanged |= known->name() != family.name();
    if (known->has_jsonpath()) merged->back().set_jsonpath(family.jsonpath());
    ++known;
  }
  // Families that only the tag has are kept; nothing here removes one.
  merged->insert(merged->end(), known, end);
  return hasChanged;
}

// The order counts, for the fields as for the qualifiers in them. Lists of different lengths
// differ, since std::equal gets both ends.
bool CDCInfoEquals(const CDCInfo& a, const CDCInfo& b) {
  const auto same = [](const Qualifier& x, const Qualifier& y) {
    return x.family() == y.family() && std::equal(x.qualifiers().begin(), x.qualifiers().end(),
                                                  y.qualifiers().begin(), y.qualifiers().end());
  };
  return a.prevdatatype() == b.prevdatatype() && a.newdatatype() == b.newdatatype() &&
         std::equal(a.includefields().begin(), a.includefields().end(), b.includefields().begin(),
                    b.includefields().end(), same);
}

// ----

// Fills in what isn't given from the stream's settings, and checks the result.
static int Complete(const OndrelStreamDefaults& defaults, const std::string& topic,
                    TopicArgs* args) {
  // Nothing could be sent to a topic without partitions.
  if (args->numFeeds == 0) args->numFeeds = std::max(defaults.numFeeds, 1);
  if (args->timestampType == NoTimestampType) args->timestampType = defaults.timestampType;
  // Checked after the defaults are in, so a number from the stream's settings has to keep to the
  // limit, too.
  if (args->numFeeds < 0 || args->numFeeds > MostFeeds()) {
    TRACE(Ondrel, ERROR, "Topic %s cannot have more than %d partitions", topic.c_str(),
          MostFeeds());
    return EINVAL;
  }
  if (!CheckTopicNameIsValid(topic)) {
    TRACE(Ondrel, ERROR, "Invalid topicName %s", topic.c_str());
    return EINVAL;
  }
  return 0;
}

static int LookupFailed(const std::string& topic, int err) {
  TRACE(Ondrel, ERROR, "Lookup TopicMetaEntry for topic %s failed with err %s (%d)", topic.c_str(),
        STRERROR(err), err);
  return err;
}

// Calls the rule with null if the topic doesn't exist. `entry`, which may be null, gets the plan's.
static int FollowRule(const OndrelStreamInfo& stream, const std::string& topic,
                      const std::function<TopicPlan(const OndrelTopicMetaEntry* old)>& rule,
                      OndrelTopicMetaEntry* entry) {
  // `rule` may run up to 100 times, each time with a freshly read entry, so it must not count on
  // being called once.
  for (Attempts attempts; attempts.Next();) {
    OndrelTopicMetaEntry old;
    int err = LookupTopicMetaEntry(stream, topic, &old);
    if (err && err != ENOENT) return LookupFailed(topic, err);
    // Null also tells CheckAndPutTopicEntry to write only if the topic still doesn't exist.
    const OndrelTopicMetaEntry* const present = err ? nullptr : &old;
    const TopicPlan plan = rule(present);
    bool isDone = !plan.mustWrite;
    if (plan.mustWrite) {
      err = CheckAndPutTopicEntry(stream, topic, present, plan.entry, &isDone);
      if (err) return err;
    }
    // No error, yet nothing written: somebody else was faster, so the plan rests on an outdated
    // entry and must be made anew.
    if (!isDone) continue;
    // Also for a plan that fails: with EEXIST the caller gets the existing topic. A failed lookup
    // or write leaves `entry` alone.
    if (entry) *entry = plan.entry;
    return plan.result;
  }
  return EAGAIN;
}

int ChangeTopic(const OndrelStreamInfo& stream, std::string_view topicName,
                const std::function<TopicPlan(const OndrelTopicMetaEntry& old)>& rule) {
  const std::string topic(topicName);
  return FollowRule(
      stream, topic,
      [&](const OndrelTopicMetaEntry* old) {
        // A deleted topic whose row remains isn't null here, so rules have to check isdeleted()
        // themselves.
        return old ? rule(*old) : TopicPlan{.result = LookupFailed(topic, ENOENT)};
      },
      nullptr);
}

int MatchOrCreateTopic(OndrelClient& client, std::string_view streamName,
                       std::string_view topicName, const TopicArgs& wanted,
                       OndrelTopicMetaEntry* entry) {
  if (entry) entry->Clear();
  const std::string stream(streamName), topic(topicName);
  OndrelStreamRef sinfo;
  OndrelStreamDefaults defaults;
  int err = client.GetStreamInodeAndDefaults(streamName, false, &sinfo, &defaults);
  if (err) {
    TRACE(Ondrel, ERROR, "GetStreamInode for stream %s failed with err %d", stream.c_str(), err);
    return err;
  }
  TopicArgs args = wanted;
  if ((err = Complete(defaults, topic, &args))) return err;
  const bool mayWrite = !args.isAutoCreate || defaults.autoCreateTopics;
  err = FollowRule(
      *sinfo, topic,
      [&](const OndrelTopicMetaEntry* old) {
        TopicPlan plan = PlanTopic(old, args);
        // Refused only when a write is needed: a producer that may not create topics still gets
        // EEXIST for one that exists, if it names no source.
        return plan.mustWrite && !mayWrite ? TopicPlan{.result = EPERM} : plan;
      },
      entry);
  client.CloseStream(sinfo, err);
  // EPERM although writing is allowed came from elsewhere, and is traced as a failure below.
  if (err == EPERM && !mayWrite) {
    TRACE(Ondrel, INFO, "Cannot create topic %s, Stream %s not configured for autoCreate",
          topic.c_str(), stream.c_str());
  } else if (err == EEXIST) {
    TRACE(Ondrel, INFO, "topic %s already exists in stream %s", topic.c_str(), stream.c_str());
  } else if (err) {
    TRACE(Ondrel, ERROR, "Create topic %s, stream %s, partition %d failed with error %d",
          topic.c_str(), stream.c_str(), args.numFeeds, err);
  }
  return err;
}

int CreateNewTopicWithStreamFid(VexClient& client, const Fid& stream, std::string_view topicName,
                                int32_t numFeeds, OndrelTimestampType type) {
  int err = 0;
  OndrelStreamInfo sinfo;
  sinfo.streamName_ = stream.ToString();
  // This pointer has no reference count and never deletes the client, which must therefore outlive
  // sinfo.
  sinfo.vexclient_ = {std::shared_ptr<VexClient>(), &client};  // owned by the caller
  sinfo.user_ = ThreadUser();
  sinfo.inode_ = OpenTableWithFid(client, stream, nullptr, false, &err);
  if (!sinfo.inode_) return err;
  if (!CheckTopicNameIsValid(topicName) || numFeeds > MostFeeds()) {
    TRACE(Ondrel, ERROR, "Invalid topicName %s, or number of partitions %d",
          std::string(topicName).c_str(), numFeeds);
    return EINVAL;
  }
  // Nothing is filled in from the stream's settings here: number and type are stored as given.
  const TopicArgs args{.numFeeds = numFeeds, .timestampType = type};
  bool hasWritten = false;
  // With null for the old entry, the write demands that the topic doesn't exist. If it does,
  // hasWritten stays false and the result is still 0.
  return CheckAndPutTopicEntry(sinfo, topicName, nullptr, NewTopic(args), &hasWritten);
}

int MergeTopicEntryColumnFamily(OndrelClient& client, std::string_view topicFullName,
                                const std::vector<ColumnFamily>& families) {
  if (families.empty()) {
    TRACE(Ondrel, ERROR, "input column family list is empty");
    return EINVAL;
  }
  const std::string name(topicFullName);
  std::string_view streamName, topicName;
  if (!CheckFullPathIsValid(topicFullName, &streamName, &topicName)) {
    TRACE(Ondrel, ERROR, "Invalid topicFullName %s", name.c_str());
    return EINVAL;
  }
  OndrelStreamRef sinfo;
  int err = client.OpenStreamAndCache(streamName, &sinfo);
  if (err) {
    TRACE(Ondrel, ERROR, "GetStreamInode for stream %s failed with err %s (%d)",
          std::string(streamName).c_str(), STRERROR(err), err);
    return err;
  }
  // May run several times. Each merge starts from the latest entry, so families that others have
  // added meanwhile survive.
  err = ChangeTopic(*sinfo, topicName, [&](const OndrelTopicMetaEntry& old) -> TopicPlan {
    if (old.isdeleted()) {
      TRACE(Ondrel, ERROR, "Cannot edit topic %s since it is deleted", name.c_str());
      return {.result = ENOENT};
    }
    std::vector<ColumnFamily> merged;
    // An empty plan means result 0 and no write: the topic has these families already.
    if (!MergeColumnFamily(families, old.tag(), &merged)) return {};
    OndrelTopicMetaEntry entry = old;
    SetFamilies(merged, entry.mutable_tag());
    entry.set_updateseq(old.updateseq() + 1);
    return Write(std::move(entry));
  });
  client.CloseStream(sinfo, err);
  return err;
}

}  // namespace vexa::fs
