// Reads the byte form of documents:
//
//   root header, root times (elementtimes.h)
//   elements, a 0 byte    plain, or compressed in chunks (chunks.h)
//
// Each element has its type, sizes, times, name or index, and value; the value of a map or array
// is its elements and a 0 byte. The tree points into the buffer, which has to last as long.
//
// Errors are kMalformed, kNeedMoreBytes, what a callback returned, or a codec's.
#pragma once

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {

// How deep maps and arrays may be nested. Deeper documents are neither read nor written, because
// each level takes some of the thread's stack.
constexpr uint32_t kMaxDocumentDepth = 1024;

// Called while a document is parsed. A result other than 0 ends the parsing and is returned. All
// except KvStartNode may be null.
struct JsonParserCallbacks {
  void* ctx;
  void (*DocStartNode)(void* ctx, Document* doc);
  int (*KvStartNode)(void* ctx, DocKeyValue* element, int offset);  // its value isn't read yet
  int (*KvEndNode)(void* ctx, DocKeyValue* element);
  void (*DocEndNode)(void* ctx, Document* doc);
};

// Parses `buf` into a new root map, which the caller gets even after an error. A document that was
// stored without its row's time gets `rowTs`, when that isn't null.
uint32_t DecodeJsonDocFromBuffer(Arena* arena, const void* buf, uint32_t len, bool fullDecode,
                                 const TimeAndUniq* rowTs,
                                 const JsonParserCallbacks* const* callbacks, uint32_t numCallbacks,
                                 Document** out);

// The single steps, for callers that read only parts of a document.
class DocumentParser {
 public:
  explicit DocumentParser(ByteReader* r, const JsonParserCallbacks* const* callbacks = nullptr,
                          uint32_t numCallbacks = 0)
      : r_(r), callbacks_(callbacks), numCallbacks_(numCallbacks) {}
  // For reading a slice of a document, which may end within an element: that isn't reported.
  void SetQuiet() { quiet_ = true; }

  // Reads the header and times of a root. The body follows.
  uint32_t ParseDocHeader(Document* root);
  // Appends the elements from the reader's position up to the next 0 byte, and skips that. Their
  // times are relative to `parentTs`. After an error, elements that were cut short are missing, but
  // maps and arrays keep the elements that were read.
  uint32_t ParseDocBody(Document* doc, const TimeAndUniq& rowTs, const TimeAndUniq& parentTs);

 private:
  friend class Document;

  uint32_t ParseRootBody(Document* root);
  uint32_t ParseLevel(Document* doc, const TimeAndUniq& parentTs);
  uint32_t ParseElement(DocKeyValue* element, const TimeAndUniq& parentTs);
  uint32_t ParseKey(DocKeyValue* element, uint32_t keySize);
  uint32_t ParseValue(DocKeyValue* element, uint32_t valueSize);

  ByteReader* r_;
  const JsonParserCallbacks* const* const callbacks_;
  const uint32_t numCallbacks_;
  TimeAndUniq rowTs_;
  uint32_t depth_ = 0;
  bool hasDeletes_ = false;  // there were delete markers so far
  bool quiet_ = false;
};

}  // namespace vexa::fs
