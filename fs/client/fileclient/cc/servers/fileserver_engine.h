// What the blocking and the asynchronous road of requests to file servers share. For the
// fileserver_call*.cc only.
#pragma once

#include <google/protobuf/message_lite.h>

#include <memory>

#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/servers/reply_policy.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/common/clock.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {

// One request and its tries. For each of them: FindServer, Aim, Send (by the road), Judge, Repair.
struct FileServerCall {
  FileServerCall(VexClient& c, const CallRoute& r, const MessageLite& req, MessageLite* rep,
                 int (*s)(const MessageLite&), FileServerOp* o = nullptr)
      : client(c),
        route(r),
        request(req),
        reply(rep),
        status(s),
        op(o),
        needsMaster(r.isUpdate || r.masterFirst) {}

  VexClient& client;
  const CallRoute& route;
  const MessageLite& request;
  MessageLite* const reply;
  int (*const status)(const MessageLite&);
  FileServerOp* const op;  // may be null

  Tries tries;
  bool needsMaster;     // no other copy will do
  ServerChoice server;  // of this try
  uint16_t procId = 0;
  CallPayload payload;
  int64_t sentNs = 0;  // see RequestTrace
  ServerReply outcome;

  // Chooses the server. False when there is none: NoServer() tells what follows. May wait for the
  // ZUVE.
  bool FindServer();
  // The same without waiting: `server.err` is EINPROGRESS when FindServer would have to.
  bool TryFindServer();
  Verdict NoServer();
  // The server is chosen: prepares what goes there. An errno ends the call.
  int Aim();
  // What to send; the reply is empty.
  RpcCall Message();
  void Sent();
  // What came of it: `rpcError` of the transport. Delays and repairs are the caller's.
  Verdict Judge(int rpcError);
  // Gives the verdict that holds then. Waits if RepairWaits.
  Verdict Repair(const Verdict& verdict);
  static bool RepairWaits(const Verdict& verdict) {
    return verdict.repair == Repair::kReportServer || verdict.repair == Repair::kRefreshTable;
  }

 private:
  bool IsServedByAny() const;
  RequestTrace Trace() const;
};

class FileServerEngine {
 public:
  using Next = FileServerOp::Next;

  static int Prepare(FileServerOp* op, VexClient& client) {
    op->beganNs_ = clk::MonoNs();
    return op->Prepare(client);
  }
  static int PrepareTry(FileServerOp* op, VexClient& client, const ServerChoice& server,
                        CallPayload* payload) {
    return op->PrepareTry(client, server, payload);
  }
  static Next Inspect(FileServerOp* op, VexClient& client, const ServerReply& outcome, int* err) {
    op->mayBeDone_ |= outcome.rpcError != 0;
    return op->Inspect(client, outcome, err);
  }
  static int Finish(FileServerOp* op, VexClient& client, int err) {
    return op->Finish(client, err);
  }
  static FileServerCall CallOf(FileServerOp* op, VexClient& client) {
    op->mayBeDone_ = false;
    return {client, op->route, *op->request_, op->reply_.get(), op->status_, op};
  }
};

}  // namespace vexa::fs
