// Results for Java: an object of the class NativeData has an array of numbers, and an array of
// bytes to which some of the numbers refer by length and offset.
#pragma once

#include <jni.h>

#include <cstdint>
#include <span>

#include "fs/client/ondrel/cc/listener/callbacks.h"

namespace vexa::fs {

// False, without any change, when the JVM has no memory. Without `bytes`, the object keeps those it
// has. A null object is ignored.
bool setListenerNativeData(JNIEnv* env, jobject resultObj, std::span<const int64_t> numbers,
                           const std::span<const char>* bytes = nullptr);

// Stores partitions: for each, length and offset of the stream's name and of the topic's, and its
// id.
bool FeedToNativeResult(JNIEnv* env, const TopicFeeds& feeds, jobject resultObj);
// The same in a new object, as callbacks get it. Null when the JVM has no memory.
jobject FeedToNativeResult(JNIEnv* env, const TopicFeeds& feeds);

}  // namespace vexa::fs
