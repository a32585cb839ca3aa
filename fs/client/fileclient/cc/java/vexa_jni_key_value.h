// Cells of Java puts.
#pragma once

#include <jni.h>

#include <string>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"

namespace vexa::fs {

class Qualifier;
class RowColEncoder;
struct KVFieldsInfo;  // jni_ids.h

// Reads one cell after another, and reuses its memory. For one native call, on its thread.
//
// A Java client keeps a cell in one of two forms: column and value are parts of one array, or
// arrays of their own. Asynchronous puts have the second form, other puts the first; appends may
// mix them.
class VexaJniKeyValue {
 public:
  explicit VexaJniKeyValue(JNIEnv* env) : jniEnv_(env) {}

  // 0; EINVAL for null and for an incomplete cell; or -1, from the encoder, when the cell can't
  // come at this place of the row.
  int Encode(jobject keyValue, PutType type, RowWriter* row);
  // Reads a cell of an append.
  int readKeyValue(jobject keyValue, Qualifier* columns, AppendRequest* values);
  // Gives the Java object the value that the append has made.
  int updateValue(jobject keyValue, const std::string& value);

 private:
  bool HasIds(jobject keyValue);
  int Read(jobject keyValue, bool isSerialized, bool wantsValue);
  bool ReadPart(jobject keyValue, jbyteArray bytes, jfieldID offset, jfieldID length,
                std::string* part);
  int EncodeDelete(jobject keyValue, PutType type, int64_t ts, RowColEncoder* encoder);

  JNIEnv* const jniEnv_;
  const KVFieldsInfo* kvFieldsInfo_ = nullptr;  // set by the first cell
  std::string column_, value_;
};

}  // namespace vexa::fs
