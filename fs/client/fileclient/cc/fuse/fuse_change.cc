// Creates and changes names, and changes attributes, for a mount.

#include <cerrno>
#include <cstring>
#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/setattr.h"

namespace vexa::fs {

namespace {

// ---- New names -------------------------------------------------------------------------------

struct MkdirCall : FuseTwin<MkdirCall> {
  static constexpr char kName[] = "mkdirll";
  static constexpr int kFailure = 1;
  MkdirOp op;
  FuseFid* child = nullptr;
  FuseFileAttr* attr = nullptr;

  // Checks and copies the arguments; a nonzero return is an errno. The child id and the attributes
  // are both required here, unlike in SymlinkCall, because Made writes to them without a test.
  int Set(const FuseFid* dir, const char* name, int mask, int mode, bool compress,
          FuseFid* childFid, FuseFileAttr* out) {
    if (!dir || !name || !childFid || !out) return EINVAL;
    home = op.parent = FidOf(*dir);
    op.name = name;
    // SetSubject keeps the c_str() of op.name for the traces, so it has to follow the assignment,
    // and op.name must not change afterwards.
    SetSubject(op.parent, op.name);
    op.attr.mask = static_cast<uint32_t>(mask);
    op.attr.mode = static_cast<uint32_t>(mode);
    op.attr.canCompress = compress;
    op.attr.chunkSize = CoreSite().chunkSize();
    // A site chunk size of 0 leaves the bit out of the mask, so the request then doesn't claim to
    // set one.
    if (op.attr.chunkSize) op.attr.mask |= ChunkSizeBit;
    child = childFid;
    attr = out;
    return 0;
  }
  void Run(int) { Do<&MkdirCall::Made>(&op); }
  // Converts the attributes first, so that the child id is written only if they were usable. The
  // conversion gives ENOENT for an id that can't be a file's.
  void Made(int err) {
    if (!err) err = fuseConvertToFuseFileAttrs(&op.attr, attr);
    if (!err) *child = FuseFidOf(op.child);
    Finish(err);
  }
};

// Makes a symbolic link. The target is kept as text and isn't looked up here. Both outputs are
// optional: Made skips whichever pointer is null.
struct SymlinkCall : FuseTwin<SymlinkCall> {
  static constexpr char kName[] = "symlinkll";
  static constexpr int kRefusal = -1;
  SymlinkWA link;
  FuseFid* child = nullptr;
  FuseFileAttr* attr = nullptr;

  int Set(const char* target, const FuseFid* dir, const char* name, FuseFid* childFid,
          FuseFileAttr* out) {
    if (!dir || !target || !*target || !name || !*name) return EINVAL;
    home = link.op.parent = FidOf(*dir);
    link.op.name = name;
    link.op.target = target;
    SetSubject(link.op.parent, link.op.name);
    child = childFid;
    attr = out;
    return 0;
  }
  void Run(int) { Do<&SymlinkCall::Made>(&link); }
  void Made(int err) {
    if (!err && attr) err = fuseConvertToFuseFileAttrs(&link.op.attr, attr);
    if (!err && child) *child = FuseFidOf(link.op.child);
    Finish(err);
  }
};

// Gives an existing file another name. The call's home is the file itself, while its subject is
// the new entry, so traces name the directory and the entry that were asked for.
struct LinkCall : FuseTwin<LinkCall> {
  static constexpr char kName[] = "linkll";
  HardLinkWA link;
  FuseFileAttr* attr = nullptr;

  int Set(const FuseFid* file, const FuseFid* dir, const char* name, FuseFileAttr* out) {
    if (!file || !dir || !name) return EINVAL;
    // A hard link has to stay in the container of its file. A file in container 2049 and a
    // directory in 2050, for example, end here with EXDEV, without a request.
    if (file->cid != dir->cid) return EXDEV;
    home = link.op.source = FidOf(*file);
    link.op.parent = FidOf(*dir);
    link.op.name = name;
    SetSubject(link.op.parent, link.op.name);
    attr = out;
    return 0;
  }
  void Run(int) { Do<&LinkCall::Made>(&link); }
  void Made(int err) {
    const HardLinkOp& op = link.op;
    // The link exists once the operation succeeds, so the name is recorded before the attributes
    // are converted, and a failing conversion doesn't lose the record. A later rename onto this
    // name finds the file through it.
    if (!err) client().names().shownFiles().Put(op.parent, op.name, op.source);
    if (!err && attr) err = TellWithOpenSize(client(), &link.op.attr, attr);
    Finish(err);
  }
};

// Reads a link in up to two steps. The first asks for the target; if that gives EINVAL, the second
// reads the attributes to see whether the file is a table, for which a target is made up.
struct ReadlinkCall : FuseTwin<ReadlinkCall> {
  static constexpr char kName[] = "readlinkll";
  // The kernel would cut longer targets, which would then lead elsewhere.
  static constexpr size_t kMaxTarget = 4095;
  // Receives a string from strdup, which the caller owns and must free. It is written only in
  // Tell, so an earlier failure leaves it as it was.
  const char** target = nullptr;
  ReadlinkWA link;
  GetAttrWA attrs;

  int Set(const FuseFid* f, const char** out) {
    if (!f || !out) return EINVAL;
    home = link.fid = attrs.fid = FidOf(*f);
    target = out;
    return 0;
  }
  void Run(int) { Do<&ReadlinkCall::Read>(&link); }
  void Read(int err) {
    if (err == EINVAL) return Do<&ReadlinkCall::AttrsRead>(&attrs);
    if (err) return Finish(err);
    Tell();
  }
  // Tables look like links to the kernel.
  void AttrsRead(int err) {
    // Anything but a table ends with EINVAL, as reading a non-link does. If the attributes can't
    // be read, the two forms differ: for EIO the waiting form reports EINVAL and the asynchronous
    // one EIO.
    if (err || !attrs.attr.isKvstore()) return Finish(err && !waits() ? err : EINVAL);
    // The made-up text goes through Tell like a real target, so the length limit and the copy
    // apply to it too.
    link.target = "vexa::table::" + home.ToString();
    Tell();
  }
  void Tell() {
    // A target of 4095 bytes passes; one of 4096 gives ENAMETOOLONG.
    if (link.target.size() > kMaxTarget) return Finish(ENAMETOOLONG);
    *target = strdup(link.target.c_str());
    Finish(*target ? 0 : ENOMEM);
  }
};

// ---- Changed names ---------------------------------------------------------------------------

struct RenameCall : FuseTwin<RenameCall> {
  static constexpr char kName[] = "renameLL";
  RenameWA rename;

  int Set(const FuseFid* srcDir, const char* srcName, const FuseFid* dstDir, const char* dstName) {
    if (!srcDir || !srcName || !dstDir) return EINVAL;
    RenameOp& op = rename.op;
    home = op.srcParent = FidOf(*srcDir);
    op.dstParent = FidOf(*dstDir);
    op.srcName = srcName;
    // Without a new name the entry keeps its own: moving "a" with a null dstName asks for "a" in
    // the other directory.
    op.dstName = dstName ? dstName : srcName;
    // Pointers into both names are kept, so both must be final by now. Having a new name in the
    // subject makes TraceEnd report the old and the new one.
    SetSubject(op.srcParent, op.srcName, &op.dstName);
    op.askSource = !waits();
    return 0;
  }
  void Run(int) {
    // One of the directories may have been removed while it was open.
    const RenameOp& op = rename.op;
    InodeTab& itab = client().itab();
    if (itab.IsMarkedForDelete(op.srcParent) || itab.IsMarkedForDelete(op.dstParent)) {
      return Finish(ENOENT);
    }
    // If no file is known under the new name, the rename goes out at once. Otherwise it first
    // waits for a turn on the file it replaces, as a removal, since it takes that file's name
    // away.
    if (!client().names().shownFiles().Find(op.dstParent, op.dstName, &rename.replaced)) {
      return Do<&RenameCall::Renamed>(&rename);
    }
    InTurn<&RenameCall::Replace>(rename.replaced, FileTurn::kRemove);
  }
  void Replace(int) {
    // Asked only when the turn has come, as the state of the replaced file may change while the
    // call waits. The answer must be in the operation before it starts.
    rename.keepsReplaced = client().itab().MustHide(rename.replaced);
    Do<&RenameCall::Renamed>(&rename);
  }
  // Both paths that send the rename end here. The entry moves in shownFiles only after success, so
  // a failed rename leaves the old name with its file.
  void Renamed(int err) {
    if (!err) {
      const RenameOp& op = rename.op;
      client().names().shownFiles().Move(op.srcParent, op.srcName, op.dstParent, op.dstName);
    }
    Finish(err);
  }
};

// ---- Attributes ------------------------------------------------------------------------------

struct SetAttrCall : FuseTwin<SetAttrCall> {
  static constexpr char kName[] = "setattrll";
  static constexpr int kFailure = 1;
  SetAttrOp op;
  // Runs the change instead of `op` when it has to follow the file's writes.
  ChangeFileWA inOrder;
  // The answer for an empty mask, and also where a change run by `inOrder` leaves the new
  // attributes.
  GetAttrWA present;
  FuseFileAttr* after = nullptr;

  int Set(const FuseFid* fid, int mask, FuseFileAttr* attr, short replication, FuseFileAttr* out,
          bool checkOwner) {
    if (!fid || !attr) return EINVAL;
    home = op.fid = present.fid = FidOf(*fid);
    // Fills in only the fields that the mask selects and leaves the mask of op.attr alone, so that
    // is set separately below.
    fuseConvertToVexClntAttrs(attr, mask, &op.attr);
    op.attr.mask = static_cast<uint32_t>(mask);
    op.attr.replication = replication;
    op.checkOwner = checkOwner;
    after = out;
    return 0;
  }
  void Run(int) {
    // An empty mask changes nothing, so the call becomes a plain read of the attributes.
    if (op.attr.mask == 0) return Do<&SetAttrCall::Read>(&present);
    // The change must take its place in the order of the file's writes, and servers may not know
    // the times of the last reads and writes yet.
    const InodeRef inode = client().itab().Lookup(op.fid);
    // Truncation takes a turn even without an inode in the table. Other changes need one, and then
    // either set the access time or meet writes. A new mode for a file without an inode thus goes
    // out directly.
    const bool setsAtime = op.attr.mask & (AtimeBit | ServerAtimeBit);
    const bool takesTurn =
        op.attr.mask & TruncateBit || (inode && (setsAtime || inode->writesIfAny()));
    if (!takesTurn) return Do<&SetAttrCall::Changed>(&op);
    inOrder.file = op.fid;
    // Runs later and uses the work area through `this`. It leaves its result in present.attr,
    // which is why Read and not Changed takes the answer.
    inOrder.change = [this] {
      return SetAttr(client(), op.fid, op.attr, op.checkOwner, /*flush=*/true, &present.attr);
    };
    Do<&SetAttrCall::Read>(&inOrder);
  }
  void Changed(int err) { Tell(err, &op.attr); }
  void Read(int err) {
    // The conversion to a stat record checks the id, so it is set here whichever way the other
    // attributes were obtained.
    present.attr.fid = op.fid;
    Tell(err, &present.attr);
  }
  void Tell(int err, VexClntFileAttr* attr) {
    // Without a place for the new attributes, success is reported as it is. With one, a failing
    // conversion becomes the error of the call.
    Finish(err || !after ? err : TellWithOpenSize(client(), attr, after));
  }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

int mkdir_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode, bool compress,
             FuseFid* childFid, FuseFileAttr* attr) {
  // Callers of this form see just -1 for a failure, whatever its number.
  return MkdirCall::Wait(fs, pFid, name, mask, mode, compress, childFid, attr) ? -1 : 0;
}

void mkdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, int mask, int mode, bool compress,
                    FuseFid* childFid, FuseFileAttr* attr, void* creds, CallbackFunc* cb,
                    void* cbArg, void*) {
  MkdirCall::CallBack(fs, {creds, cb, cbArg}, pFid, name, mask, mode, compress, childFid, attr);
}

int symlink_ll(hdfsFS fs, const char* target, FuseFid* parentFid, const char* linkname, int,
               FuseFid* childFid, FuseFileAttr* attr) {
  // Unlike mkdir_ll, passes on the number from Wait. The unnamed int is ignored.
  return SymlinkCall::Wait(fs, target, parentFid, linkname, childFid, attr);
}

void symlink_async_ll(hdfsFS fs, const char* target, FuseFid* parentFid, const char* linkname, int,
                      FuseFid* childFid, FuseFileAttr* attr, void* creds, CallbackFunc* cb,
                      void* cbArg, void*) {
  SymlinkCall::CallBack(fs, {creds, cb, cbArg}, target, parentFid, linkname, childFid, attr);
}

int link_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* linkname,
            FuseFileAttr* attr) {
  return LinkCall::Wait(fs, sFuseFid, tFuseFid, linkname, attr) ? -1 : 0;
}

void link_async_ll(hdfsFS fs, FuseFid* sFuseFid, FuseFid* tFuseFid, const char* linkname,
                   FuseFileAttr* attr, void* creds, CallbackFunc* cb, void* cbArg, void*) {
  LinkCall::CallBack(fs, {creds, cb, cbArg}, sFuseFid, tFuseFid, linkname, attr);
}

const char* readlink_ll(hdfsFS fs, FuseFid* f) {
  const char* target = nullptr;
  // The result is dropped: after a failure `target` is still null, and that is all the return
  // value tells. A string that is returned belongs to the caller, who must free it.
  ReadlinkCall::Wait(fs, f, &target);
  return target;
}

void readlink_async_ll(hdfsFS fs, FuseFid* f, const char** target, void* creds, CallbackFunc* cb,
                       void* cbArg, void*) {
  ReadlinkCall::CallBack(fs, {creds, cb, cbArg}, f, target);
}

int rename_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
              const char* dstName) {
  return RenameCall::Wait(fs, srcPFid, srcName, dstPFid, dstName);
}

void rename_async_ll(hdfsFS fs, FuseFid* srcPFid, const char* srcName, FuseFid* dstPFid,
                     const char* dstName, void* creds, CallbackFunc* cb, void* cbArg, void*) {
  RenameCall::CallBack(fs, {creds, cb, cbArg}, srcPFid, srcName, dstPFid, dstName);
}

int setattr_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr, short replication,
               FuseFileAttr* outAttr, bool perm) {
  // Set refuses a null inAttr even with an empty mask, while outAttr may be null in this form.
  return SetAttrCall::Wait(fs, fuseFid, mask, inAttr, replication, outAttr, perm) ? -1 : 0;
}

void setattr_async_ll(hdfsFS fs, FuseFid* fuseFid, int mask, FuseFileAttr* inAttr,
                      short replication, FuseFileAttr* outAttr, bool perm, void* creds,
                      CallbackFunc* cb, void* cbArg, void*) {
  // A mount that changes attributes must give the new ones to the kernel.
  FuseFileAttr* const in = outAttr ? inAttr : nullptr;
  // Without outAttr, `in` is null too, and Set answers EINVAL before anything is changed.
  SetAttrCall::CallBack(fs, {creds, cb, cbArg}, fuseFid, mask, in, replication, outAttr, perm);
}
