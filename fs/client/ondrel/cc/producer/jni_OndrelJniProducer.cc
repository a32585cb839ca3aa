// The natives of com.vexa.fs.jni.OndrelJniProducer. Java keeps a producer as a number, from
// OpenProducer to CloseProducer. A closed one counts as missing.
#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_callback.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/vexa_jni_user_info.h"
#include "fs/client/ondrel/cc/producer/jni_producerrecord.h"
#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/common/tracepoint.h"

#define VEXA_PRODUCER_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_OndrelJniProducer_##name

using namespace vexa::fs;

namespace {

std::shared_ptr<OndrelProducer> ProducerOf(jlong handle) {
  return JavaHandles<OndrelProducer>::All().Find(handle);
}

// ---- News of topics

class TopicListener {
 public:
  TopicListener(JNIEnv* env, jobject producer)
      : producer_(env, producer),
        tell_(producer_.Method(env, "handleJniTopicMetadata", "(Ljava/lang/String;[I[II)V")) {}

  void Tell(const std::vector<OndrelProducer::TopicNews>& topics) const {
    std::string names;  // one after the other; lengths are in bytes, as for consumers
    std::vector<uint32_t> lengths, numFeeds;
    for (const OndrelProducer::TopicNews& topic : topics) {
      names += topic.topicFullName;
      lengths.push_back(static_cast<uint32_t>(topic.topicFullName.size()));
      numFeeds.push_back(static_cast<uint32_t>(topic.numFeeds));
    }
    producer_.Call(tell_, [&](JNIEnv* env) {
      const jstring jnames = ToJava(env, names.c_str());
      const jintArray jlengths = ToJavaInts(env, lengths), jnumFeeds = ToJavaInts(env, numFeeds);
      if (!jnames || !jlengths || !jnumFeeds) return;
      env->CallVoidMethod(producer_.get(), tell_, jnames, jlengths, jnumFeeds,
                          static_cast<jint>(topics.size()));
    });
  }

 private:
  const JavaCallback producer_;
  const jmethodID tell_;
};

// ---- Records

// For when nothing of a Send can be used: reports the error for all of its records at once.
jint RefuseAll(JNIEnv* env, jobject self, jobjectArray results, jint numRecords) {
  constexpr char kMethod[] = "handleJniCallbacks";
  const JavaCallback producer(env, self);
  const jmethodID tell =
      producer.Method(env, kMethod, "([J[Lcom/vexa/fs/jni/OndrelProducerResult;II)V");
  const jint length = results ? env->GetArrayLength(results) : 0;
  producer.Call(tell, [&](JNIEnv*) {
    const std::vector<int64_t> none(static_cast<size_t>(std::clamp(numRecords, 0, length)), -1);
    if (const jlongArray offsets = ToJavaLongs(env, none)) {
      env->CallVoidMethod(self, tell, offsets, results, jint{EINVAL}, jint{EINVAL});
    }
  });
  return EINVAL;
}

// Returns those that the producer didn't take.
std::vector<BatchResult> SendAll(OndrelProducer& producer,
                                 const std::shared_ptr<ProducerJavaData>& data) {
  std::vector<BatchResult> refused;
  const std::span<ProducerRecordJNI> records = data->records();
  for (size_t i = 0; i < records.size(); ++i) {
    ProducerRecordJNI& record = records[i];
    record.Keep(data);
    const int err =
        record.HasEmptyHeaderKey() ? EINVAL : producer.Send(&record, nullptr, nullptr, true);
    if (err == 0) continue;
    TRACE(Ondrel, ERROR, "----- jni Send:  error on message %zu out of %zu, error %d -----", i,
          records.size(), err);
    *record.cbCtx() = {.record_ = &record};
    refused.push_back({.records = record.cbCtx(), .err = err});
  }
  return refused;
}

}  // namespace

VEXA_PRODUCER_NATIVE(jlong, OpenProducer)
(JNIEnv* env, jobject self, jstring clientid, jint rpcTimeoutMs, jboolean hardMount,
 jboolean parallelFlushersPerPartition, jboolean isIdempotent, jlong bufferMaxSize,
 jlong bufferMaxMillis, jlong metadataMaxAgeMillis, jstring producerDefaultStreamName,
 jobject userInfo) {
  InitGlobalJVM(env);
  const JavaText clientId(env, clientid), defaultStream(env, producerDefaultStreamName);
  NativeCall call(env, "OpenProducer", clientId.get());
  VexaJniUserInfo user(env, userInfo);
  if (!call.Require(clientId.get(), "Could not extract client id from java string") ||
      !call.Require(!userInfo || user.ok(), "Unable to decode VexaUserInfo class") ||
      // Threads of the library may not find the class.
      !call.Require(OndrelProducerResultInfo::GetInfo(env), "No class OndrelProducerResult")) {
    return 0;
  }
  OndrelConfig config;
  config.SetClientId(clientId.str());
  config.rpcTimeoutMs_ = rpcTimeoutMs;
  config.hardMount_ = hardMount != JNI_FALSE;
  config.parallelFlushersPerPartition_ = parallelFlushersPerPartition != JNI_FALSE;
  config.isIdempotentProducer_ = isIdempotent != JNI_FALSE;
  config.bufferMaxSize_ = bufferMaxSize;
  config.bufferMaxMillis_ = bufferMaxMillis;
  config.SetMetadataMaxAgeMillis(metadataMaxAgeMillis);
  config.producerDefaultStreamName_ = defaultStream.str();
  const auto listener = std::make_shared<TopicListener>(env, self);
  OndrelProducer* const producer = OndrelProducer::GetProducer(
      {.config = &config,
       .userInfo = userInfo ? &user : nullptr,
       .isJava = true,
       .onTopics = [listener](const auto& topics) { listener->Tell(topics); }});
  return producer ? JavaHandles<OndrelProducer>::All().Add(producer->shared_from_this()) : 0;
}

VEXA_PRODUCER_NATIVE(void, CloseProducer)(JNIEnv* env, jobject, jlong handle) {
  const std::shared_ptr<OndrelProducer> producer = ProducerOf(handle);
  if (!producer) return;
  NativeCall call(env, "CloseProducer", nullptr);
  const auto close = [handle, producer] {
    const int err = producer->Close();
    if (err != EDEADLK) JavaHandles<OndrelProducer>::All().Remove(handle);
    return err;
  };
  if (call.Fail(close()) != EDEADLK) return;
  // EDEADLK: this is a callback of the producer. Java can't be told to try again, so a job closes
  // it.
  AsyncTaskExecutor::Run([close] { close(); });
}

VEXA_PRODUCER_NATIVE(jint, Send)
(JNIEnv* env, jobject self, jlong handle, jlong producerId, jbyteArray topicKeyValueHdrs,
 jint topicKeyValueHdrsSz, jintArray offsets, jintArray feedids, jlongArray jtimestamps,
 jintArray jnumheaders, jobjectArray ctxs, jint numrecords) {
  const ThrowsAtEnd surfaces(env);
  NativeCall call(env, "Send", nullptr);
  const std::shared_ptr<OndrelProducer> producer = ProducerOf(handle);
  if (!producer) {
    TRACE(Ondrel, ERROR, "----- jni Send failed: null clntPtr -----");
    return call.Fail(RefuseAll(env, self, ctxs, numrecords));
  }
  const auto data = std::make_shared<ProducerJavaData>(env, self, producerId, ctxs);
  if (!data->Read(env, {.bytes = topicKeyValueHdrs,
                        .numBytes = topicKeyValueHdrsSz,
                        .ends = offsets,
                        .feedIds = feedids,
                        .timestamps = jtimestamps,
                        .numHeaders = jnumheaders,
                        .numRecords = numrecords})) {
    TRACE(Ondrel, ERROR, "----- jni Send failed: the numbers of %d records don't fit -----",
          numrecords);
    return call.Fail(RefuseAll(env, self, ctxs, numrecords));
  }
  const std::vector<BatchResult> refused = SendAll(*producer, data);
  if (!refused.empty()) refused.front().records->record_->DoCallbacks(refused, -1);
  return 0;
}

VEXA_PRODUCER_NATIVE(jint, Flush)(JNIEnv* env, jobject, jlong handle) {
  NativeCall call(env, "Flush", nullptr);
  if (const auto producer = ProducerOf(handle)) return call.Fail(producer->Flush());
  TRACE(Ondrel, ERROR, "---- jni Flush: null clntPtr -----");
  return 0;  // nothing to flush
}

VEXA_PRODUCER_NATIVE(jint, GetTopicInfo)
(JNIEnv* env, jobject, jlong handle, jstring streamTopicName) {
  const JavaText topic(env, streamTopicName);
  NativeCall call(env, "GetTopicInfo", topic.get());
  const std::shared_ptr<OndrelProducer> producer = ProducerOf(handle);
  if (!call.Require(producer != nullptr, "----- jni GetTopicInfo: null clntPtr -----") ||
      !call.Require(topic.get(), "GetTopicInfo, streamTopicName is null")) {
    return -call.err();
  }
  int32_t numFeeds = 0;
  const int err = call.Fail(producer->GetNumPartitions(topic.str(), &numFeeds));
  return err ? -err : numFeeds;
}

VEXA_PRODUCER_NATIVE(jstring, GetDefaultClusterPath)(JNIEnv* env, jobject, jlong handle) {
  NativeCall call(env, "GetDefaultClusterPath", nullptr);
  const std::shared_ptr<OndrelProducer> producer = ProducerOf(handle);
  if (!call.Require(producer != nullptr, "----- jni GetDefaultClusterPath: null clntPtr -----")) {
    return nullptr;
  }
  const std::string& path = producer->clusterPath();
  if (path.empty()) return nullptr;
  const jstring text = ToJava(env, path.c_str());
  if (!text) {
    TRACE(Ondrel, ERROR, "----- jni GetDefaultClusterPath: failed create string %s", path.c_str());
  }
  return text;
}
