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
// What a callback throws ends no thread of the library. If it runs on a thread of Java's own,
// during a native, the exception comes out of that native when it returns; else it is traced.
#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/async/java_vm.h"

namespace vexa::fs {

// Stands first in natives during which callbacks may run, so that it goes last.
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

// Does with the pending exception, if there is one, what is said above.
void PutExceptionOff(JNIEnv* env);

// Keeps an object of Java's, until it is destroyed, on whatever thread that is.
class JavaCallback {
 public:
  JavaCallback(JNIEnv* env, jobject object);  // null: calls do nothing
  ~JavaCallback();
  JavaCallback(const JavaCallback&) = delete;
  JavaCallback& operator=(const JavaCallback&) = delete;

  jobject get() const { return object_; }
  // Of the object's own class. Null when it has none; that is told like an exception of a callback.
  jmethodID Method(JNIEnv* env, const char* name, const char* signature) const;

  // Runs `call(JNIEnv*)`, which makes the arguments, too: its local references go with it, but no
  // more than 16 may exist at a time. Nothing without a method.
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
