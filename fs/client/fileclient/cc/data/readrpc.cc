#include "fs/client/fileclient/cc/data/readrpc.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <optional>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/times.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

// ---- One request

int ReadChunkOp::Prepare(VexClient& client) {
  const bool byName = !args->inode && !args->name.empty();
  route = {.procId = FileReadMCProc,
           .oldProcId = FileReadProc,
           .fid = fid,
           .forceSoftMount = args->forceSoftMount,
           .name = "Read"};
  count = 0;
  local = false;
  planError_ = checksumFailures_ = decryptFailures_ = 0;
  failedBefore_ = false;

  auto& request = Messages<ReadFileRequest, ReadFileResponse>();
  fid.CopyTo(byName ? request.mutable_dirfid() : request.mutable_fid());
  if (byName) request.set_filepath(args->name);
  if (!args->inode) request.set_needrespattrs(true);
  request.set_offset(buffers.startOff);
  request.set_count(buffers.length);
  request.set_clientid(ReadaheadClientId);
  request.set_checkpermsforowner(true);
  request.set_isnorecallforecvolume(true);
  return client.AddCredentials(request.mutable_creds());
}

bool ReadChunkOp::OfferPages(const ServerChoice& server, ReadFileRequest* request) {
  const RpcBinding& binding = *server.binding;
  const bool isNear = binding.peerLocal() && !(binding.flags_ & kRpcExternal);
  if (!isNear || failedBefore_ || !g_clientSettings.configuredLocalIO ||
      !plan_.offered.AllocShm(buffers.numIov)) {
    plan_.offered.Free();
    return false;
  }
  request->set_shmsegid(shmem.GetShmid());
  for (int i = 0; i < plan_.offered.size(); ++i) {
    const uint32_t page = shmem.GetPageIndex(plan_.offered.iov()[i].iov_base);
    request->add_shmindex(static_cast<int32_t>(page));
  }
  return true;
}

int ReadChunkOp::PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) {
  auto& request = Request<ReadFileRequest>();
  request.clear_shmsegid();
  request.clear_shmindex();
  request.clear_maxcompressortype();
  if (payload->procId == FileReadMCProc) request.set_maxcompressortype(FCT_ZLIB);
  request.set_retryingoncrcfailure(checksumFailures_ + decryptFailures_ > 0);

  payload->localTransfer = OfferPages(server, &request);
  request.set_isremote(!payload->localTransfer);
  const bool sealed = !payload->localTransfer && client.securityEnabled() && args->inode &&
                      args->inode->NeedsWireEncryption();
  payload->encryptMessages = sealed;
  request.set_wiresecurityenabled(sealed && args->inode->encryptOnWire);
  payload->receive = &Receive;
  payload->receiveArg = this;
  return 0;
}

int ReadChunkOp::Receive(void* arg, int length, bool hasRdmaPayload, int* numIov, iovec** iov) {
  auto* const op = static_cast<ReadChunkOp*>(arg);
  ReceivePlan& plan = op->plan_;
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
  if (outcome.rpcError) {
    // The server may still be filling them.
    plan_.offered.FreeLater();
    failedBefore_ = true;
    return Next::kJudge;
  }
  if (outcome.status == EMOVED2) {
    if (reply.has_volid()) client.cidCache().SetVolIdForCid(fid.cid, reply.volid());
    *err = EOPNOTSUPP;  // as for all data in tiers
    return Next::kDone;
  }
  if (outcome.status) {
    failedBefore_ = true;
    return Next::kJudge;
  }
  local = plan_.offered.size() > 0 && !reply.isremote();
  const int result = TakeReadData(reply, buffers, args->skipCRCCheck, &plan_);
  if (result == 0) return Next::kJudge;
  TRACE(Client, ERROR, "Read: bad data of fid %u.%u.%u off %lu len %u, error %d", fid.cid,
        fid.cinum, fid.uniq, buffers.startOff, buffers.length, result);
  constexpr int kDecryptRetries = 3;
  const bool again =
      result == EIO ? ++decryptFailures_ <= kDecryptRetries : ++checksumFailures_ <= 1;
  *err = EIO;
  return again ? Next::kAgain : Next::kDone;
}

int ReadChunkOp::Finish(VexClient& client, int err) {
  plan_.offered.Free();
  plan_.packed.Free();
  plan_.sealed.Free();
  if (err) return err;
  const auto& reply = Reply<ReadFileResponse>();
  count = reply.count();
  if (!args->inode && args->opened && reply.has_attr() && reply.has_child()) {
    *args->opened = client.itab().CreateOrUpdate(
        args->name.empty() ? args->fid : Fid(reply.child()), reply.attr());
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
  constexpr uint64_t kMaxPages = 65;  // 512 KiB that begin anywhere
  length_ = std::min(slice.length, kMaxPages * kPageSize - OffsetInPage(slice.offset));
  *buffers = {.iov = args_.iov + iovStart_,
              .numIov = PagesIn(slice.offset, length_),
              .startOff = slice.offset,
              .length = static_cast<uint32_t>(length_),
              .pages = args_.pages ? args_.pages + iovStart_ : nullptr};
  if (chunk.fid.cid != 0) return true;
  for (int i = 0; i < buffers->numIov; ++i) {
    memset(buffers->iov[i].iov_base, 0, buffers->LengthIn(i));
  }
  Take(static_cast<uint32_t>(std::min(length_, fileSize_ - std::min(offset_, fileSize_))));
  return false;
}

void ReadWalk::Take(uint32_t count) {
  bytesRead_ += count;
  iovStart_ += PagesIn(offset_, length_);
  offset_ += length_;
  gone_ = {};
  done_ = count < length_ || offset_ >= end_;
}

int CheckRead(VexClient& client, const ReadArgs& args, ReadOutcome* outcome) {
  *outcome = {};
  // Completions get the length as an int.
  if (args.length > INT_MAX || args.startOff > INT64_MAX ||
      args.numIov < PagesIn(args.startOff, args.length)) {
    return EINVAL;
  }
  if (!args.inode) return 0;
  CheckAndUpdateAtime(client, args.inode, args.user);
  if (args.inode->isOffloaded) return EOPNOTSUPP;  // this library has no support for tiers yet
  return args.inode->chunkSize() % kPageSize == 0 ? 0 : EPROTO;
}

ReadWalk StartWalk(VexClient& client, const ReadArgs& args) {
  if (!args.inode) return {args, {}, UINT64_MAX, true};
  // The kernel knows a mounted file's size better.
  return {args, args.readFromFid ? FileLayout() : LayoutOf(*args.inode), args.inode->fileSize(),
          client.isFuseClient};
}

int TakeResult(VexClient& client, const ReadArgs& args, const ReadChunkOp& op, int err,
               ReadWalk* walk, ReadOutcome* outcome) {
  if (err == 0) {
    if (op.local) outcome->localBytesRead += op.count;
    walk->Take(op.count);
    return 0;
  }
  TRACE(Client, ERROR, "Read failed, error %s(%d), off %lu len %u for fid %u.%u.%u", STRERROR(err),
        err, op.buffers.startOff, op.buffers.length, op.fid.cid, op.fid.cinum, op.fid.uniq);
  if (err != ESTALE || !walk->LookAgain(op.fid)) return err;
  client.fidmap().ClearEntryForOffset(args.inode, walk->offset());
  return 0;
}

int64_t EndRead(const ReadArgs& args, const ReadWalk& walk, ReadOutcome* outcome) {
  outcome->eof = walk.bytesRead() < args.length;
  clientStats.load()->brennReadSize += static_cast<uint64_t>(walk.bytesRead());
  return walk.bytesRead();
}

int64_t ReadRPC(VexClient& client, const ReadArgs& args, ReadOutcome* outcome) {
  if (const int err = CheckRead(client, args, outcome)) return -err;
  ReadWalk walk = StartWalk(client, args);
  ReadChunkOp op;
  op.args = &args;
  std::optional<ActAs> user;
  if (args.user) user.emplace(args.user);
  while (!walk.done()) {
    ChunkFid chunk = {.fid = args.inode ? args.inode->primaryFid() : args.fid};
    if (args.inode && !args.readFromFid) {
      const int err =
          client.fidmap().GetFidForOffset(args.inode, walk.offset(), false, &chunk, walk.memo());
      if (err) return -err;
    }
    if (!walk.Ask(chunk, &op.buffers)) continue;
    op.fid = chunk.fid;
    const int result = CallFileServer(client, &op);
    if (const int err = TakeResult(client, args, op, result, &walk, outcome)) return -err;
  }
  return EndRead(args, walk, outcome);
}

}  // namespace vexa::fs
