#include "fs/common/newfile.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "fs/common/clock.h"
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

int NewFile::Replace(int (*rename)(const char*, const char*)) {
  if (error_) return error_;
  if (rename(temporary_.c_str(), path_.c_str()) != 0) return errno;
  temporary_.clear();
  return 0;
}

static bool IsSameFile(int fd, const std::string& path) {
  struct stat open, now;
  return fstat(fd, &open) == 0 && stat(path.c_str(), &now) == 0 && open.st_ino == now.st_ino &&
         open.st_dev == now.st_dev;
}

FileLock::FileLock(const std::string& path) {
  constexpr int64_t kMaxWaitMs = 5000, kPauseMs = 2;
  constexpr int kFlags = O_CLOEXEC | O_NONBLOCK;
  // On SMB, nobody can read a locked file, and replacing an open one destroys it.
  struct statfs system;
  if (statfs(path.c_str(), &system) == 0 && system.f_type == SMB2_SUPER_MAGIC) return;
  const int64_t deadlineMs = clk::MonoMs() + kMaxWaitMs;
  while (true) {
    fd_ = open(path.c_str(), O_RDWR | kFlags);  // NFS locks no others
    if (fd_ < 0) fd_ = open(path.c_str(), O_RDONLY | kFlags);
    fd_ = KeepOffStandardStreams(fd_);
    if (fd_ < 0) return;
    while (flock(fd_, LOCK_EX | LOCK_NB) != 0) {
      if (errno != EWOULDBLOCK || clk::MonoMs() >= deadlineMs) return;
      clk::SleepMs(kPauseMs);
    }
    if (IsSameFile(fd_, path) || clk::MonoMs() >= deadlineMs) return;
    close(fd_);  // the file was replaced meanwhile, so a lock on the old one is useless
  }
}

FileLock::~FileLock() {
  if (fd_ < 0) return;
  flock(fd_, LOCK_UN);  // a copy of this process may still have it open
  close(fd_);
}

}  // namespace vexa::fs
