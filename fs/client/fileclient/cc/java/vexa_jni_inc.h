// Increments of Java programs, and what they learn of conditional updates.
#pragma once

#include <jni.h>

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/vexa_jni_row_constraint.h"

namespace vexa::fs {

struct IncFieldsInfo;           // jni_ids.h
struct UpdateAndGetFieldsInfo;  // the same

// Both are for one native call, on its thread; the caller keeps the Java object meanwhile.

class VexaJniIncrement final : public ApiCommonIncrement {
 public:
  // 0, or EINVAL for null and for an incomplete increment.
  int Read(JNIEnv* env, jobject increment, Table& table);

  StringRef getKey() override { return key_; }
  void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) override;
  void encodeIncDeltas(IncrementRequest* request) override;
  // The object gets the new values of all columns, even when some have failed.
  int processResponse(const IncrementResponse& response) override;

 private:
  JNIEnv* jniEnv_ = nullptr;
  jobject incObj_ = nullptr;
  const IncFieldsInfo* incFieldsInfo_ = nullptr;
  std::string key_;
  VexaJniRowConstraint rowConstraint_;
  std::vector<uint64_t> deltas_;  // of the columns, in order
};

class VexaJniUpdateAndGet final : public ApiCommonUpdateAndGet {
 public:
  VexaJniUpdateAndGet(JNIEnv* env, jobject updateAndGet);
  bool ok() const { return uagFieldsInfo_ != nullptr; }  // else it may not be used

  void setStatus(int err) override;
  void setConditionSuccess(bool held) override;
  void processResponse(const UpdateAndGetResponse& response) override;

 private:
  JNIEnv* const jniEnv_;
  const jobject uagObj_;
  const UpdateAndGetFieldsInfo* const uagFieldsInfo_;
};

}  // namespace vexa::fs
