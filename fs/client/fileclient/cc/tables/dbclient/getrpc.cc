#include "fs/client/fileclient/cc/tables/dbclient/getrpc.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/rowpayload.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

uint64_t LengthOf(const GetResponse_Row& row) {
  uint64_t length = 0;
  for (const FamilyValueIndex& value : row.values()) length += value.length();
  return length;
}

// Adds up the rows' lengths. False when a row is outside of the payload.
bool MeasureRows(const GetResponse& response, uint64_t* length) {
  uint64_t total = 0, end = 0;
  for (const GetResponse_Row& row : response.rows()) {
    if (row.row_status() != 0) continue;
    const uint64_t size = LengthOf(row);
    total += size;
    if (size > 0) end = std::max(end, row.offset() + size);
  }
  *length = total;
  return end <= total;
}

// ---- One tablet

class GetOp : public FileServerOp {
 public:
  GetOp(Inode* table, GetRequest* request, GetResponse* response, Arena* arena)
      : table_(table), request_(request), response_(response), payload_(arena) {}

  const iovec& rows() const { return payload_.rows(); }

 protected:
  int Prepare(VexClient&) override {
    route = MasterFirst(GetProc, request_->tablet(), "GetProc");
    route.refreshTable = RefreshTableAttrs;
    route.table = table_;
    Messages<GetRequest, GetResponse>().Swap(request_);
    return 0;
  }

  int PrepareTry(VexClient&, const ServerChoice& server, CallPayload* payload) override {
    serverId_ = server.serverId;
    payload->receive = &Receive;
    payload->receiveArg = this;
    return 0;
  }

  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override {
    *err = payload_.refusal();
    if (*err) return Next::kDone;
    if (outcome.rpcError || outcome.status) return Next::kJudge;
    const auto& reply = Reply<GetResponse>();
    *err = payload_.Open(reply.has_getkey() ? &reply.getkey() : nullptr, route.name, route.fid);
    if (*err) return Next::kDone;
    const auto isElsewhere = [](const GetResponse_Row& row) { return row.row_status() == ENODEV; };
    if (std::any_of(reply.rows().begin(), reply.rows().end(), isElsewhere)) {
      client.cidCache().HandleEnodevForCid(route.fid.cid, serverId_, outcome.isUpdate);
    }
    return Next::kJudge;
  }

  int Finish(VexClient&, int err) override {
    Request<GetRequest>().Swap(request_);
    Reply<GetResponse>().Swap(response_);
    return err;
  }

 private:
  static int Receive(void* arg, int length, bool, int* numIov, iovec** iov) {
    auto* const op = static_cast<GetOp*>(arg);
    const auto& reply = op->Reply<GetResponse>();
    uint64_t told = 0;
    const bool isRight =
        reply.status() != 0 ||
        (reply.rows_size() <= op->Request<GetRequest>().keys_size() && MeasureRows(reply, &told));
    return op->payload_.Expect(isRight ? told : UINT64_MAX, reply.has_getkey(), length, numIov,
                               iov);
  }

  Inode* const table_;
  GetRequest* const request_;
  GetResponse* const response_;
  ServerIdx serverId_{};
  RowPayload payload_;
};

// ---- Several tablets

struct MultiTabletReply {
  const MultiTabletGetRequest& request;
  MultiTabletGetResponse* const response;
  std::vector<iovec>* const parts;  // at first only their lengths
  RowPayload payload;

  static int Receive(void* arg, int length, bool, int* numIov, iovec** iov) {
    auto* const self = static_cast<MultiTabletReply*>(arg);
    uint64_t told = 0;
    if (!self->Measure(&told)) told = UINT64_MAX;
    return self->payload.Expect(told, self->response->has_multitabletgetkey(), length, numIov, iov);
  }

  bool Measure(uint64_t* total) {
    parts->clear();
    if (response->status() != 0) return true;
    if (response->responses_size() > request.requests_size()) return false;
    for (const GetResponse& part : response->responses()) {
      uint64_t length;
      if (!MeasureRows(part, &length)) return false;
      parts->push_back({nullptr, length});
      *total += length;
    }
    return true;
  }

  int Open(const Fid& table) {
    const bool isSealed = response->has_multitabletgetkey();
    const Key* const key = isSealed ? &response->multitabletgetkey() : nullptr;
    if (const int err = payload.Open(key, "MultiTabletGetProc", table)) return err;
    auto* next = static_cast<char*>(payload.rows().iov_base);
    for (iovec& part : *parts) {
      if (part.iov_len == 0) continue;
      part.iov_base = next;
      next += part.iov_len;
    }
    return 0;
  }
};

}  // namespace

int DBGetRPC(Inode* table, const Fid& tablet, GetRequest* request, GetResponse* response,
             iovec* rows, Arena* arena) {
  tablet.CopyTo(request->mutable_tablet());
  GetOp op(table, request, response, arena);
  const int err = op.Wait(*table->client());
  *rows = err ? iovec{} : op.rows();
  return err;
}

int DBMultiTabletGetRPC(Inode* table, const MultiTabletGetRequest& request,
                        MultiTabletGetResponse* response, std::vector<iovec>* rows, Arena* arena,
                        RpcBinding* server) {
  MultiTabletReply reply{request, response, rows, RowPayload(arena)};
  const RequestTrace trace{.name = "MultiTabletGetProc",
                           .service = "fileserver",
                           .progId = DBServerProgramId,
                           .procId = MultiTabletGetProc,
                           .fid = table->primaryFid(),
                           .file = table};
  const int64_t sentNs = trace.Sent(server);
  ClientStatsRpcStart(DBServerProgramId, MultiTabletGetProc);
  int err = RpcThr::SendRequest(server, {.program = DBServerProgramId,
                                         .procedure = MultiTabletGetProc,
                                         .request = {.msg = &request},
                                         .reply = response,
                                         .setupIov = &MultiTabletReply::Receive,
                                         .setupIovArg = &reply});
  ClientStatsRpcEnd(DBServerProgramId, MultiTabletGetProc);
  if (err == 0) err = response->status();
  trace.Answered(server, sentNs, err);
  if (err == 0) err = reply.Open(table->primaryFid());
  if (err) rows->clear();
  TRACE(Client, DEBUG, "-- Exit DBMultiTabletGetRPC to server %s for table %s, error=%s(%d)",
        server->GetPeerSockAddr().c_str(), table->name()->c_str(), STRERROR(err), err);
  return err;
}

}  // namespace vexa::fs
