// Which cells a Java program wants to read, and by which filter.
#pragma once

#include <jni.h>

#include <memory>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// Read once, within the native call: then any thread may send it.
class VexaJniRowConstraint final : public ApiCommonRowConstraint {
 public:
  // For a table of this kind. 0, or EINVAL for null and for an incomplete object.
  int Read(JNIEnv* env, jobject rowConstraint, Table& table, bool setMaxVersions);
  void encodeRowConstraintMsg(RowConstraint* message, bool, bool) override { *message = message_; }

  int numColumns() const;

 private:
  int ReadFamilies(JNIEnv* env, jobject rowConstraint, bool isJson);
  RowConstraint message_;
};

// Reads a field with a serialized filter. `filter` stays null when the field is. EINVAL for bytes
// that aren't a filter.
int jniGetFilterMsg(JNIEnv* env, jobject object, jfieldID field,
                    std::unique_ptr<FilterMsg>* filter);

}  // namespace vexa::fs
