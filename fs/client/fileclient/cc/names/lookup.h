// Finds files, and opens them. Each object is an operation, which waits or calls back: steps.h.
//
// A name that is gone gives ENOENT, and a file that is gone ESTALE. When a remembered name led to
// such a file, the path is walked again without the caches: see path_walk.h.
#pragma once

#include <optional>
#include <string>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/times.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"

namespace vexa::fs {

// Takes attributes from the inode table when it has usable ones, else from the server.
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

// Reads the target of a symbolic link, and updates its time of access if the server wants that.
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

// Gets a path walk what it needs, until it needs nothing more. The operation must act for the user
// who walks, as it asks for links, volumes and attributes on this user's behalf.
class GuideWalkWA : public AsyncOp<GuideWalkWA> {
 public:
  PathWalk* walk = nullptr;
  const CredentialsMsg* creds = nullptr;  // sent unchanged; null: the user's

 private:
  friend AsyncOp;
  void Run(int);
  void LinkRead(int err);
  void VolumeFound(int err);
  void AttrsRead(int err);

  PathWalkOp names_;
  ReadlinkWA link_;
  FindVolumeWA volume_;
  GetAttrWA attrs_;
};

// Finds the id and the attributes for a path.
class LookupFidWA : public AsyncOp<LookupFidWA> {
 public:
  std::string path;
  LookupOptions options;  // what it points to has to last. A username only for Wait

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

// Finds an entry of a tree that is to be changed as a whole. It isn't followed, as users may leave
// links in their directories that lead anywhere: a volume belongs to the tree only where it is
// mounted. Nor are caches asked: a remembered entry may be somebody else's directory by now.
class LookupInTreeWA : public AsyncOp<LookupInTreeWA> {
 public:
  Fid start;  // where the path begins; empty: the root
  std::string path;

  // A link to a volume has `attr.volAttr`. Then `fid` is the root of the volume that is mounted
  // there, or empty for a mere link.
  WalkResult result;

 private:
  friend AsyncOp;
  void Run(int);
  void Found(int err);
  void MountFound(int err);

  LookupFidWA lookup_;
};

// Finds the root directory of the volume that a link leads to.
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

  FindVolumeWA volume_;
  bool isSecondTry_ = false;
  GetAttrWA attrs_;
};

// Opens a file by its id.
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
