// The Java virtual machine of the process, for threads of the library that call Java objects.
#pragma once

struct JNIEnv_;
struct JavaVM_;

namespace vexa::fs {

// Natives call it when Java starts the library; only the first call has an effect.
void InitGlobalJVM(JNIEnv_* env);
void InitGlobalJVM(JavaVM_* vm);

// The environment of the calling thread. If necessary, the thread is attached, until it ends. Null
// in a process without Java, or when the machine refuses.
JNIEnv_* GetJniEnv();

}  // namespace vexa::fs
