// The index of a large document: where in its bytes some of its fields begin, and the times of all
// that encloses them. With it a reader gets single fields without reading the whole row.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// An entry is made where more than this many bytes were written since the last one.
constexpr uint32_t kRowIndexInterval = 0x10000;

void SetRowIndexHeader(const Document& root, RowIndexHeader* header);

// Is filled while a document is written. One for each document.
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
  uint32_t readOffset = 0;  // in the document. The other two tell about the entry that it is from,
  StringRef startKey;       // unless it is 0.
  const RowIndexEntry* startRIE = nullptr;
};

// Builds a document of the wanted fields, given by their paths, as far as the pieces have them. It
// refers to the pieces and their keys. Null when there are none. rowTs, which may be null, becomes
// its row's time. EINVAL when anything is damaged.
uint32_t DecodePartialJsonDocFromBuffer(Arena* arena, const RowIndexHeader& header,
                                        std::span<const PartialReadInfo> pieces,
                                        const std::vector<StringRef>& fields,
                                        const TimeAndUniq* rowTs, bool insOrder, Document** out);

}  // namespace vexa::fs
