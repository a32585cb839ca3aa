/*
 * Splits a range of a file into blocks, each with the servers that hold it. FindBlocks cuts the
 * range to the file's size, gets the servers of the file's own id, and walks the range: NextSpan
 * sets the length of each step, and FindServers looks up chunks that have an id of their own. The
 * list is built aside and handed over at the end, so a failure leaves no blocks.
 */
#include "fs/client/fileclient/cc/api_support/file_blocks.h"

#include <algorithm>

#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

namespace {

// How much of the range from `offset` on is on the same servers. `where` is an offset at which
// these can be looked up.
uint64_t NextSpan(const FileLayout& layout, uint64_t fileSize, bool usePrimaryFid, uint64_t offset,
                  uint64_t left, uint64_t* where) {
  *where = offset;
  const bool hasFirstPiece = layout.dataInPrimaryFid;
  if (layout.chunkSize == 0 || (hasFirstPiece && fileSize <= kFirstPiece)) return left;
  // Up to the end of the chunk: with chunks of 100 and offset 250, the span is 100 - 50 = 50.
  uint64_t span = layout.chunkSize - offset % layout.chunkSize;
  if (hasFirstPiece && offset < kFirstPiece) {
    if (usePrimaryFid) {
      span = kFirstPiece - offset;
    } else {
      *where = kFirstPiece;
    }
  }
  return std::min(span, left);
}

int FindServers(VexClient& client, Inode* file, uint64_t where, const FileBlock& primary,
                FileBlock* block) {
  const int err =
      GetFidMap(client, file, where, false, &block->fid, &block->replicas, &block->master);
  block->isHole = block->replicas.empty();
  // A hole has no servers, so it borrows those of the file, but keeps isHole set.
  if (!err && block->isHole) {
    block->replicas = primary.replicas;
    block->master = primary.master;
  }
  return err;
}

}  // namespace

int FindBlocks(VexClient& client, Inode* file, const BlockRange& range,
               std::vector<FileBlock>* blocks) {
  blocks->clear();
  const VexClntFileAttr attr = file->fattr();
  const FileLayout layout = LayoutOf(attr);
  // If chunks are no longer than the first piece, kFirstPiece lies beyond the first chunk and
  // can't stand for it in a lookup. The piece is then listed separately, whatever the caller
  // wants.
  const bool usePrimaryFid =
      range.usePrimaryFid || (layout.chunkSize <= kFirstPiece && layout.dataInPrimaryFid);
  uint64_t left = range.length;
  if (attr.isRegular()) {
    const bool isEmpty = attr.fileSize == 0;
    // An empty file gets past this only with start 0 and usePrimaryFid.
    if (isEmpty ? range.start > 0 || !usePrimaryFid : range.start >= attr.fileSize) return 0;
    left = std::min(left, attr.fileSize - range.start);
  }

  FileBlock primary = {.offset = range.start, .inPrimaryFid = true};
  if (const int err =
          GetFidMap(client, file, 0, true, &primary.fid, &primary.replicas, &primary.master)) {
    return err;
  }
  std::vector<FileBlock> found;
  for (uint64_t offset = range.start;;) {
    uint64_t where = offset, span = left;
    bool inPrimaryFid = true;
    if (attr.isRegular()) {
      span = NextSpan(layout, attr.fileSize, usePrimaryFid, offset, left, &where);
      inPrimaryFid = SliceAt(layout, where, 1).inPrimaryFid;
    }
    if (range.withEmptyPrimary && !layout.dataInPrimaryFid && found.empty() &&
        offset < kFirstPiece) {
      // Covers the same span as the chunk that follows, so the lengths can add up to more than the
      // range.
      found.push_back(primary);
      found.back().length = span;
    }
    FileBlock& block = found.emplace_back(inPrimaryFid ? primary : FileBlock());
    block.offset = offset;
    block.length = span;
    if (!inPrimaryFid) {
      if (const int err = FindServers(client, file, where, primary, &block)) return err;
    }
    offset += span;
    left -= span;
    // Tested at the end, so that an empty range still gives a block.
    if (left == 0) break;
  }
  *blocks = std::move(found);
  return 0;
}

std::string HostOf(const CidCache::HostPort& server) {
  return server.host.empty() ? server.ip.toString() : server.host;
}

std::string HostAndPort(const CidCache::HostPort& server) {
  return HostOf(server) + ':' + std::to_string(server.port);
}

}  // namespace vexa::fs
