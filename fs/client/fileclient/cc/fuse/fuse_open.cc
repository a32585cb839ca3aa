// Opening and creating files for a mount: see libhdfs/fuse_files.h.

#include <fcntl.h>
#include <sys/sysmacros.h>

#include <cerrno>
#include <memory>

#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/fuse/fuse_read_pattern.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

namespace {

// Opens and creates files for a mount, as chains of steps in which each one starts the next.
// OpenCall takes its turn on the file, opens it, truncates it if asked and makes the handle last,
// so that a failure on the way leaves the caller with null. CreateCall makes the entry, tells its
// fid and attributes and notes the name in the cache of shown files. As with lookups, the C
// functions enter through Wait or CallBack, and the caller's out-pointers must stay valid until
// Finish.
struct OpenCall : FuseTwin<OpenCall> {
  static constexpr char kName[] = "openll";
  int flags = 0;
  FuseReads::Locks locks;
  hdfsFile* file = nullptr;
  ClientOpenWA open;
  ChangeFileWA inOrder;
  bool checkOwner = false;

  int Set(const FuseFid* fid, int openFlags, const FuseReads::Locks& raLocks, bool checksOwner,
          hdfsFile* out) {
    if (!fid || !out) return EINVAL;
    home = open.fid = FidOf(*fid);
    // A directory or device must not end up behind a stream.
    open.failIfNotRegular = true;
    checkOwner = checksOwner;
    flags = openFlags;
    locks = raLocks;
    file = out;
    *file = nullptr;
    return 0;
  }
  void Run(int) { InTurn<&OpenCall::Open>(open.fid, FileTurn::kOpen); }
  void Open(int) { Do<&OpenCall::Opened>(&open); }
  void Opened(int err) {
    if (err) return Finish(err);
    // Without truncation Cut is called directly, so the handle is made in one place for both ways.
    if (!(flags & O_TRUNC)) return Cut(0);
    // O_RDONLY is 0 and can't be tested as a bit, so the access mode is compared as a whole.
    if ((flags & O_ACCMODE) == O_RDONLY) return Finish(EACCES);
    inOrder.file = open.fid;
    // Runs later and uses this struct through the captured pointer, so the struct must still exist
    // then.
    inOrder.change = [this] {
      VexClntFileAttr empty;
      empty.mask = TruncateBit;
      return SetAttr(client(), open.fid, empty, checkOwner, true, nullptr);
    };
    Do<&OpenCall::Cut>(&inOrder);
  }
  void Cut(int err) {
    if (!err) {
      auto stream =
          std::make_unique<InodePlus>(std::move(open.inode), getFileTypeFromFlags(flags), user());
      *file = NewFuseFile(std::move(stream), flags, locks);
    }
    Finish(err);
  }
};

struct CreateCall : FuseTwin<CreateCall> {
  static constexpr char kName[] = "createll";
  CreateOp op;
  bool mustBeNew = false;
  uint64_t* nameSize = nullptr;
  FuseFid* child = nullptr;
  FuseFileAttr* attr = nullptr;

  // Only dir and name are required. Null for one of the other pointers means that the caller
  // doesn't want, or doesn't give, that value.
  int Set(const FuseFid* dir, const char* name, int flags, mode_t umask, mode_t mode,
          uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid, FuseFileAttr* out) {
    if (!dir || !name) return EINVAL;
    home = op.parent = FidOf(*dir);
    op.name = name;
    SetSubject(op.parent, op.name);
    op.needContainerSize = nameSizeInBytes != nullptr;
    // Needs both a device number and a type other than a regular file: S_IFIFO | 0644 is a device
    // here, a plain 0644 without type bits is not.
    op.isDevice = dev && mode & S_IFMT && !S_ISREG(mode);
    if (op.isDevice) {
      FillDeviceAttrs(&op.attr, dev, mode);
    } else if ((op.attr.chunkSize = CoreSite().chunkSize())) {
      // A configured chunk size of 0 leaves the bit unset, so no size is asked for.
      op.attr.mask = ChunkSizeBit;
    }
    // Mode 0100666 with umask 022 becomes 0644; the type bits are dropped.
    op.attr.mode = mode & ~umask & 07777;
    mustBeNew = flags & O_EXCL || op.isDevice;
    nameSize = nameSizeInBytes;
    child = childFid;
    attr = out;
    return 0;
  }
  void Run(int) { Do<&CreateCall::Made>(&op); }
  void Made(int err) {
    // EEXIST is accepted if the caller didn't ask for a new entry and the existing one is a
    // regular file with an inode.
    if (err && (err != EEXIST || mustBeNew || !op.inode || !op.attr.isRegular())) {
      return Finish(err);
    }
    // Replaces err, so an accepted EEXIST becomes 0 once the attributes are told; without attr it
    // stays and reaches the caller.
    if (attr) err = TellWithOpenSize(client(), &op.attr, attr);
    if (child && (!err || err == EEXIST)) {
      // The fid comes from the attributes if no inode was opened.
      const Fid& made = op.inode ? op.inode->primaryFid() : op.attr.fid;
      *child = FuseFidOf(made);
      client().names().shownFiles().Put(op.parent, op.name, made);
    }
    if (nameSize) *nameSize = op.containerBytes;
    Finish(err);
  }
};

}  // namespace

extern "C" void FillDeviceAttrs(VexClntFileAttr* fattr, dev_t* dev, mode_t mode) {
  // A regular file keeps the attributes it has.
  if (S_ISREG(mode)) return;
  fattr->fileType = FTDevice;
  fattr->chunkSize = 0;
  switch (mode & S_IFMT) {
    case S_IFIFO:
      fattr->filesubType = FSTDevPipe;
      return;
    case S_IFSOCK:
      fattr->filesubType = FSTDevSocket;
      return;
    case S_IFCHR:
    case S_IFBLK:
      fattr->filesubType = S_ISCHR(mode) ? FSTDevChar : FSTDevBlock;
      // Only character and block devices have numbers, so dev isn't read for pipes and sockets.
      // For 8:1 this gives major 8 and minor 1.
      fattr->major = gnu_dev_major(*dev);
      fattr->minor = gnu_dev_minor(*dev);
  }
}

}  // namespace vexa::fs

using namespace vexa::fs;

hdfsFile open_ll(hdfsFS fs, FuseFid* f, int flags, int, void (*ralockcb)(uint64_t),
                 void (*raunlockcb)(uint64_t), FuseAsyncLockCbFunc* ralockacb,
                 FuseAsyncUnlockCbFunc* raunlockacb, uint64_t cbarg, bool skipOwnerPermCheck) {
  FuseReads::Locks locks = {.lock = ralockcb, .unlock = raunlockcb, .arg = cbarg};
  // The asynchronous callbacks replace the plain ones altogether, but only in an NFSv4 client.
  if (ralockacb && g_clientSettings.isNfs4Client) {
    locks = {.asyncLock = ralockacb, .asyncUnlock = raunlockacb, .arg = cbarg};
  }
  // Has to start as null: if Set refuses the arguments, nothing is written to it.
  hdfsFile file = nullptr;
  OpenCall::Wait(fs, f, flags, locks, skipOwnerPermCheck, &file);
  return file;
}

void open_async_ll(hdfsFS fs, FuseFid* f, int flags, int, FuseAsyncLockCbFunc* lockCb,
                   FuseAsyncUnlockCbFunc* unlockCb, uint64_t racbArg, bool skipOwnerPermCheck,
                   hdfsFile* outHFile, void* creds, CallbackFunc* cb, void* cbArg, void*) {
  // The callbacks are taken as they come, without the NFSv4 condition of open_ll.
  const FuseReads::Locks locks = {.asyncLock = lockCb, .asyncUnlock = unlockCb, .arg = racbArg};
  OpenCall::CallBack(fs, {creds, cb, cbArg}, f, flags, locks, skipOwnerPermCheck, outHFile);
}

int create_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask, mode_t mode,
              uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid, FuseFileAttr* attr) {
  return CreateCall::Wait(fs, pFid, name, flags, mask, mode, nameSizeInBytes, dev, childFid, attr);
}

void create_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int flags, mode_t mask,
                     mode_t mode, uint64_t* nameSizeInBytes, dev_t* dev, FuseFid* childFid,
                     FuseFileAttr* attr, void* creds, CallbackFunc* cb, void* cbArg, void*) {
  CreateCall::CallBack(fs, {creds, cb, cbArg}, pFid, name, flags, mask, mode, nameSizeInBytes, dev,
                       childFid, attr);
}
