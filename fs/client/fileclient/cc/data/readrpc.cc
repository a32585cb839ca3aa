/*
 * Carries one read request through its tries, and cuts a range of a file into such requests.
 * ReadChunkOp fills in the request once in Prepare; PrepareTry then sets what depends on the
 * server and on earlier failures, Receive plans where the data lands, and Inspect unpacks it and
 * decides whether to try again. The failure counters and failedBefore_ last from try to try and
 * decide which ways the next one may use. ReadWalk keeps the position in the file: only Take moves
 * it on, so another Ask before that describes the same bytes again.
 */
#include "fs/client/fileclient/cc/data/readrpc.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/rdma_transfer.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/common/compressor.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

std::string FileName(const ReadArgs& args) { return args.inode ? *args.inode->name() : args.name; }

// ---- One request

int ReadChunkOp::Prepare(VexClient& client) {
  const bool byName = !args->inode && !args->name.empty();
  route = {.procId = FileReadMCProc,
           .oldProcId = FileReadProc,
           .fid = fid,
           .forceSoftMount = args->forceSoftMount,
           .name = "Read",
           .entry = args->name,
           .file = args->inode};
  count = 0;
  local = false;
  planError_ = checksumFailures_ = decryptFailures_ = 0;
  failedBefore_ = false;

  auto& request = Messages<ReadFileRequest, ReadFileResponse>();
  // The thread that receives all replies parses into memory that is there already.
  auto& blocks = *Reply<ReadFileResponse>().mutable_blockinfo();
  // Clear keeps the added messages allocated, and parsing uses them again. There is one for each
  // piece, as a block belongs to one page.
  blocks.Reserve(buffers.numIov);
  for (int i = 0; i < buffers.numIov; ++i) blocks.Add();
  blocks.Clear();

  fid.CopyTo(byName ? request.mutable_dirfid() : request.mutable_fid());
  if (byName) request.set_filepath(args->name);
  // Finish needs the attributes to enter the file in the inode table.
  if (!args->inode) request.set_needrespattrs(true);
  request.set_offset(buffers.startOff);
  request.set_count(buffers.length);
  request.set_clientid(ReadaheadClientId);
  request.set_checkpermsforowner(true);
  request.set_isnorecallforecvolume(true);
  if (args->offloaded) {
    request.set_isoffloadread(true);
    request.mutable_offloadreadcookie()->set_cookie(args->offloadCookie);
  }
  if (args->accessToken) {
    request.set_tieredaccesstoken(*args->accessToken);
    request.set_tieredtokenexpirytime(args->tokenExpiryMs);
  }
  return client.AddCredentials(request.mutable_creds());
}

bool ReadChunkOp::OfferPages(VexClient& client, const ServerChoice& server,
                             ReadFileRequest* request) {
  RpcBinding& binding = *server.binding;
  const bool isNear =
      g_clientSettings.configuredLocalIO && binding.peerLocal() && !(binding.flags_ & kRpcExternal);
  // A failed checksum or decryption rules out RDMA only, so a server of this host may still be
  // offered pages. An RPC error or an error status sets failedBefore_, which rules out both.
  const bool byRdma = !isNear && checksumFailures_ + decryptFailures_ == 0 && !failedBefore_ &&
                      IsRdmaReady(client, &binding);
  // Encrypted data needs more room than plain data.
  const int numPages = buffers.numIov + (byRdma ? 1 : 0);
  // Whenever this returns false, `offered` has been emptied: Inspect derives `local` from its
  // size, and pages of an earlier try must not count.
  if (failedBefore_ || args->forceRemote || !(isNear || byRdma) ||
      !plan_.offered.AllocShm(numPages)) {
    plan_.offered.Free();
    return false;
  }
  if (byRdma) {
    rdma_ = &binding;
    request->set_rdmabaseaddr(reinterpret_cast<uint64_t>(shmem.base()));
    ++clientStats.load()->brennRdmaReadReq;
  } else {
    request->set_shmsegid(shmem.GetShmid());
  }
  // Pages are named by their index in the segment, as another process may have it mapped at a
  // different address. For RDMA, the base address goes with them.
  for (int i = 0; i < plan_.offered.size(); ++i) {
    const uint32_t page = shmem.GetPageIndex(plan_.offered.iov()[i].iov_base);
    request->add_shmindex(static_cast<int32_t>(page));
  }
  return true;
}

int ReadChunkOp::PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) {
  auto& request = Request<ReadFileRequest>();
  // All tries share one request message, so what an earlier try set for its server has to go
  // first. Otherwise a try over the network would still name pages.
  request.clear_shmsegid();
  request.clear_shmindex();
  request.clear_rdmabaseaddr();
  rdma_ = nullptr;
  request.clear_maxcompressortype();
  if (payload->procId == FileReadMCProc) request.set_maxcompressortype(CompressionType::MaxVal);
  request.set_numretries(payload->failedTries);
  request.set_retryingoncrcfailure(checksumFailures_ + decryptFailures_ > 0);

  const bool offers = OfferPages(client, server, &request);
  payload->localTransfer = offers && !rdma_;
  // Shared with the payload, so that Inspect can leave the pages there when the call fails while
  // the server may still write to them.
  payload->lent = lent_ = offers ? std::make_shared<StagingPages::Lent>() : nullptr;
  request.set_isremote(!payload->localTransfer);
  const Inode* const inode = args->inode;
  // RDMA counts as remote here: its data is encrypted if the file demands it, while data that
  // stays in this host's shared memory is not.
  const bool sealed = !payload->localTransfer && client.securityEnabled() &&
                      (args->forceSealed || (inode && inode->NeedsWireEncryption()));
  payload->encryptMessages = sealed;
  // `inode` isn't null when it is used here: without forceSealed, `sealed` is true only if there
  // is one.
  request.set_wiresecurityenabled(sealed && (args->forceSealed || inode->encryptOnWire));
  payload->receive = &Receive;
  payload->receiveArg = this;
  return 0;
}

int ReadChunkOp::Receive(void* arg, int length, bool hasRdmaPayload, int* numIov, iovec** iov) {
  auto* const op = static_cast<ReadChunkOp*>(arg);
  ReceivePlan& plan = op->plan_;
  // Kept as well as returned, so that Inspect ends the operation with this very error instead of
  // trying again.
  op->planError_ =
      PlanReceive(op->Reply<ReadFileResponse>(), op->buffers, length, hasRdmaPayload, &plan);
  *iov = plan.iov;
  *numIov = plan.numIov;
  return op->planError_;
}

FileServerOp::Next ReadChunkOp::Inspect(VexClient& client, const ServerReply& outcome, int* err) {
  const auto& reply = Reply<ReadFileResponse>();
  if (planError_) {
    *err = planError_;
    return Next::kDone;
  }
  // Moving the pages out of the plan keeps Finish and the next try from freeing them under a
  // server that is still writing. After the reset, they live as long as someone else holds `lent`.
  if (outcome.rpcError) {
    // The server may still be filling the pages, unless it doesn't know the procedure.
    if (lent_ && outcome.rpcError != ENOSYS) lent_->pages = std::move(plan_.offered);
    lent_.reset();
    if (rdma_) RdmaTryFailed(rdma_, outcome.rpcError);
    failedBefore_ = true;
    return Next::kJudge;
  }
  if (outcome.status == EMOVED2) {
    if (reply.has_volid()) client.cidCache().SetVolIdForCid(fid.cid, reply.volid());
    *err = EMOVED2;
    return Next::kDone;
  }
  // As failedBefore_ is set, the try that follows an RDMA failure gets its data over the network.
  if (outcome.status) {
    failedBefore_ = true;
    return rdma_ && MayBeOfRdma(outcome.status) ? Next::kAgain : Next::kJudge;
  }
  // A server that was offered pages may still have answered as a remote one.
  local = plan_.offered.size() > 0 && !reply.isremote();
  const int result = TakeReadData(reply, buffers, args->skipCRCCheck, &plan_);
  if (result == 0) return Next::kJudge;
  const ReceivePlan::Damage& damage = plan_.damage;
  TRACE(Client, ERROR,
        "*** Read: File %s, %s on block %d, bad crc %x, expect %x, fid %u.%u.%u off %lu len %u",
        FileName(*args).c_str(), damage.what, damage.block, damage.crc, damage.expected, fid.cid,
        fid.cinum, fid.uniq, buffers.startOff, buffers.length);
  // Three more tries follow failed decryptions, and the fourth failure ends the read. Anything
  // else, such as a wrong checksum or a block that can't be unpacked, gets one more try. The
  // caller sees EIO in both cases.
  constexpr int kDecryptRetries = 3;
  const bool again =
      result == EIO ? ++decryptFailures_ <= kDecryptRetries : ++checksumFailures_ <= 1;
  *err = EIO;
  return again ? Next::kAgain : Next::kDone;
}

// Pages are released on failure, too, and before the early return.
int ReadChunkOp::Finish(VexClient& client, int err) {
  lent_.reset();
  plan_.offered.Free();
  plan_.packed.Free();
  plan_.sealed.Free();
  if (err) return err;
  const auto& reply = Reply<ReadFileResponse>();
  count = reply.count();
  lblocks = reply.lblocks();
  if (args->offloaded) {
    args->offloaded->insert(args->offloaded->end(), reply.vcdlist().begin(), reply.vcdlist().end());
  }
  if (rdma_) {
    ++clientStats.load()->brennRdmaReadResp;
    clientStats.load()->brennRdmaReadSize += count;
  }
  // Without a name, args->fid was the file itself; with one it was the directory, and the reply
  // tells the file's id.
  if (!args->inode && args->opened && reply.has_attr() && reply.has_child()) {
    *args->opened = client.itab().CreateOrUpdate(
        args->name.empty() ? args->fid : Fid(reply.child()), reply.attr(), beganNs());
  }
  return 0;
}

// ---- A range

ReadWalk::ReadWalk(const ReadArgs& args, const FileLayout& layout, uint64_t fileSize,
                   bool mayHaveGrown)
    : args_(args),
      layout_(layout),
      fileSize_(fileSize),
      end_(std::min(args.startOff + args.length, mayHaveGrown ? UINT64_MAX : fileSize)),
      offset_(args.startOff),
      done_(offset_ >= end_) {}

bool ReadWalk::Ask(const ChunkFid& chunk, ReadBuffers* buffers) {
  if (chunk.eof) {
    done_ = true;
    return false;
  }
  const ChunkSlice slice = SliceAt(layout_, offset_, end_ - offset_);
  constexpr uint64_t kMaxPages = 65;  // 512 KiB that needn't begin at a page
  // With pages of 8 KiB and a slice that starts 100 bytes into a page, this allows 65 * 8192 - 100
  // = 532380 bytes, which touch exactly 65 pages.
  length_ = std::min(slice.length, kMaxPages * kPageSize - OffsetInPage(slice.offset));
  const ptrdiff_t first = PieceAt(offset_);
  *buffers = {.iov = args_.iov + first,
              .numIov = PagesIn(slice.offset, length_),
              .startOff = slice.offset,
              .length = static_cast<uint32_t>(length_),
              .pages = args_.pages ? args_.pages + first : nullptr,
              .asStored = args_.offloaded != nullptr};
  // If a chunk ends at file offset 102400 and pages have 8 KiB, the next chunk's byte 0 belongs
  // 4096 bytes into a page of the file. The caller's pieces don't fit the blocks then, so the data
  // goes to own_ and Take copies it.
  if (OffsetInPage(slice.offset) != OffsetInPage(offset_)) {
    own_ = std::make_unique_for_overwrite<uint8_t[]>(length_);
    ownIov_.resize(buffers->numIov);
    fillIov(ownIov_.data(), buffers->numIov, own_.get(), slice.offset, buffers->length);
    buffers->iov = ownIov_.data();
    buffers->pages = nullptr;
  }
  if (chunk.fid.cid != 0) return true;
  // A hole reads as zeros. LengthIn leaves out the spare room that the last piece may have.
  for (int i = 0; i < buffers->numIov; ++i) {
    memset(buffers->iov[i].iov_base, 0, buffers->LengthIn(i));
  }
  Take(KnownLength());
  return false;
}

uint32_t ReadWalk::KnownLength() const {
  // The inner min keeps the difference from wrapping when offset_ is past the known size. With a
  // size of 100000, an offset of 98304 and a length of 8192, this gives 1696; Take sees fewer than
  // asked for and ends the walk.
  return static_cast<uint32_t>(std::min(length_, fileSize_ - std::min(offset_, fileSize_)));
}

void ReadWalk::Take(uint32_t count) {
  for (uint32_t done = 0; own_ && done < count;) {
    const uint64_t at = offset_ + done;
    // The first piece begins at startOff, not at its page: with startOff 5000, byte 6000 goes 1000
    // bytes into it.
    const uint64_t start = std::max(args_.startOff, at - OffsetInPage(at));  // of its piece
    auto* const piece = static_cast<uint8_t*>(args_.iov[PieceAt(at)].iov_base);
    const uint32_t part = std::min(count - done, kPageSize - OffsetInPage(at));
    memcpy(piece + (at - start), &own_[done], part);
    done += part;
  }
  own_.reset();
  bytesRead_ += count;
  // Moves by the whole request even if less was read; that does no harm, as a short count sets
  // done_ below.
  offset_ += length_;
  gone_ = {};
  done_ = count < length_ || offset_ >= end_;
}

}  // namespace vexa::fs
