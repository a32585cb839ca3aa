// Converts rows of documents to and from the bytes of their column families.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/rowfmt/docfamilies.h"

namespace vexa::fs {

class CfIdPathMap;
class JsonRecord;
struct TableSchema;

// One family's part of a row.
struct PerCFRowCol {
  uint32_t cfid = 0;
  StringRef cfRowCol;  // a serialized document
};

// Splits a row into its families, whose bytes follow each other, as described by the server.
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

// All functions return 0 or an errno value. Their results are in the arena.
class JsonCoDec {
 public:
  // The families of a table, for encoding any number of rows. They refer to the schema.
  static std::vector<SerFamInfo> FamiliesOf(const TableSchema& schema);

  // Leaves out families without any part of the row. Doesn't change the record, so it can be
  // encoded again.
  static int encode(Arena* arena, std::vector<SerFamInfo>* families, const JsonRecord& rec,
                    std::vector<PerCFRowCol>* out);

  // Joins the families into one document and gives it to `rec`, which must have none. The document
  // refers to the buffers. Without `rowTime`, times that weren't stored remain placeholders.
  //
  // A few kilobytes can unpack to gigabytes. For rows that the program hasn't asked for, `most`
  // limits that: E2BIG when the document takes more memory. 0: no limit.
  static int decode(Arena* arena, const CfIdPathMap& paths, std::span<const PerCFRowCol> buffers,
                    JsonRecord* rec, uint64_t rowTime = 0, size_t most = 0);
  // The same for a row of an open table. If it has an unknown family, asks the server. Only rows of
  // streams have a limit: what is read of them this way is small.
  static int decode(Arena* arena, Inode* table, std::span<const PerCFRowCol> buffers,
                    JsonRecord* rec);
};

}  // namespace vexa::fs
