// Files for tests of the file client, written to the cluster block by block, without the library's
// write buffers.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/inode.h"

namespace vexa::test {

struct StoredAs {
  uint64_t chunkSize = 256 << 20;
  bool dataInPrimaryFid = true;
  int compressor = -1;  // a CompressionType; -1: plain
  bool sealed = false;  // the data is encrypted on the wire
};

// Creates a file in the cluster's root directory. Ends the process when that fails.
fs::InodeRef NewFile(fs::VexClient& client, const StoredAs& as = {});
// Creates a file with this many bytes, a multiple of 1 MiB.
fs::InodeRef NewFileOf(fs::VexClient& client, uint64_t size, const StoredAs& as = {});
std::string LastName();  // the newest file's
// Writes bytes to the file at the offset.
void Store(fs::VexClient& client, fs::Inode* file, uint64_t offset, std::string_view bytes,
           const StoredAs& as = {});

// Reads bytes of the file through the library, but past the page cache, synchronously or not.
// Returns a negative errno, or the number of bytes.
int64_t Read(fs::VexClient& client, fs::Inode* file, uint64_t offset, uint32_t length, bool isAsync,
             std::string* bytes);

// Bytes that compress to about half, different for each position and seed.
std::string SomeBytes(size_t count, uint32_t seed = 1);

}  // namespace vexa::test
