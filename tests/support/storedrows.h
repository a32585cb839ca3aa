// What the cluster has in a table, asked for without the library's scanner.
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
using StoredRows = std::map<std::string, std::vector<StoredCell>>;  // by key, each with the newest first; none is empty

// Of a binary table.
StoredRows ReadStoredRows(LocalCluster* cluster, fs::Inode* table);

}  // namespace vexa::test
