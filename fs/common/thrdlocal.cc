/*
 * Gives each thread its own block per store, through a pthread key. A header before the user's
 * bytes names the store, because the key's destructor gets nothing but the block. Thread end,
 * replacement and early deletion all go through DestroyBlock. Stores are never unlinked from their
 * list, so it can be walked without a lock.
 */
#include "fs/common/thrdlocal.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace vexa::fs {

// Stores are only ever added.
static std::atomic<ThreadLocalStore*> allStores{nullptr};

// The alignment pads the header so that the bytes after it suit any ordinary type.
struct alignas(std::max_align_t) ThreadLocalStore::Block {  // followed by the user's bytes
  ThreadLocalStore* owner;
};

ThreadLocalStore::ThreadLocalStore(thrdLclDestructor destructor) : thrdDestr_(destructor) {
  if (const int rc = pthread_key_create(&thrdKey_, DestroyBlock)) {
    fprintf(stderr, "no key for thread-local memory: %s\n", strerror(rc));
    abort();
  }
  next_ = allStores.load();
  while (!allStores.compare_exchange_weak(next_, this)) {
  }
}

void* ThreadLocalStore::getLocalStore() const {
  void* block = pthread_getspecific(thrdKey_);
  return block ? static_cast<Block*>(block) + 1 : nullptr;
}

void* ThreadLocalStore::createLocalStore(size_t size) {
  deleteLocalStore();
  // A size near SIZE_MAX would wrap round to a tiny allocation. The former block is already gone
  // by now, even if this fails.
  if (size > SIZE_MAX - sizeof(Block)) return nullptr;
  Block* block = static_cast<Block*>(calloc(1, sizeof(Block) + size));
  if (!block) return nullptr;
  block->owner = this;
  if (pthread_setspecific(thrdKey_, block) != 0) {
    free(block);
    return nullptr;
  }
  return block + 1;
}

void ThreadLocalStore::deleteLocalStore() {
  if (void* block = pthread_getspecific(thrdKey_)) {
    // Cleared first, so that a destructor that calls back into this store finds no block and can't
    // free it twice.
    pthread_setspecific(thrdKey_, nullptr);
    DestroyBlock(block);
  }
}

void ThreadLocalStore::deleteAllLocalStoreForThread() {
  for (ThreadLocalStore* s = allStores.load(); s; s = s->next_) s->deleteLocalStore();
}

void ThreadLocalStore::DestroyBlock(void* block) {
  Block* b = static_cast<Block*>(block);
  if (b->owner->thrdDestr_) b->owner->thrdDestr_(b + 1);
  free(b);
}

}  // namespace vexa::fs
