// Options from Java, which reads its configuration itself.
#pragma once

#include <jni.h>

namespace vexa::fs {

struct VexClientInitParams;  // options.h

// Reads the fields of the object, which are called like the options. When one is missing, that is
// traced and all options keep their defaults.
void ReadInitParams(JNIEnv* env, jobject object, VexClientInitParams* params);

}  // namespace vexa::fs
