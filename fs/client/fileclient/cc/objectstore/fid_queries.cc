/*
 * Answers the gateway's queries about files: opening by fid, attributes, paths, advice on caching
 * and the fids of chunks. Each public function checks its arguments and reports bad ones through
 * the callback before it returns. Otherwise it takes a call object, fills in the inputs and the
 * places for results, and starts it on a queue chosen by a fid or a path's hash. Run() begins the
 * first operation, the method named in Do<> gets its error, and Complete() ends the call. Results
 * are written through the caller's pointers before Complete(), so these must stay valid until the
 * callback.
 */
#include "fs/client/fileclient/cc/objectstore/fid_queries.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/async/filecall.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/client/fileclient/cc/tiers/tieradvise.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

// Where the gateway wants the attributes.
struct StatOut {
  uint64_t* lblocks = nullptr;
  uint64_t* nblocks = nullptr;
  uint64_t* mtime = nullptr;
  uint64_t* size = nullptr;

  // Writes through all four pointers without a test, so each must be set before an answer arrives.
  void Tell(const VexClntFileAttr& attr) const {
    *lblocks = attr.lblocks;
    *nblocks = attr.nblocks;
    *mtime = attr.mtime;
    *size = attr.fileSize;
  }
};

// The type is in the upper 16 bits and the subtype in the lower: type 2 with subtype 3 gives
// 0x20003. A subtype of more than 16 bits would spill into the type.
uint32_t TypeWord(const VexClntFileAttr& attr) {
  return static_cast<uint32_t>(attr.fileType) << 16 | static_cast<uint32_t>(attr.filesubType);
}

// Paths don't belong to a queue, so this spreads them over all queues.
Fid QueueOf(std::string_view path) {
  return {0, static_cast<uint32_t>(std::hash<std::string_view>()(path)), 0};
}

// ---- Open files

int AccessFor(int flags) {
  constexpr int kOpenForExecution = 0x20;
  // O_RDONLY has no bit to test, so reading is what remains when no other flag is set. Execution
  // counts only without a flag for writing: O_WRONLY with 0x20 asks for AccessModify alone.
  if (flags & O_RDWR) return AccessRead | AccessModify;
  if (flags & (O_WRONLY | O_APPEND)) return AccessModify;
  return flags & kOpenForExecution ? AccessExecute : AccessRead;
}

// Opens the inode, asks for the user's rights where that is needed, and hands out a stream as the
// handle. `fh` is written only on success.
struct OpenFidWA : FileCall<OpenFidWA> {
  static constexpr char kName[] = "OpenFid";
  ClientOpenWA open;
  PermissionOp permission;
  int flags = 0;
  uint64_t* fh = nullptr;

  void Run(int) { Do<&OpenFidWA::Opened>(&open); }
  void Opened(int err) {
    if (err) return Complete(err);
    // These two cases go straight to the stream, without a question about permission and without
    // RememberRight().
    if (flags & O_CREAT || (g_isZelk && open.attr.isS3Object())) return MakeStream();
    permission.fid = open.fid;
    permission.asked = AccessFor(flags);
    Do<&OpenFidWA::Checked>(&permission);
  }
  void Checked(int err) {
    // A grant of only a part is a refusal: whoever asks to read and modify but may only read gets
    // EACCES.
    if (!err && permission.granted != permission.asked) err = EACCES;
    if (err) return Complete(err);
    // Its writes are taken before they could ask again.
    if (permission.asked & AccessModify) open.inode->writes().RememberRight(open.attr);
    MakeStream();
  }
  void MakeStream() {
    // Must come before the inode is moved into the stream below.
    if (open.attr.fileType == FTFilelet) open.inode->openedWithFileletFid = true;
    // O_CREAT alone makes an output stream, although AccessFor() would take such flags for
    // reading. The stream is then owned through the handle, as nothing here deletes it.
    const bool canWrite = flags & (O_WRONLY | O_RDWR | O_APPEND | O_CREAT);
    *fh = HandleOf(
        new InodePlus(std::move(open.inode), canWrite ? OUTPUT_STREAM : INPUT_STREAM, user()));
    Complete(0);
  }
};

// ---- Attributes

struct FidStatWA : FileCall<FidStatWA> {
  static constexpr char kName[] = "FileStat";
  GetAttrOp op;
  StatOut out;

  void Run(int) { Do<&FidStatWA::Answered>(&op); }
  void Answered(int err) {
    if (!err) {
      // Has to precede Tell(), which copies the size out. After an error the caller's fields stay
      // as they were.
      client().itab().FileSizeFromCache(&op.attr);
      out.Tell(op.attr);
    }
    Complete(err);
  }
};

struct FileStatWA : FileCall<FileStatWA> {
  static constexpr char kName[] = "FileStat";
  LookupFidWA lookup;
  StatOut out;
  uint32_t* itype = nullptr;
  ::Fid* fid = nullptr;

  void Run(int) { Do<&FileStatWA::Found>(&lookup); }
  void Found(int err) {
    WalkResult& found = lookup.result;
    if (err) {
      TRACE(Client, DEBUG, ">DoFileStatByPath: path %s err %d", lookup.path.c_str(), err);
    } else {
      client().itab().FileSizeFromCache(&found.attr);
      out.Tell(found.attr);
      *itype = TypeWord(found.attr);
      // The fid is optional for the caller, unlike the type and the attributes.
      if (fid) *fid = HostFidOf(found.fid);
    }
    Complete(err);
  }
};

// ---- Paths

struct GetPathFromFidWA : FileCall<GetPathFromFidWA> {
  static constexpr char kName[] = "GetPathFromFid";
  Fid fid;
  std::string path;
  GniGetPathFromFidWA* result = nullptr;

  void Run(int) {
    constexpr int kAtOnce = 32;
    // One set of lanes serves all calls in the process. It is never deleted, so no destructor can
    // run at exit while calls still use it.
    static ContainerLanes& lanes = *new ContainerLanes(kAtOnce);
    // GetPathFromFid() returns its result directly instead of reporting to a method, so it is run
    // as waiting work, in a lane picked by the fid's container.
    DoWaitingIn<&GetPathFromFidWA::Found>(&lanes, fid.cid,
                                          [this] { return GetPathFromFid(&client(), fid, &path); });
  }
  void Found(int err) {
    const std::string found = std::move(path);  // valid until the callback has returned
    // A caller that needs the path for longer has to copy it in its callback.
    result->path = err ? nullptr : found.c_str();
    Complete(err);
  }
};

struct PathWalkWA : FileCall<PathWalkWA> {
  static constexpr char kName[] = "PathWalk";
  LookupFidWA lookup;
  GniPathWalkResultWA* result = nullptr;

  void Run(int) { Do<&PathWalkWA::Walked>(&lookup); }
  void Walked(int err) {
    const WalkResult found = std::move(lookup.result);  // valid until the callback has returned
    // The results are filled in before anyone looks at the error, so a failed walk can still tell
    // its trail and the fid it reached. Where there is no trail or the cid is 0, the field keeps
    // what the caller had put there.
    if (!found.trailPath.empty()) result->trailpath = found.trailPath.c_str();
    if (found.fid.cid != 0) result->fid = HostFidOf(found.fid);
    result->itype = TypeWord(found.attr);
    StatOut{&result->lblocks, &result->nblocks, &result->mtime, &result->fileSize}.Tell(found.attr);
    Complete(err);
  }
};

// ---- Chunks

struct AdviseFidWA : FileCall<AdviseFidWA> {
  static constexpr char kName[] = "AdviseFid";
  AdviseFidOp op;

  void Run(int) { Do<&AdviseFidWA::Answered>(&op); }
  void Answered(int err) { Complete(err); }
};

// Fetches in batches, as the size of a request is limited.
struct FetchFidsWA : FileCall<FetchFidsWA> {
  static constexpr char kName[] = "FetchFids";
  FetchFidsOp op;
  uint32_t wanted = 0;
  std::vector<::Fid> found;
  ::Fid* fids = nullptr;
  bool* eof = nullptr;

  void Run(int) {
    // If kMaxFids were 100, a call for 250 fids would ask for 100, 100 and 50.
    op.nChunks = static_cast<int>(std::min<size_t>(wanted - found.size(), FetchFidsOp::kMaxFids));
    Do<&FetchFidsWA::Fetched>(&op);
  }
  void Fetched(int err) {
    // A failure in a later batch drops the earlier ones too: neither `fids` nor `eof` is written.
    if (err) return Complete(err);
    std::transform(op.fids, op.fids + op.found, std::back_inserter(found), HostFidOf);
    // Only a full batch is followed by another. One that is short or at the end of the file
    // finishes the call, even with fewer fids than wanted.
    if (op.found == op.nChunks && !op.eof && found.size() < wanted) {
      op.chunkIndex += static_cast<uint64_t>(op.found);
      return Run(0);
    }
    // The caller's array needs room for all `wanted` entries, as the rest is cleared: with 5
    // wanted and 3 found, the last two become empty fids.
    std::fill(std::copy(found.begin(), found.end(), fids), fids + wanted, ::Fid());
    *eof = op.eof;
    Complete(0);
  }
};

}  // namespace

void OpenHostFid(uint64_t fs, ::Fid* fid, int flags, uint64_t* fh, Creds* creds, CallbackFunc* cb,
                 void* cbarg) {
  IdentityRef user;
  if (!fs || !fid || !UserOf(creds, &user)) return cb(cbarg, EINVAL);
  OpenFidWA* const wa = OpenFidWA::Take(*ClientOf(fs), std::move(user), cb, cbarg);
  wa->open.fid = FidOf(*fid);
  wa->flags = flags;
  wa->fh = fh;
  // All inputs must be in place before this, since Run() uses them.
  wa->Start(wa->open.fid);
}

void FidStat(uint64_t handle, ::Fid* fid, uint64_t* lblocks, uint64_t* nblocks, uint64_t* mtime,
             uint64_t* size, CallbackFunc* cb, void* cbarg) {
  if (!handle) return cb(cbarg, EINVAL);
  // The handle has two meanings: with a fid it is the file system, without one it is an open
  // stream, whose client and primary fid are used.
  VexClient& client = fid ? *ClientOf(handle) : StreamOf(handle)->client();
  FidStatWA* const wa = FidStatWA::Take(client, nullptr, cb, cbarg);
  wa->op.fid = fid ? FidOf(*fid) : StreamOf(handle)->inode()->primaryFid();
  wa->out = {lblocks, nblocks, mtime, size};
  wa->Start(wa->op.fid);
}

void FileStat(uint64_t fs, const char* path, uint64_t* lblocks, uint64_t* nblocks, uint64_t* mtime,
              uint64_t* size, uint32_t* itype, ::Fid* retFid, Creds* creds, CallbackFunc* cb,
              void* cbarg) {
  IdentityRef user;
  // Here a missing file system is ENOENT, while the other functions report it as EINVAL.
  if (!fs) return cb(cbarg, ENOENT);
  if (!path || !UserOf(creds, &user)) return cb(cbarg, EINVAL);
  FileStatWA* const wa = FileStatWA::Take(*ClientOf(fs), std::move(user), cb, cbarg);
  wa->lookup.path = path;
  wa->lookup.options.needAttrs = true;
  wa->out = {lblocks, nblocks, mtime, size};
  wa->itype = itype;
  wa->fid = retFid;
  wa->Start(QueueOf(path));
}

void GetHostPathFromFid(uint64_t fs, ::Fid* fid, GniGetPathFromFidWA* result, CallbackFunc* cb,
                        void* cbarg) {
  // Cleared before the checks, so that the caller finds no stale pointer after EINVAL either.
  result->path = nullptr;
  if (!fs || !fid) return cb(cbarg, EINVAL);
  GetPathFromFidWA* const wa = GetPathFromFidWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  wa->fid = FidOf(*fid);
  wa->result = result;
  wa->Start(wa->fid);
}

// The hint whether the path is a table isn't needed.
void WalkHostPath(uint64_t fs, const char* path, int resolveLast, int, int skipCache,
                  int abortAtS3Bucket, GniPathWalkResultWA* result, Creds* userCreds,
                  CallbackFunc* cb, void* cbarg) {
  IdentityRef user;
  if (!fs || !path || !UserOf(userCreds, &user)) return cb(cbarg, EINVAL);
  PathWalkWA* const wa = PathWalkWA::Take(*ClientOf(fs), std::move(user), cb, cbarg);
  wa->lookup.path = path;
  wa->lookup.options = {.resolveLast = resolveLast != 0,
                        .needAttrs = true,
                        .skipCache = skipCache != 0,
                        .abortAtS3Bucket = abortAtS3Bucket != 0};
  wa->result = result;
  wa->Start(QueueOf(path));
}

void AdviseFid(uint64_t fs, const ::Fid* fid, uint64_t offset, uint64_t lenToAdvise,
               bool needsToBeCached, CallbackFunc* cb, void* cbarg) {
  if (!fs || !fid) return cb(cbarg, EINVAL);
  AdviseFidWA* const wa = AdviseFidWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  wa->op.fid = FidOf(*fid);
  wa->op.offset = offset;
  wa->op.length = lenToAdvise;
  // False is advice as well: it says that the range won't be needed, not that nothing is known
  // about it.
  wa->op.advice = needsToBeCached ? Advice::kWillNeed : Advice::kDontNeed;
  wa->Start(wa->op.fid);
}

void FetchFids(uint64_t fs, ::Fid* primaryFid, uint64_t chunkIdx, uint32_t maxFids, ::Fid* fids,
               bool* eof, CallbackFunc* cb, void* cbarg) {
  // Without the test for zero, Run() would send a request for no chunks.
  if (!fs || !primaryFid || maxFids == 0) return cb(cbarg, EINVAL);
  FetchFidsWA* const wa = FetchFidsWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  wa->op.primaryFid = FidOf(*primaryFid);
  wa->op.chunkIndex = chunkIdx;
  // The final copy writes every fid that was collected, so a batch mustn't bring more than it was
  // asked for.
  wa->op.cutSurplus = true;
  wa->wanted = maxFids;
  wa->fids = fids;
  wa->eof = eof;
  wa->Start(wa->op.primaryFid);
}

}  // namespace vexa::fs
