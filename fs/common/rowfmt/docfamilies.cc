#include "fs/common/rowfmt/docfamilies.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {

// While it lasts, the elements at the families' paths are left out of what encloses them, and the
// document has no row time: that of a record that was read isn't the time of the new write.
class FamilySplit {
 public:
  FamilySplit(Document* doc, std::vector<SerFamInfo>* families)
      : doc_(doc),
        rowTime_(std::exchange(doc->RootTimes().timeStamp_, TimeAndUniq())),
        families_(*families) {}
  ~FamilySplit() {
    doc_->RootTimes().timeStamp_ = rowTime_;
    for (SerFamInfo& f : families_) {
      if (f.cfRootKeyValue) f.cfRootKeyValue->leftOut_ = false;
      f.cfRootKeyValue = nullptr;  // the families may outlast the document
    }
  }

  static uint32_t SetUp(const Document* doc, SerFamInfo* family);
  static uint32_t Write(Arena* arena, Document* doc, SerFamInfo* family);

 private:
  static bool HasElements(const Document* doc) {
    const auto isOwn = [](const DocKeyValue* e) { return e && !e->leftOut_; };
    return std::any_of(doc->begin(), doc->end(), isOwn);
  }

  // Does the family's share take the place of all that the row held there? Else it is merged.
  static bool ReplacesFamily(const Document* doc, const SerFamInfo& family) {
    return doc->Times().GetDeleteTime()->IsValid() ||
           family.cfRootKeyValue->Times().GetDeleteTime()->IsValid();
  }

  Document* const doc_;
  const TimeAndUniq rowTime_;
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
    if (family->action == SerAction::SetBuffer) {
      share->set(kdummyKeyName, family->cfRootKeyValue->GetValue());
      if (!ReplacesFamily(doc, *family)) share->Times().ResetDeleteTime();
    } else {
      share->Times().SetUpdateTime(&kPlaceholderTime);
      share->Times().SetDeleteTime(&kPlaceholderTime);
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
  FamilySplit split(doc, families);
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
