/*
 * Makes directories, hides files that are still open and removes trees, each as a chain of steps
 * that don't block. Start notes the client and the callback, every request or inner operation
 * names the method that takes its result, and Complete ends the chain. What one step leaves for
 * the next is in members, and requests point to them, so an object must stay in place until its
 * callback. MakeHiddenWA uses GetPhantomFilesDirFidWA for its target, and RmdirsWA lets a
 * TreeRemoval choose each next step.
 */
#include "fs/client/fileclient/cc/async/changes.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/settings.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// ---- Directories

void MkDirWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  // May still hold the rest of a path from an earlier run.
  trailPath.clear();
  Send<&MkDirWA::Made>(&op);
}

// If the name exists as a link, that isn't the end: one that leads to a volume or to a directory
// counts as success, with the target as the child. An existing plain directory stays EEXIST.
void MkDirWA::Made(int err) {
  if (err == EEXIST && op.attr.isVolLink()) {
    volume_.link = VolumeLinkOf(op.attr, op.parent);
    return volume_.Start(client(), Next<&MkDirWA::VolumeFound>(), this);
  }
  if (err == EEXIST && op.attr.isSymboliclink()) {
    link_.path = op.name;
    // The link's name is looked up from the parent, and LinkFollowed needs the attributes to test
    // the target's type.
    link_.options = {.startFid = &op.parent, .needAttrs = true};
    return link_.Start(client(), Next<&MkDirWA::LinkFollowed>(), this);
  }
  Complete(err);
}

void MkDirWA::VolumeFound(int err) {
  if (!err) op.child = volume_.fid;
  Complete(err);
}

void MkDirWA::LinkFollowed(int err) {
  // Handed on with an error, too, as the caller may need the rest of the path to go on elsewhere.
  trailPath = std::move(link_.result.trailPath);
  if (!err && !link_.result.attr.isDirectory()) err = EEXIST;
  if (!err) op.child = link_.result.fid;
  Complete(err);
}

// ---- Files that are removed while they are open

void GetPhantomFilesDirFidWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  if (!g_clientSettings.usePhantomFilesDir) return Complete(EOPNOTSUPP);
  root_ = VexClient::VolumeRootFid(anyOfVolume.cid);
  lookup_.path = kPhantomFilesDir;
  lookup_.options = {.startFid = &root_, .resolveLast = false};
  lookup_.Start(c, Next<&GetPhantomFilesDirFidWA::Found>(), this);
}

void GetPhantomFilesDirFidWA::Found(int err) {
  if (!err) {
    dir = lookup_.result.fid;
    return Complete(0);
  }
  // Any error of the lookup leads here, not just ENOENT; what counts is the result of making the
  // directory.
  mkdir_.parent = root_;
  // Cleared because Made takes an empty child as a sign that the answer didn't name the directory.
  mkdir_.child = {};
  mkdir_.name = kPhantomFilesDir;
  mkdir_.attr = {};
  mkdir_.attr.mode = kPhantomFilesDirMode;
  Send<&GetPhantomFilesDirFidWA::Made>(&mkdir_);
}

void GetPhantomFilesDirFidWA::Made(int err) {
  if (err == EEXIST && mkdir_.child == Fid()) {
    // Somebody else was quicker, and the answer doesn't say more.
    lookup_.options.skipCache = true;
    // Goes past the cache, which may still say that the name doesn't exist.
    return lookup_.Start(client(), Next<&GetPhantomFilesDirFidWA::FoundOthers>(), this);
  }
  dir = mkdir_.child;
  // An existing directory is as good as a new one once its fid is known.
  Complete(err == EEXIST ? 0 : err);
}

void GetPhantomFilesDirFidWA::FoundOthers(int err) {
  dir = lookup_.result.fid;
  Complete(err);
}

void MakeHiddenWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  if (name.empty()) return Complete(EINVAL);
  phantomDir_.anyOfVolume = child;
  phantomDir_.Start(c, Next<&MakeHiddenWA::DirFound>(), this);
}

// An error isn't passed on: without the common directory, the file gets its hidden name in its own
// parent.
void MakeHiddenWA::DirFound(int err) {
  rename_.srcParent = parent;
  rename_.srcName = name;
  rename_.dstParent = err ? parent : phantomDir_.dir;
  rename_.askSource = true;
  rename_.dstName = HiddenName(name, child);
  Send<&MakeHiddenWA::Renamed>(&rename_);
}

void MakeHiddenWA::Renamed(int err) {
  if (err != ENOENT) return Hidden(err);
  // The answer to an earlier try may have been lost.
  lookup_.path = rename_.dstName;
  lookup_.options = {.startFid = &rename_.dstParent, .resolveLast = false, .skipCache = true};
  lookup_.Start(client(), Next<&MakeHiddenWA::FoundHidden>(), this);
}

void MakeHiddenWA::FoundHidden(int err) {
  // Only the same fid proves that the earlier try has moved this file. Otherwise ENOENT stands.
  Hidden(!err && lookup_.result.fid == child ? 0 : ENOENT);
}

void MakeHiddenWA::Hidden(int err) {
  if (err) {
    TRACE(Client, ERROR, "MakeHidden: Rename failed for %s in fid %u.%u.%u, err %d", name.c_str(),
          parent.cid, parent.cinum, parent.uniq, err);
    return Complete(err);
  }
  // If the inode table doesn't take the hidden name, nothing would remove the file later, so it is
  // unlinked at once.
  if (client().itab().SetHiddenName(child, rename_.dstParent, rename_.dstName, user())) {
    return Complete(0);
  }
  unlink_.parent = rename_.dstParent;
  unlink_.name = rename_.dstName;
  Send<&MakeHiddenWA::Unlinked>(&unlink_);
}

void MakeHiddenWA::Unlinked(int err) { Complete(err); }

// ---- Trees

void RmdirsWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  if (name.empty()) {
    // Without a name the tree is the parent itself, and there is nothing to look up.
    removal_.emplace(parent, parent, name, /*keepGoing=*/false);
    return GoOn();
  }
  lookup_.path = name;
  lookup_.options = TreeRemoval::WhatToLookUp(&parent);
  lookup_.Start(c, Next<&RmdirsWA::Found>(), this);
}

void RmdirsWA::Found(int err) {
  if (!err && !lookup_.result.attr.isDirectory()) err = ENOTDIR;
  if (err) return Complete(err);
  removal_.emplace(lookup_.result.fid, parent, name, /*keepGoing=*/false);
  GoOn();
}

// One round of a loop that runs through callbacks: sends what removal_ needs, and the answer comes
// back through Answered or VolumeFound, which call this again. It ends when nothing more is
// needed.
void RmdirsWA::GoOn() {
  switch (removal_->need()) {
    case TreeRemoval::Need::kRequest:
      return Send<&RmdirsWA::Answered>(removal_->request());
    case TreeRemoval::Need::kVolumeRoot:
      volume_.link = removal_->volume();
      return volume_.Start(client(), Next<&RmdirsWA::VolumeFound>(), this);
    case TreeRemoval::Need::kNothing:
      return Complete(removal_->result());
  }
}

void RmdirsWA::Answered(int err) {
  // An error goes to removal_ as well, instead of ending the chain here; its result() is what the
  // caller gets in the end.
  removal_->TakeAnswer(err);
  GoOn();
}

void RmdirsWA::VolumeFound(int err) {
  removal_->TakeVolumeRoot(err, volume_.fid);
  GoOn();
}

}  // namespace vexa::fs
