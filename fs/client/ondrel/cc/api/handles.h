// What the functions of streams.h share: how they refuse arguments, and how they get the object
// behind a handle.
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

// ---- The frame of a call, for calls that do more than read a handle
//
//   const CallTrace call(TraceModule::StreamsClient, TopicOf(tp));
//   ...
//   return Result(err);

// Null when `tp` isn't a partition.
const char* TopicOf(streams_topic_partition_t tp);
inline const char* TopicOf(const streams_topic_partition_t* tps, uint32_t count) {
  return tps && count ? TopicOf(tps[0]) : nullptr;
}
// Static, as the functions of the C file API have another one of this name.
static inline int32_t Result(int32_t err) {
  if (err) CallTrace::Failed(err);
  return err;
}

// ---- Arguments

struct StreamsFault {
  bool isFault;
  const char* text;
};
// Prints the first fault to standard error and returns EINVAL; 0 without a fault.
int FirstStreamsFault(std::initializer_list<StreamsFault> faults);

// False for null and, as far as the memory still shows it, for a destroyed object.
inline bool Is(OndrelMagic::Tag tag, const void* handle) {
  return handle && static_cast<const OndrelMagic*>(handle)->getOndrelMagic() == tag;
}
// Checks for null before the call's other faults, and for a handle of another kind after them.
// ESTALE for consumers and producers in a forked child, which has none of their threads.
int FaultOfHandle(OndrelMagic::Tag tag, const void* handle, const char* missing,
                  std::initializer_list<StreamsFault> others = {});
inline int FaultOfConsumer(streams_consumer_t consumer,
                           std::initializer_list<StreamsFault> others = {}) {
  return FaultOfHandle(OndrelMagic::kConsumer, consumer, "consumer handle is NULL\n", others);
}

// A text that the caller may leave out.
inline std::string_view TextOf(const char* text) { return text ? text : ""; }

// For a handle that `Is` has checked.
template <typename T>
T* ObjectOf(OndrelHandle handle) {
  return static_cast<T*>(static_cast<OndrelMagic*>(handle));
}
// Shares it, as another thread may destroy a producer or consumer during the call.
template <typename T>
std::shared_ptr<T> Hold(OndrelHandle handle) {
  return ObjectOf<T>(handle)->shared_from_this();
}

// The caller's partition, with its names as `client` knows them. Null, after a line on standard
// error, for another kind of handle or, with the text `noId`, for a whole topic.
OndrelTopicFeed* TakePartition(const OndrelClient& client, streams_topic_partition_t tp,
                               const char* noId);
constexpr char kBadId[] = "Invalid topic partition Id\n";  // what most functions print then
int TakePartitions(const OndrelClient& client, const streams_topic_partition_t* tps, uint32_t count,
                   const char* noId, TopicFeeds* feeds);

// ---- Outputs

inline void HandOut(const StringRef& bytes, const void** data, uint32_t* size) {
  *data = bytes.data();
  *size = static_cast<uint32_t>(bytes.size());
}

// The caller releases these by free().

template <typename T>
T* NewArray(size_t count) {
  return count ? static_cast<T*>(calloc(count, sizeof(T))) : nullptr;
}
inline char* NewText(std::string_view text) { return strndup(text.data(), text.size()); }

}  // namespace vexa::fs
