// A mount unlinks a file only when nobody has it open. Who is just opening it would be left with a
// file that is gone, so openings and removals of a file wait for each other.
#pragma once

#include "fs/common/fid.h"

namespace vexa::fs {

// Lasts as long as the object. Many can open a file at a time, or one can remove it.
class FileTurn {
 public:
  enum Kind { kOpen, kRemove };

  FileTurn() = default;
  ~FileTurn();
  FileTurn(const FileTurn&) = delete;
  FileTurn& operator=(const FileTurn&) = delete;

  // Once for each object. False when it isn't the caller's turn yet and he can't wait.
  bool Begin(const Fid& file, Kind kind, bool mayWait);

 private:
  Fid file_;
  Kind kind_ = kOpen;
  bool hasBegun_ = false;
};

}  // namespace vexa::fs
