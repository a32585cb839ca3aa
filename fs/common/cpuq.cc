#include "fs/common/cpuq.h"

#include <cstdio>
#include <cstdlib>

namespace vexa::fs {
namespace {

pthread_key_t defaultCpuQKey;

// Before all other initialisers, as they may start threads or post work.
[[gnu::constructor(101)]] void CreateDefaultKey() {
  if (pthread_key_create(&defaultCpuQKey, nullptr) != 0) {
    fputs("No thread key left for the scheduler\n", stderr);
    abort();
  }
}

}  // namespace

pthread_key_t* CpuQKey = &defaultCpuQKey;

}  // namespace vexa::fs
