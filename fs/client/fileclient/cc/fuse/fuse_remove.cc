// Removes names for a mount.

#include <cerrno>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

namespace {

// One removal. If the child is known, its attributes are read first, and they decide between a
// directory, a whole tree and a file. A file waits for its turn and is then unlinked or hidden.
// The ways that reach a removal end in Gone, which drops what is cached about the parent.
struct RemoveCall : FuseTwin<RemoveCall> {
  static constexpr char kName[] = "removell";
  static constexpr int kRefusal = -1;
  std::string name;
  bool isKnown = false;  // `child` is what the name leads to
  Fid child;
  bool recursive = false;
  bool sparesTables = false;
  GetAttrWA attrs;
  RemoveOp remove;
  RmdirsWA tree;
  MakeHiddenWA hide;

  int Set(const FuseFid* dir, const char* entry, const FuseFid* childFid, bool withAll,
          bool needToCheckKvstoreTable) {
    if (!dir || !entry || !*entry) return EINVAL;
    home = FidOf(*dir);
    // A copy, because an asynchronous call may go on after the caller's string is gone.
    name = entry;
    SetSubject(home, name);
    isKnown = childFid != nullptr;
    if (childFid) child = FidOf(*childFid);
    recursive = withAll;
    sparesTables = needToCheckKvstoreTable;
    return 0;
  }

  void Run(int) {
    // Without the child's ID there are no attributes to go by, so the name is removed as that of a
    // file.
    if (!isKnown) return Unlink(/*isDirectory=*/false);
    attrs.fid = child;
    Do<&RemoveCall::AttrsRead>(&attrs);
  }

  void AttrsRead(int err) {
    if (err) return Finish(err);
    const VexClntFileAttr& attr = attrs.attr;
    // Checked before anything is changed, so a refused table is left whole.
    if (sparesTables && attr.fileType == FTKvstore && attr.filesubType == FSTKvTable) {
      return Finish(EPERM, -1);
    }
    if (attr.isDirectory()) {
      if (!recursive) return Unlink(/*isDirectory=*/true);
      tree.parent = home;
      tree.name = name;
      return Do<&RemoveCall::DirectoryGone>(&tree);
    }
    // Whether the file must be hidden is asked in RemoveFile, not here, as the answer could change
    // while this call waits for its turn.
    InTurn<&RemoveCall::RemoveFile>(child, FileTurn::kRemove);
  }

  void RemoveFile(int) {
    if (!client().itab().MustHide(child)) return Unlink(/*isDirectory=*/false);
    hide.parent = home;
    hide.name = name;
    hide.child = child;
    // Goes to Gone and not to FileGone: the file lives on under its hidden name, so it isn't
    // invalidated.
    Do<&RemoveCall::Gone>(&hide);
  }

  void Unlink(bool isDirectory) {
    remove.parent = home;
    remove.name = name;
    remove.isDirectory = isDirectory;
    remove.isKnown = isKnown;
    if (isDirectory) {
      Do<&RemoveCall::DirectoryGone>(&remove);
    } else {
      Do<&RemoveCall::FileGone>(&remove);
    }
  }

  // From now on, nothing can be moved into or out of the directory. A volume outlives its links.
  void DirectoryGone(int err) {
    // If the child is the root of its own volume, only a link to that volume was removed. Marking
    // the root would affect those who reach it by another way.
    if (!err && child != VexClient::VolumeRootFid(child.cid)) {
      client().itab().MarkDelete(child);
      // ReaddirCall looks here and answers later listings of this directory as empty.
      if (isKnown) client().names().removedDirs().Put(child, attrs.attr);
    }
    Gone(err);
  }
  void FileGone(int err) {
    // Done after an error too, since a request that failed for the caller may still have taken
    // effect.
    if (isKnown) client().itab().Invalidate(child);
    Gone(err);
  }
  void Gone(int err) {
    client().itab().Invalidate(home);
    Finish(err);
  }
};

// The arguments of this thread's last mark_delete. When make_hidden is called, the name may already
// lead to another host's file.
struct Asked {
  Fid dir;
  Fid file;
};
// Connects two calls of the daemon, so make_hidden has to come on the same thread as the
// mark_delete before it.
thread_local Asked t_asked;

// Keeps the data for programs that have the file open, here or through another library of the
// daemon. A file that isn't open here only gets the hidden name.
int Hide(VexClient& client, const Fid& dir, const std::string& name) {
  // Taken out at once, so that these arguments serve one call only, even if it returns early.
  const Asked asked = std::exchange(t_asked, {});
  if (name.empty()) return EINVAL;
  WalkResult found;
  // The name itself is looked up, not what a symbolic link leads to, and not from the cache, which
  // may still know the earlier file.
  const LookupOptions options = {.startFid = &dir, .resolveLast = false, .skipCache = true};
  if (const int err = LookupFid(client, name, options, &found)) return err;
  if (client.itab().MustHide(found.fid)) return MakeHidden(client, dir, name, found.fid);
  // For example, mark_delete named file A, but the name now leads to B. Then B's name is unlinked
  // and gets no hidden one. Without a matching mark_delete for this directory, nothing is
  // concluded.
  const bool isAnother = asked.dir == dir && asked.file != found.fid;
  if (isAnother || client.itab().IsOpen(found.fid)) return fs::Unlink(client, dir, name);
  return Rename(client, dir, name, dir, HiddenName(name, found.fid));
}

// Shared by the calls that take only a directory and a name. The null check must come first, since
// `function` gets the name as a std::string.
int OnName(hdfsFS fs, const FuseFid* dir, const char* name,
           int (*function)(VexClient& client, const Fid& dir, const std::string& name)) {
  VexClient* const client = FuseClient(fs);
  if (!client || !dir || !name) return Fail(EINVAL);
  return Result(function(*client, FidOf(*dir), name));
}

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

int remove_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
              bool needToCheckKvstoreTable) {
  return RemoveCall::Wait(fs, pFid, name, cFid, recursive, needToCheckKvstoreTable);
}

void remove_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseFid* cFid, bool recursive,
                     bool needToCheckKvstoreTable, void* creds, CallbackFunc* cb, void* cbArg,
                     void*) {
  RemoveCall::CallBack(fs, {creds, cb, cbArg}, pFid, name, cFid, recursive,
                       needToCheckKvstoreTable);
}

// Removes nothing. It tells the daemon whether it may delete the file or should hide it, and
// remembers the arguments for Hide.
int mark_delete(hdfsFS fs, FuseFid* cFid, FuseFid* pFid, bool* canDelete) {
  VexClient* const client = FuseClient(fs);
  if (!client || !cFid || !pFid || !canDelete) return Fail(EINVAL);
  // make_hidden marks the file, as nothing may be marked while the name still exists.
  t_asked = {FidOf(*pFid), FidOf(*cFid)};
  *canDelete = !client->itab().MustHide(FidOf(*cFid));
  return 0;
}

int unlink_ll(hdfsFS fs, FuseFid* pFid, const char* name) { return OnName(fs, pFid, name, Unlink); }
int rmdir_ll(hdfsFS fs, FuseFid* pFid, const char* name) { return OnName(fs, pFid, name, Rmdir); }
int make_hidden(hdfsFS fs, FuseFid* pFid, const char* name) { return OnName(fs, pFid, name, Hide); }

// The result comes back as the return value, as from unlink_ll, and the callback isn't called.
int unlink_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds*, CallbackFunc*, void*,
                    void*) {
  return unlink_ll(fs, pFid, name);
}

int rmdir_async_ll(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds*, CallbackFunc*, void*,
                   void*) {
  return rmdir_ll(fs, pFid, name);
}

// Runs on the caller's thread like make_hidden, so it finds the arguments that mark_delete left
// there.
int make_hidden_async(hdfsFS fs, FuseFid* pFid, const char* name, FuseCreds*, CallbackFunc*, void*,
                      void*) {
  return make_hidden(fs, pFid, name);
}
