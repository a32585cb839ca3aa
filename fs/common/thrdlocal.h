#pragma once

#include <pthread.h>

#include <cstddef>

namespace vexa::fs {

// A block of memory for each thread that asks for one, freed when the thread ends. For what
// a `thread_local` can't do: the size is known at run time, and a thread can drop its blocks
// early. A store lasts as long as the process.
class ThreadLocalStore {
 public:
  using thrdLclDestructor = void (*)(void* block);

  // The destructor, which may be null, is called on each block before it is freed, on the thread
  // that owned it.
  explicit ThreadLocalStore(thrdLclDestructor destructor);
  ~ThreadLocalStore() = delete;
  ThreadLocalStore(const ThreadLocalStore&) = delete;
  ThreadLocalStore& operator=(const ThreadLocalStore&) = delete;

  // The calling thread's block, or null when it has none.
  void* getLocalStore() const;
  // Gives the calling thread a zeroed block, which replaces its former one; null when there is no
  // memory.
  void* createLocalStore(size_t size);
  void deleteLocalStore();

  // Frees the calling thread's blocks in all stores of the process.
  static void deleteAllLocalStoreForThread();

 private:
  struct Block;
  static void DestroyBlock(void* block);

  pthread_key_t thrdKey_;
  const thrdLclDestructor thrdDestr_;
  ThreadLocalStore* next_;  // in the list of all stores
};

}  // namespace vexa::fs
