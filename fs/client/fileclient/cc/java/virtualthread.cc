#include "fs/client/fileclient/cc/java/virtualthread.h"

#include <unordered_map>
#include <utility>

#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

namespace {

struct VirtualThread {
  jweak thread = nullptr;
  IdentityRef user;  // only the thread itself uses it
};
Mutex& virtualThreadsMutex = *new Mutex;
// By their ids in Java, which are never used again.
auto& virtualThreads VEXA_GUARDED_BY(virtualThreadsMutex) =
    *new std::unordered_map<jlong, VirtualThread>;
size_t manyVirtualThreads VEXA_GUARDED_BY(virtualThreadsMutex) = 1000;

void ForgetEndedThreads(JNIEnv* env) VEXA_REQUIRES(virtualThreadsMutex) {
  std::erase_if(virtualThreads, [env](const auto& known) {
    const jweak thread = known.second.thread;
    if (!thread || !env->IsSameObject(thread, nullptr)) return false;
    env->DeleteWeakGlobalRef(thread);
    return true;
  });
  manyVirtualThreads = 1000 + 2 * virtualThreads.size();
}

// Null before Java 21.
jmethodID FindIsVirtual(JNIEnv* env, jclass thread) {
  const jmethodID found = env->GetMethodID(thread, "isVirtual", "()Z");
  return ClearException(env) ? nullptr : found;
}

thread_local bool isInNative = false;  // of a virtual thread

IdentityRef* UserOfVirtualThread(JNIEnv* env) {
  static thread_local bool isOther = false;  // a system thread that runs no virtual ones
  if (isOther || isInNative) return nullptr;
  static const auto type =
      static_cast<jclass>(env->NewGlobalRef(env->FindClass("java/lang/Thread")));
  static const jmethodID isVirtual = FindIsVirtual(env, type);
  static const jmethodID getId = env->GetMethodID(type, "getId", "()J");
  static const jmethodID current =
      env->GetStaticMethodID(type, "currentThread", "()Ljava/lang/Thread;");

  const LocalRef<> thread(env, env->CallStaticObjectMethod(type, current));
  isOther = ClearException(env) || !isVirtual || !env->CallBooleanMethod(thread.get(), isVirtual);
  if (ClearException(env) || isOther) return nullptr;
  const jlong id = env->CallLongMethod(thread.get(), getId);
  if (ClearException(env)) return nullptr;

  MutexLock lock(virtualThreadsMutex);
  if (virtualThreads.size() >= manyVirtualThreads) ForgetEndedThreads(env);
  VirtualThread& known = virtualThreads[id];
  if (!known.thread) known.thread = env->NewWeakGlobalRef(thread.get());
  return &known.user;
}

}  // namespace

VirtualThreadUser::VirtualThreadUser(JNIEnv* env) : user_(UserOfVirtualThread(env)) {
  if (!user_) return;
  isInNative = true;
  SetThreadUser(std::move(*user_));
}

VirtualThreadUser::~VirtualThreadUser() {
  if (!user_) return;
  *user_ = SetThreadUser(nullptr);
  isInNative = false;
}

}  // namespace vexa::fs
