// What a put tells the server about the object whose row it writes: whether to make a version id,
// whether the object is complete, its size, locks and tags.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class MSIRowInfo;

// Collects this from reserved columns among the put's cells (MSIDefaults has their names), in any
// family. Part of a put; for one thread at a time.
class MSIPutInfo {
 public:
  explicit MSIPutInfo(MSIRowInfo* row) : msiRowInfo_(row) {}

  // Whether the column's value is reported to the server.
  static bool IsReserved(std::string_view column);

  // To be called for each cell. `skipAddCell`: the cell is only a message to the server, and isn't
  // stored in the row. EINVAL, without any change, for numbers of less than 8 bytes and for tag
  // versions that are empty or longer than 63.
  int AddCell(std::string_view column, std::string_view value, int64_t ts, bool deleteColumn,
              bool* skipAddCell);

  // Lets the server make a version id, and write it into the end of the key. `key` becomes a longer
  // one, which this object owns. Works once; `flag` false does nothing.
  void setGenerateVersionId(bool flag, StringRef* key);

  // To be called before the row is sent. Makes sure that new tags only replace those that the
  // caller knew.
  void PopulateMSICheckRowParams();

 private:
  int TakeValue(std::string_view column, std::string_view value);

  MSIRowInfo* const msiRowInfo_;
  std::string transRowKey_;
  std::string oldTagVersion_;  // a number; empty: there were none
};

}  // namespace vexa::fs
