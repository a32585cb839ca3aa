// Trace points: one line of code where there is something to trace.
//
//   TRACE(Cidcache, WARN, "no master for container %u, error %d", cid, err);
//   TRACE(Table, DEBUG, "get of column %.*s", length, bytes);
//   TRACE_FAILURE(Client, err, "mkdir failed for %s, error %d", name, err);
//
// A trace point that is off costs one comparison; its arguments are not even computed. Arguments
// are integers, pointers and C strings (null is fine), at most four strings and seventeen others.
// Pass strings without a final NUL with their length, as for printf. The format has to
// be a literal: entries keep its address and turn into text later. Strings are copied, up to 63
// characters of each.
//
// The trace facility (fs/common/gtrace.h) decides where the lines go. Until a client starts it,
// only FATAL lines are printed, on standard error. The code is in gtrace.cc.
#pragma once

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <type_traits>

namespace vexa::fs {

// The modules that trace, by the ids that the trace-control tools use.
enum class TraceModule : uint8_t {
  Global,
  RPC,
  MessageQueue,
  CacheMgr,
  IO,
  IOMgr,
  Transaction,
  Log,
  Cleaner,
  Allocator,
  BTreeMgr,
  BTree,
  BTreeDelete,
  BTreeOwnership,
  VexServerFile,
  VexServerDir,
  BRENNReadAhead,
  Container,
  ConAlloc,
  Snapshot,
  Util,
  ZUVEHA,
  Replication,
  PunchHole,
  KvStore,
  Truncate,
  Orphanage,
  FileServer,
  Heartbeat,
  Defer,
  ServerCommand,
  Write,
  DB,
  DBRpc,
  DBFilters,
  HighLatency,
  DBLocks,
  DBMemIndex,
  DBPermission,
  DBRepl,
  AceCache,
  XAttr,
  Ondrel,
  OndrelLG,
  LogStream,
  FileAccess,
  FSProfile,
  Resync,
  SnapIdCache,
  PolicyServerHA,
  ZuveS3ServerHA,
  PolicyCache,
  S3Server,
  NFSD,
  NFSDProfile,
  Cidcache,
  Client,
  Fidcache,
  Fidmap,
  Inode,
  JniCommon,
  Shmem,
  Table,
  FSCommon,
  LibHdfsApi,
  LibHdfsApiSupport,
  LibHdfsFCClusterConf,
  FSCK,
  FsckInf,
  Hoststats,
  Tabletcache,
  Replicator,
  BulkLoadClient,
  ApiCommon,
  LibHbaseApi,
  JniGateway,
  ReadAhead,
  StreamsClient,
  StreamsProducer,
  StreamsListener,
  FuseAPI,
  UidCache,
  Fuse,
  Audit,
  Fusell,
  FuseOps,
  FuseOpsAsync,
  FuseCommonAsync,
  FuseSupportAsync,
  FuseMonitor,
  FuseIno,
  FuseMain,
  ProfileRpc,
  NFSExport,
  NFSHandle,
  UniqCache,
  DirentCache,
  AuditStreams,
  Volcache,
  Pathcache,
  TableMetrics,
  VcdidMapMgr,
  VcdIO,
  SORNGateway,
  EC,
  TTokenCache,
  FCDirentCache,
  Kafka,
  Policycache,
  DBPolicyManager,
  SORNGatewayStm,
  KVTable,
  RDMA,
  SORNGatewayFcr,
  MSI,
  StreamMetrics,
  SORNGatewayIEC,
  Total
};

// Lower is more severe.
enum class TraceLevel : uint8_t { FATAL, ERROR, WARN, INFO, DEBUG };

// The level for a failed operation. Some errors are normal for programs, which handle them;
// operators needn't see these.
constexpr TraceLevel FailureLevel(int err) {
  switch (err) {
    case ENOENT:
    case EEXIST:
    case ENOTEMPTY:
    case EISDIR:
    case EACCES:
      return TraceLevel::INFO;
    default:
      return TraceLevel::ERROR;
  }
}

struct TraceArg {
  const char* text;  // a string argument, or null
  uint64_t number;
  bool isText;
};

template <typename T>
inline TraceArg MakeTraceArg(const T& value) {
  if constexpr (std::is_convertible_v<T, const char*>) {
    return {static_cast<const char*>(value), 0, true};
  } else if constexpr (std::is_pointer_v<T>) {
    return {nullptr, reinterpret_cast<uint64_t>(value), false};
  } else {
    static_assert(std::is_integral_v<T> || std::is_enum_v<T>, "trace integers and C strings only");
    return {nullptr, static_cast<uint64_t>(value), false};
  }
}

// One for each trace point.
struct TraceSource {
  const char* file;
  int line;
  bool isOrdered = false;           // see TRACE_SLOW
  std::atomic<uint16_t> fileId{0};  // 1 more than the file's number, once it was looked up
};

// The most verbose level that each module records now.
extern std::atomic<uint32_t> traceLevels[static_cast<int>(TraceModule::Total)];

inline bool TraceOn(TraceModule module, TraceLevel level) {
  return static_cast<uint32_t>(level) <=
         traceLevels[static_cast<int>(module)].load(std::memory_order_relaxed);
}

void TraceRecord(TraceSource& source, TraceModule module, TraceLevel level, const char* fmt,
                 const TraceArg* args, int count);

template <typename... Args>
[[gnu::noinline, gnu::cold]] void TracePoint(TraceSource& source, TraceModule module,
                                             TraceLevel level, const char* fmt,
                                             const Args&... args) {
  constexpr int kStrings = (0 + ... + (std::is_convertible_v<Args, const char*> ? 1 : 0));
  static_assert(kStrings <= 4 && sizeof...(Args) - kStrings <= 17, "too many trace arguments");
  const TraceArg list[sizeof...(Args) + 1] = {MakeTraceArg(args)..., TraceArg{}};
  TraceRecord(source, module, level, fmt, list, static_cast<int>(sizeof...(Args)));
}

// Lets the compiler compare a format with its arguments; never called.
[[gnu::format(printf, 1, 2)]] inline void TraceFormatCheck(const char*, ...) {}

}  // namespace vexa::fs

#define TRACE(module, level, ...) VEXA_TRACE(module, ::vexa::fs::TraceLevel::level, __VA_ARGS__)
// `err` is a positive errno.
#define TRACE_FAILURE(module, err, ...) \
  VEXA_TRACE(module, ::vexa::fs::FailureLevel(err), __VA_ARGS__)
// For what took as long as slowOpsTraceThreshold. An operator ordered these lines, so all are
// written, while other errors that come too often are left out.
#define TRACE_SLOW(module, ...) \
  VEXA_TRACE_AS(module, ::vexa::fs::TraceLevel::ERROR, true, __VA_ARGS__)

#define VEXA_TRACE(module, level, ...) VEXA_TRACE_AS(module, level, false, __VA_ARGS__)
#define VEXA_TRACE_AS(module, level, isOrdered, ...)                                           \
  do {                                                                                         \
    const ::vexa::fs::TraceLevel vexaTraceLevel = level;                                       \
    if (::vexa::fs::TraceOn(::vexa::fs::TraceModule::module, vexaTraceLevel)) {                \
      if (false) ::vexa::fs::TraceFormatCheck(__VA_ARGS__);                                    \
      static constinit ::vexa::fs::TraceSource vexaTraceSource{__FILE__, __LINE__, isOrdered}; \
      ::vexa::fs::TracePoint(vexaTraceSource, ::vexa::fs::TraceModule::module, vexaTraceLevel, \
                             __VA_ARGS__);                                                     \
    }                                                                                          \
  } while (false)
