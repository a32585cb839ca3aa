/*
 * Holds the tables of trace modules, trace levels and source files, and translates between names
 * and positions in them. FindTraceModule and FindTraceLevel share one search, which ignores case
 * and answers -1 for an unknown name. SourceFileId turns a path into a 16-bit id, and
 * SourceFileName turns the id back into text; an unknown path gets the number just past the table,
 * which reads back as "-". The tables are constant, so the lookups need no lock, and the order of
 * the rows gives the numbers their meaning.
 */
#include "fs/common/modules.h"

#include <strings.h>

#include <string_view>

namespace vexa::fs {
namespace {

using IdKind = moduleInfo::IdKind;

// The position of a path is its id, so a path put in the middle shifts the ids of those that
// follow, and an id kept from before reads back as another file. The lone comma after the include
// joins the two lists, so the included one must end without a comma. The paths spelled out here
// have no extension, and a path that ends in ".cc" doesn't match them.
const char* const sourceFiles[] = {
#include "fs/common/sourcefiles.inc"
    ,
    // Of the daemon that mounts clusters: it writes into the trace of the library.
    "fs/client/fuse/cc/fuse",
    "fs/client/fuse/cc/fuse_ll",
    "fs/client/fuse/cc/fuse_ops_ll",
    "fs/client/fuse/cc/fusemonitor",
    "fs/client/fuse/cc/fuseino",
    "fs/client/nfs/cc/export",
    "fs/client/nfs/cc/handle",
    "fs/client/fuse/cc/fuse_main",
    "fs/client/fuse/cc/uniqcache",
    "fs/client/fuse/cc/direntcache",
    "fs/client/fuse/cc/async/fuse_ops_ll",
    "fs/client/fuse/cc/async/common_layer",
    "fs/client/fuse/cc/async/common_layer_rw",
    "fs/client/fuse/cc/async/common_layer_rename",
    "fs/client/fuse/cc/async/fuse_special_ll",
};

// Serves two kinds of table: rows with a `name` member, such as ModuleInfo, and plain strings,
// such as LevelInfo. The result is the position of the first row that matches, and `name` must not
// be null.
template <typename Row>
int FindName(const Row* rows, int count, const char* name) {
  for (int i = 0; i < count; ++i) {
    const char* row;
    // The choice is made during compilation, and the other branch is dropped for this Row. With an
    // ordinary if, both would have to compile, and a plain string has no `name`.
    if constexpr (requires { rows[i].name; }) {
      row = rows[i].name;
    } else {
      row = rows[i];
    }
    // Whole names are compared: among the levels, "info" finds INFO at 3, while "inf" finds
    // nothing.
    if (strcasecmp(row, name) == 0) return i;
  }
  // 0 can't stand for a failure, because it is a real position: FATAL among the levels, Global
  // among the modules.
  return -1;
}

}  // namespace

// FindTraceLevel returns positions in this array, from 0 for FATAL to 4 for DEBUG. If kTraceLevels
// grew without a new string, the last entry would be null, and a search that got there would pass
// it to strcasecmp.
const char* const LevelInfo[kTraceLevels] = {"FATAL", "ERROR", "WARN", "INFO", "DEBUG"};

// clang-format off
const moduleInfo ModuleInfo[kTraceModules] = {
    {"Global", TraceLevel::INFO, IdKind::kPeer},
    {"RPC", TraceLevel::ERROR, IdKind::kPeer},
    {"MessageQueue", TraceLevel::ERROR, IdKind::kPeer},
    {"CacheMgr", TraceLevel::INFO, IdKind::kPeer},
    {"IO", TraceLevel::INFO, IdKind::kPeer},
    {"IOMgr", TraceLevel::INFO, IdKind::kPeer},
    {"Transaction", TraceLevel::ERROR, IdKind::kPeer},
    {"Log", TraceLevel::ERROR, IdKind::kPeer},
    {"Cleaner", TraceLevel::INFO, IdKind::kPeer},
    {"Allocator", TraceLevel::ERROR, IdKind::kPeer},
    {"BTreeMgr", TraceLevel::ERROR, IdKind::kPeer},
    {"BTree", TraceLevel::ERROR, IdKind::kPeer},
    {"BTreeDelete", TraceLevel::ERROR, IdKind::kPeer},
    {"BTreeOwnership", TraceLevel::INFO, IdKind::kPeer},
    {"VexServerFile", TraceLevel::ERROR, IdKind::kPeer},
    {"VexServerDir", TraceLevel::INFO, IdKind::kPeer},
    {"BRENNReadAhead", TraceLevel::INFO, IdKind::kPeer},
    {"Container", TraceLevel::INFO, IdKind::kPeer},
    {"ConAlloc", TraceLevel::INFO, IdKind::kPeer},
    {"Snapshot", TraceLevel::INFO, IdKind::kPeer},
    {"Util", TraceLevel::ERROR, IdKind::kPeer},
    {"ZUVEHA", TraceLevel::INFO, IdKind::kPeer},
    {"Replication", TraceLevel::INFO, IdKind::kPeer},
    {"PunchHole", TraceLevel::INFO, IdKind::kPeer},
    {"KvStore", TraceLevel::INFO, IdKind::kPeer},
    {"Truncate", TraceLevel::ERROR, IdKind::kPeer},
    {"Orphanage", TraceLevel::INFO, IdKind::kPeer},
    {"FileServer", TraceLevel::INFO, IdKind::kPeer},
    {"Heartbeat", TraceLevel::ERROR, IdKind::kPeer},
    {"Defer", TraceLevel::ERROR, IdKind::kPeer},
    {"ServerCommand", TraceLevel::INFO, IdKind::kPeer},
    {"Write", TraceLevel::ERROR, IdKind::kPeer},
    {"DB", TraceLevel::INFO, IdKind::kPeer},
    {"DBRpc", TraceLevel::INFO, IdKind::kPeer},
    {"DBFilters", TraceLevel::INFO, IdKind::kPeer},
    {"HighLatency", TraceLevel::INFO, IdKind::kPeer},
    {"DBLocks", TraceLevel::ERROR, IdKind::kPeer},
    {"DBMemIndex", TraceLevel::ERROR, IdKind::kPeer},
    {"DBPermission", TraceLevel::INFO, IdKind::kPeer},
    {"DBRepl", TraceLevel::INFO, IdKind::kPeer},
    {"AceCache", TraceLevel::ERROR, IdKind::kThread},
    {"XAttr", TraceLevel::ERROR, IdKind::kThread},
    {"Ondrel", TraceLevel::INFO, IdKind::kPeer},
    {"OndrelLG", TraceLevel::INFO, IdKind::kPeer},
    {"LogStream", TraceLevel::INFO, IdKind::kPeer},
    {"FileAccess", TraceLevel::INFO, IdKind::kPeer},
    {"FSProfile", TraceLevel::INFO, IdKind::kPeer},
    {"Resync", TraceLevel::INFO, IdKind::kPeer},
    {"SnapIdCache", TraceLevel::INFO, IdKind::kPeer},
    {"PolicyServerHA", TraceLevel::ERROR, IdKind::kPeer},
    {"ZuveS3ServerHA", TraceLevel::ERROR, IdKind::kPeer},
    {"PolicyCache", TraceLevel::INFO, IdKind::kPeer},
    {"S3Server", TraceLevel::INFO, IdKind::kPeer},
    {"NFSD", TraceLevel::INFO, IdKind::kNfsCall},
    {"NFSDProfile", TraceLevel::INFO, IdKind::kNfsCall},
    {"Cidcache", TraceLevel::ERROR, IdKind::kThread},
    {"Client", TraceLevel::ERROR, IdKind::kThread},
    {"Fidcache", TraceLevel::ERROR, IdKind::kThread},
    {"Fidmap", TraceLevel::ERROR, IdKind::kThread},
    {"Inode", TraceLevel::ERROR, IdKind::kThread},
    {"JniCommon", TraceLevel::ERROR, IdKind::kThread},
    {"Shmem", TraceLevel::ERROR, IdKind::kThread},
    {"Table", TraceLevel::ERROR, IdKind::kThread},
    {"FSCommon", TraceLevel::ERROR, IdKind::kThread},
    {"LibHdfsApi", TraceLevel::ERROR, IdKind::kThread},
    {"LibHdfsApiSupport", TraceLevel::ERROR, IdKind::kThread},
    {"LibHdfsFCClusterConf", TraceLevel::ERROR, IdKind::kThread},
    {"FSCK", TraceLevel::INFO, IdKind::kPeer},
    {"FsckInf", TraceLevel::INFO, IdKind::kPeer},
    {"Hoststats", TraceLevel::ERROR, IdKind::kThread},
    {"Tabletcache", TraceLevel::ERROR, IdKind::kThread},
    {"Replicator", TraceLevel::INFO, IdKind::kThread},
    {"BulkLoadClient", TraceLevel::INFO, IdKind::kThread},
    {"ApiCommon", TraceLevel::ERROR, IdKind::kThread},
    {"LibHbaseApi", TraceLevel::ERROR, IdKind::kThread},
    {"JniGateway", TraceLevel::INFO, IdKind::kThread},
    {"ReadAhead", TraceLevel::ERROR, IdKind::kThread},
    {"StreamsClient", TraceLevel::ERROR, IdKind::kThread},
    {"StreamsProducer", TraceLevel::ERROR, IdKind::kThread},
    {"StreamsListener", TraceLevel::ERROR, IdKind::kThread},
    {"FuseAPI", TraceLevel::ERROR, IdKind::kThread},
    {"UidCache", TraceLevel::ERROR, IdKind::kThread},
    {"Fuse", TraceLevel::ERROR, IdKind::kThread},
    {"Audit", TraceLevel::INFO, IdKind::kThread},
    {"Fusell", TraceLevel::ERROR, IdKind::kThread},
    {"FuseOps", TraceLevel::ERROR, IdKind::kThread},
    {"FuseOpsAsync", TraceLevel::ERROR, IdKind::kThread},
    {"FuseCommonAsync", TraceLevel::ERROR, IdKind::kThread},
    {"FuseSupportAsync", TraceLevel::ERROR, IdKind::kThread},
    {"FuseMonitor", TraceLevel::INFO, IdKind::kThread},
    {"FuseIno", TraceLevel::ERROR, IdKind::kThread},
    {"FuseMain", TraceLevel::ERROR, IdKind::kThread},
    {"ProfileRpc", TraceLevel::INFO, IdKind::kThread},
    {"NFSExport", TraceLevel::ERROR, IdKind::kThread},
    {"NFSHandle", TraceLevel::ERROR, IdKind::kThread},
    {"UniqCache", TraceLevel::ERROR, IdKind::kThread},
    {"DirentCache", TraceLevel::ERROR, IdKind::kThread},
    {"AuditStreams", TraceLevel::ERROR, IdKind::kThread},
    {"Volcache", TraceLevel::ERROR, IdKind::kThread},
    {"Pathcache", TraceLevel::ERROR, IdKind::kThread},
    {"TableMetrics", TraceLevel::ERROR, IdKind::kThread},
    {"VcdidMapMgr", TraceLevel::INFO, IdKind::kThread},
    {"VcdIO", TraceLevel::INFO, IdKind::kThread},
    {"SORNGateway", TraceLevel::INFO, IdKind::kThread},
    {"EC", TraceLevel::INFO, IdKind::kThread},
    {"TTokenCache", TraceLevel::INFO, IdKind::kThread},
    {"FCDirentCache", TraceLevel::ERROR, IdKind::kThread},
    {"Kafka", TraceLevel::INFO, IdKind::kPeer},
    {"Policycache", TraceLevel::ERROR, IdKind::kThread},
    {"DBPolicyManager", TraceLevel::INFO, IdKind::kPeer},
    {"SORNGatewayStm", TraceLevel::INFO, IdKind::kThread},
    {"KVTable", TraceLevel::INFO, IdKind::kThread},
    {"RDMA", TraceLevel::INFO, IdKind::kPeer},
    {"SORNGatewayFcr", TraceLevel::INFO, IdKind::kThread},
    {"MSI", TraceLevel::INFO, IdKind::kThread},
    {"StreamMetrics", TraceLevel::INFO, IdKind::kThread},
    {"SORNGatewayIEC", TraceLevel::ERROR, IdKind::kThread},
};
// clang-format on

int FindTraceModule(const char* name) { return FindName(ModuleInfo, kTraceModules, name); }

int FindTraceLevel(const char* name) { return FindName(LevelInfo, kTraceLevels, name); }

// Counted from the array, so it follows a longer list by itself. It is also the id of unknown
// files, and so must fit into 16 bits.
const int kSourceFiles = static_cast<int>(std::size(sourceFiles));

// The cost grows with the table: an unknown path is compared with every entry.
uint16_t SourceFileId(const char* path) {
  // How much stands before the path within the source tree depends on how the compiler was called.
  const std::string_view whole(path);
  for (int i = 0; i < kSourceFiles; ++i) {
    const std::string_view name(sourceFiles[i]);
    // The slash makes a match begin at a directory: in "src/fs/client/fuse/cc/fuse" the character
    // at 26 - 22 - 1 = 3 is "/", but in "myfs/client/fuse/cc/fuse" the one at 1 is "y". Equality
    // is tested first, because with equal lengths the index would wrap below 0.
    if (whole == name || (whole.ends_with(name) && whole[whole.size() - name.size() - 1] == '/')) {
      return static_cast<uint16_t>(i);
    }
  }
  return static_cast<uint16_t>(kSourceFiles);
}

// An id from the table's size upward gives "-" instead of a read beyond the array. The text is
// static, so the caller doesn't free it.
const char* SourceFileName(uint16_t id) { return id < kSourceFiles ? sourceFiles[id] : "-"; }

}  // namespace vexa::fs
