// Changes of names that take several requests, for callers who can't wait. What takes one is in
// create.h, links.h and remove.h, and runs with CallFileServerAsync. Rules and results are those of
// the blocking functions there.
//
// Each object is an operation, as in lookup.h.
#pragma once

#include <optional>
#include <string>

#include "fs/client/fileclient/cc/async/lookup.h"
#include "fs/client/fileclient/cc/create.h"
#include "fs/client/fileclient/cc/remove.h"
#include "fs/client/fileclient/cc/tree_removal.h"

namespace vexa::fs {

// A new directory, or the one that a link of that name leads to. EEXIST when the directory itself
// is there already: `op` has its id then. A mount sends MkdirOp alone, for it doesn't follow links.
class MkDirWA : public AsyncOp<MkDirWA> {
 public:
  MkdirOp op;
  std::string trailPath;  // of ErrOtherCluster

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void Made(int err);
  void VolumeFound(int err);
  void LinkFollowed(int err);

  GetVolumeRootFidAndAttrWA volume_;
  LookupFidWA link_;
};

// Where a mount keeps files that were removed while they were open.
class GetPhantomFilesDirFidWA : public AsyncOp<GetPhantomFilesDirFidWA> {
 public:
  Fid anyOfVolume;

  Fid dir;

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void Found(int err);
  void Made(int err);
  void FoundOthers(int err);

  Fid root_;
  LookupFidWA lookup_;
  MkdirOp mkdir_;
};

// Removes the name of a file that is open. The file goes when its last user has gone.
class MakeHiddenWA : public AsyncOp<MakeHiddenWA> {
 public:
  Fid parent;
  std::string name;
  Fid child;

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void DirFound(int err);
  void Renamed(int err);
  void FoundHidden(int err);
  void Hidden(int err);
  void Unlinked(int err);

  GetPhantomFilesDirFidWA phantomDir_;
  RenameOp rename_;
  LookupFidWA lookup_;
  RemoveOp unlink_;
};

// A directory with all that is in it, also behind volume links. Stops at the first failure.
class RmdirsWA : public AsyncOp<RmdirsWA> {
 public:
  Fid parent;
  std::string name;  // empty: only what is in `parent`

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void Found(int err);
  void GoOn();
  void Answered(int err);
  void VolumeFound(int err);

  LookupFidWA lookup_;
  std::optional<TreeRemoval> removal_;
  GetVolumeRootFidAndAttrWA volume_;
};

}  // namespace vexa::fs
