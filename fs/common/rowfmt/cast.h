// Values of documents as keys of secondary indexes. All keys of an index have the same type;
// documents have no schema, so the value at the indexed path may have any type.
#pragma once

#include <cstdint>

#include "fs/common/rowfmt/docvalue.h"

namespace vexa::fs {

// The type of an index's key, as it is stored.
enum SIndexInfo_CastType {
  SIndexInfo_CastType_STRING,
  SIndexInfo_CastType_INT,
  SIndexInfo_CastType_SHORT,
  SIndexInfo_CastType_LONG,
  SIndexInfo_CastType_FLOAT,
  SIndexInfo_CastType_DOUBLE,
  SIndexInfo_CastType_BOOLEAN,
  SIndexInfo_CastType_BINARY,
  SIndexInfo_CastType_DATE,
  SIndexInfo_CastType_TIME,
  SIndexInfo_CastType_TIMESTAMP,
  SIndexInfo_CastType_INTERVAL,
};

// Returns the value itself when it already has the type, else a new one from the arena; a NULL
// value stays NULL. Returns null when the value can't be converted. There are no casts to SHORT,
// BINARY and INTERVAL. Texts are cut to castStringLength - 1 bytes.
DocValue* CastTo(DocValue* value, SIndexInfo_CastType castType, uint32_t castStringLength,
                 Arena* arena);

}  // namespace vexa::fs
