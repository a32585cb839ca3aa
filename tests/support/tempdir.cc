#include "tests/support/tempdir.h"

#include <stdlib.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

namespace vexa::test {
namespace {

struct TempDirs {
  ~TempDirs() {
    if (getpid() != process) return;  // in a forked child
    std::error_code ignored;
    for (const std::string& name : names) std::filesystem::remove_all(name, ignored);
  }
  const pid_t process = getpid();
  std::vector<std::string> names = {};
};

}  // namespace

std::string MakeTempDir() {
  static TempDirs dirs;
  std::string name = "/tmp/vexa-test-XXXXXX";
  if (!mkdtemp(name.data())) abort();
  return dirs.names.emplace_back(name);
}

std::string MakeHome() {
  const std::string home = MakeTempDir();
  std::filesystem::create_directory(home + "/conf");
  setenv("VEXA_HOME", home.c_str(), 1);
  return home;
}

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace vexa::test
