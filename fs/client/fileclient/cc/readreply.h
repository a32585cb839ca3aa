// What the reply to a read means: where its data has to land, and how it becomes plain. Data comes
// in blocks of 8 KiB, each with a checksum and perhaps compressed; all of it may be encrypted. No
// I/O. Every number of the reply is checked against the buffers before it is used: EPROTO.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/pagepool.h"

namespace vexa::fs {

// One piece for each page of the file that the read touches, as fillIov makes them.
struct ReadBuffers {
  iovec* iov = nullptr;
  int numIov = 0;
  uint64_t startOff = 0;  // of the request, in its chunk
  uint32_t length = 0;
};

// Where the bytes behind a reply are received.
struct ReceivePlan {
  enum Way : uint8_t {
    kDirect,  // into the caller's buffers: there is nothing left to do
    kStaged,  // into pages of our own: decrypt, unpack and copy
  } way = kDirect;
  bool hasRdmaPayload = false;
  StagingPages staging;
  StagingPages plain;  // decrypted, when the payload is encrypted
  int numIov = 0;      // pieces of `staging` that take the payload, already cut to length
};

// Called when the reply has been read and its data is about to come.
int PlanReceive(const ReadFileResponse& reply, const ReadBuffers& buffers, int payloadLength,
                bool hasRdmaPayload, ReceivePlan* plan);

// Decrypts, checks and unpacks, and leaves the data in the caller's buffers. EPROTO, EIO when the
// data can't be decrypted, ErrServerRetry when a checksum is wrong or a block can't be unpacked.
// `count` receives the bytes that the reply stands for; behind them the buffers are untouched.
int TakeReadData(const ReadFileResponse& reply, ReceivePlan* plan, const ReadBuffers& buffers,
                 bool skipCRCCheck, uint32_t* count);

// XOR checksums of the blocks, as they lie in the buffers.
bool CrcOk(const ReadFileResponse& reply, const ReadBuffers& buffers, bool wholeBlocks);

}  // namespace vexa::fs
