/*
 * Passes consumer events to Java objects. Constructors look up the Java method ids; each event
 * then goes through JavaCallback::Call, whose lambda turns the C++ data into Java objects and
 * invokes the method. Partitions travel as a NativeData object, commits add parallel arrays of
 * offsets and metadata, and group events are serialized messages. When a conversion yields null,
 * the Java method isn't called for that event.
 */
#include "fs/client/ondrel/cc/listener/jni_callbacks.h"

#include <string>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/ondrel/cc/listener/nativedata.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {
namespace {

constexpr char kTakesFeeds[] = "(Lcom/vexa/fs/jni/NativeData;)V";

// The feeds are converted inside the lambda, because a JNIEnv is only valid on its own thread and
// the one to use arrives there.
void CallWithFeeds(const JavaCallback& callback, jmethodID method, const TopicFeeds& feeds) {
  callback.Call(method, [&](JNIEnv* env) {
    if (const jobject data = FeedToNativeResult(env, feeds)) {
      env->CallVoidMethod(callback.get(), method, data);
    }
  });
}

}  // namespace

ListenerRebalanceCallbackJNI::ListenerRebalanceCallbackJNI(JNIEnv* env, jobject callback)
    : callback_(env, callback),
      assignCbID_(callback_.Method(env, "onPartitionsAssigned", kTakesFeeds)),
      revokeCbID_(callback_.Method(env, "onPartitionsRevoked", kTakesFeeds)) {}

void ListenerRebalanceCallbackJNI::DoPartitionAssignCallback(const TopicFeeds& feeds) {
  CallWithFeeds(callback_, assignCbID_, feeds);
}

void ListenerRebalanceCallbackJNI::DoPartitionRevokeCallback(const TopicFeeds& feeds) {
  CallWithFeeds(callback_, revokeCbID_, feeds);
}

TopicRefresherCallbackJNI::TopicRefresherCallbackJNI(JNIEnv* env, jobject callback)
    : callback_(env, callback), updateCbID_(callback_.Method(env, "updatedTopics", kTakesFeeds)) {}

void TopicRefresherCallbackJNI::DoUpdateTopicsCallback(const TopicFeeds& feeds) {
  CallWithFeeds(callback_, updateCbID_, feeds);
}

// ---- Commits

ListenerCommitCallbackJNI::ListenerCommitCallbackJNI(JNIEnv* env, jobject callback)
    : callback_(env, callback),
      cbID_(callback_.Method(env, "onComplete",
                             "(Lcom/vexa/fs/jni/NativeData;[J[Ljava/lang/String;I)V")) {}

// One text for each partition; without metadata, all are the same empty text.
static jobjectArray ToJavaTexts(JNIEnv* env, const std::vector<std::string>& texts, size_t count) {
  const jclass stringClass = env->FindClass("java/lang/String");
  const jstring empty = stringClass ? ToJava(env, "") : nullptr;
  // The array starts out filled with the shared empty text, so the loop only writes the others:
  // for count 3 and texts "", "a", "", it sets element 1 alone. There mustn't be more texts than
  // count.
  const jobjectArray array =
      empty ? env->NewObjectArray(static_cast<jsize>(count), stringClass, empty) : nullptr;
  if (ClearException(env) || !array) return nullptr;
  for (size_t i = 0; i < texts.size(); ++i) {
    if (!texts[i].empty() && !PutElement(env, array, i, ToJava(env, texts[i].c_str()))) {
      return nullptr;
    }
  }
  return array;
}

void ListenerCommitCallbackJNI::OnCommitCompletion(const CommittedOffsets& committed, int err) {
  callback_.Call(cbID_, [&](JNIEnv* env) {
    const jobject data = FeedToNativeResult(env, committed.feeds);
    const jlongArray offsets = data ? ToJavaLongs(env, std::span(committed.offsets)) : nullptr;
    // The size comes from the feeds, as metadatas may be empty: CommitAll and automatic commits
    // fill in only feeds and offsets.
    const jobjectArray metadatas =
        offsets ? ToJavaTexts(env, committed.metadatas, committed.feeds.size()) : nullptr;
    if (metadatas) {
      // Variadic arguments aren't checked against the signature, so their order and types must
      // follow the one given for cbID_.
      env->CallVoidMethod(callback_.get(), cbID_, data, offsets, metadatas, jint{err});
    }
  });
}

// ---- Groups

OndrelJoinCallbackJNI::OndrelJoinCallbackJNI(JNIEnv* env, jobject callback)
    : callback_(env, callback),
      joinCbID_(callback_.Method(env, "onJoin", "([B)V")),
      rejoinCbID_(callback_.Method(env, "onRejoin", "([B)V")) {}

void OndrelJoinCallbackJNI::NotifyEvent(const JoinGroupInfo& info, jmethodID method) const {
  callback_.Call(method, [&](JNIEnv* env) {
    // A serialized message may contain zero bytes and needn't be valid text, hence a byte[] and
    // not a Java string.
    if (const jbyteArray bytes = ToJavaBytes(env, info.SerializeAsString())) {
      env->CallVoidMethod(callback_.get(), method, bytes);
    }
  });
}

}  // namespace vexa::fs
