// Calls Java objects, for the functions of the C file API that need them. The methods are looked up
// by name each time, as these functions are rarely called.
#pragma once

#include <jni.h>

namespace vexa::fs {

// The environment of the calling thread, in a process with a Java virtual machine. Otherwise it is
// null, and errno is 255. Local references are released with this object.
class JavaScope {
 public:
  JavaScope();
  ~JavaScope();
  JavaScope(const JavaScope&) = delete;
  JavaScope& operator=(const JavaScope&) = delete;

  explicit operator bool() const { return env_ != nullptr; }
  JNIEnv* operator->() const { return env_; }
  JNIEnv* get() const { return env_; }

  // Makes an object by the constructor without arguments. Null with a pending exception.
  jobject New(const char* className);
  // Null with a pending exception.
  jmethodID Method(jobject object, const char* name, const char* signature);

  // Prints a pending exception after the text, clears it, and returns an errno, which is also set.
  // 0 without an exception.
  [[gnu::format(printf, 2, 3)]] int Caught(const char* format, ...);

 private:
  JNIEnv* env_;
};

}  // namespace vexa::fs
