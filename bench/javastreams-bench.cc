// Messages that a Java program produces, compared with those of a C program.
#include <jni.h>

#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/streams.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/ondrel/cc/api/streams.h"
#include "tests/support/jvm.h"

// Calls the native functions behind a Java producer directly, with Java arrays prepared in
// advance, and compares them with the C API for the same number of 100-byte messages. NATIVE
// declares such an exported function and gives it a short local name, adding the environment and
// object that JNI passes first. JavaRecords builds the arrays and opens the producer once; SendAll
// then sends the same arrays again and again, flushes and empties the streams. Run must create the
// stream before either producer sends to it.
#define NATIVE(type, name, ...)                                                                 \
  extern "C" type Java_com_vexa_fs_jni_OndrelJniProducer_##name(JNIEnv*, jobject, __VA_ARGS__); \
  static constexpr auto name = Java_com_vexa_fs_jni_OndrelJniProducer_##name

NATIVE(jlong, OpenProducer, jstring id, jint rpcTimeoutMs, jboolean hard, jboolean parallel,
       jboolean idempotent, jlong bytes, jlong ms, jlong age, jstring stream, jobject user);
NATIVE(jint, Send, jlong producer, jlong producerId, jbyteArray bytes, jint numBytes,
       jintArray ends, jintArray feedIds, jlongArray timestamps, jintArray numHeaders,
       jobjectArray results, jint numRecords);
NATIVE(jint, Flush, jlong producer);

namespace vexa::fs {
namespace {

constexpr int kCalls = 128, kRecords = 1000;  // in each call
const std::string kValue(100, 'v');

// The records of one call, which are sent over and over.
class JavaRecords {
 public:
  // Lays the records out as one block of bytes plus the end of every piece, three pieces to a
  // record. The stream's name takes 4 bytes, the second piece none and the value 100, so the first
  // record's ends are 4, 4, 104 and the second's 108, 108, 208. A thousand records make 104,000
  // bytes and 3000 ends.
  JavaRecords() {
    std::string bytes;
    // The vector numHeaders starts with a zero for each record and stays so: no record has
    // headers.
    std::vector<uint32_t> ends, feedIds, numHeaders(kRecords);
    for (uint32_t i = 0; i < kRecords; ++i) {
      for (const std::string& piece : {std::string("/s:t"), std::string(), kValue}) {
        bytes += piece;
        ends.push_back(static_cast<uint32_t>(bytes.size()));
      }
      feedIds.push_back(i % kFeeds);
    }
    numBytes_ = static_cast<jint>(bytes.size());
    bytes_ = ToJavaBytes(env_, bytes);
    ends_ = ToJavaInts(env_, ends);
    feedIds_ = ToJavaInts(env_, feedIds);
    numHeaders_ = ToJavaInts(env_, numHeaders);
    timestamps_ = ToJavaLongs(env_, std::vector<int64_t>(kRecords, -1));
    const jclass result = env_->FindClass("com/vexa/fs/jni/OndrelProducerResult");
    // NewObjectArray puts the same object into every slot, so all thousand records share one
    // result.
    results_ = env_->NewObjectArray(kRecords, result, env_->AllocObject(result));
    // AllocObject runs no constructor; the object's fields have Java's default values.
    self_ = env_->AllocObject(env_->FindClass("com/vexa/fs/jni/FastProducer"));
    producer_ = OpenProducer(env_, self_, env_->NewStringUTF("java"), 300000, true, true, false,
                             32 << 20, 3000, 300000, nullptr, nullptr);
  }
  // Makes 128 calls of 1000 records, 128,000 in a round. The flush belongs to the timed work, and
  // its result is checked before the streams are emptied. The C side empties them in its rounds
  // too, so that cost is on both sides.
  void SendAll() {
    for (int i = 0; i < kCalls; ++i) {
      Check(Send(env_, self_, producer_, 1, bytes_, numBytes_, ends_, feedIds_, timestamps_,
                 numHeaders_, results_, kRecords));
    }
    Check(Flush(env_, self_, producer_));
    Streams::Empty();
  }

 private:
  // Declared first, so it's set before the constructor's body makes the arrays with it.
  JNIEnv* const env_ = test::TestJvm(false);
  jobject self_;
  jlong producer_;
  jbyteArray bytes_;
  jint numBytes_;
  jintArray ends_, feedIds_, numHeaders_;
  jlongArray timestamps_;
  jobjectArray results_;
};

void Run() {
  Streams::SetUpTestSuite();
  Streams::CreateStream("s", kFeeds);
  streams_producer_t producer;
  Check(streams_producer_create(nullptr, &producer));
  std::vector<streams_topic_partition_t> feeds(kFeeds);
  for (int i = 0; i < kFeeds; ++i) {
    Check(streams_topic_partition_create("/s:t", i, &feeds[static_cast<size_t>(i)]));
  }
  JavaRecords java;
  bench::Compare(
      "Java's messages, 1000 a call (0.4)", "C API", size_t{kCalls} * kRecords,
      [&] { java.SendAll(); },
      [&] {
        SendByCalls(producer, feeds, size_t{kCalls} * kRecords, kValue);
        Streams::Empty();
      },
      "M/s");
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
