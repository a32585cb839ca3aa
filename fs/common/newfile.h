// Replaces a file as a whole: readers see the old one until the new one is complete and on the
// disk, and a full disk leaves the old one as it was.
//
//   NewFile file(path);
//   if (int err = file.Write(content)) return err;
//   return file.Replace();
#pragma once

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
  int Replace();

 private:
  const std::string path_;
  std::string temporary_;
  int fd_;
  int error_ = 0;
};

}  // namespace vexa::fs
