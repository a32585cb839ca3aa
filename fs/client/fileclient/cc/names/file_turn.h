// A mount unlinks a file only when nobody has it open. A program that is just opening the file
// would be left with one that is gone, so openings and removals of a file wait for each other.
#pragma once

#include "fs/common/fid.h"

namespace vexa::fs {

// A turn lasts as long as the object. Many threads can open a file at a time, or one can remove it.
class FileTurn {
 public:
  enum Kind { kOpen, kRemove };

  FileTurn() = default;
  ~FileTurn();
  FileTurn(const FileTurn&) = delete;
  FileTurn& operator=(const FileTurn&) = delete;

  // To be called once for each object. False when the caller would have to wait, and `mayWait` is
  // false.
  bool Begin(const Fid& file, Kind kind, bool mayWait);

 private:
  Fid file_;
  Kind kind_ = kOpen;
  bool hasBegun_ = false;
};

}  // namespace vexa::fs
