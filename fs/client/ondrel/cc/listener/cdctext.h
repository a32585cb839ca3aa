// Builds the text of a change.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <string_view>

#include "fs/common/arena.h"
#include "fs/common/mutex.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class DocValue;
struct DecimalValue;

// New text goes to the end.
class CDCText {
 public:
  // `most`: beyond this size IsTooLong is true, and values are left out.
  CDCText(Arena* arena, size_t expectedSize, size_t most);

  void Add(std::string_view text) {
    if (text.empty()) return;
    memcpy(Room(text.size()), text.data(), text.size());
    size_ += text.size();
  }
  void Add(char c) { *Room(1) = c, ++size_; }
  void AddNumber(int64_t number);
  void AddNumber(uint64_t number);
  void AddString(const StringRef& text);
  // Adds the text as it stands between the quotes of a string.
  void AddEscaped(const StringRef& text);
  void AddBase64(const StringRef& bytes);
  // {"$binary":"..."}
  void AddBinary(const StringRef& bytes);
  // Any value but maps and arrays.
  void AddValue(const DocValue& value);

  // A piece of the text that is already there.
  struct Part {
    size_t start = 0, size = 0;
  };
  void Repeat(const Part& part) {
    char* const end = Room(part.size);
    memcpy(end, data_ + part.start, part.size);
    size_ += part.size;
  }

  size_t size() const { return size_; }
  bool IsTooLong() const { return isCut_ || size_ > most_; }
  void SetMost(size_t most) { most_ = most; }
  static constexpr size_t kHuge = 4 << 20;
  // For large documents, which take up to a hundred times their size until their text is complete.
  // Waits until other threads are making such texts of less than 16 MB of documents, and none from
  // a document above kHuge if this one is. The turn ends with this object.
  void AwaitTurn(size_t documentSize) { turn_.emplace(documentSize); }
  void CutTo(size_t size) { size_ = size; }
  // The text in the arena, which has nothing else that is large.
  StringRef Finish();

 private:
  class Turn {
   public:
    explicit Turn(size_t documentSize);
    ~Turn();

   private:
    struct Turns;
    const size_t size_;
    std::optional<MutexLock> huge_;
  };

  // Where the next `n` bytes go. The caller writes them and raises size_.
  char* Room(size_t n) {
    if (n > limit_ - size_) Grow(n);
    return data_ + size_;
  }
  void Grow(size_t n);
  // Called before each piece of a long value, which has at least `n` bytes. True: the piece is left
  // out, and the text stays too long.
  bool CutIfTooLong(size_t n) {
    isCut_ |= size_ + n > most_;
    return isCut_;
  }

  void AddEscaped(char c);
  void AddUntagged(const DocValue& value);
  void AddDecimal(const DecimalValue& value);
  void AddTime(const DocValue& value);
  void AddDay(int64_t days);
  void AddTimeOfDay(int64_t ms);
  void AddInterval(int64_t ms);

  Arena* const arena_;
  std::optional<Turn> turn_;
  size_t most_;
  bool isCut_ = false;
  size_t longDecimals_ = 0;  // bytes so far
  char* data_ = nullptr;
  std::unique_ptr<Arena> large_;  // owns the text unless that is small and in the arena
  size_t size_ = 0;
  size_t limit_ = 0;
};

}  // namespace vexa::fs
