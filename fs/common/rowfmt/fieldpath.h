// Field paths such as a.b[2].c: names separated by '.', and steps into arrays, where [] means the
// whole array. There is no escape: a name that contains '.', '[' or ']' has no path.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class DocKeyValue;

// What follows a segment of a path. It tells which type the element must have for the path to go
// on.
enum JsonFieldNameParserFieldType : uint32_t {
  JsonFieldTypeScalar,  // the end
  JsonFieldTypeDoc,     // '.'
  JsonFieldTypeArray,   // '['
};

// Splits a path into segments. It refers to the path's bytes.
class JsonFieldNameParser {
 public:
  JsonFieldNameParser() = default;
  explicit JsonFieldNameParser(const StringRef& path) { Init(path.data(), path.size()); }
  void Init(const char* path, size_t len);

  // The next segment, without its delimiters: a name, the digits of an index, or an empty one for
  // []. The empty path has one empty segment. EINVAL when the path is malformed.
  uint32_t GetNextField(StringRef* segment, JsonFieldNameParserFieldType* type);

  bool HasMoreFields() const { return hasMoreFields_; }

 private:
  uint32_t NextName(StringRef* segment, JsonFieldNameParserFieldType* type);
  uint32_t NextIndex(StringRef* segment, JsonFieldNameParserFieldType* type);

  const char* path_ = nullptr;
  size_t len_ = 0;
  size_t pos_ = 0;
  bool inBrackets_ = false;
  bool hasMoreFields_ = false;
};

// The number of an index segment: its low 32 bits; 0 for text that doesn't begin with a digit.
uint32_t ArrayIndexOf(const StringRef& segment);

// Orders paths so that each comes right before the paths inside it.
class JsonFieldNameComparator {
 public:
  // *compareResult is below 0 when path a sorts first. EINVAL when either is malformed.
  static uint32_t Compare(const StringRef& a, const StringRef& b, int* compareResult);
  // Is `path` the same as `outer`, or inside it? If not, *compareResult is their order.
  static uint32_t CanIncludeField(const StringRef& path, const StringRef& outer, bool* canInclude,
                                  int* compareResult);
};

// The full path of an element, as a key that can be compared byte by byte: the names of its
// ancestors, beginning with the outermost, and its own, separated by NULs. Empty for an element
// without a name or with an array.
StringRef getStackKey(Arena* arena, const std::vector<const DocKeyValue*>& ancestors,
                      const DocKeyValue* element);

}  // namespace vexa::fs
