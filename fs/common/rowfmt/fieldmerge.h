// Decides how a field is merged that several versions of a document have. Every element knows when
// it was created, updated and deleted, so the order of the versions doesn't matter.
#pragma once

#include <cstdint>
#include <span>

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {

class FieldMerge {
 public:
  // The elements have the same key; their array is reordered. The document around the field was
  // last deleted at `outerDeleteTime`.
  FieldMerge(std::span<DocKeyValue*> versions, const TimeAndUniq& outerDeleteTime);

  // The elements that make up the field's value: maps or arrays, to be merged, or one scalar. Empty
  // when all of them are deleted.
  std::span<DocKeyValue* const> chosen() const { return chosen_; }
  bool IsCreated() const { return createTime_.IsValid(); }

  const TimeAndUniq& createTime() const { return createTime_; }
  const TimeAndUniq& updateTime() const { return updateTime_; }
  // Older elements inside the value are deleted.
  const TimeAndUniq& deleteTime() const { return deleteTime_; }

  // The element that was created first, and which one of `versions` it was. If none has a time of
  // creation, it is the first of `versions`.
  const DocKeyValue* origin() const { return origin_; }
  size_t originIndex() const { return originIndex_; }

 private:
  void DecideType(std::span<DocKeyValue* const> versions);
  void Choose(std::span<DocKeyValue*> versions);

  FIELDTYPE type_ = FIELD_TYPE_EOD;
  TimeAndUniq createTime_, updateTime_, deleteTime_;
  std::span<DocKeyValue*> chosen_;
  const DocKeyValue* origin_;
  size_t originIndex_ = 0;
};

}  // namespace vexa::fs
