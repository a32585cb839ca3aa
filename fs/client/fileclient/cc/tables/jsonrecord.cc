/*
 * Implements the record operations that do more than pass a path on to the document: nesting a
 * record, deleting a row, and listing or unwrapping values.
 */
#include "fs/client/fileclient/cc/tables/jsonrecord.h"

#include "fs/common/arena.h"

namespace vexa::fs {

void JsonRecord::set(const StringRef& field, JsonRecord* map) {
  if (field.empty()) return;
  // GetJsonRecordfromValue later returns this very pointer, so `map` must live as long as it may
  // be looked up through the document.
  map->jsonDoc_->setJsonCtx(map);
  jsonDoc_->set(field, map->jsonDoc_);
}

int JsonRecord::deleteField(const StringRef& field) {
  // An empty path that isn't null goes to the document and doesn't delete the row.
  if (field.data()) return jsonDoc_->deleteField(field);
  jsonDoc_->Times().SetDeleteTime(&kPlaceholderTime);
  return 0;
}

DocValue** JsonRecord::getArrayAndSize(const StringRef& field, int* count) const {
  const Document* const array = field.empty() ? nullptr : jsonDoc_->getArrayDoc(field);
  if (!array) return nullptr;
  const uint32_t n = array->NumChild();
  // An empty array isn't null.
  const size_t size = (n ? n : 1) * sizeof(DocValue*);
  auto** const values = reinterpret_cast<DocValue**>(userArena_->AllocateAligned(size));
  for (uint32_t i = 0; i < n; ++i) {
    const DocKeyValue* const element = array->GetChild(i);
    values[i] = element ? element->GetValue() : nullptr;
  }
  *count = static_cast<int>(n);
  return values;
}

JsonRecord* JsonRecord::GetJsonRecordfromValue(const DocValue* value, Arena* arena) {
  if (!value || value->GetType() != FIELD_TYPE_DOCUMENT) return nullptr;
  Document* const map = value->GetDocument();
  if (void* const record = map->getJsonCtx()) return static_cast<JsonRecord*>(record);
  // A new record has an empty key and isn't stored in the document, so the next call makes another
  // one.
  return arena ? arena->New<JsonRecord>(StringRef(), arena, map) : nullptr;
}

}  // namespace vexa::fs
