// How far to read ahead in the tier. Data there takes long to get ready, so whoever reads a file
// from front to back is run ahead of by up to hundreds of megabytes.
#pragma once

#include <cstdint>

namespace vexa::fs {

// Of the readers of one file. Without I/O; its owner guards it.
class RAState {
 public:
  struct Window {  // of the file; empty when it is too early
    uint64_t start = 0;
    uint64_t length = 0;
  };
  struct Windows {
    Window tokens;  // where the data lies, and access to it, should be known soon
    Window advise;  // its servers should get it ready, too
  };

  // After each read; says what to fetch now. No window begins at `limit` or behind it, or while
  // another one of its kind is being fetched.
  Windows TrackRead(uint64_t offset, uint32_t length, uint64_t limit);
  void Fetched(bool tokensOnly) { (tokensOnly ? ra_ : adviseRA_).isFetching = false; }

 private:
  // 128 KiB units make windows of 1 MiB.
  static constexpr uint64_t kUnit = 128 << 10;
  static constexpr uint64_t kUnitsInWindow = 8;
  static constexpr uint64_t kWindow = kUnit * kUnitsInWindow;
  static constexpr uint64_t kTracked = 4;  // windows

  // From so many hits on.
  struct Lead {
    uint32_t hits;
    uint32_t windows;  // ahead of the reader
    uint32_t size;     // in MiB
  };

  // Forgets the reader; what is being fetched goes on.
  void BeginAt(uint64_t window);
  // Whether the reader goes on where he was.
  bool Follows(uint64_t offset, uint32_t length);
  struct Ahead {
    uint64_t pos = 0;  // where the next window begins
    bool isFetching = false;
  };
  Window Next(const Lead* lead, uint64_t limit, Ahead* ahead) const;

  Ahead ra_;
  Ahead adviseRA_;
  uint64_t raWindow_ = 0;  // where the reader is
  uint32_t raMap_ = 0;     // the units that he has read there and in the next three windows
  uint32_t raHits_ = 0;    // units that he read in turn
  uint32_t raMisses_ = 0;  // reads far from there
};

}  // namespace vexa::fs
