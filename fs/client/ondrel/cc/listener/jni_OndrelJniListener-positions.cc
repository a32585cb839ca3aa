// The natives of com.vexa.fs.jni.OndrelJniListener for messages, commits and positions.
#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/ondrel/cc/listener/jni_OndrelJniListener.h"
#include "fs/client/ondrel/cc/listener/jni_callbacks.h"
#include "fs/client/ondrel/cc/listener/nativedata.h"
#include "fs/client/ondrel/cc/listener/resultset.h"
#include "fs/client/ondrel/cc/offsets.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// The trace text which EndOffsets and OffsetsForTimes give TakeFeeds in place of its default one.
static constexpr char kBadFeeds[] = "Error reading java data";

// Reads a Java array with a number for each of the call's partitions; it may be longer.
static bool TakeNumbers(JNIEnv* env, ListenerCall* call, jlongArray array,
                        std::vector<int64_t>* numbers) {
  // Has to run after TakeFeeds, because feeds() sets the length that is needed. A longer array is
  // cut, so that callers can index the numbers by partition: for 3 partitions, an array of 5 keeps
  // its first 3 numbers, and one of 2 fails with EINVAL.
  const bool isRead = FromJava(env, array, numbers) && numbers->size() >= call->feeds().size();
  numbers->resize(call->feeds().size());
  return call->Require(isRead, "An array is shorter than that of the partitions");
}

// Writes from index 0 and leaves further elements of a longer array as they were. JNI throws when
// the array is shorter than the numbers, so callers first let TakeNumbers check its length.
static void GiveNumbers(JNIEnv* env, const std::vector<int64_t>& numbers, jlongArray array) {
  env->SetLongArrayRegion(array, 0, static_cast<jsize>(numbers.size()), numbers.data());
}

// Java didn't get these messages: the next poll has to return them again, and no commit may skip
// them.
static void GiveBack(ListenerImpl* listener, ListenerResultSet* results) {
  // Works on one partition at a time: finds the first entry that is a message, and seeks back to
  // it.
  for (const ListenerResultSetFeed* const feed : results->Reported()) {
    for (uint32_t i = 0; i < feed->getMessageCount(); ++i) {
      std::vector<int64_t> offset{feed->GetMsgOffset(i)};
      if (offset[0] < 0) continue;                         // marks the partition's end
      listener->Seek({feed->topicFeed().get()}, &offset);  // fails if it isn't read any more
      // One seek per partition is enough, as reading goes on from there: after messages 40, 41 and
      // 42, the seek to 40 brings back all three. Without the break, the last seek would win, and
      // 40 and 41 would be skipped.
      break;
    }
  }
}

VEXA_LISTENER_NATIVE(jint, Poll)
(JNIEnv* env, jobject, jlong clntPtr, jlong timeout, jobject nativeresult) {
  ListenerCall call(env, "Poll", clntPtr, "Listener passed is invalid");
  // The timeout is tested while it is still signed. Cast to uint64_t below, -1 would become the
  // longest wait there is.
  if (!call.ok() ||
      !call.Require(nativeresult, "NativeResult to be used for resultset is not valid") ||
      !call.Require(timeout >= 0, "Timout for Listener::Poll cannot be -ve")) {
    return call.err();
  }
  ListenerResultSet results(call.listener().config());
  // An error doesn't end the native here. It stays in `call`, whatever `results` holds still goes
  // to Java, and only then is the error returned.
  call.Fail(call.listener().Poll(&results, static_cast<uint64_t>(timeout)));
  std::vector<int64_t> numbers;
  std::span<const char> bytes;
  // A span owns nothing, so what `bytes` points at has to last until setListenerNativeData is done
  // with it; `results` stays in scope until then.
  results.EncodeJniResultSet(&numbers, &bytes);
  if (setListenerNativeData(env, nativeresult, numbers, &bytes)) return call.err();
  GiveBack(&call.listener(), &results);
  // Reached only when Java couldn't be given the result. The messages have been handed back by
  // then, so a later poll can return them.
  return call.Fail("Poll has no memory for its result:", ENOMEM);
}

// ---- Commits

static bool TakeMetadata(JNIEnv* env, ListenerCall* call, jobjectArray array,
                         std::vector<std::string>* metadatas) {
  // Like TakeNumbers, this counts by feeds() and needs TakeFeeds before it. The array must exist
  // even when there are no partitions.
  const size_t count = call->feeds().size();
  bool isRead = array && static_cast<size_t>(env->GetArrayLength(array)) >= count;
  metadatas->resize(count);
  // Stops at the first text that can't be read. The later entries stay empty, which doesn't
  // matter, since Require then fails the whole call.
  for (size_t i = 0; isRead && i < count; ++i) {
    isRead = TextFromJava(env, array, static_cast<jsize>(i), &(*metadatas)[i]);
  }
  return call->Require(isRead, "A partition has no metadata");
}

VEXA_LISTENER_NATIVE(jint, Commit)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds,
 jlongArray joffsets, jobjectArray jniMetadatas, jboolean sync, jobject callback) {
  ListenerCall call(env, "Commit", clntPtr, kNoListener);
  std::vector<int64_t> offsets;
  std::vector<std::string> metadatas;
  // The order counts: TakeFeeds comes first, since the other two measure their arrays by its
  // partitions. The first failure ends the chain, and its error is the one returned.
  if (!call.TakeFeeds(streamTopicNames, feedIds) || !TakeNumbers(env, &call, joffsets, &offsets) ||
      !TakeMetadata(env, &call, jniMetadatas, &metadatas)) {
    return call.err();
  }
  std::shared_ptr<ListenerCommitCallback> wrapper;
  // Without a Java callback the wrapper stays null, and the consumer is given no callback at all.
  if (callback) wrapper = std::make_shared<ListenerCommitCallbackJNI>(env, callback);
  return call.Fail("Commit failed with err:",
                   call.listener().CommitFeeds(call.feeds(), offsets, metadatas, sync != JNI_FALSE,
                                               std::move(wrapper)));
}

// Takes no partitions or offsets from Java: the consumer gets only the flag and the callback, and
// has to know itself what to commit.
VEXA_LISTENER_NATIVE(jint, CommitAll)
(JNIEnv* env, jobject, jlong clntPtr, jboolean sync, jobject callback) {
  ListenerCall call(env, "CommitAll", clntPtr, kNoListener);
  if (!call.ok()) return call.err();
  std::shared_ptr<ListenerCommitCallback> wrapper;
  if (callback) wrapper = std::make_shared<ListenerCommitCallbackJNI>(env, callback);
  return call.Fail(call.listener().CommitAll(sync != JNI_FALSE, std::move(wrapper)));
}

// Returns only an error number. The offset and its metadata reach Java through a call of
// SetOffsetAndMetadata on `result`.
VEXA_LISTENER_NATIVE(jint, QueryCursor)
(JNIEnv* env, jobject, jlong clntPtr, jstring streamTopicName, jint feedId, jobject result) {
  ListenerCall call(env, "QueryCursor", clntPtr, kNoListener);
  if (!call.TakeFeed(streamTopicName, feedId, "QueryCursor failed, streamTopicName is null")) {
    return call.err();
  }
  int64_t offset = 0;
  std::string metadata;
  if (call.Fail(call.listener().QueryCommitted(call.feeds().front(), &offset, &metadata)) != 0) {
    TRACE(StreamsListener, DEBUG, "QueryCursor failed, err%d", call.err());
    return call.err();
  }
  const JavaCallback cursor(env, result);
  const jmethodID set = cursor.Method(env, "SetOffsetAndMetadata", "(Ljava/lang/String;J)V");
  // With a null `result` there is nobody to tell, which counts as success. Otherwise this turns
  // true only after the Java method has been called, so each way of not getting there ends in
  // ENOMEM.
  bool isTold = !result;
  cursor.Call(set, [&](JNIEnv*) {
    // Empty metadata goes to Java as null. A null text is therefore a failure only if there was
    // metadata to convert.
    const jstring text = metadata.empty() ? nullptr : ToJava(env, metadata.c_str());
    if (!text && !metadata.empty()) return;
    // CallVoidMethod is variadic and converts nothing, so the offset must have exactly the type
    // that the J in the signature stands for.
    env->CallVoidMethod(result, set, text, jlong{offset});
    isTold = true;
  });
  return call.Fail(isTold ? 0 : ENOMEM);
}

// ---- Positions

VEXA_LISTENER_NATIVE(jint, Seek)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds,
 jlongArray joffsets) {
  ListenerCall call(env, "Seek", clntPtr, kNoListener);
  std::vector<int64_t> offsets;
  if (!call.TakeFeeds(streamTopicNames, feedIds) || !TakeNumbers(env, &call, joffsets, &offsets)) {
    return call.err();
  }
  // Seek gets the offsets by pointer, but they aren't copied back: Java's array stays as it was.
  return call.Fail("Seek failed with err:", call.listener().Seek(call.feeds(), &offsets));
}

VEXA_LISTENER_NATIVE(jint, QueryPosition)
(JNIEnv* env, jobject, jlong clntPtr, jstring streamTopicName, jint feedId, jobject nativeresult) {
  ListenerCall call(env, "QueryPosition", clntPtr, kNoListener);
  if (!call.TakeFeed(streamTopicName, feedId, "QueryPosition failed, streamTopicName is null")) {
    return call.err();
  }
  int64_t position = 0;
  if (call.Fail(call.listener().QueryPosition(call.feeds().front(), &position)) != 0) {
    TRACE(StreamsListener, DEBUG, "QueryPosition failed, err %d", call.err());
    return call.err();
  }
  // The position travels as a list of one number, without any bytes.
  return call.Fail(setListenerNativeData(env, nativeresult, std::span(&position, 1)) ? 0 : ENOMEM);
}

VEXA_LISTENER_NATIVE(jint, EndOffsets)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds,
 jlongArray outOffsets, jint timeoutMs) {
  ListenerCall call(env, "EndOffsets", clntPtr, kNoListener);
  std::vector<int64_t> offsets;
  // `outOffsets` is read although it is for output: that checks its length and gives `offsets` one
  // entry per partition.
  if (!call.TakeFeeds(streamTopicNames, feedIds, kBadFeeds) ||
      !TakeNumbers(env, &call, outOffsets, &offsets)) {
    return call.err();
  }
  call.Fail(EndOffsetsSync(call.listener().shared_from_this(), call.feeds(), timeoutMs, &offsets));
  // Written back after an error too. Entries that EndOffsetsSync hasn't touched then keep the
  // values that Java had put there.
  GiveNumbers(env, offsets, outOffsets);
  return call.err();
}

VEXA_LISTENER_NATIVE(jint, OffsetsForTimes)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds,
 jint timeoutMs, jlongArray jtimes, jlongArray outOffsets, jlongArray outTimes) {
  ListenerCall call(env, "OffsetsForTimes", clntPtr, kNoListener);
  std::vector<int64_t> times, foundOffsets, foundTimes;
  // All three arrays must have an element for each partition. What the two output arrays hold is
  // only read to check their lengths, and is replaced below.
  if (!call.TakeFeeds(streamTopicNames, feedIds, kBadFeeds) ||
      !TakeNumbers(env, &call, jtimes, &times) ||
      !TakeNumbers(env, &call, outOffsets, &foundOffsets) ||
      !TakeNumbers(env, &call, outTimes, &foundTimes)) {
    return call.err();
  }
  std::vector<FeedOffset> asked;
  for (size_t i = 0; i < times.size(); ++i) {
    // TakeNumbers has made `times` as long as feeds(), so one index serves both. For partitions 0
    // and 1 with times 1000 and 2000, asked[1] is partition 1 with time 2000.
    asked.push_back({.feed = call.feeds()[i], .time = times[i]});
  }
  call.Fail(OffsetsForTimes(call.listener().shared_from_this(), timeoutMs, &asked));
  // The answers are in the same elements as the questions, so entry i of both output arrays
  // belongs to partition i. This is done after an error too, and Java then gets what the elements
  // hold.
  for (size_t i = 0; i < asked.size(); ++i) {
    foundOffsets[i] = asked[i].outOffset;
    foundTimes[i] = asked[i].outTime;
  }
  GiveNumbers(env, foundOffsets, outOffsets);
  GiveNumbers(env, foundTimes, outTimes);
  return call.err();
}
