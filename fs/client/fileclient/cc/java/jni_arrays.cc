#include "fs/client/fileclient/cc/java/jni_arrays.h"

#include "fs/client/fileclient/cc/java/jni_common.h"

namespace vexa::fs {

bool FromJava(JNIEnv* env, jbyteArray array, std::string* out) {
  if (!array) return false;
  out->resize(static_cast<size_t>(env->GetArrayLength(array)));
  env->GetByteArrayRegion(array, 0, static_cast<jsize>(out->size()),
                          reinterpret_cast<jbyte*>(out->data()));
  return !ClearException(env);
}

bool FromJava(JNIEnv* env, jintArray array, std::vector<uint32_t>* out) {
  if (!array) return false;
  out->resize(static_cast<size_t>(env->GetArrayLength(array)));
  env->GetIntArrayRegion(array, 0, static_cast<jsize>(out->size()),
                         reinterpret_cast<jint*>(out->data()));
  return !ClearException(env);
}

bool FromJava(JNIEnv* env, jlongArray array, std::vector<uint64_t>* out) {
  if (!array) return false;
  out->resize(static_cast<size_t>(env->GetArrayLength(array)));
  env->GetLongArrayRegion(array, 0, static_cast<jsize>(out->size()),
                          reinterpret_cast<jlong*>(out->data()));
  return !ClearException(env);
}

bool AddressFromJava(JNIEnv* env, jobjectArray addresses, jsize index, IpAddr* ip) {
  const auto element = static_cast<jbyteArray>(env->GetObjectArrayElement(addresses, index));
  std::string bytes;
  const bool read = FromJava(env, element, &bytes);
  if (element) env->DeleteLocalRef(element);
  return read && BytesToIpAddr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), ip);
}

jbyteArray ToJavaBytes(JNIEnv* env, std::string_view bytes) {
  const auto length = static_cast<jsize>(bytes.size());
  const jbyteArray array = env->NewByteArray(length);
  if (ClearException(env) || !array) return nullptr;
  env->SetByteArrayRegion(array, 0, length, reinterpret_cast<const jbyte*>(bytes.data()));
  return array;
}

jintArray ToJavaInts(JNIEnv* env, const std::vector<uint32_t>& numbers) {
  const auto length = static_cast<jsize>(numbers.size());
  const jintArray array = env->NewIntArray(length);
  if (ClearException(env) || !array) return nullptr;
  env->SetIntArrayRegion(array, 0, length, reinterpret_cast<const jint*>(numbers.data()));
  return array;
}

void ThrowJava(JNIEnv* env, const char* className, const char* message) {
  const jclass exception = env->FindClass(className);
  if (!exception) return;  // which has thrown something else
  env->ThrowNew(exception, message);
  env->DeleteLocalRef(exception);
}

}  // namespace vexa::fs
