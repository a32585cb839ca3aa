/*
 * Sends changes of one row to the server of its tablet and traces refusals. Check-and-put,
 * increment and append share ChangeRow, which passes the caller's own messages to CallTableServer.
 * The two update-and-get calls run an UpdateAndGetOp instead, because their rows travel as a
 * payload beside the request. That operation swaps the caller's messages in, encrypts the rows if
 * the table wants it, and swaps the messages back at the end.
 */
#include "fs/client/fileclient/cc/tables/dbclient/rowrpc.h"

#include <cerrno>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/dbclient/error_string.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/sealing.h"
#include "fs/client/fileclient/cc/tables/dbclient/table_request.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// The user's name comes from the credentials in the request, so this has to run after the call
// that filled them. ErrorString gets null when the reply has no details about access.
template <typename Request, typename Reply>
void TraceRefusal(const char* name, Inode* table, int err, const Request& request,
                  const Reply& reply) {
  if (err == 0 || err == ESTALE || err == ERANGE) return;  // success, or the caller tries again
  const std::string why = ErrorString(table, apiCommonGetUserName(request.creds().uid()), err,
                                      reply.has_accessresp() ? &reply.accessresp() : nullptr);
  const FidMsg& tablet = request.tablet();
  TRACE(Client, ERROR, "%s failed for table %s, error: %s, pfid %u.%u.%u", name,
        table->name()->c_str(), why.c_str(), tablet.cid(), tablet.cinum(), tablet.uniq());
}

template <typename Request, typename Reply>
int ChangeRow(const char* name, DBProg procedure, Inode* table, const Fid& tablet, Request* request,
              Reply* reply) {
  tablet.CopyTo(request->mutable_tablet());
  CallRoute route = Change(procedure, tablet, name);
  route.staleIsAnswer = true;
  route.file = table;
  const int err = CallTableServer(*table->client(), route, request, reply);
  TraceRefusal(name, table, err, *request, *reply);
  return err;
}

// Keeps only pointers to the table, the messages and the iovecs, so all of them must outlive Wait.
class UpdateAndGetOp : public FileServerOp {
 public:
  UpdateAndGetOp(DBProg procedure, const char* name, Inode* table, UpdateAndGetRequest* request,
                 UpdateAndGetResponse* response, int niov, const iovec* iov)
      : table_(table), request_(request), response_(response), niov_(niov), iov_(iov) {
    route = Change(procedure, request->tablet(), name);
    route.refreshTable = RefreshTableAttrs;
    route.table = table;
  }

 protected:
  int Prepare(VexClient& client) override {
    auto& request = Messages<UpdateAndGetRequest, UpdateAndGetResponse>();
    request.Swap(request_);
    // Finish gives these fields back with the request. If the caller uses it again, an old length
    // or key must not go out with rows that aren't encrypted this time.
    request.clear_encryptedlength();
    request.clear_putencryptkey();
    return client.AddCredentials(request.mutable_creds());
  }

  int PrepareTry(VexClient& client, const ServerChoice&, CallPayload* payload) override {
    auto& request = Request<UpdateAndGetRequest>();
    // The request needs at least one row, or rows(0) is out of range.
    clientStats.load()->putnumrows += static_cast<uint32_t>(request.rows(0).mutations_size());
    // Once the rows are sealed, a further try sends the same bytes again, because the key and
    // length already in the request belong to them. The caller's buffers are left as they were.
    if (!sealed_.isSealed() && SealedPayload::IsNeeded(client, *table_)) {
      if (const int err = sealed_.Seal(iov_, niov_, request.mutable_putencryptkey())) return err;
      request.set_encryptedlength(sealed_.length());
    }
    payload->out = sealed_.isSealed() ? sealed_.iov() : iov_;
    payload->numOut = sealed_.isSealed() ? sealed_.size() : niov_;
    return 0;
  }

  // Swaps back after errors too, so the caller has its request and whatever was answered. The
  // trace comes last because it reads both through the caller's pointers.
  int Finish(VexClient&, int err) override {
    Request<UpdateAndGetRequest>().Swap(request_);
    Reply<UpdateAndGetResponse>().Swap(response_);
    TraceRefusal(route.name, table_, err, *request_, *response_);
    return err;
  }

 private:
  Inode* const table_;
  UpdateAndGetRequest* const request_;
  UpdateAndGetResponse* const response_;
  const int niov_;
  const iovec* const iov_;
  SealedPayload sealed_;
};

}  // namespace

int DBCheckAndPutRPC(Inode* table, const Fid& tablet, CheckAndPutRequest* request,
                     CheckAndPutResponse* response) {
  return ChangeRow("DBCheckAndPutRPC", CheckAndPutProc, table, tablet, request, response);
}

int DBIncrementRPC(Inode* table, const Fid& tablet, IncrementRequest* request,
                   IncrementResponse* response) {
  // Counts calls: sending the request again inside CallTableServer doesn't pass here.
  ++clientStats.load()->incrnumrows;
  return ChangeRow("DBIncrementRPC", IncrementProc, table, tablet, request, response);
}

int DBAppendRPC(Inode* table, const Fid& tablet, AppendRequest* request, AppendResponse* response) {
  ++clientStats.load()->appnumrows;
  return ChangeRow("DBAppendRPC", AppendProc, table, tablet, request, response);
}

int DBUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                      UpdateAndGetResponse* response, int niov, const iovec* iov) {
  // Must come before the operation is built, since its constructor takes the route from the tablet
  // in the request.
  tablet.CopyTo(request->mutable_tablet());
  UpdateAndGetOp op(UpdateAndGetProc, "DBUpdateAndGetRPC", table, request, response, niov, iov);
  return op.Wait(*table->client());
}

int DBJsonUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                          UpdateAndGetResponse* response, int niov, const iovec* iov) {
  tablet.CopyTo(request->mutable_tablet());
  UpdateAndGetOp op(JsonUpdateAndGetProc, "DBJsonUpdateAndGetRPC", table, request, response, niov,
                    iov);
  return op.Wait(*table->client());
}

}  // namespace vexa::fs
