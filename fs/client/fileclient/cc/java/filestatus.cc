#include "fs/client/fileclient/cc/java/filestatus.h"

#include <cstdio>
#include <cstring>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/common/compressor.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

FileStatusBuilder::FileStatusBuilder(JNIEnv* env, VexClient& client, const std::string& authority,
                                     bool needSlashVexa)
    : env_(env), prefix_(needSlashVexa ? client.clusterPath() + '/' : "") {
  const std::string text = authority.empty() ? client.authority() : authority;
  if (!text.empty()) authority_ = ToJava(env, text.c_str());
}

FileStatusBuilder::~FileStatusBuilder() {
  for (const jstring text :
       {authority_, owner_.text, group_.text, compression_.text, type_.text, subType_.text}) {
    if (text) env_->DeleteLocalRef(text);
  }
}

template <typename Make>
jstring FileStatusBuilder::Text(SharedText* shared, uint64_t key, Make make) {
  if (shared->text && shared->key == key) return shared->text;
  if (shared->text) env_->DeleteLocalRef(shared->text);
  *shared = {.key = key, .text = make()};
  return shared->text;
}

// When the name can't be found, the file is shown without it.
jstring FileStatusBuilder::Owner(uint32_t uid) {
  const jstring name = Text(&owner_, uid, [&] { return GetUserName(env_, uid); });
  if (!name) {
    TRACE(JniCommon, ERROR, "createJNIFileStatus failed, could not get uidstr for uid %u", uid);
  }
  return name;
}

jstring FileStatusBuilder::Group(uint32_t gid) {
  const jstring name = Text(&group_, gid, [&] { return GetGroupName(env_, gid); });
  if (!name) {
    TRACE(JniCommon, ERROR, "createJNIFileStatus failed, could not get gidstr for gid %u", gid);
  }
  return name;
}

jstring FileStatusBuilder::Compression(uint8_t type) {
  const jstring name = Text(&compression_, type, [&] { return GetCompressionName(env_, type); });
  if (!name) {
    TRACE(JniCommon, ERROR,
          "createJNIFileStatus failed, could not get comrpessionTypeStr for compressionType %u",
          type);
  }
  return name;
}

jobject FileStatusBuilder::createJNIFileStatus(const VexClntFileAttr& fattr,
                                               const std::string& path, const char* sympath) {
  const JavaClasses* const classes = JavaClasses::Get();
  if (!classes || !classes->JNIFileStatusCtor) {
    TRACE(JniCommon, ERROR, "Could not find JNIFileStatus constructor");
    fputs("Could not find JNIFileStatus constructor\n", stderr);
    return nullptr;
  }
  const jstring type =
      Text(&type_, fattr.fileType, [&] { return GetTypeName(env_, fattr.fileType); });
  const uint64_t both = uint64_t{static_cast<uint32_t>(fattr.fileType)} << 32 |
                        static_cast<uint32_t>(fattr.filesubType);
  const jstring subType = Text(
      &subType_, both, [&] { return GetSubTypeName(env_, fattr.fileType, fattr.filesubType); });

  const VexClntVolAttr* const volume = fattr.volAttr.get();
  const Fid link = volume ? volume->link : Fid();
  const jstring own[] = {ToJava(env_, (prefix_ + path).c_str()),
                         sympath ? ToJava(env_, sympath) : nullptr,
                         volume ? ToJava(env_, volume->volName.c_str()) : nullptr};
  const auto flag = [](bool set) { return static_cast<jboolean>(set); };
  const auto number = [](auto value) { return static_cast<jint>(value); };
  const auto large = [](uint64_t value) { return static_cast<jlong>(value); };
  // Java has 16 bits for the copies and the mode.
  jobject status = nullptr;
  if (own[0]) {
    status = env_->NewObject(
        classes->JNIFileStatusClass, classes->JNIFileStatusCtor, large(fattr.fileSize),
        flag(fattr.isDirectory()), flag(fattr.isTable()), flag(fattr.isRegular()),
        number(static_cast<int16_t>(fattr.replication)), large(fattr.chunkSize), large(fattr.mtime),
        large(fattr.atime), static_cast<jshort>(fattr.mode), Owner(fattr.uid), Group(fattr.gid),
        authority_, own[1], own[0], flag(fattr.canCompress), Compression(fattr.compressorType),
        flag(fattr.hasAce), number(fattr.fid.cid), number(fattr.fid.cinum), number(fattr.fid.uniq),
        own[2], number(link.cid), number(link.cinum), number(link.uniq),
        number(volume ? volume->volLinkAttrType : VolLinkAttributeType()),
        flag(fattr.wireSecurityEnabled), flag(fattr.audit), number(fattr.nlink), type, subType,
        number(fattr.parentFid.cid), number(fattr.parentFid.cinum), number(fattr.parentFid.uniq),
        number(fattr.major), number(fattr.minor), large(fattr.nblocks), large(fattr.ctime),
        jlong{0}, flag(fattr.diskFlushEnabled));
  }
  const bool failed = ClearException(env_);
  for (const jstring text : own) {
    if (text) env_->DeleteLocalRef(text);
  }
  return failed ? nullptr : status;
}

jobject FileStatusBuilder::createJNIFileStatusLite(const VexClntFileAttr& fattr,
                                                   const std::string& path) {
  const JavaClasses* const classes = JavaClasses::Get();
  if (!classes || !classes->JNIFileStatusCtor2) {
    TRACE(JniCommon, ERROR, "Could not find JNIFileStatus constructor");
    fputs("Could not find JNIFileStatus constructor\n", stderr);
    return nullptr;
  }
  const jstring type =
      Text(&type_, fattr.fileType, [&] { return GetTypeName(env_, fattr.fileType); });
  const jstring name = ToJava(env_, (prefix_ + path).c_str());
  if (!name) return nullptr;
  const jobject status = env_->NewObject(
      classes->JNIFileStatusClass, classes->JNIFileStatusCtor2, static_cast<jint>(fattr.fid.cid),
      static_cast<jint>(fattr.fid.cinum), static_cast<jint>(fattr.fid.uniq), name, type,
      static_cast<jboolean>(fattr.isDirectory()), static_cast<jboolean>(fattr.isRegular()),
      static_cast<jlong>(fattr.mtime), static_cast<jlong>(fattr.ctime),
      static_cast<jlong>(fattr.offset), authority_);
  const bool failed = ClearException(env_);
  env_->DeleteLocalRef(name);
  return failed ? nullptr : status;
}

// ---- Compression

jstring GetCompressionName(JNIEnv* env, uint8_t type) { return ToJava(env, CompressionName(type)); }

int GetCompressionId(JNIEnv* env, jstring name, uint8_t* type) {
  *type = 0;
  std::string text;
  if (!FromJava(env, name, &text)) {
    TRACE(JniCommon, ERROR, "GetCompressionId failed, could not get name from java string ");
    return -1;
  }
  for (uint8_t known = 0; known <= CompressionType::MaxVal; ++known) {
    if (text != CompressionName(known)) continue;
    *type = known;
    return 0;
  }
  TRACE(JniCommon, ERROR, "get compressorType failed, invalid compression type");
  return -1;
}

// ---- Open files

int64_t GetInodeAttrFieldIDs(JNIEnv* env, jobject iattr, const Inode& inode, jlong filePtr) {
  const InodeAttrFieldsInfo* const ids = InodeAttrFieldsInfo::GetInfo(env, iattr);
  if (!ids) return -1;
  const Fid& fid = inode.primaryFid();
  const VexClntFileAttr attr = inode.fattr();
  env->SetIntField(iattr, ids->FID_cid, static_cast<jint>(fid.cid));
  env->SetIntField(iattr, ids->FID_cinum, static_cast<jint>(fid.cinum));
  env->SetIntField(iattr, ids->FID_uniq, static_cast<jint>(fid.uniq));
  env->SetLongField(iattr, ids->FID_filesize, static_cast<jlong>(attr.fileSize));
  env->SetLongField(iattr, ids->FID_chunksize, static_cast<jlong>(attr.chunkSize));
  env->SetBooleanField(iattr, ids->FID_compress, attr.canCompress);
  env->SetLongField(iattr, ids->FID_filePtr, filePtr);
  return static_cast<int64_t>(attr.fileSize);
}

}  // namespace vexa::fs
