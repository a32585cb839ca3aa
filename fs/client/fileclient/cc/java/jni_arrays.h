// Arrays of Java as values: nothing has to be released, whatever way a native goes.
#pragma once

#include <jni.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/ipaddr.h"

namespace vexa::fs {

// False for null and when the JVM has no memory.
bool FromJava(JNIEnv* env, jbyteArray array, std::string* out);
bool FromJava(JNIEnv* env, jintArray array, std::vector<uint32_t>* out);
bool FromJava(JNIEnv* env, jlongArray array, std::vector<uint64_t>* out);

// The 4 or 16 bytes of an address. False when they aren't one.
bool AddressFromJava(JNIEnv* env, jobjectArray addresses, jsize index, IpAddr* ip);

// Null when the JVM has no memory.
jbyteArray ToJavaBytes(JNIEnv* env, std::string_view bytes);
jintArray ToJavaInts(JNIEnv* env, const std::vector<uint32_t>& numbers);

// The native has to return right after it.
void ThrowJava(JNIEnv* env, const char* className, const char* message);

}  // namespace vexa::fs
