/*
 * Keeps deletes by type and tells which values and other deletes they make obsolete. Each list is
 * sorted from the newest version to the oldest, and by falling entry time within a version; Add
 * keeps this order, and the binary searches depend on it. Fold copies the deletes that still
 * matter into another list.
 */
#include "fs/common/rowfmt/deletelist.h"

#include <algorithm>

namespace vexa::fs {
namespace {

using Times = std::vector<RowColTime>;

bool IsNewerVersion(const RowColTime& a, const RowColTime& b) { return a.CmpCellTS(b) > 0; }

// The deletes of exactly this version.
auto OfVersion(const Times& deletes, const RowColTime& t) {
  return std::equal_range(deletes.begin(), deletes.end(), t, IsNewerVersion);
}

// Was the delete written no earlier than t, as far as is known?
bool Covers(const RowColTime& deletion, const RowColTime& t) {
  return !deletion.HasEntryTS() || !t.HasEntryTS() || deletion.CmpEntryTS(t) >= 0;
}

}  // namespace

void RowColDeleteList::Add(const RowColTime& time, DeleteType type) {
  Times& list = delLists_[type];
  const auto [first, last] = OfVersion(list, time);
  // Finds the first delete that isn't later by entry time: a new one goes before it, and an equal
  // one isn't added twice.
  const auto place =
      std::find_if(first, last, [&](const RowColTime& t) { return t.CmpEntryTS(time) <= 0; });
  if (place == last || place->CmpEntryTS(time) != 0) list.insert(place, time);
}

void RowColDeleteList::Clear() {
  for (Times& list : delLists_) list.clear();
}

bool RowColDeleteList::Matches(const RowColTime& value) const {
  const auto isNewer = [&](const RowColTime& t) { return t.CmpEntryTS(value) > 0; };
  const Times& all = delLists_[DeleteTypeAll];
  // Everything before end has the value's version or a newer one: with versions 30, 20, 10 and a
  // value of 20, the first two are looked at.
  const auto end = std::upper_bound(all.begin(), all.end(), value, IsNewerVersion);
  if (std::any_of(all.begin(), end, isNewer)) return true;
  const auto [first, last] = OfVersion(delLists_[DeleteTypeExact], value);
  return std::any_of(first, last, isNewer);
}

bool RowColDeleteList::SubsumesDelete(const RowColTime& time, DeleteType type) const {
  const auto covers = [&](const RowColTime& t) { return Covers(t, time); };
  const Times& all = delLists_[DeleteTypeAll];
  const auto end = std::upper_bound(all.begin(), all.end(), time, IsNewerVersion);
  if (std::any_of(all.begin(), end, covers)) return true;
  // A delete of one version can't replace one that also reaches older versions.
  if (type != DeleteTypeExact) return false;
  const auto [first, last] = OfVersion(delLists_[DeleteTypeExact], time);
  return std::any_of(first, last, covers);
}

void RowColDeleteList::Fold(const RowColDeleteList* exclude, int64_t minCellTS, int64_t minEntryTS,
                            bool supportsMultiDelAll, RowColDeleteList* folded) const {
  // Has to be another list than this one and exclude, which are still read below.
  folded->Clear();
  // DeleteTypeAll comes first, so that the exact deletes it covers are dropped.
  for (const DeleteType type : {DeleteTypeAll, DeleteTypeExact}) {
    for (const RowColTime& t : delLists_[type]) {
      const bool isOld = t.CellTS() <= minCellTS || (minEntryTS != 0 && t.EntryTS() <= minEntryTS);
      if (isOld || (exclude && exclude->SubsumesDelete(t, type)) ||
          folded->SubsumesDelete(t, type)) {
        continue;
      }
      folded->delLists_[type].push_back(t);
      // Without support for several, only the newest one that remains is kept.
      if (type == DeleteTypeAll && !supportsMultiDelAll) break;
    }
  }
}

}  // namespace vexa::fs
