// A byte string by pointer and length: row keys, field names, cell values. It refers to bytes that
// it doesn't own, unless CopyMem filled it.
#pragma once

#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>

namespace vexa::fs {

class Arena;

struct StringRef {
  const char* data_ = nullptr;
  size_t size_ = 0;

  constexpr StringRef() = default;
  constexpr StringRef(const char* data, size_t size) : data_(data), size_(size) {}
  constexpr StringRef(std::string_view s) : data_(s.data()), size_(s.size()) {}  // NOLINT
  StringRef(const std::string& s) : data_(s.data()), size_(s.size()) {}          // NOLINT
  constexpr StringRef(const char* text) : StringRef(std::string_view(text)) {}   // NOLINT

  const char* data() const { return data_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  std::string_view view() const { return data_ ? std::string_view(data_, size_) : ""; }

  // Compares byte by byte, with a prefix before longer strings: -1, 0 or 1. If a string has no
  // data, only the lengths are compared.
  int cmp(const StringRef& o) const {
    if (data_ && o.data_) {
      const int d = memcmp(data_, o.data_, size_ < o.size_ ? size_ : o.size_);
      if (d) return d < 0 ? -1 : 1;
    }
    return size_ < o.size_ ? -1 : size_ > o.size_;
  }
  bool equals(const StringRef& o) const { return size_ == o.size_ && cmp(o) == 0; }
  bool lt(const StringRef& o) const { return cmp(o) < 0; }
  bool le(const StringRef& o) const { return cmp(o) <= 0; }
  bool gt(const StringRef& o) const { return cmp(o) > 0; }
  bool ge(const StringRef& o) const { return cmp(o) >= 0; }

  // Becomes a copy of `src`, followed by a NUL that isn't included in size_. The copy belongs to
  // the arena; without one it is on the heap until ReleaseMem. A former copy is not released.
  void CopyMem(const StringRef& src, Arena* arena);
  // Only for copies made without an arena.
  void ReleaseMem();

  struct Less {
    bool operator()(const StringRef& a, const StringRef& b) const { return a.lt(b); }
  };
};

}  // namespace vexa::fs
