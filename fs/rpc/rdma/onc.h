// Calls by ONC RPC over RDMA, which the RPC server serves like those over TCP.
//
// A client's message can only land in a buffer that waits for it. So 128 receives are posted for
// each client, which may have as many calls under way. A call keeps its buffer, and a second one
// for the head of its reply, until the reply is sent. Only queue 28 uses all this.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/common/workarea.h"
#include "fs/rpc/rdma/bufferpool.h"
#include "fs/rpc/rdma/onc_header.h"
#include "fs/rpc/rdma/queuepair.h"

namespace vexa::fs {

class RdmaEndPoint;

// ---- onc_receive.cc

constexpr int kOncCredits = 128;

// Posts receives. False when there is no buffer for one, or the device refuses it.
bool OncRdmaPublishCreditsN(RdmaQpContext* qp, int n);
// Called when a receive is done or has failed.
void OncRdmaDataArrived(RdmaBuffer* buffer, const ibv_wc& completion);

// One call. The RPC server owns it from its arrival on, and lends it to the transport at most
// twice: to get the data of the call, and to answer.
//
// A client's chunks are read or written by as many requests as necessary, one after the other when
// the queue is full. The step ends when all posted requests are done.
struct OncRdmaCall : RdmaWrId {
  enum Step : uint8_t { kRead, kWrite, kSend };

  // Null when there is no second buffer. The call keeps `recvRdmaBuf` until it ends.
  static OncRdmaCall* New(RdmaQpContext* qp, RdmaBuffer* recvRdmaBuf);
  // Gives back the buffers and the call.
  void Free();

  // ---- onc_reply.cc

  void Start();
  // Answers a header that can't be read, with an rpcrdma_errcode.
  void Refuse(int err);
  void RequestDone(const ibv_wc& completion);

  RdmaEndPoint* ep = nullptr;
  RdmaBuffer* recvRdmaBuf = nullptr;
  RdmaBuffer* replyRdmaBuf = nullptr;
  OncRdmaHeader header;

  Step step = kRead;
  const iovec* inIov = nullptr;  // for the data of the call; or the reply
  int iovLen = 0;
  DispatchCallback doneCb = nullptr;  // may be null
  void* doneCbarg = nullptr;
  OncReplyPlan plan;  // of the reply
  int refusal = 0;    // if not 0, the rpcrdma_errcode to answer instead
  GlobalDispatchWA globalWA;
  OncRdmaCall* next = nullptr;  // in the pool

 private:
  void PostChunks();
  int PostPiece(const OncSegment& segment);
  int Gather(uint64_t max, ibv_sge* list, uint64_t* bytes);
  void ChunksDone();
  void OncRdmaSend();
  int PrepareSend(ibv_sge* list);
  int PostSend(const ibv_sge* list, int count);
  void End(int err);

  OncChunk chunk_;
  int segment_ = 0;             // the next one,
  uint64_t segmentOffset_ = 0;  // and how much of it is posted
  int iov_ = 0;                 // the same for the buffers
  uint64_t iovOffset_ = 0;
  uint64_t left_ = 0;  // bytes to post
  uint64_t numBytes_ = 0;
  int ouRequests_ = 0;
  int svdErr_ = 0;
};

}  // namespace vexa::fs
