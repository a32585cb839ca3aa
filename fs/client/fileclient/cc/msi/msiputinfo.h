// What a put tells the server of the object whose row it writes: whether to make a version id, that
// the object is complete, its size, locks and tags.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class MSIRowInfo;

// Gathers it from the reserved columns among the put's cells (MSIDefaults has their names), in
// whichever family. Part of a put; one thread at a time.
class MSIPutInfo {
 public:
  explicit MSIPutInfo(MSIRowInfo* row) : msiRowInfo_(row) {}

  // A column whose value the server is told of.
  static bool IsReserved(std::string_view column);

  // For each cell. `skipAddCell`: it only is a message to the server and doesn't go into the row.
  // EINVAL, and nothing has changed, for numbers of less than 8 bytes and for tag versions that are
  // empty or longer than 63.
  int AddCell(std::string_view column, std::string_view value, int64_t ts, bool deleteColumn,
              bool* skipAddCell);

  // The server makes a version id, and writes it into the end of the key: `key` becomes a longer
  // one, which belongs to this object. Once; false does nothing.
  void setGenerateVersionId(bool flag, StringRef* key);

  // Before the row leaves: new tags replace only those that the caller knew.
  void PopulateMSICheckRowParams();

 private:
  int TakeValue(std::string_view column, std::string_view value);

  MSIRowInfo* const msiRowInfo_;
  std::string transRowKey_;
  std::string oldTagVersion_;  // a number; empty: there were none
};

}  // namespace vexa::fs
