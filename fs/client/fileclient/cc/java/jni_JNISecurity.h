// What the natives of JNISecurity share.
#pragma once

#include <jni.h>

#include "fs/common/security.h"

#define SECURITY_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_security_JNISecurity_##name

namespace vexa::fs {

inline Security* Mine() { return Security::GetSecurityInstance(); }

}  // namespace vexa::fs
