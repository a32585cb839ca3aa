// Start, registration and queries of a daemon that mounts clusters: see libhdfs/fuse_mount.h.

#include "fs/client/fileclient/cc/libhdfs/fuse_mount.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/fuse/fuse_read_pattern.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/node/client_node.h"
#include "fs/client/fileclient/cc/servers/diskstatus.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/gtraceprogram.h"
#include "fs/common/modules.h"
#include "fs/common/security.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

namespace {

// Brings the client library up inside a mount daemon, connects and registers clusters, records the
// daemon's messages and answers questions about groups, fids, disk use and tiers. fuseInit starts
// tracing and the library and then applies the settings; fuseConnectCluster makes the handle that
// most other calls take, and fuseRegister fills the fsId that heartbeats pass on. The settings,
// the counters and the trace are shared by the whole process. Except for statfs_async_ll, the
// functions with async in their names finish the work before they return and ignore the callback.
constexpr uint32_t kMaxTraceText = 128;  // also for one piece of the daemon's messages

// Tracing comes first, so that the steps after it can already record. The first error is returned
// as it is.
int Start(const char* logFile, const init_params_t& config) {
  if (const int err = InitGT(nullptr, logFile, kMaxTraceText)) return err;
  if (config.ticket_path) SetUserTicketPath(config.ticket_path);
  // Static, so that the pointer given to init outlives this function. The name is built on the
  // first call and then stays.
  static const std::string name = "vexa-mount" + std::to_string(config.lib_index);
  // Zero counts as not set and becomes one thread.
  const int numRpcThreads = config.numRpcThreads ? static_cast<int>(config.numRpcThreads) : 1;
  return vexa::fs::init({.logFile = logFile,
                         .clusterConfFile = config.conf_file,
                         .coreSitePath = config.core_site_path,
                         .processName = name.c_str(),
                         .numListenThreads = 1,
                         .numRpcThreads = numRpcThreads});
}

void ApplySettings(const init_params_t& config) {
  FuseReads::SetMaxRASessions(config.ra_sessions);
  // Switched on here but not off: false leaves the flag and both referral callbacks as they were.
  if (config.isNFS4Client) {
    g_clientSettings.isNfs4Client = true;
    addReferralsCb = config.addReferralsCb;
    clearReferralsCb = config.clearReferralsCb;
  }
  g_clientSettings.usePhantomFilesDir = config.usePhantomFilesDir;
  g_clientSettings.fastLocalDirectIO = config.fastLocalDirectIO;
  g_clientSettings.evenlySpreadData = config.evenlySpreadData;
  // The container number of special files is derived from this index, and lookups of them accept
  // only 0 to 15.
  g_clientSettings.libIndex = config.lib_index;
  if (config.flushInline) clientInitParams->flushInline = true;
  clientInitParams->disableDirentCache = true;  // the kernel has one
}

// Monitoring tools find the counters there that heartbeats report.
void PublishNodeStats() {
  constexpr size_t kSegmentBytes = 212104;
  // One set of counters serves the process, so registering a further cluster keeps the first one.
  if (serverStats) return;
  Stats* stats = Stats::CreateShm(Stats::GetBrennPort(), kSegmentBytes, StatsProcessIdFuse, 0666);
  if (!stats) {
    TRACE(FuseAPI, ERROR, "Create/Attach to stats shared memory failed.");
    // Without the segment the counters live in private memory: the code that counts still has a
    // place to write, but other processes can't see it.
    stats = new Stats{};
  }
  serverStats = stats;
}

// ---- The daemon's messages

struct DaemonFile {
  TraceModule module;
  // Appears as the source file in the recorded or printed message.
  const char* name;
};
// The file number passed to fuseLogging is an index into this table. The order must therefore
// match the daemon's numbers, and inserting or moving an entry books messages under the wrong
// file.
constexpr DaemonFile kDaemonFiles[] = {
    {TraceModule::Fuse, "fs/client/fuse/cc/fuse"},
    {TraceModule::Fusell, "fs/client/fuse/cc/fuse_ll"},
    {TraceModule::FuseOps, "fs/client/fuse/cc/fuse_ops_ll"},
    {TraceModule::FuseMonitor, "fs/client/fuse/cc/fusemonitor"},
    {TraceModule::FuseIno, "fs/client/fuse/cc/fuseino"},
    {TraceModule::NFSExport, "fs/client/nfs/cc/export"},
    {TraceModule::NFSHandle, "fs/client/nfs/cc/handle"},
    {TraceModule::FuseMain, "fs/client/fuse/cc/fuse_main"},
    {TraceModule::UniqCache, "fs/client/fuse/cc/uniqcache"},
    {TraceModule::DirentCache, "fs/client/fuse/cc/direntcache"},
    {TraceModule::FuseOpsAsync, "fs/client/fuse/cc/async/fuse_ops_ll"},
    {TraceModule::FuseCommonAsync, "fs/client/fuse/cc/async/common_layer"},
    {TraceModule::FuseCommonAsync, "fs/client/fuse/cc/async/common_layer_rw"},
    {TraceModule::FuseCommonAsync, "fs/client/fuse/cc/async/common_layer_rename"},
    {TraceModule::FuseCommonAsync, "fs/client/fuse/cc/async/fuse_special_ll"},
};
// A file number outside the table is booked under entry 2, the one for fuse_ops_ll.
constexpr int kOtherFile = 2;

// Used as long as there is no trace to record into.
void PrintToStderr(const DaemonFile& file, int line, TraceLevel level, const char* text) {
  const int64_t now = clk::WallUs();
  const time_t seconds = now / 1'000'000;
  tm local;
  // The variant with a buffer of the caller's, since several threads may log at once.
  localtime_r(&seconds, &local);
  char time[32];
  const size_t length = strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", &local);
  // Adds tenths of milliseconds: 123456 microseconds become ",1234" and 5000 become ",0050". With
  // the 19 characters before it this fits into the 32 bytes.
  snprintf(time + length, sizeof time - length, ",%04d", static_cast<int>(now % 1'000'000 / 100));
  // The line goes out in a single call, so that lines of different threads don't mix.
  fprintf(stderr, "%s %s %s %s:%d %s\n", time, LevelInfo[static_cast<int>(level)],
          ModuleInfo[static_cast<int>(file.module)].name, file.name, line, text);
  fflush(stderr);
}

// Records as many pieces as fit into an entry; the rest is lost.
void RecordPieces(GTrace& trace, const DaemonFile& file, int line, TraceLevel level,
                  std::string_view text) {
  // The format is chosen by the number of pieces, so this list needs one entry for each possible
  // count.
  static const char* const kFormats[] = {"%s", "%s%s", "%s%s%s", "%s%s%s%s"};
  // Four pieces of 127 characters hold 508 at most. A text of 300 is split into 127, 127 and 46
  // and recorded with "%s%s%s".
  char pieces[4][kMaxTraceText];
  TraceArg args[4];
  int count = 0;
  if (text.ends_with('\n')) text.remove_suffix(1);  // each entry is a line
  // The body runs at least once, so an empty text still gives one empty piece and count - 1 is a
  // valid index.
  do {
    char* const piece = pieces[count];
    // copy adds no terminator, hence the one character left free and the line that follows.
    const size_t length = text.copy(piece, kMaxTraceText - 1);
    piece[length] = '\0';
    // Each argument points to a buffer of its own, which later pieces don't overwrite and which
    // lasts until Record is done.
    args[count++] = MakeTraceArg(static_cast<const char*>(piece));
    text.remove_prefix(length);
  } while (!text.empty() && count < 4);
  trace.GetMyGT().Record(file.module, level, SourceFileId(file.name), line, kFormats[count - 1],
                         args, count);
}

// ---- Size and use

struct StatfsCall : FuseTwin<StatfsCall> {
  static constexpr char kName[] = "statfsll";
  uint64_t* capacity = nullptr;
  uint64_t* used = nullptr;
  DiskStatusWA disk;

  int Set(const FuseFid* fid, uint64_t* cap, uint64_t* use) {
    if (!cap || !use) return EINVAL;
    // A null fid is allowed; home then keeps its default value and the question is asked with
    // that.
    if (fid) home = FidOf(*fid);
    capacity = cap;
    used = use;
    return 0;
  }
  void Run(int) {
    disk.fid = home;
    Do<&StatfsCall::Answered>(&disk);
  }
  void Answered(int err) {
    // On failure both numbers of the caller stay as they were.
    if (!err) {
      *capacity = disk.status.capacity;
      *used = disk.status.used;
    }
    Finish(err);
  }
};

// The command must match exactly, including case: "recall" gives FILE_RECALL, "Recall" gives false
// and leaves *op unset.
bool FindTierOp(const char* command, zuve::FileTierOp* op) {
  static constexpr struct {
    const char* command;
    zuve::FileTierOp op;
  } kCommands[] = {{"offload", zuve::FILE_OFFLOAD},
                   {"recall", zuve::FILE_RECALL},
                   {"tierjobabort", zuve::FILE_ABORT},
                   {"tierjobstatus", zuve::FILE_TIEROP_STATUS}};
  for (const auto& known : kCommands) {
    if (strcmp(command, known.command) != 0) continue;
    *op = known.op;
    return true;
  }
  return false;
}

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

// ---- Start and registration ------------------------------------------------------------------

int fuseInit(const char* logFile, init_params_t* config) {
  if (!config) return Fail(EINVAL);
  // Whatever went wrong in Start, the daemon sees EIO.
  if (Start(logFile, *config) != 0) return Fail(EIO);
  ApplySettings(*config);
  // config is an output here: the daemon learns the chunk size from it. It is read after Start,
  // which is given the path of the core site file.
  config->chunksize = CoreSite().fuseChunkSize;
  // Reports a normal start. The ERROR level keeps the line in traces that record nothing but
  // errors.
  TRACE(FuseAPI, ERROR, "Shmid to be used by fcdebug %d, stats %d libindex %d async_mode %d",
        GT.load()->shmid(), static_cast<int>(config->stats_shmid),
        static_cast<int>(config->lib_index), config->asyncMode);
  TRACE(FuseAPI, ERROR, "Shmid for client stats: %d", g_clientShmid);
  // Only the asynchronous mode needs the pool, so a failure to start it matters only there.
  if (config->asyncMode && VexaThreadPool::InitForClient() != 0) return Fail(EIO);
  return 0;
}

int fuseConnectCluster(const char* cluster, hdfsFS* fs, uint64_t* clusterid) {
  if (!fs) return Fail(EINVAL);
  *fs = nullptr;
  if (!cluster) return Fail(EINVAL);
  int err = 0;
  VexClient* client = connectCluster(cluster, {}, &err);
  // ENOENT may mean that the configuration read so far lacks the cluster. It is read again, DNS is
  // asked, and the connection is tried a second time; other errors are final at once.
  if (!client && err == ENOENT) {
    FCClusterConfParser* const clusters = ccp.load();
    if (clusters) {
      clusters->RefreshClusters();
      clusters->LookupClusterInDns(cluster);
    }
    // Tried even without a parser. It sets err anew, so the caller is told why the second attempt
    // failed.
    client = connectCluster(cluster, {}, &err);
  }
  if (!client) return Fail(err);
  const hdfsFS made = GetFSFromClient(client, nullptr, static_cast<uid_t>(-1));
  if (!made) {
    // No handle has taken the client over, so the reference from connectCluster must be given back
    // here.
    ReleaseClient(client);
    return Fail(EINVAL);
  }
  SetFSHandleType(made, FUSE);
  client->isFuseClient = true;
  // Holds for the whole process, not just for this cluster; 3600 seconds are an hour.
  g_clientSettings.expireCidCacheInSecs = 3600;
  static std::once_flag once;
  // A daemon may connect several clusters, but the program may be exported only once.
  std::call_once(once, [] { RpcThr::ExportProgram(new GTraceProgram); });  // for operators
  if (clusterid) *clusterid = client->clusterId();
  *fs = made;
  return 0;
}

int fuseRegister(hdfsFS fs, const char* fusemnt, int, uint64_t* fsId, int* shutdown,
                 bool registerAsNfs, uint32_t, char* fuse_home) {
  VexClient* const client = FuseClient(fs);
  if (!client || !fusemnt || !fsId) return Fail(EINVAL);
  // Comes before the registration, so that the counters exist by the time heartbeats begin.
  PublishNodeStats();
  bool giveUp = false;
  const int err = client->node().RegisterPosixClient(
      {.mountPath = fusemnt, .asNfs = registerAsNfs, .home = fuse_home ? fuse_home : ""}, fsId,
      &giveUp);
  // Written even if the registration failed, because that is when the daemon needs to know whether
  // to give up.
  if (shutdown) *shutdown = giveUp;
  return err;
}

int fuseHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                  uint32_t* heartbeatInterval) {
  VexClient* const client = FuseClient(fs);
  if (!client) return -1;
  bool again = false;
  // The interval goes both ways: the daemon's present value is sent, or 0 if there is no pointer,
  // and whatever PosixClientHeartbeat leaves in it is handed back.
  uint32_t interval = heartbeatInterval ? *heartbeatInterval : 0;
  const int err = client->node().PosixClientHeartbeat(fsId, heartbeatAsNfs, &again, &interval);
  // Set on failure too. A nonzero value asks the daemon to register again.
  if (reRegister) *reRegister = again;
  if (heartbeatInterval) *heartbeatInterval = interval;
  return err;
}

int fuseAsyncRegister(hdfsFS fs, const char* fusemnt, int unused, uint64_t* fsId, int* shutdown,
                      bool registerAsNfs, uint32_t hb_interval, char* fuse_home, FuseCreds*,
                      CallbackFunc*, void*, void*) {
  return fuseRegister(fs, fusemnt, unused, fsId, shutdown, registerAsNfs, hb_interval, fuse_home);
}

int fuseAsyncHeartbeat(hdfsFS fs, uint64_t fsId, int* reRegister, bool heartbeatAsNfs,
                       uint32_t* heartbeatInterval, FuseCreds*, CallbackFunc*, void*, void*) {
  return fuseHeartbeat(fs, fsId, reRegister, heartbeatAsNfs, heartbeatInterval);
}

// Marks nothing; it only tells whether the handle leads to a client, and the number is ignored.
int fuseMarkClient(hdfsFS fs, uint32_t) { return FuseClient(fs) ? 0 : -1; }

// ---- Questions -------------------------------------------------------------------------------

int fuseGetClusters(char** list, int num, int* count) {
  if (!count) return Fail(EINVAL);
  *count = -1;
  FCClusterConfParser* const clusters = ccp.load();
  if (!clusters) return Fail(EIO);
  if (!list || num < 0) return EINVAL;
  std::vector<std::string> names;
  // errno may be 0 even though the call failed. EIO then stands in, so that a failure can't be
  // returned as success.
  if (clusters->GetClusters(static_cast<size_t>(num), &names) != 0) return errno ? errno : EIO;
  *count = 0;
  // The names vector ends with this function, so the caller gets copies and has to free each one.
  // The list must have room for num entries.
  for (const std::string& name : names) list[(*count)++] = strdup(name.c_str());
  return 0;
}

int fuseIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid) {
  // No handle means "not a member" (0), while a handle without a client is an error (-1).
  if (!fs) return 0;
  VexClient* const client = FuseClient(fs);
  if (!client) return -1;
  const auto user = client->uidCache().getUser(uid);
  // A user the cache can't find belongs to no group, which gives 0 and not an error.
  return user && std::find(user->gids.begin(), user->gids.end(), gid) != user->gids.end();
}

int fuseAsyncIsPartOfGroup(hdfsFS fs, uid_t uid, gid_t gid, FuseCreds*, CallbackFunc*, void*,
                           void*) {
  return fuseIsPartOfGroup(fs, uid, gid);
}

void* fuseGetFid(hdfsFS fs, const char* path) {
  VexClient* const client = FuseClient(fs);
  // Fail is called for its effect, and the comma operator then makes the result a null pointer.
  if (!client || !path) return Fail(EINVAL), nullptr;
  WalkResult found;
  if (const int err = LookupFid(*client, path, {.resolveLast = false}, &found)) {
    return Fail(err), nullptr;
  }
  // Belongs to the caller, who must turn the pointer back into a FidMsg before deleting it, since
  // a void pointer can't be deleted properly.
  auto* const fid = new FidMsg;
  found.fid.CopyTo(fid);
  return fid;
}

void* fuseAsyncGetFid(hdfsFS fs, const char* path, FuseCreds*, CallbackFunc*, void*, void*) {
  return fuseGetFid(fs, path);
}

uint64_t get_time_of_day() { return static_cast<uint64_t>(clk::WallMs()); }

void fuseLogging(int file, uint16_t line, uint8_t level, const char* fmt, ...) {
  const bool isKnown = file >= 0 && file < static_cast<int>(std::size(kDaemonFiles));
  const DaemonFile& source = kDaemonFiles[isKnown ? file : kOtherFile];
  // A level beyond the last one counts as the last one, which keeps the index into LevelInfo
  // valid.
  const auto severity = static_cast<TraceLevel>(std::min<int>(level, kTraceLevels - 1));
  GTrace* const trace = GT.load();
  // Asked before the text is formatted, so that messages nobody records cost little. Without a
  // trace there is no filter and each message is printed.
  if (trace && !TraceOn(source.module, severity)) return;
  char text[1024];
  va_list args;
  va_start(args, fmt);
  // Cuts the text at 1023 characters; RecordPieces may shorten it further.
  vsnprintf(text, sizeof text, fmt, args);
  va_end(args);
  if (trace) {
    RecordPieces(*trace, source, line, severity, text);
  } else {
    PrintToStderr(source, line, severity, text);
  }
}

// ---- Size and use ----------------------------------------------------------------------------

int statfs_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used) {
  return StatfsCall::Wait(fs, f, cap, used) ? -1 : 0;
}

void statfs_async_ll(hdfsFS fs, FuseFid* f, uint64_t* cap, uint64_t* used, void* creds,
                     CallbackFunc* cb, void* cbArg, void*) {
  StatfsCall::CallBack(fs, {creds, cb, cbArg}, f, cap, used);
}

// Asks for the cluster as a whole, whereas statfs_ll passes a fid along. Both numbers are written
// only on success.
int get_diskstatus(hdfsFS fs, uint64_t* cap, uint64_t* used) {
  VexClient* const client = FuseClient(fs);
  if (!client || !cap || !used) return Fail(EINVAL);
  DiskStatus status;
  if (const int err = GetDiskStatus(*client, &status)) return Fail(err);
  *cap = status.capacity;
  *used = status.used;
  return 0;
}

int get_diskstatus_async(hdfsFS fs, uint64_t* cap, uint64_t* used, FuseCreds*, CallbackFunc*, void*,
                         void*) {
  return get_diskstatus(fs, cap, used);
}

int fuseGetDiskStatus(hdfsFS fs, uint64_t* capacity, uint64_t* used) {
  return get_diskstatus(fs, capacity, used);
}

uint64_t getNameContainerSize_ll(hdfsFS fs, FuseFid* f) {
  VexClient* const client = FuseClient(fs);
  uint64_t bytes = 0;
  const Fid file = f ? FidOf(*f) : Fid();
  const int err = client ? GetNameContainerSize(*client, file, &bytes) : EINVAL;
  TraceEnd("getNameContainerSize", true, {file}, err);
  if (!err) return bytes;
  // Set after the trace call, which might change errno. The return value is the largest number
  // because 0 can be a real size.
  errno = err;
  return ~0ull;
}

// ---- Tiers -----------------------------------------------------------------------------------

int tierop_ll(hdfsFS fs, FuseFid* fid, char* file, char* cmd) {
  VexClient* const client = FuseClient(fs);
  if (!client || !fid || !file || !cmd) return EINVAL;
  int err = 0;
  // The reference keeps the inode alive until the end of the function, since TierOp gets just a
  // bare pointer to it. A failed open is told before the command is looked at.
  const InodeRef inode = Open(*client, FidOf(*fid), true, &err);
  if (!inode) return err;
  zuve::FileTierOp op;
  if (!FindTierOp(cmd, &op)) {
    TRACE(LibHdfsApiSupport, ERROR, "unsuported command %s for file %s", cmd, file);
    return EINVAL;
  }
  const TierOpResult result = TierOp(*client, {.path = file, .inode = inode.get(), .op = op});
  return ZuveTransferStatusToErrno(result.status);
}

int tierop_async_ll(hdfsFS fs, FuseFid* fid, char* file, char* cmd, FuseCreds*, CallbackFunc*,
                    void*, void*) {
  return tierop_ll(fs, fid, file, cmd);
}
