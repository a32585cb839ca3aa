// The names that streams have inside their tables: of column families, fields and limits.
#pragma once

#include "fs/proto/ondrel.pb.h"

namespace vexa::fs {

inline const OndrelInternalDefaults& OndrelNames() {
  return OndrelInternalDefaults::default_instance();
}

}  // namespace vexa::fs
