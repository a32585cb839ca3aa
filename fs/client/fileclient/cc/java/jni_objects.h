// What Java objects hold, for natives that look into many of them.
#pragma once

#include <jni.h>

#include <string>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// Deletes a reference at the end of its scope, as a native may have few at a time. It may be null.
template <typename T = jobject>
class LocalRef {
 public:
  LocalRef(JNIEnv* env, jobject object) : env_(env), object_(static_cast<T>(object)) {}
  ~LocalRef() {
    if (object_) env_->DeleteLocalRef(object_);
  }
  LocalRef(const LocalRef&) = delete;
  LocalRef& operator=(const LocalRef&) = delete;

  T get() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }

 private:
  JNIEnv* const env_;
  const T object_;
};

// Also null past the end.
inline jobject ElementOf(JNIEnv* env, jobjectArray array, size_t index) {
  const jobject element = env->GetObjectArrayElement(array, static_cast<jsize>(index));
  return ClearException(env) ? nullptr : element;
}

// An array that is a member. False for null.
template <typename Array, typename Out>
bool FieldFromJava(JNIEnv* env, jobject object, jfieldID field, Out* out) {
  const LocalRef<Array> array(env, env->GetObjectField(object, field));
  return FromJava(env, array.get(), out);
}

// The bytes of a java.nio.ByteBuffer. Direct ones stay where they are, for as long as the caller
// has the buffer; others are copied.
class JavaBuffer {
 public:
  // All of a direct buffer, and the rest from its position to its limit of another. EINVAL for null
  // and for what gives no access to its bytes.
  int Read(JNIEnv* env, jobject buffer);
  // The bytes from `position` to `limit`. Also EINVAL when they lie outside.
  int Read(JNIEnv* env, jobject buffer, jint position, jint limit);

  bool isDirect() const { return direct_.data() != nullptr; }
  StringRef bytes() const { return isDirect() ? direct_ : StringRef(copy_); }

 private:
  StringRef direct_;
  std::string copy_;
};

}  // namespace vexa::fs
