/*
 * Runs lookups and openings as chains of steps. Do starts an inner operation and names the step
 * that gets its error; Complete ends the chain. For paths, a PathWalk says what it needs next, and
 * GuideWalkWA fetches that and hands it back until nothing is needed. LookupFid and LookupFidWA
 * set up the walk with root, user and options, and skip the guide when the walk needs nothing from
 * the start.
 */
#include "fs/client/fileclient/cc/names/lookup.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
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

// The target has been read by now, so a failed update of the time doesn't fail the call.
void ReadlinkWA::AtimeUpdated(int) { Complete(0); }

// ---- Walks

void GuideWalkWA::Run(int) {
  switch (walk->need()) {
    case PathWalk::Need::kNames:
      names_.walk = walk;  // takes the answer
      names_.creds = creds;
      return Do<&GuideWalkWA::Run>(&names_);
    case PathWalk::Need::kLinkTarget:
      link_.fid = walk->link();
      return Do<&GuideWalkWA::LinkRead>(&link_);
    case PathWalk::Need::kVolumeRoot:
      // A stale id is marked before the search, and the remembered root isn't tried, as it could
      // be the same one again.
      if (const uint32_t stale = walk->staleVolumeCid()) {
        client().volumes().MarkVolumeStale(walk->volume().name, stale);
      } else if (client().volumes().TryGetCidForVolume(walk->volume(), &volume_.root)) {
        return VolumeFound(0);
      }
      volume_.link = walk->volume();
      return Do<&GuideWalkWA::VolumeFound>(&volume_);
    case PathWalk::Need::kAttributes:
      attrs_.fid = walk->result().fid;
      // An id that didn't come from the caches isn't paired with remembered attributes.
      attrs_.skipCacheRead = !walk->result().fromCaches;
      return Do<&GuideWalkWA::AttrsRead>(&attrs_);
    case PathWalk::Need::kNothing:
      return Complete(walk->result().err);
  }
}

void GuideWalkWA::LinkRead(int err) {
  walk->TakeLinkTarget(err, link_.target);
  Run(0);
}

void GuideWalkWA::VolumeFound(int err) {
  walk->TakeVolumeRoot(err, volume_.root);
  Run(0);
}

void GuideWalkWA::AttrsRead(int err) {
  walk->TakeAttributes(err, attrs_.attr);
  Run(0);
}

// Makes an operation only if the caches don't know the path, as that would take as long as the
// lookup.
int LookupFid(VexClient& client, std::string_view path, const LookupOptions& options,
              WalkResult* result) {
  *result = {};
  // Has to outlive the walk and the guide, since `creds` may point into it.
  std::optional<CredentialsMsg> named;
  const CredentialsMsg* creds = options.creds;
  if (!creds && options.username) {
    result->err = client.AddCredentials(&named.emplace(), {.username = options.username});
    if (result->err) return result->err;
    creds = &*named;
  }
  uint32_t uid = 0;
  if (creds) {
    uid = creds->uid();
  } else if ((result->err = client.GetCallerUid(&uid)) != 0) {
    return result->err;
  }
  PathWalk walk(path, WalkOptions(client, client.GetRootFid(), uid, options));
  if (walk.need() != PathWalk::Need::kNothing) {
    // Covers the Wait below, so that links, volumes and attributes are asked for as the user whose
    // uid the walk has. Without `creds` that is the thread's user already.
    std::optional<ActAs> user;
    if (creds) user.emplace(MakeIdentity(*creds));
    GuideWalkWA guide;
    guide.walk = &walk;
    guide.creds = creds;
    guide.Wait(client);
  }
  *result = std::move(walk.result());
  return result->err;
}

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
  if (walk_->need() == PathWalk::Need::kNothing) return Walked(0);
  guide_.walk = &*walk_;
  guide_.creds = options.creds;
  Do<&LookupFidWA::Walked>(&guide_);
}

void LookupFidWA::Walked(int) {
  result = std::move(walk_->result());
  walk_.reset();
  Complete(result.err);
}

// ---- Volumes

void LookupInTreeWA::Run(int) {
  lookup_.path = path;
  // With resolveLast false, a link to a volume is itself the result, which is how Found comes to
  // see volAttr.
  lookup_.options = {.startFid = &start,
                     .resolveLast = false,
                     .needAttrs = true,
                     .skipCache = true,
                     .staysInVolume = true};
  Do<&LookupInTreeWA::Found>(&lookup_);
}

void LookupInTreeWA::Found(int err) {
  result = std::move(lookup_.result);
  if (!result.attr.volAttr) return Complete(err);
  // Until now this was the id of the link. Cleared, it stays empty when no volume is mounted here.
  result.fid = {};
  DoWaiting<&LookupInTreeWA::MountFound>([this] {
    return FindMountedRoot(client(), result.place.directory, result.attr, &result.fid);
  });
}

void LookupInTreeWA::MountFound(int err) { Complete(err); }

void GetVolumeRootFidAndAttrWA::Run(int) {
  isSecondTry_ = false;
  Find();
}

void GetVolumeRootFidAndAttrWA::Find() {
  if (client().volumes().TryGetCidForVolume(link, &volume_.root)) return Found(0);
  volume_.link = link;
  Do<&GetVolumeRootFidAndAttrWA::Found>(&volume_);
}

void GetVolumeRootFidAndAttrWA::Found(int err) {
  if (err) return Complete(err);
  fid = volume_.root.fid;
  // Only reading the attributes shows whether a remembered root still exists, so without them the
  // fid goes out untested.
  if (!needAttrs) return Complete(0);
  attrs_.fid = fid;
  Do<&GetVolumeRootFidAndAttrWA::AttrsRead>(&attrs_);
}

void GetVolumeRootFidAndAttrWA::AttrsRead(int err) {
  // Say the cache gives a root in container 7, and RootMayBeStale accepts the error from reading
  // it. Then 7 is marked stale and Find runs once more. The second outcome is final, so this can't
  // loop.
  if (!isSecondTry_ && volume_.root.fromVolCache && RootMayBeStale(err)) {
    client().volumes().MarkVolumeStale(link.name, volume_.root.fid.cid);
    isSecondTry_ = true;
    return Find();
  }
  attr = std::move(attrs_.attr);
  Complete(err);
}

// ---- Open files

void ClientOpenWA::Run(int) {
  inode.reset();
  // Uses the request itself and not GetAttrWA, so the file isn't opened with attributes from the
  // inode table.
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
