// Natives of com.vexa.security.UnixUserGroupHelper: users and groups of this machine and of the
// default cluster. Users and groups that can't be found cause a java.lang.SecurityException.
#include <jni.h>
#include <unistd.h>

#include "baseutils/src/cc/unix_users.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"

using namespace vexa::fs;

#define USERS_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_security_UnixUserGroupHelper_##name

static void throwSecurityException(JNIEnv* env, const char* message) {
  ThrowJava(env, "java/lang/SecurityException", message);
}

// Whether a look-up succeeds. The cluster is asked through the library, which starts only for users
// and groups that the machine doesn't know.
template <typename LookUp>
static bool Found(LookUp lookUp) {
  {
    MachineUsersOnly here;
    if (lookUp() == 0) return true;
  }
  return init({}) == 0 && lookUp() == 0;
}

// False after an exception. `uid` and `gid` may be null.
static bool GetUser(JNIEnv* env, jstring user, std::string* name, uint32_t* uid, uint32_t* gid) {
  if (!FromJava(env, user, name)) {
    throwSecurityException(env, "Missing username");
  } else if (!Found([&] { return getUserIdInternal(name->c_str(), uid, gid); })) {
    throwSecurityException(env, "Unknown username");
  } else {
    return true;
  }
  return false;
}

USERS_NATIVE(jstring, getLoggedinUsername)(JNIEnv* env, jclass) {
  const uid_t uid = getuid();
  UnixUser user;
  const bool known = FindUnixUser(uid, &user) == 0;
  return ToJava(env, known ? user.name.c_str() : std::to_string(uid).c_str());
}

USERS_NATIVE(jint, getUserId)(JNIEnv* env, jclass, jstring user) {
  std::string name;
  uint32_t uid;
  return GetUser(env, user, &name, &uid, nullptr) ? static_cast<jint>(uid) : -1;
}

USERS_NATIVE(void, setUID)(JNIEnv* env, jclass, jstring user) {
  std::string name;
  uint32_t uid;
  if (GetUser(env, user, &name, &uid, nullptr) && setuid(uid) != 0) {
    throwSecurityException(env, "Cannot setuid for the process");
  }
}

USERS_NATIVE(jintArray, getGroups)(JNIEnv* env, jclass, jstring userName) {
  UnixUser user;
  std::vector<uint32_t> gids;
  if (!GetUser(env, userName, &user.name, nullptr, &user.gid)) return nullptr;
  if (GetUnixGroups(user, &gids) != 0) {
    throwSecurityException(env, "Unknown username");
    return nullptr;
  }
  return ToJavaInts(env, gids);
}

USERS_NATIVE(jstring, getUsername)(JNIEnv* env, jclass, jint uid) {
  std::string name;
  if (Found([&] { return getUsernameInternal(static_cast<uint32_t>(uid), &name); })) {
    return ToJava(env, name.c_str());
  }
  throwSecurityException(env, "Unknown uid");
  return nullptr;
}

USERS_NATIVE(jint, getGroupId)(JNIEnv* env, jclass, jstring group) {
  std::string name;
  uint32_t gid;
  if (!FromJava(env, group, &name)) {
    throwSecurityException(env, group ? "Missing groupname" : "Missing group name");
  } else if (!Found([&] { return getGroupIdInternal(name.c_str(), &gid); })) {
    throwSecurityException(env, "Unknown groupname");
  } else {
    return static_cast<jint>(gid);
  }
  return -1;
}

USERS_NATIVE(jstring, getGroupname)(JNIEnv* env, jclass, jint gid) {
  std::string name;
  if (Found([&] { return getGroupnameInternal(static_cast<uint32_t>(gid), &name); })) {
    return ToJava(env, name.c_str());
  }
  throwSecurityException(env, "Unknown gid");
  return nullptr;
}

USERS_NATIVE(jobjectArray, getGroupInfo)(JNIEnv* env, jclass, jstring groupName) {
  std::string name;
  UnixGroup group;
  if (!FromJava(env, groupName, &name)) {
    throwSecurityException(env, groupName ? "Missing groupname" : "Missing group name");
    return nullptr;
  }
  if (FindUnixGroup(name.c_str(), &group) != 0) {
    throwSecurityException(env, "Unknown groupname");
    return nullptr;
  }
  if (group.members.empty()) return nullptr;
  const jclass text = env->FindClass("java/lang/String");
  const jobjectArray members =
      text ? env->NewObjectArray(static_cast<jsize>(group.members.size()), text, nullptr) : nullptr;
  for (size_t i = 0; members && i < group.members.size(); ++i) {
    const jstring member = ToJava(env, group.members[i].c_str());
    env->SetObjectArrayElement(members, static_cast<jsize>(i), member);
    env->DeleteLocalRef(member);
  }
  return members;
}
