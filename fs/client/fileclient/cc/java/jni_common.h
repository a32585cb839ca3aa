// What the natives of all Java faces share. They run on the Java caller's thread.
//
// A native throws no exception for a failed operation: it writes the error into an object that the
// caller passes in. A call of the JVM that fails leaves an exception pending, and few other calls
// are allowed until it is cleared; so the functions here clear it, and their result tells of the
// failure.
#pragma once

#include <jni.h>

#include <memory>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class InodeRef;
class JavaFile;
struct TierOpResult;

// Clears the exception that the last call of the JVM threw. False when there was none.
bool ClearException(JNIEnv* env);

// ---- Texts
//
// Names may be any bytes. Those that aren't part of Java's own form of UTF-8 become U+DC80 to
// U+DCFF there, each for itself, and come back as the same bytes.

// Null when the JVM has no memory.
jstring ToJava(JNIEnv* env, const char* text);
// False for null and when the JVM has no memory.
bool FromJava(JNIEnv* env, jstring text, std::string* out);

// ---- Clients

struct JavaClientRelease {
  void operator()(VexClient* client) const;
};
using JavaClient = std::unique_ptr<VexClient, JavaClientRelease>;

// Java holds a client as a number, the same for everyone who has it open. ClientOf keeps the client
// alive while a native runs, as Java may close it meanwhile. Null when it is closed already.
jlong HandOut(JavaClient client);
JavaClient ClientOf(jlong handle);
// Undoes one HandOut.
void CloseClient(jlong handle);

// ---- Errors

// Writes the error's absolute value, the security policy that caused it (0 for none) and, with
// ErrOtherCluster, the rest of the path, which continues in that cluster. When `error` is 0, none
// of these are written. The file's id is written in any case. Null objects and missing fields are
// skipped.
void FillExtendedErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue,
                                   const std::string& trailPath, const Fid* fid,
                                   int securityPolicyId);
inline void FillErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue,
                                  const std::string& trailPath = {}, const Fid* fid = nullptr) {
  FillExtendedErrorAndTrailPath(env, error, errorValue, trailPath, fid, 0);
}

// Writes only the error's absolute value, also when it is 0.
void FillError(JNIEnv* env, int error, jobject errorValue);

// ---- Users and groups

// Makes the calling thread act for the user that the object names, or for the client's own user
// when it is null. Every native that works for a user begins with this. 0; -EACCES when the client
// may not act for the user; -1 when the object doesn't say which user it means. After an error the
// thread keeps the user it had.
int SetThreadUser(JNIEnv* env, VexClient* client, jobject userInfo);
// The same with credentials, which are taken as they are. -1 for null.
int SetThreadUser(VexClient* client, const CredentialsMsg* creds);

jstring GetUserName(JNIEnv* env, uint32_t uid);
jstring GetGroupName(JNIEnv* env, uint32_t gid);
// 0, EINVAL for an unknown name, or -1 when the text can't be read.
int GetUid(JNIEnv* env, jstring user, uint32_t* uid);
int GetGid(JNIEnv* env, jstring group, uint32_t* gid);

// ---- Files

jstring GetTypeName(JNIEnv* env, FileType type);
jstring GetSubTypeName(JNIEnv* env, FileType type, FileSubType subType);

// "/.vexa::fid::2049.16.2" names a file by its id.
bool getFidFromName(std::string_view name, Fid* fid);

// Java holds an open file as a number, another one for each open, until closeFile. The client stays
// alive as long, even if Java closes it first. 0 for a null file.
jlong HandOut(InodeRef file);
// Null when it isn't open. The results keep the file and its client alive, even if another thread
// closes them meanwhile.
std::shared_ptr<JavaFile> FileOf(jlong filePtr);
std::shared_ptr<Inode> InodeOf(std::shared_ptr<JavaFile> file);
inline std::shared_ptr<Inode> InodeOf(jlong filePtr) { return InodeOf(FileOf(filePtr)); }
// Undoes HandOut.
void TakeBack(jlong filePtr);

// An InodeAttributes object for the file, with that number. Null for a null file, and when the JVM
// has no memory; the file isn't left open then.
jobject createInodeAttr(JNIEnv* env, InodeRef file);

// Null when the Java client doesn't know such objects.
jobject createFileTierStatus(JNIEnv* env, const TierOpResult& result);

}  // namespace vexa::fs
