// Natives of com.vexa.fs.jni.VexaClient for security policies: those of files, and what their names
// and numbers are.
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/tree_policies.h"
#include "fs/client/fileclient/cc/names/policies.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// ---- Of files, and of all below a directory ----------------------------------------------------
// These return their error.

static jint Change(JNIEnv* env, const char* name, PolicyChange change, jlong handle, jstring jpath,
                   jintArray jsecuritypolicyids, jboolean recursive, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, name, path.get());
  PolicyIds ids;
  // Checked by hand instead of with Accept, since the messages carry the name of the native that
  // shares this body.
  if (!path) {
    TRACE(JniCommon, ERROR, "%s failed: Could not get path", name);
    return call.Fail(EINVAL);
  }
  if (path.str().empty()) {
    TRACE(JniCommon, ERROR, "%s failed, invalid path, path length of 0", name);
    return call.Fail(EINVAL);
  }
  // An empty list has a meaning only for kSet, where it clears the policies. Adding or removing
  // nothing is refused with EINVAL.
  if (!FromJava(env, jsecuritypolicyids, &ids) || (ids.empty() && change != PolicyChange::kSet)) {
    TRACE(JniCommon, ERROR, "%s, no input policy ids given", name);
    return call.Fail(EINVAL);
  }
  if (!call.ActFor(handle, userInfo)) return call.err();
  // The ids are moved into the change, so they must not be read after this line.
  const int err = ChangePolicies(&call.client(), path.str(), change, std::move(ids), recursive);
  if (err) {
    TraceLongLine(FailureLevel(err), "%s failed for dir %s, error = %s(%d)", name, path.get(),
                  STRERROR(err), err);
  }
  // Also reached without an error; Fail then hands back 0, which is the native's success value.
  return call.Fail(err);
}

// At least one id is needed; the new ones join the policies that are already there.
VEXA_CLIENT_NATIVE(jint, addsecuritypolicies)
(JNIEnv* env, jobject, jlong handle, jstring path, jintArray ids, jboolean recursive,
 jobject userInfo) {
  return Change(env, "addsecuritypolicies", PolicyChange::kAdd, handle, path, ids, recursive,
                userInfo);
}

// An empty list of ids removes all policies.
VEXA_CLIENT_NATIVE(jint, setsecuritypolicies)
(JNIEnv* env, jobject, jlong handle, jstring path, jintArray ids, jboolean recursive,
 jobject userInfo) {
  return Change(env, "setsecuritypolicies", PolicyChange::kSet, handle, path, ids, recursive,
                userInfo);
}

// Takes away just the given ids, of which there has to be at least one. To drop all policies,
// setsecuritypolicies is called with an empty list.
VEXA_CLIENT_NATIVE(jint, removesecuritypolicies)
(JNIEnv* env, jobject, jlong handle, jstring path, jintArray ids, jboolean recursive,
 jobject userInfo) {
  return Change(env, "removesecuritypolicies", PolicyChange::kRemove, handle, path, ids, recursive,
                userInfo);
}

// Java gets only the error code from this call; the policies themselves are put out by
// PrintPolicies and not returned.
VEXA_CLIENT_NATIVE(jint, printsecuritypolicies)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jboolean recursive, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "printsecuritypolicies", path.get());
  if (!call.Accept(path, "printsecuritypolicies failed: Could not get name",
                   "printsecuritypolicies failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return call.err();
  }
  const int err = PrintPolicies(&call.client(), path.str(), recursive);
  if (err) {
    TraceLongLine(FailureLevel(err), "printsecuritypolicies failed for dir %s, error = %s(%d)",
                  path.get(), STRERROR(err), err);
  }
  return call.Fail(err);
}

// ---- Names and numbers -------------------------------------------------------------------------
// After an error these return what they found before it.

VEXA_CLIENT_NATIVE(jintArray, getsecuritypolicyids)
(JNIEnv* env, jobject, jlong handle, jstring jsecuritypolicynames, jobject errorValue,
 jobject userInfo) {
  // One text serves for both cases of Accept, a name that can't be read and an empty one.
  constexpr char kNoName[] = "getsecuritypolicies failed, invalid name, name length of 0";
  const JavaText names(env, jsecuritypolicynames);
  NativeCall call(env, "getsecuritypolicyids", names.get(), errorValue);
  if (!call.Accept(names, kNoName, kNoName) || !call.ActFor(handle, userInfo)) return nullptr;
  PolicyIds ids;
  // The ids found before an error stay in the list, in the order of the names. Their count
  // therefore tells which name failed: with two ids found it was the third, hence the + 1 in the
  // trace.
  if (const int err = call.Fail(FillSecurityPolicyIds(call.client(), names.str(), &ids))) {
    TRACE(JniCommon, DEBUG, "getsecuritypolicies failed for name %zu of %s with %s(%d)",
          ids.size() + 1, names.get(), STRERROR(err), err);
  }
  // No id at all gives null instead of an empty array, with the error, if there was one, already
  // stored.
  if (ids.empty()) return nullptr;
  const jintArray array = ToJavaInts(env, ids);
  if (!array) call.Fail(ENOMEM);
  return array;
}

VEXA_CLIENT_NATIVE(jstring, getsecuritypolicynames)
(JNIEnv* env, jobject, jlong handle, jintArray jsecuritypolicyids, jobject errorValue,
 jobject userInfo) {
  NativeCall call(env, "getsecuritypolicynames", nullptr, errorValue);
  PolicyIds ids;
  if (!FromJava(env, jsecuritypolicyids, &ids)) return call.Fail(EINVAL), nullptr;
  if (!call.ActFor(handle, userInfo)) return nullptr;
  std::vector<std::string> names;
  // Names are added in the order of the ids, so names.size() is the index of the first id without
  // one: for ids 7, 8 and 9 with two names found, ids[2] is 9. This needs an error to leave fewer
  // names than ids.
  if (const int err = call.Fail(FillSecurityPolicyNames(call.client(), ids, &names))) {
    TRACE(JniCommon, DEBUG, "getsecuritypolicies failed with %s(%d) for id:%u", STRERROR(err), err,
          ids[names.size()]);
  }
  std::string text;
  // The comma goes in front of each further name, so "a" and "b" become "a,b" with none at the
  // end. Without any names the result is an empty string, not null as in getsecuritypolicyids.
  for (const std::string& name : names) text += text.empty() ? name : ',' + name;
  const jstring result = ToJava(env, text.c_str());
  if (!result) call.Fail(ENOMEM);
  return result;
}

// Makes one Java object from a name and its number. After a failure it returns null with no
// exception left pending, and the caller turns that into ENOMEM.
static jobject MakePolicy(JNIEnv* env, const VexaSecurityPolicyFieldsInfo& info,
                          const std::string& name, uint32_t id) {
  const jstring text = ToJava(env, name.c_str());
  if (!text) {
    TRACE(JniCommon, ERROR, "getsecuritypolicyinfo failed, could not create java string object");
    return nullptr;
  }
  const jobject policy =
      env->NewObject(info.javaClass, info.JMID_Ctor, static_cast<jint>(id), text);
  // Released before the result is looked at, so both outcomes free it; JNI allows this call even
  // while an exception is pending. Otherwise a long list would keep one string reference for each
  // policy.
  env->DeleteLocalRef(text);
  // ClearException stands first so that it runs in any case, also when policy is null.
  if (!ClearException(env) && policy) return policy;
  TRACE(JniCommon, ERROR,
        "getsecuritypolicyinfo failed, could not create VexaSecurityInfo java object");
  return nullptr;
}

// The policies that this client has come across. Null when there are none.
VEXA_CLIENT_NATIVE(jobjectArray, getsecuritypolicyinfo)
(JNIEnv* env, jobject, jlong handle, jobject errorValue, jobject userInfo) {
  NativeCall call(env, "getsecuritypolicyinfo", nullptr, errorValue);
  if (!call.ActFor(handle, userInfo)) return nullptr;
  // A copy taken once, so the array's size and the loop agree even if the client learns of more
  // policies meanwhile.
  const auto known = call.client().policies().nameToId.Entries();
  if (known.empty()) return nullptr;
  const auto* const info = VexaSecurityPolicyFieldsInfo::GetInfo(env);
  // Without the class info the array stays null too, so one test covers both failures, and info
  // can be dereferenced in the loop.
  const jobjectArray array = info ? NewObjectArray(env, known.size(), info->javaClass) : nullptr;
  if (!array) {
    TRACE(JniCommon, ERROR,
          "getsecuritypolicyinfo failed, could not create VexaSecurityInfo array");
    return call.Fail(ENOMEM), nullptr;
  }
  for (size_t i = 0; i < known.size(); ++i) {
    if (!PutElement(env, array, i, MakePolicy(env, *info, known[i].first, known[i].second))) {
      // An array with some elements missing isn't handed out; Java gets null and ENOMEM.
      return call.Fail(ENOMEM), nullptr;
    }
  }
  return array;
}
