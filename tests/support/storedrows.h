// A table's rows as the cluster has stored them, read without the library's scanner.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/inode.h"
#include "tests/support/cluster.h"

namespace vexa::test {

struct StoredCell {
  int32_t family;
  std::string value;
  int64_t ts;
};
// By key. Each row has at least one cell; the newest come first.
using StoredRows = std::map<std::string, std::vector<StoredCell>>;

// For binary tables.
StoredRows ReadStoredRows(LocalCluster* cluster, fs::Inode* table);

}  // namespace vexa::test
