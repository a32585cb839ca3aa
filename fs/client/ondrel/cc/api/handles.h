// What the functions of streams.h share: how they refuse arguments, and how they get at what a
// handle stands for.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <string_view>

#include "fs/client/ondrel/cc/api/streams.h"
#include "fs/client/ondrel/cc/listener/callbacks.h"
#include "fs/client/ondrel/cc/magic.h"
#include "fs/common/calltrace.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class OndrelClient;

// ---- The frame of a call, for calls that do more than tell what a handle holds
//
//   const CallTrace call(TraceModule::StreamsClient, TopicOf(tp));
//   ...
//   return Result(err);

// Null for what is no partition.
const char* TopicOf(streams_topic_partition_t tp);
inline const char* TopicOf(const streams_topic_partition_t* tps, uint32_t count) {
  return tps && count ? TopicOf(tps[0]) : nullptr;
}
inline int32_t Result(int32_t err) {
  if (err) CallTrace::Failed(err);
  return err;
}

// ---- Arguments

struct StreamsFault {
  bool isFault;
  const char* text;
};
// Tells the first fault on standard error: then EINVAL, else 0.
int RefuseStreams(std::initializer_list<StreamsFault> faults);

// Not for null, and for what was destroyed as far as its memory still tells.
inline bool Is(OndrelMagic::Tag tag, const void* handle) {
  return handle && static_cast<const OndrelMagic*>(handle)->getOndrelMagic() == tag;
}
// Null comes before the other faults of a call, and a handle of another kind after them. ESTALE for
// consumers and producers in a forked child, which has none of their threads.
int RefuseHandle(OndrelMagic::Tag tag, const void* handle, const char* missing,
                 std::initializer_list<StreamsFault> others = {});
inline int RefuseConsumer(streams_consumer_t consumer,
                          std::initializer_list<StreamsFault> others = {}) {
  return RefuseHandle(OndrelMagic::kConsumer, consumer, "consumer handle is NULL\n", others);
}

// A text that the caller may leave out.
inline std::string_view TextOf(const char* text) { return text ? text : ""; }

// What `Is` has said to be one.
template <typename T>
T* ObjectOf(OndrelHandle handle) {
  return static_cast<T*>(static_cast<OndrelMagic*>(handle));
}
// Another thread may destroy a producer or consumer while this one works for the caller.
template <typename T>
std::shared_ptr<T> Hold(OndrelHandle handle) {
  return ObjectOf<T>(handle)->shared_from_this();
}

// A partition of the caller's, with its names as `client` knows them. Null, and a line on standard
// error, for another handle or, with the text `noId`, for a whole topic.
OndrelTopicFeed* TakePartition(const OndrelClient& client, streams_topic_partition_t tp,
                               const char* noId);
constexpr char kBadId[] = "Invalid topic partition Id\n";  // what most functions say then
int TakePartitions(const OndrelClient& client, const streams_topic_partition_t* tps, uint32_t count,
                   const char* noId, TopicFeeds* feeds);

// ---- Outputs

inline void HandOut(const StringRef& bytes, const void** data, uint32_t* size) {
  *data = bytes.data();
  *size = static_cast<uint32_t>(bytes.size());
}

// The rest is the caller's, who releases it by free().

template <typename T>
T* NewArray(size_t count) {
  return count ? static_cast<T*>(calloc(count, sizeof(T))) : nullptr;
}
inline char* NewText(std::string_view text) { return strndup(text.data(), text.size()); }

}  // namespace vexa::fs
