// Puts, deletes and appends of Java programs.
#pragma once

#include <jni.h>

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/vexa_jni_key_value.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"

namespace vexa::fs {

struct PutFieldsInfo;  // jni_ids.h

// The row is encoded within the native call that brings it, so the program may reuse its arrays and
// buffers at once, and the thread that sends the row needs no Java. The Java object is kept only
// for puts whose result it gets later.
class VexaJniPut final : public ApiCommonPut {
 public:
  // The caller keeps the Java object alive until the native returns, or until KeepObject.
  VexaJniPut(JNIEnv* env, jobject put) : jniEnv_(env), putObj_(put) {}
  ~VexaJniPut() override;

  // Call one of these first: ReadKey for appends, Encode for the others. 0, EINVAL for an
  // incomplete put, E2BIG for a row of 2 GiB, or -1 when its cells don't make a row.
  int Encode(bool isJson);
  int ReadKey();

  // Keeps the Java object, so that setStatus and callBack work on any thread. 0 or ENOMEM.
  int KeepObject();
  bool WantsCallback() const { return IsAsyncPut(type_) || IsBufferedPut(type_); }
  bool IsEmpty() const { return numCells_ == 0 && !IsDelete(type_); }  // such a put isn't sent

  // The encoded families, one after another.
  const std::vector<RowWriter::Family>& families() const { return families_; }
  StringRef bytes() const { return bytes_; }

  StringRef getKey() override { return key_; }
  PutType getType() override { return type_; }
  StringRef getTableUuid() override { return tableUuid_; }
  int64_t getTimeStamp() override { return timestamp_; }
  size_t getNumCells() override { return numCells_; }
  size_t getRowSize() override { return key_.size() + bytes_.size() + families_.size(); }
  int encodeRow(RowWriter* row) override;
  int readKeyValues(RowConstraint* columns, AppendRequest* values) override;
  int processResponse(const AppendResponse& response) override;
  void setStatus(bool executed) override;
  void callBack(int status) override;
  bool shouldBeFreedDuringFlush() override { return true; }

 private:
  int CheckSize();
  int EncodeCells(RowWriter* row);
  int EncodeDocument(RowWriter* row);
  template <typename Begin, typename Take, typename End>
  int ForCells(Begin begin, Take take, End end);

  JNIEnv* const jniEnv_;  // of the native call
  jobject putObj_;
  bool globalRef_ = false;
  const PutFieldsInfo* putFieldsInfo_ = nullptr;

  PutType type_ = TYPE_PUT_ROW;
  std::string key_, tableUuid_;
  int64_t timestamp_ = 0;
  size_t numCells_ = 0;
  std::vector<RowWriter::Family> families_;
  std::string bytes_;
};

// The puts of an array. Those that nobody has taken over are deleted with it.
class VexaJniPuts {
 public:
  VexaJniPuts() = default;
  ~VexaJniPuts();
  VexaJniPuts(const VexaJniPuts&) = delete;
  VexaJniPuts& operator=(const VexaJniPuts&) = delete;

  // Encodes them. `hearsStatus`: setStatus of the first one will be called. Returns what Encode
  // does, and EINVAL for a null put.
  int Read(JNIEnv* env, jobjectArray puts, bool isJson, bool hearsStatus);
  // Whether all puts have this key. A request for one row has only one key, and its tablet would
  // store all puts under it.
  bool AreAllOf(const StringRef& key) const;

  std::vector<ApiCommonPut*> list;  // null: taken over
};

}  // namespace vexa::fs
