// On which servers the parts of a file lie.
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
  // The first 64 KiB are a part of their own when they lie with the file's own id. Otherwise they
  // count as a part of the first chunk.
  bool usePrimaryFid = false;
  // Also the file's own id when it holds no data, in front of the first chunk.
  bool withEmptyPrimary = false;
};

struct FileBlock {
  uint64_t offset = 0;  // in the file
  uint64_t length = 0;  // of the range
  Fid fid = {};
  bool inPrimaryFid = false;
  bool isHole = false;  // then the servers are those of the file itself
  std::vector<CidCache::HostPort> replicas = {};
  CidCache::HostPort master = {};
};

// In their order. What lies behind the end of a regular file is left out; an empty range before it
// still has one block, like anything but a regular file. Waits for servers. 0 or an errno, with no
// blocks.
int FindBlocks(VexClient& client, Inode* file, const BlockRange& range,
               std::vector<FileBlock>* blocks);

// By name when the cluster knows one.
std::string HostOf(const CidCache::HostPort& server);
std::string HostAndPort(const CidCache::HostPort& server);  // "host:port"

}  // namespace vexa::fs
