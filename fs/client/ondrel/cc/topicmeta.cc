/*
 * Translates between topic entries and the rows that hold them in a stream's table. Lookups encode
 * the topic's name as a key, fetch the row's JSON document and decode it; CheckAndPutTopicEntry
 * goes the other way, and writes only under a condition on the stored row. LookupTopicMetaEntry is
 * the case of a single topic, and also serves to find out whether a write whose condition failed
 * had in fact been made before. Keys and records use an arena that lasts for one call, while
 * results go into the caller's messages.
 */
#include "fs/client/ondrel/cc/topicmeta.h"

#include <cerrno>
#include <memory>
#include <span>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/conditions.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/metadecoder.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

// The arena for one call, and the arenas that row operations append to it.
class CallArena {
 public:
  // Frees only what follows arena_ in the chain; arena_ itself is a member and goes afterwards.
  ~CallArena() { apiCommonFreeArenas(arena_.getNext()); }
  Arena* get() { return &arena_; }

 private:
  Arena arena_{ArenaDbg::TagOndrel};
};

// The last message of one partition.
struct LastSeqNum {
  // Points into the caller's vector, which therefore must not grow while these are in use.
  TopicLookup* topic;
  int index;
  int err = 0;
  int64_t seq = 0;
};

// Asks for the partitions of all topics in one go, not topic by topic. Topics that failed or are
// deleted stay as TakeRow left them.
void FillMaxSeqNums(const OndrelStreamInfo& stream, std::vector<TopicLookup>* topics) {
  std::vector<LastSeqNum> feeds;
  for (TopicLookup& topic : *topics) {
    if (topic.err || topic.entry.isdeleted()) continue;
    for (int i = 0; i < topic.entry.feedids_size(); ++i) {
      feeds.push_back({.topic = &topic, .index = i});
    }
  }
  // The jobs only read the entries, which partitions of a topic share, and each writes to its own
  // LastSeqNum. The entries are changed in the loop after this.
  AllAtOnce(&feeds, [&](LastSeqNum& feed) {
    const OndrelTopicMetaEntry& entry = feed.topic->entry;
    feed.err = FindLastSeqNum(stream.inode_.get(), feed.topic->topicName, entry.feedids(feed.index),
                              entry.topicuniq(), &feed.seq);
  });
  for (const LastSeqNum& feed : feeds) {
    // One failed partition doesn't spoil the others: it gets kUnknownLast, and endErr keeps the
    // error of the last one that failed. Setting by index works because TakeRow has added an
    // element for each partition.
    if (feed.err) feed.topic->endErr = feed.err;
    feed.topic->entry.set_perfeedmaxseqnum(feed.index, feed.err ? kUnknownLast : feed.seq);
  }
}

void TakeRow(const JsonRow& row, bool hasV6, TopicLookup* topic) {
  const auto nameLen = static_cast<int>(topic->topicName.size());
  const char* const name = topic->topicName.data();
  topic->err = row.err;
  if (row.err) {
    TRACE(Ondrel, ERROR, "GET operation for topic %.*s failed with err %s (%d)", nameLen, name,
          STRERROR(row.err), row.err);
  } else if (!row.record) {
    TRACE(Ondrel, DEBUG, "GET operation for topic %.*s returned empty rec", nameLen, name);
    // A missing row is no error of the request, but callers need to know: FollowRule takes exactly
    // this value to mean that the topic doesn't exist.
    topic->err = ENOENT;
  } else if (!JsonRecToTopicMeta(*row.record->getDocument(), &topic->entry)) {
    TRACE(Ondrel, ERROR, "GET operation for topic %.*s returned an invalid record", nameLen, name);
    topic->err = EIO;
  } else {
    // Marks the numbers as not asked for.
    for (int i = 0; i < topic->entry.feedids_size(); ++i) {
      topic->entry.add_perfeedmaxseqnum(hasV6 ? -1 : 0);
    }
  }
}

void TraceFailedGet(const OndrelStreamInfo& stream, int err) {
  TRACE(Ondrel, ERROR, "GET operation on stream %s failed with err %s (%d)",
        stream.streamName_.c_str(), STRERROR(err), err);
}

}  // namespace

// The result is for the request as a whole. When it is 0, single topics may still have failed, so
// callers look at the err of each.
int LookupTopicMetaEntries(const OndrelStreamInfo& stream, bool populateMaxSeqNum,
                           std::vector<TopicLookup>* topics) {
  const ActAs user(stream.user_);
  CallArena arena;
  const OndrelKeyFormat format(arena.get());
  std::vector<StringRef> keys;
  keys.reserve(topics->size());
  for (const TopicLookup& topic : *topics) {
    keys.push_back(format.EncodeTopicMetaKey(topic.topicName, false));
  }
  const StringRef field(OndrelNames().cftopicmeta());
  std::vector<JsonRow> rows;
  const int err = jsonGet(arena.get(), stream.inode_.get(), keys, std::span(&field, 1),
                          stream.isChangelog_, &rows);
  if (err) {
    TraceFailedGet(stream, err);
    // Lets callers check only the topics, as LookupTopicMetaEntry does, which ignores the result.
    for (TopicLookup& topic : *topics) topic.err = err;
    return err;
  }
  const bool hasV6 = stream.vexclient_->dbStreamsV6SupportEnabled;
  // Relies on the rows being in the order of the keys, which is that of the topics.
  for (size_t i = 0; i < topics->size(); ++i) TakeRow(rows[i], hasV6, &(*topics)[i]);
  // Comes last, since it needs the partitions and the topicuniq from the rows.
  if (populateMaxSeqNum) FillMaxSeqNums(stream, topics);
  return 0;
}

int LookupTopicMetaEntry(const OndrelStreamInfo& stream, std::string_view topicName,
                         OndrelTopicMetaEntry* entry) {
  std::vector<TopicLookup> topics{{.topicName = topicName}};
  LookupTopicMetaEntries(stream, false, &topics);
  // What the caller had in `entry` is gone, also after a failure.
  entry->Swap(&topics.front().entry);
  return topics.front().err;
}

int DecodeTopicRow(Inode* stream, const StringRef& key, const PerCFRowCol& family,
                   std::string* topicName, OndrelTopicMetaEntry* entry) {
  StringRef name;
  // EINVAL says that the key isn't a topic's; EIO below, that the contents can't be decoded.
  if (!OndrelKeyFormat::DecodeTopicMetaKey(key, &name)) return EINVAL;
  *topicName = name.view();
  Arena arena(ArenaDbg::TagOndrel);
  JsonRecord record(key, &arena);
  if (JsonCoDec::decode(&arena, stream, std::span(&family, 1), &record) != 0) return EIO;
  return JsonRecToTopicMeta(*record.getDocument(), entry) ? 0 : EIO;
}

// When an answer was lost and the request is sent again, its condition fails because the first try
// has already written the row. For a topic that is created, the row doesn't show who wrote it.
static bool HasBeenWritten(const OndrelStreamInfo& stream, std::string_view topicName,
                           const OndrelTopicMetaEntry& entry) {
  OndrelTopicMetaEntry stored, wanted;
  if (LookupTopicMetaEntry(stream, topicName, &stored) != 0) return false;
  Arena arena(ArenaDbg::TagOndrel);
  // Sends the wanted entry through JSON and back, the way the stored one went, so that both have
  // the same form and their bytes can be compared.
  JsonRecToTopicMeta(*TopicMetaEntryToJsonRec(entry, &arena), &wanted);
  // TakeRow adds these to the entries that it reads, and `wanted` hasn't been through it.
  stored.clear_perfeedmaxseqnum();
  return stored.SerializeAsString() == wanted.SerializeAsString();
}

int CheckAndPutTopicEntry(const OndrelStreamInfo& stream, std::string_view topicName,
                          const OndrelTopicMetaEntry* oldEntry,
                          const OndrelTopicMetaEntry& newEntry, bool* putExecuted) {
  *putExecuted = false;
  const ActAs user(stream.user_);
  Inode* const inode = stream.inode_.get();
  FilterMsg condition;
  // Writes only if the stored updateseq is still the one that was read: with 4 in oldEntry and 5
  // in newEntry, a row that somebody else has brought to 5 is left alone.
  if (oldEntry) {
    SchemaRef schema;
    const TableSchema::Family* family = nullptr;
    const int err =
        Table::Of(*inode).schema().GetFamily(OndrelNames().cftopicmeta(), &schema, &family);
    if (err) return err;
    condition =
        BuildFilterForLongValueMatch(EQUAL, static_cast<int32_t>(family->id),
                                     OndrelNames().ftopicupdateseqwithv(), oldEntry->updateseq());
  } else {
    // The row of a deleted topic exists, too, so replacing it takes its old entry.
    condition = BuildFilterForDocExistence(false);
  }
  CallArena arena;
  const StringRef key = OndrelKeyFormat(arena.get()).EncodeTopicMetaKey(topicName, false);
  JsonRecord record(key, arena.get(), TopicMetaEntryToJsonRec(newEntry, arena.get()));
  JsonChange change{.record = &record, .condition = &condition};
  // The outcome is in `change`: err tells of a failure, executed whether the write was done.
  jsonCheckAndPut(arena.get(), inode, std::span(&change, 1), stream.isChangelog_);
  if (change.err) {
    TRACE(Ondrel, ERROR, "jsonCheckAndPut for stream %s failed with err %s (%d)",
          stream.streamName_.c_str(), STRERROR(change.err), change.err);
  }
  *putExecuted = change.err == 0 &&
                 (change.executed || (oldEntry && HasBeenWritten(stream, topicName, newEntry)));
  // 0 with *putExecuted false means that the condition didn't hold; FollowRule then reads the
  // entry again.
  return change.err;
}

int LookupLcStats(const OndrelStreamInfo& stream, std::string_view topicName,
                  OndrelTopicMetaEntry* entry) {
  LogCompactionProgress& progress = *entry->mutable_lcprogress();
  // Each partition gets its status up front, so it is listed even if no statistics are found. They
  // are appended, so `entry` should come without any, but with its feedids and topicuniq filled
  // in.
  progress.set_numfeeds(entry->feedids_size());
  for (const int32_t id : entry->feedids()) progress.add_topicfeedlcstatus()->set_feedid(id);

  const ActAs user(stream.user_);
  CallArena arena;
  const StringRef key =
      OndrelKeyFormat(arena.get()).EncodeTopicLcKey(topicName, entry->topicuniq());
  const StringRef field(OndrelNames().cffeedassigns());
  std::vector<JsonRow> rows;
  int err = jsonGet(arena.get(), stream.inode_.get(), std::span(&key, 1), std::span(&field, 1),
                    stream.isChangelog_, &rows);
  // The row is looked at only if the request as a whole has worked.
  if (err == 0) err = rows[0].err;
  if (err) {
    TraceFailedGet(stream, err);
    return err;
  }
  // Missing statistics aren't an error, nor are unreadable ones, which are only traced.
  if (rows[0].record && !JsonRecToLcStats(*rows[0].record->getDocument(), &progress)) {
    TRACE(Ondrel, DEBUG,
          "GET operation for topic %.*s returned a recordwith none/invalid logcompaction stats",
          static_cast<int>(topicName.size()), topicName.data());
  }
  return 0;
}

}  // namespace vexa::fs
