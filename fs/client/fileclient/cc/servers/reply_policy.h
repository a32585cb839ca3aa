// What to do after a request to a file server or table server: end it, send it again or give up;
// how long to wait; and what the failure means for the location cache. The rules are the same for
// blocking and asynchronous requests. They have no I/O and no state: the engine in
// fileserver_call.h carries them out.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/errors.h"

namespace vexa::fs {

// How one try ended.
struct ServerReply {
  int rpcError = 0;  // of the transport; without a status
  int status = 0;    // what the server answered
  uint16_t progId = 0;
  uint16_t procId = 0;         // without the flag for local transfers
  bool isUpdate = false;       // the container's master was asked
  bool hasTableInode = false;  // about a table whose attributes can be fetched again
  bool hasOnlyCopy = false;    // it has data that would be lost
  bool localTransfer = false;  // it named shared memory
  // The caller handles ESTALE: it knows what has moved, and looks it up.
  bool staleIsAnswer = false;
};

// Tries of one request; lives as long as the request.
struct Tries {
  int count = 0;
  int fallbacks = 0;   // last tries after which the client fell back to something older
  int unsealed = 0;    // tries that were refused because they weren't sealed
  int refused = 0;     // ... because of the ticket
  bool stale = false;  // one was answered by ESTALE
  bool hard = false;   // the mount mode, but false for a request that forces soft tries

  int Max() const { return MaxTries(hard); }
};

// Has to be done before the next try, and also if the call ends here.
enum class Repair : uint8_t {
  kNone,
  kRemoveServer,  // it didn't answer a reader: CidCache::RemoveServer
  // It didn't answer a writer: CidCache::ReportNodeFailure, which may wait for the ZUVE; then ask
  // JudgeReport.
  kReportServer,
  kMarkEnodev,     // it no longer has the container: CidCache::HandleEnodevForCid
  kDropContainer,  // its place has changed: CidCache::RemoveEntryForCid
  // Get the table's attributes, which may wait; if that fails, the call ends with `error`.
  kRefreshTable,
};

// What the servers don't know or can't use, so the client shouldn't use it for a while.
enum class Unsupported : uint8_t { kNothing, kReadWriteMC, kSuperUser, kRdma, kSharedMemory };

struct Verdict {
  bool again = false;  // choose a server again and send the request after `delay`
  // The call's error if it ends here, 0 for success; else the reason to send it again.
  int error = 0;
  Delay delay = {};
  Repair repair = Repair::kNone;
  Unsupported unsupported = Unsupported::kNothing;
};

Verdict JudgeReply(const ServerReply& reply, Tries* tries);

// For use after Repair::kReportServer; `reportResult` is what ReportNodeFailure returned, and
// `hasNewMaster` what CidCache::HasNewMaster says now.
Verdict JudgeReport(const ServerReply& reply, int reportResult, bool hasNewMaster, Tries* tries);

}  // namespace vexa::fs
