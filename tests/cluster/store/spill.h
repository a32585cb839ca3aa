// Spill files: sorted rows that bulk loads write, as they are described by their map entry. This
// reader shares nothing with the library's writer.
//
//   header 12 | key index: index block, data blocks | map entry | bloom filter | data of families
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "fs/proto/dbserver.pb.h"
#include "tests/cluster/store/chunk.h"

namespace vexa::cluster {

struct SpillRow {
  std::string key;
  std::vector<std::pair<int32_t, Piece>> families;
};

// Reads the rows of a spill file. `entry` is the one that came with the request; if it is empty, it
// is read from the file. Returns an error text, or null.
const char* ReadSpill(const ChunkTable& chunks, const fs::Fid& file, fs::SpillMapEntry entry,
                      std::vector<SpillRow>* rows);

}  // namespace vexa::cluster
