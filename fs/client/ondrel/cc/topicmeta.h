// Reads and changes topics, which are rows in the table of their stream. A change fails when
// somebody else has changed the topic meanwhile.
//
// The functions act for the stream's user, and wait. They return 0 or an errno value.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/topicfeed.h"
#include "fs/proto/ondrel.pb.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

struct PerCFRowCol;  // tables/jsoncodec.h

// One less than kUnknownEnd, as a partition's last number is one less than its end.
constexpr int64_t kUnknownLast = OndrelTopicFeed::kUnknownEnd - 1;

struct TopicLookup {
  std::string_view topicName;
  int err = 0;     // ENOENT: no topic of that name ever existed; deleted ones are found
  int endErr = 0;  // from looking for the partitions' ends: some are kUnknownLast then
  OndrelTopicMetaEntry entry = {};
};

// Reads all of them with one request. If it fails, each of them gets its error. `populateMaxSeqNum`
// also asks for the last message of every partition.
int LookupTopicMetaEntries(const OndrelStreamInfo& stream, bool populateMaxSeqNum,
                           std::vector<TopicLookup>* topics);
int LookupTopicMetaEntry(const OndrelStreamInfo& stream, std::string_view topicName,
                         OndrelTopicMetaEntry* entry);

// From a row of a scan over EncodeTopicMetaBoundaries (keyformat.h). EINVAL for a row of another
// kind, EIO for one that can't be read. Only asks a server when it meets a new column family.
int DecodeTopicRow(Inode* stream, const StringRef& key, const PerCFRowCol& family,
                   std::string* topicName, OndrelTopicMetaEntry* entry);

// Writes `newEntry` if the row still has the `updateseq` of `oldEntry`, or doesn't exist when that
// is null. `putExecuted`: whether it did, or has the same from a try whose answer was lost.
int CheckAndPutTopicEntry(const OndrelStreamInfo& stream, std::string_view topicName,
                          const OndrelTopicMetaEntry* oldEntry,
                          const OndrelTopicMetaEntry& newEntry, bool* putExecuted);

// How far the compaction of the topic's log has come, into `entry`, which was just read.
int LookupLcStats(const OndrelStreamInfo& stream, std::string_view topicName,
                  OndrelTopicMetaEntry* entry);

}  // namespace vexa::fs
