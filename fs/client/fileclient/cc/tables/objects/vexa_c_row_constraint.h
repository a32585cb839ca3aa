// Column families with their columns: what a get or scan wants, or what a put, append or increment
// writes. Names and values aren't copied: they belong to the caller.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/common/rowfmt/rowcoltime.h"
#include "fs/common/sparememory.h"

namespace vexa::fs {

// A column to read, or one cell to write.
struct VexaCKeyValue {
  StringRef qualifier;
  StringRef value;
  int64_t longValue = 0;  // for a counter, instead of `value`
  bool longValueSet = false;
  int64_t ts = kRowColDefaultVersion;
  bool deleteColumn = false;

  // The bytes to send. For a counter, these are its eight bytes.
  StringRef Value() const {
    if (!longValueSet) return value;
    return {reinterpret_cast<const char*>(&longValue), sizeof longValue};
  }
};

using VexaCKeyValues = std::vector<VexaCKeyValue, SpareAllocator<VexaCKeyValue>>;

struct VexaCColumnFamily {
  StringRef family;  // name
  int32_t id = 0;    // 0 until it has been looked up by name
  VexaCKeyValues kvs;
  StringRef jsonData;  // for a document: the family's part, encoded
  // Of columns to read; null while they are few.
  std::unique_ptr<std::unordered_set<std::string_view>> names;
};

class VexaCRowConstraint final : public ApiCommonRowConstraint {
 public:
  VexaCColumnFamily& FindOrAddFamily(const StringRef& name);
  // Adds a column to read, unless it is there. Without a qualifier: the whole family.
  void addColumn(const StringRef& family, const StringRef& qualifier);

  // Sorts families by id, and their cells by qualifier with the newest first, so that the versions
  // of a column are encoded together.
  void Sort();

  // The families must have their ids.
  void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) override;

  std::vector<VexaCColumnFamily, SpareAllocator<VexaCColumnFamily>> columnFamilies;
  // The versions to read, from `minStamp` up to but without `maxStamp`. By default, all.
  int64_t minStamp = INT64_MIN + 1;
  int64_t maxStamp = INT64_MAX;
  bool setMaxVersions = false;  // whether `numVersions` is used
  int32_t numVersions = 0;
};

}  // namespace vexa::fs
