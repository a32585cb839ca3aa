// Configurations, partitions, and what needs no handle.
#include "fs/client/ondrel/cc/api/handles.h"

#include <cerrno>
#include <cstdio>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/topicfeed.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/util.h"

namespace vexa::fs {

// The conditions are all evaluated before this function starts, whichever is reported. One that
// depends on another has to guard itself or go into a second call.
int FirstStreamsFault(std::initializer_list<StreamsFault> faults) {
  for (const StreamsFault& fault : faults) {
    if (!fault.isFault) continue;
    fputs(fault.text, stderr);
    // Records the failure here, so callers can return a plain EINVAL without recording it twice.
    return Result(EINVAL);
  }
  return 0;
}

// The text isn't a copy: it belongs to the partition and must not be used after that is destroyed.
const char* TopicOf(streams_topic_partition_t tp) {
  if (!Is(OndrelMagic::kTopicPartition, tp)) return nullptr;
  return ObjectOf<OndrelTopicFeed>(tp)->originalTopicFullName().data();  // ends with a NUL
}

static const char* WrongText(OndrelMagic::Tag tag) {
  // Without a default label, a compiler can warn when a tag is added but has no text here.
  switch (tag) {
    case OndrelMagic::kConfig:
      return "Invalid streams_config_t\n";
    case OndrelMagic::kTopicPartition:
      return "Invalid streams_topic_partition_t\n";
    case OndrelMagic::kConsumer:
      return "Invalid streams_consumer_t\n";
    case OndrelMagic::kConsumerRecord:
      return "Invalid streams_consumer_record_t\n";
    case OndrelMagic::kProducer:
      return "Invalid streams_producer_t\n";
    case OndrelMagic::kProducerRecord:
      return "Invalid streams_producer_record_t\n";
    case OndrelMagic::kNone:
      break;
  }
  return "";
}

int FaultOfHandle(OndrelMagic::Tag tag, const void* handle, const char* missing,
                  std::initializer_list<StreamsFault> others) {
  // Stops at the first fault, so a call prints one line at most. The conditions in others are
  // evaluated before the handle is tested, so they must not read through it.
  if (FirstStreamsFault({{!handle, missing}}) || FirstStreamsFault(others)) return EINVAL;
  if (!Is(tag, handle)) return FirstStreamsFault({{true, WrongText(tag)}});
  const bool needsThreads = tag == OndrelMagic::kConsumer || tag == OndrelMagic::kProducer;
  // Configurations and partitions have no threads and stay usable in a forked child.
  return needsThreads && IsForkedCopy() ? Result(ESTALE) : 0;
}

OndrelTopicFeed* TakePartition(const OndrelClient& client, streams_topic_partition_t tp,
                               const char* noId) {
  constexpr OndrelMagic::Tag kTag = OndrelMagic::kTopicPartition;
  if (FaultOfHandle(kTag, tp, WrongText(kTag))) return nullptr;  // for null, too
  auto* const feed = ObjectOf<OndrelTopicFeed>(tp);
  // Refuses -1, which stands for a whole topic when a partition is created.
  if (FirstStreamsFault({{feed->topicFeedID() < 0, noId}})) return nullptr;
  // Changes the caller's own object and not a copy, so the names stay normalized after the call.
  feed->Normalize(client.clusterPath());
  return feed;
}

int TakePartitions(const OndrelClient& client, const streams_topic_partition_t* tps, uint32_t count,
                   const char* noId, TopicFeeds* feeds) {
  feeds->reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    OndrelTopicFeed* const feed = TakePartition(client, tps[i], noId);
    // The list may already hold the partitions before the bad one, so it is of use only when the
    // result is 0.
    if (!feed) return EINVAL;
    feeds->push_back(feed);
  }
  return 0;
}

}  // namespace vexa::fs

using namespace vexa::fs;

// ---- Configurations

int32_t streams_config_create(streams_config_t* config) {
  if (FirstStreamsFault({{!config, "Config is NULL\n"}})) return EINVAL;
  *config = ToHandle(new OndrelConfig());
  return 0;
}

static int FaultOfConfig(streams_config_t config, std::initializer_list<StreamsFault> others = {}) {
  return FaultOfHandle(OndrelMagic::kConfig, config, "Streams config is NULL\n", others);
}

int32_t streams_config_set(streams_config_t c, const char* param_name, const char* value) {
  // Any fault of a configuration is EINVAL, as ESTALE is kept for consumers and producers, so the
  // constant loses nothing.
  if (FaultOfConfig(c,
                    {{!param_name, "Param name is NULL\n"}, {!value, "Param value is NULL\n"}})) {
    return EINVAL;
  }
  // An error from SetConfigParam is returned without Result, so it isn't recorded as a failed
  // call.
  return ObjectOf<OndrelConfig>(c)->SetConfigParam(param_name, value);
}

int32_t streams_config_destroy(streams_config_t config) {
  if (FaultOfConfig(config)) return EINVAL;
  delete ObjectOf<OndrelConfig>(config);
  return 0;
}

int32_t streams_config_print(streams_config_t config) {
  if (FaultOfConfig(config)) return EINVAL;
  ObjectOf<OndrelConfig>(config)->Print();
  return 0;
}

// ---- Partitions

int32_t streams_topic_partition_create(const char* topic_name, int partition_id,
                                       streams_topic_partition_t* tp) {
  std::string_view stream, topic;
  // The length test repeats the null test because the whole list is evaluated first. The path
  // check needs a name that isn't null, so it waits in a second call. An id of -1 is accepted, -2
  // is not.
  if (FirstStreamsFault({{!topic_name, "Topic name is NULL\n"},
                         {topic_name && !*topic_name, "Topic name has length zero\n"},
                         {partition_id < -1, "Partition id can not be negative\n"},
                         {!tp, "Partition is NULL\n"}}) ||
      FirstStreamsFault(
          {{!CheckFullPathIsValid(topic_name, &stream, &topic), "Topic name is not valid\n"}})) {
    return EINVAL;
  }
  *tp = ToHandle(new OndrelTopicFeed(stream, topic, partition_id, true));
  return 0;
}

static int FaultOfPartition(streams_topic_partition_t tp,
                            std::initializer_list<StreamsFault> others = {}) {
  return FaultOfHandle(OndrelMagic::kTopicPartition, tp, "Topic partition is NULL\n", others);
}

int32_t streams_topic_partition_destroy(streams_topic_partition_t tp) {
  if (FaultOfPartition(tp)) return EINVAL;
  delete ObjectOf<OndrelTopicFeed>(tp);
  return 0;
}

int32_t streams_topic_partition_get_topic_name(streams_topic_partition_t tp,
                                               const char** topic_name) {
  // The name handed out belongs to the partition: the caller must not free it, nor use it once the
  // partition is destroyed.
  if (FaultOfPartition(tp, {{!topic_name, "Topic name is NULL\n"}})) return EINVAL;
  *topic_name = ObjectOf<OndrelTopicFeed>(tp)->knownFullName().data();  // ends with a NUL
  return 0;
}

int32_t streams_topic_partition_get_partition_id(streams_topic_partition_t tp, int* partition_id) {
  if (FaultOfPartition(tp, {{!partition_id, "Partition id is NULL\n"}})) return EINVAL;
  *partition_id = ObjectOf<OndrelTopicFeed>(tp)->topicFeedID();
  return 0;
}

// ---- Names and versions

bool streams_is_full_path_valid(const char* fullPath, bool* isRegex) {
  // Set first, so that each early return leaves false.
  if (isRegex) *isRegex = false;
  std::string_view stream, topic;
  if (!fullPath || !CheckStreamPathIsValid(fullPath, &stream, &topic)) return false;
  // Plain names are tried first, so a topic that is valid both as a name and as a pattern isn't
  // reported as a regex.
  if (CheckTopicNameIsValid(topic)) return true;
  // A caller that passes no isRegex couldn't be told about a pattern, so for that caller a pattern
  // isn't valid.
  if (!isRegex || !CheckTopicPatternIsValid(topic)) return false;
  *isRegex = true;
  return true;
}

int32_t streams_vexa_build_version_get(char** version) {
  if (FirstStreamsFault({{!version, "Version is NULL\n"}})) return EINVAL;
  *version = NewText(getVexaBuildVersion());
  return 0;
}

// Matches the allocation by strndup in NewText. Null is accepted, as free() ignores it.
void streams_vexa_build_version_destroy(char* version) { free(version); }
