// What the natives of all Java faces share. They run on the Java caller's thread.
//
// A native throws no exception for a failed operation: it writes the error into an object that the
// caller passes in. A call of the JVM that fails leaves an exception pending, and the JVM then
// takes few other calls; so the functions here clear it and report the failure by what they return.
#pragma once

#include <jni.h>

#include <memory>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class InodeRef;
struct TierOpResult;

// True when the last call of the JVM threw; the exception is gone then.
bool ClearException(JNIEnv* env);

// ---- Texts

// Null when the JVM has no memory.
jstring ToJava(JNIEnv* env, const char* text);
// False for null and when the JVM has no memory.
bool FromJava(JNIEnv* env, jstring text, std::string* out);

// ---- Clients

struct JavaClientRelease {
  void operator()(VexClient* client) const;
};
using JavaClient = std::unique_ptr<VexClient, JavaClientRelease>;

// Java keeps a client as a number, the same for all who have it open. ClientOf gives a use of it,
// for the time of a native: Java may close it meanwhile, or have closed it. Null when it has gone.
jlong HandOut(JavaClient client);
JavaClient ClientOf(jlong handle);
// One user of the number less.
void CloseClient(jlong handle);

// ---- Errors

// Writes an error (by its absolute value) and the security policy that caused it, or 0; nothing
// when `error` is 0. With ErrOtherCluster also the rest of the path, which goes on there. The id
// of a file is written whatever the error. A null object, and fields that it lacks, are left out.
void FillExtendedErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue,
                                   const std::string& trailPath, const Fid* fid,
                                   int securityPolicyId);
inline void FillErrorAndTrailPath(JNIEnv* env, int error, jobject errorValue,
                                  const std::string& trailPath = {}, const Fid* fid = nullptr) {
  FillExtendedErrorAndTrailPath(env, error, errorValue, trailPath, fid, 0);
}

// The error alone, by its absolute value, whatever it is.
void FillError(JNIEnv* env, int error, jobject errorValue);

// ---- Users and groups

// Makes the calling thread act for the user whom the object names, or for the client's own when it
// is null; every native that works for a user begins with this. 0; -EACCES when the client may not
// act for the user; -1 when the object can't tell whom it means. The thread's user stays then.
int SetThreadUser(JNIEnv* env, VexClient* client, jobject userInfo);
// The same for callers who carry credentials instead, which are taken as they are. -1 for null.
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

// Java keeps an open file as a number, the same for all who have it open, until closeFile. It may
// write by it. The client stays as long, though Java may close it first. 0 for a null file.
jlong HandOut(InodeRef file);
// Null when it isn't open. Another thread may close it meanwhile; then this may be the last use of
// the client.
std::shared_ptr<Inode> InodeOf(jlong filePtr);
// What closing does to the number.
void TakeBack(jlong filePtr);

// An object that says what the file is, and holds that number. Null for a null file, and when the
// JVM has no memory; then the file is no longer open.
jobject createInodeAttr(JNIEnv* env, InodeRef file);

// Null when the Java client doesn't know such objects.
jobject createFileTierStatus(JNIEnv* env, const TierOpResult& result);

}  // namespace vexa::fs
