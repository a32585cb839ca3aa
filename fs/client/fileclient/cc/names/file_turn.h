// A mount unlinks a file only when nobody has it open. A program that is just opening the file
// would be left with one that is gone, so openings and removals of a file wait for each other.
#pragma once

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// A turn lasts as long as the object. Many can open a file at a time, or one can remove it.
class FileTurn {
 public:
  enum Kind { kOpen, kRemove };

  FileTurn() = default;
  ~FileTurn();
  FileTurn(const FileTurn&) = delete;
  FileTurn& operator=(const FileTurn&) = delete;

  // One of these is to be called once for each object. The first one waits. The second one returns
  // false when it would have to wait; then BeginTurnWA has to follow.
  void Begin(VexClient& client, const Fid& file, Kind kind);
  bool TryBegin(const Fid& file, Kind kind);

 private:
  friend class BeginTurnWA;
  struct Users;
  struct Files;

  bool TryBeginLocked(Users& users);

  Fid file_;
  Kind kind_ = kOpen;
  bool hasBegun_ = false;
};

// Waits for a turn. An operation: async/steps.h.
class BeginTurnWA : public AsyncOp<BeginTurnWA> {
 public:
  FileTurn* turn = nullptr;

 private:
  friend AsyncOp;
  void Run(int);
};

}  // namespace vexa::fs
