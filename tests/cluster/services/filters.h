// The filters that get and scan requests bring.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"
#include "tests/cluster/store/table.h"

namespace vexa::cluster {

// A row on its way to a reader. A filter takes cells out of it.
struct FilteredRow {
  std::string_view key;
  const Schema& schema;
  std::map<int32_t, Cells> cells;
  const std::map<int32_t, std::string>& documents;
  bool last = false;  // no row behind this one passes
};

// Applies a filter, which remembers in its message what it needs to know for the next row. Returns
// whether the row passes; `error` becomes EINVAL for a filter that isn't known.
bool Passes(fs::FilterMsg* filter, FilteredRow* row, int* error);

}  // namespace vexa::cluster
