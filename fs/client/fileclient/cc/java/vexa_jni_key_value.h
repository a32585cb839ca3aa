// Cells of Java puts.
#pragma once

#include <jni.h>

#include <string>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"

namespace vexa::fs {

class Qualifier;
class RowColEncoder;
struct KVFieldsInfo;  // jni_ids.h

// Reads one cell after another, into memory that it uses again. For one native call, on its thread.
//
// A Java client keeps a cell in one of two forms: name and value are parts of one array, or arrays
// of their own. Whose the cell is decides; only appends mix them.
class VexaJniKeyValue {
 public:
  explicit VexaJniKeyValue(JNIEnv* env) : jniEnv_(env) {}

  // 0; EINVAL for null and for a cell that isn't whole; or -1, the encoder's, when it can't stand
  // in this place of the row.
  int Encode(jobject keyValue, PutType type, RowWriter* row);
  // The cell of an append.
  int readKeyValue(jobject keyValue, Qualifier* columns, AppendRequest* values);
  // What the append has made of it.
  int updateValue(jobject keyValue, const std::string& value);

 private:
  bool HasIds(jobject keyValue);
  int Read(jobject keyValue, bool isSerialized, bool wantsValue);
  bool ReadPart(jobject keyValue, jbyteArray bytes, jfieldID offset, jfieldID length,
                std::string* part);
  int EncodeDelete(jobject keyValue, PutType type, int64_t ts, RowColEncoder* encoder);

  JNIEnv* const jniEnv_;
  const KVFieldsInfo* kvFieldsInfo_ = nullptr;  // since the first cell
  std::string column_, value_;
};

}  // namespace vexa::fs
