/*
 * Converts between what Java holds and what the client library works with: texts, numbers for
 * clients and files, error objects, users and type names. A client's number stands for one use of
 * the client per open, counted in `opens`; a file's number stands for a JavaFile in the table of
 * JavaHandles. Natives turn a number into a reference of their own with ClientOf, FileOf or
 * InodeOf, and so can go on when Java closes it on another thread. Failures of the JVM are cleared
 * here and show up as null or false.
 */
#include "fs/client/fileclient/cc/java/jni_common.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <unordered_map>
#include <utility>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/javafile.h"
#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/vexa_jni_user_info.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/mutex.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

bool ClearException(JNIEnv* env) {
  if (!env->ExceptionCheck()) return false;
  env->ExceptionClear();
  return true;
}

// ---- Texts

using Bytes = const unsigned char*;

// The length of the character that begins there, in Java's UTF-8. 0 when none does.
static size_t CharLength(Bytes at) {
  // The final zero of a text doesn't go on, so a character that is cut off there is refused before
  // anything behind it is read.
  const auto goesOn = [at](size_t i) { return (at[i] & 0xC0) == 0x80; };
  if (at[0] < 0x80) return 1;
  // C0 80 is Java's form of U+0000. Other characters that begin with C0 or C1 would be overlong
  // forms of ASCII, and 80 to BF can't begin one.
  if (at[0] < 0xE0) return (at[0] >= 0xC2 || (at[0] == 0xC0 && at[1] == 0x80)) && goesOn(1) ? 2 : 0;
  // Java's form has no characters of four bytes, so an emoji in standard UTF-8, such as F0 9F 98
  // 80, counts as four single bytes.
  return at[0] < 0xF0 && goesOn(1) && goesOn(2) && (at[0] > 0xE0 || at[1] >= 0xA0) ? 3 : 0;
}

// There, emoji and all else above U+FFFF are two halves of three bytes each. Some second halves
// stand for a byte when they are alone.
static bool IsFirstHalf(Bytes at) { return at[0] == 0xED && (at[1] & 0xF0) == 0xA0; }
static bool IsSecondHalf(Bytes at) { return at[0] == 0xED && (at[1] & 0xF0) == 0xB0; }
// ED B2 80 to ED B3 BF are U+DC80 to U+DCFF, one for each byte from 80 to FF.
static bool StandsForByte(Bytes at) { return at[0] == 0xED && (at[1] & 0xFE) == 0xB2; }

// How many bytes are the same in Java's text and in ours. 0 when the next one isn't.
static size_t SameLength(Bytes at) {
  const size_t length = CharLength(at);
  // If a name held the bytes ED B2 80 and they were passed on unchanged, they would come back as
  // the single byte 80. So each of the three is converted for itself.
  if (!length || StandsForByte(at)) return 0;
  if (!IsFirstHalf(at)) return length;
  // A first half at the end of the text stays as it is: the final zero counts as a character of
  // length 1 that is no half.
  const size_t next = CharLength(at + length);
  if (next && IsSecondHalf(at + length)) return length + next;
  // If something that stands for a byte came next, the two would make a pair.
  return next && !IsFirstHalf(at + length) ? length : 0;
}

static std::string WithCharsForBytes(const char* text) {
  std::string result;
  for (auto at = reinterpret_cast<Bytes>(text); *at;) {
    if (const size_t length = SameLength(at)) {
      result.append(reinterpret_cast<const char*>(at), length);
      at += length;
    } else {
      // Only bytes from 80 up get here. E9, for example, becomes ED B3 A9, which is U+DCE9: its
      // top two bits go into the second byte, the other six into the third. RestoreBytes puts them
      // together again.
      result +=
          {'\xED', static_cast<char>(0xB0 | *at >> 6), static_cast<char>(0x80 | (*at & 0x3F))};
      ++at;
    }
  }
  return result;
}

static void RestoreBytes(std::string* text) {
  // This works in place. No step writes more bytes than it reads, so `to` never passes `at`, and
  // SameLength still sees the text as it came from Java.
  char* to = text->data();
  for (auto at = reinterpret_cast<Bytes>(text->data()); *at;) {
    if (const size_t length = SameLength(at)) {
      to = std::copy_n(at, length, to);
      at += length;
    } else if (StandsForByte(at)) {
      *to++ = static_cast<char>(at[1] << 6 | (at[2] & 0x3F));
      at += 3;
    } else {
      *to++ = static_cast<char>(*at++);
    }
  }
  text->resize(static_cast<size_t>(to - text->data()));
}

jstring ToJava(JNIEnv* env, const char* text) {
  auto at = reinterpret_cast<Bytes>(text);
  while (*at && *at < 0x80) ++at;
  // NewStringUTF needs valid text in Java's form. Plain ASCII is that already and goes without a
  // copy.
  const jstring result = env->NewStringUTF(*at ? WithCharsForBytes(text).c_str() : text);
  return ClearException(env) ? nullptr : result;
}

bool FromJava(JNIEnv* env, jstring text, std::string* out) {
  if (!text) return false;
  const char* chars = env->GetStringUTFChars(text, nullptr);
  // ClearException has to run first, even when `chars` is null, or the exception would stay
  // pending.
  if (ClearException(env) || !chars) return false;
  *out = chars;
  env->ReleaseStringUTFChars(text, chars);
  if (out->find('\xED') != out->npos) RestoreBytes(out);
  return true;
}

void JavaClientRelease::operator()(VexClient* client) const {
  // Read before the release, as the client may be gone after it.
  const bool isForStores = client->options().isKvStoreClient;
  ReleaseClient(client, isForStores ? WhenUnused::kPurge : WhenUnused::kKeepShared);
}

// How often Java has each client open, so that one close too many can't take it away from a running
// native.
static Mutex& opensMutex = *new Mutex;
// The table and its mutex are never destroyed, so threads that still run while the process exits
// can use them.
static auto& opens VEXA_GUARDED_BY(opensMutex) = *new std::unordered_map<jlong, int>;

jlong HandOut(JavaClient client) {
  if (!client) return 0;
  // release() gives up the pointer without ending its use of the client. From here on, the count
  // in `opens` stands for that use, and CloseClient ends it.
  const auto handle = static_cast<jlong>(NumberOfClient(client.release()));
  MutexLock lock(opensMutex);
  ++opens[handle];
  return handle;
}

JavaClient ClientOf(jlong handle) {
  return JavaClient(RetainClient(static_cast<uint64_t>(handle)));
}

void CloseClient(jlong handle) {
  // This use keeps the client alive until the function ends. It is declared before the lock, so it
  // is released after the unlock on every way out.
  const JavaClient client = ClientOf(handle);
  MutexLock lock(opensMutex);
  const auto open = opens.find(handle);
  // After two opens, the first close leaves 1 and the second erases the entry. A third ends here
  // and releases nothing but its own use.
  if (open == opens.end()) return;
  if (--open->second == 0) opens.erase(open);
  lock.Unlock();
  JavaClient(client.get()).reset();  // the use that HandOut took over
}

static void SetText(JNIEnv* env, jobject object, jfieldID field, const std::string& text) {
  if (!field) return;
  const jstring value = ToJava(env, text.c_str());
  // The field keeps its old value when the JVM can't make the string.
  if (!value) return;
  env->SetObjectField(object, field, value);
  env->DeleteLocalRef(value);
}

void FillError(JNIEnv* env, int error, jobject errorValue) {
  const ErrorValueFieldsInfo* ids = ErrorValueFieldsInfo::GetInfo(env, errorValue);
  // Errors come with either sign: -EACCES and EACCES are the same to Java.
  if (ids && ids->FID_errorVal) env->SetIntField(errorValue, ids->FID_errorVal, std::abs(error));
}

void FillExtendedErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue,
                                   const std::string& trailPath, const Fid* fid,
                                   int securityPolicyId) {
  const ErrorValueFieldsInfo* ids = ErrorValueFieldsInfo::GetInfo(env, errorValue);
  if (!ids) return;
  if (error) {
    FillError(env, error, errorValue);
    if (ids->FID_securityPolicyId) {
      env->SetIntField(errorValue, ids->FID_securityPolicyId, securityPolicyId);
    }
    // The sign is dropped here too, so that a negative ErrOtherCluster also brings its path along.
    if (std::abs(error) == ErrOtherCluster && !trailPath.empty()) {
      SetText(env, errorValue, ids->FID_errorValTrailPath, trailPath);
    }
  }
  if (fid) SetText(env, errorValue, ids->FID_errorValFidStr, fid->ToString());
}

int SetThreadUser(JNIEnv* env, VexClient* client, jobject userInfo) {
  if (!userInfo) return apiCommonSetThreadUser(client, nullptr);
  VexaJniUserInfo user(env, userInfo);
  if (user.ok()) return -apiCommonSetThreadUser(client, &user);
  TRACE(JniCommon, ERROR, "SetThreadUser: Unable to decode VexaUserInfo class");
  return -1;
}

int SetThreadUser(VexClient*, const CredentialsMsg* creds) {
  if (!creds) {
    TRACE(JniCommon, ERROR, "SetThreadUser: usrCreds is NULL");
    return -1;
  }
  auto user = std::make_shared<Identity>();
  user->uid = creds->uid();
  // The ids are copied, so the message needn't outlive the call.
  user->gids.assign(creds->gids().begin(), creds->gids().end());
  SetThreadUser(std::move(user));
  return 0;
}

jstring GetUserName(JNIEnv* env, uint32_t uid) {
  return ToJava(env, apiCommonGetUserName(uid).c_str());
}

jstring GetGroupName(JNIEnv* env, uint32_t gid) {
  return ToJava(env, apiCommonGetGroupName(gid).c_str());
}

int GetUid(JNIEnv* env, jstring user, uint32_t* uid) {
  std::string name;
  if (FromJava(env, user, &name)) return GetUid(name.c_str(), uid);
  TRACE(JniCommon, ERROR, "GetUid failed, could not get username from java string");
  return -1;
}

int GetGid(JNIEnv* env, jstring group, uint32_t* gid) {
  std::string name;
  if (FromJava(env, group, &name)) return GetGid(name.c_str(), gid);
  TRACE(JniCommon, ERROR, "GetGid failed, could not get groupname from java string");
  return -1;
}

// Java compares these names: they aren't always spelt as in the messages, and types and subtypes
// that Java doesn't know get the name of the invalid one.
static const char* TypeName(FileType type) {
  switch (type) {
    case FTRegular:
      return "FTRegular";
    case FTDirectory:
      return "FTDirectory";
    case FTSymlink:
      return "FTSymLink";
    case FTVolLink:
      return "FTVolLink";
    case FTKvstore:
      return "FTKvStore";
    case FTDevice:
      return "FTDevice";
    default:
      return "FTInval";
  }
}

static const char* SubTypeName(FileType type, FileSubType subType) {
  static constexpr const char* kRegular[] = {"FSTRegBucket", "FSTRegCF", "FSTRegKeyMap"};
  static constexpr const char* kDirectory[] = {"FSTDirS3Bucket"};
  static constexpr const char* kKvStore[] = {
      "FSTKvTable",    "FSTKvTabletMap",  "FSTKvSchema", "FSTKvTablet",      "FSTKvSegMap",
      "FSTKvSpillMap", "FSTKvTableStats", "FSTKvXattr",  "FSTKvCopyCursors", "FSTKvIndexTable"};
  static constexpr const char* kDevice[] = {"FSTDevPipe", "FSTDevSocket", "FSTDevBlock",
                                            "FSTDevChar"};
  const auto pick = [&](const auto& names) {
    // Subtypes count from 1 in the order of these lists, so a new name must not shift the others.
    // For a regular file, 2 gives index 1, "FSTRegCF". 0 wraps round to the largest size_t and,
    // like 4, is beyond the list.
    const size_t index = static_cast<size_t>(subType) - 1;
    return index < std::size(names) ? names[index] : "FSTInval";
  };
  switch (type) {
    case FTRegular:
      return pick(kRegular);
    case FTDirectory:
      return pick(kDirectory);
    case FTKvstore:
      return pick(kKvStore);
    case FTDevice:
      return pick(kDevice);
    default:
      return "FSTInval";
  }
}

jstring GetTypeName(JNIEnv* env, FileType type) { return ToJava(env, TypeName(type)); }

jstring GetSubTypeName(JNIEnv* env, FileType type, FileSubType subType) {
  return ToJava(env, SubTypeName(type, subType));
}

bool getFidFromName(std::string_view name, Fid* fid) {
  constexpr std::string_view kPrefix = "/.vexa::fid::";
  if (!name.starts_with(kPrefix)) return false;
  const char* at = name.data() + kPrefix.size();
  const char* const end = name.data() + name.size();
  // Parsed into a local, so that *fid keeps its value when a later number turns out to be bad.
  Fid found;
  for (uint32_t* number : {&found.cid, &found.cinum, &found.uniq}) {
    // The second and third numbers need a dot before them; the end is checked before the dot is
    // read.
    if (number != &found.cid && (at == end || *at++ != '.')) return false;
    // Fails without a digit, as for a sign or a space, and for numbers above 4294967295.
    const auto [next, err] = std::from_chars(at, end, *number);
    if (err != std::errc()) return false;
    at = next;
  }
  *fid = found;
  return true;
}

jlong HandOut(InodeRef file) {
  if (!file) return 0;
  // Each open file has its own use of the client, apart from those in `opens`. It is taken while
  // `file` is still set, as the next line moves it away.
  RetainClient(file->client());
  return JavaHandles<JavaFile>::All().Add(std::make_shared<JavaFile>(std::move(file)));
}

std::shared_ptr<JavaFile> FileOf(jlong filePtr) {
  return JavaHandles<JavaFile>::All().Find(filePtr);
}

std::shared_ptr<Inode> InodeOf(std::shared_ptr<JavaFile> file) {
  Inode* const inode = file ? file->inode() : nullptr;
  // The result points to the inode but shares ownership of the JavaFile, so holding it keeps the
  // whole open file alive.
  return {std::move(file), inode};
}

void TakeBack(jlong filePtr) {
  // Found before it is removed, so there is still a reference to call Close on. When two threads
  // close the same number, Close is left to the one whose Remove succeeds.
  const std::shared_ptr<JavaFile> file = FileOf(filePtr);
  if (JavaHandles<JavaFile>::All().Remove(filePtr)) file->Close();
}

jobject createInodeAttr(JNIEnv* env, InodeRef file) {
  const JavaClasses* classes = JavaClasses::Get();
  if (!classes || !file) return nullptr;
  if (!classes->inodeAttrCtor) {
    TRACE(JniCommon, ERROR, "Could not find InodeAttribute constructor");
    return nullptr;
  }
  const Fid& fid = file->primaryFid();
  // Copied before HandOut, which leaves `file` empty.
  const VexClntFileAttr attr = file->fattr();
  const jlong handle = HandOut(std::move(file));
  // Java has no unsigned int, so an id of 4294967295 arrives as -1; MakeFid turns it back.
  const jobject result = env->NewObject(
      classes->inodeAttrClass, classes->inodeAttrCtor, static_cast<jint>(fid.cid),
      static_cast<jint>(fid.cinum), static_cast<jint>(fid.uniq), static_cast<jlong>(attr.fileSize),
      static_cast<jlong>(attr.chunkSize), static_cast<jboolean>(attr.canCompress), handle);
  if (!ClearException(env) && result) return result;
  // Java never got the number and couldn't close the file itself.
  TakeBack(handle);
  return nullptr;
}

jobject createFileTierStatus(JNIEnv* env, const TierOpResult& result) {
  const JavaClasses* classes = JavaClasses::Get();
  if (!classes || !classes->fileTierStatusClass) return nullptr;
  if (!classes->fileTierStatusCtor) {
    TRACE(JniCommon, ERROR, "Could not find FileTierStatus constructor");
    return nullptr;
  }
  // Java sees null for an empty text, and also when the JVM can't make the string. ToJava has
  // cleared the exception by then, so NewObject may still be called.
  const auto textOrNull = [env](const std::string& text) {
    return text.empty() ? nullptr : ToJava(env, text.c_str());
  };
  const jobject status = env->NewObject(
      classes->fileTierStatusClass, classes->fileTierStatusCtor, static_cast<jint>(result.status),
      textOrNull(result.gateway), static_cast<jlong>(result.job.shaHigh),
      static_cast<jlong>(result.job.shaLow), static_cast<jlong>(result.job.uniq),
      textOrNull(result.message), jint{result.completedFids}, jint{result.failedFids},
      jint{result.totalFids}, jint{result.opcode});
  return ClearException(env) ? nullptr : status;
}

}  // namespace vexa::fs
