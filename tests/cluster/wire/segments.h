// Clients' shared memory, which a server on the same host uses to read and write data.
#pragma once

#include <cstddef>
#include <map>

#include "fs/common/mutex.h"

namespace vexa::cluster {

class Segments {
 public:
  // Returns a part of a segment; null when it doesn't exist. Segments stay attached.
  char* Find(int id, size_t offset, size_t length) VEXA_EXCLUDES(mutex_);

 private:
  struct Segment {
    char* base = nullptr;
    size_t size = 0;
  };

  fs::Mutex mutex_;
  std::map<int, Segment> segments_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
