/*
 * Carries a tier request for one file to the gateway of the file's volume and turns the answer
 * into a TierOpResult. TierOp picks the opcode and gives transfers, aborts and job status to a
 * FileTransfer. Its Run finds the inode, the volume and the gateway, in that order, then loops:
 * AskForJob sends the request, and for a blocking caller AwaitJob polls the job. StepAfter turns
 * the gateway's state into a JobStep, by which Run ends, pauses or changes the gateway. Ask sends
 * to the gateway in tier_, which FindOtherGateway replaces.
 */
#include "fs/client/fileclient/cc/tiers/tierops.h"

#include <cerrno>
#include <cstdio>
#include <optional>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/tiers/tierstatus.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/sorngateway.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

using namespace sorngateway;  // this file is about that service
using zuve::FileTierOpStatus;

namespace {

// ---- The rules, without I/O

enum class JobStep { kEnded, kGoesOn, kGatewayBusy, kGatewayLost };

// Sorts states by what has to be done next. A state that isn't listed ends the job, so one that
// means waiting must have a case here.
JobStep StepAfter(FileTransferStatus state) {
  switch (state) {
    case FILE_TRANSFER_IN_PROGRESS:
    case FILE_QUEUED:
    case FILE_ABORT_IN_PROGRESS:
      return JobStep::kGoesOn;
    case FILE_MAX_PENDING_REACHED:
    case FILE_GW_NOT_READY:
      return JobStep::kGatewayBusy;
    case FILE_VOL_NOT_ASSIGNED:
      return JobStep::kGatewayLost;
    default:
      return JobStep::kEnded;
  }
}

// Bigger files are polled less often: 8 MiB still gives 5 seconds, 100 MiB gives 10 and 200 MiB
// gives 30. AwaitJob also derives its number of polls from this.
int PollSeconds(uint64_t fileSize) {
  constexpr uint64_t kSmall = 8 << 20, kMedium = 160 << 20;
  return fileSize > kMedium ? 30 : fileSize > kSmall ? 10 : 5;
}

struct Meaning {
  FileTierOpStatus status;
  std::string message;
};

// There is no default case: an unknown state leaves the switch and becomes OP_FAIL with an empty
// message.
Meaning MeaningOf(FileTransferStatus state, FidTransferOp op) {
  const std::string what = op == OFFLOAD  ? "File offload "
                           : op == RECALL ? "File recall "
                                          : "File transfer ";
  switch (state) {
    case FILE_TRANSFER_SUCCESS:
      return {zuve::FTOS_SUCCESS, what + "completed."};
    case FILE_TRANSFER_FAILURE:
      return {zuve::OP_FAIL, what + "failed."};
    case FILE_NOT_FOUND:
      return {zuve::INVALID_FILE, "File not found."};
    case sorngateway::FILE_EMPTY:
      return {zuve::FILE_EMPTY, "File empty."};
    case FILE_TRANSFER_ABORTED:
      return {zuve::FTOS_ABORTED, "Transfer aborted."};
    case FILE_TRANSFER_IN_PROGRESS:
      return {zuve::FTOS_TRANSFER_IN_PROGRESS, "File transfer in progress."};
    case FILE_QUEUED:
      return {zuve::FTOS_REQ_QUEUED, "File transfer request queued."};
    case FILE_JOB_NOT_AVAILABLE:
      return {zuve::FTOS_JOB_NOT_AVAILABLE, "File has no active transfer in progress."};
    case FILE_ABORT_IN_PROGRESS:
      return {zuve::FTOS_ABORT_IN_PROGRESS, "File transfer being aborted."};
    case FILE_MAX_PENDING_REACHED:
    case FILE_GW_NOT_READY:
      return {zuve::OP_FAIL, "Gateway busy.  Please retry after some time."};
    case FILE_PERMISSION_DENIED:
      return {zuve::FTOS_EPERM, "File transfer request permission denied."};
    case FILE_VOL_NOT_ASSIGNED:
      return {zuve::NO_GATEWAY, "Gateway not ready for volume."};
    case FILE_TRANSFER_ABORTED_SHARDED_VOLTASK:
      return {zuve::FTOS_ABORTED, "Transfer aborted due to pending volume tier task."};
  }
  return {zuve::OP_FAIL, ""};
}

// ---- One operation

class FileTransfer {
 public:
  // Keeps references, so the client and the arguments must outlive this object.
  FileTransfer(VexClient& client, const TierOpArgs& args, FidTransferOp op)
      : client_(client), args_(args), op_(op) {}

  TierOpResult Run();

 private:
  // How the exchange with one gateway has ended.
  struct Outcome {
    JobStep step;  // kEnded: `err`, or the job's state. kGoesOn: it took too long
    int err = 0;
    FileTransferStatus state{};
  };

  int FindVolume();
  int FindOtherGateway();
  int Ask(FidTransferOp op, const TierJobId& job, bool blocking, FileTransferResponse* reply);
  Outcome AskForJob();
  Outcome AwaitJob(const TierJobId& job);
  TierOpResult End(FileTierOpStatus status, std::string message);

  VexClient& client_;
  const TierOpArgs& args_;
  const FidTransferOp op_;
  Fid fid_;
  int pollSeconds_ = 0;
  uint32_t volId_ = 0;
  VolumeTier tier_;
  TierOpResult result_;
};

TierJobId JobOf(const FileTransferId& id) {
  TierJobId job;
  // Without exactly two words the hash stays zero. Whether there is a job at all is told by uniq
  // alone.
  if (id.shahash_size() == 2) {
    job.shaHigh = static_cast<int64_t>(id.shahash(0));
    job.shaLow = static_cast<int64_t>(id.shahash(1));
  }
  job.uniq = static_cast<int64_t>(id.uniq());
  return job;
}

// Moves result_ out, so this has to be the last step, and an object is good for one Run.
TierOpResult FileTransfer::End(FileTierOpStatus status, std::string message) {
  if (args_.verbose) {
    fprintf(status == zuve::FTOS_SUCCESS ? stdout : stderr, "%s\n", message.c_str());
  }
  result_.status = status;
  result_.message = std::move(message);
  return std::move(result_);
}

TierOpResult FileTransfer::Run() {
  constexpr int kBusyTries = 21;
  constexpr int64_t kBusyPauseMs = 10'000;

  InodeRef opened;
  const Inode* inode = args_.inode;
  if (!inode) {
    int err = 0;
    // `opened` is declared outside this block because it keeps the inode alive for the raw pointer
    // used below.
    opened = Open(client_, args_.path, nullptr, false, nullptr, &err, true);
    if (!opened) {
      return End(zuve::INVALID_FILE, std::string("Tierfile transfer failed, ") + STRERROR(err));
    }
    inode = opened.get();
  }
  if (inode->fattr().fileType != FTRegular) {
    return End(zuve::INVALID_FILE, "Operation supported on regular files only");
  }
  fid_ = inode->primaryFid();
  pollSeconds_ = PollSeconds(inode->fileSize());
  if (FindVolume() != 0) return End(zuve::OP_FAIL, "Unable to determine volume info.");
  // EINVAL is the one error that tells about the volume itself; the others mean that no gateway
  // could be found.
  if (const int err = client_.tiers().Renew(volId_, &tier_)) {
    return End(zuve::NO_GATEWAY, err == EINVAL ? "Volume is not a tiered volume."
                                               : "Unable to determine gateway info.");
  }

  // In the switch, `continue` asks again from the start, while `break` goes on to the report below
  // the switch.
  for (int busy = 0;;) {
    const Outcome outcome = AskForJob();
    switch (outcome.step) {
      case JobStep::kGatewayLost:
        // The whole request is sent again to the new gateway, even if the old one was lost while
        // its job was being polled.
        if (FindOtherGateway() != 0) return End(zuve::NO_GATEWAY, "Lost connection to gateway.");
        continue;
      case JobStep::kGoesOn:
        // Comes from AwaitJob when its time is up; AskForJob itself doesn't return this step.
        return End(zuve::OP_TIMEOUT, "Gateway taking too long.");
      case JobStep::kGatewayBusy:
        // Allows 21 pauses of 10 seconds, 210 seconds in all. The 22nd busy answer leaves the
        // switch and is reported as OP_FAIL by MeaningOf. The count goes on when the gateway
        // changes.
        if (++busy > kBusyTries) break;
        clk::SleepMs(kBusyPauseMs);
        continue;
      case JobStep::kEnded:
        break;
    }
    if (outcome.err) {
      return End(zuve::OP_FAIL,
                 "Error with file transfer (code : " + std::to_string(outcome.err) + ")\n");
    }
    if (outcome.state != FILE_JOB_NOT_AVAILABLE && outcome.state != FILE_PERMISSION_DENIED) {
      result_.opcode = op_ == OFFLOAD  ? zuve::FILE_OFFLOAD
                       : op_ == RECALL ? zuve::FILE_RECALL
                                       : zuve::FILE_TIEROP_STATUS;
    }
    // From here on the gateway has given a state, unlike at the earlier returns, where the status
    // is the client's own finding.
    result_.hasJobState = true;
    Meaning meaning = MeaningOf(outcome.state, op_);
    return End(meaning.status, std::move(meaning.message));
  }
}

int FileTransfer::FindVolume() {
  zuve::ContainerLookupResponse reply;
  if (const int err = client_.cidCache().getContainerInfo({fid_.cid}, &reply)) return err;
  if (reply.containers().empty()) return ENOENT;
  const zuve::ContainerInfo& container = reply.containers(0);
  // The read-write volume is preferred when the container names one; the gateway is looked up for
  // this volume.
  volId_ = static_cast<uint32_t>(container.has_rwvolumeid() ? container.rwvolumeid()
                                                            : container.volumeid());
  return 0;
}

int FileTransfer::FindOtherGateway() {
  constexpr int64_t kPauseMs = 30'000;  // gives the ZUVE time to notice
  // Remembered first, because the calls below overwrite tier_.
  const RpcBinding* const lost = tier_.gateway;
  // A different gateway may already be known, and then there is no need to pause.
  if (client_.tiers().TryGet(volId_, &tier_) && tier_.gateway && tier_.gateway != lost) return 0;
  clk::SleepMs(kPauseMs);
  const int err = client_.tiers().Renew(volId_, &tier_);
  // Being given the lost gateway again counts as a failure, so Run ends and doesn't go round with
  // the same one.
  return err == 0 && tier_.gateway == lost ? EIO : err;
}

// Asks the gateway. EIO when it can't be reached.
int FileTransfer::Ask(FidTransferOp op, const TierJobId& job, bool blocking,
                      FileTransferResponse* reply) {
  FileTransferRequest request;
  request.set_opcode(op);
  request.set_filepath(args_.path);
  request.set_isblockingreq(blocking);
  request.set_volid(volId_);
  fid_.CopyTo(request.mutable_primaryfid());
  // Without a job id the gateway has just the path, the volume and the fid to go by.
  if (job.uniq) {
    request.mutable_ftid()->add_shahash(static_cast<uint64_t>(job.shaHigh));
    request.mutable_ftid()->add_shahash(static_cast<uint64_t>(job.shaLow));
    request.mutable_ftid()->set_uniq(static_cast<uint64_t>(job.uniq));
  }
  if (const int err = client_.AddCredentials(request.mutable_creds())) return err;
  const int err = RpcThr::SendRequest(tier_.gateway, {.program = SORNGatewayServerProgramId,
                                                      .procedure = FileTransferProc,
                                                      .request = {.msg = &request},
                                                      .reply = reply});
  // Without a state, the job would count as done.
  const bool isAnswer = !err && reply->status() == 0 && reply->has_transferstatus();
  const int state = reply->has_transferstatus() ? reply->transferstatus() : 0;
  const JobStep step = isAnswer ? StepAfter(reply->transferstatus()) : JobStep::kEnded;
  // Busy and lost gateways are traced here, but still count as answers: the caller gets 0 and
  // judges by the state.
  if (!isAnswer || step == JobStep::kGatewayBusy || step == JobStep::kGatewayLost) {
    TRACE(Client, ERROR,
          "TFT:Unable to schedule file transfer, op %d of %s at gateway %s, rpc error: %d, status "
          "%d, txStatus: %d",
          op, args_.path.c_str(), tier_.gateway->GetPeerSockAddr().c_str(), err, reply->status(),
          state);
  }
  // The two errors lead to different ends: after EIO the callers look for another gateway, while
  // EINVAL, for an answer that can't be used, ends the operation.
  return isAnswer ? 0 : err ? EIO : EINVAL;
}

FileTransfer::Outcome FileTransfer::AskForJob() {
  result_.opcode = op_;
  FileTransferResponse reply;
  const int err = Ask(op_, args_.job, args_.blocking, &reply);
  if (err == EIO) return {JobStep::kGatewayLost};
  result_.gateway =
      '[' + tier_.gateway->firstIp_.toString() + "]:" + std::to_string(tier_.gateway->port());
  if (args_.verbose) printf("Using gateway %s\n", result_.gateway.c_str());
  if (err) return {JobStep::kEnded, err};

  const FileTransferStatus state = reply.transferstatus();
  JobStep step = StepAfter(state);
  if (step == JobStep::kGatewayLost) return {step};
  const TierJobId job = JobOf(reply.ftid());
  // A job can only be polled by its id, so a blocking request whose job goes on without one ends
  // with EINVAL.
  if (args_.blocking && step == JobStep::kGoesOn) {
    return job.uniq ? AwaitJob(job) : Outcome{JobStep::kEnded, EINVAL};
  }
  if (!args_.blocking && reply.has_opcode()) result_.opcode = reply.opcode();
  result_.job = job;
  result_.completedFids = reply.stats().completedfids();
  result_.failedFids = reply.stats().failedfids();
  result_.totalFids = reply.stats().totalfids();
  // Only a gateway that is just starting is worth waiting for.
  if (!args_.blocking || state != FILE_GW_NOT_READY) step = JobStep::kEnded;
  return {step, 0, state};
}

// Polls until the job ends, the gateway is lost or the time is up. The job's numbers are printed
// but not put into result_.
FileTransfer::Outcome FileTransfer::AwaitJob(const TierJobId& job) {
  constexpr int kMostSeconds = 3600;
  int completed = 0, failed = 0;
  for (int polls = 1;; ++polls) {
    clk::SleepMs(int64_t{1000} * pollSeconds_);
    FileTransferResponse reply;
    // Asks with STATUS whatever the operation is, as sending op_ again would be a new request.
    const int err = Ask(STATUS, job, true, &reply);
    if (err) return {err == EIO ? JobStep::kGatewayLost : JobStep::kEnded, err};
    const JobStep step = StepAfter(reply.transferstatus());
    if (step == JobStep::kGatewayLost) return {step};
    const FileTransferStats& stats = reply.stats();
    if (args_.verbose && reply.has_stats()) {
      printf("fids scheduled: %d ; fids completed: %d ; fids failed: %d\n", stats.totalfids(),
             stats.completedfids(), stats.failedfids());
      fflush(stdout);
    }
    // A busy gateway isn't an end here: the job is simply polled again after the next pause.
    if (step == JobStep::kEnded) return {step, 0, reply.transferstatus()};
    // With 5 seconds between polls, 3600 / 5 allows 720, and the 721st that still finds the job
    // running gives up.
    if (polls > kMostSeconds / pollSeconds_) return {JobStep::kGoesOn};
    // A person who sees progress will go on waiting.
    if (args_.verbose && (stats.completedfids() != completed || stats.failedfids() != failed)) {
      completed = stats.completedfids();
      failed = stats.failedfids();
      // The loop makes this 1 again, so with verbose output the hour counts from the last change
      // in the numbers.
      polls = 0;
    }
  }
}

}  // namespace

TierOpResult TierOp(VexClient& client, const TierOpArgs& args) {
  TRACE(Client, DEBUG, "TFT:Got tier operation %d for %s", args.op, args.path.c_str());
  // The FileTransfer lives until the end of its statement, which is long enough as Run does all
  // its work before it returns.
  switch (args.op) {
    case zuve::FILE_OFFLOAD:
      return FileTransfer(client, args, OFFLOAD).Run();
    case zuve::FILE_RECALL:
      return FileTransfer(client, args, RECALL).Run();
    case zuve::FILE_ABORT:
      return FileTransfer(client, args, ABORT).Run();
    case zuve::FILE_TIEROP_STATUS:
      return FileTransfer(client, args, STATUS).Run();
    case zuve::FILE_TIERSTATUS:
      return TierStatus(client, args);
  }
  // Reached for an operation without a case above; the result has its default values.
  return {};
}

// Takes the numbers of FileTierOpStatus. A transfer that is running or queued gives EEXIST.
int ZuveTransferStatusToErrno(int status) {
  switch (status) {
    case zuve::OP_FAIL:
    case zuve::NO_GATEWAY:
    case zuve::OP_TIMEOUT:
    case zuve::FTOS_ABORTED:
    case zuve::FTOS_ABORT_IN_PROGRESS:
      return EIO;
    case zuve::INVALID_FILE:
    case zuve::FTOS_JOB_NOT_AVAILABLE:
      return ENOENT;
    case zuve::FILE_NOT_TIERED:
      return EINVAL;
    case zuve::FTOS_TRANSFER_IN_PROGRESS:
    case zuve::FTOS_REQ_QUEUED:
      return EEXIST;
    case zuve::FTOS_EPERM:
      return EPERM;
    // Everything not listed is no error, which includes FTOS_SUCCESS and FILE_EMPTY.
    default:
      return 0;
  }
}

}  // namespace vexa::fs
