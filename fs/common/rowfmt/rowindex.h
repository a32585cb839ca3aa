// The index of a large document: where in its bytes some of its fields begin, and the times of all
// that encloses them. With it a reader gets single fields without reading the whole row.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// An entry is made where more than this many bytes were written since the last one.
constexpr uint32_t kRowIndexInterval = 0x10000;

// Is filled while a document is written. One for each document.
class RowIndexInfo : public RowIndexBuilder {
 public:
  void StartRoot(const Document& root) override;
  void PushAndSave(const DocKeyValue* element, uint32_t offset) override;
  void Pop() override { ancestors_.pop_back(); }

  // The names down to each entry's element, separated by NULs. Strictly ascending, never empty.
  std::vector<StringRef> rowIdxKeys_;
  std::vector<RowIndexEntry> rowIdx_;
  RowIndexHeader rowIdxHeader;

 private:
  Arena arena_{ArenaDbg::TagRowIndexInfo};  // has the keys
  std::vector<const DocKeyValue*> ancestors_;
  uint32_t lastOffset_ = 0;
};

// Reads the header of a serialized document.
uint32_t DecodeRowIndexHeader(const void* buf, uint32_t len, RowIndexHeader* header);
// A document with the times of a row, but without elements.
Document* DecodeJsonDocFromRowIndexHeader(Arena* arena, const RowIndexHeader& header);

}  // namespace vexa::fs
