// The rows that follow a table server's reply.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <memory>

#include "fs/common/fid.h"

namespace vexa::fs {

class Arena;
class Key;

// Receives the bytes of one reply, encrypted or not. Refuses them when their length isn't the one
// in the reply. Only one thread at a time may use it.
class RowPayload {
 public:
  explicit RowPayload(Arena* arena) : arena_(arena) {}

  // To be called when the reply has arrived and its payload of `length` bytes follows: see
  // RpcSetupIov. `told` is the length of the rows according to the reply. 0 or EPROTO.
  int Expect(uint64_t told, bool isSealed, int length, int* numIov, iovec** iov);
  // To be called when everything has arrived. `key`: null when the payload isn't encrypted. 0, or
  // EIO for damaged data; `request` and `fid` are for the trace.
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
