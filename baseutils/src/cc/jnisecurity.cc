#include "baseutils/src/cc/jnisecurity.h"

#include <atomic>

#include "fs/common/tracepoint.h"

namespace vexa::fs {

static std::atomic<jobject> mutableErrClass{nullptr};  // a global reference

int SecurityCacheAndRefClasses(JNIEnv* env) {
  constexpr char kName[] = "com/vexa/security/JNISecurity$MutableErr";
  if (mutableErrClass.load(std::memory_order_relaxed)) return 0;
  const jclass found = env->FindClass(kName);
  if (!found) {
    env->ExceptionClear();
    TRACE(JniCommon, ERROR, "Could not find Key class %s", kName);
    return 1;
  }
  const jobject ref = env->NewGlobalRef(found);
  env->DeleteLocalRef(found);
  if (!ref) {
    TRACE(JniCommon, ERROR, "Could not get global ref for class %s", kName);
    return 1;
  }
  jobject none = nullptr;  // unless another thread was faster
  if (!mutableErrClass.compare_exchange_strong(none, ref)) env->DeleteGlobalRef(ref);
  return 0;
}

void SecurityUnRefClasses(JNIEnv* env) {
  if (const jobject ref = mutableErrClass.exchange(nullptr)) env->DeleteGlobalRef(ref);
}

void SetMutableInt(JNIEnv* env, jobject mutableIntObj, int value) {
  if (!mutableIntObj) return;
  const jclass objectClass = env->GetObjectClass(mutableIntObj);
  const jmethodID method = env->GetMethodID(objectClass, "SetValue", "(I)V");
  env->DeleteLocalRef(objectClass);
  if (method) {
    env->CallVoidMethod(mutableIntObj, method, value);
  } else {
    TRACE(JniCommon, ERROR, "Could not find JNI methodid for mutableIntSerValue method");
  }
  env->ExceptionClear();
}

}  // namespace vexa::fs
