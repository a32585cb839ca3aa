// Writes a row for a request: its families one after the other, each in the row-column format.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "fs/common/rowfmt/rowcol.h"

namespace vexa::fs {

class CompressedRow;

// Passes on a row's bytes and keeps track of them. The code that sends rows makes one writer for
// all of them and calls Reset before each; a put fills it (ApiCommonPut::encodeRow).
class RowWriter {
 public:
  struct Family {
    int32_t id;
    uint32_t length;
    // The range of its cells' versions. Empty (minTs > maxTs) when all cells have the default
    // version, which the server replaces.
    int64_t minTs, maxTs;
  };

  // The bytes that `encoder` writes are passed to printCB.
  RowWriter(PrinterCB printCB, void* printCBArg, bool isJson);
  RowWriter(const RowWriter&) = delete;
  RowWriter& operator=(const RowWriter&) = delete;

  void Reset();

  // Use the encoder between these two.
  void BeginFamily(int32_t id);
  void AddVersion(int64_t ts);
  // 0, or E2BIG for a family of more than 4 GiB.
  int EndFamily();

  // Copies the fields below into the row's message, except for lengths and checksum.
  void FillCompressedRow(CompressedRow* row) const;

  const bool isJson;
  RowColEncoder encoder;
  size_t length = 0;  // bytes written so far
  std::vector<Family> families;
  bool isDelete = false;  // deletes the whole row
  std::optional<int64_t> timestamp;
  std::optional<uint32_t> msUniq;  // distinguishes documents with the same time

 private:
  static void Count(void* writer, const uint8_t* bytes, size_t len);

  const PrinterCB printCB_;
  void* const printCBArg_;
  size_t familyStart_ = 0;
};

// A PrinterCB that appends to a std::string.
void AppendToString(void* string, const uint8_t* bytes, size_t len);

}  // namespace vexa::fs
