// Reads of Java programs: single rows and ranges.
#pragma once

#include <jni.h>

#include <memory>
#include <string>

#include "fs/client/fileclient/cc/java/vexa_jni_row_constraint.h"

namespace vexa::fs {

struct GetFieldsInfo;  // jni_ids.h

// Read takes from the Java object what to read. The row goes into that object once all rows have
// arrived, on the thread of the native call.
class VexaJniGet final : public ApiCommonGet {
 public:
  // One get of an array. It holds no reference to the object, as arrays may be long.
  VexaJniGet(JNIEnv* env, jobjectArray gets, size_t index)
      : jniEnv_(env), gets_(gets), index_(index) {}
  ~VexaJniGet() override;

  // 0, or EINVAL for an incomplete get.
  int Read(Table& table);

  StringRef getKey() override { return key_; }
  ApiCommonRowConstraint* getRowConstraint() override { return &rowConstraint_; }
  const FilterMsg* getFilterMsg() override { return filter_.get(); }
  int setResult(const iovec& payload, const GetResponse_Row& row, bool isJson, uint64_t schemaVn,
                Arena* arena, ParsedRow* work) override;
  void setAllocator(Arena* head) override;
  Arena* getAllocator() override;

 private:
  JNIEnv* const jniEnv_;
  const jobjectArray gets_;
  const size_t index_;
  const GetFieldsInfo* getFieldsInfo_ = nullptr;

  std::string key_;
  VexaJniRowConstraint rowConstraint_;
  std::unique_ptr<FilterMsg> filter_;  // null: none
};

class VexaJniScan final : public ApiCommonScan {
 public:
  ~VexaJniScan() override;

  // 0, or EINVAL for null and for an incomplete scan.
  int Read(JNIEnv* env, jobject scan, Table& table);

  StringRef getStartKey() override { return startRow_; }
  StringRef getStopKey() override { return stopRow_; }
  ApiCommonRowConstraint* getRowConstraint() override { return &rowConstraint_; }
  const FilterMsg* getFilterMsg() override { return filter_.get(); }
  bool getShouldFlush() override { return shouldFlush_; }
  bool getShouldDecompress() override { return shouldDecompress_; }

 private:
  std::string startRow_, stopRow_;
  VexaJniRowConstraint rowConstraint_;
  std::unique_ptr<FilterMsg> filter_;  // null: none
  bool shouldFlush_ = true;
  bool shouldDecompress_ = false;
};

}  // namespace vexa::fs
