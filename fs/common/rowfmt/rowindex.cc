#include "fs/common/rowfmt/rowindex.h"

#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {
namespace {

void SetTime(RowTime* out, const TimeAndUniq& t) {
  out->set_time(t.Time());
  out->set_uniq(t.Uniq());
}

void SetTimes(RowIndexNodeInfo* out, const TimeDescriptor& times) {
  SetTime(out->mutable_createtime(), *times.GetCreateTime());
  SetTime(out->mutable_deletetime(), *times.GetDeleteTime());
  SetTime(out->mutable_updatetime(), *times.GetUpdateTime());
}

void SetHeader(RowIndexHeader* out, const Document& root) {
  SetTime(out->mutable_baserowtime(), root.RootTimes().timeStamp_);
  SetTimes(out->mutable_rootinfo(), root.Times());
  out->mutable_rootinfo()->set_hasdeletes(root.RootTimes().hasDeletes_);
}

}  // namespace

void RowIndexInfo::StartRoot(const Document& root) { SetHeader(&rowIdxHeader, root); }

void RowIndexInfo::PushAndSave(const DocKeyValue* element, uint32_t offset) {
  if (offset - lastOffset_ > kRowIndexInterval) {
    const StringRef key = getStackKey(&arena_, ancestors_, element);
    // Names that contain NULs could break the order of the keys.
    if (!key.empty() && (rowIdxKeys_.empty() || key.gt(rowIdxKeys_.back()))) {
      rowIdxKeys_.push_back(key);
      RowIndexEntry& entry = rowIdx_.emplace_back();
      entry.set_offset(offset);
      SetTimes(entry.add_ancestorsinfo(), element->Times());
      for (const DocKeyValue* const a : ancestors_) SetTimes(entry.add_ancestorsinfo(), a->Times());
      lastOffset_ = offset;
    }
  }
  ancestors_.push_back(element);
}

}  // namespace vexa::fs
