// Rows of documents to and from the bytes of their column families.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/rowfmt/docfamilies.h"

namespace vexa::fs {

class CfIdPathMap;
class JsonRecord;
struct TableSchema;

// What one family holds of a row.
struct PerCFRowCol {
  uint32_t cfid = 0;
  StringRef cfRowCol;  // a serialized document
};

// The families of a row, whose bytes follow each other, by the server's description of them.
template <typename Families>
std::vector<PerCFRowCol> PartsOf(const char* next, const Families& families) {
  std::vector<PerCFRowCol> parts;
  for (const auto& family : families) {
    if (family.length() == 0) continue;
    parts.push_back({static_cast<uint32_t>(family.id()), {next, family.length()}});
    next += family.length();
  }
  return parts;
}

// All functions return 0 or an errno value. What they make lives in the arena.
class JsonCoDec {
 public:
  // The families of a table, to encode any number of rows. They refer to the schema.
  static std::vector<SerFamInfo> FamiliesOf(const TableSchema& schema);

  // Families that have nothing of the row are left out. The record stays as it is, so that it can
  // be encoded again.
  static int encode(Arena* arena, std::vector<SerFamInfo>* families, const JsonRecord& rec,
                    std::vector<PerCFRowCol>* out);

  // Joins the families to one document, which `rec`, that has none yet, gets. It points into the
  // buffers. Without the time of the row, times that weren't stored stay placeholders.
  static int decode(Arena* arena, const CfIdPathMap& paths, std::span<const PerCFRowCol> buffers,
                    JsonRecord* rec, uint64_t rowTime = 0);
  // The same for a row of an open table. Asks the server when it has a family that is new.
  static int decode(Arena* arena, Inode* table, std::span<const PerCFRowCol> buffers,
                    JsonRecord* rec);
};

}  // namespace vexa::fs
