// The index of a large document: where some of its fields begin, and the times of everything around
// them. With it, single fields can be read without the whole row.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// A new entry is made when more than this many bytes were written since the last one.
constexpr uint32_t kRowIndexInterval = 0x10000;

void SetRowIndexHeader(const Document& root, RowIndexHeader* header);

// Filled while a document is written; each document needs its own.
class RowIndexInfo : public RowIndexBuilder {
 public:
  void StartRoot(const Document& root) override { SetRowIndexHeader(root, &rowIdxHeader); }
  void PushAndSave(const DocKeyValue* element, uint32_t offset) override;
  void Pop() override { ancestors_.pop_back(); }

  // For traceRowIndex.
  void printRowIdx() const;

  // The names down to each entry's element, separated by NULs. Strictly ascending, never empty.
  std::vector<StringRef> rowIdxKeys_;
  std::vector<RowIndexEntry> rowIdx_;
  RowIndexHeader rowIdxHeader;

 private:
  bool IsUsable(const StringRef& key) const;

  Arena arena_{ArenaDbg::TagRowIndexInfo};  // has the keys
  std::vector<const DocKeyValue*> ancestors_;
  uint32_t lastOffset_ = 0;
};

// Reads the header of a serialized document.
uint32_t DecodeRowIndexHeader(const void* buf, uint32_t len, RowIndexHeader* header);
// A root map with the times of the row, but without elements.
Document* DecodeJsonDocFromRowIndexHeader(Arena* arena, const RowIndexHeader& header);

// A piece of a serialized document that was read for some fields. It can end anywhere.
struct PartialReadInfo {
  StringRef buf;
  uint32_t readOffset = 0;  // in the document
  // The index entry where the piece begins, unless the offset is 0.
  StringRef startKey;
  const RowIndexEntry* startRIE = nullptr;
};

// Builds a document from the wanted fields, which are given by their paths, as far as the pieces
// have them; null when they have none. The document refers to the pieces and their keys. rowTs,
// which may be null, becomes its row's time. EINVAL when anything is damaged.
uint32_t DecodePartialJsonDocFromBuffer(Arena* arena, const RowIndexHeader& header,
                                        std::span<const PartialReadInfo> pieces,
                                        const std::vector<StringRef>& fields,
                                        const TimeAndUniq* rowTs, bool insOrder, Document** out);

}  // namespace vexa::fs
