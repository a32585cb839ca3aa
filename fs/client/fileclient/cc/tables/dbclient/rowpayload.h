// Rows that follow a table server's reply.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>

#include "fs/common/fid.h"

namespace vexa::fs {

class Arena;
class Key;

// Receives the bytes of one reply, sealed or not, and refuses those that don't have the length that
// the reply tells. One thread at a time.
class RowPayload {
 public:
  explicit RowPayload(Arena* arena) : arena_(arena) {}

  // When the reply is there and its payload of `length` bytes is about to come: see RpcSetupIov.
  // `told`: what the rows take by the reply. 0 or EPROTO.
  int Expect(uint64_t told, bool isSealed, int length, int* numIov, iovec** iov);
  // When all has come. `key`: null when the payload isn't sealed. 0, or EIO when it was damaged;
  // the trace names the request and what it is about.
  int Open(const Key* key, const char* request, const Fid& fid);
  // The result of the last Expect.
  int refusal() const { return refusal_; }

  const iovec& rows() const { return rows_; }  // in the arena; empty: {null, 0}

 private:
  Arena* const arena_;
  iovec rows_{};
  iovec received_{};
  std::unique_ptr<uint8_t[]> sealed_;
  int refusal_ = 0;
};

}  // namespace vexa::fs
