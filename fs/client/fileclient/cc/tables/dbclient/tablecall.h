// Requests about tables, all to the table servers' program. A failed look-up of the server comes
// back negated, so that it can be told from what a server answered.
#pragma once

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/proto/dbserver_procs.h"

namespace vexa::fs {

// For what doesn't change, or may be a little old: any copy will do.
inline CallRoute AnyReplica(DBProg proc, const Fid& fid, const char* name) {
  return {.procId = proc,
          .fid = fid,
          .negateLookupErr = true,
          .progId = DBServerProgramId,
          .name = name};
}
// For reads that have to see the latest changes. Snapshots and mirrors may have no master; there
// any copy is as good.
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

}  // namespace vexa::fs
