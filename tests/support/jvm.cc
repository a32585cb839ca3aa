#include "tests/support/jvm.h"

#include <dlfcn.h>

#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <string>

// For builds with sanitizers: the Java machine uses SIGSEGV itself, and never frees all its memory.
extern "C" const char* __asan_default_options() { return "handle_segv=0:detect_leaks=0"; }

namespace vexa::test {

static JavaVM* Start(bool checked) {
  // Not linked, so that programs that don't need it don't load it.
  void* library = dlopen(VEXA_TEST_JVM, RTLD_NOW);
  auto* create = reinterpret_cast<decltype(&JNI_CreateJavaVM)>(
      library ? dlsym(library, "JNI_CreateJavaVM") : nullptr);
  char classes[] = "-Djava.class.path=" VEXA_TEST_CLASSES;
  char check[] = "-Xcheck:jni", gc[] = "-XX:+UseSerialGC";
  std::string heap = checked ? "-Xmx64m" : "-Xmx512m";
  JavaVMOption options[] = {
      {classes, nullptr}, {heap.data(), nullptr}, {gc, nullptr}, {check, nullptr}};
  const jint numOptions = std::size(options) - (checked ? 0 : 1);
  JavaVMInitArgs args{JNI_VERSION_1_8, numOptions, options, JNI_FALSE};
  JavaVM* vm;
  void* env;
  if (!create || create(&vm, &env, &args) != JNI_OK) {
    fputs("No Java virtual machine\n", stderr);
    abort();
  }
  return vm;
}

JNIEnv* TestJvm(bool checked) {
  static JavaVM* vm = Start(checked);
  void* env;
  if (vm->AttachCurrentThread(&env, nullptr) != JNI_OK) abort();
  return static_cast<JNIEnv*>(env);
}

}  // namespace vexa::test
