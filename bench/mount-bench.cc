// A mounted cluster beside its two halves: the C file API alone, and a mount whose daemon answers
// from its own memory.
#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "bench/ratio.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "tests/support/cluster.h"
#include "tests/support/mounted.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Writes and reads a file of 1 GiB through a mounted cluster, through the C file API and through a
// mount that keeps its data in memory, and rates the first against the slower of the other two. It
// then measures how much memory open files cost the mount's daemon, and times the listing of a
// large directory. The write comparison has to come first, since it leaves the files that the read
// comparison uses. Any failed step ends the process through Check.
constexpr tSize kMiB = 1 << 20;
constexpr size_t kFile = size_t{1} << 30;

void Check(bool good, const char* what) {
  if (good) return;
  perror(what);
  // _exit doesn't flush stdio, so results printed earlier would be lost without this.
  fflush(stdout);
  _exit(1);
}

const std::string& Data() {
  static const std::string data = test::SomeBytes(64 * kMiB);
  return data;
}

void Write(const std::string& path) {
  const int fd = open(path.c_str(), O_CREAT | O_WRONLY | O_TRUNC, 0644);
  Check(fd >= 0, path.c_str());
  // Repeats the 64 MiB of data sixteen times: at 65 MiB the source is at 1 MiB again. The data's
  // size is a multiple of the piece, so no piece runs past its end.
  for (size_t at = 0; at < kFile; at += kMiB) {
    Check(write(fd, &Data()[at % Data().size()], kMiB) == kMiB, "write");
  }
  Check(close(fd) == 0, "close");
}

void Read(const std::string& path) {
  static std::vector<char> buffer(kMiB);
  const int fd = open(path.c_str(), O_RDONLY);
  // A length of 0 means up to the end of the file. Without this, pages cached by an earlier round
  // could answer the reads and the daemon would hardly be asked.
  posix_fadvise(fd, 0, 0, POSIX_FADV_DONTNEED);  // of what the kernel keeps
  size_t done = 0;
  // Short reads are fine, since only the sum counts. An error ends the loop like the end of the
  // file does, and so does a failed open; the check of the sum then catches both.
  for (ssize_t n; (n = read(fd, buffer.data(), buffer.size())) > 0;) done += static_cast<size_t>(n);
  Check(done == kFile, "read");
  close(fd);
}

void WriteByApi(hdfsFS fs, const char* path) {
  hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY, 0, 0, 0);
  Check(file, "create");
  for (size_t at = 0; at < kFile; at += kMiB) {
    Check(hdfsWrite(fs, file, &Data()[at % Data().size()], kMiB) == kMiB, "write");
  }
  Check(hdfsCloseFile(fs, file) == 0, "close");
}

void ReadByApi(hdfsFS fs, const char* path) {
  static std::vector<char> buffer(kMiB);
  hdfsFile file = hdfsOpenFile(fs, path, O_RDONLY, 0, 0, 0);
  Check(file, "open");
  size_t done = 0;
  for (tSize n; (n = hdfsRead(fs, file, buffer.data(), kMiB)) > 0;) done += static_cast<size_t>(n);
  Check(done == kFile, "read");
  hdfsCloseFile(fs, file);
}

// How fast a mount is in units of the slower of its halves: medians of seven rounds.
template <typename Mount, typename Api, typename Memory>
void CompareWithSlower(const char* what, Mount mount, Api api, Memory memory) {
  constexpr int kRounds = 7;
  std::array<double, kRounds> toApi, toMemory, seconds;
  // Round -1 runs everything once without recording it. The three are timed in turn within each
  // round, so a slow spell of the machine tends to hit all of them.
  for (int i = -1; i < kRounds; ++i) {
    const double ours = bench::Seconds(mount);
    const double apis = bench::Seconds(api), memorys = bench::Seconds(memory);
    if (i < 0) continue;  // warms up
    seconds[i] = ours;
    // Time of the half divided by time of the mount: if the API takes 1.2 s and the mount 2 s, the
    // mount reaches 0.6 of the API's speed. The slower half gives the larger ratio, which is why
    // the larger median is printed.
    toApi[i] = apis / ours;
    toMemory[i] = memorys / ours;
  }
  // Each array is sorted by itself, so the three medians may come from different rounds.
  for (auto* values : {&toApi, &toMemory, &seconds}) std::sort(values->begin(), values->end());
  constexpr int kMedian = kRounds / 2;
  const bool apiIsSlower = toApi[kMedian] > toMemory[kMedian];
  printf("%-36s %5.2f x %s (%.3g MB/s)\n", what, std::max(toApi[kMedian], toMemory[kMedian]),
         apiIsSlower ? "C file API alone" : "mount of memory", kFile / 1e6 / seconds[kMedian]);
}

// Finds the resident memory in the kernel's status text, where it's given in KiB; atol skips the
// blanks after the label. The result is 0 if there's no such line, as when the process is gone.
long ResidentKiB(pid_t process) {
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmRSS:")) return atol(&line[6]);
  }
  return 0;
}

void OpenFiles(const test::Mounted& mounted) {
  constexpr int kFiles = 1000;
  std::vector<int> files;
  const auto openOne = [&](int i) {
    const std::string path = mounted.path() + "/open" + std::to_string(i % 10);
    files.push_back(open(path.c_str(), O_CREAT | O_RDWR, 0644));
    Check(files.back() >= 0, "open");
  };
  // Ten opens create the files before the first measurement, so that the difference covers only
  // the thousand further opens of these same files.
  for (int i = 0; i < 10; ++i) openOne(i);
  const long before = ResidentKiB(mounted.daemon());
  for (int i = 0; i < kFiles; ++i) openOne(i);
  printf("%-36s %5.1f MiB (32)\n", "1000 open files that nobody reads",
         static_cast<double>(ResidentKiB(mounted.daemon()) - before) / 1024);
  // The files are closed only after the second measurement, which must see them all open.
  for (const int fd : files) close(fd);
}

void Listing(hdfsFS fs, const test::Mounted& mounted) {
  constexpr int kEntries = 100'000;
  Check(hdfsCreateDirectory(fs, "/many") == 0, "mkdir");
  for (int i = 0; i < kEntries; ++i) {
    hdfsFile file = hdfsOpenFile(fs, ("/many/" + std::to_string(i)).c_str(), O_WRONLY, 0, 0, 0);
    Check(file && hdfsCloseFile(fs, file) == 0, "create");
  }
  const std::string path = mounted.path() + "/many";
  bench::Compare(
      "list 100,000 entries (0.5)", "hdfsListDirectory", kEntries,
      [&] {
        DIR* const dir = opendir(path.c_str());
        int count = 0;
        while (readdir(dir)) ++count;
        closedir(dir);
        // Unlike hdfsListDirectory below, readdir also returns "." and "..".
        Check(count == kEntries + 2, "list");
      },
      [&] {
        int count = 0;
        hdfsFileInfo* const entries = hdfsListDirectory(fs, "/many", &count);
        Check(count == kEntries, "list");
        hdfsFreeFileInfo(entries, count);
      },
      "M/s");
}

int Run() {
  if (!test::Mounted::IsPossible()) {
    puts("mounting needs root and /dev/fuse");
    return 0;
  }
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  // Both mounts are declared after the cluster and so are destroyed before it.
  const test::Mounted mounted(cluster.home());
  const test::Mounted memory(cluster.home(), {"--memory"});
  const std::string file = mounted.path() + "/file", plain = memory.path() + "/file";
  hdfsFS fs = hdfsConnect("default", 0);
  Check(fs, "connect");
  CompareWithSlower(
      "write through a mount (0.6)", [&] { Write(file); }, [&] { WriteByApi(fs, "/other"); },
      [&] { Write(plain); });
  CompareWithSlower(
      "read through a mount (0.7)", [&] { Read(file); }, [&] { ReadByApi(fs, "/other"); },
      [&] { Read(plain); });
  OpenFiles(mounted);
  Listing(fs, mounted);
  return 0;
}

}  // namespace
}  // namespace vexa::fs

int main() { return vexa::fs::Run(); }
