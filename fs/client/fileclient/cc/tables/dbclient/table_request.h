// Requests about tables, all to the table servers' program.
#pragma once

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/proto/dbserver_procs.h"

namespace vexa::fs {

// For data that never changes or may be slightly old: any copy will do.
inline CallRoute AnyReplica(DBProg proc, const Fid& fid, const char* name) {
  return {.procId = proc, .fid = fid, .progId = DBServerProgramId, .name = name};
}
// For reads that must see the latest changes. Snapshots and mirrors may have no master; any copy of
// them will do.
inline CallRoute MasterFirst(DBProg proc, const Fid& fid, const char* name) {
  CallRoute route = AnyReplica(proc, fid, name);
  route.masterFirst = true;
  return route;
}
inline CallRoute Change(DBProg proc, const Fid& fid, const char* name) {
  CallRoute route = AnyReplica(proc, fid, name);
  route.isUpdate = true;
  return route;
}

// Sends the request as the thread's user, and waits.
template <typename Request, typename Reply>
int CallTableServer(VexClient& client, const CallRoute& route, Request* request, Reply* reply) {
  if (const int err = client.AddCredentials(request->mutable_creds())) return err;
  return CallFileServer(client, route, *request, reply);
}

// The same for a change that mustn't be made twice.
template <typename RequestMsg, typename ReplyMsg>
class TableChangeOp : public FileServerOp {
 public:
  TableChangeOp(const CallRoute& r, const RequestMsg& request) : route_(r), request_(request) {}

  ReplyMsg reply;
  // it failed, but an earlier try, whose answer was lost, may have succeeded
  bool isUnsure = false;
  bool hasNoServer = false;  // no server was found, so the error isn't a server's

 protected:
  int Prepare(VexClient& client) override {
    route = route_;
    hasNoServer = false;
    route.hasNoServer = &hasNoServer;
    RequestMsg& request = Messages<RequestMsg, ReplyMsg>();
    request = request_;
    return request.has_creds() ? 0 : client.AddCredentials(request.mutable_creds());
  }
  int Finish(VexClient&, int err) override {
    isUnsure = err && mayBeDone();
    reply.Swap(&Reply<ReplyMsg>());
    return err;
  }

 private:
  const CallRoute route_;
  const RequestMsg& request_;
};

// Tells whether an unsure change was made: `same(&Message::has_x, &Message::x)` is false if the
// change sets x and the server has another value. Servers may leave out what is a default.
template <typename Message>
auto SameSettings(const Message& wanted, const Message& known) {
  return [&](auto isSet, auto value) {
    return !(wanted.*isSet)() || (wanted.*value)() == (known.*value)();
  };
}

}  // namespace vexa::fs
