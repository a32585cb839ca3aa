// Documents with all kinds of values, and changes of them, for tests that follow a table.
#pragma once

#include <random>
#include <string>

#include "fs/server/db/stringref.h"

namespace vexa::fs {
class Arena;
class DocValue;
class Document;
}  // namespace vexa::fs

namespace vexa::test {

// What it makes lives in the arena. The same in each run.
class RandomDocuments {
 public:
  // `oneFamily`: maps can be replaced, as nothing in them belongs to another column family.
  RandomDocuments(fs::Arena* arena, bool oneFamily) : arena_(*arena), oneFamily_(oneFamily) {}

  bool Odds(unsigned n) { return random_() % n == 0; }  // one in n
  std::string Name();                                   // one of a few, some of them odd
  fs::DocValue* Value(int depth = 0);
  // To be put: a whole document, or fields that are set or deleted in the present one, which may be
  // null. Null when nothing came to mind.
  fs::Document* Change(const fs::Document* present);

 private:
  fs::StringRef Copy(const std::string& text);
  fs::StringRef Bytes(unsigned most);

  fs::Arena& arena_;
  const bool oneFamily_;
  std::mt19937_64 random_{27};
};

// Removes maps that are empty from both, and sorts them.
bool SameButForEmptyMaps(fs::Document* a, fs::Document* b);

}  // namespace vexa::test
