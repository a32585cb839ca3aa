/*
 * Carries calls from Java to the native consumer, and its answers back: opening and closing it,
 * choosing and pausing what it reads, listing that, watching topics and joining groups.
 * OpenListener puts the consumer into the JavaHandles table and gives Java its number. The other
 * natives begin with a ListenerCall, which finds the consumer by that number, keeps it alive
 * during the call, and collects the call's partitions and error. They then read their Java
 * arguments, hand them to the consumer, and return an error or fill a Java object. CloseListener
 * takes the number out of the table, but only once the listener has stopped being a consumer.
 */
#include "fs/client/ondrel/cc/listener/jni_OndrelJniListener.h"

#include <cerrno>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/vexa_jni_user_info.h"
#include "fs/client/ondrel/cc/listener/jni_callbacks.h"
#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/client/ondrel/cc/listener/nativedata.h"
#include "fs/client/ondrel/cc/topicname.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

// ---- The frame

bool TextFromJava(JNIEnv* env, jobjectArray texts, jsize index, std::string* out) {
  // GetObjectArrayElement throws for an index outside the array, so callers compare with the
  // array's length first.
  const auto text = static_cast<jstring>(env->GetObjectArrayElement(texts, index));
  const bool isRead = FromJava(env, text, out);
  // Callers run this in a loop over whole arrays. Local references would otherwise pile up until
  // the native returns, and the JVM guarantees room for only a few.
  if (text) env->DeleteLocalRef(text);
  return isRead;
}

// The ids decide how many partitions there are; further names are ignored. With ids 0, 1, 2 and
// two names, the third round finds i = 2 >= numNames and the result is EINVAL.
int getFeedsFromJniData(JNIEnv* env, const OndrelClient& client, jobjectArray streamTopicNames,
                        jintArray feedIds, std::vector<std::unique_ptr<OndrelTopicFeed>>* feeds) {
  std::vector<int32_t> ids;
  if (!FromJava(env, feedIds, &ids)) return EINVAL;
  const size_t numNames =
      streamTopicNames ? static_cast<size_t>(env->GetArrayLength(streamTopicNames)) : 0;
  // Collected apart and moved to `feeds` at the very end, so that a bad name in the middle leaves
  // the caller's list untouched.
  std::vector<std::unique_ptr<OndrelTopicFeed>> made;
  for (size_t i = 0; i < ids.size(); ++i) {
    std::string name;
    if (i >= numNames || !TextFromJava(env, streamTopicNames, static_cast<jsize>(i), &name)) {
      TRACE(StreamsListener, ERROR, "getFeedFromJniData failed:  null streamTopicName");
      return EINVAL;
    }
    std::string_view stream, topic;
    if (!CheckFullPathIsValid(name, &stream, &topic)) {
      TRACE(StreamsListener, ERROR, "Creating OndrelTopicFeed for %s failed with %d", name.c_str(),
            EINVAL);
      return EINVAL;
    }
    made.push_back(std::make_unique<OndrelTopicFeed>(stream, topic, ids[i], false));
    made.back()->Normalize(client.clusterPath());
  }
  *feeds = std::move(made);
  return 0;
}

// Find gives a shared pointer, which keeps the consumer in memory until the call ends, even if
// another thread closes it meanwhile. For an unknown number it is null, and listener() must not be
// used: natives have to test ok(), or a Take function that does so, before anything else.
ListenerCall::ListenerCall(JNIEnv* env, const char* name, jlong clntPtr, const char* otherwise)
    : throws_(env), env_(env), call_(env, name, nullptr, nullptr, NativeCall::kErrorOnly) {
  listener_ = JavaHandles<ListenerImpl>::All().Find(clntPtr);
  Require(listener_ != nullptr, otherwise);
}

// Looks only at `holds`, not at errors from before: it returns true even if the call has failed
// already. That is why callers test ok() ahead of it.
bool ListenerCall::Require(bool holds, const char* otherwise) {
  if (holds) return true;
  TRACE(StreamsListener, ERROR, "%s", otherwise);
  Fail(EINVAL);
  return false;
}

// Fills `owned_`, which owns the partitions, and then `feeds_`, which has plain pointers to them
// in the same order. It is meant for one use per call: a second one would replace `owned_` while
// `feeds_` still pointed at the first partitions.
bool ListenerCall::TakeFeeds(jobjectArray streamTopicNames, jintArray feedIds,
                             const char* otherwise) {
  // Must come before `*listener_` below, which is null if the number wasn't found.
  if (!ok()) return false;
  if (Fail(getFeedsFromJniData(env_, *listener_, streamTopicNames, feedIds, &owned_)) != 0) {
    TRACE(StreamsListener, ERROR, "%s", otherwise);
    return false;
  }
  for (const auto& feed : owned_) feeds_.push_back(feed.get());
  return true;
}

// The form for natives with a single partition, which is then feeds().front(). The id is taken as
// it is; only the name is checked.
bool ListenerCall::TakeFeed(jstring streamTopicName, jint feedId, const char* noName) {
  const JavaText name(env_, streamTopicName);
  std::string_view stream, topic;
  if (!ok() || !Require(name.get(), noName)) return false;
  if (!CheckFullPathIsValid(name.str(), &stream, &topic)) {
    Fail("QueryCursor failed, invalid topic name, err", EINVAL);
    return false;
  }
  owned_.push_back(std::make_unique<OndrelTopicFeed>(stream, topic, feedId, false));
  owned_.back()->Normalize(listener_->clusterPath());
  feeds_.push_back(owned_.back().get());
  return true;
}

// Traces nothing when `err` is 0, so a native can wrap the consumer's result in it without looking
// whether that was a success.
int ListenerCall::Fail(const char* what, int err) {
  if (err) TRACE(StreamsListener, ERROR, "%s %d", what, err);
  return Fail(err);
}

}  // namespace vexa::fs

using namespace vexa::fs;

// ---- Opening and closing

namespace {

// Only the exact texts "earliest" and "none" are told apart. Everything else means the latest
// offset, so "Earliest" with a capital letter does too.
AutoResetOffset ResetOf(const std::string& text) {
  if (text == "earliest") return RESET_EARLIEST_OFFSET;
  return text == "none" ? RESET_NONE : RESET_LATEST_OFFSET;
}

// Opens the consumer as the Java user given, or as the process's own one if there is none. Null
// means failure, which OpenListener passes on as 0.
ListenerImpl* OpenAs(JNIEnv* env, jobject userInfo, ListenerImpl::Args* args) {
  if (!userInfo) {
    const ActAs self(nullptr);  // not the user whom the thread has served last
    return ListenerImpl::GetListener(*args);
  }
  VexaJniUserInfo user(env, userInfo);
  if (!user.ok()) {
    TRACE(StreamsListener, ERROR, "OpenListener: Unable to decode VexaUserInfo class");
    return nullptr;
  }
  // `user` lives only until this function returns, so GetListener has to be called in here, and
  // `args->userInfo` must not be used afterwards.
  args->userInfo = &user;
  return ListenerImpl::GetListener(*args);
}

}  // namespace

// Returns the number by which Java names the consumer from now on, or 0 if it couldn't be opened.
// It has no ListenerCall, as there is no consumer to look up yet.
VEXA_LISTENER_NATIVE(jlong, OpenListener)
(JNIEnv* env, jobject self, jstring clientId, jstring groupId, jint rpcTimeoutMs,
 jboolean hardMount, jboolean autoCommitEnabled, jlong autoCommitIntervalMillis,
 jobject autoCommitCb, jlong metadataMaxAgeMillis, jint fetchMsgMaxBytesPerPartition,
 jint fetchMsgMaxBytes, jint fetchMinBytes, jint fetchMaxWaitMs, jstring autoResetEarliest,
 jstring defaultStream, jlong bufferMaxSize, jboolean negativeOffsetOnEof, jobject userInfo,
 jint cdcOFType, jint maxPollRecords) {
  const ThrowsAtEnd throws(env);
  InitGlobalJVM(env);
  // Looked up before anything is opened, so that a failure here leaves nothing to close.
  if (!OndrelNativeDataFieldsInfo::GetInfo(env)) return 0;
  // The number is cast to the enum further down, and a cast checks nothing, so numbers outside its
  // range have to be turned away here.
  if (cdcOFType < COFT_NONE || cdcOFType > COFT_JSON) {
    TRACE(StreamsListener, ERROR, "OpenListener: no format of changes has the number %d",
          cdcOFType);
    return 0;
  }
  OndrelConfig config;
  config.SetClientId(JavaText(env, clientId).str());
  config.groupId_ = JavaText(env, groupId).str();
  config.consumerDefaultStreamName_ = JavaText(env, defaultStream).str();
  config.rpcTimeoutMs_ = rpcTimeoutMs;
  config.hardMount_ = hardMount != JNI_FALSE;
  config.autoCommitEnabled_ = autoCommitEnabled != JNI_FALSE;
  config.autoCommitIntervalMS_ = autoCommitIntervalMillis;
  config.SetMetadataMaxAgeMillis(metadataMaxAgeMillis);
  config.fetchMsgMaxBytesPerPartition_ = fetchMsgMaxBytesPerPartition;
  config.fetchMsgMaxBytes_ = fetchMsgMaxBytes;
  config.fetchMinBytes_ = fetchMinBytes;
  config.fetchMaxWaitMs_ = fetchMaxWaitMs;
  config.autoOffsetReset_ = ResetOf(JavaText(env, autoResetEarliest).str());
  config.bufferMaxSize_ = bufferMaxSize;
  config.negativeOffsetOnEof_ = negativeOffsetOnEof != JNI_FALSE;
  config.cdcOFType_ = static_cast<CDCOpenFormatType>(cdcOFType);
  config.maxPollRecords_ = maxPollRecords;

  // `args` only points to `config`, so both have to last until OpenAs has returned.
  ListenerImpl::Args args{.config = &config, .owner = std::make_shared<JavaCallback>(env, self)};
  if (autoCommitCb) {
    args.autoCommitCb = std::make_shared<ListenerCommitCallbackJNI>(env, autoCommitCb);
  }
  ListenerImpl* const listener = OpenAs(env, userInfo, &args);
  // The table keeps a shared pointer, so the consumer lasts at least until its number is removed.
  // shared_from_this works only if a shared pointer owns the listener already, so GetListener must
  // have seen to that.
  return listener ? JavaHandles<ListenerImpl>::All().Add(listener->shared_from_this()) : 0;
}

VEXA_LISTENER_NATIVE(void, CloseListener)
(JNIEnv* env, jobject, jlong clntPtr, jlong timeout) {
  // 0 is what OpenListener returns on failure. Closing that does nothing and leaves no error in
  // the trace.
  if (clntPtr == 0) return;
  ListenerCall call(env, "CloseListener", clntPtr, "The listener is closed already");
  if (!call.ok()) return;
  // Callbacks during the close may still commit, also when another thread closes the consumer
  // again.
  const auto close = [clntPtr, listener = call.listener().shared_from_this()](int64_t timeoutMs) {
    // The lambda has its own copy of the number and its own reference to the consumer, because a
    // job may run it after this native has returned and `call` is gone.
    const int err = listener->Close(timeoutMs);
    // Asked after Close, whatever its result was. While the listener is still a consumer, the
    // number stays valid, and callbacks can go on using it.
    if (!listener->isConsumer()) JavaHandles<ListenerImpl>::All().Remove(clntPtr);
    return err;
  };
  // Each result but EDEADLK ends the matter here, success and other errors alike.
  if (call.Fail(close(timeout)) != EDEADLK) return;
  // EDEADLK: this is a callback of the consumer. Java can't be told to try again, so a job closes
  // it.
  AsyncTaskExecutor::Run([close] { close(0); });
}

VEXA_LISTENER_NATIVE(void, Wakeup)(JNIEnv* env, jobject, jlong clntPtr) {
  ListenerCall call(env, "Wakeup", clntPtr, "Listener passed is invalid");
  if (call.ok()) call.listener().Wakeup();
}

// ---- What it reads

// Reads names of topics; none is an error.
static bool TakeNames(JNIEnv* env, ListenerCall* call, jobjectArray names,
                      std::vector<std::string>* out) {
  // A null array is an error, but one of length 0 passes and gives an empty list, which the
  // consumer then has to deal with.
  if (!call->ok() || !call->Require(names, "StreamTopicNames array is invalid")) return false;
  out->resize(static_cast<size_t>(env->GetArrayLength(names)));
  for (size_t i = 0; i < out->size(); ++i) {
    // One null name fails the whole call. The names read before it stay in `out`, so callers must
    // not use the list after false.
    if (TextFromJava(env, names, static_cast<jsize>(i), &(*out)[i])) continue;
    TRACE(StreamsListener, ERROR, "Received null string for topic subscription %zu/%zu", i,
          out->size());
    call->Fail(EINVAL);
    return false;
  }
  return true;
}

VEXA_LISTENER_NATIVE(jint, SubscribeTopics)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jobject callbackObj) {
  ListenerCall call(env, "SubscribeTopics", clntPtr, kNoListener);
  std::vector<std::string> names;
  if (!TakeNames(env, &call, streamTopicNames, &names)) return call.err();
  // A wrapper is made even when `callbackObj` is null, in contrast to Commit, which then passes no
  // callback.
  return call.Fail("TopicSubscription failed with error:",
                   call.listener().SubscribeTopics(
                       names, std::make_shared<ListenerRebalanceCallbackJNI>(env, callbackObj)));
}

VEXA_LISTENER_NATIVE(jint, SubscribeRegex)
(JNIEnv* env, jobject, jlong clntPtr, jstring regex, jobject callbackObj) {
  ListenerCall call(env, "SubscribeRegex", clntPtr, kNoListener);
  const JavaText pattern(env, regex);
  // A null pattern is turned away with EINVAL before the consumer sees it.
  if (!call.ok() || !call.Require(pattern.get(), "Regex topic name is invalid")) return call.err();
  return call.Fail(
      "RegexSubscription failed with error:",
      call.listener().SubscribeRegex(
          pattern.str(), {}, std::make_shared<ListenerRebalanceCallbackJNI>(env, callbackObj)));
}

VEXA_LISTENER_NATIVE(jint, AssignFeeds)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jintArray feedIds) {
  ListenerCall call(env, "AssignFeeds", clntPtr, kNoListener);
  // Both arrays are tested here, since TakeFeeds goes by the ids: with no ids at all, it wouldn't
  // notice that the names are null. Two empty arrays are accepted, and the consumer gets an empty
  // list to replace what it had.
  if (!call.ok() || !call.Require(feedIds, "Feeds array is invalid") ||
      !call.Require(streamTopicNames, "StreamTopicNames array is invalid") ||
      !call.TakeFeeds(streamTopicNames, feedIds)) {
    return call.err();
  }
  return call.Fail("TopicFeedSubscription failed with error",
                   call.listener().SubscribeFeeds(call.feeds(), ListenerImpl::REPLACE));
}

VEXA_LISTENER_NATIVE(jint, Unsubscribe)(JNIEnv* env, jobject, jlong clntPtr) {
  ListenerCall call(env, "Unsubscribe", clntPtr, kNoListener);
  return call.ok() ? call.Fail(call.listener().Unsubscribe()) : call.err();
}

VEXA_LISTENER_NATIVE(jint, Pause)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray topics, jintArray feedIds) {
  ListenerCall call(env, "Pause", clntPtr, "Client cannot be null");
  // TakeFeeds tests ok() itself, so a closed consumer ends the call here too.
  if (!call.TakeFeeds(topics, feedIds)) return call.err();
  return call.Fail(call.listener().Pause(call.feeds()));
}

VEXA_LISTENER_NATIVE(jint, Resume)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray topics, jintArray feedIds) {
  ListenerCall call(env, "Resume", clntPtr, "Client cannot be null");
  if (!call.TakeFeeds(topics, feedIds)) return call.err();
  return call.Fail(call.listener().Resume(call.feeds()));
}

// ---- Lists

// `list` is a function of ListenerImpl.
static jint TellFeeds(JNIEnv* env, const char* name, jlong clntPtr, jobject result,
                      int32_t (ListenerImpl::*list)(std::vector<TopicFeedRef>*)) {
  ListenerCall call(env, name, clntPtr, kNoListener);
  // Holds references to the partitions, while `feeds` below has only plain pointers. It must
  // therefore outlive the call of FeedToNativeResult.
  std::vector<TopicFeedRef> found;
  if (!call.ok() || call.Fail((call.listener().*list)(&found)) != 0) return call.err();
  TopicFeeds feeds;
  for (const TopicFeedRef& feed : found) feeds.push_back(feed.get());
  return call.Fail(FeedToNativeResult(env, feeds, result) ? 0 : ENOMEM);
}

VEXA_LISTENER_NATIVE(jint, AssignmentList)
(JNIEnv* env, jobject, jlong clntPtr, jobject result) {
  return TellFeeds(env, "AssignmentList", clntPtr, result, &ListenerImpl::GetAssignmentList);
}

VEXA_LISTENER_NATIVE(jint, Paused)(JNIEnv* env, jobject, jlong clntPtr, jobject result) {
  return TellFeeds(env, "Paused", clntPtr, result, &ListenerImpl::Paused);
}

// All names in one text, with their lengths in bytes. `numFeeds` may be null.
// False when the JVM has no memory.
static bool TopicsToOndrelStringArrayWrapper(JNIEnv* env, const std::vector<std::string>& topics,
                                             const std::vector<uint32_t>* numFeeds,
                                             jobject result) {
  // The lengths let Java cut the text up again, as there is no separator: "/s:a" and "/s:bcd"
  // become "/s:a/s:bcd" with lengths 4 and 6.
  std::string names;
  std::vector<uint32_t> lengths;
  for (const std::string& topic : topics) {
    names += topic;
    lengths.push_back(static_cast<uint32_t>(topic.size()));
  }
  const JavaCallback list(env, result);
  const jmethodID set = list.Method(env, "SetStringArrayElements", "(Ljava/lang/String;[I[II)V");
  // True from the start only if there is no `result` to fill. Otherwise the lambda has to get to
  // its end, or callers report ENOMEM.
  bool isTold = !result;
  list.Call(set, [&](JNIEnv*) {
    const jstring text = ToJava(env, names.c_str());
    // Each object is made only if the one before it was. After a failure an OutOfMemoryError may
    // be pending, and JNI allows hardly any calls then.
    const jintArray sizes = text ? ToJavaInts(env, lengths) : nullptr;
    const jintArray counts = sizes && numFeeds ? ToJavaInts(env, *numFeeds) : nullptr;
    // `sizes` is null also when `text` is, so this covers both. Null `counts` are a failure only
    // if numbers of partitions were asked for; otherwise Java gets the null.
    if (!sizes || (numFeeds && !counts)) return;
    env->CallVoidMethod(result, set, text, sizes, counts, static_cast<jint>(topics.size()));
    isTold = true;
  });
  return isTold;
}

VEXA_LISTENER_NATIVE(jint, SubscriptionList)
(JNIEnv* env, jobject, jlong clntPtr, jobject result) {
  ListenerCall call(env, "SubscriptionList", clntPtr, kNoListener);
  std::vector<std::string> names;
  if (!call.ok() || call.Fail(call.listener().GetSubscriptionList(&names)) != 0) return call.err();
  // Without numbers of partitions, Java gets null in place of that array.
  return call.Fail(TopicsToOndrelStringArrayWrapper(env, names, nullptr, result) ? 0 : ENOMEM);
}

VEXA_LISTENER_NATIVE(jint, GetTopicsFromStream)
(JNIEnv* env, jobject, jlong clntPtr, jstring streamName, jobject result) {
  ListenerCall call(env, "GetTopicsFromStream", clntPtr, "Client cannot be null");
  if (!call.ok()) return call.err();
  std::vector<ListedTopic> topics;
  const int err = GetTopicsFromStream(call.listener(), JavaText(env, streamName).str(), &topics);
  if (call.Fail(err) != 0) return err;
  std::vector<std::string> names;
  std::vector<uint32_t> counts;
  // Both lists are filled in the same round, so counts[i] belongs to names[i]. The names are moved
  // out, and `topics` is of no use afterwards.
  for (ListedTopic& topic : topics) {
    names.push_back(std::move(topic.fullName));
    counts.push_back(static_cast<uint32_t>(topic.numFeeds));
  }
  return call.Fail(TopicsToOndrelStringArrayWrapper(env, names, &counts, result) ? 0 : ENOMEM);
}

VEXA_LISTENER_NATIVE(jint, GetTopicInfo)
(JNIEnv* env, jobject, jlong clntPtr, jstring streamTopicName) {
  ListenerCall call(env, "GetTopicInfo", clntPtr, "Client cannot be null");
  const JavaText name(env, streamTopicName);
  if (!call.ok() || !call.Require(name.get(), "GetTopicInfo, streamTopicName is null")) {
    // Results from 0 up are numbers of partitions here, so errors have to be negative, unlike in
    // the other natives: EINVAL, which is 22 on Linux, comes back as -22.
    return -call.err();
  }
  return FeedCount(call.listener(), name.str());
}

// ---- Topics to watch

VEXA_LISTENER_NATIVE(jint, TopicRefresherRegex)
(JNIEnv* env, jobject, jlong clntPtr, jstring regex, jobject callbackObj) {
  ListenerCall call(env, "TopicRefresherRegex", clntPtr, kNoListener);
  if (!call.ok()) return call.err();
  // The JavaText is a temporary that lasts until the end of this whole statement, so its text is
  // there while the consumer's function runs.
  return call.Fail("RegexSubscription failed with error:",
                   call.listener().TopicRefresherRegex(
                       JavaText(env, regex).str(), {},
                       std::make_shared<TopicRefresherCallbackJNI>(env, callbackObj)));
}

VEXA_LISTENER_NATIVE(jint, TopicRefresherList)
(JNIEnv* env, jobject, jlong clntPtr, jobjectArray streamTopicNames, jobject callbackObj) {
  ListenerCall call(env, "TopicRefresherList", clntPtr, kNoListener);
  std::vector<std::string> names;
  // The same checks as for SubscribeTopics: a null array or a null name in it gives EINVAL, and
  // the consumer isn't called.
  if (!TakeNames(env, &call, streamTopicNames, &names)) return call.err();
  return call.Fail("TopicSubscription failed with error:",
                   call.listener().TopicRefresherList(
                       names, std::make_shared<TopicRefresherCallbackJNI>(env, callbackObj)));
}

// ---- Groups

VEXA_LISTENER_NATIVE(jbyteArray, Join)
(JNIEnv* env, jobject, jlong clntPtr, jbyteArray serialDesc, jobject callbackObj) {
  ListenerCall call(env, "Join", clntPtr, "listener cannot be null");
  JoinGroupDesc desc;
  JoinGroupResponse response;
  std::string bytes;
  // The steps build on each other: the consumer must exist, then the bytes are read, then they are
  // parsed. The first failure skips the rest.
  if (!call.ok() ||
      !call.Require(FromJava(env, serialDesc, &bytes), "Could not get JoinGroupDesc") ||
      !call.Require(desc.ParseFromString(bytes), "Could not parse JoinGroupDesc byte array")) {
    // This native returns bytes, not an error number, so the status inside the response is where
    // Java learns of a failure. All failures up to here get the same status.
    response.set_joinstatus(ARGUMENTS_INVALID);
  } else {
    call.listener().Join(desc, std::make_shared<OndrelJoinCallbackJNI>(env, callbackObj),
                         &response);
  }
  // Runs on both paths: Java gets a serialized response whether the consumer was asked or not.
  return ToJavaBytes(env, response.SerializeAsString());
}
