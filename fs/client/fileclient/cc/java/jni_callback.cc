/*
 * Keeps exceptions of Java callbacks from staying pending while native code goes on. The
 * ThrowsAtEnd objects of a thread form a chain through outer_, and PutExceptionOff stores the
 * first exception in the innermost one, whose destructor throws it again. Later exceptions, and
 * those on threads without such an object, are traced.
 */
#include "fs/client/fileclient/cc/java/jni_callback.h"

#include <string>

#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

static thread_local ThrowsAtEnd* native = nullptr;  // the innermost one of the thread

ThrowsAtEnd::ThrowsAtEnd(JNIEnv* env) : env_(env), outer_(native) { native = this; }

ThrowsAtEnd::~ThrowsAtEnd() {
  native = outer_;
  if (!thrown_) return;
  // Throw comes first, as the global reference has to be valid until the JVM has the exception
  // pending.
  env_->Throw(thrown_);
  env_->DeleteGlobalRef(thrown_);
}

static std::string TextOf(JNIEnv* env, jthrowable thrown) {
  std::string text;
  const jclass type = env->GetObjectClass(thrown);
  const jmethodID toString = env->GetMethodID(type, "toString", "()Ljava/lang/String;");
  const jobject told = toString ? env->CallObjectMethod(thrown, toString) : nullptr;
  // toString may throw as well; the text stays empty then.
  if (!ClearException(env)) FromJava(env, static_cast<jstring>(told), &text);
  if (told) env->DeleteLocalRef(told);
  env->DeleteLocalRef(type);
  return text;
}

void PutExceptionOff(JNIEnv* env) {
  const jthrowable thrown = env->ExceptionOccurred();
  if (!thrown) return;
  // NewGlobalRef and the calls in TextOf aren't allowed while the exception is pending.
  env->ExceptionClear();
  if (native && !native->thrown_) {
    native->thrown_ = static_cast<jthrowable>(env->NewGlobalRef(thrown));
  } else {
    TRACE(JniCommon, ERROR, "A callback has thrown %s", TextOf(env, thrown).c_str());
  }
  env->DeleteLocalRef(thrown);
}

JavaCallback::JavaCallback(JNIEnv* env, jobject object) : object_(env->NewGlobalRef(object)) {}

JavaCallback::~JavaCallback() {
  // A JNIEnv is valid on one thread only, so the constructor's can't be kept for this.
  JNIEnv* const env = object_ ? GetJniEnv() : nullptr;
  if (env) env->DeleteGlobalRef(object_);
}

jmethodID JavaCallback::Method(JNIEnv* env, const char* name, const char* signature) const {
  if (!object_) return nullptr;
  const jclass type = env->GetObjectClass(object_);
  const jmethodID method = env->GetMethodID(type, name, signature);
  PutExceptionOff(env);
  env->DeleteLocalRef(type);
  return method;
}

}  // namespace vexa::fs
