// Writes the byte form of documents, which docparser.h describes. A document is sized and then
// written in one go: the sizes that are kept in between become invalid when it changes.
#pragma once

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {

// Follows a document while it is written, to build an index of where its fields begin. Fields
// inside arrays are skipped.
class RowIndexBuilder {
 public:
  virtual void StartRoot(const Document& root) = 0;
  // The element begins `offset` bytes after the document's start. The elements inside it follow
  // before the call of Pop.
  virtual void PushAndSave(const DocKeyValue* element, uint32_t offset) = 0;
  virtual void Pop() = 0;

 protected:
  ~RowIndexBuilder() = default;
};

class DocumentWriter {
 public:
  // Without `storeFullTs` the times are left to the server that applies the write.
  DocumentWriter(Document* root, bool storeFullTs) : root_(root), storeFullTs_(storeFullTs) {}

  // The length of the whole serialized document. 0 when it can't be written: it has a value without
  // a type, is nested too deep or too large.
  size_t ComputeSize();
  // After ComputeSize, with nothing changed in between. A writer into memory needs that much room.
  // Sorts the document. EINVAL when a time is to be stored that has no base.
  uint32_t Write(ByteWriter* w, RowIndexBuilder* index = nullptr);

 private:
  bool IsStoredAsIs() const;
  size_t SizeOfLevel(Document* doc, const TimeAndUniq& parentTs);
  size_t SizeOfElement(DocKeyValue* element, const TimeAndUniq& parentTs, uint32_t numElements);
  size_t SizeOfValue(const DocKeyValue& element);
  uint32_t WriteLevel(Document* doc, const TimeAndUniq& parentTs, RowIndexBuilder* index);
  uint32_t WriteElement(const DocKeyValue& element, const TimeAndUniq& parentTs,
                        uint32_t numElements, RowIndexBuilder* index);
  uint32_t WriteValue(const DocKeyValue& element, RowIndexBuilder* index);

  Document* const root_;
  const bool storeFullTs_;
  size_t size_ = 0;
  uint32_t depth_ = 0;
  bool valid_ = true;
  bool hasDeletes_ = false;
  ByteWriter* w_ = nullptr;
  size_t start_ = 0;  // the writer's offset at the start of the document
};

}  // namespace vexa::fs
