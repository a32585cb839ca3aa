// Finding files and opening them. Each object is an operation, which waits or calls back: steps.h.
#pragma once

#include <optional>
#include <string>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/times.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/open.h"

namespace vexa::fs {

// Attributes from the inode table when it has usable ones, else from the server.
class GetAttrWA : public AsyncOp<GetAttrWA> {
 public:
  Fid fid;
  bool skipCacheRead = false;

  VexClntFileAttr attr;

 private:
  friend AsyncOp;
  void Run(int);
  void Done(int err);

  GetAttrOp op_;
};

// The target of a symbolic link, whose time of access is kept if the server wants that.
class ReadlinkWA : public AsyncOp<ReadlinkWA> {
 public:
  Fid fid;

  std::string target;

 private:
  friend AsyncOp;
  void Run(int);
  void Read(int err);
  void AtimeUpdated(int err);

  ReadlinkOp op_;
  UpdateAtimeOp atime_{Fid()};
};

// Gets a walk what it needs, until it needs nothing more. As the user who walks: for links, volumes
// and attributes that is whom the operation acts for.
class GuideWalkWA : public AsyncOp<GuideWalkWA> {
 public:
  PathWalk* walk = nullptr;
  const CredentialsMsg* creds = nullptr;  // sent as they are; null: the user's

 private:
  friend AsyncOp;
  void Run(int);
  void LinkRead(int err);
  void VolumeFound(int err);
  void AttrsRead(int err);

  PathWalkOp names_;
  ReadlinkWA link_;
  VolumeRoot volumeRoot_;
  GetAttrWA attrs_;
};

// From a path to an id and attributes.
class LookupFidWA : public AsyncOp<LookupFidWA> {
 public:
  std::string path;
  LookupOptions options;  // What it points to has to last. A username only for Wait

  WalkResult result;  // also after a failure

  int Wait(VexClient& client) { return LookupFid(client, path, options, &result); }
  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  friend AsyncOp;
  void Run(int);
  void RootFound(int err);
  void Walked(int err);

  Fid root_;
  std::optional<PathWalk> walk_;
  GuideWalkWA guide_;
};

// The root directory of the volume that a link leads to.
class GetVolumeRootFidAndAttrWA : public AsyncOp<GetVolumeRootFidAndAttrWA> {
 public:
  VolumeLink link;
  bool needAttrs = false;

  Fid fid;
  VexClntFileAttr attr;

 private:
  friend AsyncOp;
  void Run(int);
  void Find();
  void Found(int err);
  void AttrsRead(int err);

  VolumeRoot root_;
  bool isSecondTry_ = false;
  GetAttrWA attrs_;
};

// An open file from its id.
class ClientOpenWA : public AsyncOp<ClientOpenWA> {
 public:
  Fid fid;
  bool failIfNotRegular = false;

  VexClntFileAttr attr;
  InodeRef inode;  // null after a failure

 private:
  friend AsyncOp;
  void Run(int);
  void AttrsRead(int err);

  GetAttrOp op_;
};

}  // namespace vexa::fs
