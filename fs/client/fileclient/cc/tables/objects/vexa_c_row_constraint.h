// Column families with their columns: what a get or scan wants, and what a put, append or increment
// brings. Names and values stay the caller's and are not copied.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/common/rowfmt/rowcoltime.h"
#include "fs/common/sparememory.h"

namespace vexa::fs {

// A column, or one cell to write into it.
struct VexaCKeyValue {
  StringRef qualifier;
  StringRef value;
  int64_t longValue = 0;  // of a counter, which has no other value
  bool longValueSet = false;
  int64_t ts = kRowColDefaultVersion;
  bool deleteColumn = false;

  // What is sent as the value. A counter's is its eight bytes.
  StringRef Value() const {
    if (!longValueSet) return value;
    return {reinterpret_cast<const char*>(&longValue), sizeof longValue};
  }
};

using VexaCKeyValues = std::vector<VexaCKeyValue, SpareAllocator<VexaCKeyValue>>;

struct VexaCColumnFamily {
  StringRef family;  // name
  int32_t id = 0;    // 0 until somebody has looked it up by the name
  VexaCKeyValues kvs;
  StringRef jsonData;  // of a document: the family's part, encoded
};

class VexaCRowConstraint final : public ApiCommonRowConstraint {
 public:
  // The family of this name, which is added if need be.
  VexaCColumnFamily& GetFamily(const StringRef& name);
  // A column to read, once. Without a qualifier: all of the family.
  void addColumn(const StringRef& family, const StringRef& qualifier);

  // By the families' ids; in each by qualifier, and newest first. Then the versions of a column are
  // encoded together.
  void Sort();

  // The families need their ids.
  void encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) override;

  std::vector<VexaCColumnFamily, SpareAllocator<VexaCColumnFamily>> columnFamilies;
  // The range of versions to read: the first one counts, the last doesn't. These have no bound.
  int64_t minStamp = INT64_MIN + 1;
  int64_t maxStamp = INT64_MAX;
  bool setMaxVersions = false;  // whether `numVersions` counts
  int32_t numVersions = 0;
};

}  // namespace vexa::fs
