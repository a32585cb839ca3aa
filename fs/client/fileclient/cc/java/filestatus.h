// The objects by which Java sees the attributes of files.
#pragma once

#include <jni.h>

#include <string>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// Builds JNIFileStatus objects within one native call. The files of a listing have many texts in
// common, such as their owner: a Java string is reused until the text changes. Callers that build
// many objects have to delete their references.
class FileStatusBuilder {
 public:
  // An empty `authority` stands for VexClient::authority. With `needSlashVexa` paths begin with the
  // cluster's.
  FileStatusBuilder(JNIEnv* env, VexClient& client, const std::string& authority,
                    bool needSlashVexa);
  ~FileStatusBuilder();
  FileStatusBuilder(const FileStatusBuilder&) = delete;
  FileStatusBuilder& operator=(const FileStatusBuilder&) = delete;

  // `sympath` is where a link leads, or null. Null when the JVM has no memory, or no such class.
  jobject createJNIFileStatus(const VexClntFileAttr& fattr, const std::string& path,
                              const char* sympath);
  // One with the attributes of a short listing, and the entry's cookie.
  jobject createJNIFileStatusLite(const VexClntFileAttr& fattr, const std::string& path);

 private:
  struct SharedText {
    uint64_t key = 0;
    jstring text = nullptr;  // null also when the JVM had no memory for it
  };
  // The text for this key, which `make` makes unless the last key was the same.
  template <typename Make>
  jstring Text(SharedText* shared, uint64_t key, Make make);
  jstring Owner(uint32_t uid);
  jstring Group(uint32_t gid);
  jstring Compression(uint8_t type);

  JNIEnv* const env_;
  const std::string prefix_;
  jstring authority_ = nullptr;
  SharedText owner_, group_, compression_, type_, subType_;
};

jstring GetCompressionName(JNIEnv* env, uint8_t type);
// 0; or -1 after a trace, with type 0, for a name that no type has exactly.
int GetCompressionId(JNIEnv* env, jstring name, uint8_t* type);

// Writes the attributes of an open file into an InodeAttributes object, with its handle. Returns
// the file's size, or -1 when the object lacks a field.
int64_t GetInodeAttrFieldIDs(JNIEnv* env, jobject iattr, const Inode& inode, jlong filePtr);

}  // namespace vexa::fs
