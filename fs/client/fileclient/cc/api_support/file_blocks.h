// Finds the servers that hold the parts of a file.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/common/fid.h"

namespace vexa::fs {

struct BlockRange {
  uint64_t start = 0;
  uint64_t length = 0;
  // When the first 64 KiB lie with the file's own id, they are a part of their own. Otherwise they
  // count as a part of the first chunk.
  bool usePrimaryFid = false;
  // Also list the file's own id when it holds no data, before the first chunk.
  bool withEmptyPrimary = false;
};

struct FileBlock {
  uint64_t offset = 0;  // in the file
  uint64_t length = 0;  // within the range
  Fid fid = {};
  bool inPrimaryFid = false;
  bool isHole = false;  // the servers are then those of the file itself
  std::vector<CidCache::HostPort> replicas = {};
  CidCache::HostPort master = {};
};

// Lists the blocks in order. Nothing after the end of a regular file is listed. But an empty range
// before the end still gives one block, and so does anything that isn't a regular file. Waits for
// servers. 0 or an errno, then without blocks.
int FindBlocks(VexClient& client, Inode* file, const BlockRange& range,
               std::vector<FileBlock>* blocks);

// The server's name if the cluster knows one, else its address.
std::string HostOf(const CidCache::HostPort& server);
std::string HostAndPort(const CidCache::HostPort& server);  // "host:port"

}  // namespace vexa::fs
