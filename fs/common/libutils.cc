/*
 * Joins paths, opens shared libraries and looks up their functions; a failure is printed to
 * standard error and handed to the caller as null.
 */
#include "fs/common/libutils.h"

#include <dlfcn.h>

#include <cstdio>

// Null unless the program has a sanitizer, which would end the process when it sees RTLD_DEEPBIND.
extern "C" __attribute__((weak)) void __sanitizer_print_stack_trace();

namespace vexa::fs::utils {

std::string AppendPath(const std::string& parent, const std::string& child) {
  // An empty parent gives a path from the root: "" and "lib" become "/lib".
  const bool hasSlash = parent.ends_with('/') || child.starts_with('/');
  return parent + (hasSlash ? "" : "/") + child;
}

int DeepBind() { return __sanitizer_print_stack_trace ? 0 : RTLD_DEEPBIND; }

void* LoadSO(const char* path) {
  void* handle = dlopen(path, RTLD_LAZY);
  if (!handle) fprintf(stderr, "Cannot open library, error: %s\n", dlerror());
  return handle;
}

void* LoadSO(const char* folder, const char* file) {
  return LoadSO(AppendPath(folder, file).c_str());
}

void* ResolveFunction(void* handle, const char* name) {
  // Drops an older error, so that the dlerror call after dlsym reports on this lookup alone.
  dlerror();
  void* address = dlsym(handle, name);
  const char* error = dlerror();
  if (!error) return address;
  fprintf(stderr, "Cannot resolve function '%s()': %s, ignoring.\n", name, error);
  return nullptr;
}

}  // namespace vexa::fs::utils
