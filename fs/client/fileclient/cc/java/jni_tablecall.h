// The frame of the natives of com.vexa.fs.jni.VexaTableTools. They get a table as the number that
// opening it has given, and return errors as numbers: those of their own checks in a form that each
// has for itself, others as table_errors.h tells them. One looks like this:
//
//   VEXA_TABLE_NATIVE(jint, AppendRPC)
//   (JNIEnv* env, jclass, jlong, jlong filePtr, jobject putObj, ..., jobject userInfo) {
//     TableCall call(env, "AppendRPC", filePtr);
//     if (!call.OnTable(-EINVAL) || !call.ActFor(userInfo) || call.TakeFlushError(-EIO)) {
//       return call.err();
//     }
//     return call.Run("Append", {}, [&] { return apiCommonAppend(...); });
//   }
#pragma once

#include <jni.h>

#include <memory>
#include <string>

#include "fs/client/fileclient/cc/api_support/table_errors.h"
#include "fs/client/fileclient/cc/java/javafile.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/server/db/stringref.h"

#define VEXA_TABLE_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_VexaTableTools_##name

namespace vexa::fs {

class TableCall {
 public:
  // As NativeCall. Keeps the table open, even if Java closes it meanwhile.
  TableCall(JNIEnv* env, const char* name, jlong filePtr, jobject errorValue = nullptr);

  // Each of these is false when the call can't go on; err() says why.
  //
  // The number has to be an open table's, else the call ends with `refusal`.
  bool OnTable(int refusal);
  bool ActFor(jobject userInfo);

  // True when rows of this user were lost in the background and no call has reported it yet. This
  // one then does, with `failure`.
  bool TakeFlushError(int failure);

  int Fail(int err) { return call_.Fail(TellTableError(err)); }
  int err() const { return call_.err(); }

  // Only after OnTable.
  JavaFile& file() const { return *file_; }
  Inode* inode() const { return inode_.get(); }
  const std::shared_ptr<Inode>& opened() const { return inode_; }
  Table& table() const { return Table::Of(*inode_); }
  bool isJson() const { return table().schema().isJson(); }
  const char* tableName() const { return tableName_->c_str(); }

  // Runs the operation and returns its error. Traces that it took long, and forgets the table's
  // path when the table is gone. `key`: that of the first row, or empty.
  template <typename Op>
  int Run(const char* operation, const StringRef& key, Op op) {
    const bool isTimed = slowOpsTraceThreshold.load(std::memory_order_relaxed) > 0;
    const int64_t beganMs = isTimed ? clk::MonoMs() : 0;
    const int err = ForgetIfStale(op());
    if (isTimed) TraceIfSlow(operation, key, clk::MonoMs() - beganMs);
    return Fail(err);
  }
  int ForgetIfStale(int err);

 private:
  void TraceIfSlow(const char* operation, const StringRef& key, int64_t tookMs);

  JNIEnv* const env_;
  const char* const name_;
  const std::shared_ptr<JavaFile> file_;
  const std::shared_ptr<Inode> inode_;
  const std::shared_ptr<const std::string> tableName_;  // as long as the call, for its traces
  NativeCall call_;
};

}  // namespace vexa::fs
