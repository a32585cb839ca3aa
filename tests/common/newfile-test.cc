/*
 * Checks that a FileLock holds an exclusive lock for as long as it lives, on files and on folders,
 * and that a missing path is not created.
 */
#include "fs/common/newfile.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

bool IsLocked(const std::string& path) {
  // A flock lock belongs to the open file, not to the process, so a second open conflicts with our
  // own lock.
  const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  const bool isLocked = flock(fd, LOCK_EX | LOCK_NB) != 0;
  close(fd);
  return isLocked;
}

// Whether this process has the file open for writing.
bool CanWrite(const std::string& path) {
  for (const auto& link : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code err;
    // Entries that cannot be read give an empty path and are passed over.
    if (std::filesystem::read_symlink(link, err) != path) continue;
    return (fcntl(std::stoi(link.path().filename()), F_GETFL) & O_ACCMODE) == O_RDWR;
  }
  return false;
}

TEST(FileLock, FilesAndFolders) {
  const std::string folder = test::MakeTempDir(), file = folder + "/file";
  std::ofstream(file) << "text";
  for (const std::string& path : {file, folder}) {
    {
      const FileLock lock(path);
      EXPECT_TRUE(IsLocked(path)) << path;
      EXPECT_EQ(CanWrite(path), path == file) << path;  // NFS locks no other files
    }
    EXPECT_FALSE(IsLocked(path)) << path;
  }
  const FileLock none(folder + "/none");
  EXPECT_FALSE(std::filesystem::exists(folder + "/none"));
}

}  // namespace
}  // namespace vexa::fs
