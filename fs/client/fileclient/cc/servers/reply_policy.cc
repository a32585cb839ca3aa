#include "fs/client/fileclient/cc/servers/reply_policy.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"

namespace vexa::fs {
namespace {

Verdict Done(int error) { return {.error = error}; }

Verdict Again(int why, Delay delay = {}, Repair repair = Repair::kNone) {
  return {.again = true, .error = why, .delay = delay, .repair = repair};
}

Delay Seconds(int secs) { return {.ms = secs * 1000}; }

// Returns false after the last try. On a hard mount there is no last one: the count stays at the
// top, where delays are longest, or starts again.
enum AtTop { kStay, kRestart };
bool CountTry(Tries* tries, AtTop atTop) {
  if (tries->count + 1 < tries->Max()) {
    ++tries->count;
    return true;
  }
  if (tries->hard) {
    if (atTop == kRestart) tries->count = 0;
    return true;
  }
  tries->count = tries->Max();
  return false;
}

// For a server that doesn't know the procedure. Some procedures have an older form, which the next
// try uses, even if unreachable servers have used up all other tries.
Verdict JudgeUnknownProcedure(const ServerReply& reply, Tries* tries) {
  constexpr int kMaxFallbacks = 2;  // for the transport, then for the procedure
  Verdict verdict = Again(EAGAIN);
  if (reply.progId == FileServerProgramId) {
    switch (reply.procId) {
      case FileWriteMCProc:
        // A server that knows the procedure refuses the transport with this error.
        verdict.unsupported = reply.rpcError ? Unsupported::kReadWriteMC : Unsupported::kRdma;
        break;
      case FileReadMCProc:
        verdict.unsupported = Unsupported::kReadWriteMC;
        break;
      case MkdirSUProc:
      case SetattrSUProc:
        verdict.unsupported = Unsupported::kSuperUser;
    }
  }
  if (verdict.unsupported == Unsupported::kNothing || ++tries->fallbacks > kMaxFallbacks) {
    return Done(ENOSYS);
  }
  return verdict;
}

Verdict JudgeBusyServer(int err, Tries* tries) {
  if (!CountTry(tries, kStay)) return Done(EAGAIN);
  switch (err) {
    case EMOVED:
    case EMOVED2:
      return Again(err, Seconds(GatewayBackoffSecs(tries->count)));
    case ErrQuickRetry:
      return Again(EAGAIN, {.ms = tries->count * 10});
    default:
      return Again(EAGAIN, Seconds(ZuveBackoffSecs(tries->count, tries->hard)));
  }
}

// The call fails at once, unless its data would be lost.
Verdict JudgeLackOfRoom(int err, const ServerReply& reply, Tries* tries) {
  if (!reply.hasOnlyCopy || !CountTry(tries, kStay)) return Done(err);
  return Again(err, Seconds(ZuveBackoffSecs(tries->count, tries->hard)));
}

// For a server that is well, but doesn't accept the ticket: a clock may be wrong, or a newer ticket
// on its way. Only data that would be lost waits for that without limit.
Verdict JudgeRefusedTicket(const ServerReply& reply, Tries* tries) {
  const bool isLast = ++tries->refused >= kHardTries && !reply.hasOnlyCopy;
  if (isLast || !CountTry(tries, kStay)) return Done(ErrInvalidTicket);
  return Again(ErrInvalidTicket, Seconds(1), reply.isUpdate ? Repair::kNone : Repair::kMarkEnodev);
}

// Whether the request or its answer was lost, or the master says that it isn't the master.
bool ServerFailed(const ServerReply& reply) {
  const auto saysNotMaster = [&](int err) {
    return reply.isUpdate && (err == ESRCH || err == ENODEV);
  };
  if (reply.rpcError == 0) return saysNotMaster(reply.status);
  if (reply.rpcError == E2BIG) return false;  // it was never sent
  return reply.rpcError != ErrServerBusy && !saysNotMaster(reply.rpcError);
}

}  // namespace

Verdict JudgeReply(const ServerReply& reply, Tries* tries) {
  const int err = reply.rpcError ? reply.rpcError : reply.status;
  if (err == 0 || FatalError(err)) return Done(err);
  if (err == ENOSYS) return JudgeUnknownProcedure(reply, tries);
  tries->fallbacks = 0;  // before a later try, the client may have returned to the newer form
  // Only root's servers and those of the segment's group may use it.
  if (reply.status == EFAULT && reply.localTransfer) {
    return {.again = true, .error = EFAULT, .unsupported = Unsupported::kSharedMemory};
  }
  if (IsOutOfRoom(reply.rpcError)) return JudgeLackOfRoom(err, reply, tries);
  if (reply.rpcError == ErrInvalidTicket) return JudgeRefusedTicket(reply, tries);
  if (ServerFailed(reply)) {
    if (reply.isUpdate) return {.error = err, .repair = Repair::kReportServer};
    Verdict verdict = Done(EAGAIN);
    if (CountTry(tries, kStay)) {
      verdict = Again(EAGAIN, Seconds(ZuveBackoffSecs(tries->count, tries->hard)));
    }
    verdict.repair = Repair::kRemoveServer;
    return verdict;
  }
  switch (err) {
    case ErrServerRetry:
    case ErrServerBusy:
    case ErrQuickRetry:
    case EMOVED:
    case EMOVED2:
      return JudgeBusyServer(err, tries);

    case ESRCH:  // no master for the container
      if (!CountTry(tries, kRestart)) return Done(EAGAIN);
      return Again(ESRCH, kRandomDelay, Repair::kDropContainer);

    case ENODEV:  // the container isn't there any more: another copy is asked at once
      if (!CountTry(tries, kRestart)) return Done(EAGAIN);
      return Again(EAGAIN, Seconds(tries->count > 1 ? 1 : 0), Repair::kMarkEnodev);

    case ESTALE:  // the file is gone, or the container's location is out of date
      // While a container moves, it may follow other failures.
      if (std::exchange(tries->stale, true) || reply.staleIsAnswer) return Done(ESTALE);
      tries->count = std::max(tries->count, 1);
      return Again(EAGAIN, {}, Repair::kDropContainer);

    case EILSEQ:  // the request wasn't sealed, although the table now requires that
      if (!reply.hasTableInode) return Done(EILSEQ);
      // A client that can't seal will always be refused, so even a hard mount gives up.
      if (++tries->unsealed == kHardTries || !CountTry(tries, kRestart)) return Done(EILSEQ);
      return Again(EILSEQ, Seconds(tries->count > 1 ? 1 : 0), Repair::kRefreshTable);

    default:
      return Done(err);
  }
}

Verdict JudgeReport(const ServerReply& reply, int reportResult, bool hasNewMaster, Tries* tries) {
  if (IsOutOfRoom(reportResult)) return JudgeLackOfRoom(reportResult, reply, tries);
  if (reportResult == ErrInvalidTicket && reply.hasOnlyCopy) {
    return JudgeRefusedTicket(reply, tries);
  }
  switch (reportResult) {
    case 0:  // there is a new master, or soon will be
      if (!CountTry(tries, kStay)) return Done(EAGAIN);
      // Otherwise servers that refuse in turns would be asked without a pause.
      if (hasNewMaster && tries->count < kHardTries - 1) return Again(EAGAIN);
      return Again(EAGAIN, kRandomDelay);
    case EAGAIN:
      if (!CountTry(tries, kStay)) return Done(EAGAIN);
      return Again(EAGAIN, Seconds(ZuveBackoffSecs(tries->count, tries->hard)));
    case ECONNRESET:  // no ZUVE can be reached
      if (!CountTry(tries, kStay)) return Done(ECONNRESET);
      return Again(ECONNRESET, Seconds(UnreachableZuveBackoffSecs(tries->count, tries->hard)));
    case ErrTicketExpired:
    case ErrNoTicket:
    case ErrInvalidTicket:
      return Done(reportResult);
    default:
      return Done(reply.rpcError ? reply.rpcError : reply.status);
  }
}

}  // namespace vexa::fs
