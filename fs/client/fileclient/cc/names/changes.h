// Changes of names that take several requests. What takes one is in create.h, links.h and remove.h.
// Each object is an operation, which waits or calls back: steps.h.
#pragma once

#include <optional>
#include <string>

#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/tree_removal.h"

namespace vexa::fs {

// A new directory, or the one that a link of that name leads to. EEXIST when something else is
// there: `op` tells what, a directory perhaps. A mount sends MkdirOp alone, for it doesn't follow
// links.
class MkDirWA : public AsyncOp<MkDirWA> {
 public:
  MkdirOp op;
  std::string trailPath;  // of ErrOtherCluster

 private:
  friend AsyncOp;
  void Run(int);
  void Made(int err);
  void VolumeFound(int err);
  void LinkFollowed(int err);

  GetVolumeRootFidAndAttrWA volume_;
  LookupFidWA link_;
};

// Links. When an answer is lost, the request is sent again and finds the name that it has made:
// EEXIST only if that leads elsewhere.
class SymlinkWA : public AsyncOp<SymlinkWA> {
 public:
  SymlinkOp op;

 private:
  friend AsyncOp;
  void Run(int);
  void Made(int err);
  void Found(int err);
  void Read(int err);

  LookupFidWA lookup_;
  ReadlinkOp present_;
};

class HardLinkWA : public AsyncOp<HardLinkWA> {
 public:
  HardLinkOp op;

 private:
  friend AsyncOp;
  void Run(int);
  void Made(int err);
  void Found(int err);

  LookupFidWA lookup_;
};

// The directory of a volume where a mount keeps files that were removed while they were open; made
// if need be. EOPNOTSUPP unless the settings want it.
class GetPhantomFilesDirFidWA : public AsyncOp<GetPhantomFilesDirFidWA> {
 public:
  Fid anyOfVolume;

  Fid dir;

 private:
  friend AsyncOp;
  void Run(int);
  void RootFound(int err);
  void Found(int err);
  void Made(int err);
  void FoundOthers(int err);

  Fid root_;
  LookupFidWA lookup_;
  MkdirOp mkdir_;
};

// See MakeHidden in remove.h.
class MakeHiddenWA : public AsyncOp<MakeHiddenWA> {
 public:
  Fid parent;
  std::string name;
  Fid child;

 private:
  friend AsyncOp;
  void Run(int);
  void DirFound(int err);
  void Renamed(int err);
  void FoundHidden(int err);
  void Hidden(int err);

  GetPhantomFilesDirFidWA phantomDir_;
  RenameOp rename_;
  bool wasRenamed_ = false;
  LookupFidWA lookup_;
  Fid hidden_;  // what the name led to: `child`, or what has replaced it
};

// A mount's rename. When an answer was lost, it looks whether the rename is done.
class RenameWA : public AsyncOp<RenameWA> {
 public:
  RenameOp op;
  Fid replaced;  // the file that has the new name so far, if known
  // It is open here: it gets a hidden name besides before it loses the one that it has, which is
  // never missing.
  bool keepsReplaced = false;

 private:
  friend AsyncOp;
  void Run(int);
  void Linked(int err);
  void Renamed(int err);
  void FoundTarget(int err);
  void KeepOrUndo(bool mayBeReplaced);
  void DirFound(int err);
  void Moved(int err);
  void FoundMoved(int err);
  void Hidden(const Fid& dir);
  void Undone(int);

  HardLinkOp link_;
  LookupFidWA lookup_;
  RenameOp move_;  // of the hidden name, to the others
  RemoveOp undo_;
  GetPhantomFilesDirFidWA phantomDir_;
  int result_ = 0;
};

// A directory with all that is in it: see Rmdirs in remove.h.
class RmdirsWA : public AsyncOp<RmdirsWA> {
 public:
  Fid parent;
  std::string name;  // empty: only what is in `parent`
  bool keepGoing = false;

 private:
  friend AsyncOp;
  void Run(int);
  void Found(int err);
  void GoOn();
  void Answered(int err);
  void VolumeFound(int err);

  LookupFidWA lookup_;
  std::optional<TreeRemoval> removal_;
  GetVolumeRootFidAndAttrWA volume_;
};

}  // namespace vexa::fs
