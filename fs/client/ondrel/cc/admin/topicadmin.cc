// Administration of topics.
#include <algorithm>
#include <cerrno>
#include <string>

#include "fs/client/ondrel/cc/admin/ondreladmin.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

// ---- The rules

bool IsValidType(OndrelTimestampType type) {
  if (OndrelTimestampType_IsValid(type)) return true;  // Java passes a number
  TRACE(Ondrel, ERROR, "Invalid timestamp type %d", type);
  return false;
}

// Both plans that change an entry end here, so a written entry has its updateseq one higher than
// the entry it was planned from: 7 becomes 8. The entry is taken by value, and callers move their
// edited copy in.
TopicPlan Write(OndrelTopicMetaEntry entry) {
  entry.set_updateseq(entry.updateseq() + 1);
  return {.mustWrite = true, .entry = std::move(entry)};
}

// New partitions get ids after the largest: ids never change their meaning.
void AddFeeds(int32_t numFeeds, OndrelTopicMetaEntry* entry) {
  // Starting from 0 gives an entry without partitions the ids 1, 2, 3 and so on. With ids 1, 2, 5
  // and numFeeds 5, last becomes 5 and the loop adds 6 and 7; the gap at 3 and 4 isn't filled.
  int32_t last = 0;
  for (const int32_t id : entry->feedids()) last = std::max(last, id);
  while (entry->feedids_size() < numFeeds) entry->add_feedids(++last);
}

// Decides on an edit from the entry alone, without any lookup or write of its own. The old entry
// stays untouched; a change is made on a copy and handed back in the plan. NoTimestampType keeps
// the topic's present type.
TopicPlan PlanEdit(const char* topic, const OndrelTopicMetaEntry& old, int32_t numFeeds,
                   OndrelTimestampType type) {
  const int32_t most = OndrelInternalDefaults::default_instance().maxfeedspertopic();
  // A deleted topic can still have an entry, so finding one doesn't prove that the topic exists.
  if (old.isdeleted()) {
    TRACE(Ondrel, ERROR, "Cannot edit topic %s since it is deleted", topic);
    return {.result = ENOENT};
  }
  if (numFeeds > most) {
    TRACE(Ondrel, ERROR, "Topic %s cannot have more than %d partitions", topic, most);
    return {.result = EINVAL};
  }
  // A count of 0 isn't taken as a reduction, so a caller can change the type without knowing the
  // number of partitions. Negative counts are refused here: -1 is less than any size.
  if (numFeeds != 0 && numFeeds < old.feedids_size()) {
    TRACE(Ondrel, ERROR, "Topic %s has %d partitions, cannot reduce to %d partitions", topic,
          old.feedids_size(), numFeeds);
    return {.result = EINVAL};
  }
  // An edit that asks for what the topic already has gets an empty plan, so updateseq isn't
  // raised. With 4 partitions, that is numFeeds 4 and NoTimestampType.
  if (numFeeds == old.feedids_size() && type == NoTimestampType) return {};
  OndrelTopicMetaEntry entry = old;
  // Adds nothing when numFeeds is 0 or the present size, so an edit of the type alone keeps the
  // list of ids as it is.
  AddFeeds(numFeeds, &entry);
  if (type != NoTimestampType) entry.set_timestamptype(type);
  return Write(std::move(entry));
}

// Deleting here means marking: the planned entry keeps its partition ids and gets isdeleted. A
// second delete finds the mark and ends with ENOENT.
TopicPlan PlanDelete(const char* topic, const OndrelTopicMetaEntry& old) {
  if (old.isdeleted()) {
    TRACE(Ondrel, ERROR, "Topic %s already marked for delete", topic);
    return {.result = ENOENT};
  }
  OndrelTopicMetaEntry entry = old;
  entry.set_isdeleted(true);
  return Write(std::move(entry));
}

// ----

int ReadTopic(const OndrelStreamInfo& stream, const std::string& topic,
              OndrelTopicMetaEntry* entry) {
  const int err = LookupTopicMetaEntry(stream, topic, entry);
  if (err) {
    TRACE(Ondrel, ERROR, "Lookup TopicMetaEntry for topic %s failed with err %s (%d)",
          topic.c_str(), STRERROR(err), err);
  }
  return err;
}

// Returns the error it was given, so that callers can log and return in one expression. The name
// is printed by length, since a string_view need not end with a NUL.
int StreamFailed(std::string_view streamName, int err) {
  TRACE(Ondrel, ERROR, "GetStreamInode for stream %.*s failed with err %s (%d)",
        static_cast<int>(streamName.size()), streamName.data(), STRERROR(err), err);
  return err;
}

}  // namespace

// The caller gets an admin only once it is connected. If Connect fails, the new object is
// destroyed on return and the caller sees null, without the error number.
std::unique_ptr<OndrelAdmin> OndrelAdmin::GetAdmin(const OndrelConfig* config,
                                                   ApiCommonUserInfo* userInfo) {
  std::unique_ptr<OndrelAdmin> admin(new OndrelAdmin(config));
  return admin->Connect(userInfo, nullptr) == 0 ? std::move(admin) : nullptr;
}

// Splits the name, and binds the thread to the user.
int OndrelAdmin::Begin(std::string_view fullName, std::string_view* stream, std::string* topic) {
  std::string_view name;
  if (!CheckFullPathIsValid(fullName, stream, &name)) {
    char text[128];
    // The name is a string_view and has just failed its check, so it goes through a buffer instead
    // of straight to %s.
    TRACE(Ondrel, ERROR, "Invalid topicFullName %s",
          DumpPrintableString(fullName, text, sizeof text));
    return EINVAL;
  }
  *topic = name;
  // Needs the stream's name, so it can only follow the split. A name that fails the check leaves
  // the thread's binding as it was.
  const int err = BindThreadUser(*stream);
  return err ? StreamFailed(*stream, err) : 0;
}

// The common path of calls on one topic: split the name and bind the user, open the stream, run
// op, close the stream. A return inside an op leaves only the op, so the stream is still closed
// afterwards.
int OndrelAdmin::OnTopic(std::string_view fullName, const TopicOp& op) {
  std::string_view streamName;
  std::string topic;
  int err = Begin(fullName, &streamName, &topic);
  if (err) return err;
  OndrelStreamRef stream;
  OndrelStreamDefaults defaults;
  err = GetStreamInodeAndDefaults(streamName, false, &stream, &defaults);
  // op gets a dereferenced stream, so it runs only if the stream was opened.
  err = err ? StreamFailed(streamName, err) : op(*stream, defaults, topic);
  // Reached on failure as well as success, and told the outcome. An early return above this line,
  // once the stream is open, would skip it.
  CloseStream(stream, err);
  return err;
}

int OndrelAdmin::CreateTopic(std::string_view fullName, int32_t numFeeds,
                             OndrelTimestampType type) {
  // 0 is what the overload without a count passes on, so it can't be requested by number here.
  if (numFeeds < 1) {
    TRACE(Ondrel, ERROR, "numFeeds must be >= 1");
    return EINVAL;
  }
  return CreateTopicWith(fullName, numFeeds, type);
}

int OndrelAdmin::CreateTopic(std::string_view fullName, OndrelTimestampType type) {
  return CreateTopicWith(fullName, 0, type);
}

int OndrelAdmin::CreateTopicWith(std::string_view fullName, int32_t numFeeds,
                                 OndrelTimestampType type) {
  // Checked before Begin, so a bad type is refused before the name is split or the thread bound.
  if (!IsValidType(type)) return EINVAL;
  std::string_view stream;
  std::string topic;
  if (const int err = Begin(fullName, &stream, &topic)) return err;
  // Creation doesn't go through OnTopic: this call gets the admin and the stream's name, not an
  // opened stream.
  return MatchOrCreateTopic(*this, stream, topic, {.numFeeds = numFeeds, .timestampType = type},
                            nullptr);
}

int OndrelAdmin::EditTopic(std::string_view fullName, int32_t numFeeds, OndrelTimestampType type) {
  if (!IsValidType(type)) return EINVAL;
  return OnTopic(fullName, [&](const auto& stream, const auto&, const std::string& topic) {
    return ChangeTopic(stream, topic, [&](const OndrelTopicMetaEntry& old) {
      return PlanEdit(topic.c_str(), old, numFeeds, type);
    });
  });
}

int OndrelAdmin::DeleteTopic(std::string_view fullName) {
  return OnTopic(fullName, [](const auto& stream, const auto&, const std::string& topic) {
    return ChangeTopic(stream, topic, [&](const OndrelTopicMetaEntry& old) {
      return PlanDelete(topic.c_str(), old);
    });
  });
}

int OndrelAdmin::CompactTopic(std::string_view fullName) {
  return OnTopic(
      fullName,
      [](const OndrelStreamInfo& stream, const OndrelStreamDefaults& defaults,
         const std::string& topic) -> int {
        // This is the op that needs the stream's defaults. They came with the inode, so a stream
        // without compaction is refused before the topic is looked up.
        if (!defaults.compactionEnabled) {
          TRACE(Ondrel, ERROR, "Compaction for stream %s is not enabled. Topic %s ",
                stream.streamName_.c_str(), topic.c_str());
          return EINVAL;
        }
        OndrelTopicMetaEntry entry;
        if (const int err = ReadTopic(stream, topic, &entry)) return err;
        if (entry.isdeleted()) {
          TRACE(Ondrel, ERROR, "Cannot compact topic %s since it is deleted", topic.c_str());
          return ENOENT;
        }
        // The event carries the topicuniq of the entry just read along with the name, which is why
        // the lookup has to come first.
        const int err = AddLogCompactionEvent(*stream.vexclient_, stream.fid(), CompactionEnable,
                                              topic, entry.topicuniq());
        if (err) TRACE(Ondrel, ERROR, "Cannot compact topic %s, error %d", topic.c_str(), err);
        return err;
      });
}

// Doesn't test isdeleted, unlike compaction and partition statistics: a caller can get the entry
// of a deleted topic and has to look at the mark. The LC statistics are looked up only after the
// entry was read.
int OndrelAdmin::GetTopicMetaEntry(std::string_view fullName, OndrelTopicMetaEntry* entry) {
  return OnTopic(fullName, [&](const auto& stream, const auto&, const std::string& topic) {
    const int err = ReadTopic(stream, topic, entry);
    return err ? err : LookupLcStats(stream, topic, entry);
  });
}

int OndrelAdmin::StatTopicFeed(std::string_view fullName, int32_t feedId, bool headOnly,
                               TopicFeedStatInfo* info) {
  return OnTopic(fullName, [&](const auto& stream, const auto&, const std::string& topic) -> int {
    OndrelTopicMetaEntry entry;
    // Calls the lookup directly instead of ReadTopic, so a failed lookup adds no error line here.
    if (const int err = LookupTopicMetaEntry(stream, topic, &entry)) return err;
    if (entry.isdeleted()) {
      TRACE(Ondrel, ERROR, "OndrelTopicFeedStat for topic %s, topic is deleted", topic.c_str());
      return ENOENT;
    }
    const int err =
        StatPartition(stream.inode_.get(), topic, feedId, entry.topicuniq(), headOnly, info);
    if (err) {
      TRACE(Ondrel, ERROR,
            "OndrelTopicFeedStat for topic %s failed, err = %s (%d), partitionId = %d",
            topic.c_str(), STRERROR(err), err, feedId);
      return err;
    }
    // Set only on success, after StatPartition has had its turn with info.
    info->set_feedid(static_cast<uint32_t>(feedId));
    return 0;
  });
}

int OndrelAdmin::StatFeedsOnTablet(std::string_view streamName, const Fid& tablet,
                                   TopicFeedStatResponse* reply) {
  // There is no topic to split off here, so Begin doesn't apply; the name only has to start with a
  // slash.
  if (!streamName.starts_with('/')) {
    char text[128];
    TRACE(Ondrel, ERROR, "Invalid streamName %s",
          DumpPrintableString(streamName, text, sizeof text));
    return EINVAL;
  }
  OndrelStreamRef stream;
  if (const int err = OpenStreamForThread(streamName, &stream)) {
    return StreamFailed(streamName, err);
  }
  return OndrelStatFeedsOnTablet(stream->inode_.get(), tablet, reply);
}

}  // namespace vexa::fs
