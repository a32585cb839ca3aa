// The objects by which Java sees the attributes of files.
#pragma once

#include <jni.h>

#include <string>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// Builds JNIFileStatus objects in one call of a native. The files of a listing have many texts in
// common, such as their owner: each is made once for as long as it stays the same. Whoever builds
// many deletes the objects' own references.
class FileStatusBuilder {
 public:
  // `authority`: see VexClient::authority, which stands in for an empty one. With `needSlashVexa`
  // paths begin with that of the cluster.
  FileStatusBuilder(JNIEnv* env, VexClient& client, const std::string& authority,
                    bool needSlashVexa);
  ~FileStatusBuilder();
  FileStatusBuilder(const FileStatusBuilder&) = delete;
  FileStatusBuilder& operator=(const FileStatusBuilder&) = delete;

  // `sympath` is where a link leads, or null. Null when the JVM has no memory, or no such class.
  jobject createJNIFileStatus(const VexClntFileAttr& fattr, const std::string& path,
                              const char* sympath);
  // One with what a short listing tells, and the cookie of the entry.
  jobject createJNIFileStatusLite(const VexClntFileAttr& fattr, const std::string& path);

 private:
  struct SharedText {
    uint64_t key = 0;
    jstring text = nullptr;  // null also when the JVM had no memory for it
  };
  // The text for this key, by `make` unless it is the last one's.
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
// 0, or -1 after a trace; the type is 0 then. Names have to be written as those of the types.
int GetCompressionId(JNIEnv* env, jstring name, uint8_t* type);

// Writes the attributes of an open file into an InodeAttributes object, with its handle. Returns
// the file's size, or -1 when the object has other fields.
int64_t GetInodeAttrFieldIDs(JNIEnv* env, jobject iattr, const Inode& inode, jlong filePtr);

}  // namespace vexa::fs
