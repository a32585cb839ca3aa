/*
 * Keeps the user of each virtual thread in a map by thread id, and lends it to the system thread
 * for the length of a native call. The constructor of VirtualThreadUser moves the user out of the
 * map, and the destructor puts back whatever user is then in force, so a change made during the
 * call lasts.
 */
#include "fs/client/fileclient/cc/java/virtualthread.h"

#include <memory>
#include <unordered_map>
#include <utility>

#include "fs/client/fileclient/cc/java/jni_ids.h"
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
    // A weak reference equals null once its object has been collected, so that thread can't come
    // back.
    if (!thread || !env->IsSameObject(thread, nullptr)) return false;
    env->DeleteWeakGlobalRef(thread);
    return true;
  });
  // Sets when to sweep next: with 400 threads left, at 1800. As the limit grows with the map, a
  // sweep isn't repeated on every call.
  manyVirtualThreads = 1000 + 2 * virtualThreads.size();
}

thread_local bool isInNative = false;  // of a virtual thread

IdentityRef* UserOfVirtualThread(JNIEnv* env) {
  static thread_local bool isOther = false;  // a system thread that runs no virtual ones
  if (isOther || isInNative) return nullptr;
  const ThreadMethodsInfo* const ids = ThreadMethodsInfo::GetInfo(env);
  if (!ids || !ids->JMID_isVirtual) return nullptr;

  const LocalRef<> thread(env,
                          env->CallStaticObjectMethod(ids->javaClass, ids->JMID_currentThread));
  const bool isVirtual =
      !env->ExceptionCheck() && env->CallBooleanMethod(thread.get(), ids->JMID_isVirtual);
  // After an exception the remaining calls into Java are skipped, and the test below handles them
  // all.
  const jlong id =
      !env->ExceptionCheck() && isVirtual ? env->CallLongMethod(thread.get(), ids->JMID_getId) : 0;
  if (ClearException(env)) {
    // Its stack is nearly full. Better it acts for nobody than for the wrong user.
    SetThreadUser(std::make_shared<Identity>(Identity{.hasNoGroups = true}));
    return nullptr;
  }
  isOther = !isVirtual;
  if (isOther) return nullptr;

  MutexLock lock(virtualThreadsMutex);
  if (virtualThreads.size() >= manyVirtualThreads) ForgetEndedThreads(env);
  // The pointer returned outlives the lock: unordered_map doesn't move its elements when it grows,
  // and the sweep erases just threads that were collected, not one that is running.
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
  // A nested call has no user_, so it leaves the user and isInNative to the outermost one.
  if (!user_) return;
  *user_ = SetThreadUser(nullptr);
  isInNative = false;
}

}  // namespace vexa::fs
