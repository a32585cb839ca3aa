// Decides how far to read ahead in the tier. Data there takes long to get ready, so the client is
// up to hundreds of megabytes ahead of a program that reads a file from front to back.
#pragma once

#include <cstdint>

namespace vexa::fs {

// Follows the readers of one file. Without I/O; its owner guards it.
class RAState {
 public:
  struct Window {  // part of the file; empty when it is too early
    uint64_t start = 0;
    uint64_t length = 0;
  };
  struct Windows {
    Window tokens;  // find out where this data is, and get access to it
    Window advise;  // also ask its servers to get this data ready
  };

  // To be called after each read. Returns what to fetch now. No window begins at `limit` or after
  // it, nor while another one of its kind is being fetched.
  Windows TrackRead(uint64_t offset, uint32_t length, uint64_t limit);
  void Fetched(bool tokensOnly) { (tokensOnly ? ra_ : adviseRA_).isFetching = false; }

 private:
  // 128 KiB units make windows of 1 MiB.
  static constexpr uint64_t kUnit = 128 << 10;
  static constexpr uint64_t kUnitsInWindow = 8;
  static constexpr uint64_t kWindow = kUnit * kUnitsInWindow;
  static constexpr uint64_t kTracked = 4;  // windows

  // The lead over a reader with at least this many hits.
  struct Lead {
    uint32_t hits;
    uint32_t windows;  // ahead of the reader
    uint32_t size;     // in MiB
  };

  // Forgets the reader, but not what is being fetched.
  void BeginAt(uint64_t window);
  // Notes where the reader is now. Returns whether the read continues where he was.
  bool FollowReader(uint64_t offset, uint32_t length);
  struct Ahead {
    uint64_t pos = 0;  // where the next window begins
    bool isFetching = false;
  };
  Window Next(const Lead* lead, uint64_t limit, Ahead* ahead) const;

  Ahead ra_;
  Ahead adviseRA_;
  uint64_t raWindow_ = 0;  // where the reader is
  uint32_t raMap_ = 0;     // units that were read there and in the next three windows
  uint32_t raHits_ = 0;    // units that were read in order
  uint32_t raMisses_ = 0;  // reads far away from there
};

}  // namespace vexa::fs
