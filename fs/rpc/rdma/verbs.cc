/*
 * Opens the RDMA libraries into the process's global scope and fills the null function pointers
 * from there, one for each entry of the header's list, stopping at the first name that can't be
 * found.
 */
#include "fs/rpc/rdma/verbs.h"

#include <dlfcn.h>

#include <cstdio>

namespace vexa::fs {

#define VEXA_RDMA_DEFINE(name) decltype(&::name) _##name = nullptr;
VEXA_RDMA_FUNCTIONS(VEXA_RDMA_DEFINE)
#undef VEXA_RDMA_DEFINE

namespace {

// The names of development packages first, then those that every installation has.
const char* const vexa_rdmalibs[] = {"libibverbs.so", "librdmacm.so", "libibverbs.so.1",
                                     "librdmacm.so.1", nullptr};

template <typename Function>
bool Resolve(const char* name, Function* function) {
  *function = reinterpret_cast<Function>(dlsym(RTLD_DEFAULT, name));
  const char* const error = dlerror();
  if (error) fprintf(stderr, "%s", error);
  return !error;
}

}  // namespace

bool BindRdmaLibraries() {
  int loaded = 0;
  for (const char* const* name = vexa_rdmalibs; *name; ++name) {
    if (dlopen(*name, RTLD_LAZY | RTLD_GLOBAL)) ++loaded;
  }
  if (loaded <= 1) return false;
  // A failed dlopen leaves its message pending, and Resolve would take that for a failed look-up
  // of the first function.
  dlerror();
#define VEXA_RDMA_RESOLVE(name) \
  if (!Resolve(#name, &_##name)) return false;
  VEXA_RDMA_FUNCTIONS(VEXA_RDMA_RESOLVE)
#undef VEXA_RDMA_RESOLVE
  return true;
}

}  // namespace vexa::fs
