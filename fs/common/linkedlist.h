// Lists whose links are members of their elements: joining one allocates nothing, and an element
// leaves from the middle as cheaply as from the front.
//
//   struct Task { ListLink<Task> link; };
//   LinkedList<Task, &Task::link> waiting;
#pragma once

#include <cstddef>

namespace vexa::fs {

template <typename T>
struct ListLink {
  T* prev = nullptr;
  T* next = nullptr;
  void* list = nullptr;  // the list that it is in, or null

  bool linked() const { return list != nullptr; }
};

// A list is used by one thread, or guarded by its owner's lock.
template <typename T, ListLink<T> T::* kLink>
class LinkedList {
 public:
  LinkedList() = default;
  LinkedList(const LinkedList&) = delete;
  LinkedList& operator=(const LinkedList&) = delete;

  bool Empty() const { return head_ == nullptr; }
  size_t Size() const { return size_; }
  bool Contains(const T* element) const { return (element->*kLink).list == this; }
  T* Front() const { return head_; }
  T* Back() const { return tail_; }
  static T* Next(const T* element) { return (element->*kLink).next; }

  void PushBack(T* element) { Insert(element, tail_, nullptr); }
  void PushFront(T* element) { Insert(element, nullptr, head_); }
  T* PopFront() {
    T* const first = head_;
    if (first) Remove(first);
    return first;
  }
  void Remove(T* element) {
    ListLink<T>& link = element->*kLink;
    (link.prev ? (link.prev->*kLink).next : head_) = link.next;
    (link.next ? (link.next->*kLink).prev : tail_) = link.prev;
    link = {};
    --size_;
  }
  // Removes the element from the list that it is in, if any.
  static void Unlink(T* element) {
    if (void* const list = (element->*kLink).list) static_cast<LinkedList*>(list)->Remove(element);
  }

 private:
  void Insert(T* element, T* before, T* after) {
    element->*kLink = {before, after, this};
    (before ? (before->*kLink).next : head_) = element;
    (after ? (after->*kLink).prev : tail_) = element;
    ++size_;
  }

  T* head_ = nullptr;
  T* tail_ = nullptr;
  size_t size_ = 0;
};

}  // namespace vexa::fs
