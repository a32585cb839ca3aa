/*
 * Attaches System V shared memory segments on first use, remembers their address and size by id,
 * and returns pointers to ranges that lie within them.
 */
#include "tests/cluster/wire/segments.h"

#include <sys/shm.h>

namespace vexa::cluster {

char* Segments::Find(int id, size_t offset, size_t length) {
  fs::MutexLock lock(mutex_);
  Segment& segment = segments_[id];
  if (!segment.base) {
    shmid_ds facts = {};
    void* const base = shmat(id, nullptr, 0);
    if (base == reinterpret_cast<void*>(-1) || shmctl(id, IPC_STAT, &facts) != 0) return nullptr;
    segment = {static_cast<char*>(base), facts.shm_segsz};
  }
  // Subtracting instead of adding offset and length avoids overflow.
  const bool inside = offset <= segment.size && length <= segment.size - offset;
  return inside ? segment.base + offset : nullptr;
}

}  // namespace vexa::cluster
