// What the reply to a read means: where its data has to land, and how it becomes plain. Data comes
// in blocks, one for each page of the file that the read touches, each with a checksum and perhaps
// compressed; all of it may be encrypted. A server of this host puts the blocks into pages of the
// shared segment instead; by RDMA other servers fill those with what they would have sent. No I/O.
// Every number of the reply is checked before it is used: EPROTO.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// What was asked for, and where it goes: one piece for each page that the read touches, as fillIov
// makes them. The last one may have more room than is needed.
struct ReadBuffers {
  const iovec* iov = nullptr;
  int numIov = 0;
  uint64_t startOff = 0;  // of the request, in its chunk
  uint32_t length = 0;
  // The same as `iov`, when each piece lies at its place in a page from the pool: then pages that a
  // server of this host has filled may take their places, and nothing is copied.
  iovec* pages = nullptr;
  bool asStored = false;  // compressed blocks stay as they are

  // Where the wanted part of a page begins in it, and how long it is.
  uint32_t StartIn(int page) const { return page == 0 ? OffsetInPage(startOff) : 0; }
  uint32_t LengthIn(int page) const {
    const uint32_t before = page == 0 ? 0 : static_cast<uint32_t>(page) * kPageSize - StartIn(0);
    return std::min(length - before, kPageSize - StartIn(page));
  }
};

// Of one try. The pages are its own.
struct ReceivePlan {
  // Set before the request is sent, if a server of this host may fill them: a page of the segment
  // for each one of the file. For one that does it by RDMA there is one more.
  StagingPages offered;

  // The data behind the reply is received here.
  iovec* iov = nullptr;
  int numIov = 0;

  // Where the bytes of each block are once they are there and decrypted: in the caller's buffers
  // or, when they have to be unpacked or copied, in a page. Empty when all is in place.
  std::vector<iovec> blocks;
  StagingPages packed;
  StagingPages sealed;

  // What was wrong with the data: of which block, or of all for -1.
  struct Damage {
    const char* what = "";
    int block = -1;
    uint32_t crc = 0;
    uint32_t expected = 0;
  } damage;
};

// Called when the reply has been read and its data, if any, is about to come.
int PlanReceive(const ReadFileResponse& reply, const ReadBuffers& buffers, int payloadLength,
                bool hasRdmaPayload, ReceivePlan* plan);

// Decrypts, checks and unpacks, and leaves the data in the buffers: the reply's `count`
// bytes; those behind them are undefined. EIO when it can't be decrypted, ErrServerRetry when a
// checksum is wrong or a block can't be unpacked.
int TakeReadData(const ReadFileResponse& reply, const ReadBuffers& buffers, bool skipCRCCheck,
                 ReceivePlan* plan);

// A part of a compressed block. ErrServerRetry when it can't be unpacked.
int UnpackBlock(uint32_t type, const iovec& from, uint32_t start, uint32_t wanted, uint8_t* to);

}  // namespace vexa::fs
