#include "fs/client/ondrel/cc/producer/jni_producerrecord.h"

#include <algorithm>
#include <array>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// ---- What Java sends

ProducerJavaData::ProducerJavaData(JNIEnv* env, jobject producer, jlong producerId,
                                   jobjectArray results)
    : producer_(env, producer),
      producerId_(producerId),
      results_(env, results),
      tellResults_(producer_.Method(env, "handleJniCallbacks",
                                    "(I[J[J[Lcom/vexa/fs/jni/OndrelProducerResult;II)V")) {}

bool ProducerJavaData::Read(JNIEnv* env, const Packed& packed) {
  const auto results = static_cast<jobjectArray>(results_.get());
  std::vector<int32_t> numHeaders;
  if (!results || !packed.bytes || packed.numRecords < 0 || packed.numBytes < 0 ||
      packed.numRecords > env->GetArrayLength(results) ||
      packed.numBytes > env->GetArrayLength(packed.bytes) || !FromJava(env, packed.ends, &ends_) ||
      !FromJava(env, packed.feedIds, &feedIds_) ||
      !FromJava(env, packed.timestamps, &timestamps_) ||
      !FromJava(env, packed.numHeaders, &numHeaders)) {
    return false;
  }
  const auto numRecords = static_cast<size_t>(packed.numRecords);
  if (std::min({feedIds_.size(), timestamps_.size(), numHeaders.size()}) < numRecords) return false;
  feedIds_.resize(numRecords);
  numHeaders.resize(numRecords);
  ends_.insert(ends_.begin(), 0);
  if (!SetRecords(numHeaders, packed.numBytes)) return false;
  bytes_ = std::make_unique_for_overwrite<char[]>(static_cast<size_t>(packed.numBytes));
  env->GetByteArrayRegion(packed.bytes, 0, packed.numBytes, reinterpret_cast<jbyte*>(bytes_.get()));
  return true;
}

bool ProducerJavaData::SetRecords(std::span<const int32_t> numHeaders, int32_t numBytes) {
  records_ = std::make_unique<ProducerRecordJNI[]>(numHeaders.size());
  size_t first = 0;  // the record's first piece
  for (size_t i = 0; i < numHeaders.size(); ++i) {
    const int32_t headers = numHeaders[i];
    const size_t numPieces = 3 + 2 * static_cast<size_t>(headers);
    if (headers < 0 || numPieces >= ends_.size() - first) return false;
    ProducerRecordJNI& record = records_[i];
    record.ends_ = &ends_[first];
    record.index_ = static_cast<uint32_t>(i);
    record.numHeaders_ = headers;
    first += numPieces;
  }
  const auto end = ends_.begin() + static_cast<ptrdiff_t>(first) + 1;
  return std::is_sorted(ends_.begin(), end) && end[-1] <= numBytes;
}

std::span<ProducerRecordJNI> ProducerJavaData::records() {
  return {records_.get(), feedIds_.size()};
}

bool ProducerJavaData::HasSameProducer(const ProducerJavaData& o) const {
  if (this == &o) return true;
  if (producerId_ != o.producerId_) return false;
  JNIEnv* const env = GetJniEnv();
  return env && env->IsSameObject(producer_.get(), o.producer_.get());
}

bool ProducerRecordJNI::HasEmptyHeaderKey() {
  for (int i = 0; i < numHeaders_; ++i) {
    if (headerKey(i).empty()) return true;
  }
  return false;
}

// ---- Results for Java

// Collects results for a Java producer. One call takes results of the same producer, partition and
// error.
class JavaResults {
 public:
  explicit JavaResults(int partition) : partition_(partition) {}
  ~JavaResults() { Tell(); }

  void Add(ProducerRecordJNI* record, int err, int64_t offset, int64_t timestamp) {
    const bool isNext =
        count_ < kMost &&
        (count_ == 0 || (err == err_ && record->data_->HasSameProducer(*last().data)));
    if (!isNext) Tell();
    err_ = err;
    offsets_[count_] = offset;
    timestamps_[count_] = timestamp == -1 ? record->timestamp() : timestamp;
    const auto index = static_cast<jsize>(record->index_);
    told_[count_++] = {std::move(record->data_), index};  // the record may be gone after this
  }

 private:
  static constexpr size_t kMost = 400;

  struct Told {
    std::shared_ptr<ProducerJavaData> data = {};
    jsize index = 0;  // of the result object in its array
  };
  const Told& last() const { return told_[count_ - 1]; }

  void Tell() {
    if (count_ == 0) return;
    const ProducerJavaData& data = *last().data;
    bool isTold = false;
    data.producer_.Call(data.tellResults_, [&](JNIEnv* env) {
      const jlongArray offsets = ToJavaLongs(env, std::span(offsets_.data(), count_));
      const jlongArray timestamps = ToJavaLongs(env, std::span(timestamps_.data(), count_));
      const jobjectArray results = Results(env);
      if (!offsets || !timestamps || !results) return;
      env->CallVoidMethod(data.producer_.get(), data.tellResults_, static_cast<jint>(count_),
                          offsets, timestamps, results, jint{partition_}, jint{err_});
      isTold = true;
    });
    if (!isTold) {
      TRACE(Ondrel, ERROR, "The results of %zu records, error %d, could not be told to Java",
            count_, err_);
    }
    for (size_t i = 0; i < count_; ++i) told_[i].data.reset();
    count_ = 0;
  }

  jobjectArray Results(JNIEnv* env) const {
    const jobjectArray results =
        NewObjectArray(env, count_, OndrelProducerResultInfo::GetInfo(env)->javaClass);
    for (size_t i = 0; results && i < count_; ++i) {
      const auto all = static_cast<jobjectArray>(told_[i].data->results_.get());
      const jobject result = env->GetObjectArrayElement(all, told_[i].index);
      env->SetObjectArrayElement(results, static_cast<jsize>(i), result);
      env->DeleteLocalRef(result);
    }
    return results;
  }

  const int partition_;
  int err_ = 0;
  size_t count_ = 0;
  std::array<int64_t, kMost> offsets_, timestamps_;
  std::array<Told, kMost> told_;
};

void ProducerRecordJNI::DoCallbacks(std::span<const BatchResult> batches, int partition) {
  JavaResults results(partition);
  for (const BatchResult& batch : batches) {
    int64_t offset = batch.err ? -1 : batch.offset;
    for (const RecordCallbackCtx* next = batch.records; next;) {
      auto* const record = static_cast<ProducerRecordJNI*>(next->record_);
      next = next->next_;
      results.Add(record, batch.err, offset, batch.timestamp);
      if (offset >= 0) ++offset;
    }
  }
}

}  // namespace vexa::fs
