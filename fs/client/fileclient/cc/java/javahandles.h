// Objects that Java programs have open: files, scans, consumers and others. Java keeps each as a
// number, and may come with one that it has closed: a program wakes its consumer from any thread,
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

  // 0 for null. An object that is open already has the same number for all, until each of them has
  // removed it.
  jlong Add(std::shared_ptr<T> object) {
    if (!object) return 0;
    MutexLock lock(mtx_);
    const auto [known, isNew] = handles_.try_emplace(object.get(), last_ + 1);
    Open& open = objects_[known->second];
    ++open.users;
    if (isNew) {
      ++last_;
      open.object = std::move(object);
    }
    return known->second;
  }
  // Null when it isn't open.
  std::shared_ptr<T> Find(jlong handle) {
    MutexLock lock(mtx_);
    const auto found = objects_.find(handle);
    return found == objects_.end() ? nullptr : found->second.object;
  }
  // False when it isn't open.
  bool Remove(jlong handle) {
    std::shared_ptr<T> removed;  // goes after the lock
    MutexLock lock(mtx_);
    const auto found = objects_.find(handle);
    if (found == objects_.end()) return false;
    if (--found->second.users > 0) return true;
    removed = std::move(found->second.object);
    handles_.erase(removed.get());
    objects_.erase(found);
    return true;
  }

 private:
  struct Open {
    std::shared_ptr<T> object;
    int users = 0;
  };

  Mutex mtx_;
  std::unordered_map<jlong, Open> objects_ VEXA_GUARDED_BY(mtx_);
  std::unordered_map<const T*, jlong> handles_ VEXA_GUARDED_BY(mtx_);
  jlong last_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
