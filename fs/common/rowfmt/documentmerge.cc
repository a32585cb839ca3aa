/*
 * Merges several versions of a map or array into one new document, level by level. A VersionCursor
 * gathers the elements that share a key, FieldMerge decides which of them count, and MergeElement
 * makes one element of them. Where the chosen values are documents, MergeValue opens a new Level
 * and calls MergeLevel again; each level has its own cursor, so the spans of the level above stay
 * intact. Callbacks can refuse an element before it is merged and hear the outcome afterwards. The
 * result shares names, index descriptors and plain values with the versions, which have to outlive
 * it.
 */
#include "fs/common/rowfmt/documentmerge.h"

#include "fs/common/arena.h"
#include "fs/common/rowfmt/fieldmerge.h"

namespace vexa::fs {
namespace {

// No constructors run, so this suits only plain types whose items are assigned before they are
// read.
template <typename T>
T* NewArray(Arena* arena, size_t n) {
  return reinterpret_cast<T*>(arena->AllocateAligned(n * sizeof(T)));
}

}  // namespace

// Add may be called at most maxVersions times. One size fits all three arrays, because a step
// finds at most one element per version.
VersionCursor::VersionCursor(Arena* arena, size_t maxVersions)
    : versions_(NewArray<Version>(arena, maxVersions)),
      elements_(NewArray<DocKeyValue*>(arena, maxVersions)),
      found_(NewArray<uint32_t>(arena, maxVersions)) {}

void VersionCursor::Add(Document* version) {
  // Sorts the caller's document in place. Next needs the versions in the same key order to walk
  // them side by side, and Find gains a binary search.
  version->SortChildren();
  versions_[numVersions_++] = {version, 0};
}

// Versions with fields a, c and a, b give both a's, then b, then c. The span points into
// elements_, so the next call of Next or Find overwrites it.
std::span<DocKeyValue*> VersionCursor::Next() {
  numFound_ = 0;
  for (uint32_t i = 0; i < numVersions_; ++i) {
    auto& [doc, slot] = versions_[i];
    while (slot < doc->NumChild() && !doc->GetChild(slot)) ++slot;
    if (slot == doc->NumChild()) continue;
    DocKeyValue* const element = doc->GetChild(slot);
    // elements_[0] stands for the smallest key so far. A larger key waits for a later call, an
    // equal one joins, and a smaller one throws out what was found.
    const int order = numFound_ ? element->CompareKey(*elements_[0]) : 0;
    if (order > 0) continue;
    if (order < 0) numFound_ = 0;
    Found(element, i);
  }
  // Only the versions that supplied an element move on; the others offer theirs again next time.
  for (uint32_t i = 0; i < numFound_; ++i) ++versions_[found_[i]].slot;
  return {elements_, numFound_};
}

// Works for maps only, as FindElement by name returns -1 for arrays. The slots of Next aren't
// moved.
std::span<DocKeyValue*> VersionCursor::Find(const StringRef& name) {
  numFound_ = 0;
  for (uint32_t i = 0; i < numVersions_; ++i) {
    const Document* const doc = versions_[i].doc;
    const int slot = doc->FindElement(name);
    if (slot >= 0) Found(doc->GetChild(static_cast<uint32_t>(slot)), i);
  }
  return {elements_, numFound_};
}

bool DocumentMerge::MergeLevel(Level* level, FPNodes wanted) {
  Document* const merged = level->merged;
  // An empty list means that everything is wanted, and it is passed down in the same sense.
  if (wanted.empty()) {
    for (;;) {
      const std::span<DocKeyValue*> versions = level->versions.Next();
      if (versions.empty()) break;
      AppendMerged(level, versions, {});
    }
  } else if (merged->IsArray()) {
    PickElements(level, wanted);
  } else {
    MergeWantedFields(level, wanted);
  }
  // AppendElement cleared the flag each time, so it is set after the last one. It holds because
  // elements were appended in key order, which for wanted fields requires WantedFields to list
  // names in that order.
  merged->SetIsSorted(true);
  UpdateAndMergeOrderOfField(std::move(level->fieldOrder));
  // An empty map that was wanted whole stays as an empty map. If only parts were wanted and none
  // was found, false makes MergeValue return null and the field is dropped, unless the options ask
  // to keep it.
  return merged->NumChild() > 0 || wanted.empty() ||
         ((options_.isFinalReduce || options_.keepDeletes) && options_.readAllCFs);
}

void DocumentMerge::MergeWantedFields(Level* level, FPNodes wanted) {
  const std::vector<const FPTreeNodeV2*> fields = WantedFields(wanted);
  for (size_t i = 0, end; i < fields.size(); i = end) {
    const StringRef& name = fields[i]->name;
    // Nodes with the same name are taken as one group: names x, x, y give the ranges 0 to 2 and 2
    // to 3. Equal names have to be adjacent, or the field would be appended twice.
    for (end = i + 1; end < fields.size() && fields[end]->name.equals(name);) ++end;
    const std::span<DocKeyValue*> versions = level->versions.Find(name);
    if (versions.empty()) {
      ReportAbsentField(*level, name);
    } else {
      AppendMerged(level, versions, FPNodes(fields).subspan(i, end - i));
    }
  }
}

// Positions are those that a reader sees, without deleted elements.
void DocumentMerge::PickElements(Level* level, FPNodes wanted) {
  const uint32_t end = EndOfWantedElements(wanted);
  for (uint32_t position = 0; position < end;) {
    const std::span<DocKeyValue*> versions = level->versions.Next();
    if (versions.empty()) break;
    const FieldMerge field(versions, level->deleteTime);
    // Skips without raising position: if the second of three elements is deleted, the third is
    // seen at position 1.
    if (field.chosen().empty() || !(field.IsCreated() || options_.keepDeletes)) continue;
    hasPickedElements_ = true;
    const std::vector<const FPTreeNodeV2*> element = WantedElement(wanted, position);
    if (!element.empty()) {
      if (DocKeyValue* const merged = MergeElement(*level, field, element)) {
        // Replaces the index taken over from the source by the position that was counted here.
        // This makes a new descriptor, so the source's own isn't changed.
        merged->SetArrayAbsIndexAndValue(position, merged->GetValue());
        level->merged->AppendElement(merged, false);
      }
    }
    // Unwanted and refused elements count as well, so that later positions don't shift.
    ++position;
  }
}

void DocumentMerge::AppendMerged(Level* level, std::span<DocKeyValue*> versions, FPNodes wanted) {
  const FieldMerge field(versions, level->deleteTime);
  const uint32_t version = level->versions.VersionOf(field.originIndex());
  DocKeyValue* const merged = MergeElement(*level, field, wanted);
  if (!merged) return;
  level->merged->AppendElement(merged, false);
  if (merged->IsArrayElement()) return;
  const DocKeyValue& origin = *field.origin();
  merged->setOrderOfField(origin.getOrderOfField());
  // Each version numbers its fields on its own, so numbers from several versions can clash. The
  // version and create time are noted here for MergeLevel to settle the order at the end. A single
  // version's numbers can stay as they are.
  if (options_.insOrder && level->versions.size() > 1) {
    level->fieldOrder.push_back(
        {merged, version, origin.getOrderOfField(), *origin.Times().GetCreateTime()});
  }
}

// Null when the field is deleted or nothing of it is wanted.
DocKeyValue* DocumentMerge::MergeElement(const Level& level, const FieldMerge& field,
                                         FPNodes wanted) {
  // After a refusal EndField isn't called; otherwise it is, with null if nothing was kept.
  if (!StartField(field.origin())) return nullptr;
  DocKeyValue* merged = nullptr;
  if (field.IsCreated() || options_.keepDeletes) {
    if (field.chosen().empty()) {
      merged = DeleteMarker(level, field);
    } else if (DocValue* const value = MergeValue(field, wanted)) {
      merged = NewElement(field, value);
      // The enclosing map or array already has its own deletes.
      if (value->IsDocument() && !field.deleteTime().Equals(&level.deleteTime)) {
        merged->Times().SetDeleteTime(&field.deleteTime());
      }
    }
  }
  EndField(merged);
  return merged;
}

DocValue* DocumentMerge::MergeValue(const FieldMerge& field, FPNodes wanted) {
  if (WantsWhole(wanted)) wanted = {};
  const std::span<DocKeyValue* const> chosen = field.chosen();
  const Document* const first = chosen[0]->GetDocument();
  // A plain value has no parts, so it is dropped if only paths below it are wanted. Otherwise the
  // value of the first chosen version is used, not a copy.
  if (!first) return wanted.empty() ? chosen[0]->GetValue() : nullptr;
  // The positions of elements aren't known before the last merge.
  if (!options_.isFinalReduce && EndOfWantedElements(wanted) > 0) wanted = {};

  Level level{VersionCursor(arena_, chosen.size()),
              field.deleteTime(),
              Document::Alloc(arena_, false, first->IsArray()),
              {}};
  // Relies on FieldMerge choosing only documents when the first is one, since Add uses the pointer
  // at once.
  for (const DocKeyValue* const version : chosen) level.versions.Add(version->GetDocument());
  // The value is part of the merged document in the arena, so it outlasts the local level.
  return MergeLevel(&level, wanted) ? level.merged->AsDocValue() : nullptr;
}

DocKeyValue* DocumentMerge::NewElement(const FieldMerge& field, DocValue* value) {
  const DocKeyValue& origin = *field.origin();
  DocKeyValue* const element = DocKeyValue::Alloc(arena_, origin.IsArrayElement());
  if (origin.IsArrayElement()) {
    element->SetArrayKeyValue(origin.GetArrayIndexDescriptor(), value);
  } else {
    element->SetKeyValue(origin.Key(), value);
  }
  element->Times().SetCreateTime(&field.createTime());
  element->Times().SetUpdateTime(&field.updateTime());
  return element;
}

DocKeyValue* DocumentMerge::DeleteMarker(const Level& level, const FieldMerge& field) {
  const TimeAndUniq& deleteTime = field.deleteTime();
  // With the level deleted at 100 and minDelEntryTS at 110, a field deleted at 100 or 105 leaves
  // no marker, but one deleted at 120 does.
  if (deleteTime.Cmp(&level.deleteTime) <= 0 ||
      static_cast<int64_t>(deleteTime.Time()) < options_.minDelEntryTS) {
    return nullptr;
  }
  DocValue* const null = DocValue::Alloc(arena_);
  null->SetNull();
  DocKeyValue* const marker = NewElement(field, null);
  // NewElement has set a create time, and with a valid one IsDeleteMarker would be false.
  marker->Times().ResetCreateTime();
  marker->Times().SetUpdateTime(&deleteTime);
  marker->Times().SetDeleteTime(&deleteTime);
  return marker;
}

bool DocumentMerge::StartField(const DocKeyValue* field) const {
  bool wanted = true;
  for (const JsonRCRV2Callbacks& cb : callbacks_) {
    // The loop goes on after a refusal, so that all callbacks see the field.
    if (cb.kvStartCB_ && cb.kvStartCB_(cb.ctx_, field) != 0) wanted = false;
  }
  return wanted;
}

void DocumentMerge::EndField(const DocKeyValue* merged) const {
  for (const JsonRCRV2Callbacks& cb : callbacks_) {
    if (cb.kvEndCB_) cb.kvEndCB_(cb.ctx_, merged);
  }
}

// Tells the callbacks about a wanted field that was deleted together with the map around it.
void DocumentMerge::ReportAbsentField(const Level& level, const StringRef& name) {
  if (callbacks_.empty() || !level.deleteTime.IsValid()) return;
  // This null and the field below live on the stack, so a callback must not keep the pointer it
  // gets.
  DocValue null;
  null.SetNull();
  DocKeyValue field(arena_, false);
  field.SetKeyValue(name, &null);
  field.Times().SetUpdateTime(&level.deleteTime);
  field.Times().SetDeleteTime(&level.deleteTime);
  if (StartField(&field)) EndField(nullptr);
}

}  // namespace vexa::fs
