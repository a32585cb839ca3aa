// Rows of documents. Each write adds a version; the library's reducer, which has its own tests,
// merges them into one document.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vexa::fs {
class Arena;
class Document;
}  // namespace vexa::fs

namespace vexa::cluster {

// Null for damaged bytes.
fs::Document* ParseDocument(fs::Arena* arena, std::string_view bytes);
// Appends the bytes of the document, which must be a root. An errno value when it can't be written.
int WriteDocument(fs::Document* document, std::string* bytes);

struct DocVersion {
  std::string_view bytes;
  int64_t time = 0;  // of the write; 0: the document contains its times
  uint32_t uniq = 0;
};

// Appends the merged versions, which may be nothing. `fields`: the paths that a reader wants; none:
// all, in a form that can be merged again. An errno value for damaged versions.
int MergeDocuments(std::span<const DocVersion> versions, const std::vector<std::string>& fields,
                   bool keepsOrder, std::string* merged);

// The time of the last write; 0 for damaged bytes.
int64_t TimeOf(std::string_view document);

// Compares a field of a document with the field "X" of another: negative, 0 or positive. False when
// there is no such field, or the types can't be compared.
bool CompareField(std::string_view document, const std::string& path, std::string_view other,
                  int* order);

// Numeric fields to read; truth values give 1 or 0. The value of a missing field stays as it is.
struct WantedNumber {
  std::string path;
  int64_t* number;
};
void ReadNumbers(std::string_view document, std::span<const WantedNumber> wanted);

}  // namespace vexa::cluster
