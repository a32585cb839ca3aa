// Calls of Java objects, for the functions of the C file API that need them. The methods are found
// by name each time: these functions are called once in a while.
#pragma once

#include <jni.h>

namespace vexa::fs {

// Of the calling thread, in a process where a Java virtual machine runs. Null with errno 255
// otherwise. Local references go when this does.
class JavaScope {
 public:
  JavaScope();
  ~JavaScope();
  JavaScope(const JavaScope&) = delete;
  JavaScope& operator=(const JavaScope&) = delete;

  explicit operator bool() const { return env_ != nullptr; }
  JNIEnv* operator->() const { return env_; }
  JNIEnv* get() const { return env_; }

  // An object made by the constructor without arguments. Null with an exception pending.
  jobject New(const char* className);
  // Null with an exception pending.
  jmethodID Method(jobject object, const char* name, const char* signature);

  // If an exception is pending, prints it behind the text, clears it and returns an errno, which is
  // also set. Else 0.
  [[gnu::format(printf, 2, 3)]] int Caught(const char* format, ...);

 private:
  JNIEnv* env_;
};

}  // namespace vexa::fs
