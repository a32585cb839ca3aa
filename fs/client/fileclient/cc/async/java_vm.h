// The Java virtual machine of the process, for threads of the library that call Java objects.
#pragma once

struct JNIEnv_;
struct JavaVM_;

namespace vexa::fs {

// Natives call it when Java starts the library; the first call counts.
void InitGlobalJVM(JNIEnv_* env);
void InitGlobalJVM(JavaVM_* vm);

// The environment of the calling thread, which is attached if need be, until it ends. Null in a
// process without Java, or when the machine refuses.
JNIEnv_* GetJniEnv();

}  // namespace vexa::fs
