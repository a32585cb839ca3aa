// The C API's reads. They don't copy keys, names and columns: these belong to the caller.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"

namespace vexa::fs {

// What gets and scans have in common: the table, the columns and the filter. By default, they
// return one version of each cell.
struct VexaCRead {
  VexaCRead();
  ~VexaCRead();

  // Replaces the filter. EINVAL when the text isn't a filter; the read then has none.
  int setFilter(const StringRef& text);

  StringRef tableName;
  StringRef nsName;
  VexaCRowConstraint rc;
  std::unique_ptr<FilterMsg> filter;  // null: none
};

class VexaCGet final : public ApiCommonGet, public VexaCRead {
 public:
  explicit VexaCGet(const StringRef& key) : rowKey(key) {}

  StringRef getKey() override { return rowKey; }
  ApiCommonRowConstraint* getRowConstraint() override { return &rc; }
  const FilterMsg* getFilterMsg() override { return filter.get(); }
  int setResult(const iovec& payload, const GetResponse_Row& row, bool isJson, uint64_t schemaVn,
                Arena* arena, ParsedRow* work) override;
  bool takesRowOnAnyThread() const override { return true; }
  void dropResult() override { result.reset(); }
  // The result keeps the memory that it needs itself.
  void setAllocator(Arena* head) override { apiCommonFreeArenas(head); }
  Arena* getAllocator() override { return nullptr; }

  StringRef rowKey;
  std::unique_ptr<VexaCResult> result;  // null until there is one; whoever needs it takes it
};

class VexaCScan final : public ApiCommonScan, public VexaCRead {
 public:
  StringRef getStartKey() override { return startKey; }
  StringRef getStopKey() override { return stopKey; }
  ApiCommonRowConstraint* getRowConstraint() override { return &rc; }
  const FilterMsg* getFilterMsg() override { return filter.get(); }

  StringRef startKey;
  StringRef stopKey;
  uint32_t maxRows = 32768;  // for each step
};

}  // namespace vexa::fs
