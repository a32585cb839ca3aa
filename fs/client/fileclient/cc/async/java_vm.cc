#include "fs/client/fileclient/cc/async/java_vm.h"

#include <jni.h>

#include <atomic>
#include <cstdio>

namespace vexa::fs {

static std::atomic<JavaVM*> jvm{nullptr};

void InitGlobalJVM(JavaVM_* vm) {
  JavaVM* none = nullptr;
  jvm.compare_exchange_strong(none, vm);
}

void InitGlobalJVM(JNIEnv_* env) {
  JavaVM* vm = nullptr;
  if (env && env->GetJavaVM(&vm) == JNI_OK) InitGlobalJVM(vm);
}

namespace {

// Detaches the thread at its end. Otherwise the Java machine would keep its record.
struct Attachment {
  bool attached = false;
  ~Attachment() {
    if (attached) jvm.load()->DetachCurrentThread();
  }
};

}  // namespace

JNIEnv_* GetJniEnv() {
  JavaVM* const vm = jvm.load(std::memory_order_acquire);
  if (!vm) return nullptr;
  void* env = nullptr;
  if (vm->GetEnv(&env, JNI_VERSION_1_6) == JNI_OK) return static_cast<JNIEnv*>(env);
  if (const jint err = vm->AttachCurrentThreadAsDaemon(&env, nullptr); err != JNI_OK) {
    fprintf(stderr, "Failed to attach thread to JVM, error %d\n", err);
    return nullptr;
  }
  static thread_local Attachment attachment;
  attachment.attached = true;
  return static_cast<JNIEnv*>(env);
}

}  // namespace vexa::fs
