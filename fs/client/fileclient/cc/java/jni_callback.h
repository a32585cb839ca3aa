// Java objects that the library calls back.
//
//   class Listener {
//    public:
//     Listener(JNIEnv* env, jobject object)
//         : object_(env, object), done_(object_.Method(env, "done", "(I)V")) {}
//     void Done(int err) {
//       object_.Call(done_, [&](JNIEnv* env) {
//         env->CallVoidMethod(object_.get(), done_, jint{err});
//       });
//     }
//   ...
//
// A callback that throws never ends a thread of the library. If it ran during a native, on that
// native's thread, the native throws the exception when it returns; otherwise the exception is
// traced.
#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/async/java_vm.h"

namespace vexa::fs {

// Declare it first in natives during which callbacks may run, so that it is destroyed last.
class ThrowsAtEnd {
 public:
  explicit ThrowsAtEnd(JNIEnv* env);
  ~ThrowsAtEnd();
  ThrowsAtEnd(const ThrowsAtEnd&) = delete;
  ThrowsAtEnd& operator=(const ThrowsAtEnd&) = delete;

 private:
  friend void PutExceptionOff(JNIEnv*);

  JNIEnv* const env_;
  ThrowsAtEnd* const outer_;     // of the native whose callback has called this one
  jthrowable thrown_ = nullptr;  // the first one; a global reference
};

// Deals with a pending exception, if there is one, as described above.
void PutExceptionOff(JNIEnv* env);

// Keeps a Java object alive. Any thread may destroy it.
class JavaCallback {
 public:
  JavaCallback(JNIEnv* env, jobject object);  // null: calls do nothing
  ~JavaCallback();
  JavaCallback(const JavaCallback&) = delete;
  JavaCallback& operator=(const JavaCallback&) = delete;

  jobject get() const { return object_; }
  // Looks up a method of the object's own class. Null when there is none, which is reported like an
  // exception of a callback.
  jmethodID Method(JNIEnv* env, const char* name, const char* signature) const;

  // Runs `call(JNIEnv*)`, unless the method is null. `call` also makes the arguments: its local
  // references are deleted when it ends, but no more than 16 may exist at a time.
  template <typename Function>
  void Call(jmethodID method, Function call) const {
    constexpr jint kReferences = 16;
    JNIEnv* const env = object_ && method ? GetJniEnv() : nullptr;
    if (!env) return;
    if (env->PushLocalFrame(kReferences) == JNI_OK) {
      call(env);
      PutExceptionOff(env);
      env->PopLocalFrame(nullptr);
    } else {
      PutExceptionOff(env);
    }
  }

 private:
  const jobject object_;  // a global reference
};

}  // namespace vexa::fs
