// Records of Java programs, which send many at a time and get many results at a time.
#pragma once

#include <jni.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_callback.h"
#include "fs/client/ondrel/cc/producer/producerrecord.h"

namespace vexa::fs {

class ProducerRecordJNI;

// What one Send of a Java program brings. Its records share it until their results have been
// reported; the last one releases it, with the Java objects, on any thread.
class ProducerJavaData {
 public:
  // As Java packs them. `bytes` has the topic's full name, key, value, and keys and values of
  // headers, record after record. `ends` says where each of these pieces ends; the other arrays
  // have one number for each record.
  struct Packed {
    jbyteArray bytes;
    jint numBytes;
    jintArray ends, feedIds;
    jlongArray timestamps;
    jintArray numHeaders;
    jint numRecords;
  };

  // `results`: an object for each record, by which the Java side recognizes it.
  ProducerJavaData(JNIEnv* env, jobject producer, jlong producerId, jobjectArray results);

  // To be called once. False when the numbers don't fit together.
  bool Read(JNIEnv* env, const Packed& packed);

  std::span<ProducerRecordJNI> records();

  // Several Java producers may share one native producer.
  bool HasSameProducer(const ProducerJavaData& o) const;

 private:
  friend class ProducerRecordJNI;
  friend class JavaResults;

  bool SetRecords(std::span<const int32_t> numHeaders, int32_t numBytes);

  const JavaCallback producer_;
  const jlong producerId_;
  const JavaCallback results_;  // the array
  const jmethodID tellResults_;

  std::unique_ptr<char[]> bytes_;
  std::vector<int32_t> ends_;  // preceded by 0, where the first piece begins
  std::vector<int32_t> feedIds_;
  std::vector<int64_t> timestamps_;
  std::unique_ptr<ProducerRecordJNI[]> records_;
};

// Refers to the bytes and numbers of its Send.
class ProducerRecordJNI final : public ProducerRecordCommon {
 public:
  // Called before the record is sent, so that it keeps its Send's data alive.
  void Keep(std::shared_ptr<ProducerJavaData> data) { data_ = std::move(data); }
  // Rows can't hold headers without a key.
  bool HasEmptyHeaderKey();

  OndrelTopicFeed* topicFeed() override { return nullptr; }
  std::string_view topicFullName() override { return Piece(0).view(); }
  int32_t topicFeedID() override { return data_->feedIds_[index_]; }
  int64_t timestamp() override { return data_->timestamps_[index_]; }
  StringRef key() override { return Piece(1); }
  StringRef value() override { return Piece(2); }
  int numHeaders() override { return numHeaders_; }
  StringRef headerKey(int i) override { return Piece(3 + 2 * i); }
  StringRef headerVal(int i) override { return Piece(4 + 2 * i); }
  void DoCallbacks(std::span<const BatchResult> batches, int partition) override;

 private:
  friend class ProducerJavaData;
  friend class JavaResults;

  StringRef Piece(int i) const {
    return {data_->bytes_.get() + ends_[i], static_cast<size_t>(ends_[i + 1] - ends_[i])};
  }

  std::shared_ptr<ProducerJavaData> data_;
  const int32_t* ends_ = nullptr;  // where its first piece begins; then where each one ends
  uint32_t index_ = 0;
  int32_t numHeaders_ = 0;
};

}  // namespace vexa::fs
