// Attributes and locations of files in the C file API, and questions about the cluster.

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// ---- Owner, mode and times -------------------------------------------------------------------

static int Change(hdfsFS fs, const char* path, const VexClntFileAttr& attr,
                  const char* caller = __builtin_FUNCTION()) {
  // `caller` is filled in where Change is called, so the trace names the public function rather
  // than this helper.
  const CallTrace call(TraceModule::LibHdfsApi, path, caller);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return -1;
  // An empty mask means that nothing was to be changed, as with hdfsChown2(fs, path, -1, -1), and
  // is refused with EINVAL. Handle and path are checked first, so their errors take precedence.
  return attr.mask ? Result(setattr(client, full, attr)) : Fail(EINVAL);
}

// An id of -1 leaves that owner or group alone: its bit stays out of the mask, and the value
// stored in `attr` doesn't count.
int hdfsChown2(hdfsFS fs, const char* path, int uid, int gid) {
  VexClntFileAttr attr;
  attr.uid = static_cast<uint32_t>(uid);
  attr.gid = static_cast<uint32_t>(gid);
  if (uid != -1) attr.mask |= UserBit;
  if (gid != -1) attr.mask |= GroupBit;
  return Change(fs, path, attr);
}

int hdfsChown(hdfsFS fs, const char* path, const char* owner, const char* group) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  if (!client) return -1;
  // Both ids start as "none", and hdfsChown2 leaves out whichever still arrives there as -1. The
  // names have to be resolved before that call, since it takes only numbers.
  uint32_t uid = Identity::kNoId, gid = Identity::kNoId;
  if (const int err = client->GetUserCreds(owner, group, &uid, &gid)) return Fail(err);
  return hdfsChown2(fs, path, static_cast<int>(uid), static_cast<int>(gid));
}

int hdfsChmod(hdfsFS fs, const char* path, short mode) {
  VexClntFileAttr attr;
  attr.mode = static_cast<uint32_t>(mode);
  // Set whatever the mode is, so 0 is a real change here, whereas a time of 0 in hdfsUtimeMillis
  // means no change.
  attr.mask = ModeBit;
  return Change(fs, path, attr);
}

// Takes milliseconds. A time of 0 leaves that time as it is, and two zeros leave the mask empty,
// which Change refuses with EINVAL.
int hdfsUtimeMillis(hdfsFS fs, const char* path, uint64_t mtime, uint64_t atime) {
  VexClntFileAttr attr;
  attr.mtime = mtime;
  attr.atime = atime;
  if (mtime) attr.mask |= MtimeBit;
  if (atime) attr.mask |= AtimeBit;
  return Change(fs, path, attr);
}

// Turns seconds into milliseconds: 1700000000 becomes 1700000000000. Zero stays zero and so keeps
// its meaning of "leave alone": mtime 5 with atime 0 sets only the modification time, to 5000.
int hdfsUtime(hdfsFS fs, const char* path, tTime mtime, tTime atime) {
  if (mtime < 0 || atime < 0) return Refuse("a time cannot be negative");
  // The largest number of seconds that can be multiplied by 1000 within 64 signed bits,
  // 9223372036854775. The check has to come before the multiplication, which could overflow.
  constexpr tTime kMost = INT64_MAX / 1000;
  if (mtime > kMost || atime > kMost) return Refuse("no time can be that late");
  return hdfsUtimeMillis(fs, path, static_cast<uint64_t>(mtime) * 1000,
                         static_cast<uint64_t>(atime) * 1000);
}

// Fails in the same way for every handle and path, without looking at either.
int hdfsSetReplication(hdfsFS, const char*, int16_t) {
  TRACE(LibHdfsApi, ERROR,
        "Vexa-FS does not allow setting replication on a file.         "
        "Please use `vexacli volume modify` to set replication on a volume");
  return Fail(ENOTSUP);
}

// ---- Extended attributes ---------------------------------------------------------------------

// Runs `op` with the id of the path itself: a link at its end isn't followed.
static int OnFile(VexClient* client, std::string_view path,
                  const std::function<int(VexClient& client, const Fid& fid)>& op) {
  return Result(RunOnPath(client, path, [&](PathTry& at) {
    WalkResult found;
    const int err = at.Lookup({.resolveLast = false, .skipCache = true}, &found);
    // `op` gets the client of this try and not the one passed in, because the path may have led
    // into another cluster, where the id belongs.
    if (!err) return op(at.client, found.fid);
    // Leading into another cluster is a step on the way for RunOnPath and no failure, so it isn't
    // traced as one.
    if (err != ErrOtherCluster) {
      TRACE_FAILURE(LibHdfsApi, err, "Failed to do path walk for file %s, error %s(%d)",
                    at.path.c_str(), STRERROR(err), err);
    }
    return err;
  }));
}

int hdfsSetXattr(hdfsFS fs, const char* path, const char* name, int nameLen, char* value,
                 int valueLen) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return -1;
  // An empty value is refused as well, so this call can't store an attribute without content.
  if (!name || nameLen <= 0 || !value || valueLen <= 0) {
    return Refuse("NULL name or value or value length");
  }
  return OnFile(client, full, [&](VexClient& at, const Fid& fid) {
    // Name and value are passed with their lengths, so neither needs a terminating null, and the
    // value may contain null bytes.
    return SetXAttr(at, fid, {name, static_cast<size_t>(nameLen)},
                    {value, static_cast<size_t>(valueLen)});
  });
}

// Returns the size of the value. With a null `val` it copies nothing, so a caller can ask for the
// size first, allocate, and call again. The name has to end with a null here, while hdfsSetXattr
// takes its length.
int hdfsGetXattr(hdfsFS fs, const char* path, const char* name, char* val, size_t size) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full, value;
  if (!client || FromUri(path, &full) != 0) return -1;
  if (!name) return Refuse("NULL name or value or value length");
  const int err = OnFile(
      client, full, [&](VexClient& at, const Fid& fid) { return GetXAttr(at, fid, name, &value); });
  // OnFile has already put the error through Result, so it is passed on as it is.
  if (err) return err;
  // Nothing is copied in part: a value of 10 bytes with size 8 gives ERANGE and leaves `val`
  // untouched.
  if (val && size < value.size()) return Fail(ERANGE);
  // Exactly the value's bytes are copied, with no null added, so callers must go by the returned
  // size.
  if (val) memcpy(val, value.data(), value.size());
  return static_cast<int>(value.size());
}

// ---- Locations -------------------------------------------------------------------------------

char*** hdfsGetHosts(hdfsFS fs, const char* path, tOffset start, tOffset length) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client) return nullptr;
  // Refuse returns an int, so the comma drops that and gives the null pointer that this function
  // has to return.
  if (start < 0) return Refuse("start offset cannot be negative"), nullptr;
  if (length < 0) return Refuse("length cannot be negative"), nullptr;
  if (FromUri(path, &full) != 0) return nullptr;
  // One list of hosts for each block.
  std::vector<std::vector<std::string>> found;
  if (const int err = getBlockInfo(client, full, start, length, false, &found)) {
    return Fail(err), nullptr;
  }
  // The memory is zeroed, so each list ends with a null pointer.
  auto* const blocks = static_cast<char***>(calloc(found.size() + 1, sizeof(char**)));
  // Blocks with the hosts {a, b} and {c} become {{a, b, null}, {c, null}, null}. Each host name
  // and each list is an allocation of its own, which hdfsFreeHosts releases.
  for (size_t i = 0; i < found.size(); ++i) {
    blocks[i] = static_cast<char**>(calloc(found[i].size() + 1, sizeof(char*)));
    for (size_t j = 0; j < found[i].size(); ++j) blocks[i][j] = strdup(found[i][j].c_str());
  }
  return blocks;
}

// Takes what hdfsGetHosts returned. There are no counts, so the loops stop at the null pointers
// that end each list, and contents are freed before the list that holds them.
void hdfsFreeHosts(char*** blockHosts) {
  if (!blockHosts) return (void)Refuse("NULL blockHosts");
  for (char*** block = blockHosts; *block; ++block) {
    for (char** host = *block; *host; ++host) free(*host);
    free(*block);
  }
  free(blockHosts);
}

// 268435456 bytes, that is 256 MiB.
constexpr tOffset kDefaultBlockSize = 256 << 20;

// The handle is still checked, so a null or forked one gives -1 and an errno instead of the
// constant.
tOffset hdfsGetDefaultBlockSize(hdfsFS fs) { return GetVexClntFromFS(fs) ? kDefaultBlockSize : -1; }

tOffset hdfsGetDefaultBlockSizeAtPath(hdfsFS fs, const char* path) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  if (!GetVexClntFromFS(fs)) return -1;
  if (!path) return Refuse("NULL path");
  // Asks the path and then each parent in turn: /a/b/c, /a/b, /a, and then the text is empty and
  // the default applies. This gives an answer for files that are yet to be created. Any failure of
  // hdfsGetPathInfo moves on to the parent, not just a missing file.
  for (std::string text = path; !text.empty(); text.resize(text.find_last_of('/'))) {
    if (hdfsFileInfo* const info = hdfsGetPathInfo(fs, text.c_str())) {
      // Read before the info is freed in the next step.
      const tOffset size = info->mBlockSize;
      hdfsFreeFileInfo(info, 1);
      return size;
    }
    // Without a slash, find_last_of would give npos, and resizing to that would throw.
    if (text.find('/') == text.npos) break;
  }
  CallTrace::Failed(0);  // that none of them exists is no failure
  return kDefaultBlockSize;
}

// `which` picks the field of the disk status to return, so capacity and use share one query and
// the same error handling. `caller` makes the trace name the public function.
static tOffset ClusterBytes(hdfsFS fs, uint64_t DiskStatus::* which,
                            const char* caller = __builtin_FUNCTION()) {
  const CallTrace call(TraceModule::LibHdfsApi, nullptr, caller);
  VexClient* const client = GetVexClntFromFS(fs);
  if (!client) return -1;
  DiskStatus status;
  if (const int err = GetDiskStatus(*client, &status)) return Fail(err);
  return static_cast<tOffset>(status.*which);
}

tOffset hdfsGetCapacity(hdfsFS fs) { return ClusterBytes(fs, &DiskStatus::capacity); }

tOffset hdfsGetUsed(hdfsFS fs) { return ClusterBytes(fs, &DiskStatus::used); }

tSize hdfsGetNameContainerSizeBytes(hdfsFS fs, const char* path) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return -1;
  uint64_t bytes = 0;
  getNameContainerSize(client, full, &bytes);
  return static_cast<tSize>(bytes);
}

// ---- Ids, and the ZUVE -----------------------------------------------------------------------

VexClient* vexa::fs::ClientOrEbadf(hdfsFS fs) {
  // On failure this has already set errno, to EINVAL for a null handle. That is replaced below by
  // EBADF, while a forked process keeps ESTALE.
  VexClient* const client = GetVexClntFromFS(fs);
  if (!client) {
    TRACE(LibHdfsApi, ERROR, "Invalid VexClient object");
    Fail(IsForkedCopy() ? ESTALE : EBADF);
  }
  return client;
}

char* hdfsGetVolumeName(hdfsFS fs, uint32_t volid) {
  const CallTrace call(TraceModule::LibHdfsApi);
  VexClient* const client = ClientOrEbadf(fs);
  if (!client) return nullptr;
  const std::string name = GetVolumeName(*client, volid, true);
  // The caller owns the returned copy and has to free it. A volume whose name can't be found gives
  // a null pointer and ENOENT.
  return name.empty() ? (Fail(ENOENT), nullptr) : strdup(name.c_str());
}

// Copies into a caller's buffer, which has room for `size` bytes.
static int Copy(const std::string& text, char* buffer, size_t size) {
  // Equal sizes are too long as well, since the terminating null needs a byte: a buffer of 256
  // takes up to 255 characters.
  if (text.size() >= size) return ENAMETOOLONG;
  strcpy(buffer, text.c_str());
  return 0;
}

// `path` must have room for PATH_MAX bytes, as no size is passed.
int hdfsGetPathFromFid2(hdfsFS fs, uint32_t c, uint32_t i, uint32_t u, char* path) {
  const CallTrace call(TraceModule::LibHdfsApi);
  VexClient* const client = ClientOrEbadf(fs);
  if (!client) return -1;
  if (!path) return Refuse("NULL path");
  std::string found;
  const int err = GetPathFromFid(client, {c, i, u}, &found);
  // An error may come with a usable path. The call gives up only when there is none; otherwise the
  // caller gets both the path and the error.
  if (err && found.empty()) return err;
  const int tooLong = Copy(found, path, PATH_MAX);  // copy it even when the index name isn't known
  // The lookup's error takes precedence over ENAMETOOLONG from copying.
  return err ? err : tooLong;
}

int hdfsGetPathFromFidStr(hdfsFS fs, char* fidStr, char* path) {
  unsigned cid, cinum, uniq;
  // All three numbers are needed: "2049.16.3" gives cid 2049, cinum 16 and uniq 3, while "2049.16"
  // is refused.
  if (!fidStr || sscanf(fidStr, "%u.%u.%u", &cid, &cinum, &uniq) != 3) {
    return Refuse("Invalid fid string");
  }
  return hdfsGetPathFromFid2(fs, cid, cinum, uniq, path);
}

// The first three numbers form one id and the last three the other. `name` needs room for 256
// bytes and, unlike the path above, stays untouched if the lookup fails.
int hdfsGetIndexNameFromFids(hdfsFS fs, uint32_t Tc, uint32_t Ti, uint32_t Tu, uint32_t Ic,
                             uint32_t Ii, uint32_t Iu, char* name) {
  const CallTrace call(TraceModule::LibHdfsApi);
  constexpr size_t kMaxName = 256;
  VexClient* const client = ClientOrEbadf(fs);
  if (!client) return -1;
  if (!name) return Refuse("NULL name");
  std::string found;
  const int err = GetSiNameFromFids(client, {Tc, Ti, Tu}, {Ic, Ii, Iu}, &found);
  return err ? err : Copy(found, name, kMaxName);
}

int updateZuveInfo(hdfsFS fs) {
  const CallTrace call(TraceModule::LibHdfsApi);
  VexClient* const client = ClientOrEbadf(fs);
  return client ? Result(client->zuve().UpdateZuveInfoFile()) : -1;
}

int zuveInfoFileModTime(hdfsFS fs) {
  const CallTrace call(TraceModule::LibHdfsApi);
  VexClient* const client = ClientOrEbadf(fs);
  return client ? static_cast<int>(client->zuve().ZuveInfoFileModTime()) : -1;
}

void markAsHostStats(hdfsFS fs) {
  // The flag belongs to the client and not to the handle, so it holds for other handles that share
  // the client.
  if (VexClient* const client = ClientOrEbadf(fs)) client->isHostStats = true;
}
