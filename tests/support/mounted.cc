#include "tests/support/mounted.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

namespace vexa::test {

bool Mounted::IsPossible() {
  // Containers may refuse these even to root.
  const int device = open("/dev/fuse", O_RDWR | O_CLOEXEC);
  if (device < 0) return false;
  close(device);
  char path[] = "/tmp/vexa-mount-XXXXXX";
  if (!mkdtemp(path)) return false;
  const bool mounts = mount("none", path, "tmpfs", 0, nullptr) == 0 && umount(path) == 0;
  rmdir(path);
  return mounts;
}

Mounted::Mounted(const std::string& home, const std::vector<std::string>& options)
    : path_("/tmp/vexa-mount-XXXXXX") {
  // Benchmarks are in another folder than the tests.
  const auto self = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  const std::string program = self.parent_path() / "tests/vexa-mount";
  int out[2];
  if (!mkdtemp(path_.data()) || pipe2(out, O_CLOEXEC) != 0) _exit(1);
  std::vector<const char*> words = {program.c_str()};
  for (const std::string& option : options) words.push_back(option.c_str());
  words.insert(words.end(), {"local", path_.c_str(), nullptr});
  daemon_ = fork();
  if (daemon_ == 0) {
    // A killed test can't end while the daemon waits for the test's cluster.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    setenv("VEXA_HOME", home.c_str(), 1);
    dup2(out[1], 1);
    execv(program.c_str(), const_cast<char**>(words.data()));
    _exit(127);
  }
  close(out[1]);
  char line[9] = "";
  const ssize_t bytes = read(out[0], line, 8);
  close(out[0]);
  if (bytes == 8 && strcmp(line, "mounted\n") == 0) return;
  fprintf(stderr, "%s doesn't mount\n", program.c_str());
  _exit(1);
}

Mounted::~Mounted() {
  if (umount(path_.c_str()) != 0) {
    ADD_FAILURE() << "umount: " << strerror(errno);
    umount2(path_.c_str(), MNT_DETACH);
  }
  // Private networks of other tests may have a copy of the mount, for which the daemon would go on.
  // They lose it with the directory.
  rmdir(path_.c_str());
  int status = 0;
  pid_t ended = 0;
  for (int ms = 0; ms < 120'000 && ended == 0; ++ms) {
    ended = waitpid(daemon_, &status, WNOHANG);
    if (ended == 0) usleep(1000);
  }
  if (ended == 0) {
    kill(daemon_, SIGKILL);
    ended = waitpid(daemon_, &status, 0);
  }
  EXPECT_EQ(ended, daemon_);
  EXPECT_EQ(status, 0);
}

}  // namespace vexa::test
