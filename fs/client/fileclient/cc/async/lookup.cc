/*
 * Finds and opens files in steps, each of which ends by asking for one thing or by completing. The
 * path walk is a loop spread over several steps: GoOn asks the PathWalk what it lacks and fetches
 * that, and the step that gets the answer hands it to the walk and calls GoOn again. Errors on the
 * way go into the walk too, which turns them into the result. The other operations run straight
 * through, but for a volume that turns out to have moved, which is looked up once more.
 */
#include "fs/client/fileclient/cc/async/lookup.h"

#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/volume_lookup.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

// ---- Attributes

void GetAttrWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  if (!skipCacheRead && c.itab().FillFattrFromInodeCache(fid, c.isFuseClient, &attr)) {
    return Complete(0);
  }
  op_.fid = fid;
  Send<&GetAttrWA::Done>(&op_);
}

void GetAttrWA::Done(int err) {
  // After a failure attr keeps its former value, so look at err first.
  if (!err) attr = std::move(op_.attr);
  Complete(err);
}

// ---- Walks

void LookupFidWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  result = {};
  if (c.TryGetRootFid(&root_)) return RootFound(0);
  OnWorker<&LookupFidWA::RootFound>([this] {
    root_ = client().GetRootFid();
    return 0;
  });
}

// The argument says nothing: both ways here pass 0, and the id is in root_.
void LookupFidWA::RootFound(int) {
  uint32_t uid = 0;
  if (options.creds) {
    uid = options.creds->uid();
  } else if ((result.err = client().GetCallerUid(&uid)) != 0) {
    // The error is in result.err as well, so that the result and the completion agree.
    return Complete(result.err);
  }
  walk_.emplace(path, WalkOptions(client(), root_, uid, options));
  // names_ points into walk_, which therefore has to stay until the walk needs nothing more.
  names_.walk = &*walk_;
  names_.creds = options.creds;
  GoOn();
}

void LookupFidWA::GoOn() {
  switch (walk_->need()) {
    case PathWalk::Need::kNames:
      return Send<&LookupFidWA::NamesFound>(&names_);
    case PathWalk::Need::kLinkTarget:
      link_.fid = walk_->link();
      return Send<&LookupFidWA::LinkRead>(&link_);
    case PathWalk::Need::kVolumeRoot:
      // A walk that names a stale container passes over this shortcut, which might give the same
      // container again.
      if (walk_->staleVolumeCid() == 0 &&
          client().volumes().TryGetCidForVolume(walk_->volume(), &volumeRoot_)) {
        return VolumeFound(0);
      }
      return OnWorker<&LookupFidWA::VolumeFound>(
          [this] { return FindVolume(client(), *walk_, &volumeRoot_); });
    case PathWalk::Need::kAttributes:
      attrs_.fid = walk_->result().fid;
      return attrs_.Start(client(), Next<&LookupFidWA::AttrsRead>(), this);
    case PathWalk::Need::kNothing:
      // The walk owns its result, so this is moved out before the walk goes. Complete comes last,
      // as the object may be gone after it.
      result = std::move(walk_->result());
      walk_.reset();
      return Complete(result.err);
  }
}

void LookupFidWA::NamesFound(int) { GoOn(); }  // the walk has been told

void LookupFidWA::LinkRead(int err) {
  walk_->TakeLinkTarget(err, link_.target);
  GoOn();
}

void LookupFidWA::VolumeFound(int err) {
  walk_->TakeVolumeRoot(err, volumeRoot_);
  GoOn();
}

void LookupFidWA::AttrsRead(int err) {
  walk_->TakeAttributes(err, attrs_.attr);
  GoOn();
}

// ---- Volumes

void GetVolumeRootFidAndAttrWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  isSecondTry_ = false;
  Find();
}

void GetVolumeRootFidAndAttrWA::Find() {
  if (client().volumes().TryGetCidForVolume(link, &root_)) return Found(0);
  OnWorker<&GetVolumeRootFidAndAttrWA::Found>(
      [this] { return client().volumes().GetCidForVolume(link, &root_); });
}

void GetVolumeRootFidAndAttrWA::Found(int err) {
  if (err) {
    TRACE(Client, ERROR, "GetVolumeRootFidAndAttr: GetCidForVolume failed for vol %s, err %s(%d)",
          link.name.c_str(), STRERROR(err), err);
    return Complete(err);
  }
  fid = root_.fid;
  // Without needAttrs nobody asks the root itself, so a move of the volume isn't noticed here.
  if (!needAttrs) return Complete(0);
  attrs_.fid = fid;
  attrs_.Start(client(), Next<&GetVolumeRootFidAndAttrWA::AttrsRead>(), this);
}

void GetVolumeRootFidAndAttrWA::AttrsRead(int err) {
  // The second answer is final, whatever it is, so a volume that keeps moving can't keep this
  // going.
  if (!isSecondTry_ && VolumeHasMoved(client(), link.name, root_, err)) {
    isSecondTry_ = true;
    return Find();
  }
  attr = std::move(attrs_.attr);
  Complete(err);
}

// ---- Open files

void ClientOpenWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  Begin(c, cb, arg);
  // A second Start mustn't leave the file of the first one here if it fails.
  inode.reset();
  op_.fid = fid;
  Send<&ClientOpenWA::AttrsRead>(&op_);
}

void ClientOpenWA::AttrsRead(int err) {
  if (!err) {
    attr = std::move(op_.attr);
    // OpenWith may set err although the attributes came; then attr is filled and the operation
    // still fails.
    inode = OpenWith(client(), attr, failIfNotRegular, &err);
  }
  Complete(err);
}

}  // namespace vexa::fs
