/*
 * Sends ZUVE requests without blocking the caller's thread, as a chain of static steps that get
 * their state through a void pointer. CallAsync leads to Send and Replied; after a change of node
 * comes Moved, and GoOn ends the call or goes back to Send. Steps that may block, such as
 * RereadList and RefreshList, run in the WorkerPool and then return to the queue where the call
 * began. ZuveOp puts the credentials in front of this chain.
 */
#include <google/protobuf/message_lite.h>

#include <cerrno>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/client/fileclient/cc/servers/zuvecomms.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

// The caller owns wa and the messages, and must keep them until cb runs.
void ZuveClient::CallAsync(const ZuveRequest& request, DispatchCallback cb, void* arg,
                           ZuveCallWA* wa) {
  wa->dbgInfo.Stamp();
  wa->zuve = this;
  wa->request = request;
  wa->tries = FirstTry(request);
  // The later steps return to this queue after work in the pool.
  wa->qid = MyCpuQid();
  wa->cb = cb;
  wa->cbarg = arg;
  if (ClusterListIsDue()) {
    WorkerPool::Run(&ZuveCallWA::RereadList, wa, 0, &wa->globWA);
  } else {
    ZuveCallWA::Send(wa, 0);
  }
}

void ZuveCallWA::RereadList(void* arg, int) {
  auto* const wa = static_cast<ZuveCallWA*>(arg);
  wa->zuve->RereadZuveInfo(false);
  GlobalDispatch::ExecuteAt(wa->qid, &Send, wa, 0, &wa->globWA);
}

void ZuveCallWA::Send(void* arg, int) {
  auto* const wa = static_cast<ZuveCallWA*>(arg);
  wa->dbgInfo.Stamp();
  // Chosen anew for each try, since Replied may have moved on to another node.
  wa->binding = wa->zuve->GetZuveBinding(wa->tries.toMaster);
  wa->request.reply->Clear();
  if (!wa->binding) {
    // Having no node is judged like a broken connection, with the same moves and delays. It goes
    // through the queue because direct calls could nest deeper with each try that has no delay.
    GlobalDispatch::ExecuteAt(wa->qid, &Replied, wa, EPIPE, &wa->globWA);
    return;
  }
  wa->tries.sentNs = ZuveClient::TraceOf(wa->request).Sent(wa->binding);
  wa->binding->SendRequest({.program = wa->request.progId,
                            .procedure = wa->request.procId,
                            .request = {.msg = wa->request.request},
                            .reply = wa->request.reply},
                           &Replied, wa, &wa->rpcWA);
}

void ZuveCallWA::Replied(void* arg, int rpcError) {
  auto* const wa = static_cast<ZuveCallWA*>(arg);
  wa->dbgInfo.Stamp();
  wa->verdict = wa->zuve->Judge(wa->request, wa->binding, rpcError, true, &wa->tries);
  const ZuveStep step = wa->verdict.step;
  // Other steps either end the call or repeat it without changing nodes.
  if (step != ZuveStep::kNextZuve && step != ZuveStep::kNextMaster) {
    wa->GoOn();
  } else if (wa->zuve->MoveToNextZuve(wa->binding, wa->verdict, &wa->tries)) {
    // True means that all known nodes have been tried, so the list is refreshed before the next
    // round.
    WorkerPool::Run(&RefreshList, wa, 0, &wa->globWA);
  } else {
    // A node not tried yet counts as a new one.
    Moved(wa, true);
  }
}

void ZuveCallWA::RefreshList(void* arg, int) {
  auto* const wa = static_cast<ZuveCallWA*>(arg);
  const bool newNodes = wa->zuve->RefreshZuves();
  GlobalDispatch::ExecuteAt(wa->qid, &Moved, wa, newNodes, &wa->globWA);
}

void ZuveCallWA::Moved(void* arg, int newNodes) {
  auto* const wa = static_cast<ZuveCallWA*>(arg);
  wa->verdict = AfterMove(wa->verdict, !newNodes, wa->request.rules, wa->zuve->mountMode_->IsHard(),
                          &wa->tries);
  wa->GoOn();
}

void ZuveCallWA::GoOn() {
  if (verdict.step == ZuveStep::kDone) {
    // Must stay the last use of this object: the callback's owner may free it.
    cb(cbarg, verdict.error);
  } else if (verdict.delay.IsZero()) {
    Send(this, 0);
  } else {
    GlobalDispatch::AddTimed(static_cast<uint64_t>(verdict.delay.Draw()), &Send, this, 0, &globWA);
  }
}

// ---- Requests with their messages

int ZuveOp::Wait(VexClient& client) {
  const int err = client.AddCredentials(creds_);
  return err ? err : client.zuve().Call(call_);
}

void ZuveOp::Start(VexClient& client, DispatchCallback cb, void* arg) {
  client_ = &client;
  // Taken here because AddCredentials may run on a pool thread, which doesn't act for this user.
  user_ = ThreadUser();
  qid_ = MyCpuQid();
  cb_ = cb;
  cbarg_ = arg;
  // Credentials may take a question about the user.
  if (!AsyncTaskExecutor::MayBlockHere() && client.MustAskForUser(user_.get())) {
    WorkerPool::Run(&AddCredentials, this, 0, &globWA_);
  } else {
    AddCredentials(this, 0);
  }
}

void ZuveOp::AddCredentials(void* arg, int) {
  auto* const op = static_cast<ZuveOp*>(arg);
  const int err = op->client_->AddCredentials(op->creds_, {.user = op->user_});
  // Back on the caller's queue, an error goes straight to the callback; otherwise err is 0 and
  // Send goes on with the operation.
  GlobalDispatch::ExecuteAt(op->qid_, err ? op->cb_ : &Send, err ? op->cbarg_ : op, err,
                            &op->globWA_);
}

void ZuveOp::Send(void* arg, int) {
  auto* const op = static_cast<ZuveOp*>(arg);
  op->client_->zuve().CallAsync(op->call_, op->cb_, op->cbarg_, &op->wa_);
}

}  // namespace vexa::fs
