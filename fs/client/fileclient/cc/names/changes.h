// Changes of names that take several requests; those that take one are in create.h, links.h and
// remove.h. Each object is an operation, which waits or calls back: steps.h.
#pragma once

#include <optional>
#include <string>

#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/tree_removal.h"

namespace vexa::fs {

// Creates a directory, or finds the one that a link of that name leads to. EEXIST when something
// else has the name, perhaps a directory: `op` tells what it is. A mount only sends MkdirOp, as it
// doesn't follow links.
class MkDirWA : public AsyncOp<MkDirWA> {
 public:
  MkdirOp op;
  std::string trailPath;  // for ErrOtherCluster

 private:
  friend AsyncOp;
  void Run(int);
  void Made(int err);
  void VolumeFound(int err);
  void LinkFollowed(int err);

  GetVolumeRootFidAndAttrWA volume_;
  LookupFidWA link_;
};

// Create links. When an answer is lost, the request is sent again and finds the link that it has
// made. EEXIST only if that link leads elsewhere.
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

// Finds the directory of a volume where a mount keeps files that the user removes while they are
// open, and creates it if necessary. It belongs to the user and is closed to others, as files keep
// their own modes there. Access expressions that it has inherited are removed. It lies in a
// directory that all users share, and whose owner may have put something else in its place: then
// EPERM. EOPNOTSUPP unless the settings allow it.
class GetPhantomFilesDirFidWA : public AsyncOp<GetPhantomFilesDirFidWA> {
 public:
  Fid anyOfVolume;

  Fid dir;

 private:
  friend AsyncOp;
  void Run(int);
  void RootFound(int err);
  void Enter(std::string name, uint32_t mode);
  void Found(int err);
  void Made(int err);
  void Entered(int err);
  // The key of NameCaches::phantomDirs, with the user's id for a name.
  Fid KnownIn() const { return {anyOfVolume.cid, 0, 0}; }

  uint32_t uid_ = 0;
  LookupFidWA lookup_;
  MkdirOp mkdir_;
  bool hadExpressions_ = false;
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
  Fid hidden_;  // what the name led to: `child`, or the file that has replaced it
};

// A mount's rename. When an answer was lost, it checks whether the rename was done.
class RenameWA : public AsyncOp<RenameWA> {
 public:
  RenameOp op;
  Fid replaced;  // the file that has had the new name until now, if known
  // The file is open here. It gets a hidden name before it loses its own, so that it always has
  // one.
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
  RenameOp move_;  // moves the hidden name to where the others are
  RemoveOp undo_;
  GetPhantomFilesDirFidWA phantomDir_;
  int result_ = 0;
};

// Removes a directory with everything in it: see Rmdirs in remove.h.
class RmdirsWA : public AsyncOp<RmdirsWA> {
 public:
  Fid parent;
  std::string name;  // empty: only what is in `parent`
  bool keepGoing = false;

 private:
  friend AsyncOp;
  void Run(int);
  void GoOn();
  void Answered(int err);
  void Found(int err);

  std::optional<TreeRemoval> removal_;
  LookupInTreeWA lookup_;
};

}  // namespace vexa::fs
