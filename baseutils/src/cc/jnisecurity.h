// The Java class that the natives of com.vexa.security.JNISecurity keep.
#pragma once

#include <jni.h>

namespace vexa::fs {

// Keeps the class of the objects by which these natives report errors. A Java client calls it when
// it opens, on a thread of its own. 0, also when the class is kept already, or 1 after a trace.
int SecurityCacheAndRefClasses(JNIEnv* env);
// Releases the class. None of these natives may be running.
void SecurityUnRefClasses(JNIEnv* env);

// Reports an error to the caller of a native. The object may be null.
void SetMutableInt(JNIEnv* env, jobject mutableIntObj, int value);

}  // namespace vexa::fs
