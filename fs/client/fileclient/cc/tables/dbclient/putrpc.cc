/*
 * Sends a batch of rows to the server of one tablet and brings back a status for each row.
 * DBPutRPC puts the tablet into the caller's request and waits for an operation that borrows the
 * request, response and row bytes. Prepare swaps the request into the operation's own message,
 * PrepareTry chooses plain or encrypted bytes for each try, and Finish swaps both messages back to
 * the caller.
 */
#include "fs/client/fileclient/cc/tables/dbclient/putrpc.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/sealing.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/stats.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

class PutOp : public FileServerOp {
 public:
  PutOp(Inode* table, PutRequest* request, PutResponse* response, int niov, const iovec* iov)
      : table_(table), request_(request), response_(response), niov_(niov), iov_(iov) {}

 protected:
  int Prepare(VexClient&) override {
    // The tablet and the rows are read from the caller's request, so this has to come before the
    // swap below, which leaves that request without them.
    route = Change(PutProc, request_->tablet(), "PutProc");
    route.refreshTable = RefreshTableAttrs;
    route.table = table_;
    const auto& rows = request_->compressedrows();
    // One row with this information is enough to send the whole batch to the other program and
    // procedure.
    if (std::any_of(rows.begin(), rows.end(), [](const auto& r) { return r.has_msirowinfo(); })) {
      route.progId = MSIServerProgramId;
      route.procId = MSIPutProc;
    }
    // An earlier try may have encrypted the rows.
    request_->clear_putkey();
    request_->clear_encryptedlength();
    Messages<PutRequest, PutResponse>().Swap(request_);  // avoids copying thousands of rows
    return 0;
  }

  int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) override {
    auto& request = Request<PutRequest>();
    serverId_ = server.serverId;
    clientStats.load()->putnumrows += static_cast<uint32_t>(request.compressedrows_size());
    // Asked again on each try until the rows are sealed, since the need may show up only after a
    // first try. Once sealed, the same bytes and the key already in the request serve all later
    // tries.
    if (!sealed_.isSealed() && SealedPayload::IsNeeded(client, *table_)) {
      if (const int err = sealed_.Seal(iov_, niov_, request.mutable_putkey())) return err;
      request.set_encryptedlength(sealed_.length());
    }
    payload->out = sealed_.isSealed() ? sealed_.iov() : iov_;
    payload->numOut = sealed_.isSealed() ? sealed_.size() : niov_;
    return 0;
  }

  Next Inspect(VexClient& client, const ServerReply& outcome, int*) override {
    if (outcome.rpcError == 0 && outcome.status == 0) {
      const auto& rows = Reply<PutResponse>().row_status();
      // The call as a whole can succeed while single rows report ENODEV. The container cache is
      // told which server said so; the row statuses still reach the caller unchanged.
      if (std::find(rows.begin(), rows.end(), ENODEV) != rows.end()) {
        client.cidCache().HandleEnodevForCid(route.fid.cid, serverId_, true);
      }
    }
    return Next::kJudge;
  }

  int Finish(VexClient&, int err) override {
    // Gives the rows back on failure too, so that the caller can send the same request again.
    Request<PutRequest>().Swap(request_);
    Reply<PutResponse>().Swap(response_);
    return err;
  }

 private:
  Inode* const table_;
  PutRequest* const request_;
  PutResponse* const response_;
  const int niov_;
  const iovec* const iov_;
  ServerIdx serverId_{};
  SealedPayload sealed_;
};

}  // namespace

int DBPutRPC(Inode* table, const Fid& tablet, PutRequest* request, PutResponse* response, int niov,
             const iovec* iov) {
  tablet.CopyTo(request->mutable_tablet());
  PutOp op(table, request, response, niov, iov);
  return op.Wait(*table->client());
}

}  // namespace vexa::fs
