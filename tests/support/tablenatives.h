// The natives of com.vexa.fs.jni.VexaTableTools for programs that have the library's code in them:
// then Java works on tables that the program has opened.
#pragma once

#include <jni.h>

namespace vexa::test {

// Once, before Java calls any. Ends the process when that fails.
void RegisterTableNatives(JNIEnv* env);

}  // namespace vexa::test
