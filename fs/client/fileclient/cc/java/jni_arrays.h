// Java arrays as C++ values, so that natives have nothing to release.
#pragma once

#include <jni.h>

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/ipaddr.h"

namespace google::protobuf {
class MessageLite;
}

namespace vexa::fs {

// False for null and when the JVM has no memory.
bool FromJava(JNIEnv* env, jbyteArray array, std::string* out);
// Also false for bytes that aren't such a message.
bool FromJava(JNIEnv* env, jbyteArray array, google::protobuf::MessageLite* out);
bool FromJava(JNIEnv* env, jintArray array, std::vector<uint32_t>* out);
bool FromJava(JNIEnv* env, jintArray array, std::vector<int32_t>* out);
bool FromJava(JNIEnv* env, jlongArray array, std::vector<uint64_t>* out);
bool FromJava(JNIEnv* env, jlongArray array, std::vector<int64_t>* out);

// The 4 or 16 bytes of an address. False when they aren't one.
bool AddressFromJava(JNIEnv* env, jobjectArray addresses, jsize index, IpAddr* ip);

// Null when the JVM has no memory.
jbyteArray ToJavaBytes(JNIEnv* env, std::string_view bytes);
// 4 or 16 bytes in network order. Also null for no address.
jbyteArray ToJavaBytes(JNIEnv* env, const IpAddr& ip);
jintArray ToJavaInts(JNIEnv* env, const std::vector<uint32_t>& numbers);
jlongArray ToJavaLongs(JNIEnv* env, const std::vector<uint64_t>& numbers);
jlongArray ToJavaLongs(JNIEnv* env, std::span<const int64_t> numbers);

// An array of objects: null when the JVM has no memory. PutElement sets an element and deletes the
// native's reference to it, as a native may have few at a time. False for a null element.
jobjectArray NewObjectArray(JNIEnv* env, size_t length, jclass elementClass);
bool PutElement(JNIEnv* env, jobjectArray array, size_t index, jobject element);

// The native has to return right after it.
void ThrowJava(JNIEnv* env, const char* className, const char* message);

}  // namespace vexa::fs
