// Puts rows into Java results: the row's bytes as they came, in one array, and where each family
// begins in it.
#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"

namespace vexa::fs {

// A row of a get's reply, without its key. 0; EPROTO when it lies outside the payload; EINVAL for a
// null result; ENOMEM, which leaves the result unchanged.
int extractResult(JNIEnv* env, jobject result, const iovec& payload, const GetResponse_Row& row);

// One result of an array, for the next row of a scan. Its bytes begin with the key.
class VexaJniResult final : public ApiCommonResult {
 public:
  VexaJniResult(JNIEnv* env, jobjectArray results, size_t index)
      : jniEnv_(env), results_(results), index_(index) {}
  int parseScannedRow(const ScannedRow& row, ParsedRow* work, bool isJson) override;

 private:
  JNIEnv* const jniEnv_;
  const jobjectArray results_;
  const size_t index_;
};

}  // namespace vexa::fs
