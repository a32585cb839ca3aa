/*
 * Brings the library up once for the process, under clientInitMutex and behind a flag that is set
 * last, so whoever sees the flag also sees everything built before it. A start runs from tracing
 * and the cluster list through the RPC layer and the options to memory and threads for file data.
 * When a step fails, the flag stays unset and the next call runs the steps again, so what must
 * exist once is kept in statics. After a success, questions about unknown users go to the default
 * cluster through AskDefaultCluster, on lanes that may outlive their caller. A fork handler marks
 * children in which the copied state can't work.
 */
#include "fs/client/fileclient/cc/api_support/startup.h"

#include <google/protobuf/message_lite.h>
#include <pthread.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>

#include "baseutils/src/cc/unix_users.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/config/conf_paths.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/data/readahead.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/client/fileclient/cc/servers/cluster_users.h"
#include "fs/client/fileclient/cc/tables/dbclient/schema.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"
#include "fs/client/fileclient/cc/tiers/tierread.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/client/util/client_debug.h"
#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/gtrace.h"
#include "fs/common/modules.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/rpc/rdma/helper.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

Mutex clientInitMutex;
IpAddr g_clientIp;

namespace {

// Stored with release order at the end of a start; the acquire load in StartOnce pairs with it and
// lets later calls skip the lock.
std::atomic<bool> started{false};
// Nothing sets it back to false, and a fork of a forked copy inherits it.
std::atomic<bool> isForkedCopy{false};

// Runs in the child on its only thread, so it mustn't block: waiting for a lock whose holder
// wasn't copied would never end, hence TryLock. A child that was forked before any start gets the
// lock, gives it back, and can start the library itself.
void NoteFork() {
  // If a thread was just starting the library, it holds the lock, and doesn't exist in the child.
  // Also a start that failed may have left threads.
  if (RpcThr::numRpcThrServers() > 0 || !clientInitMutex.TryLock()) {
    isForkedCopy.store(true, std::memory_order_relaxed);
  } else {
    clientInitMutex.Unlock();
  }
}
// When the library is loaded, because other threads may fork during the start.
const int watchForksErr = pthread_atfork(nullptr, nullptr, &NoteFork);

// With pages of 8192 bytes this is 20 MiB: 2560 * 8192 = 20,971,520.
constexpr int kMinPoolPages = 2560;

// The number in an environment variable; 0 for other text.
int64_t EnvNumber(const char* name) {
  const char* const text = getenv(name);
  // strtoll stops at the first character that doesn't fit, so "12abc" gives 12. An unset variable
  // gives 0 as well; callers that must tell the two apart call getenv themselves.
  return text ? strtoll(text, nullptr, 10) : 0;
}

bool EnvIs(const char* name, const char* value) {
  const char* const text = getenv(name);
  return text && strcmp(text, value) == 0;
}

// Converts MiB to bytes, limited to 32 bits.
uint32_t MiB(int64_t n) {
  // The shift is done in 64 bits and limited afterwards: 4096 MiB is 4,294,967,296 and becomes
  // 4,294,967,295, where a 32-bit shift would leave 0.
  return static_cast<uint32_t>(std::min<int64_t>(n << 20, std::numeric_limits<uint32_t>::max()));
}

// Initialize reports negative errors, but this returns a positive errno like the other steps of
// the start.
int StartRpc(const InitArgs& args, const VexClientInitParams& params) {
  // Gives each try (300 - 2) / 3 = 99 seconds until ApplyRpcOptions sets something else.
  SetRpcTimeoutSec(300);
  FCClusterConfParser* const clusters = ccp.load();
  const RpcThr::Options options = {
      .processName = args.processName,
      .clusterName = clusters ? clusters->GetDefaultClusterName() : nullptr,
      .numThreads = args.numListenThreads};
  // With bindRetries, an address in use is tried up to 300 times with a second in between, so the
  // start can take about five minutes. clientInitMutex is held all the while, and other threads
  // that want to start wait for it. Any other error ends the loop at once.
  int tries = params.bindRetries ? 300 : 1;
  int result;
  while ((result = RpcThr::Initialize(options, args.numRpcThreads)) == -EADDRINUSE && --tries > 0) {
    clk::SleepMs(1000);
  }
  if (result < 0) {
    fprintf(stderr, "Failed to initialize Rpc, error %s(%d)\n", STRERROR(-result), -result);
    return -result;
  }
  if (RpcThr::GetLocalIpAddresses(&g_clientIp, 1) > 0) {
    // The upper 32 bits come from the host's address, the lower ones from the process id. The
    // second id shifts the process id by 16, so the two differ: process 5 gives 5 and 327680. If
    // no local address is found, both ids keep their earlier values and the start goes on.
    const uint64_t host = uint64_t{g_clientIp.hash()} << 32;
    const auto pid = static_cast<uint32_t>(getpid());
    ReadaheadClientId = host | pid;
    ScanaheadClientId = host | (pid << 16);
  }
  return 0;
}

// Needs no lock of its own, because it runs while clientInitMutex is held. Without a segment the
// start still succeeds, and clientStats keeps pointing where it did.
void PublishStats() {
  static Stats* stats = nullptr;  // one segment, even if the start is tried again
  if (stats) return;
  stats = Stats::CreateAnonymousShm(sizeof(Stats), &g_clientShmid, StatsProcessIdClient);
  if (stats) {
    clientStats = &stats->client;
  } else {
    TRACE(LibHdfsApiSupport, WARN, "Failed to allocate shared memory for saving client statistics");
  }
}

void ApplyRpcOptions(const VexClientInitParams& params) {
  // Shorter values, 0 among them, leave the 300 seconds from StartRpc. Above 904 SetRpcTimeoutSec
  // refuses, and they stay too.
  if (params.rpcTimeoutSec >= 30) SetRpcTimeoutSec(params.rpcTimeoutSec);
  if (params.connectTimeout > 0) {
    // Must follow the line that sets the timeout, because that is the limit here: with 99 seconds
    // for a try, a connect timeout of 120000 ms becomes 99000.
    RpcBinding::connectTimeoutMillis_ =
        std::min(params.connectTimeout, RpcBinding::timeoutSeconds_ * 1000);
  }
  // Servers close idle connections, too. So close ours earlier, but not much.
  if (const uint64_t seconds = uint64_t{params.bindingInactiveThreshold} * 3 / 4) {
    // The unit is a tenth of a second: a threshold of 1200 seconds gives 900, stored as 9000. The
    // upper bound keeps the product at 4,000,000,000 or less, which fits 32 bits. Thresholds of 0
    // and 1 come out as 0 and change nothing.
    RpcBinding::inactiveThreshold100Millis_ =
        static_cast<uint32_t>(std::clamp<uint64_t>(seconds, 300, 400'000'000) * 10);
  }
}

// Servers are told the number of our shared memory. In another IPC namespace, which most containers
// have, that number means another program's memory.
bool SharesMemoryWithHost() {
  constexpr ino_t kOfHost = 0xEFFFFFFF;  // the same on every Linux
  struct stat ipc;
  // If stat fails the answer is no, which just turns local IO off.
  return stat("/proc/self/ns/ipc", &ipc) == 0 && ipc.st_ino == kOfHost;
}

void ApplyClientOptions(const VexClientInitParams& params) {
  ClientSettings& settings = g_clientSettings;
  // Hard mounts and local IO are only switched off here, never on. So what a failed start has
  // switched off stays off when the next one brings other params.
  if (!params.hardMount) settings.disableHardMount = true;
  if (params.disableLocalIO || !SharesMemoryWithHost()) settings.configuredLocalIO = false;
  if (EnvIs("VEXA_DAEMON", "tarnwick")) settings.isPrivilegedProcess = true;
  if (getenv("VEXA_CIDCACHE_EXPIRE_SECS")) {
    // The presence of the variable counts, so 0 can be asked for. Negative numbers and other text
    // give 0 too.
    settings.expireCidCacheInSecs = static_cast<uint32_t>(std::clamp<int64_t>(
        EnvNumber("VEXA_CIDCACHE_EXPIRE_SECS"), 0, std::numeric_limits<uint32_t>::max()));
  }
  if (params.slowOpsThreshold > 0) slowOpsTraceThreshold = params.slowOpsThreshold;
  // Limited before the multiplication: 2^40 seconds are about 1.1 * 10^15 ms, which fits a signed
  // 64-bit number.
  UidCache::uidCacheTimeoutMillis = static_cast<int64_t>(
      std::min<uint64_t>(params.uidCacheTimeoutSeconds, uint64_t{1} << 40) * 1000);
  if (params.dbTableCacheMaxSizeMB > 0) {
    InodeTab::TABLE_CACHE_MAX_SIZE = MiB(params.dbTableCacheMaxSizeMB);
  }
  if (params.dbTableCacheMaxLruSizeMB > 0) {
    InodeTab::TABLE_CACHE_MAX_LRU_SIZE = MiB(params.dbTableCacheMaxLruSizeMB);
  }
  // Done even if neither option is given, so that the LRU part never exceeds the whole: with a
  // whole of 64 MiB, an LRU option of 100 ends at 64 MiB.
  InodeTab::TABLE_CACHE_MAX_LRU_SIZE =
      std::min<uint32_t>(InodeTab::TABLE_CACHE_MAX_LRU_SIZE, InodeTab::TABLE_CACHE_MAX_SIZE);
  if (params.dbTableSchemaTTLMillis > 0) {
    SchemaCache::TABLE_SCHEMA_TTL_MILLIS = params.dbTableSchemaTTLMillis;
  }
  if (params.dbTabletMapTTLMillis > 0) {
    TabletMap::TABLET_MAP_TTL_MILLIS = params.dbTabletMapTTLMillis;
  }
  constexpr int kTabletsPerKB = 8;
  // The bound is 512 / 8 = 64, so 65 KB is the first value that counts and gives 520 tablets;
  // smaller ones leave the limit alone. Dividing INT32_MAX first keeps the product within an int.
  if (params.tabletLruLimitKB > 512 / kTabletsPerKB) {
    TabletCache::SetLimit(std::min(params.tabletLruLimitKB, INT32_MAX / kTabletsPerKB) *
                          kTabletsPerKB);
  }
}

// Starts memory and threads for file data. `needsShmem`: it is an error if the host refuses shared
// memory. Otherwise there are no shared pages then.
int StartFileData(const VexClientInitParams& params, bool needsShmem) {
  g_raList.Start(params.maxRAThreads == 0 ? 16 : std::min(params.maxRAThreads, 64));
  // Outlives a failed start: when a later step fails, the next try keeps the segment instead of
  // making a second one. If Init itself failed, it is tried again.
  static bool haveShmem = false;
  if (!haveShmem) {
    const ShmemSizes sizes = getEnvShMemVariables(params.memPoolSize);
    const int err = shmem.Init(sizes.pages, sizes.readAheadPages, sizes.largePoolPages);
    if (err) {
      fprintf(stderr, "shmem init of %d pages failed, error: %s(%d)\n", sizes.pages, STRERROR(err),
              err);
      if (needsShmem) return err;
    } else {
      // Comes after shmem.Init because sizes.pages already includes these pages: they lie in the
      // segment that was just made.
      if (sizes.largePoolPages > 0) largePagePool.Init(sizes.largePoolPages);
      haveShmem = true;
    }
  }
  g_WriteQueue.Init(params.WriterThreads());
  return 0;
}

// A question for the default cluster. Its caller may stop waiting before it ends.
struct DefaultClusterQuestion {
  // While one of them is still running, AskDefaultCluster refuses new questions. Otherwise a
  // cluster that doesn't answer would occupy more and more lanes.
  static inline std::atomic<int> abandoned{0};  // those without a caller

  explicit DefaultClusterQuestion(std::function<int(VexClient&)> f) : ask(std::move(f)) {}

  int Ask() const {
    // Connecting may need a user's name. Without this, the lookup could lead through AskAboutUser
    // back to here.
    const MachineUsersOnly noCircle;
    const SoftTries soft;
    FCClusterConfParser& clusters = *ccp.load();
    const ClusterConfEntry* const cluster = clusters.GetDefaultClusterEntry();
    // A cluster that is named but has no entry counts as away for now. Without a name there is
    // nobody to ask, and ENOENT doesn't start the half minute of refusals.
    if (!cluster) return clusters.GetDefaultClusterName() ? EAGAIN : ENOENT;
    int err = 0;
    VexClient* const client = ClientRegistry::Get().Acquire(ClientOptions(*cluster), false, &err);
    // Without a ticket the answer comes at once, and the next one may be another.
    if (!client) return FatalError(err) ? err : EAGAIN;
    err = ask(*client);
    ReleaseClient(client);
    return err;
  }

  const std::function<int(VexClient&)> ask;
  // For the handover between the lane and the caller; not held while the question is being asked.
  Mutex mtx;
  CondVar ended;
  bool hasEnded VEXA_GUARDED_BY(mtx) = false;
  bool isAbandoned VEXA_GUARDED_BY(mtx) = false;
  // The first value is also what a caller returns when it stops waiting.
  int err VEXA_GUARDED_BY(mtx) = EAGAIN;
};

}  // namespace

int AskDefaultCluster(std::function<int(VexClient&)> ask) {
  constexpr int64_t kPatienceMs = 10'000, kAwayMs = 30'000;
  static std::atomic<int64_t> awayUntilMs{0};
  // Refused at once if a question ended in EAGAIN within the last 30 seconds, or if one without a
  // caller still runs. A refusal doesn't prolong the time.
  if (clk::MonoMs() < awayUntilMs || DefaultClusterQuestion::abandoned > 0) return EAGAIN;

  // Owned by the caller and the lane together, since either may finish first. For the same reason
  // `ask` must own what it uses, as the one from AskAboutUser does.
  const auto question = std::make_shared<DefaultClusterQuestion>(std::move(ask));
  const int64_t giveUpMs = clk::MonoMs() + kPatienceMs;
  // Never deleted, because questions may still be running when the process ends.
  static ContainerLanes& lanes = *new ContainerLanes(16);  // thousands may ask at once
  lanes.Run(nullptr, 0, [question] {
    MutexLock lock(question->mtx);
    int err = EAGAIN;
    // A question whose caller left before the lane got to it isn't asked at all, but still has to
    // be taken off the count below.
    if (!question->isAbandoned) {
      // With the lock held during the call, the caller couldn't return from WaitUntil at its
      // deadline, because that takes the mutex again.
      lock.Unlock();
      err = question->Ask();
      lock.Lock();
    }
    question->err = err;
    question->hasEnded = true;
    // Read again, as the caller may have left during the call. It marks and counts the question
    // under this same mutex, so each one that was added is subtracted once.
    if (question->isAbandoned) --DefaultClusterQuestion::abandoned;
    question->ended.NotifyAll();
  });
  MutexLock lock(question->mtx);
  // The condition is tested after every wake-up, because a condition variable may wake without
  // cause.
  while (!question->hasEnded && clk::MonoMs() < giveUpMs) {
    question->ended.WaitUntil(question->mtx, giveUpMs);
  }
  // Covers both cases: an answer of EAGAIN, and no answer in time, when err still has its first
  // value.
  if (question->err == EAGAIN) awayUntilMs = clk::MonoMs() + kAwayMs;
  if (!question->hasEnded) {
    question->isAbandoned = true;
    ++DefaultClusterQuestion::abandoned;
  }
  return question->err;
}

namespace {

// For users whom this machine doesn't know. Only called after the library has started.
int AskAboutUser(const ZuveRequest& request) {
  // The caller's messages may be gone while the lane still works, so the request is sent from
  // copies that the lambda keeps alive.
  struct Copy {
    std::unique_ptr<MessageLite> request, reply;
  };
  const auto copy =
      std::make_shared<Copy>(Copy{std::unique_ptr<MessageLite>(request.request->New()),
                                  std::unique_ptr<MessageLite>(request.reply->New())});
  copy->request->CheckTypeAndMergeFrom(*request.request);
  // Takes the other fields of the request as they are and redirects just the two message pointers
  // to the copies.
  const int err = AskDefaultCluster([copy, ask = request](VexClient& client) mutable {
    ask.request = copy->request.get();
    ask.reply = copy->reply.get();
    return client.zuve().Call(ask);
  });
  // After EAGAIN the lane may still be writing into the copy, so it mustn't be read. Any other
  // result is set by the lane when it has finished.
  if (err != EAGAIN) request.reply->CheckTypeAndMergeFrom(*copy->reply);
  return err;
}

// The caller must have set ccp, from which StartRpc takes the cluster's name. ApplyRpcOptions has
// to follow StartRpc, which would put the timeout back to 300 seconds. The first error ends the
// start, and what already runs is left running.
int Start(const InitArgs& args, const VexClientInitParams& params, bool needsShmem) {
  // Without the handler, a child couldn't tell that it is a copy.
  if (watchForksErr) return watchForksErr;
  if (!params.disableRdmaTransport) InitRdmaHelper(false);
  if (const int err = StartRpc(args, params)) return err;
  PublishStats();
  ApplyRpcOptions(params);
  ApplyClientOptions(params);
  if (const int err = StartFileData(params, needsShmem)) return err;
  UseTiers();
  if (EnvIs("VEXA_USE_ASYNC_DATA_PROCS", "1")) {
    if (const int err = VexaThreadPool::Init()) return err;
  }
  if (EnvNumber("VEXA_ENABLE_CLIENT_DEBUG_TOOL") == 1) ExportClientDebugProgram();
  return 0;
}

// Runs `start` under the lock until it has succeeded once. Callers that arrive during a start wait
// for its end; if it fails, the next of them tries for itself.
template <typename StartFn>
int StartOnce(StartFn start) {
  // Tested before the lock, which in such a copy may be held by a thread that doesn't exist.
  if (IsForkedCopy()) return ESTALE;
  if (started.load(std::memory_order_acquire)) return 0;
  // A start may look up users, as setWorkingDirectory does for $USERNAME, while no cluster can be
  // asked yet.
  MachineUsersOnly noClientYet;
  MutexLock lock(clientInitMutex);
  // Another thread may have finished the start during the wait. The lock orders memory here, so a
  // relaxed load is enough.
  if (started.load(std::memory_order_relaxed)) return 0;
  if (const int err = start()) {
    TRACE(LibHdfsApiSupport, ERROR, "common_init: failed with err: %d", err);
    WriteTraces();
    return err;
  }
  // Only after a success, since these questions need ccp and the RPC layer.
  AskClusterForUsers(&AskAboutUser);
  started.store(true, std::memory_order_release);
  return 0;
}

}  // namespace

// Sets defaults, which the settings replace when they are read afterwards.
static void SetThreads(const InitArgs& args, VexClientInitParams* params) {
  if (args.numPoolThreads) params->numThreadPoolThreads = args.numPoolThreads;
  if (args.numAsyncWorkThreads) {
    params->dbAsyncWorkThreads = static_cast<uint32_t>(args.numAsyncWorkThreads);
  }
  if (args.numWriterThreads) params->OverrideDefaultNumberOfThreads(args.numWriterThreads);
}

int init(const InitArgs& given) {
  return StartOnce([&] {
    if (const int err = InitGT(nullptr, given.logFile, 64)) return err;
    SetThreads(given, clientInitParams);
    // Whatever parseOptions reports, the caller gets ENOENT. With g_skipCoreSiteXml, the cluster
    // list below does without the file as well.
    if (!g_skipCoreSiteXml && parseOptions(clientInitParams, given.coreSitePath) != 0) {
      return ENOENT;
    }
    const std::string& workingDir = CoreSite().workingDir;
    if (!workingDir.empty()) {
      // With another directory, relative paths would lead elsewhere.
      if (const int err = setWorkingDirectory(workingDir)) return err;
    } else if (getWorkingDirectory().empty()) {
      // A directory that was set before the start is kept.
      if (const int err = setWorkingDirectory("/user/$USERNAME")) return err;
    }
    SetTracing(clientInitParams->allTrace.c_str());
    // A user who asks for traces without naming a file is watching. So print them at once, not
    // every minute: a short program would end before.
    if (!clientInitParams->allTrace.empty() && !getenv("VEXA_GTRACE_DEFAULT_PATH") &&
        !given.logFile) {
      GT.load(std::memory_order_acquire)->GetMyGT().SetMode(GTraceSingleThread::kPrint);
    }
    SetClusterConfFile(given.clusterConfFile);
    // Set before Start, which needs it. From here on parseClusterName uses this list, too.
    ccp = new FCClusterConfParser(given.clusterConfFile, !g_skipCoreSiteXml, given.coreSitePath);

    InitArgs args = given;
    const int64_t rpcThreads = EnvNumber("VEXA_CLIENT_NUM_RPC_THREADS");
    // A positive number in the environment wins over the caller's. It is limited while still 64
    // bits wide, so that a huge one can't wrap when it becomes an int.
    if (rpcThreads > 0) args.numRpcThreads = static_cast<int>(std::min<int64_t>(rpcThreads, 1024));
    if (args.numListenThreads == 0 && EnvNumber("VEXA_ENABLE_CLIENT_DEBUG_TOOL") == 1) {
      args.numListenThreads = 1;
    }
    if (const int err = Start(args, *clientInitParams, true)) return err;
    // Comes last, so that a failed start doesn't leave a cleaner behind.
    ClientRegistry::Get().StartCleaner(CoreSite().staleClientCleanInt);
    return 0;
  });
}

int initWithParams(const VexClientInitParams& params, int numRpcThreads) {
  return StartOnce([&] {
    if (const int err = InitGT(nullptr, nullptr, 64)) return err;
    // A caller may pass the global params themselves; then there is nothing to copy.
    if (&params != clientInitParams) *clientInitParams = params;
    SetTracing(params.allTrace.c_str());
    std::string coreSite;  // names the default cluster, but Java programs can do without it
    // Unlike in init, a missing file is no error: the list is made without it.
    const bool haveCoreSite = GetCoreSiteXmlPath(nullptr, &coreSite) == 0;
    ccp = new FCClusterConfParser(nullptr, haveCoreSite, nullptr);
    return Start({.numRpcThreads = numRpcThreads}, params, false);
  });
}

void SetTracing(const char* name) {
  const int level = strcasecmp(name, "DEFAULT") == 0 ? kTraceLevelDefault : FindTraceLevel(name);
  if (level >= 0) GTrace::SetAllLevels(level);
}

void WriteTraces() {
  // StartOnce calls this even when InitGT has failed, so there may be no trace yet.
  if (GTrace* const gt = GT.load(std::memory_order_acquire)) gt->GetMyGT().Dump();
}

bool IsForkedCopy() { return isForkedCopy.load(std::memory_order_relaxed); }

int SetRpcTimeoutSec(int seconds) {
  constexpr int kMin = 30, kMax = 904, kTries = 3;
  if (seconds < kMin) {
    fprintf(stderr, "seconds should be either 0 or >= %d \n", kMin);
    errno = EINVAL;
    return -1;
  }
  if (seconds > kMax) return -1;
  // Keeps back two seconds and divides the rest among the tries, rounding down: 30 gives 9, 300
  // gives 99 and 904 gives 300.
  RpcBinding::timeoutSeconds_ = (seconds - 2) / kTries;
  return 0;
}

ShmemSizes getEnvShMemVariables(int memPoolSize) {
  constexpr int64_t kPage = 8192, kMinLargePool = 16 << 20, kMaxPages = 1 << 30;
  // 0 stays 0, and other values are raised to the minimum: 100 becomes 2560.
  int64_t pages = memPoolSize == 0 ? 0 : std::max(memPoolSize, kMinPoolPages);
  if (getenv("VEXA_CLIENT_SHMEM")) {
    const int64_t wanted = EnvNumber("VEXA_CLIENT_SHMEM");
    // A number that is too low is reported and ignored, so the option's value stays. The
    // additional memory below is raised to its minimum instead.
    if (wanted >= kMinPoolPages) {
      pages = wanted;
    } else {
      TRACE(LibHdfsApiSupport, ERROR,
            "Minimum value for VEXA_CLIENT_SHMEM is 2560 pages (i.e, 20 MB)");
    }
  }
  int64_t share = EnvNumber("VEXA_CLIENT_RASHARE");
  if (share < 0 || share > 100) {
    TRACE(LibHdfsApiSupport, ERROR,
          "Invalid value for env variable VEXA_CLIENT_RASHARE, value should be between 0 to 100 "
          "percentage");
    share = 0;
  }
  int64_t largePages = 0;
  // Counted in bytes, while VEXA_CLIENT_SHMEM counts pages. The minimum of 16 MiB makes 2048
  // pages, and a part of a page is dropped.
  if (const char* const text = getenv("VEXA_CLIENT_ADDITIONAL_SHMEM")) {
    int64_t bytes = EnvNumber("VEXA_CLIENT_ADDITIONAL_SHMEM");
    if (bytes < kMinLargePool) {
      TRACE(LibHdfsApiSupport, ERROR,
            "Too low value for env variable VEXA_CLIENT_ADDITIONAL_SHMEM %s", text);
      bytes = kMinLargePool;
    }
    largePages = std::min(bytes / kPage, kMaxPages / 2);
  }
  // Both parts are limited to half of 2^30 pages, so their sum fits an int.
  pages = std::min(pages, kMaxPages / 2);
  // The share for reading ahead is taken from the pool without the large pages. A memPoolSize of
  // 4000 with a share of 25 and 16 MiB of additional memory gives 6048 pages in all, 1000 for
  // reading ahead and 2048 large ones.
  return {.pages = static_cast<int>(pages + largePages),
          .readAheadPages = static_cast<int>(pages * share / 100),
          .largePoolPages = static_cast<int>(largePages)};
}

}  // namespace vexa::fs
