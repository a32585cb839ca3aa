// What the reply to a read means: where its data goes, and how it becomes plain. Data comes in
// blocks, one for each page of the file that the read touches. Each block has a checksum, and may
// be compressed; all of them together may be encrypted. A server of this host puts the blocks into
// pages of the shared segment instead; by RDMA, other servers fill these with what they would have
// sent. No I/O. Every number of the reply is checked before it is used: EPROTO.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// What was asked for, and where it goes: one piece for each page that the read touches, as fillIov
// makes them. The last piece may have more room than needed.
struct ReadBuffers {
  const iovec* iov = nullptr;
  int numIov = 0;
  uint64_t startOff = 0;  // where the request starts in its chunk
  uint32_t length = 0;
  // The same as `iov`, for when each piece lies at its proper place in a page from the pool: then
  // pages that a server of this host has filled can replace these, and nothing is copied.
  iovec* pages = nullptr;
  bool asStored = false;  // leave compressed blocks as they are

  // Where the wanted part of a page begins in that page, and how long it is.
  uint32_t StartIn(int page) const { return page == 0 ? OffsetInPage(startOff) : 0; }
  uint32_t LengthIn(int page) const {
    const uint32_t before = page == 0 ? 0 : static_cast<uint32_t>(page) * kPageSize - StartIn(0);
    return std::min(length - before, kPageSize - StartIn(page));
  }
};

// How one try receives its data. It owns the pages.
struct ReceivePlan {
  // Filled in before the request is sent if a server of this host may fill the pages: one page of
  // the segment for each page of the file. For RDMA there is one more.
  StagingPages offered;

  // Where the data that follows the reply is received.
  iovec* iov = nullptr;
  int numIov = 0;

  // Where each block's bytes are after receiving and decrypting: in the caller's buffers or, when
  // they have to be unpacked or copied, in a page. Empty when everything is in place.
  std::vector<iovec> blocks;
  StagingPages packed;
  StagingPages sealed;

  // What was wrong with the data, and in which block; -1: in all of it.
  struct Damage {
    const char* what = "";
    int block = -1;
    uint32_t crc = 0;
    uint32_t expected = 0;
  } damage;
};

// Called when the reply has been read, before its data arrives.
int PlanReceive(const ReadFileResponse& reply, const ReadBuffers& buffers, int payloadLength,
                bool hasRdmaPayload, ReceivePlan* plan);

// Decrypts, checks and unpacks the data into the buffers: the reply's `count` bytes; what follows
// them is undefined. EIO when it can't be decrypted, ErrServerRetry when a checksum is wrong or a
// block can't be unpacked.
int TakeReadData(const ReadFileResponse& reply, const ReadBuffers& buffers, bool skipCRCCheck,
                 ReceivePlan* plan);

// Unpacks a part of a compressed block. ErrServerRetry when that fails.
int UnpackBlock(uint32_t type, const iovec& from, uint32_t start, uint32_t wanted, uint8_t* to);

}  // namespace vexa::fs
