// The filters that come with get and scan requests.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "fs/proto/dbfilters.pb.h"
#include "tests/cluster/store/table.h"

namespace vexa::cluster {

// A row on its way to a reader. Filters remove cells from it.
struct FilteredRow {
  std::string_view key;
  const Schema& schema;
  std::map<int32_t, Cells> cells;
  const std::map<int32_t, std::string>& documents;
  bool last = false;  // no later row passes
};

// Applies a filter, which keeps its state for the next row in its message. Returns whether the row
// passes; `error` becomes EINVAL for an unknown filter.
bool Passes(fs::FilterMsg* filter, FilteredRow* row, int* error);

}  // namespace vexa::cluster
