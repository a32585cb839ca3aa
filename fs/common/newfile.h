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
  // Creates a file under a temporary name beside `path`, which only the process's user can read.
  explicit NewFile(std::string path);
  // Removes the temporary file unless it has replaced the old one.
  ~NewFile();
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  // For changing its owner and mode.
  int fd() const { return fd_; }

  // Both return 0 or an errno. Write also reports an error of the constructor.
  int Write(std::string_view content);
  // A caller whose file has a lock of its own passes a `rename` that takes it.
  int Replace(int (*rename)(const char* from, const char* to) = &::rename);

 private:
  const std::string path_;
  std::string temporary_;
  int fd_;
  int error_ = 0;
};

// A lock for code that reads a file, changes the content and replaces the file. It also works
// between processes, if all of them take it before they read. Any user who may read the file can
// hold the lock, so the wait ends after a few seconds; then, when there is no file, and on SMB, the
// caller goes on without it.
class FileLock {
 public:
  explicit FileLock(const std::string& path);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  int fd_ = -1;
};

}  // namespace vexa::fs
