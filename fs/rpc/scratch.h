// Memory for bytes that are needed within one function: from the stack, unless there are many.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

namespace vexa::fs {

class Scratch {
 public:
  explicit Scratch(size_t len)
      : heap_(len > sizeof(stack_) ? new uint8_t[len] : nullptr),
        bytes_(heap_ ? heap_.get() : stack_) {}
  uint8_t* bytes() { return bytes_; }

 private:
  std::unique_ptr<uint8_t[]> heap_;
  uint8_t* const bytes_;
  uint8_t stack_[4096];
};

}  // namespace vexa::fs
