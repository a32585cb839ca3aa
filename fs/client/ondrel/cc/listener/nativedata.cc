/*
 * Hands partitions and numbers to Java through one result object with a long array and an optional
 * byte array. Names are packed end to end into the bytes, and the longs tell where each one lies,
 * so a whole list takes two arrays instead of an object for each partition.
 */
#include "fs/client/ondrel/cc/listener/nativedata.h"

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"

namespace vexa::fs {

bool setListenerNativeData(JNIEnv* env, jobject resultObj, std::span<const int64_t> numbers,
                           const std::span<const char>* bytes) {
  if (!resultObj) return true;
  const OndrelNativeDataFieldsInfo* const ids = OndrelNativeDataFieldsInfo::GetInfo(env);
  const jlongArray longData = ids ? ToJavaLongs(env, numbers) : nullptr;
  if (!longData) return false;
  const jbyteArray byteData = bytes ? ToJavaBytes(env, {bytes->data(), bytes->size()}) : nullptr;
  // Both arrays exist before the first field is set, so a failed allocation leaves the object as
  // it was.
  if (byteData || !bytes) env->SetObjectField(resultObj, ids->FID_NATIVEDATAlongData, longData);
  if (byteData) {
    env->SetObjectField(resultObj, ids->FID_NATIVEDATAbyteData, byteData);
    env->DeleteLocalRef(byteData);
  }
  env->DeleteLocalRef(longData);
  return byteData || !bytes;
}

bool FeedToNativeResult(JNIEnv* env, const TopicFeeds& feeds, jobject resultObj) {
  std::vector<int64_t> numbers;
  std::string names;
  // Each name adds its length and then its offset in bytes, taken before the name is appended.
  // Partition 3 of topic ab in stream /s gives 2, 0, 2, 2, 3; a following partition's stream name
  // starts at offset 4.
  const auto add = [&](std::string_view name) {
    numbers.insert(numbers.end(),
                   {static_cast<int64_t>(name.size()), static_cast<int64_t>(names.size())});
    names += name;
  };
  for (const OndrelTopicFeed* const feed : feeds) {
    add(feed->streamName());
    add(feed->topicName());
    numbers.push_back(feed->topicFeedID());
  }
  const std::span<const char> bytes(names);
  return setListenerNativeData(env, resultObj, numbers, &bytes);
}

jobject FeedToNativeResult(JNIEnv* env, const TopicFeeds& feeds) {
  const OndrelNativeDataFieldsInfo* const ids = OndrelNativeDataFieldsInfo::GetInfo(env);
  const jobject result = ids ? env->NewObject(ids->javaClass, ids->JMID_Ctor) : nullptr;
  // ClearException comes first so that it runs even when there is no object.
  if (ClearException(env) || !result) return nullptr;
  return FeedToNativeResult(env, feeds, result) ? result : nullptr;
}

}  // namespace vexa::fs
