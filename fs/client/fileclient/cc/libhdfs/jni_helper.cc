/*
 * Gives C++ code a scope for calling Java objects, and turns Java exceptions into errno values.
 * The constructor finds the thread's environment and opens a frame of local references, which the
 * destructor pops, so an object from New must not be used after the scope ends. Callers test the
 * scope first, as the other methods use the environment unchecked. After a Java call that may
 * throw, Caught has to run before further Java calls.
 */
#include "fs/client/fileclient/cc/libhdfs/jni_helper.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "fs/client/fileclient/cc/async/java_vm.h"
#include "fs/client/fileclient/cc/java/jni_common.h"

namespace vexa::fs {

constexpr int kInternal = 255;  // no virtual machine, or an exception without a better errno

static JNIEnv* FindEnv() {
  if (JNIEnv* const env = GetJniEnv()) return env;
  // The program may have started the virtual machine itself.
  JavaVM* vm = nullptr;
  jsize count = 0;
  // The call succeeds even when no machine exists, so the count is tested too.
  if (JNI_GetCreatedJavaVMs(&vm, 1, &count) != JNI_OK || count < 1) return nullptr;
  InitGlobalJVM(vm);
  return GetJniEnv();
}

JavaScope::JavaScope() : env_(FindEnv()) {
  constexpr jint kReferences = 16;
  if (env_ && env_->PushLocalFrame(kReferences) != JNI_OK) {
    // A failed push leaves an OutOfMemoryError pending. The null below also keeps the destructor
    // from popping a frame that was never pushed.
    env_->ExceptionClear();
    env_ = nullptr;
  }
  if (!env_) errno = kInternal;
}

JavaScope::~JavaScope() {
  if (env_) env_->PopLocalFrame(nullptr);
}

jobject JavaScope::New(const char* className) {
  const jclass javaClass = env_->FindClass(className);
  const jmethodID constructor = javaClass ? env_->GetMethodID(javaClass, "<init>", "()V") : nullptr;
  return constructor ? env_->NewObject(javaClass, constructor) : nullptr;
}

jmethodID JavaScope::Method(jobject object, const char* name, const char* signature) {
  return env_->GetMethodID(env_->GetObjectClass(object), name, signature);
}

static int ErrnoOf(JNIEnv* env, jthrowable exception) {
  // The first match wins, so a subclass must stand before its base: with the first two swapped, a
  // FileNotFoundException would give EIO instead of ENOENT.
  static constexpr struct {
    const char* className;
    int err;
  } kKinds[] = {{"java/io/FileNotFoundException", ENOENT},
                {"java/io/IOException", EIO},
                {"java/lang/SecurityException", EACCES},
                {"java/lang/IllegalArgumentException", EINVAL},
                {"java/lang/UnsupportedOperationException", ENOTSUP},
                {"java/lang/OutOfMemoryError", ENOMEM}};
  for (const auto& kind : kKinds) {
    const jclass javaClass = env->FindClass(kind.className);
    if (ClearException(env)) continue;
    if (env->IsInstanceOf(exception, javaClass)) return kind.err;
  }
  return kInternal;
}

int JavaScope::Caught(const char* format, ...) {
  const jthrowable exception = env_->ExceptionOccurred();
  if (!exception) return 0;
  // Has to precede the lookups below, since JNI permits hardly any call while an exception is
  // pending. The local reference to the exception stays valid.
  env_->ExceptionClear();

  // Stays in place if toString itself throws.
  std::string text = "exception without a text";
  const jmethodID toString = Method(exception, "toString", "()Ljava/lang/String;");
  const jobject result = env_->CallObjectMethod(exception, toString);
  if (!ClearException(env_)) FromJava(env_, static_cast<jstring>(result), &text);

  char what[300];
  va_list args;
  va_start(args, format);
  vsnprintf(what, sizeof what, format, args);
  va_end(args);
  fprintf(stderr, "%s: %s\n", what, text.c_str());
  // Set last, because the printing above may change errno.
  return errno = ErrnoOf(env_, exception);
}

}  // namespace vexa::fs
