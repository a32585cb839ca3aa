/*
 * Splits paths into segments, orders them and builds byte-comparable keys. The parser has two
 * states: inBrackets_ selects NextName or NextIndex, and the delimiter that one call consumes sets
 * the state for the next. The comparator moves two parsers in step and stops at the first
 * difference or at an end, so earlier segments are known to be equal.
 */
#include "fs/common/rowfmt/fieldpath.h"

#include <algorithm>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/document.h"

namespace vexa::fs {
namespace {

int OrderOf(int64_t a, int64_t b) { return a < b ? -1 : b < a; }

int OrderOfIndexes(const StringRef& a, const StringRef& b) {  // [] is the last
  // Only the empty segment yields 1 here, so a[] sorts after a[7]; two empty ones are equal.
  if (a.empty() || b.empty()) return OrderOf(a.empty(), b.empty());
  return OrderOf(ArrayIndexOf(a), ArrayIndexOf(b));
}

}  // namespace

void JsonFieldNameParser::Init(const char* path, size_t len) {
  *this = JsonFieldNameParser();
  path_ = path;
  len_ = len;
  hasMoreFields_ = len != 0;
}

uint32_t JsonFieldNameParser::GetNextField(StringRef* segment, JsonFieldNameParserFieldType* type) {
  return inBrackets_ ? NextIndex(segment, type) : NextName(segment, type);
}

uint32_t JsonFieldNameParser::NextName(StringRef* segment, JsonFieldNameParserFieldType* type) {
  const size_t start = pos_;
  while (pos_ < len_ && path_[pos_] != '.' && path_[pos_] != '[' && path_[pos_] != ']') ++pos_;
  // A name may be empty only in the empty path, so ".a", "a..b" and "a." are malformed, as is a
  // call after the last segment.
  if (pos_ == start && len_ != 0) return kMalformed;
  *segment = {path_ + start, pos_ - start};
  if (pos_ == len_) {
    *type = JsonFieldTypeScalar;
    hasMoreFields_ = false;
    return 0;
  }
  const char delimiter = path_[pos_++];
  if (delimiter == ']') return kMalformed;
  inBrackets_ = delimiter == '[';
  *type = inBrackets_ ? JsonFieldTypeArray : JsonFieldTypeDoc;
  return 0;
}

uint32_t JsonFieldNameParser::NextIndex(StringRef* segment, JsonFieldNameParserFieldType* type) {
  const size_t start = pos_;
  while (pos_ < len_ && path_[pos_] >= '0' && path_[pos_] <= '9') ++pos_;
  if (pos_ == len_ || path_[pos_] != ']') return kMalformed;
  *segment = {path_ + start, pos_ - start};
  // The ']' and the delimiter after it are consumed together, so that a[1][2] goes from index to
  // index and a[1].b to a name. Anything else there, as in a[1]b, is malformed.
  if (++pos_ == len_) {
    *type = JsonFieldTypeScalar;
    hasMoreFields_ = false;
    return 0;
  }
  const char delimiter = path_[pos_++];
  if (delimiter != '.' && delimiter != '[') return kMalformed;
  inBrackets_ = delimiter == '[';
  *type = inBrackets_ ? JsonFieldTypeArray : JsonFieldTypeDoc;
  return 0;
}

uint32_t ArrayIndexOf(const StringRef& segment) {
  uint32_t index = 0;
  for (const char c : segment.view()) {
    if (c < '0' || c > '9') break;
    index = index * 10 + static_cast<uint32_t>(c - '0');
  }
  return index;
}

uint32_t JsonFieldNameComparator::Compare(const StringRef& a, const StringRef& b,
                                          int* compareResult) {
  JsonFieldNameParser parserA(a), parserB(b);
  StringRef segmentA, segmentB;
  JsonFieldNameParserFieldType typeA, typeB = JsonFieldTypeDoc;
  do {
    // The previous delimiter tells what this segment is; it was the same in both paths. Indexes
    // compare as numbers, so a[2] comes before a[10].
    const bool inBrackets = typeB == JsonFieldTypeArray;
    const uint32_t err =
        parserA.GetNextField(&segmentA, &typeA) | parserB.GetNextField(&segmentB, &typeB);
    if (err) return err;
    int order = inBrackets ? OrderOfIndexes(segmentA, segmentB) : segmentA.cmp(segmentB);
    // With equal segments the end sorts before '.', and '.' before '[': a, a.b, a[0].
    if (order == 0) order = OrderOf(typeA, typeB);
    if (order || typeA == JsonFieldTypeScalar) {
      *compareResult = order;
      return 0;
    }
  } while (true);
}

uint32_t JsonFieldNameComparator::CanIncludeField(const StringRef& path, const StringRef& outer,
                                                  bool* canInclude, int* compareResult) {
  JsonFieldNameParser parser(path), outerParser(outer);
  StringRef segment, outerSegment;
  JsonFieldNameParserFieldType type, outerType;
  do {
    const uint32_t err =
        parser.GetNextField(&segment, &type) | outerParser.GetNextField(&outerSegment, &outerType);
    if (err) return err;
    int order = segment.cmp(outerSegment);
    // `outer` has ended with every segment matched, as for a.b.c inside a.b. *compareResult isn't
    // written.
    if (order == 0 && outerType == JsonFieldTypeScalar) {
      *canInclude = true;
      return 0;
    }
    if (order == 0 && type == JsonFieldTypeScalar) order = -1;  // it is above `outer`
    if (order) {
      *canInclude = false;
      *compareResult = order;
      return 0;
    }
  } while (true);
}

StringRef getStackKey(Arena* arena, const std::vector<const DocKeyValue*>& ancestors,
                      const DocKeyValue* element) {
  if (element->GetKeyLen() == 0 || element->GetType() == FIELD_TYPE_ARRAY) return {};
  // One NUL follows each ancestor: a and bc around d need 2 + 1 + 3 = 6 bytes.
  size_t len = ancestors.size() + element->GetKeyLen();
  for (const DocKeyValue* const a : ancestors) len += a->GetKeyLen();
  char* const key = arena->Allocate(len);
  char* p = key;
  for (const DocKeyValue* const a : ancestors) {
    p = std::copy_n(a->GetKey(), a->GetKeyLen(), p);
    *p++ = '\0';
  }
  std::copy_n(element->GetKey(), element->GetKeyLen(), p);
  return {key, len};
}

}  // namespace vexa::fs
