// Random documents with all kinds of values, and changes of them, for tests that follow a table.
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

// Allocates everything in the arena. Makes the same documents in each run.
class RandomDocuments {
 public:
  // `oneFamily`: all fields belong to one column family, so maps can be replaced.
  RandomDocuments(fs::Arena* arena, bool oneFamily) : arena_(*arena), oneFamily_(oneFamily) {}

  bool Odds(unsigned n) { return random_() % n == 0; }  // one in n
  std::string Name();                                   // one of a few, some of them unusual
  fs::DocValue* Value(int depth = 0);
  // Returns what to put: a whole document, or fields to set or delete in the present one, which may
  // be null. Null when there is nothing to change.
  fs::Document* Change(const fs::Document* present);

 private:
  fs::StringRef Copy(const std::string& text);
  fs::StringRef Bytes(unsigned most);

  fs::Arena& arena_;
  const bool oneFamily_;
  std::mt19937_64 random_{27};
};

// Compares them after removing empty maps from both and sorting them.
bool DropEmptyMapsAndCompare(fs::Document* a, fs::Document* b);

}  // namespace vexa::test
