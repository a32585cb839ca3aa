// What programs hand to a producer. The C API has its own form of a record, and so has Java.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "fs/client/ondrel/cc/magic.h"
#include "fs/client/ondrel/cc/topicfeed.h"
#include "fs/common/sparememory.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class ProducerRecordCommon;

// `err`: 0, or an errno value with partition and offset as far as they are known, else -1.
using ProducerCallback = void (*)(int err, OndrelHandle record, int partition, int64_t offset,
                                  void* ctx);

// Where to report what became of a record. Filled by the producer, which also links the records of
// a batch.
struct RecordCallbackCtx {
  ProducerRecordCommon* record_ = nullptr;
  ProducerCallback cb_ = nullptr;
  void* ctx_ = nullptr;
  RecordCallbackCtx* next_ = nullptr;
};

// What became of one batch. The first record has `offset`, the others follow it.
struct BatchResult {
  RecordCallbackCtx* records = nullptr;  // linked; each may be gone after its callback
  int err = 0;
  int64_t offset = -1;
  // The time that the server gave all of them, or that they got as they had none; -1: each keeps
  // its own.
  int64_t timestamp = -1;
};

// Belongs to the caller until OndrelProducer::Send has taken it, and again from its callback on. In
// between, neither the record nor the bytes that it refers to may change.
class ProducerRecordCommon : public OndrelMagic {
 public:
  ProducerRecordCommon() : OndrelMagic(kProducerRecord) {}

  virtual OndrelTopicFeed* topicFeed() = 0;      // null: it has only a name
  virtual std::string_view topicFullName() = 0;  // of the handle: normalized
  virtual int32_t topicFeedID() = 0;             // -1: the producer chooses
  virtual int64_t timestamp() = 0;               // ms; -1: no time
  virtual StringRef key() = 0;                   // empty: no key
  virtual StringRef value() = 0;
  virtual int numHeaders() { return 0; }
  virtual StringRef headerKey(int i) { return {}; }  // never empty
  virtual StringRef headerVal(int i) { return {}; }
  // Tells servers that the producer's id isn't used any more. Gets a batch of its own.
  virtual bool isProducerExpiryMsg() { return false; }

  // Runs the callbacks of all these batches, whose records have the same class as this one. Called
  // on a thread that may wait, without a lock.
  virtual void DoCallbacks(std::span<const BatchResult> batches, int partition) = 0;

  RecordCallbackCtx* cbCtx() { return &cbCtx_; }

 private:
  RecordCallbackCtx cbCtx_;
};

// A record of the C API. Refers to the caller's partition and bytes.
class ProducerRecordC final : public ProducerRecordCommon {
 public:
  ProducerRecordC(OndrelTopicFeed* feed, const StringRef& key, const StringRef& value,
                  int64_t timestamp = -1, bool isProducerExpiryMsg = false)
      : feed_(feed),
        key_(key),
        value_(value),
        timestamp_(timestamp),
        isProducerExpiryMsg_(isProducerExpiryMsg) {}

  // Programs make them on one thread and destroy them in callbacks, so their memory is reused.
  static void* operator new(size_t) { return SpareObjects<ProducerRecordC>::Take(); }
  static void operator delete(void* memory) { SpareObjects<ProducerRecordC>::Keep(memory); }

  OndrelTopicFeed* topicFeed() override { return feed_; }
  std::string_view topicFullName() override { return feed_->topicFullName(); }
  int32_t topicFeedID() override { return feed_->topicFeedID(); }
  int64_t timestamp() override { return timestamp_; }
  StringRef key() override { return key_; }
  StringRef value() override { return value_; }
  bool isProducerExpiryMsg() override { return isProducerExpiryMsg_; }
  void DoCallbacks(std::span<const BatchResult> batches, int partition) override;

  // False when the record is already on its way: it can be sent only once at a time.
  bool SetInUse() { return !inUse_.exchange(true, std::memory_order_acquire); }
  bool IsInUse() const { return inUse_.load(std::memory_order_acquire); }
  void ClearInUse() { inUse_.store(false, std::memory_order_release); }

 private:
  OndrelTopicFeed* const feed_;
  const StringRef key_;
  const StringRef value_;
  const int64_t timestamp_;
  const bool isProducerExpiryMsg_;
  std::atomic<bool> inUse_{false};
};

}  // namespace vexa::fs
