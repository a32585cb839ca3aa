// Finding files and opening them, for callers who can't wait. Results and rules are those of the
// blocking functions in open.h; who runs and owns what: steps.h.
//
// Each object is an operation: say what it is to do, Start it, and take its results in the
// completion. It acts for the user of the thread that starts it.
#pragma once

#include <optional>
#include <string>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/links.h"
#include "fs/client/fileclient/cc/open.h"

namespace vexa::fs {

// Attributes from the inode table when it has usable ones, else from the server.
class GetAttrWA : public AsyncOp<GetAttrWA> {
 public:
  Fid fid;
  bool skipCacheRead = false;

  VexClntFileAttr attr;

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void Done(int err);

  GetAttrOp op_;
};

// From a path to an id and attributes.
class LookupFidWA : public AsyncOp<LookupFidWA> {
 public:
  std::string path;
  LookupOptions options;  // without a username. What it points to has to last

  WalkResult result;  // also after a failure

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void RootFound(int err);
  void GoOn();
  void NamesFound(int err);
  void LinkRead(int err);
  void VolumeFound(int err);
  void AttrsRead(int err);

  Fid root_;
  std::optional<PathWalk> walk_;
  PathWalkOp names_;
  ReadlinkOp link_;
  VolumeRoot volumeRoot_;
  GetAttrWA attrs_;
};

// The root directory of the volume that a link leads to.
class GetVolumeRootFidAndAttrWA : public AsyncOp<GetVolumeRootFidAndAttrWA> {
 public:
  VolumeLink link;
  bool needAttrs = false;

  Fid fid;
  VexClntFileAttr attr;

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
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

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void AttrsRead(int err);

  GetAttrOp op_;
};

}  // namespace vexa::fs
