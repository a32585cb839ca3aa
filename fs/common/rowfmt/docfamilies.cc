#include "fs/common/rowfmt/docfamilies.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {

// Removes the families' elements from a copy of the document. It copies only the maps on the way to
// them, and no values.
class FamilySplit {
 public:
  FamilySplit(Arena* arena, Document* doc) : arena_(arena), rest_(Copy(doc)) {
    // A record that was read from a table has the time of the old write.
    rest_->RootTimes().timeStamp_ = {};
  }

  // Families inside another one come first.
  uint32_t TakeOut(SerFamInfo* family);
  // The family's share, or null when there is none.
  Document* ShareOf(const SerFamInfo& family) const;

  // The share that deletes everything that the row had there.
  static Document* Deletion(Arena* arena) {
    Document* const share = Document::Alloc(arena, true, false);
    share->Times().SetUpdateTime(&kPlaceholderTime);
    share->Times().SetDeleteTime(&kPlaceholderTime);
    return share;
  }
  static uint32_t Write(Arena* arena, Document* share, StringRef* bytes);

 private:
  Document* Copy(Document* doc) const;
  // The map that an element of a copied one holds, copied as well.
  Document* Enter(Document* doc, int slot);
  Document* Wrap(const DocKeyValue& element) const;

  Arena* const arena_;
  Document* const rest_;
  std::vector<const DocKeyValue*> entered_;  // elements whose maps have been copied
};

Document* FamilySplit::Copy(Document* doc) const {
  doc->SortChildren();
  Document* const copy = arena_->New<Document>(*doc);
  copy->asDocValue_.value.v_doc = copy;
  copy->numAllocChild_ = doc->numChild_;
  copy->child_ = reinterpret_cast<DocKeyValue**>(
      arena_->AllocateAligned(sizeof(DocKeyValue*) * doc->numChild_));
  std::copy(doc->begin(), doc->end(), copy->child_);
  return copy;
}

Document* FamilySplit::Enter(Document* doc, int slot) {
  DocKeyValue*& element = doc->child_[slot];
  if (std::find(entered_.begin(), entered_.end(), element) == entered_.end()) {
    element = arena_->New<DocKeyValue>(*element);
    element->SetValue(Copy(element->GetDocument())->AsDocValue());
    entered_.push_back(element);
  }
  return element->GetDocument();
}

uint32_t FamilySplit::TakeOut(SerFamInfo* family) {
  family->action = SerAction::NoAction;
  family->serBuf = {};
  family->cfRootKeyValue = nullptr;
  if (isDefaultPath(family->jsonPath)) {
    family->action = SerAction::SetBuffer;
    return 0;
  }
  Document* doc = rest_;
  JsonFieldNameParser path(family->jsonPath);
  for (;;) {
    StringRef name;
    JsonFieldNameParserFieldType type;
    if (const uint32_t err = path.GetNextField(&name, &type)) {
      printf("Parse failed for path=%.*s with err=%u\n", static_cast<int>(family->jsonPath.size()),
             family->jsonPath.data(), err);
      return err;
    }
    const int slot = doc->FindElement(name);
    if (slot < 0) return 0;
    DocKeyValue* const element = doc->child_[slot];
    if (type == JsonFieldTypeScalar) {
      std::copy(doc->child_ + slot + 1, doc->child_ + doc->numChild_, doc->child_ + slot);
      --doc->numChild_;
      family->cfRootKeyValue = element;
      family->action = element->IsDeleteMarker() ? SerAction::DeleteCF : SerAction::SetBuffer;
      return 0;
    }
    if (type == JsonFieldTypeArray) return 0;  // families hold fields, not elements of arrays
    if (element->GetType() != FIELD_TYPE_DOCUMENT) {
      // Another value has replaced the map that held the family.
      family->action = SerAction::DeleteCF;
      return 0;
    }
    if (const uint32_t err = element->GetDocument()->EnsureFullyDecoded()) return err;
    doc = Enter(doc, slot);
  }
}

Document* FamilySplit::ShareOf(const SerFamInfo& family) const {
  switch (family.action) {
    case SerAction::SetBuffer:
      if (!isDefaultPath(family.jsonPath)) return Wrap(*family.cfRootKeyValue);
      return rest_->NumNonNullChild() > 0 ? rest_ : nullptr;
    case SerAction::DeleteCF:
      return Deletion(arena_);
    default:
      return nullptr;
  }
}

Document* FamilySplit::Wrap(const DocKeyValue& element) const {
  Document* const share = Document::Alloc(arena_, true, false);
  share->set(kdummyKeyName, element.GetValue());
  const TimeDescriptor& times = element.Times();
  // Whether it replaces everything that the row had there. If not, it is merged.
  if (!rest_->Times().GetDeleteTime()->IsValid() && !times.GetDeleteTime()->IsValid()) {
    share->Times().ResetDeleteTime();
  }
  // A map that only leads to deletes doesn't replace a scalar.
  if (times.GetUpdateTime()->IsValid() && !times.GetCreateTime()->IsValid()) {
    share->Times().ResetCreateTime();
    share->GetChild(0)->Times().ResetCreateTime();
  }
  return share;
}

uint32_t FamilySplit::Write(Arena* arena, Document* share, StringRef* bytes) {
  DocumentWriter writer(share, false);
  const size_t size = writer.ComputeSize();
  if (size == 0) return kMalformed;
  char* const buf = arena->Allocate(size);
  *bytes = {buf, size};
  ByteWriter w(buf, size);
  return writer.Write(&w);
}

uint32_t getPerFamilySerBuffers(Arena* arena, Document* doc, std::vector<SerFamInfo>* families) {
  if (const uint32_t err = doc->EnsureFullyDecoded()) return err;
  std::vector<SerFamInfo*> innerFirst;
  for (SerFamInfo& f : *families) innerFirst.push_back(&f);
  std::sort(innerFirst.begin(), innerFirst.end(), [](const SerFamInfo* a, const SerFamInfo* b) {
    return a->jsonPath.size() > b->jsonPath.size();
  });
  FamilySplit split(arena, doc);
  for (SerFamInfo* const f : innerFirst) {
    if (const uint32_t err = split.TakeOut(f)) return err;
  }
  for (SerFamInfo& f : *families) {
    Document* const share = split.ShareOf(f);
    f.cfRootKeyValue = nullptr;  // the families may outlast the document
    if (!share) continue;
    if (const uint32_t err = FamilySplit::Write(arena, share, &f.serBuf)) return err;
    if (isDefaultPath(f.jsonPath)) doc->RootTimes().hasDeletes_ |= share->RootTimes().hasDeletes_;
  }
  return 0;
}

StringRef jsondeleteCFBuf() {
  static const auto& buf = *new std::string([] {
    Arena arena(ArenaDbg::TagMisc);
    StringRef bytes;
    FamilySplit::Write(&arena, FamilySplit::Deletion(&arena), &bytes);
    return std::string(bytes.view());
  }());
  return buf;
}

}  // namespace vexa::fs
