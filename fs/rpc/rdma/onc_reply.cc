// The data of ONC calls, and their replies.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/mutex.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rdma/endpoint.h"
#include "fs/rpc/rdma/helper.h"
#include "fs/rpc/rdma/onc.h"
#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"
#include "fs/server/common/slab.h"

namespace vexa::fs {
namespace {

constexpr int kMaxReplySge = 16;
constexpr int kNotConnected = -1;
constexpr uint64_t kPadding = 3;  // a client may include the bytes that fill up the last word

// The key of registered memory; 0 for other.
uint32_t OncGetRdmaLKey(const RdmaQpContext& qp, const void* address, uint64_t len) {
  for (const ibv_mr* const mr : {qp.dev->memory(), qp.mr}) {
    if (!mr) continue;
    // Unsigned, so an address below the region wraps to a huge offset and fails the first test.
    // The length is compared with what is left after the offset: in a region of 4096 bytes, 512
    // bytes at offset 3840 don't fit, as only 256 are left.
    const uint64_t offset =
        reinterpret_cast<uint64_t>(address) - reinterpret_cast<uint64_t>(mr->addr);
    if (offset < mr->length && len <= mr->length - offset) return mr->lkey;
  }
  RDMATRACE(ERROR, "Failed to get lkey for add:%llx", Hex(address));
  return 0;
}

// Calls are taken and given back on queue 28 of any instance.
Mutex callMtx;
Slab<OncRdmaCall>& CallPool() VEXA_REQUIRES(callMtx) {
  static Slab<OncRdmaCall>& pool = *new Slab<OncRdmaCall>("OncRdmaCall");
  return pool;
}

void StartOnQueue(OncRdmaCall* call) {
  const auto start = [](void* arg, int) { static_cast<OncRdmaCall*>(arg)->Start(); };
  // Uses the call's own globalWA, so a call may wait on a queue or for a timer only once at a
  // time.
  GlobalDispatch::ExecuteAtInstance(call->qp->rdmaServer->iid, GlobalDispatch::CpuQ_Rdma, start,
                                    call, 0, &call->globalWA);
}

}  // namespace

OncRdmaCall* OncRdmaCall::New(RdmaQpContext* qp, RdmaBuffer* recvRdmaBuf) {
  RdmaBuffer* const second = qp->rdmaBufferPool->Take();
  if (!second) return nullptr;
  callMtx.Lock();
  OncRdmaCall* const call = CallPool().Allocate();
  callMtx.Unlock();
  call->wrIdType = RdmaWrId::RdmaSubWa;
  call->qp = qp;
  call->recvRdmaBuf = recvRdmaBuf;
  call->replyRdmaBuf = second;
  // The object may have served an earlier call. A refused call sets no callback, so End() would
  // run an old `doneCb`, and an old `refusal` would replace a good reply.
  call->doneCb = nullptr;
  call->refusal = 0;
  qp->Hold();
  return call;
}

void OncRdmaCall::Free() {
  // A copy, as the object goes back to the pool before Release(). That comes last because it may
  // start the destruction of the connection, which gives up the buffer pool used here.
  RdmaQpContext* const owner = qp;
  owner->rdmaBufferPool->Return(replyRdmaBuf);
  owner->rdmaBufferPool->Return(recvRdmaBuf);
  {
    MutexLock lock(callMtx);
    CallPool().Free(this);
  }
  owner->Release();
}

// ================ Any thread

void RdmaServerHelper::OncSendRdmaRead(void* rdmaWA, const iovec* iov, int iovlen,
                                       DispatchCallback cb, void* arg) {
  auto* const call = static_cast<OncRdmaCall*>(rdmaWA);
  call->step = OncRdmaCall::kRead;
  // Only the pointer is kept: the array and its buffers must last until `cb` runs.
  call->inIov = iov;
  call->iovLen = iovlen;
  call->doneCb = cb;
  call->doneCbarg = arg;
  StartOnQueue(call);
}

void RdmaServerHelper::OncSendRdmaReply(void* rdmaWA, const iovec* iov, int iovlen,
                                        DispatchCallback cb, void* arg) {
  auto* const call = static_cast<OncRdmaCall*>(rdmaWA);
  call->plan = OncCalRdmaHeaderSize(call->header, iov, iovlen);
  const bool chunk =
      call->plan.form == OncReplyPlan::kWriteChunk || call->plan.form == OncReplyPlan::kReplyChunk;
  call->step = chunk ? OncRdmaCall::kWrite : OncRdmaCall::kSend;
  call->inIov = iov;
  call->iovLen = iovlen;
  call->doneCb = cb;
  call->doneCbarg = arg;
  StartOnQueue(call);
}

void RdmaServerHelper::OncSendRdmaErrReply(void* rdmaWA) {
  // Without buffers the plan becomes kError. There is no callback, and the call is freed when the
  // send ends.
  OncSendRdmaReply(rdmaWA, nullptr, 0, nullptr, nullptr);
}

// ================ Queue 28

void OncRdmaCall::Start() {
  // The same call comes here for its data and again for its reply, so all progress is reset.
  segment_ = iov_ = ouRequests_ = svdErr_ = 0;
  segmentOffset_ = iovOffset_ = numBytes_ = 0;
  if (qp->isDisconnected) {
    RDMATRACE(ERROR, "%s connection is not in connected state wa:%llx",
              step == kRead    ? "OncRdmaRead"
              : step == kWrite ? "OncRdmaWrite"
                               : "RdmaSend",
              Hex(this));
    return End(kNotConnected);
  }
  if (step == kSend) return OncRdmaSend();

  const uint64_t room = TotalLength(inIov, iovLen);
  if (step == kRead) {
    chunk_ = header.reads;
    const uint64_t there = chunk_.length();
    // Up to 3 bytes more pass as padding and aren't fetched: for buffers of 4093 bytes, chunks of
    // 4096 are accepted and 4093 bytes read. Longer chunks fail before anything is posted.
    if (there > room + kPadding) return End(EPROTO);
    left_ = std::min(there, room);
  } else if (plan.form == OncReplyPlan::kWriteChunk) {
    chunk_ = header.write;
    iov_ = 1;  // the head of the reply stays inline
    left_ = plan.chunkBytes;
  } else {
    chunk_ = header.reply;
    // The first buffer starts with room for the call's header, which isn't part of the reply.
    iovOffset_ = header.size;
    left_ = plan.chunkBytes;
  }
  PostChunks();
}

// Posts as much as there is room for; the completion of each request calls it again.
void OncRdmaCall::PostChunks() {
  while (left_ > 0 && svdErr_ == 0) {
    if (qp->isDisconnected) {
      svdErr_ = kNotConnected;
      break;
    }
    if (!qp->HasRoom(1)) {
      // The completion of a request under way comes back here through RequestDone(). With none
      // under way nothing would, hence the timer.
      if (ouRequests_ > 0) return;
      const auto again = [](void* arg, int) { static_cast<OncRdmaCall*>(arg)->PostChunks(); };
      return GlobalDispatch::AddTimed(1, again, this, 0, &globalWA);
    }
    const OncSegment segment = chunk_.at(segment_);
    // Also steps over segments of length 0. `segment_` stays below the chunk's count, because
    // `left_` is never more than the sum of the lengths that remain.
    if (segmentOffset_ == segment.length) {
      ++segment_;
      segmentOffset_ = 0;
      continue;
    }
    svdErr_ = PostPiece(segment);
  }
  // After an error, the requests under way must still complete, as they use the buffers and this
  // object. The last of them gets here again.
  if (ouRequests_ == 0) ChunksDone();
}

// Collects the next bytes of the buffers for one request. Returns 0 or an errno.
int OncRdmaCall::Gather(uint64_t max, ibv_sge* list, uint64_t* bytes) {
  // The result is the number of entries in `list`, or -EFAULT for memory without a key. With `max`
  // 6000 and two buffers of 4096, the entries have 4096 and 1904 bytes. The next request then
  // starts at byte 1904 of the second buffer, since `break` skips the step to the next one.
  int count = 0;
  for (; count < kMaxReplySge && *bytes < max; ++iov_, iovOffset_ = 0) {
    const uint64_t rest = inIov[iov_].iov_len - iovOffset_;
    if (rest == 0) continue;
    const uint64_t len = std::min(rest, max - *bytes);
    char* const start = static_cast<char*>(inIov[iov_].iov_base) + iovOffset_;
    const uint32_t lkey = OncGetRdmaLKey(*qp, start, len);
    if (lkey == 0) return -EFAULT;
    list[count++] = {reinterpret_cast<uint64_t>(start), static_cast<uint32_t>(len), lkey};
    *bytes += len;
    if (len < rest) {
      iovOffset_ += len;
      break;
    }
  }
  return count;
}

int OncRdmaCall::PostPiece(const OncSegment& segment) {
  ibv_sge list[kMaxReplySge];
  uint64_t bytes = 0;
  // A request has one remote key, so it ends with the segment at the latest. When 16 entries don't
  // reach that far, the next round goes on in the same segment.
  const int count = Gather(std::min(segment.length - segmentOffset_, left_), list, &bytes);
  if (count < 0) return -count;
  ibv_send_wr request = {};
  request.wr_id = reinterpret_cast<uint64_t>(static_cast<RdmaWrId*>(this));
  request.sg_list = list;
  request.num_sge = count;
  request.opcode = step == kRead ? IBV_WR_RDMA_READ : IBV_WR_RDMA_WRITE;
  request.send_flags = IBV_SEND_SIGNALED;
  request.wr.rdma.remote_addr = segment.offset + segmentOffset_;
  request.wr.rdma.rkey = segment.handle;
  bool started = false;
  if (const int err = qp->PostSend(&request, 1, &started)) {
    RDMATRACE(ERROR, "Rdma %s failed WA:%llx", step == kRead ? "Read" : "Write", Hex(this));
    return err;
  }
  ++ouRequests_;
  segmentOffset_ += bytes;
  left_ -= bytes;
  numBytes_ += bytes;
  return 0;
}

void OncRdmaCall::RequestDone(const ibv_wc& completion) {
  if (completion.status != IBV_WC_SUCCESS && svdErr_ == 0) svdErr_ = completion.status;
  // Gives back the room before PostChunks() asks for it. `qp` stays, as the call has a hold of its
  // own.
  qp->SendDone(1);
  --ouRequests_;
  if (step != kSend) return PostChunks();
  if (svdErr_ == 0) qp->rdmaServer->CountBytes(ep, false, numBytes_);
  End(svdErr_);
}

void OncRdmaCall::ChunksDone() {
  if (svdErr_ == 0) qp->rdmaServer->CountBytes(ep, step == kRead, numBytes_);
  if (step == kWrite) {
    // A default plan is kError, so the client gets just a header, not lengths for data that may
    // not have reached it.
    if (svdErr_ != 0) plan = {};  // an error reply
    step = kSend;
    return OncRdmaSend();
  }
  // The buffers may be larger than the data, and must not give away their former content.
  if (svdErr_ == 0 && header.reads.count > 0) {
    // Goes on where Gather() stopped: after 60 bytes read into a buffer of 100, it clears bytes 60
    // to 99.
    for (; iov_ < iovLen; ++iov_, iovOffset_ = 0) {
      memset(static_cast<char*>(inIov[iov_].iov_base) + iovOffset_, 0,
             inIov[iov_].iov_len - iovOffset_);
    }
  }
  End(svdErr_);
}

void OncRdmaCall::OncRdmaSend() {
  if (qp->isDisconnected) return End(kNotConnected);
  if (!qp->HasRoom(1)) {
    const auto again = [](void* arg, int) { static_cast<OncRdmaCall*>(arg)->OncRdmaSend(); };
    return GlobalDispatch::AddTimed(1, again, this, 0, &globalWA);
  }
  svdErr_ = 0;
  OncRdmaPublishCreditsN(qp, 1);  // the reply announces it
  ibv_sge list[kMaxReplySge];
  const int count = PrepareSend(list);
  // No completion follows a failed post, so the call must end here.
  if (const int err = PostSend(list, count)) End(err);
}

// Writes the header in front of the reply and lists what goes inline.
int OncRdmaCall::PrepareSend(ibv_sge* list) {
  const uint32_t key = qp->mr->lkey;
  // Comes first, as no plan is made for a refused call.
  if (refusal) {
    uint8_t* const out = replyRdmaBuf->data;
    const auto err = static_cast<rpcrdma_errcode>(refusal);
    const uint32_t size = xdr_rdma_encode_error(header, err, qp->credits, out);
    list[0] = {reinterpret_cast<uint64_t>(out), size, key};
    return 1;
  }
  if (plan.form == OncReplyPlan::kError || plan.form == OncReplyPlan::kReplyChunk) {
    // Sends only the header. The buffer is free for that, because the head of the reply has been
    // sent, or never will be.
    uint8_t* const out = replyRdmaBuf->data;
    OncWriteRdmaHeader(header, plan, qp->credits, out);
    list[0] = {reinterpret_cast<uint64_t>(out), plan.size, key};
    return 1;
  }
  // The header ends right where the head begins: with 52 bytes for the call's header and 28 for
  // the reply's, it starts at byte 24. This can't fall before the buffer, as the reply's header is
  // never the longer one.
  uint8_t* const out = static_cast<uint8_t*>(inIov[0].iov_base) + header.size - plan.size;
  OncWriteRdmaHeader(header, plan, qp->credits, out);
  const int last = plan.form == OncReplyPlan::kInline ? iovLen : 1;
  int count = 0;
  bool good = true;
  for (int i = 0; i < last && good; ++i) {
    const uint8_t* const start = i == 0 ? out : static_cast<const uint8_t*>(inIov[i].iov_base);
    const uint64_t len = i == 0 ? inIov[0].iov_len - header.size + plan.size : inIov[i].iov_len;
    if (len == 0) continue;
    const uint32_t lkey = count < kMaxReplySge ? OncGetRdmaLKey(*qp, start, len) : 0;
    good = lkey != 0;
    if (good) {
      list[count++] = {reinterpret_cast<uint64_t>(start), static_cast<uint32_t>(len), lkey};
    }
  }
  if (good) return count;
  // Too many pieces for a message, or memory that the device can't read. The call's own buffer
  // serves no more, and any message fits into it.
  uint8_t* next = recvRdmaBuf->data;
  // The header must already be written, since the segments it repeats are read from this receive
  // buffer. The reply buffer is no choice, as the pieces may lie in it.
  for (int i = 0; i < last; ++i) {
    const uint64_t len = i == 0 ? inIov[0].iov_len - header.size + plan.size : inIov[i].iov_len;
    if (len > 0) memcpy(next, i == 0 ? out : inIov[i].iov_base, len);
    next += len;
  }
  list[0] = {reinterpret_cast<uint64_t>(recvRdmaBuf->data),
             static_cast<uint32_t>(next - recvRdmaBuf->data), key};
  return 1;
}

int OncRdmaCall::PostSend(const ibv_sge* list, int count) {
  ibv_send_wr request = {};
  request.wr_id = reinterpret_cast<uint64_t>(static_cast<RdmaWrId*>(this));
  request.sg_list = const_cast<ibv_sge*>(list);
  request.num_sge = count;
  request.opcode = IBV_WR_SEND;
  request.send_flags = IBV_SEND_SIGNALED;
  numBytes_ = 0;
  for (int i = 0; i < count; ++i) numBytes_ += list[i].length;
  bool started = false;
  const int err = qp->PostSend(&request, 1, &started);
  if (err) {
    RDMATRACE(ERROR, "Rdma Send failed WA:%llx", Hex(this));
  } else {
    ++ouRequests_;
  }
  return err;
}

void OncRdmaCall::Refuse(int err) {
  step = kSend;
  refusal = err;
  // A refusal doesn't pass through Start(), so the counter is reset here.
  ouRequests_ = 0;
  OncRdmaSend();
}

// Ends the step. After an answer, this also ends the call.
void OncRdmaCall::End(int err) {
  // Copied first, as another call may use the object after Free(). After kRead the call remains
  // for the reply, which `cb` may already start, so nothing here touches the object afterwards.
  const DispatchCallback cb = doneCb;
  void* const arg = doneCbarg;
  if (step != kRead) Free();
  if (cb) cb(arg, err);
}

}  // namespace vexa::fs
