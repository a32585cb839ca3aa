#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/common/stats.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// Counters of requests on their way, and of answered ones.
struct Counters {
  StatCounter ClientStats::* inProgress = nullptr;
  StatCounter ClientStats::* completed = nullptr;
};

#define COUNTERS(name) {&ClientStats::name##inprogress, &ClientStats::name##completed}

constexpr uint16_t kStreamFetchProgramId = 37;

constexpr Counters kAllRpcs = {&ClientStats::rpcsinprogress, &ClientStats::totalrpcscompleted};

Counters OfProgram(uint16_t progId) {
  switch (progId) {
    case FileServerProgramId:
      return COUNTERS(fsrpcs);
    case SORNGatewayServerProgramId:
      return COUNTERS(sorngwrpcs);
    default:
      return {};
  }
}

Counters OfProcedure(uint16_t progId, uint16_t procId) {
  constexpr auto Key = [](int program, int procedure) { return program << 16 | procedure; };
  switch (Key(progId, procId)) {
    case Key(FileServerProgramId, GetattrProc):
      return COUNTERS(getattrrpcs);
    case Key(FileServerProgramId, SetattrProc):
    case Key(FileServerProgramId, SetattrSUProc):
      return COUNTERS(setattrrpcs);
    case Key(FileServerProgramId, CreateProc):
      return COUNTERS(createrpcs);
    case Key(FileServerProgramId, UnlinkProc):
      return COUNTERS(unlinkrpcs);
    case Key(FileServerProgramId, PathWalkPlusProc):
      return COUNTERS(pathwalkrpcs);
    case Key(FileServerProgramId, FileReadProc):
    case Key(FileServerProgramId, FileReadMCProc):
      return COUNTERS(readrpcs);
    case Key(FileServerProgramId, FileWriteProc):
    case Key(FileServerProgramId, FileWriteMCProc):
      return COUNTERS(writerpcs);
    case Key(FileServerProgramId, KvstoreScanProc):
      return COUNTERS(kvstorescan);
    // Tables: put, scan, get, increment, append, get from several tablets, schema, scan of one
    // column family.
    case Key(DBServerProgramId, 1):
      return COUNTERS(putrpcs);
    case Key(DBServerProgramId, 2):
      return COUNTERS(scanrpcs);
    case Key(DBServerProgramId, 3):
      return COUNTERS(getrpcs);
    case Key(DBServerProgramId, 4):
      return COUNTERS(incrrpcs);
    case Key(DBServerProgramId, 6):
      return COUNTERS(apprpcs);
    case Key(DBServerProgramId, 10):
      return COUNTERS(multitabletgetrpcs);
    case Key(DBServerProgramId, 22):
      return COUNTERS(schemarpcs);
    case Key(DBServerProgramId, 33):
      return COUNTERS(cfscanrpcs);
    case Key(kStreamFetchProgramId, 1):
      return COUNTERS(messagefetchrpcs);
    // Tasks and vouchers of the tiering gateway.
    case Key(SORNGatewayServerProgramId, 16):
      return COUNTERS(newcidtaskrpcs);
    case Key(SORNGatewayServerProgramId, 17):
      return COUNTERS(cidtaskstatusrpcs);
    case Key(SORNGatewayServerProgramId, 19):
      return COUNTERS(allocvouchersrpcs);
    case Key(SORNGatewayServerProgramId, 20):
      return COUNTERS(freevouchersrpcs);
    case Key(MSIServerProgramId, 1):
      return COUNTERS(msiputrpcs);
    default:
      return {};
  }
}

template <typename F>
void ForCounters(uint16_t progId, uint16_t procId, F count) {
  ClientStats& stats = *clientStats.load(std::memory_order_acquire);
  for (const Counters& c : {kAllRpcs, OfProgram(progId), OfProcedure(progId, procId)}) {
    if (c.inProgress) count(stats.*c.inProgress, stats.*c.completed);
  }
}

}  // namespace

void ClientStatsRpcStart(uint16_t progId, uint16_t procId) {
  ForCounters(progId, procId, [](StatCounter& inProgress, StatCounter&) {
    inProgress.fetch_add(1, std::memory_order_relaxed);
  });
}

void ClientStatsRpcEnd(uint16_t progId, uint16_t procId) {
  ForCounters(progId, procId, [](StatCounter& inProgress, StatCounter& completed) {
    inProgress.fetch_sub(1, std::memory_order_relaxed);
    completed.fetch_add(1, std::memory_order_relaxed);
  });
}

}  // namespace vexa::fs
