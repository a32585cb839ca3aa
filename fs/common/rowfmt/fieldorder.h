// The order in which the fields of a map were inserted, which some tables keep.
#pragma once

#include <cstdint>
#include <vector>

#include "fs/common/rowfmt/bytes.h"

namespace vexa::fs {

class DocKeyValue;
class Document;

// Where a field of a merged map comes from.
struct PerElemInfo {
  DocKeyValue* field;
  uint32_t version;       // the one that created it first,
  uint32_t orderOfField;  // its place there,
  TimeAndUniq createTime;
};

// Numbers the fields anew. Fields from the same version keep their order; between versions, the
// field that was created first comes first.
void UpdateAndMergeOrderOfField(std::vector<PerElemInfo> fields);

// True for an invalid document: two fields of the same map, anywhere in it, have the same place.
bool ValidateOrderOfField(const Document* doc);

}  // namespace vexa::fs
