// A directory with a mounted cluster, served by the daemon of tests/fuse in a separate process.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

namespace vexa::test {

class Mounted {
 public:
  // `home` is the cluster's. `options` are words for the daemon's command line. Ends the process
  // with a message when mounting fails.
  explicit Mounted(const std::string& home, const std::vector<std::string>& options = {});
  // Unmounts. The test fails if files are still open there, or the daemon ends with an error.
  ~Mounted();
  Mounted(const Mounted&) = delete;
  Mounted& operator=(const Mounted&) = delete;

  static bool IsPossible();  // needs root, /dev/fuse and the right to mount
  const std::string& path() const { return path_; }
  pid_t daemon() const { return daemon_; }

 private:
  std::string path_;
  pid_t daemon_ = -1;
};

}  // namespace vexa::test
