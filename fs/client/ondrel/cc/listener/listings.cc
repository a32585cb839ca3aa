/*
 * Answers questions about a stream by scanning or looking up its rows, without subscribing to
 * anything. The two listing calls first turn the caller's text into a full stream name, open the
 * stream and pass each row of a key range to a callback that decodes it. Topics are collected
 * locally and handed over only when the scan succeeds. Consumer groups go into a shared, locked
 * listing instead, so that a caller whose time is up can take what was found so far.
 */
#include "fs/client/ondrel/cc/listener/listings.h"

#include <algorithm>
#include <cerrno>
#include <set>
#include <span>
#include <utility>

#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/scanner/scanfetch.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/topicpattern.h"
#include "fs/client/ondrel/cc/streamrows.h"
#include "fs/client/ondrel/cc/timelimit.h"
#include "fs/client/ondrel/cc/topicmeta.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {
namespace {

// Empty when no stream is named.
std::string ResolveStream(const OndrelClient& client, std::string_view text) {
  const std::string& defaultStream = client.config().consumerDefaultStreamName_;
  // A text that begins with a slash is complete. With the default stream /s, the text or.* becomes
  // /s:or.*, and an empty text becomes /s. Without a default, both give an empty name, which the
  // callers turn into EINVAL.
  if (text.starts_with('/')) return std::string(text);
  if (text.empty() || defaultStream.empty()) return defaultStream;
  return defaultStream + ":" + std::string(text);
}

int Open(OndrelClient& client, std::string_view name, OndrelStreamRef* stream) {
  const int err = client.OpenStreamAndCache(name, stream);
  if (err) {
    TRACE(Ondrel, ERROR, "Cannot get inode (err %d), cannot process for stream %s", err,
          std::string(name).c_str());
  }
  return err;
}

// ---- Consumer groups

// Reads the row that says who reads which partition.
bool ReadListeners(const Document& row, std::vector<AssignInfo::Listener>* listeners) {
  const std::string family = OndrelNames().cffeedassigns() + ".";
  int64_t numFeeds;
  // The count comes from the stored row, so it is checked before it drives the loop. A missing or
  // impossible count makes the whole row unreadable.
  if (row.getLong(family + OndrelNames().fassignfeeds(), &numFeeds) != 0 || numFeeds < 0 ||
      numFeeds > OndrelNames().maxfeedspertopic()) {
    return false;
  }
  for (int32_t feed = 0; feed < numFeeds; ++feed) {
    char field[16];
    // The column is the prefix and the partition's number in at least three hex digits, so
    // partition 26 ends in 01a.
    snprintf(field, sizeof field, "%s%03x", OndrelNames().keyprefixfeedid().c_str(),
             static_cast<unsigned>(feed));
    const StringValue* const name = row.getString(family + field);
    // Each partition below the count must have a column; a gap fails the row, and the caller drops
    // what was gathered until then.
    if (!name) return false;
    std::string_view clientId = name->Ref().view();
    ListenerImpl::ExtractClientIdFromListener(clientId, &clientId);
    // Turns the map from partition to client around. If partitions 0, 1 and 2 belong to a, b and
    // a, the result is a with 0 and 2, then b with 1. Clients stand in the order of their first
    // partition, and the numbers of each one ascend.
    auto listener = std::find_if(listeners->begin(), listeners->end(),
                                 [&](const auto& known) { return known.clientId == clientId; });
    if (listener == listeners->end()) {
      // Inserting may move the elements, so the iterator is taken anew before the partition is
      // added.
      listener = listeners->insert(listener, {.clientId = std::string(clientId), .feedIds = {}});
    }
    listener->feedIds.push_back(feed);
  }
  return true;
}

void ReadAssignment(Inode* stream, const StringRef& key, const PerCFRowCol& row, AssignInfo* info) {
  Arena arena(ArenaDbg::TagOndrel);
  JsonRecord record(key, &arena);
  if (JsonCoDec::decode(&arena, stream, std::span(&row, 1), &record) == 0 &&
      ReadListeners(*record.getDocument(), &info->listeners)) {
    return;
  }
  TRACE(Ondrel, ERROR, "Cannot read the assignment of topic %s to group %s", info->topic.c_str(),
        info->groupId.c_str());
  // A failure may come after some partitions were read. They are removed, so an entry with EIO
  // names its topic and group but never a part of the assignment.
  info->listeners.clear();
  info->err = EIO;
}

}  // namespace

// ---- Topics

int GetTopicsFromStream(OndrelClient& client, std::string_view text,
                        std::vector<ListedTopic>* topics) {
  topics->clear();
  const std::string name = ResolveStream(client, text);
  if (name.empty()) {
    if (text.empty()) {
      TRACE(Ondrel, ERROR, "GetTopicsFromStream failed: stream name cannot be NULL");
    } else {
      TRACE(Ondrel, ERROR, "GetTopicsFromStream failed: default stream is not set but input was %s",
            std::string(text).c_str());
    }
    return EINVAL;
  }
  std::string_view streamName, names;
  TopicPattern pattern;
  FilterMsg filter;
  Arena arena(ArenaDbg::TagOndrel);
  ScanArgs range;
  // A filter is set only if the name splits into stream and topic part and the latter parses as a
  // pattern. Otherwise the whole name is taken as the stream, and the scan returns all its topics.
  // streamName may point into name, and range points to filter, so both have to live until the
  // scan is over.
  if (CheckStreamPathIsValid(name, &streamName, &names) &&
      ParseTopicPattern(name, {}, client.clusterPath(), &pattern)) {
    SetRegexFilter(pattern, &filter);
    range.filter = &filter;
  } else {
    streamName = name;
  }
  OndrelStreamRef stream;
  if (const int err = Open(client, streamName, &stream)) return err;
  OndrelKeyFormat(&arena).EncodeTopicMetaBoundaries(&range.startKey, &range.stopKey);
  std::vector<ListedTopic> found;
  // Returning 0 goes on to the next row; another value ends the scan and becomes its result.
  const auto take = [&](const StringRef& key, const PerCFRowCol& row) {
    std::string topic;
    OndrelTopicMetaEntry entry;
    const int rowErr = DecodeTopicRow(stream->inode_.get(), key, row, &topic, &entry);
    if (rowErr == EINVAL) return 0;  // not a topic's row
    if (rowErr) {
      TRACE(Ondrel, ERROR, "Scanner operation for stream %s returned an invalid record",
            name.c_str());
      return rowErr;
    }
    found.push_back({std::string(streamName) + ":" + topic, entry.feedids_size()});
    return 0;
  };
  const int err = ForEachRow(*stream, OndrelNames().cftopicmeta(), range, take);
  client.CloseStream(stream, err);
  // After an error the caller's list stays empty, even if some topics were already found.
  if (err == 0) *topics = std::move(found);
  return err;
}

int32_t FeedCount(OndrelClient& client, std::string_view topicFullName) {
  std::string_view streamName, topic;
  if (!CheckFullPathIsValid(topicFullName, &streamName, &topic)) return -1;
  OndrelStreamRef stream;
  // Errors are negated to keep them apart from counts, which are 0 or more.
  if (const int err = client.OpenStreamAndCache(streamName, &stream)) return -err;
  OndrelTopicMetaEntry entry;
  const int err = LookupTopicMetaEntry(*stream, topic, &entry);
  client.CloseStream(stream, err);
  return err ? -err : entry.feedids_size();
}

// ----

namespace {

// The scan adds to it while the caller may already read it.
class GroupListing {
 public:
  void Add(AssignInfo info) {
    MutexLock lock(mtx_);
    // A group has one entry for each of its topics, so the set is what counts it once: group g
    // with two topics gives two entries and numGroups 1. The id has to be copied here, before info
    // is moved away.
    groups_.insert(info.groupId);
    list_.entries.push_back(std::move(info));
    list_.numGroups = static_cast<uint32_t>(groups_.size());
  }
  ConsumerGroupList Get() {
    MutexLock lock(mtx_);
    // Returns a copy made under the lock, as the scan may still be adding entries.
    return list_;
  }

 private:
  Mutex mtx_;
  ConsumerGroupList list_ VEXA_GUARDED_BY(mtx_);
  std::set<std::string> groups_ VEXA_GUARDED_BY(mtx_);
};

int ListGroups(OndrelClient& client, const std::string& name, const std::string& groupId,
               int32_t timeoutMs, GroupListing* listing) {
  // Tells the end of time apart from a failure: errno values are positive, so -1 can't be mistaken
  // for one. It is turned into 0 at the end.
  constexpr int kEnough = -1;
  const int64_t startMs = clk::MonoMs();
  OndrelStreamRef stream;
  if (const int err = Open(client, name, &stream)) return err;
  if (timeoutMs == 0) return 0;
  Arena arena(ArenaDbg::TagOndrel);
  const OndrelKeyFormat keys(&arena);
  ScanArgs range;
  keys.EncodeTopicAssignBoundaries(&range.startKey, &range.stopKey);
  const auto take = [&](const StringRef& key, const PerCFRowCol& row) {
    StringRef topic, uniq, group;
    // Rows of other groups are skipped here, after they were fetched, so asking for one group
    // still scans the assignments of all.
    if (!keys.DecodeTopicAssignKey(key, &topic, &uniq, &group) ||
        (!groupId.empty() && group.view() != groupId)) {
      return 0;
    }
    AssignInfo info;
    info.stream = name;
    info.topic = topic.view();
    info.groupId = group.view();
    ReadAssignment(stream->inode_.get(), key, row, &info);
    // The time is checked after a row was read, so a slow scan still yields something. With 500
    // ms, a row read after 480 lets the scan go on and one read after 510 ends it. An unreadable
    // row is added too, but doesn't end the scan.
    const bool isEnough = info.err == 0 && clk::MonoMs() - startMs >= timeoutMs;
    listing->Add(std::move(info));
    return isEnough ? kEnough : 0;
  };
  const int err = ForEachRow(*stream, OndrelNames().cffeedassigns(), range, take);
  client.CloseStream(stream, err);
  return err == kEnough ? 0 : err;
}

}  // namespace

int GetConsumerGroupListFromStream(const std::shared_ptr<OndrelClient>& client,
                                   std::string_view streamName, std::string_view groupId,
                                   int32_t timeoutMs, ConsumerGroupList* list) {
  *list = {};
  const std::string name = ResolveStream(*client, streamName);
  if (name.empty()) {
    if (streamName.empty()) {
      TRACE(Ondrel, ERROR, "GetCursorListFromStream failed: stream name cannot be NULL");
    } else {
      TRACE(Ondrel, ERROR, "GetCursorListFromStream failed: Input %s is not a Vexa stream",
            std::string(streamName).c_str());
    }
    return EINVAL;
  }
  const auto listing = std::make_shared<GroupListing>();
  // The scan may still run when this call returns. Therefore the lambda owns all that it uses:
  // copies of the strings instead of the caller's views, and shared references to the client and
  // the listing.
  const auto err = AskUntil(FirstDeadlineMs(timeoutMs),
                            [client, name, group = std::string(groupId), timeoutMs, listing] {
                              return ListGroups(*client, name, group, timeoutMs, listing.get());
                            });
  *list = listing->Get();
  // This tests whether the scan ended, not whether it failed. A finished scan without any groups
  // thus returns 0, and ETIME is left for the case where time ran out with nothing found.
  if (err) return *err;
  return list->entries.empty() ? ETIME : 0;
}

}  // namespace vexa::fs
