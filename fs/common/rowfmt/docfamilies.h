// Splits a document into the parts that a table keeps in its column families. Each family except
// the default one has a field path. It holds the value at that path, without the parts that belong
// to families further down.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class DocKeyValue;
class Document;

enum class SerAction : uint32_t { Unknown, NoAction, SetBuffer, DeleteCF };

// One family's share of a document. The first three fields are the caller's.
struct SerFamInfo {
  uint32_t famId = 0;
  StringRef jsonPath;                   // empty for the default family
  uint32_t clientCompressionType = 31;  // CompressionType::OFF; nothing is compressed here

  SerAction action = SerAction::Unknown;
  StringRef serBuf;  // the serialized share; null when the document has nothing for the family
  DocKeyValue* cfRootKeyValue = nullptr;  // the element at the path, during the split
};

// Except for the default family, a buffer is a document with a single element of this name, which
// holds the value at the family's path. A document without that element deletes the family.
constexpr char kdummyKeyName[] = "v";

inline bool isDefaultPath(const StringRef& path) { return path.empty(); }

// Fills in the shares; buffers are taken from the arena. The document is sorted but otherwise stays
// the same, so that a put can be tried again. EINVAL for a malformed path and for a document that
// can't be written.
uint32_t getPerFamilySerBuffers(Arena* arena, Document* doc, std::vector<SerFamInfo>* families);

// The buffer that deletes a family, for callers with buffers of their own. It lasts as long as the
// process.
StringRef jsondeleteCFBuf();

}  // namespace vexa::fs
