/*
 * Performs one scan call on a tablet's server, with the rows' bytes going straight into the
 * caller's arena. Prepare swaps the caller's messages into the call, and Finish swaps them back
 * whatever the outcome. In between, Receive works out from the reply how many bytes of rows to
 * expect, and Inspect opens them once the call has succeeded.
 */
#include "fs/client/fileclient/cc/tables/scanner/scanrpc.h"

#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

int ScanOp::Prepare(VexClient& client) {
  route = MasterFirst(ScanProc, tablet, "ScanProc");
  route.refreshTable = RefreshTableAttrs;
  route.table = table;
  payload_.emplace(arena);
  auto& sent = Messages<ScanRequest, ScanResponse>();
  sent.Swap(request);
  Reply<ScanResponse>().Swap(response);  // reuses its memory
  tablet.CopyTo(sent.mutable_tablet());
  // The lent request may still carry credentials from an earlier call.
  sent.clear_creds();
  return client.AddCredentials(sent.mutable_creds());
}

int ScanOp::PrepareTry(VexClient&, const ServerChoice& server, CallPayload* payload) {
  // Noted for each try, so the last server tried is the one that remains.
  serverId_ = server.serverId;
  payload->receive = &Receive;
  payload->receiveArg = this;
  return 0;
}

int ScanOp::Receive(void* arg, int length, bool, int* numIov, iovec** iov) {
  auto* const op = static_cast<ScanOp*>(arg);
  const auto& reply = op->Reply<ScanResponse>();
  uint64_t told = 0;
  if (reply.status() == 0) {
    for (const ScanRow& row : reply.rows()) {
      // Keys and values are added up: a row with a key of 5 bytes and values of 10 and 20 adds 35.
      // A failed reply announces none.
      told += row.keylength();
      for (const FamilyValueIndex& value : row.values()) told += value.length();
    }
  }
  return op->payload_->Expect(told, reply.has_scankey(), length, numIov, iov);
}

FileServerOp::Next ScanOp::Inspect(VexClient&, const ServerReply& outcome, int* err) {
  *err = payload_->refusal();
  // A refused payload ends the call at once, before the status is looked at.
  if (*err) return Next::kDone;
  if (outcome.rpcError || outcome.status) return Next::kJudge;
  const auto& reply = Reply<ScanResponse>();
  *err = payload_->Open(reply.has_scankey() ? &reply.scankey() : nullptr, route.name, tablet);
  return *err ? Next::kDone : Next::kJudge;
}

int ScanOp::Finish(VexClient&, int err) {
  Request<ScanRequest>().Swap(request);
  Reply<ScanResponse>().Swap(response);
  return err;
}

}  // namespace vexa::fs
