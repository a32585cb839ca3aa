// Replaces a file as a whole: readers see the old one until the new one is complete and on the
// disk, and a full disk leaves the old one as it was.
//
//   NewFile file(path);
//   if (int err = file.Write(content)) return err;
//   return file.Replace();
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

namespace vexa::fs {

class NewFile {
 public:
  // Makes a file with a name of its own beside `path`, which only the process's user can read.
  explicit NewFile(std::string path);
  // Removes it unless it has taken its place.
  ~NewFile();
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  // For its owner and mode.
  int fd() const { return fd_; }

  // Both return an errno; the first one also that of the making.
  int Write(std::string_view content);
  // `rename` is for files that have a lock of their own; it works like the system's.
  int Replace(int (*rename)(const char* from, const char* to) = &::rename);

 private:
  const std::string path_;
  std::string temporary_;
  int fd_;
  int error_ = 0;
};

// For those who replace a file by what they read in it: while one has the lock, the others wait,
// also in other processes. All have to take it, before they read. Whoever may read a file can lock
// it, so nobody waits longer than a few seconds; then, and without a file, this does nothing.
class FileLock {
 public:
  explicit FileLock(const std::string& path);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  int fd_;
};

}  // namespace vexa::fs
