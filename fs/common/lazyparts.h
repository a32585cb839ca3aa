// Parts of an object that are created at their first use, by code that the object doesn't know.
// There is one part of each kind. Any thread may use them.
#pragma once

#include <array>
#include <atomic>
#include <memory>

namespace vexa::fs {

template <typename Part, int kNumKinds>
class LazyParts {
 public:
  LazyParts() = default;
  ~LazyParts() { Clear(); }
  LazyParts(const LazyParts&) = delete;
  LazyParts& operator=(const LazyParts&) = delete;

  // Null unless it was made.
  Part* Get(int kind) const { return At(kind).load(std::memory_order_acquire); }

  // Returns the part that is in place afterwards: another one if another thread was first.
  Part* Set(int kind, std::unique_ptr<Part> part) {
    Part* present = nullptr;
    if (!At(kind).compare_exchange_strong(present, part.get(), std::memory_order_acq_rel)) {
      return present;
    }
    return part.release();
  }

  template <typename F>
  void ForEach(F f) const {
    for (int kind = 0; kind < kNumKinds; ++kind) {
      if (Part* const part = Get(kind)) f(*part);
    }
  }

  // Destroys the highest kind first, because its part may use the others. No other thread may still
  // use the parts.
  void Clear() {
    for (int kind = kNumKinds; kind-- > 0;) {
      delete Get(kind);
      At(kind) = nullptr;
    }
  }

 private:
  std::atomic<Part*>& At(int kind) { return parts_[static_cast<size_t>(kind)]; }
  const std::atomic<Part*>& At(int kind) const { return parts_[static_cast<size_t>(kind)]; }

  std::array<std::atomic<Part*>, kNumKinds> parts_ = {};
};

}  // namespace vexa::fs
