// A row on its way into a request: its families one after the other, each in the row-column format.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "fs/common/rowfmt/rowcol.h"

namespace vexa::fs {

class CompressedRow;

// Hands a row's bytes on and keeps account of them. Whoever sends the row makes one writer for all
// its rows and calls Reset before each; a put fills it (ApiCommonPut::encodeRow).
class RowWriter {
 public:
  struct Family {
    int32_t id;
    uint32_t length;
    // Versions of its cells. Nothing is known of them (minTs above maxTs) when all are the latest,
    // which the server replaces.
    int64_t minTs, maxTs;
  };

  // What `encoder` writes goes to printCB.
  RowWriter(PrinterCB printCB, void* printCBArg, bool isJson);
  RowWriter(const RowWriter&) = delete;
  RowWriter& operator=(const RowWriter&) = delete;

  void Reset();

  // The encoder writes between these two.
  void BeginFamily(int32_t id);
  void AddVersion(int64_t ts);
  // 0, or E2BIG for a family of more than 4 GiB.
  int EndFamily();

  // Puts what is below into the row's message, but for lengths and checksum.
  void FillCompressedRow(CompressedRow* row) const;

  const bool isJson;
  RowColEncoder encoder;
  size_t length = 0;  // bytes written so far
  std::vector<Family> families;
  bool isDelete = false;  // of the whole row
  std::optional<int64_t> timestamp;
  std::optional<uint32_t> msUniq;  // tells documents of one time apart

 private:
  static void Count(void* writer, const uint8_t* bytes, size_t len);

  const PrinterCB printCB_;
  void* const printCBArg_;
  size_t familyStart_ = 0;
};

// A PrinterCB: appends to the std::string that it gets.
void AppendToString(void* string, const uint8_t* bytes, size_t len);

}  // namespace vexa::fs
