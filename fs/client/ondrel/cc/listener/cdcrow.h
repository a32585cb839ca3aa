// Turns the parts of a change into text. Functions return false for what can't be expressed, or
// once the text is too long. The code is in cdcrecord.cc, cdcjsontable.cc and cdcbinarytable.cc.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;
class CDCText;
class CfIdPathMap;
class CompressedRow;
class TimeDescriptor;

struct CDCRow {
  Arena* arena;
  const CfIdPathMap& families;
  const CompressedRow& crow;
  StringRef bytes;  // the key, then the families; checked to be complete
  bool initialCopy;

  StringRef key() const;
};

// What a change did to an element of a document.
enum ChangeOp {
  COP_SET,  // gave it a value, whatever was there before
  COP_MERGE,
  COP_DELETE,
};

// Derives it from the element's times. `isWhole`: the change has the element's whole value, because
// nothing was there before or because it isn't a map.
ChangeOp getOpInfo(const TimeDescriptor& times, bool isWhole);

// These write what follows the key: the operation with its time, then the document or the
// mutations.
bool AddDocumentChange(const CDCRow& row, CDCText* text);
bool AddCellChanges(const CDCRow& row, CDCText* text);
void AddRowOp(const CDCRow& row, const char* type, uint64_t time, CDCText* text);

// How long the text may be: more than any honest change needs. Without a limit, a user who may
// write to the table could exhaust the memory of all programs that read its changes. `stored`: the
// size of the row as it is; `unpacked`: without compression. 0: the row itself is too large.
size_t MostText(size_t stored, size_t unpacked);

}  // namespace vexa::fs
