// The merge of documents level by level, for JsonRCRV2.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs/common/rowfmt/fieldorder.h"
#include "fs/common/rowfmt/jsonreducer.h"

namespace vexa::fs {

class FieldMerge;

// Goes through the elements of all versions of a map or array, side by side.
class VersionCursor {
 public:
  VersionCursor(Arena* arena, size_t maxVersions);
  void Add(Document* version);
  size_t size() const { return numVersions_; }

  // The elements with the next key, from all versions that have it. Empty at the end.
  std::span<DocKeyValue*> Next();
  std::span<DocKeyValue*> Find(const StringRef& name);
  // Which version the i-th of these elements is from.
  uint32_t VersionOf(size_t i) const { return found_[i]; }

 private:
  struct Version {
    Document* doc;
    uint32_t slot;
  };
  void Found(DocKeyValue* element, uint32_t version) {
    elements_[numFound_] = element;
    found_[numFound_++] = version;
  }

  Version* const versions_;
  DocKeyValue** const elements_;
  uint32_t* const found_;
  uint32_t numVersions_ = 0;
  uint32_t numFound_ = 0;
};

// One merge of a row.
class DocumentMerge {
 public:
  // A map or array that is being merged.
  struct Level {
    VersionCursor versions;
    TimeAndUniq deleteTime;  // older elements are deleted
    Document* merged;        // empty at first
    std::vector<PerElemInfo> fieldOrder;
  };

  DocumentMerge(const JsonReduceOptions& options, std::span<const JsonRCRV2Callbacks> callbacks,
                Arena* arena)
      : options_(options), callbacks_(callbacks), arena_(arena) {}

  // False when none of it is wanted.
  bool MergeLevel(Level* level, FPNodes wanted);
  // Were elements of arrays picked by their position?
  bool hasPickedElements() const { return hasPickedElements_; }

 private:
  void MergeWantedFields(Level* level, FPNodes wanted);
  void PickElements(Level* level, FPNodes wanted);
  void AppendMerged(Level* level, std::span<DocKeyValue*> versions, FPNodes wanted);

  DocKeyValue* MergeElement(const Level& level, const FieldMerge& field, FPNodes wanted);
  DocValue* MergeValue(const FieldMerge& field, FPNodes wanted);
  DocKeyValue* NewElement(const FieldMerge& field, DocValue* value);
  DocKeyValue* DeleteMarker(const Level& level, const FieldMerge& field);

  bool StartField(const DocKeyValue* field) const;
  void EndField(const DocKeyValue* merged) const;
  void ReportAbsentField(const Level& level, const StringRef& name);

  const JsonReduceOptions& options_;
  const std::span<const JsonRCRV2Callbacks> callbacks_;
  Arena* const arena_;
  bool hasPickedElements_ = false;
};

}  // namespace vexa::fs
