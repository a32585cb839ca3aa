// Producers, consumers and administration objects that Java programs have open. Java keeps each as
// a number, and may come with one that it has closed: a program wakes its consumer from any thread,
// or closes it twice because a callback threw out of the first time. Numbers aren't used again, so
// that no other object can be meant then.
#pragma once

#include <jni.h>

#include <memory>
#include <unordered_map>
#include <utility>

#include "fs/common/mutex.h"

namespace vexa::fs {

// Any thread may call it.
template <typename T>
class JavaHandles {
 public:
  // Theirs is never destroyed: threads may still come while the process ends.
  static JavaHandles& All() {
    static auto& all = *new JavaHandles;
    return all;
  }

  // 0 for null.
  jlong Add(std::shared_ptr<T> object) {
    if (!object) return 0;
    MutexLock lock(mtx_);
    objects_.emplace(++last_, std::move(object));
    return last_;
  }
  // Null when it isn't open.
  std::shared_ptr<T> Find(jlong handle) {
    MutexLock lock(mtx_);
    const auto found = objects_.find(handle);
    return found == objects_.end() ? nullptr : found->second;
  }
  void Remove(jlong handle) {
    typename Objects::node_type removed;  // goes after the lock
    MutexLock lock(mtx_);
    removed = objects_.extract(handle);
  }

 private:
  using Objects = std::unordered_map<jlong, std::shared_ptr<T>>;

  Mutex mtx_;
  Objects objects_ VEXA_GUARDED_BY(mtx_);
  jlong last_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
