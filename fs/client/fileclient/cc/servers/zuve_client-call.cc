// One request to the ZUVE: its steps, for callers that wait and for those that can't.
#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/zuve_op.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {

void ZuveCallWA::Run(int) {
  SetSoft(false);
  // The procedure is looked up only for the ZUVE's own program, since procedure numbers have a
  // meaning only within their program.
  const bool toMaster = request_.rules.needsMaster ||
                        (request_.progId == ZuveProgramId && zuve::NeedsMaster(request_.procId));
  tries_ = {.toMaster = toMaster, .beganMs = clk::MonoMs()};
  // A call with a time limit neither rereads the cluster list nor refreshes the nodes, and IsHard
  // is false for it even on a hard mount.
  if (request_.rules.limitMs) patient_ = false;
  if (!creds_) return FindZuve(0);
  const auto addCredentials = [this] { return client().AddCredentials(creds_); };
  // Credentials may need a look-up of the user.
  if (!waits() && !AsyncTaskExecutor::MayBlockHere() && client().MustAskForUser(user().get())) {
    DoAsk<&ZuveCallWA::Begun>(addCredentials);
  } else {
    Begun(addCredentials());
  }
}

void ZuveCallWA::Begun(int err) {
  // No request has gone out yet, and this error is not retried.
  if (err) return Complete(err);
  FindZuve(0);
}

// Each try comes through here, so a call that retries for long can still notice a changed list.
// patient_ is tested first: otherwise an impatient call would begin a check that it doesn't carry
// out.
void ZuveCallWA::FindZuve(int) {
  if (!patient_ || !zuve_->BeginClusterListCheck()) return Send(0);
  DoAsk<&ZuveCallWA::Send>([this] {
    zuve_->RereadClusterList(false);
    return 0;
  });
}

void ZuveCallWA::Send(int) {
  node_ = zuve_->GetZuveBinding(tries_.toMaster);
  request_.reply->Clear();
  // Handled as a broken connection, with node_ null. Judge and the trace allow for that.
  if (!node_) return Post<&ZuveCallWA::Answered>(EPIPE);
  tries_.sentNs = Trace().Sent(node_);
  // limitMs bounds this one request; GoOn measures it from beganMs to decide whether another try
  // may begin.
  DoSend<&ZuveCallWA::Answered>(node_, {.program = request_.progId,
                                        .procedure = request_.procId,
                                        .request = {.msg = request_.request},
                                        .reply = request_.reply,
                                        .timeoutMs = request_.rules.limitMs});
}

void ZuveCallWA::Answered(int rpcError) {
  verdict_ = Judge(rpcError);
  const uint32_t limitMs = request_.rules.limitMs;
  // Whatever Judge decided, a node that used up the time is not asked again at once.
  if (limitMs && rpcError == ETIMEDOUT) verdict_.step = ZuveStep::kNextMaster;
  if (verdict_.step != ZuveStep::kNextZuve && verdict_.step != ZuveStep::kNextMaster) return GoOn();
  const bool allChecked = zuve_->MoveToNextZuve(node_, verdict_, &tries_);
  // If a node is still untried, Moved gets 1. If all were tried, an impatient call gets 0 without
  // a refresh, and a patient one gets the refresh's result.
  if (!allChecked || !patient_) return Moved(!allChecked);
  DoAsk<&ZuveCallWA::Moved>([this] { return zuve_->RefreshZuves(); });
}

void ZuveCallWA::Moved(int newNodes) {
  verdict_ = AfterMove(verdict_, !newNodes, request_.rules, IsHard(), &tries_);
  GoOn();
}

void ZuveCallWA::GoOn() {
  if (verdict_.step == ZuveStep::kDone) return Complete(verdict_.error);
  // Drawn once, so that the check and the pause use the same delay.
  const int64_t ms = verdict_.delay.Draw();
  const uint32_t limitMs = request_.rules.limitMs;
  // Gives up now if the limit would pass during the pause. Begun at 1,000 ms with a limit of
  // 5,000, a call that would resume at 6,100 ends at once with its last error.
  if (limitMs && clk::MonoMs() + ms >= tries_.beganMs + limitMs) return Complete(verdict_.error);
  // A brief pause turns a delay of 8,000 ms into 1,000.
  DoPause<&ZuveCallWA::FindZuve>(request_.rules.pausesBriefly ? std::min<int64_t>(ms, 1000) : ms);
}

// Asked anew each time, because the mount may become hard during a call, even through Judge.
bool ZuveCallWA::IsHard() const { return patient_ && !soft() && zuve_->mountMode_->IsHard(); }

RequestTrace ZuveCallWA::Trace() const {
  return {.name = "RPC", .service = "ZUVE", .progId = request_.progId, .procId = request_.procId};
}

ZuveVerdict ZuveCallWA::Judge(int rpcError) {
  // After an RPC error the reply holds no answer, so its status isn't read.
  const int status = rpcError ? 0 : request_.status(*request_.reply);
  if (node_) Trace().Answered(node_, tries_.sentNs, rpcError ? rpcError : status);
  // Before the verdict, so that IsHard in the next line already sees the change.
  if (status == ESRCH) zuve_->mountMode_->MakeHard();
  const ZuveVerdict verdict = JudgeZuveReply(rpcError, status, request_.rules, IsHard(), &tries_);

  if (!rpcError && !status) return verdict;
  const std::string peer = node_ ? node_->GetPeerSockAddr() : "(none)";
  // Nothing unusual, unless all nodes say so, or no other one will be asked.
  const bool isOnlyNotMaster = verdict.step == ZuveStep::kNextMaster && !zuve_->IsKvStoreClient() &&
                               tries_.moves < zuve_->numZuveBindings() - 1;
  // Traced at each such failure, whatever the next step, since the user has to act.
  if (rpcError == ErrTicketExpired || rpcError == ErrNoTicket || rpcError == ErrInvalidTicket) {
    TRACE(
        Cidcache, ERROR,
        "RPC to ZUVE failed since there is %s to reach ZUVE. Use vexalogin to obtain a ticket and "
        "retry. Procedure %d, zuve %s",
        rpcError == ErrTicketExpired ? "expired ticket"
        : rpcError == ErrNoTicket    ? "no ticket"
                                     : "invalid ticket",
        request_.procId, peer.c_str());
  } else if (verdict.step == ZuveStep::kDone && !rpcError) {
    // After EAGAIN the caller waits, and traces what it waits for.
    TRACE_FAILURE(Cidcache, status == EAGAIN ? ENOENT : status,
                  "RPC to ZUVE %s, proc %u returned status %d(%s)", peer.c_str(), request_.procId,
                  status, STRERROR(status));
  } else if (!isOnlyNotMaster && zuve_->BeginLogging(node_, verdict.error)) {
    // With three nodes, a mere "not the master" stays quiet while tries_.moves is 0 or 1, and can
    // be traced from 2 on.
    TRACE(Cidcache, ERROR, "RPC proc %d to ZUVE failed with error %d(%s), zuve %s, numTries %d",
          request_.procId, verdict.error, STRERROR(verdict.error), peer.c_str(), tries_.count);
  }
  return verdict;
}

// The returned operation is a member, so this ZuveOp must live until the call has completed.
ZuveCallWA& ZuveOp::Prepared(VexClient& client) {
  wa_.zuve_ = &client.zuve();
  wa_.request_ = call_;
  wa_.creds_ = creds_;
  return wa_;
}

}  // namespace vexa::fs
