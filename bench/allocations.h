// Counts the program's allocations. Include it in only one source file of a benchmark.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <new>

namespace vexa::fs::bench {

inline std::atomic<long> allocations{0};  // of all threads
inline thread_local long allocationsOfThread = 0;

}  // namespace vexa::fs::bench

void* operator new(size_t size) {
  vexa::fs::bench::allocations.fetch_add(1, std::memory_order_relaxed);
  ++vexa::fs::bench::allocationsOfThread;
  if (void* const memory = malloc(size)) return memory;
  abort();
}
void operator delete(void* memory) noexcept { free(memory); }
void operator delete(void* memory, size_t) noexcept { free(memory); }
