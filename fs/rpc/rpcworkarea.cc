/*
 * Keeps the byte accounting for one exchange, outgoing and incoming. A frame is started, finished,
 * then drained by alternating Pending, which lists unwritten buffers without moving the position,
 * and Advance, which moves it by what was really written. The reader does the same for incoming
 * data with Room and Advance, or Copy for bytes already in memory. The work area must go through
 * Begin before PrepareData points that reader at the caller's buffers.
 */
#include "fs/rpc/rpcworkarea.h"

#include <google/protobuf/message_lite.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

#include "fs/rpc/rpcheader.h"

namespace vexa::fs {

int RpcCall::TakeReply(const uint8_t* bytes, size_t len) const {
  // The raw callback wins over `reply` if both are set, and can't report an error.
  if (rawReply) {
    rawReply(rawReplyArg, static_cast<uint32_t>(len), bytes);
    return 0;
  }
  if (!reply) return 0;
  // The partial parse accepts absent required fields without logging an error; IsInitialized then
  // turns them into EPROTO.
  return reply->ParsePartialFromArray(bytes, static_cast<int>(len)) && reply->IsInitialized()
             ? 0
             : EPROTO;
}

uint8_t* RpcFrame::Start(size_t headCapacity) {
  // Must come first: a null heap_ is what marks the inline buffer as the one in use, here and in
  // Finish.
  Release();
  if (headCapacity > kInlineSize) heap_ = std::make_unique_for_overwrite<uint8_t[]>(headCapacity);
  return heap_ ? heap_.get() : inline_;
}

void RpcFrame::Finish(size_t headLen, const void* body, size_t bodyLen, const iovec* iov,
                      int iovlen) {
  fixed_[0] = {heap_ ? heap_.get() : inline_, headLen};
  fixed_[1] = {const_cast<void*>(body), bodyLen};
  iov_ = iov;
  // The message slot counts even when it is empty; Pending and Advance step over it.
  numBuffers_ = 2 + iovlen;
  total_ = headLen + bodyLen + TotalLength(iov, iovlen);
  Rewind();
}

iovec RpcFrame::Buffer(int index) const { return index < 2 ? fixed_[index] : iov_[index - 2]; }

int RpcFrame::Pending(iovec* out, int max) const {
  int count = 0;
  size_t offset = offset_;
  // Only the first buffer can be partly written, so the offset applies to it alone.
  for (int i = index_; i < numBuffers_ && count < max; ++i, offset = 0) {
    const iovec buffer = Buffer(i);
    if (buffer.iov_len == offset) continue;
    out[count++] = {static_cast<uint8_t*>(buffer.iov_base) + offset, buffer.iov_len - offset};
  }
  return count;
}

size_t RpcFrame::Advance(size_t written) {
  const size_t mine = std::min<uint64_t>(written, Left());
  written_ += mine;
  offset_ += mine;
  // With a head of 100, no message and 50 bytes of data, 120 written bytes leave index_ at 2 and
  // offset_ at 20.
  while (index_ < numBuffers_ && offset_ >= Buffer(index_).iov_len) {
    offset_ -= Buffer(index_++).iov_len;
  }
  return written - mine;
}

void RpcFrame::Rewind() {
  written_ = 0;
  index_ = 0;
  offset_ = 0;
}

void RpcFrame::Release() {
  heap_.reset();
  numBuffers_ = 0;
  total_ = 0;
  Rewind();
}

int RpcIovReader::Room(size_t len, iovec* out, int max) const {
  int count = 0;
  size_t start = offset;
  for (int i = index; i < iovlen && count < max && len > 0; ++i, start = 0) {
    const size_t room = std::min(iov[i].iov_len - start, len);
    if (room == 0) continue;
    out[count++] = {static_cast<uint8_t*>(iov[i].iov_base) + start, room};
    len -= room;
  }
  return count;
}

void RpcIovReader::Advance(size_t len) {
  offset += len;
  while (index < iovlen && offset >= iov[index].iov_len) offset -= iov[index++].iov_len;
}

size_t RpcIovReader::Copy(const uint8_t* bytes, size_t len) {
  size_t copied = 0;
  while (copied < len && index < iovlen) {
    const size_t part = std::min(iov[index].iov_len - offset, len - copied);
    // An empty buffer gives a part of 0; Advance(0) still steps past it, so the loop ends.
    if (part > 0) memcpy(static_cast<uint8_t*>(iov[index].iov_base) + offset, bytes + copied, part);
    copied += part;
    Advance(part);
  }
  return copied;
}

void RpcWorkArea::Begin(RpcBinding* binding, DispatchCallback cb, void* arg) {
  dataRecd = 0;
  call = {};
  callBinding = binding;
  context = nullptr;
  doneCB = cb;
  cbarg = arg;
  srcCpuQid = 0;
  isReply = false;
  isAuthRequest = false;
  encryptMsg = true;
  doNotTimeout = false;

  state = Invalid;
  sentAgain = false;
  responseReceived = false;
  err = 0;
  callId = 0;
  callEpoch = 0;
  conn = nullptr;
  connId = 0;
  seqNo = 0;
  timeoutEra = 0;
  heldBytes = 0;
  in = {};
}

int RpcWorkArea::PrepareData(uint64_t len, bool hasRdmaPayload) {
  iovec* iov = call.iov;
  int iovlen = call.iovlen;
  if (call.setupIov) {
    // No frame is longer than an unsigned int.
    const int err =
        call.setupIov(call.setupIovArg, static_cast<int>(std::min<uint64_t>(len, INT_MAX)),
                      hasRdmaPayload, &iovlen, &iov);
    if (err) return err;
  }
  // Compares the unclamped length, before `in` and dataRecd change.
  if (TotalLength(iov, iovlen) < len) return EPROTO;
  in = {.iov = iov, .iovlen = iovlen};
  dataRecd = len;
  return 0;
}

bool RpcWorkArea::StaysOnConnection() const {
  if (!isReply) return isAuthRequest;
  return call.program == ReservedProgramId
             ? call.procedure == RejectAuthFailed || call.procedure == RejectAuthRetry
             : call.program == SecureServerProgramId && call.procedure == ChallengeResponseProc;
}

}  // namespace vexa::fs
