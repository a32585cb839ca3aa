// What to do after a request to a file server or table server: done, once more, or given up; how
// long to wait; and what the failure says about the location cache. One table for the blocking
// and the asynchronous road. No I/O and no state: the engines in fileserver_call.h carry it out.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/errors.h"

namespace vexa::fs {

// How one try ended.
struct ServerReply {
  int rpcError = 0;  // of the transport; there is no status then
  int status = 0;    // what the server answered
  uint16_t progId = 0;
  uint16_t procId = 0;         // without the mark of a local transfer
  bool isUpdate = false;       // the container's master was asked
  bool hasTableInode = false;  // about a table whose attributes can be fetched afresh
  bool hasOnlyCopy = false;    // it carries data that would be lost
  bool staleIsAnswer = false;  // ESTALE: the asker knows what has moved, and looks for it himself
};

// Tries of one request; lives as long as the request.
struct Tries {
  int count = 0;
  int fallbacks = 0;  // tries after which something older was to be used
  int unsealed = 0;   // tries refused as plain text
  bool hard = false;  // the mount mode, and false for a request that forces soft tries

  int Max() const { return MaxTries(hard); }
};

// Due before the next try, and also when the call ends here.
enum class Repair : uint8_t {
  kNone,
  kRemoveServer,   // it didn't answer a reader: CidCache::RemoveServer
  kReportServer,   // it didn't answer a writer: CidCache::ReportNodeFailure, which may wait for
                   // the ZUVE; then ask JudgeReport
  kMarkEnodev,     // it no longer has the container: CidCache::HandleEnodevForCid
  kDropContainer,  // its place has changed: CidCache::RemoveEntryForCid
  kRefreshTable,   // get the table's attributes, which may wait; if that fails, the call ends with
                   // `error`
};

// Something that the servers don't know and the client should stop using for a while.
enum class Unsupported : uint8_t { kNothing, kReadWriteMC, kSuperUser, kRdma };

struct Verdict {
  bool again = false;  // send once more after `delay`, to a server chosen afresh
  int error = 0;       // of the call when it ends here, 0 for success; else why it is sent again
  Delay delay = {};
  Repair repair = Repair::kNone;
  Unsupported unsupported = Unsupported::kNothing;
};

Verdict JudgeReply(const ServerReply& reply, Tries* tries);

// After Repair::kReportServer: `reportResult` is what ReportNodeFailure gave.
Verdict JudgeReport(const ServerReply& reply, int reportResult, Tries* tries);

}  // namespace vexa::fs
