// Registers the natives of com.vexa.fs.jni.VexaTableTools in programs that are linked with the
// library's code, so that Java can use tables that the program has opened.
#pragma once

#include <jni.h>

namespace vexa::test {

// Call it once, before Java calls any of them. Ends the process when it fails.
void RegisterTableNatives(JNIEnv* env);

}  // namespace vexa::test
