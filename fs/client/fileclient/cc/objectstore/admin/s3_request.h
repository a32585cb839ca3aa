// Requests to the ZUVE's service for accounts and buckets.
#pragma once

#include "fs/client/fileclient/cc/client.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuves3server.pb.h"

namespace vexa::fs {

// 0, the reply's status, or EAGAIN when no ZUVE could be reached.
template <typename Request, typename Reply>
int CallS3Server(VexClient& client, S3ServerProg proc, const Request& request, Reply* reply) {
  return client.zuve().Call({.progId = ZuveS3ServerProgramId,
                             .procId = proc,
                             .request = &request,
                             .reply = reply,
                             .status = &ZuveClient::StatusOf<Reply>,
                             .rules = {.retryAgain = true}});
}

}  // namespace vexa::fs
