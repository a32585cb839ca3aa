/*
 * Carries out changes of names as chains of steps: Run starts the first operation, Do names the
 * method that receives its error, and Complete ends the chain. The operations are members, so
 * later steps can read what earlier ones found. Links and renames ask mayBeDone whether an earlier
 * try may have worked though its answer was lost, and then look at the server's state to decide.
 * MakeHiddenWA and RenameWA get a place for hidden names from GetPhantomFilesDirFidWA, make do
 * with the file's own directory if that fails, and tell the inode table where the name is.
 * RmdirsWA leaves decisions to TreeRemoval.
 */
#include "fs/client/fileclient/cc/names/changes.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// ---- Directories

void MkDirWA::Run(int) {
  trailPath.clear();
  Do<&MkDirWA::Made>(&op);
}

void MkDirWA::Made(int err) {
  // On EEXIST, MkdirOp::Finish has put the attributes of what has the name into op.attr. Links are
  // followed, as they may lead to a directory; other things, even a directory, end as EEXIST.
  if (err == EEXIST && op.attr.isVolLink()) {
    volume_.link = VolumeLinkOf(op.attr, op.parent);
    return Do<&MkDirWA::VolumeFound>(&volume_);
  }
  if (err == EEXIST && op.attr.isSymboliclink()) {
    link_.path = op.name;
    link_.options = {.startFid = &op.parent, .needAttrs = true};
    return Do<&MkDirWA::LinkFollowed>(&link_);
  }
  Complete(err);
}

void MkDirWA::VolumeFound(int err) {
  // op.attr still describes the link. EnterOrMake sees by this that the name isn't a directory
  // itself.
  if (!err) op.child = volume_.fid;
  Complete(err);
}

void MkDirWA::LinkFollowed(int err) {
  // Taken over even after an error, as the caller needs it for ErrOtherCluster.
  trailPath = std::move(link_.result.trailPath);
  if (!err && !link_.result.attr.isDirectory()) err = EEXIST;
  if (!err) op.child = link_.result.fid;
  Complete(err);
}

// ---- Links

// Looks up what has the name that the request wanted to create.
template <typename Op>
static void LookFor(const Op& op, LookupFidWA* lookup) {
  // Skips the cache, which may not know a link that was just made, and doesn't follow the last
  // name, as the link itself is to be compared. The options point to op.parent, so `op` has to
  // outlive the lookup.
  lookup->path = op.name;
  lookup->options = {
      .startFid = &op.parent, .resolveLast = false, .needAttrs = true, .skipCache = true};
}

void SymlinkWA::Run(int) { Do<&SymlinkWA::Made>(&op); }

void SymlinkWA::Made(int err) {
  if (err != EEXIST || !op.mayBeDone()) return Complete(err);
  LookFor(op, &lookup_);
  Do<&SymlinkWA::Found>(&lookup_);
}

void SymlinkWA::Found(int err) {
  // If the lookup fails, nothing proves that the link is ours, and the server's EEXIST stands.
  if (err || !lookup_.result.attr.isSymboliclink()) return Complete(EEXIST);
  present_.fid = lookup_.result.fid;
  Do<&SymlinkWA::Read>(&present_);
}

void SymlinkWA::Read(int err) {
  // A link to the same target counts as the one that the lost try made. Had someone else made it,
  // the caller would still have what he wanted.
  if (err || present_.target != op.target) return Complete(EEXIST);
  op.child = lookup_.result.fid;
  op.attr = std::move(lookup_.result.attr);
  Complete(0);
}

void HardLinkWA::Run(int) { Do<&HardLinkWA::Made>(&op); }

void HardLinkWA::Made(int err) {
  if (err != EEXIST || !op.mayBeDone()) return Complete(err);
  LookFor(op, &lookup_);
  Do<&HardLinkWA::Found>(&lookup_);
}

void HardLinkWA::Found(int err) {
  if (err || lookup_.result.fid != op.source) return Complete(EEXIST);
  op.attr = std::move(lookup_.result.attr);
  Complete(0);
}

// ---- Files that are removed while they are open

void GetPhantomFilesDirFidWA::Run(int) {
  if (!g_clientSettings.usePhantomFilesDir) return Complete(EOPNOTSUPP);
  if (const int err = client().GetCallerUid(&uid_)) return Complete(err);
  std::string_view rest;
  int links;
  LookupCache& known = client().names().phantomDirs();
  // A hit skips the checks in Entered; this is sound because only a directory that passed them is
  // inserted.
  if (known.LookupPath(KnownIn(), std::to_string(uid_), &dir, &rest, &links, uid_)) {
    return Complete(0);
  }
  DoWaiting<&GetPhantomFilesDirFidWA::RootFound>(
      [this] { return GetVolumeRoot(client(), anyOfVolume.cid, &dir); });
}

void GetPhantomFilesDirFidWA::RootFound(int err) {
  if (err) return Complete(err);
  // `dir` is the volume's root now. The sticky bit in 01777 lets users add entries but not remove
  // those of others.
  Enter(kPhantomFilesDir, 01777);
}

// Goes one level down from `dir`. Runs first for the shared directory and then for the user's own
// one in it, whose name is his id: 1000 gives "1000".
void GetPhantomFilesDirFidWA::Enter(std::string name, uint32_t mode) {
  // Must precede the move of `name` below. startFid points to mkdir_.parent, which gets its value
  // before the lookup runs.
  lookup_.path = name;
  lookup_.options = {.startFid = &mkdir_.parent,
                     .resolveLast = false,
                     .needAttrs = true,
                     .skipCache = true,
                     .staysInVolume = true};
  mkdir_.parent = dir;
  mkdir_.name = std::move(name);
  mkdir_.attr = {};
  mkdir_.attr.mode = mode;
  hadExpressions_ = false;
  Do<&GetPhantomFilesDirFidWA::Found>(&lookup_);
}

void GetPhantomFilesDirFidWA::Found(int err) {
  if (err != ENOENT) return Entered(err);
  Do<&GetPhantomFilesDirFidWA::Made>(&mkdir_);
}

void GetPhantomFilesDirFidWA::Made(int err) {
  // Also reached with 0 after access expressions were removed, to look at the directory again.
  if (err && err != EEXIST) return Complete(err);
  // Another client may have been faster.
  Do<&GetPhantomFilesDirFidWA::Entered>(&lookup_);
}

void GetPhantomFilesDirFidWA::Entered(int err) {
  if (err) return Complete(err);
  dir = lookup_.result.fid;
  if (mkdir_.name == kPhantomFilesDir) return Enter(std::to_string(uid_), 0700);
  const VexClntFileAttr& attr = lookup_.result.attr;
  const bool isOwn = attr.isDirectory() && attr.uid == uid_ && (attr.mode & 0777) == 0700;
  // The exchange allows one attempt. If the expressions are still there at the next look, the
  // result is EPERM instead of an endless loop.
  if (isOwn && attr.hasAce && !std::exchange(hadExpressions_, true)) {
    // New directories inherit them.
    return DoWaiting<&GetPhantomFilesDirFidWA::Made>([this] {
      RemoveXAttr(client(), dir, "ace");
      return 0;  // the next look tells
    });
  }
  if (!isOwn || attr.hasAce) return Complete(EPERM);
  client().names().phantomDirs().Insert(KnownIn(), mkdir_.name, dir, NO_LNK, false, uid_,
                                        attr.asOfNs);
  Complete(0);
}

void MakeHiddenWA::Run(int) {
  if (name.empty()) return Complete(EINVAL);
  phantomDir_.anyOfVolume = child;
  Do<&MakeHiddenWA::DirFound>(&phantomDir_);
}

// Called again with an error when the directory for hidden files turns out to be unusable; then
// the hidden name goes beside the old one. Since dstParent equals `parent` from then on, this
// happens at most once.
void MakeHiddenWA::DirFound(int err) {
  rename_.srcParent = parent;
  rename_.srcName = name;
  rename_.dstParent = err ? parent : phantomDir_.dir;
  rename_.dstName = HiddenName(name, child);
  rename_.askSource = !waits();
  Do<&MakeHiddenWA::Renamed>(&rename_);
}

void MakeHiddenWA::Renamed(int err) {
  // The directory for hidden files may be gone or closed by now, or lie in another volume.
  if (err && err != ENOENT && rename_.dstParent != parent) return DirFound(err);
  if (err && err != ENOENT) return Hidden(err);
  // Another file may have been put in its place just before. Or the name is gone, because an
  // earlier try has renamed it and its answer was lost.
  wasRenamed_ = !err;
  lookup_.path = rename_.dstName;
  lookup_.options = {.startFid = &rename_.dstParent, .resolveLast = false, .skipCache = true};
  Do<&MakeHiddenWA::FoundHidden>(&lookup_);
}

void MakeHiddenWA::FoundHidden(int err) {
  const bool isChild = !err && lookup_.result.fid == child;
  if (!isChild && !wasRenamed_) {
    // Or it's the directory that is gone.
    return rename_.dstParent == parent ? Hidden(ENOENT) : DirFound(ENOENT);
  }
  // The rename worked, or the lookup found `child`. If the lookup failed after a rename that
  // worked, `child` is the best guess.
  hidden_ = err ? child : lookup_.result.fid;
  Hidden(0);
}

void MakeHiddenWA::Hidden(int err) {
  if (err) {
    TRACE_FAILURE(Client, err, "MakeHidden: Rename failed for %s in fid %u.%u.%u, err %d",
                  name.c_str(), parent.cid, parent.cinum, parent.uniq, err);
    return Complete(err);
  }
  // A file that isn't open here is removed at once.
  client().itab().SetHiddenName({hidden_, rename_.dstParent, rename_.dstName, user()});
  Complete(0);
}

void RenameWA::Run(int) {
  if (!keepsReplaced) return Do<&RenameWA::Renamed>(&op);
  // The order keeps the file reachable: first a second, hidden name, then the rename that takes
  // its own one.
  link_.source = replaced;
  link_.parent = op.dstParent;
  link_.name = HiddenName(op.dstName, replaced);
  Do<&RenameWA::Linked>(&link_);
}

void RenameWA::Linked(int err) {
  // If the file can't be kept, it is lost. EEXIST: an earlier try has made the link.
  if (err && err != EEXIST) {
    TRACE_FAILURE(Client, err, "Link failed for %s in fid %u.%u.%u, err %d", link_.name.c_str(),
                  link_.parent.cid, link_.parent.cinum, link_.parent.uniq, err);
    // From here on, an empty name means that there is no hidden link to keep or undo.
    link_.name.clear();
  }
  Do<&RenameWA::Renamed>(&op);
}

void RenameWA::Renamed(int err) {
  result_ = err;
  // When an answer was lost, the second try doesn't find the name any more.
  const bool mayHaveWorked = err == ENOENT && op.mayBeDone();
  // A server may refuse a rename after it was done. Then the hidden link is the file's last name.
  const bool mayHaveReplaced = err && !op.mayBeDone() && !link_.name.empty();
  // Success needs no lookup. Nor does an error other than ENOENT after a lost answer get one: the
  // hidden link, if there is one, is then kept as if the file had been replaced.
  if (!mayHaveWorked && !mayHaveReplaced) return KeepOrUndo(true);
  lookup_.path = op.dstName;
  lookup_.options = {.startFid = &op.dstParent, .resolveLast = false, .skipCache = true};
  Do<&RenameWA::FoundTarget>(&lookup_);
}

void RenameWA::FoundTarget(int err) {
  // A failed lookup counts as replaced, because removing the hidden link could take the file's
  // last name. It doesn't turn the error into success, though: for that, the new name must be seen
  // to lead to another file.
  const bool isReplaced = err || lookup_.result.fid != replaced;
  if (!err && isReplaced && op.mayBeDone()) result_ = 0;
  KeepOrUndo(isReplaced);
}

void RenameWA::KeepOrUndo(bool mayBeReplaced) {
  if (link_.name.empty()) return Complete(result_);
  // The file still has its own name, so the hidden one is superfluous.
  if (!mayBeReplaced) {
    undo_.parent = link_.parent;
    undo_.name = link_.name;
    return Do<&RenameWA::Undone>(&undo_);
  }
  // This may be the only name that the file has left.
  phantomDir_.anyOfVolume = replaced;
  Do<&RenameWA::DirFound>(&phantomDir_);
}

// A failure to remove the link doesn't matter to the caller, who asked for the rename.
void RenameWA::Undone(int) { Complete(result_); }

void RenameWA::DirFound(int err) {
  if (err) return Hidden(link_.parent);
  move_.srcParent = link_.parent;
  move_.srcName = move_.dstName = link_.name;
  move_.dstParent = phantomDir_.dir;
  move_.askSource = !waits();
  Do<&RenameWA::Moved>(&move_);
}

void RenameWA::Moved(int err) {
  // After other errors the link is taken to be where it was made.
  if (err != ENOENT) return Hidden(err ? link_.parent : phantomDir_.dir);
  // Perhaps an earlier try has moved it, and its answer was lost.
  lookup_.path = link_.name;
  lookup_.options = {.startFid = &phantomDir_.dir, .resolveLast = false, .skipCache = true};
  Do<&RenameWA::FoundMoved>(&lookup_);
}

void RenameWA::FoundMoved(int err) {
  const bool isThere = !err && lookup_.result.fid == replaced;
  Hidden(isThere ? phantomDir_.dir : link_.parent);
}

// `dir` is where the hidden name is now. The caller gets the result of the rename, whatever became
// of moving the link.
void RenameWA::Hidden(const Fid& dir) {
  client().itab().SetHiddenName({replaced, dir, link_.name, user()});
  Complete(result_);
}

// ---- Trees

void RmdirsWA::Run(int) {
  removal_.emplace(parent, name, keepGoing);
  GoOn();
}

// need() names the next step, and Answered or Found hands its outcome back and returns here, until
// nothing is needed. Errors don't end the chain by themselves: removal_ takes them and decides.
void RmdirsWA::GoOn() {
  switch (removal_->need()) {
    case TreeRemoval::Need::kRequest:
      return Do<&RmdirsWA::Answered>(removal_->request());
    case TreeRemoval::Need::kEntry:
      lookup_.start = removal_->entry().directory;
      lookup_.path = removal_->entry().name;
      return Do<&RmdirsWA::Found>(&lookup_);
    case TreeRemoval::Need::kNothing:
      return Complete(removal_->result());
  }
}

void RmdirsWA::Answered(int err) {
  removal_->TakeAnswer(err);
  GoOn();
}

void RmdirsWA::Found(int err) {
  removal_->TakeEntry(err, lookup_.result);
  GoOn();
}

}  // namespace vexa::fs
