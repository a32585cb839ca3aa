// Objects that Java programs have open: files, scans, consumers and others. Java holds each as a
// number, and may still use a number after closing it: one thread wakes a consumer that another has
// closed, or a program closes it twice because a callback threw during the first close. Numbers are
// never reused, so an old one can't reach another object.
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
  // The handles of type T. Never destroyed, as threads may still use them while the process exits.
  static JavaHandles& All() {
    static auto& all = *new JavaHandles;
    return all;
  }

  // 0 for null. An object that is open already gets the same number again, which is valid until
  // everyone who added it has removed it.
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
    std::shared_ptr<T> removed;  // destroyed after the lock is released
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
