/*
 * Copies arrays between Java and C++ and clears the exceptions this may raise, so callers learn of
 * a failure from the return value alone. Reading sizes the output by the Java array and copies all
 * of it with one region call; a null array gives false. Writing makes a new Java array, fills it
 * and returns a local reference, or null if the array couldn't be made. ThrowJava is the
 * exception: it leaves one pending for Java to see.
 */
#include "fs/client/fileclient/cc/java/jni_arrays.h"

#include <google/protobuf/message_lite.h>

#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/common/ipaddr.h"

namespace vexa::fs {

// An empty array gives true and an empty string, but null gives false, so callers with an optional
// array test it first. After false the output may already be resized and mustn't be used.
bool FromJava(JNIEnv* env, jbyteArray array, std::string* out) {
  if (!array) return false;
  out->resize(static_cast<size_t>(env->GetArrayLength(array)));
  env->GetByteArrayRegion(array, 0, static_cast<jsize>(out->size()),
                          reinterpret_cast<jbyte*>(out->data()));
  return !ClearException(env);
}

// False stands for a null array, a failed copy and bytes that don't parse alike.
bool FromJava(JNIEnv* env, jbyteArray array, google::protobuf::MessageLite* out) {
  std::string bytes;
  return FromJava(env, array, &bytes) && out->ParseFromString(bytes);
}

// Takes the JNI getter as a member pointer, so that one body serves ints and longs. The output is
// filled through a cast, so Number must be as wide as Element. Bits are kept: a Java int of -1
// becomes 4294967295 in a vector of uint32_t.
template <typename Array, typename Element, typename Number>
static bool Read(JNIEnv* env, Array array, void (JNIEnv::*get)(Array, jsize, jsize, Element*),
                 std::vector<Number>* out) {
  if (!array) return false;
  out->resize(static_cast<size_t>(env->GetArrayLength(array)));
  (env->*get)(array, 0, static_cast<jsize>(out->size()), reinterpret_cast<Element*>(out->data()));
  return !ClearException(env);
}

bool FromJava(JNIEnv* env, jintArray array, std::vector<uint32_t>* out) {
  return Read(env, array, &JNIEnv::GetIntArrayRegion, out);
}

bool FromJava(JNIEnv* env, jintArray array, std::vector<int32_t>* out) {
  return Read(env, array, &JNIEnv::GetIntArrayRegion, out);
}

bool FromJava(JNIEnv* env, jlongArray array, std::vector<uint64_t>* out) {
  return Read(env, array, &JNIEnv::GetLongArrayRegion, out);
}

bool FromJava(JNIEnv* env, jlongArray array, std::vector<int64_t>* out) {
  return Read(env, array, &JNIEnv::GetLongArrayRegion, out);
}

bool AddressFromJava(JNIEnv* env, jobjectArray addresses, jsize index, IpAddr* ip) {
  const auto element = static_cast<jbyteArray>(env->GetObjectArrayElement(addresses, index));
  std::string bytes;
  const bool read = FromJava(env, element, &bytes);
  // Freed at once, so a loop over many addresses doesn't pile up local references. The bytes were
  // copied before.
  if (element) env->DeleteLocalRef(element);
  return read && BytesToIpAddr(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(), ip);
}

jbyteArray ToJavaBytes(JNIEnv* env, std::string_view bytes) {
  const auto length = static_cast<jsize>(bytes.size());
  const jbyteArray array = env->NewByteArray(length);
  // A failed allocation leaves an exception pending, under which most JNI calls aren't allowed. It
  // is cleared here and the caller gets null.
  if (ClearException(env) || !array) return nullptr;
  env->SetByteArrayRegion(array, 0, length, reinterpret_cast<const jbyte*>(bytes.data()));
  return array;
}

jbyteArray ToJavaBytes(JNIEnv* env, const IpAddr& ip) {
  uint8_t bytes[16];
  // An IPv4 address becomes 4 bytes and any other family 16, so Java can tell them apart by the
  // length.
  const size_t length = ip.family() == IPV4 ? 4 : sizeof(bytes);
  if (!IpAddrToBytes(ip, bytes, length)) return nullptr;
  return ToJavaBytes(env, {reinterpret_cast<const char*>(bytes), length});
}

jintArray ToJavaInts(JNIEnv* env, const std::vector<uint32_t>& numbers) {
  const auto length = static_cast<jsize>(numbers.size());
  const jintArray array = env->NewIntArray(length);
  if (ClearException(env) || !array) return nullptr;
  env->SetIntArrayRegion(array, 0, length, reinterpret_cast<const jint*>(numbers.data()));
  return array;
}

jlongArray ToJavaLongs(JNIEnv* env, std::span<const int64_t> numbers) {
  const auto length = static_cast<jsize>(numbers.size());
  const jlongArray array = env->NewLongArray(length);
  if (ClearException(env) || !array) return nullptr;
  env->SetLongArrayRegion(array, 0, length, numbers.data());
  return array;
}

jlongArray ToJavaLongs(JNIEnv* env, const std::vector<uint64_t>& numbers) {
  // Java has no unsigned long, so the bits go over unchanged: the highest uint64_t arrives as -1.
  return ToJavaLongs(env, {reinterpret_cast<const int64_t*>(numbers.data()), numbers.size()});
}

jobjectArray NewObjectArray(JNIEnv* env, size_t length, jclass elementClass) {
  // The JNI length is a signed 32-bit number. 2147483648 would turn negative in the cast, so it is
  // refused first.
  if (length > INT32_MAX) return nullptr;
  const jobjectArray array = env->NewObjectArray(static_cast<jsize>(length), elementClass, nullptr);
  return ClearException(env) ? nullptr : array;
}

// Takes over the local reference: it is freed here even if the store failed, so the caller mustn't
// use the element afterwards. A null element gives false and leaves the slot as it was, which lets
// callers pass the result of a failed conversion straight in.
bool PutElement(JNIEnv* env, jobjectArray array, size_t index, jobject element) {
  if (!element) return false;
  env->SetObjectArrayElement(array, static_cast<jsize>(index), element);
  env->DeleteLocalRef(element);
  return !ClearException(env);
}

// The exception is raised only when the native returns to Java, so the caller should return soon
// and make no ordinary JNI calls before. FindClass needs the name with slashes, as in
// java/io/IOException.
void ThrowJava(JNIEnv* env, const char* className, const char* message) {
  const jclass exception = env->FindClass(className);
  if (!exception) return;  // which has thrown something else
  env->ThrowNew(exception, message);
  env->DeleteLocalRef(exception);
}

}  // namespace vexa::fs
