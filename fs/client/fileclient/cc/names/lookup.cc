#include "fs/client/fileclient/cc/names/lookup.h"

#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

// ---- Attributes

void GetAttrWA::Run(int) {
  if (!skipCacheRead &&
      client().itab().FillFattrFromInodeCache(fid, client().isFuseClient, &attr)) {
    return Complete(0);
  }
  op_.fid = fid;
  Do<&GetAttrWA::Done>(&op_);
}

void GetAttrWA::Done(int err) {
  if (!err) attr = std::move(op_.attr);
  Complete(err);
}

// ---- Links

void ReadlinkWA::Run(int) {
  op_.fid = atime_.fid = fid;
  Do<&ReadlinkWA::Read>(&op_);
}

void ReadlinkWA::Read(int err) {
  if (err) return Complete(err);
  target = std::move(op_.target);
  if (!op_.atimeUpdateNeeded) return Complete(0);
  Do<&ReadlinkWA::AtimeUpdated>(&atime_);
}

void ReadlinkWA::AtimeUpdated(int) { Complete(0); }

// ---- Walks

void LookupFidWA::Start(VexClient& c, DispatchCallback cb, void* arg) {
  std::optional<ActAs> user;
  if (options.creds) user.emplace(MakeIdentity(*options.creds));
  AsyncOp::Start(c, cb, arg);
}

void LookupFidWA::Run(int) {
  result = {};
  if (client().TryGetRootFid(&root_)) return RootFound(0);
  DoWaiting<&LookupFidWA::RootFound>([this] {
    root_ = client().GetRootFid();
    return 0;
  });
}

void LookupFidWA::RootFound(int) {
  uint32_t uid = 0;
  if (options.creds) {
    uid = options.creds->uid();
  } else if ((result.err = client().GetCallerUid(&uid)) != 0) {
    return Complete(result.err);
  }
  walk_.emplace(path, WalkOptions(client(), root_, uid, options));
  names_.walk = &*walk_;
  names_.creds = options.creds;
  GoOn();
}

void LookupFidWA::GoOn() {
  switch (walk_->need()) {
    case PathWalk::Need::kNames:
      return Do<&LookupFidWA::NamesFound>(&names_);
    case PathWalk::Need::kLinkTarget:
      link_.fid = walk_->link();
      return Do<&LookupFidWA::LinkRead>(&link_);
    case PathWalk::Need::kVolumeRoot:
      if (walk_->staleVolumeCid() == 0 &&
          client().volumes().TryGetCidForVolume(walk_->volume(), &volumeRoot_)) {
        return VolumeFound(0);
      }
      return DoWaiting<&LookupFidWA::VolumeFound>(
          [this] { return FindVolume(client(), *walk_, &volumeRoot_); });
    case PathWalk::Need::kAttributes:
      attrs_.fid = walk_->result().fid;
      return Do<&LookupFidWA::AttrsRead>(&attrs_);
    case PathWalk::Need::kNothing:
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

void GetVolumeRootFidAndAttrWA::Run(int) {
  isSecondTry_ = false;
  Find();
}

void GetVolumeRootFidAndAttrWA::Find() {
  if (client().volumes().TryGetCidForVolume(link, &root_)) return Found(0);
  DoWaiting<&GetVolumeRootFidAndAttrWA::Found>(
      [this] { return client().volumes().GetCidForVolume(link, &root_); });
}

void GetVolumeRootFidAndAttrWA::Found(int err) {
  if (err) {
    TRACE(Client, ERROR, "GetVolumeRootFidAndAttr: GetCidForVolume failed for vol %s, err %s(%d)",
          link.name.c_str(), STRERROR(err), err);
    return Complete(err);
  }
  fid = root_.fid;
  if (!needAttrs) return Complete(0);
  attrs_.fid = fid;
  Do<&GetVolumeRootFidAndAttrWA::AttrsRead>(&attrs_);
}

void GetVolumeRootFidAndAttrWA::AttrsRead(int err) {
  if (!isSecondTry_ && root_.fromVolCache && RootMayBeStale(err)) {
    client().volumes().MarkVolumeStale(link.name, root_.fid.cid);
    isSecondTry_ = true;
    return Find();
  }
  attr = std::move(attrs_.attr);
  Complete(err);
}

// ---- Open files

void ClientOpenWA::Run(int) {
  inode.reset();
  op_.fid = fid;
  Do<&ClientOpenWA::AttrsRead>(&op_);
}

void ClientOpenWA::AttrsRead(int err) {
  if (!err) {
    attr = std::move(op_.attr);
    inode = OpenWith(client(), attr, failIfNotRegular, &err);
  }
  Complete(err);
}

}  // namespace vexa::fs
