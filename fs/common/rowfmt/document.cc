/*
 * Builds, searches, compares and copies document trees that live in an arena. AppendElement fills
 * the slots, and the lookups find an element again by name, by array position or by insertion
 * number. They share the sorted_ flag: SortChildren sets it, AppendElement clears it, and
 * FindElement picks a binary search when it is set. An element's key is a name or an index
 * descriptor kept in one union, so isArrayElement_ decides which of the two may be read.
 * CopyToArena rebuilds a tree slot by slot, but takes over a partly decoded root as bytes.
 */
#include "fs/common/rowfmt/document.h"

#include <algorithm>
#include <cstring>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {
namespace {

StringRef CopyText(const StringRef& text, Arena* arena) {
  // An empty text takes no arena memory, and its data pointer, which may be null, doesn't reach
  // memcpy.
  if (text.empty()) return {};
  return {static_cast<char*>(memcpy(arena->Allocate(text.size()), text.data(), text.size())),
          text.size()};
}

}  // namespace

int ArrayIndexDescriptor::Compare(const ArrayIndexDescriptor& o) const {
  // Absolute indexes sort before associative ones, whatever their times.
  if (type_ != o.type_) return type_ < o.type_ ? -1 : 1;
  if (index_.time_ != o.index_.time_) {
    // Only the low 32 bits of the difference are used, because stored arrays have this order.
    const int32_t d = static_cast<int32_t>(index_.time_ - o.index_.time_);
    if (d) return d;
  } else if (index_.uniq_ != o.index_.uniq_) {
    return index_.uniq_ < o.index_.uniq_ ? -1 : 1;
  }
  // If either side has no uniq_ bytes, the two count as equal here. Otherwise the shared bytes
  // decide, then the length: sizes 2 and 4 with the same first two bytes give -2.
  if (uniqSize_ == 0 || o.uniqSize_ == 0) return 0;
  const int d = memcmp(uniq_, o.uniq_, std::min(uniqSize_, o.uniqSize_));
  return d ? d : uniqSize_ - o.uniqSize_;
}

DocKeyValue* DocKeyValue::Alloc(Arena* arena, bool isArrayElement) {
  return arena->New<DocKeyValue>(arena, isArrayElement);
}

void DocKeyValue::SetKeyValue(const StringRef& name, DocValue* value) {
  if (isArrayElement_) return SetArrayAbsIndexAndValue(ArrayIndexOf(name), value);
  SetKey(name);
  value_ = value;
}

void DocKeyValue::SetArrayAbsIndexAndValue(uint32_t index, DocValue* value) {
  // A new descriptor is made because index_ may point to one that another element shares, as after
  // DocumentMerge::NewElement. Changing that one in place would move both elements.
  ArrayIndexDescriptor* const d = arena_->New<ArrayIndexDescriptor>();
  d->index_.time_ = index;
  SetArrayKeyValue(d, value);
}

void DocKeyValue::SetAssocIndexWithAbsIndex(uint32_t index, DocValue* value) {
  ArrayIndexDescriptor* const d = arena_->New<ArrayIndexDescriptor>();
  d->type_ = ArrayIndexTypeAssociative;
  // The flag says that time_ holds a position although the type is associative. FindElement looks
  // up such an element by its slot, not by time_.
  d->assocIndexAsAbsIndex_ = true;
  d->index_.time_ = index;
  SetArrayKeyValue(d, value);
}

void DocKeyValue::SetArrayKeyValue(const ArrayIndexDescriptor* index, DocValue* value) {
  index_ = index;
  value_ = value;
}

void DocKeyValue::SetDocument(Document* doc) {
  value_ = DocValue::Alloc(arena_);
  if (isArrayElement_) {
    value_->SetArray(doc);
  } else {
    value_->SetDocument(doc);
  }
}

// Both elements must be of the same kind, since only this one's isArrayElement_ is checked before
// the union of the other is read.
int DocKeyValue::CompareKey(const DocKeyValue& other) const {
  if (isArrayElement_) return index_->Compare(*other.index_);
  return Key().cmp(other.Key());
}

DocKeyValue* DocKeyValue::CopyToArena(Arena* newArena) const {
  DocKeyValue* const copy = Alloc(newArena, isArrayElement_);
  if (isArrayElement_) {
    // The descriptor is copied by value; with the pointer alone, the copy would still depend on
    // the old arena.
    copy->index_ = newArena->New<ArrayIndexDescriptor>(*index_);
  } else {
    copy->SetKey(CopyText(Key(), newArena));
  }
  copy->orderOfField_ = orderOfField_;
  copy->times_ = times_;
  if (value_) copy->value_ = value_->CopyToArena(newArena);
  return copy;
}

Document* Document::Alloc(Arena* arena, bool isRoot, bool isArray) {
  return arena->New<Document>(arena, isRoot, isArray);
}

Document::Document(Arena* arena, bool isRoot, bool isArray) : arena_(arena), isRoot_(isRoot) {
  asDocValue_.SetDocument(this);
  // This comes last because the type in asDocValue_ is what IsArray reads, and it has to be the
  // final word on the kind.
  SetIsArray(isArray);
}

uint32_t Document::NumNonNullChild() const {
  // numChild_ also counts emptied slots: five slots with two of them removed give 3.
  return numChild_ - static_cast<uint32_t>(std::count(begin(), end(), nullptr));
}

void Document::AppendElement(DocKeyValue* element, bool setOrderOfField) {
  sorted_ = false;
  if (numChild_ == numAllocChild_) {
    // Capacity goes 8, 16, 32 and so on. A copy made by CopyToArena starts with no spare slots, so
    // one with 3 elements grows to 6, and an empty one to 8. The old slot array is left to the
    // arena.
    numAllocChild_ = numAllocChild_ ? 2 * numAllocChild_ : 8;
    const size_t size = sizeof(DocKeyValue*) * numAllocChild_;
    DocKeyValue** const larger = reinterpret_cast<DocKeyValue**>(arena_->AllocateAligned(size));
    std::copy_n(child_, numChild_, larger);
    child_ = larger;
  }
  // The number is the slot before the increment, so the first field gets 0. Removed elements keep
  // their slots, so their numbers aren't handed out again.
  if (setOrderOfField) element->setOrderOfField(numChild_);
  child_[numChild_++] = element;
}

int Document::FindElement(const StringRef& name) const {
  if (IsArray()) return -1;
  const auto has = [&](const DocKeyValue* e) { return e && e->Key().equals(name); };
  // Empty slots count as smaller than any name, which matches Comparator, where they sort first.
  // The binary search would go astray if the two disagreed.
  const auto before = [](const DocKeyValue* e, const StringRef& n) { return !e || e->Key().lt(n); };
  DocKeyValue* const* const found =
      sorted_ ? std::lower_bound(begin(), end(), name, before) : std::find_if(begin(), end(), has);
  // lower_bound returns the first name that isn't smaller, which may be a different one, so the
  // match is checked again.
  return found != end() && has(*found) ? static_cast<int>(found - begin()) : -1;
}

int Document::FindElement(uint32_t arrayIndex) const {
  if (!IsArray()) return -1;
  // If an array was set or read as a whole, its elements are found by their place; if not, by their
  // position in the stored array.
  const auto isAbsolute = [](const DocKeyValue* e) {
    return e->GetArrayIndexDescriptor()->GetIndexType() == ArrayIndexTypeAbsolute;
  };
  // With two elements at absolute positions 2 and 5, index 5 is past the slots and the search
  // below finds slot 1. Index 1 hits slot 1, but that element is absolute, so the search goes on
  // and returns -1.
  if (arrayIndex < numChild_ && child_[arrayIndex] && !isAbsolute(child_[arrayIndex])) {
    return static_cast<int>(arrayIndex);
  }
  const auto has = [&](const DocKeyValue* e) {
    return e && isAbsolute(e) && e->GetArrayIndexDescriptor()->index_.time_ == arrayIndex;
  };
  DocKeyValue* const* const found = std::find_if(begin(), end(), has);
  return found != end() ? static_cast<int>(found - begin()) : -1;
}

int Document::FindSegment(const StringRef& segment) const {
  return IsArray() ? FindElement(ArrayIndexOf(segment)) : FindElement(segment);
}

DocKeyValue* Document::GetKeyValueAtOrderIndex(uint32_t order) const {
  // Sorting moves elements but leaves their numbers alone, so the number can't serve as a slot and
  // all slots are searched.
  const auto has = [&](const DocKeyValue* e) { return e && e->getOrderOfField() == order; };
  DocKeyValue* const* const found = std::find_if(begin(), end(), has);
  return found != end() ? *found : nullptr;
}

void Document::SortChildren() {
  if (!sorted_ && !IsArray()) std::sort(child_, child_ + numChild_, DocKeyValue::Comparator);
  // Arrays get the flag too, though nothing was moved.
  sorted_ = true;
}

void Document::SortRecursive() {
  SortChildren();
  for (const DocKeyValue* const e : *this) {
    // Children are visited even if this map was already sorted, because its flag says nothing
    // about the levels below.
    if (e && e->GetDocument()) e->GetDocument()->SortRecursive();
  }
}

bool Document::Equals(const Document* other, bool sameTypes) const {
  if (!other || IsArray() != other->IsArray()) return false;
  // Steps over empty slots, so that a, (empty), b equals a, b. Returns null once the slots run
  // out.
  const auto nextOf = [](const Document* doc, uint32_t* slot) {
    const DocKeyValue* e = nullptr;
    while (!e && *slot < doc->numChild_) e = doc->child_[(*slot)++];
    return e;
  };
  uint32_t slot = 0, otherSlot = 0;
  while (const DocKeyValue* const mine = nextOf(this, &slot)) {
    const DocKeyValue* const theirs = nextOf(other, &otherSlot);
    if (!theirs || !mine->GetValue() || !mine->GetValue()->Equals(theirs->GetValue())) return false;
    // Elements of arrays are matched by their order alone; their indexes may differ.
    if (!IsArray() && mine->CompareKey(*theirs) != 0) return false;
    if (sameTypes && mine->GetType() != theirs->GetType()) return false;
  }
  // Anything left over in the other document makes the two unequal.
  return !nextOf(other, &otherSlot);
}

bool Document::Equals(const Document* other) const { return Equals(other, false); }
bool Document::StronglyEquals(const Document* other) const { return Equals(other, true); }

Document* Document::CopyToArena(Arena* newArena) const {
  Document* const copy = Alloc(newArena, isRoot_, IsArray());
  copy->times_ = times_;
  copy->rootTimes_ = rootTimes_;
  // Only the pointer is copied, so both documents refer to the same record.
  copy->jsonCtx_ = jsonCtx_;
  copy->createdWithJsonProjectionWithArray_ = createdWithJsonProjectionWithArray_;
  copy->sorted_ = sorted_;
  copy->isFullyDecoded_ = isFullyDecoded_;
  if (!isFullyDecoded_) {
    // The body has no elements yet, so the bytes are copied whole and bodyOffset_ stays valid in
    // the copy.
    const StringRef bytes = CopyText({reinterpret_cast<const char*>(buf_), bufLen_}, newArena);
    copy->buf_ = reinterpret_cast<const uint8_t*>(bytes.data());
    copy->bufLen_ = bufLen_;
    copy->bodyOffset_ = bodyOffset_;
    return copy;
  }
  // Empty slots are copied as well, which keeps slot numbers and the copied sorted_ flag true.
  copy->numChild_ = copy->numAllocChild_ = numChild_;
  copy->child_ =
      reinterpret_cast<DocKeyValue**>(newArena->AllocateAligned(sizeof(DocKeyValue*) * numChild_));
  const auto copyOf = [&](const DocKeyValue* e) { return e ? e->CopyToArena(newArena) : nullptr; };
  std::transform(begin(), end(), copy->child_, copyOf);
  return copy;
}

}  // namespace vexa::fs
