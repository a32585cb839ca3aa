// The C API's reads. Keys, names and columns stay the caller's.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_row_constraint.h"

namespace vexa::fs {

// What gets and scans have in common: the table, the columns and the filter. Unless told otherwise
// they return one version of each cell.
struct VexaCRead {
  VexaCRead();
  ~VexaCRead();

  // Takes a filter text in place of the last one. EINVAL for one that isn't a filter; then there
  // is none.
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
  // The result keeps what it needs itself.
  void setAllocator(Arena* head) override { apiCommonFreeArenas(head); }
  Arena* getAllocator() override { return nullptr; }

  StringRef rowKey;
  std::unique_ptr<VexaCResult> result;  // null until there is one; whoever wants it takes it
};

class VexaCScan final : public ApiCommonScan, public VexaCRead {
 public:
  StringRef getStartKey() override { return startKey; }
  StringRef getStopKey() override { return stopKey; }
  ApiCommonRowConstraint* getRowConstraint() override { return &rc; }
  const FilterMsg* getFilterMsg() override { return filter.get(); }

  StringRef startKey;
  StringRef stopKey;
  uint32_t maxRows = 32768;  // of one step
};

}  // namespace vexa::fs
