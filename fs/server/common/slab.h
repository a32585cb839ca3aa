// Pools of work areas: objects that operations need often and for a short time.
//
// A pool keeps returned objects, up to a budget of memory, and hands them out again as they were:
// no constructor runs and nothing is cleared, so the code that takes one has to set what it needs.
//
// There are no locks: a pool is used by one thread, or guarded by its owner's lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <utility>

#include "fs/common/linkedlist.h"
#include "fs/common/workarea.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}

namespace vexa::fs {

class ThreadInfo;
using ThreadInfos = google::protobuf::RepeatedPtrField<ThreadInfo>;

// What pools of all types have in common, for reports over several of them.
class BaseSlab {
 public:
  static constexpr size_t DefaultMaxFreeSize = 1 << 20;  // bytes of idle objects that a pool keeps

  virtual ~BaseSlab() = default;
  BaseSlab(const BaseSlab&) = delete;
  BaseSlab& operator=(const BaseSlab&) = delete;

  // Frees the idle objects.
  virtual void Shrink() = 0;
  // Adds an entry about each operation in progress.
  virtual void FillThreadInfos(ThreadInfos*) const {}

  const std::string& objName() const { return objName_; }
  size_t objSize() const { return objSize_; }
  int activeCount() const { return activeCount_; }  // objects in use
  int availCount() const { return availCount_; }    // idle objects
  int maxFreeCount() const { return maxFreeCount_; }
  // Doesn't free idle objects that already exceed the new limit.
  void set_maxFreeCount(int count) { maxFreeCount_ = count; }

 protected:
  BaseSlab(std::string name, size_t objSize)
      : objName_(std::move(name)),
        objSize_(objSize),
        maxFreeCount_(static_cast<int>(DefaultMaxFreeSize / objSize)) {}

  void AddThreadInfo(ThreadInfos* infos, const WADebugInfo& where, const void* wa,
                     const void* cbarg) const;

  const std::string objName_;
  const size_t objSize_;
  int maxFreeCount_;
  int activeCount_ = 0;
  int availCount_ = 0;
};

// Objects have a member `next` of their own type, which the pool uses while they are idle.
template <typename Obj>
class Slab : public BaseSlab {
 public:
  explicit Slab(std::string name) : BaseSlab(std::move(name), sizeof(Obj)) {}
  ~Slab() override { Slab::Shrink(); }

  Obj* Allocate() {
    ++activeCount_;
    Obj* const obj = availp_;
    if (!obj) return new Obj;
    availp_ = obj->next;
    --availCount_;
    return obj;
  }
  void Free(Obj* obj) {
    if (activeCount_-- <= 0) {
      fprintf(stderr, "Pool %s: freed more than it gave out\n", objName_.c_str());
      abort();
    }
    if (availCount_ >= maxFreeCount_) {
      delete obj;
      return;
    }
    obj->next = availp_;
    availp_ = obj;
    ++availCount_;
  }
  void Shrink() override {
    while (Obj* const obj = availp_) {
      availp_ = obj->next;
      --availCount_;
      delete obj;
    }
  }

 private:
  Obj* availp_ = nullptr;
};

// Also lists the objects in use, in the order in which they were taken. Objects also need an
// `activeLink` and a WADebugInfo `dbgInfo`; if they have a member `cbarg`, it is reported.
template <typename Obj>
class WASlab : public Slab<Obj> {
 public:
  using Slab<Obj>::Slab;

  Obj* Allocate() {
    Obj* const obj = Slab<Obj>::Allocate();
    obj->dbgInfo.stackValid = 0;
    active_.PushBack(obj);
    return obj;
  }
  void Free(Obj* obj) {
    active_.Remove(obj);
    Slab<Obj>::Free(obj);
  }
  Obj* FirstActive() const { return active_.Front(); }
  static Obj* NextActive(const Obj* obj) { return ActiveList::Next(obj); }

  void FillThreadInfos(ThreadInfos* infos) const override {
    for (const Obj* obj = FirstActive(); obj; obj = NextActive(obj)) {
      const void* cbarg = nullptr;
      if constexpr (requires { obj->cbarg; }) cbarg = obj->cbarg;
      if (obj->dbgInfo.stackValid) this->AddThreadInfo(infos, obj->dbgInfo, obj, cbarg);
    }
  }

 private:
  using ActiveList = LinkedList<Obj, &Obj::activeLink>;

  ActiveList active_;
};

}  // namespace vexa::fs
