// How documents are read and changed by field paths.
#include <cerrno>
#include <cstdio>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {
namespace {

// Tells whether the path can go on below this element. `type` is what the path needs here: an
// array, or else a map. A scalar type would be tested as a map, so callers handle the last segment
// themselves.
bool IsContainer(const DocKeyValue* element, JsonFieldNameParserFieldType type) {
  return element->GetType() ==
         (type == JsonFieldTypeArray ? FIELD_TYPE_ARRAY : FIELD_TYPE_DOCUMENT);
}

}  // namespace

void Document::set(const StringRef& field, DocValue* value) {
  createOrInsertElement(field, value, SET);
}

// The value comes from this document's arena, and `fill` gives it its type and content before it
// is linked in. The setters below differ just in that step.
template <typename Fill>
void Document::SetNew(const StringRef& field, Fill fill) {
  DocValue* const value = DocValue::Alloc(arena_);
  fill(value);
  set(field, value);
}

void Document::set(const StringRef& field, const void* bytes, uint32_t len) {
  SetNew(field, [&](DocValue* v) { v->SetBinary(arena_, bytes, len); });
}
void Document::set(const StringRef& field, int8_t value) {
  SetNew(field, [=](DocValue* v) { v->SetInt8(value); });
}
void Document::set(const StringRef& field, int16_t value) {
  SetNew(field, [=](DocValue* v) { v->SetInt16(value); });
}
void Document::set(const StringRef& field, int64_t value) {
  SetNew(field, [=](DocValue* v) { v->SetInt64(value); });
}
void Document::set(const StringRef& field, bool value) {
  SetNew(field, [=](DocValue* v) { v->SetBool(value); });
}
void Document::set(const StringRef& field, const StringRef& text) {
  SetNew(field, [&](DocValue* v) { v->SetUtf8(arena_, text); });
}
void Document::set(const StringRef& field, Document* map) {
  SetNew(field, [=](DocValue* v) { v->SetDocument(map); });
}

void Document::setArray(const StringRef& field, DocValue* const* values, int count) {
  setOrAppendArray(field, values, count, SET);
}

void Document::appendArray(const StringRef& field, DocValue* const* values, int count) {
  setOrAppendArray(field, values, count, APPEND);
}

// Builds a new array with the indexes 0 to count - 1; a count of 0 gives an empty one. SET and
// APPEND build the same array. The mode matters only in createOrInsertElement, where it decides
// whether a root gets a delete time.
void Document::setOrAppendArray(const StringRef& field, DocValue* const* values, int count,
                                SetOrAppend mode) {
  Document* const array = Alloc(arena_, false, true);
  for (int i = 0; i < count; ++i) {
    DocKeyValue* const element = DocKeyValue::Alloc(arena_, true);
    element->SetAssocIndexWithAbsIndex(static_cast<uint32_t>(i), values[i]);
    // The caller may have built this map as a root. A root gets times of its own when a field is
    // set and is printed with the row's time, and neither fits an element of an array.
    if (element->GetDocument()) element->GetDocument()->SetIsRoot(false);
    element->Times().SetCreateTime(&kPlaceholderTime);
    element->Times().SetUpdateTime(&kPlaceholderTime);
    array->AppendElement(element, false);
  }
  createOrInsertElement(field, array->AsDocValue(), mode);
}

DocKeyValue* Document::AddNew(const StringRef& segment, DocValue* value) {
  // IsArray asks about this document, not about the value: it decides whether the new element has
  // an index or a name.
  DocKeyValue* const element = DocKeyValue::Alloc(arena_, IsArray());
  element->SetKeyValue(segment, value);
  AppendElement(element, true);
  return element;
}

// Puts an empty map or array below the segment, in the place of the value of `element`, if there is
// one. `createTime` is absent when it only leads to a delete marker.
Document* Document::AddContainer(DocKeyValue* element, const StringRef& segment, bool isArray,
                                 const TimeAndUniq& createTime) {
  Document* const child = Alloc(arena_, false, isArray);
  // Without a create time the child's own times are left as Alloc made them; the element still
  // gets its update time below.
  if (createTime.IsValid()) {
    child->Times().SetCreateTime(&createTime);
    child->Times().SetUpdateTime(&kPlaceholderTime);
  }
  if (element) {
    element->SetValue(child->AsDocValue());
  } else {
    element = AddNew(segment, child->AsDocValue());
  }
  // An absent createTime is passed on as well. FamilySplit::Wrap recognizes a map that only leads
  // to deletes by its element having an update time but no create time.
  element->Times().SetCreateTime(&createTime);
  element->Times().SetUpdateTime(&kPlaceholderTime);
  return child;
}

// Walks the path and makes what is missing. With the segments a, b and c, where a holds a number
// so far, a's number gives way to a map, b is added to it as a map, and c gets the value. Parse
// errors are printed but not returned, and containers made for earlier segments stay.
void Document::createOrInsertElement(const StringRef& field, DocValue* value, SetOrAppend mode) {
  if (isRoot_) {
    times_.SetCreateTime(&kPlaceholderTime);
    times_.SetUpdateTime(&kPlaceholderTime);
    // A delete time at the root means that the document replaces what the row had. An append
    // leaves it out, so that it is merged.
    if (mode == SET) times_.SetDeleteTime(&kPlaceholderTime);
  }
  JsonFieldNameParser path(field);
  Document* doc = this;
  for (;;) {
    StringRef segment;
    JsonFieldNameParserFieldType type;
    if (path.GetNextField(&segment, &type)) {
      printf("Failed to parse the fieldname\n");
      return;
    }
    DocKeyValue* element = doc->ElementAt(doc->FindSegment(segment));
    if (type != JsonFieldTypeScalar && (!element || !IsContainer(element, type))) {
      doc = doc->AddContainer(element, segment, type == JsonFieldTypeArray, kPlaceholderTime);
      // AddContainer has already set the element's times, and the next segment is looked up in the
      // new, empty container.
      continue;
    }
    if (!element) element = doc->AddNew(segment, value);
    // Containers on the way get these times too. A map that setDelete made has no create time, and
    // needs one now that a value is below it.
    element->Times().SetCreateTime(&kPlaceholderTime);
    element->Times().SetUpdateTime(&kPlaceholderTime);
    if (type == JsonFieldTypeScalar) {
      // Replaces the value of an element that was found. For one that AddNew just made, it is the
      // same value again.
      element->SetValue(value);
      return;
    }
    doc = element->GetDocument();
  }
}

// Unlike createOrInsertElement, this doesn't search for the segments: each gets a new element.
// Adding a, b and then a, c appends an element named a twice, so it suits paths that share no
// segments with what is there.
uint32_t Document::AddElement(const StringRef& field, DocValue* value) {
  if (isRoot_) {
    times_.SetCreateTime(&kPlaceholderTime);
    times_.SetUpdateTime(&kPlaceholderTime);
  }
  JsonFieldNameParser path(field);
  Document* doc = this;
  for (;;) {
    StringRef segment;
    JsonFieldNameParserFieldType type;
    if (const uint32_t err = path.GetNextField(&segment, &type)) {
      printf("Failed to parse the fieldname 2\n");
      return err;
    }
    Document* const child =
        type == JsonFieldTypeScalar ? nullptr : Alloc(arena_, false, type == JsonFieldTypeArray);
    DocKeyValue* const element = doc->AddNew(segment, child ? child->AsDocValue() : value);
    element->Times().SetCreateTime(&kPlaceholderTime);
    element->Times().SetUpdateTime(&kPlaceholderTime);
    if (!child) {
      // The delete time is on the field and not on the root, so the field replaces its old value
      // while the rest of the row is merged.
      element->Times().SetDeleteTime(&kPlaceholderTime);
      return 0;
    }
    doc = child;
  }
}

// Leaves a delete marker, so that the field also goes from the row that this document is merged
// with. deleteField just takes the element out of this tree.
void Document::setDelete(const StringRef& field) {
  JsonFieldNameParser path(field);
  Document* doc = this;
  for (;;) {
    StringRef segment;
    JsonFieldNameParserFieldType type;
    if (path.GetNextField(&segment, &type)) {
      printf("Failed to parse the fieldname\n");
      return;
    }
    // Done once, and only after the first segment has parsed. The root gets no create time here,
    // as a delete adds no value.
    if (doc == this && isRoot_) times_.SetUpdateTime(&kPlaceholderTime);
    DocKeyValue* element = doc->ElementAt(doc->FindSegment(segment));
    if (type != JsonFieldTypeScalar) {
      if (element && !IsContainer(element, type)) return;  // there is nothing below it
      // The containers are made even if the document lacks them, because the row may have the
      // field and the marker needs a place at its path.
      doc = element ? element->GetDocument()
                    : doc->AddContainer(nullptr, segment, type == JsonFieldTypeArray, {});
      continue;
    }
    DocValue* const null = DocValue::Alloc(arena_);
    null->SetNull();
    if (element) {
      element->SetValue(null);
    } else {
      element = doc->AddNew(segment, null);
    }
    // An element that was set before has a create time, which would make the marker look like a
    // null that was set.
    element->Times().ResetCreateTime();
    element->Times().SetUpdateTime(&kPlaceholderTime);
    element->Times().SetDeleteTime(&kPlaceholderTime);
    return;
  }
}

// A field that isn't there counts as deleted and gives 0, also when a value of another type is in
// the way. Maps and arrays that become empty stay.
int Document::deleteField(const StringRef& field) {
  JsonFieldNameParser path(field);
  Document* doc = this;
  for (;;) {
    StringRef segment;
    JsonFieldNameParserFieldType type;
    if (path.GetNextField(&segment, &type)) {
      printf("Failed to parse the fieldname in delete\n");
      return EINVAL;
    }
    const int slot = doc->FindSegment(segment);
    if (slot < 0) return 0;
    if (type == JsonFieldTypeScalar) {
      doc->RemoveChild(static_cast<uint32_t>(slot));
      return 0;
    }
    if (!IsContainer(doc->child_[slot], type)) return 0;
    doc = doc->child_[slot]->GetDocument();
  }
}

// Null stands for a missing field, for a value of another type in the way and for a malformed path
// alike. The last segment's element is returned whatever its type, so it may be a map or an array.
DocKeyValue* Document::GetKeyValueAtPath(const StringRef& field) const {
  JsonFieldNameParser path(field);
  const Document* doc = this;
  for (;;) {
    StringRef segment;
    JsonFieldNameParserFieldType type;
    if (path.GetNextField(&segment, &type)) {
      printf("Failed to parse the fieldname.\n");
      return nullptr;
    }
    DocKeyValue* const element = doc->ElementAt(doc->FindSegment(segment));
    if (!element || type == JsonFieldTypeScalar) return element;
    if (!IsContainer(element, type)) return nullptr;
    doc = element->GetDocument();
  }
}

// A path may end in "[]" to ask for a whole array. For "a[]", "[]" is found at 1 and 1 + 2 is the
// length 3, so a is looked up and has to be an array. For "a[].b" the length is 5, and the result
// is null.
DocValue* Document::getValue(const StringRef& field) const {
  const std::string_view text = field.view();
  const size_t wholeArray = text.find("[]");
  if (wholeArray == text.npos) {
    const DocKeyValue* const element = GetKeyValueAtPath(field);
    return element ? element->GetValue() : nullptr;
  }
  if (wholeArray + 2 != text.size()) {
    printf("Array IN() was used followed by subfield.\n");
    return nullptr;
  }
  DocValue* const array = getValue(text.substr(0, wholeArray));
  return array && array->IsArray() ? array : nullptr;
}

// The type has to match exactly, and nothing is converted: getLong fails for a 32-bit integer, and
// getString for binary bytes.
const DocValue* Document::ValueOfType(const StringRef& field, FIELDTYPE type) const {
  const DocValue* const value = getValue(field);
  return value && value->GetType() == type ? value : nullptr;
}

const BinaryValue* Document::getBytes(const StringRef& field) const {
  const DocValue* const v = ValueOfType(field, FIELD_TYPE_BINARY);
  return v ? v->value.v_binary : nullptr;
}

const StringValue* Document::getString(const StringRef& field) const {
  const DocValue* const v = ValueOfType(field, FIELD_TYPE_UTF8);
  return v ? v->value.v_utf8 : nullptr;
}

Document* Document::getArrayDoc(const StringRef& field) const {
  const DocValue* const v = ValueOfType(field, FIELD_TYPE_ARRAY);
  return v ? v->value.v_doc : nullptr;
}

// Missing fields and those of another type both give EINVAL, and *out keeps what it had. The
// getters below do the same.
int Document::getLong(const StringRef& field, int64_t* out) const {
  const DocValue* const v = ValueOfType(field, FIELD_TYPE_INT64);
  if (!v) return EINVAL;
  *out = v->value.v_int64;
  return 0;
}

int Document::getInt8(const StringRef& field, int8_t* out) const {
  const DocValue* const v = ValueOfType(field, FIELD_TYPE_INT8);
  if (!v) return EINVAL;
  *out = v->value.v_int8;
  return 0;
}

int Document::getBoolean(const StringRef& field, bool* out) const {
  const DocValue* const v = ValueOfType(field, FIELD_TYPE_BOOL);
  if (!v) return EINVAL;
  *out = v->value.v_bool;
  return 0;
}

// Accepts "a" and "a[]" alike, since getArrayDoc goes through getValue.
int Document::getArraySize(const StringRef& field, int* out) const {
  const Document* const array = getArrayDoc(field);
  if (!array) return EINVAL;
  *out = static_cast<int>(array->NumChild());
  return 0;
}

}  // namespace vexa::fs
