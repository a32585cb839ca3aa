// The frame of the natives of com.vexa.fs.jni.OndrelJniListener. Java keeps a consumer as a number,
// from OpenListener to CloseListener, and gets errors as positive numbers. A native looks like
// this:
//
//   VEXA_LISTENER_NATIVE(jint, Pause)
//   (JNIEnv* env, jobject, jlong clntPtr, jobjectArray topics, jintArray feedIds) {
//     ListenerCall call(env, "Pause", clntPtr, "Client cannot be null");
//     if (!call.TakeFeeds(topics, feedIds)) return call.err();
//     return call.Fail(call.listener().Pause(call.feeds()));
//   }
#pragma once

#include <jni.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_callback.h"
#include "fs/client/ondrel/cc/listener/listener.h"

#define VEXA_LISTENER_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_OndrelJniListener_##name

namespace vexa::fs {

// An element of an array. False when there is none.
bool TextFromJava(JNIEnv* env, jobjectArray texts, jsize index, std::string* out);

// Partitions that Java names by two arrays: full names of topics, and as many ids. EINVAL, with
// nothing in `feeds`, when a name is missing or isn't valid.
int getFeedsFromJniData(JNIEnv* env, const OndrelClient& client, jobjectArray streamTopicNames,
                        jintArray feedIds, std::vector<std::unique_ptr<OndrelTopicFeed>>* feeds);

constexpr char kNoListener[] = "Listener pointer is invalid";

class ListenerCall {
 public:
  // When the number is 0 or belongs to a closed consumer, the error is EINVAL, and the trace gets
  // the text `otherwise`. Another thread may close the consumer during the call.
  ListenerCall(JNIEnv* env, const char* name, jlong clntPtr, const char* otherwise);

  // Each of these is false when the call can't go on; err() says why.
  bool ok() const { return err() == 0; }
  bool Require(bool holds, const char* otherwise);
  bool TakeFeeds(jobjectArray streamTopicNames, jintArray feedIds,
                 const char* otherwise = "Error readin Java data");
  bool TakeFeed(jstring streamTopicName, jint feedId, const char* noName);

  ListenerImpl& listener() const { return *listener_; }
  const TopicFeeds& feeds() const { return feeds_; }

  int Fail(int err) { return call_.Fail(err); }
  // Also traces the error, after this text.
  int Fail(const char* what, int err);
  int err() const { return call_.err(); }

 private:
  const ThrowsAtEnd throws_;  // comes last
  JNIEnv* const env_;
  NativeCall call_;
  std::shared_ptr<ListenerImpl> listener_;
  std::vector<std::unique_ptr<OndrelTopicFeed>> owned_;
  TopicFeeds feeds_;
};

}  // namespace vexa::fs
