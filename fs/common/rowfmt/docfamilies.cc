#include "fs/common/rowfmt/docfamilies.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {

// While it lasts, the elements at the families' paths are left out of what encloses them.
class FamilySplit {
 public:
  explicit FamilySplit(std::vector<SerFamInfo>* families) : families_(*families) {}
  ~FamilySplit() {
    for (const SerFamInfo& f : families_) {
      if (f.cfRootKeyValue) f.cfRootKeyValue->leftOut_ = false;
    }
  }

  static uint32_t SetUp(const Document* doc, SerFamInfo* family);
  static uint32_t Write(Arena* arena, Document* doc, SerFamInfo* family);

 private:
  static bool HasElements(const Document* doc) {
    const auto isOwn = [](const DocKeyValue* e) { return e && !e->leftOut_; };
    return std::any_of(doc->begin(), doc->end(), isOwn);
  }

  std::vector<SerFamInfo>& families_;
};

uint32_t FamilySplit::SetUp(const Document* doc, SerFamInfo* family) {
  family->action = SerAction::NoAction;
  family->serBuf = {};
  family->cfRootKeyValue = nullptr;
  if (isDefaultPath(family->jsonPath)) {
    family->action = SerAction::SetBuffer;
    return 0;
  }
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
    DocKeyValue* const element = doc->GetChild(static_cast<uint32_t>(slot));
    if (type == JsonFieldTypeScalar) {
      element->leftOut_ = true;
      family->cfRootKeyValue = element;
      family->action = element->IsDeleteMarker() ? SerAction::DeleteCF : SerAction::SetBuffer;
      return 0;
    }
    if (type == JsonFieldTypeArray) return 0;  // families hold fields, not elements of arrays
    if (element->GetType() != FIELD_TYPE_DOCUMENT) {
      // Another value has taken the place of the map that held the family.
      family->action = SerAction::DeleteCF;
      return 0;
    }
    doc = element->GetDocument();
  }
}

uint32_t FamilySplit::Write(Arena* arena, Document* doc, SerFamInfo* family) {
  if (family->action == SerAction::NoAction) return 0;
  Document* share = doc;
  if (!isDefaultPath(family->jsonPath)) {
    share = Document::Alloc(arena, true, false);
    share->Times().SetUpdateTime(&kPlaceholderTime);
    share->Times().SetDeleteTime(&kPlaceholderTime);
    if (family->action == SerAction::SetBuffer) {
      share->set(kdummyKeyName, family->cfRootKeyValue->GetValue());
    }
  } else if (!HasElements(doc)) {
    return 0;
  }
  DocumentWriter writer(share, false);
  const size_t size = writer.ComputeSize();
  if (size == 0) return kMalformed;
  char* const buf = arena->Allocate(size);
  family->serBuf = {buf, size};
  ByteWriter w(buf, size);
  return writer.Write(&w);
}

uint32_t getPerFamilySerBuffers(Arena* arena, Document* doc, std::vector<SerFamInfo>* families) {
  if (const uint32_t err = doc->EnsureFullyDecoded()) return err;
  FamilySplit split(families);
  for (SerFamInfo& f : *families) {
    if (const uint32_t err = split.SetUp(doc, &f)) return err;
  }
  for (SerFamInfo& f : *families) {
    if (const uint32_t err = split.Write(arena, doc, &f)) return err;
  }
  return 0;
}

StringRef jsondeleteCFBuf() {
  static const auto& buf = *new std::string([] {
    Arena arena(ArenaDbg::TagMisc);
    SerFamInfo family;
    family.jsonPath = kdummyKeyName;
    family.action = SerAction::DeleteCF;
    FamilySplit::Write(&arena, nullptr, &family);
    return std::string(family.serBuf.view());
  }());
  return buf;
}

}  // namespace vexa::fs
