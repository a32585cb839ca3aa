// The two functions that give access to the Java virtual machine. Code in this library calls them,
// but C programs that load it have no such machine: then these say that there is none. Where there
// is one, they pass the call on.
#include <dlfcn.h>
#include <jni.h>

#include <cstdio>

// Null unless the process has loaded a virtual machine.
static void* FromJvm(const char* function) {
  void* jvm = dlopen("libjvm.so", RTLD_LAZY | RTLD_NOLOAD);
  if (!jvm) return nullptr;
  void* address = dlsym(jvm, function);
  dlclose(jvm);  // the process keeps it loaded
  return address;
}

extern "C" {

JNIEXPORT jint JNICALL JNI_CreateJavaVM(JavaVM** vm, void** env, void* args) {
  if (void* create = FromJvm("JNI_CreateJavaVM")) {
    return reinterpret_cast<decltype(&JNI_CreateJavaVM)>(create)(vm, env, args);
  }
  fputs("CreateJavaVM is called for C library", stderr);
  return JNI_ERR;
}

JNIEXPORT jint JNICALL JNI_GetCreatedJavaVMs(JavaVM** vms, jsize size, jsize* count) {
  if (void* get = FromJvm("JNI_GetCreatedJavaVMs")) {
    return reinterpret_cast<decltype(&JNI_GetCreatedJavaVMs)>(get)(vms, size, count);
  }
  fputs("GetCreatedJavaVMs is called for C library", stderr);
  return JNI_ERR;
}

}  // extern "C"
