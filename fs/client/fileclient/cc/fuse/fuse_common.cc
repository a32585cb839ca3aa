/*
 * Supplies what the calls of a mount share: the client and user they run with, their traces, the
 * ordering of a change behind a file's writes, and the conversion of records. An identity from
 * get_client_creds serves as the credentials of later calls until clear_client_creds deletes it;
 * calls without credentials use the user that fusePopulateUserInfo set for the thread.
 * ChangeFileWA flushes a file before it runs the change. Attributes reach the kernel's form
 * through fuseCreateStatFileInfo and come back through fuseConvertToVexClntAttrs, where a mask
 * picks the fields.
 */
#include "fs/client/fileclient/cc/fuse/fuse_common.h"

#include <fcntl.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <utility>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

// ---- Callers ---------------------------------------------------------------------------------

VexClient* FuseClient(hdfsFS fs) {
  VexClient* client = nullptr;
  // Only a lookup that succeeds without giving a client needs Refuse; after a failed lookup
  // nothing is added.
  if (GetVexClntFromFs(fs, &client) == 0 && !client) Refuse("No client in fs");
  return client;
}

// The user's groups are looked up when they are needed.
static IdentityRef UserOfMount(uid_t uid, gid_t gid, uint32_t clientIp) {
  auto user = std::make_shared<Identity>();
  user->uid = uid;
  user->egid = gid;
  user->clientIp = clientIp;
  return user;
}

// The daemon's credentials are a user whose groups are known, so that nothing has to wait for them
// on a scheduler queue.
IdentityRef FuseUser(const void* creds) {
  // Returns a copy of the reference, so a call that has taken it keeps the identity even if the
  // daemon clears its credentials meanwhile.
  return creds ? *static_cast<const IdentityRef*>(creds) : nullptr;
}

// Tests the level before the trace point, so that a trace that is off costs little. Waiting and
// asynchronous calls trace under different modules and can be switched separately.
template <typename... Args>
static void TraceCall(bool waits, TraceLevel level, const char* fmt, const Args&... args) {
  const TraceModule module = waits ? TraceModule::LibHdfsApiSupport : TraceModule::FuseSupportAsync;
  if (!TraceOn(module, level)) return;
  static constinit TraceSource source{__FILE__, __LINE__};
  TracePoint(source, module, level, fmt, args...);
}

// Traces name the calls without their "ll".
static int LengthOf(const char* call) {
  const size_t length = strlen(call);
  // Gives the precision for "%.*s", which has to be an int. "mkdirll" gives 5 and "renameLL" 6, as
  // case doesn't matter, while "getClientCreds" keeps all 14.
  return static_cast<int>(length -
                          (length > 2 && strcasecmp(call + length - 2, "ll") == 0 ? 2 : 0));
}

void ChangeFileWA::Run(int) {
  inode_ = client().itab().Lookup(file);
  // Without an inode in the table there is nothing to flush, so the change is next.
  if (!inode_) return Arrived(0);
  // The flush gets a plain pointer; inode_ holds the reference that keeps the inode alive until
  // Arrived.
  flush_.inode = inode_.get();
  Do<&ChangeFileWA::Arrived>(&flush_);
}

// Follows the flush, or Run directly. The change goes ahead whatever the flush returned, and only
// the error of the change reaches Complete.
void ChangeFileWA::Arrived(int) {
  constexpr int kAtOnce = 16;
  // Shared by all changes in the process and never deleted, so no destructor can run at exit while
  // a change still uses the lanes.
  static ContainerLanes& lanes = *new ContainerLanes(kAtOnce);
  inode_.reset();
  // The change may block, so it waits in a lane chosen by the container of the file. It is moved
  // out, as it runs only once.
  DoWaitingIn<&ChangeFileWA::Changed>(&lanes, file.cid, std::move(change));
}

void ChangeFileWA::Changed(int err) { Complete(err); }

void TraceBegin(const char* call, bool waits, const CallSubject& subject) {
  const Fid& fid = subject.fid;
  TraceCall(waits, TraceLevel::DEBUG, " -- Enter FUSE support %.*s -- %s in %u.%u.%u",
            LengthOf(call), call, subject.entry ? subject.entry : "", fid.cid, fid.cinum, fid.uniq);
}

void TraceEnd(const char* call, bool waits, const CallSubject& subject, int err) {
  const Fid& fid = subject.fid;
  // Missing files or attributes are nothing special.
  if (err == 0 || err == ENOENT || err == ESTALE || err == ENODATA) {
    TraceCall(waits, TraceLevel::DEBUG, " -- Exit FUSE support %.*s -- %s in %u.%u.%u error %d",
              LengthOf(call), call, subject.entry ? subject.entry : "", fid.cid, fid.cinum,
              fid.uniq, err);
  } else if (subject.newName) {
    // This case comes before the one for a plain entry because a rename has both names. The entry
    // is printed without a null test, as SetSubject never sets a new name without an entry.
    TraceCall(waits, FailureLevel(err),
              "%.*s failed for file %s, new name %s, error %s(%d) in parent %u.%u.%u",
              LengthOf(call), call, subject.entry, subject.newName, STRERROR(err), err, fid.cid,
              fid.cinum, fid.uniq);
  } else if (subject.entry) {
    TraceCall(waits, FailureLevel(err), "%.*s failed for file %s, error %s(%d) in parent %u.%u.%u",
              LengthOf(call), call, subject.entry, STRERROR(err), err, fid.cid, fid.cinum,
              fid.uniq);
  } else {
    TraceCall(waits, FailureLevel(err), "%.*s failed: rpc error %s(%d) for file %u.%u.%u",
              LengthOf(call), call, STRERROR(err), err, fid.cid, fid.cinum, fid.uniq);
  }
}

namespace {

// Turns the ids of a user into an identity that the daemon can keep and pass to later calls.
struct GetClientCredsWA : FuseCall<GetClientCredsWA> {
  static constexpr char kName[] = "getClientCreds";

  IdentityRef wanted;
  IdentityRef found;
  void** creds = nullptr;

  void Run(int) {
    // This may have to ask the ZUVE.
    DoWaiting<&GetClientCredsWA::Done>([this] {
      CredentialsMsg msg;
      const int err = client().AddCredentials(&msg, {.user = wanted});
      if (!err) found = MakeIdentity(msg);
      return err;
    });
  }
  void Done(int err) {
    // The daemon gets a reference on the heap, which it owns until clear_client_creds. It must be
    // stored before Finish, which releases this work area and runs the callback.
    if (!err) *creds = new IdentityRef(std::move(found));
    Finish(err);
  }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

int fusePopulateUserInfo(hdfsFS fs, uid_t uid, gid_t gid, uint32_t clientIp) {
  if (!FuseClient(fs)) return -1;
  // Take falls back to the user of the thread when a call has no credentials, so this affects
  // later calls from this thread only.
  SetThreadUser(UserOfMount(uid, gid, clientIp));
  return 0;
}

void get_client_creds(hdfsFS fs, FuseCreds* inCreds, void** outCreds, CallbackFunc* cb, void* cbArg,
                      void*) {
  // Cleared first, so that the daemon finds null after any failure.
  if (outCreds) *outCreds = nullptr;
  GetClientCredsWA* const wa =
      GetClientCredsWA::Take(fs, inCreds && outCreds, nullptr, cb, cbArg, -1);
  // Take has already run the callback, with -1 and the reason in errno, so nothing is left to do.
  // Past this line both pointers are known to be set.
  if (!wa) return;
  wa->wanted = UserOfMount(inCreds->uid, inCreds->gid, inCreds->clientIp);
  wa->creds = outCreds;
  wa->Start({});
}

// Takes only pointers that get_client_creds gave out, each once; null does nothing.
void clear_client_creds(hdfsFS, void* creds) { delete static_cast<IdentityRef*>(creds); }

// ---- Records ---------------------------------------------------------------------------------

namespace vexa::fs {

namespace {

timespec TimeOf(uint64_t ms) {
  // 1500 ms becomes 1 s and 500,000,000 ns.
  return {static_cast<time_t>(ms / 1000), static_cast<long>(ms % 1000 * 1'000'000)};
}

mode_t TypeBits(const VexClntFileAttr& attr) {
  switch (attr.fileType) {
    case FTRegular:
      return S_IFREG;
    case FTDirectory:
      return S_IFDIR;
    case FTSymlink:
    case FTVolLink:
    case FTKvstore:
      return S_IFLNK;
    // Leaves this switch, so that the subtype below decides which kind of device it is.
    case FTDevice:
      break;
    default:
      return 0;
  }
  switch (attr.filesubType) {
    case FSTDevPipe:
      return S_IFIFO;
    case FSTDevSocket:
      return S_IFSOCK;
    case FSTDevBlock:
      return S_IFBLK;
    case FSTDevChar:
      return S_IFCHR;
    default:
      return 0;
  }
}

// At most 255 bytes, as the length is stored in a byte.
std::string_view LastComponent(const char* path) {
  const std::string_view name(path);
  // Without a slash, rfind gives npos, and adding 1 wraps to 0, which keeps the whole name. "a/b"
  // gives "b", and a path that ends in a slash gives an empty name.
  return name.substr(name.rfind('/') + 1).substr(0, 255);
}

}  // namespace

int TellWithOpenSize(VexClient& client, VexClntFileAttr* known, FuseFileAttr* attr) {
  // Changes the caller's record in place, so it has to come before the conversion that copies the
  // size.
  client.itab().FileSizeFromCache(known);
  return fuseConvertToFuseFileAttrs(known, attr);
}

uint64_t MsOf(const timespec& time) {
  // The limits also keep the product below from overflowing. Parts of a millisecond are cut off:
  // 12 s and 345,678,901 ns give 12345.
  if (time.tv_sec < 0) return 0;
  if (time.tv_sec > UINT32_MAX) return kLatestTime;
  return static_cast<uint64_t>(time.tv_sec * 1000 + time.tv_nsec / 1'000'000);
}

extern "C" {

void convertToFidMsg(FidMsg* fidmsg, FuseFid fid) { FidOf(fid).CopyTo(fidmsg); }

void convertToFid(FuseFid* fid, const FidMsg* fidmsg) { *fid = FuseFidOf(*fidmsg); }

int fuseCreateStatFileInfo(VexClntFileAttr* fattr, struct stat* stbuf) {
  stbuf->st_dev = 0;
  stbuf->st_size = static_cast<off_t>(fattr->fileSize);
  stbuf->st_atim = TimeOf(fattr->atime);
  stbuf->st_mtim = TimeOf(fattr->mtime);
  stbuf->st_ctim = TimeOf(fattr->ctime);
  stbuf->st_uid = fattr->uid;
  stbuf->st_gid = fattr->gid;
  stbuf->st_blksize = 131072;
  // Counts blocks of 512 bytes, rounded up: 0 bytes take 0, 1 byte takes 1 and 513 bytes take 2.
  stbuf->st_blocks = static_cast<blkcnt_t>((fattr->fileSize + 511) / 512);
  // Size, times and owner are filled in by now, which fillFileInfo relies on, as it ignores this
  // error. The remaining fields keep what the buffer held.
  if (fattr->fid.cinum == ~0u || fattr->fid.cid > INT32_MAX) return ENOENT;
  // The same number for every file, so st_ino can't tell files apart.
  stbuf->st_ino = ~0u;
  stbuf->st_nlink = static_cast<nlink_t>(fattr->nlink);
  fusePopulateStatMode(fattr, stbuf);
  return 0;
}

void fusePopulateStatMode(VexClntFileAttr* fattr, struct stat* stbuf) {
  // For other types st_rdev keeps its old value, so callers that read it must look at the type
  // first.
  if (fattr->isDevice()) stbuf->st_rdev = makedev(fattr->major, fattr->minor);
  stbuf->st_mode = fattr->mode | TypeBits(*fattr);
}

int fuseConvertToFuseFileAttrs(VexClntFileAttr* fattr, FuseFileAttr* attr) {
  attr->hasAce = fattr->hasAce;
  attr->chunkSize = static_cast<int64_t>(fattr->chunkSize);
  attr->compressorType = fattr->compressorType;
  attr->canCompress = fattr->canCompress;
  // The fields outside the stat record are set before this, so they are valid even if it returns
  // ENOENT.
  return fuseCreateStatFileInfo(fattr, &attr->stbuf);
}

// Fields that the mask leaves out keep their values. The mask itself isn't stored in `fattr`; that
// is left to the caller.
void fuseConvertToVexClntAttrs(FuseFileAttr* attr, int mask, VexClntFileAttr* fattr) {
  const struct stat& st = attr->stbuf;
  if (mask & UserBit) fattr->uid = st.st_uid;
  if (mask & GroupBit) fattr->gid = st.st_gid;
  if (mask & MtimeBit) fattr->mtime = MsOf(st.st_mtim);
  if (mask & AtimeBit) fattr->atime = MsOf(st.st_atim);
  if (mask & ModeBit) fattr->mode = st.st_mode;
  if (mask & CompressBit) fattr->canCompress = attr->canCompress;
  if (mask & ChunkSizeBit) fattr->chunkSize = static_cast<uint64_t>(attr->chunkSize);
  if (mask & TruncateBit) fattr->fileSize = static_cast<uint64_t>(st.st_size);
  if (mask & CompressorTypeBit) fattr->compressorType = static_cast<uint8_t>(attr->compressorType);
}

int fillFileInfo(VexClient*, const char* name, VexClntFileAttr* fattr, struct stat* statBuf,
                 char** fileName, uint64_t** offsets) {
  fuseCreateStatFileInfo(fattr, statBuf);
  const std::string_view component = LastComponent(name);
  // A reference to the caller's cursor, so each write below moves it on. For "dir/abc" it writes
  // 3, "abc" and a zero and moves by 5; the buffer needs room for up to 257 bytes.
  char*& to = *fileName;
  *to++ = static_cast<char>(component.size());
  to = std::copy(component.begin(), component.end(), to);
  *to++ = '\0';
  *(*offsets)++ = fattr->offset;
  return 0;
}

int fillFileInfoEntries(const char* name, VexClntFileAttr* fattr, ReadDirEntry* entry) {
  // Unlike fillFileInfo, stops at an id that isn't a file's, before the name, length and offset
  // are written.
  if (const int err = fuseCreateStatFileInfo(fattr, &entry->stbuf)) return err;
  const std::string_view component = LastComponent(name);
  *std::copy(component.begin(), component.end(), entry->filename) = '\0';
  entry->namelen = static_cast<int>(component.size());
  entry->offset = fattr->offset;
  return 0;
}

int posix2vexa_access(int mask, bool isDirectory) {
  int bits = 0;
  if (mask & R_OK) bits |= AccessRead;
  if (mask & W_OK) bits |= AccessModify;
  // The same POSIX bit means searching a directory but running a file.
  if (mask & X_OK) bits |= isDirectory ? AccessLookup : AccessExecute;
  return bits;
}

int vexa2posix_access(int allowed, bool isDirectory) {
  int mask = 0;
  if (allowed & AccessRead) mask |= R_OK;
  if (allowed & AccessModify) mask |= W_OK;
  // Not the exact reverse of posix2vexa_access: for a directory either right is enough for X_OK,
  // while that function asks only for AccessLookup.
  if (allowed & (isDirectory ? AccessExecute | AccessLookup : AccessExecute)) mask |= X_OK;
  return mask;
}

int fuseGetVexaAccessBits(int flags) {
  constexpr int kOpenForExecution = 0x20;
  int bits = 0;
  // The access mode is a number and not a set of bits, with O_RDONLY being 0, so each right is
  // found by excluding the opposite mode. O_RDWR is neither and gets both.
  if ((flags & O_ACCMODE) != O_WRONLY) bits |= AccessRead;
  if ((flags & O_ACCMODE) != O_RDONLY) bits |= AccessModify;
  if (flags & kOpenForExecution) bits |= AccessExecute;
  return bits;
}

}  // extern "C"

}  // namespace vexa::fs
