/*
 * Builds the index of a document while it is written, and prints it for tracing. ancestors_ is the
 * stack of elements that are open: PushAndSave adds one and Pop removes it, so the calls must pair
 * up. When enough bytes have passed, PushAndSave also records where the element begins.
 * rowIdxKeys_ and rowIdx_ grow together, and the same position in both means the same entry.
 */
#include "fs/common/rowfmt/rowindex.h"

#include <algorithm>
#include <cstdio>

#include "fs/common/rowfmt/debug.h"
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

void PrintTimes(const RowIndexNodeInfo& info) {
  const auto print = [](const char* name, const RowTime& t) {
    printf("%s=%llx.%llx", name, static_cast<unsigned long long>(t.time()),
           static_cast<unsigned long long>(t.uniq()));
  };
  print("u", info.updatetime());
  print(", d", info.deletetime());
  print(", c", info.createtime());
}

}  // namespace

std::atomic<bool> traceRowIndex{false};

void SetRowIndexHeader(const Document& root, RowIndexHeader* header) {
  SetTime(header->mutable_baserowtime(), root.RootTimes().timeStamp_);
  SetTimes(header->mutable_rootinfo(), root.Times());
  header->mutable_rootinfo()->set_hasdeletes(root.RootTimes().hasDeletes_);
}

// Readers split keys at the NULs, so names must not contain any. They also search the keys, which
// so have to be sorted.
bool RowIndexInfo::IsUsable(const StringRef& key) const {
  const std::string_view text = key.view();
  // An element inside two maps has a key with two NULs; a third would come from a name. The key
  // must be greater than the last one, so a repeated key is refused too.
  return !key.empty() &&
         static_cast<size_t>(std::count(text.begin(), text.end(), '\0')) == ancestors_.size() &&
         (rowIdxKeys_.empty() || key.gt(rowIdxKeys_.back()));
}

void RowIndexInfo::PushAndSave(const DocKeyValue* element, uint32_t offset) {
  // Offsets must not go down, as the difference is unsigned. Counting starts at 0: an element at
  // 65536 gets no entry, one at 65537 does.
  if (offset - lastOffset_ > kRowIndexInterval) {
    const StringRef key = getStackKey(&arena_, ancestors_, element);
    if (IsUsable(key)) {
      rowIdxKeys_.push_back(key);
      RowIndexEntry& entry = rowIdx_.emplace_back();
      entry.set_offset(offset);
      // The element's own times go first, then those of its ancestors from the outermost in;
      // BuildPath relies on this order.
      SetTimes(entry.add_ancestorsinfo(), element->Times());
      for (const DocKeyValue* const a : ancestors_) SetTimes(entry.add_ancestorsinfo(), a->Times());
      // Moves only with a new entry, so after an unusable key the very next element is tried.
      lastOffset_ = offset;
    }
  }
  // Happens with or without an entry, because Pop takes one off regardless. It comes last so that
  // the element isn't counted among its own ancestors.
  ancestors_.push_back(element);
}

void RowIndexInfo::printRowIdx() const {
  for (size_t i = 0; i < rowIdx_.size(); ++i) {
    const StringRef& key = rowIdxKeys_[i];
    printf(" Entry %zu - key: ", i);
    // The NULs between the names would end a %s early.
    fwrite(key.data(), 1, key.size(), stdout);
    printf(" (%zu) - offset %u", key.size(), static_cast<unsigned>(rowIdx_[i].offset()));
    for (const RowIndexNodeInfo& info : rowIdx_[i].ancestorsinfo()) {
      printf("(");
      PrintTimes(info);
      printf(") ");
    }
  }
  printf("(root: basetime=%llx.%llx, hasDeletes=%u, ",
         static_cast<unsigned long long>(rowIdxHeader.baserowtime().time()),
         static_cast<unsigned long long>(rowIdxHeader.baserowtime().uniq()),
         rowIdxHeader.rootinfo().hasdeletes());
  PrintTimes(rowIdxHeader.rootinfo());
  printf(", bs=%zu) \n", rowIdxHeader.ByteSizeLong());
}

}  // namespace vexa::fs
