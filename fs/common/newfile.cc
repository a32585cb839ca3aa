#include "fs/common/newfile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "fs/common/util.h"

namespace vexa::fs {

NewFile::NewFile(std::string path) : path_(std::move(path)), temporary_(path_ + ".XXXXXX") {
  fd_ = KeepOffStandardStreams(mkostemp(temporary_.data(), O_CLOEXEC));
  if (fd_ < 0) {
    error_ = errno;
    temporary_.clear();
  }
}

NewFile::~NewFile() {
  if (fd_ >= 0) close(fd_);
  if (!temporary_.empty()) unlink(temporary_.c_str());
}

int NewFile::Write(std::string_view content) {
  while (!error_ && !content.empty()) {
    const ssize_t n = write(fd_, content.data(), content.size());
    if (n >= 0) {
      content.remove_prefix(static_cast<size_t>(n));
    } else if (errno != EINTR) {
      error_ = errno;
    }
  }
  if (!error_ && fsync(fd_) != 0) error_ = errno;
  return error_;
}

int NewFile::Replace() {
  if (error_) return error_;
  if (rename(temporary_.c_str(), path_.c_str()) != 0) return errno;
  temporary_.clear();
  return 0;
}

}  // namespace vexa::fs
