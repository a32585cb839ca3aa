/*
 * Asks the system and /proc for facts about this process, and wraps descriptor and log file work
 * in small functions. GetProcessStartTime parses what ReadFileHead returns, and
 * CheckLogFileRollOver renames files before RedirectStream swaps the file beneath each stream. No
 * function keeps state between calls.
 */
#include "fs/common/util.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cinttypes>
#include <cstdlib>
#include <cstring>

namespace vexa::fs {

std::string VexaHome() {
  const char* home = getenv("VEXA_HOME");
  return home ? home : "/opt/vexa";
}

int ReadFileHead(const std::string& path, size_t max, std::string* content, uint32_t* owner) {
  content->clear();
  // O_NONBLOCK: another user may have put a pipe into /tmp, which must not block us.
  const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (fd < 0) return errno;
  struct stat st;
  // Asked of the open descriptor, so the owner is that of the file being read even if the path is
  // replaced meanwhile. ~0u stands for unknown.
  if (owner) *owner = fstat(fd, &st) == 0 ? st.st_uid : ~0u;
  int err = 0;
  char buf[4096];
  while (content->size() < max) {
    const ssize_t n = read(fd, buf, std::min(sizeof buf, max - content->size()));
    if (n > 0) {
      content->append(buf, static_cast<size_t>(n));
    } else if (n == 0) {
      break;
    } else if (errno != EINTR) {
      err = errno;
      break;
    }
  }
  close(fd);
  return err;
}

bool IsTrustedOwner(uint32_t uid) { return uid == 0 || uid == geteuid(); }

int KeepOffStandardStreams(int fd) {
  if (fd < 0 || fd > STDERR_FILENO) return fd;
  // Takes the lowest free number from 3 up. The old descriptor is closed even if this fails, and
  // errno is saved since close may change it.
  const int moved = fcntl(fd, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int err = errno;
  close(fd);
  errno = err;
  return moved;
}

std::vector<uint32_t> GetProcessGroups() {
  std::vector<uint32_t> all;
  int n = getgroups(0, nullptr);
  while (n > 0) {
    all.resize(static_cast<size_t>(n));
    const int got = getgroups(n, all.data());
    if (got >= 0) {
      all.resize(static_cast<size_t>(got));
      break;
    }
    n = errno == EINVAL ? getgroups(0, nullptr) : -1;  // there are more now
    all.clear();
  }
  const gid_t effective = getegid();
  // The system may or may not list the effective group, so it is removed first to appear exactly
  // once.
  std::erase(all, effective);
  all.insert(all.begin(), effective);
  return all;
}

uint64_t GetProcessStartTime() {
  static constexpr char kFile[] = "/proc/self/stat";
  std::string stat;
  if (const int err = ReadFileHead(kFile, 2046, &stat)) {
    fprintf(stderr, "%s: %s\n", kFile, strerror(err));
    return 0;
  }
  // The program's name stands in parentheses and may itself hold some, and blanks. The start time
  // is the 20th field after it.
  size_t pos = stat.rfind(')');
  // The first blank found follows the parenthesis, so the 20th stands right before the wanted
  // field.
  for (int i = 0; i < 20 && pos != std::string::npos; ++i) pos = stat.find(' ', pos + 1);
  return pos == std::string::npos ? 0 : strtoull(stat.c_str() + pos + 1, nullptr, 10);
}

int GetVMInfo(VMInfo* info) {
  *info = {};
  const std::string path = "/proc/" + std::to_string(getpid()) + "/status";
  FILE* f = fopen(path.c_str(), "re");
  if (!f) {
    const int err = errno;
    fprintf(stderr, "Unable to open %s. %s, %d.", path.c_str(), strerror(err), err);
    return err;
  }
  char line[256];
  while (fgets(line, sizeof line, f) && !(info->vmData && info->vmRSS)) {
    // A line that matches neither pattern changes nothing, so a value that is absent stays 0.
    sscanf(line, "VmData: %" SCNu64, &info->vmData);
    sscanf(line, "VmRSS: %" SCNu64, &info->vmRSS);
  }
  fclose(f);
  return 0;
}

int safe_itoa(int64_t value, char* buf, size_t len) {
  if (len == 0) return 0;
  char digits[24];
  const char* end = std::to_chars(digits, digits + sizeof digits, value).ptr;
  // One byte is kept for the NUL: 12345 with len 4 gives n = 3 and the text 345. A minus sign can
  // be cut off the same way.
  const size_t n = std::min(static_cast<size_t>(end - digits), len - 1);
  memcpy(buf, end - n, n);
  buf[n] = '\0';
  return static_cast<int>(n);
}

int RedirectStream(FILE* stream, const std::string& path) {
  const int fd = open(path.c_str(), O_RDWR | O_APPEND | O_CREAT | O_CLOEXEC, 0666);
  if (fd < 0) return errno;
  // Other threads may be writing to the stream: it keeps its descriptor.
  fflush(stream);
  const int old = fileno(stream);
  // dup3 sets this flag anew, so the stream's present close-on-exec setting is carried over.
  const int closeOnExec = fcntl(old, F_GETFD) & FD_CLOEXEC ? O_CLOEXEC : 0;
  const int err = dup3(fd, old, closeOnExec) < 0 ? errno : 0;
  close(fd);
  return err;
}

int CheckLogFileRollOver(const char* name, uint64_t maxSizeMb, int maxFiles, FILE* stream,
                         FILE* stream2) {
  if (!name) return 0;
  struct stat st;
  if (stat(name, &st) != 0) return errno;
  if (static_cast<uint64_t>(st.st_size) < maxSizeMb << 20 || maxFiles < 2) return 0;

  const std::string base = std::string(name) + ".";
  // Goes from the highest number down so that no file is overwritten before it has moved. With
  // maxFiles 4, .2 becomes .3, replacing the oldest, then .1 becomes .2.
  for (int k = maxFiles - 2; k > 0; --k) {
    rename((base + std::to_string(k)).c_str(), (base + std::to_string(k + 1)).c_str());
  }
  rename(name, (base + "1").c_str());

  int err = 0;
  for (FILE* s : {stream, stream2}) {
    // The second stream is redirected even if the first fails; the last error is returned.
    if (const int failed = s ? RedirectStream(s, name) : 0) err = failed;
  }
  return err;
}

}  // namespace vexa::fs

extern "C" {
const char* getVexaBuildVersion() { return VEXA_BUILD_VERSION; }
const char* getVexaBuildVersionId() {
  return "$Id: vexa-version: " VEXA_BUILD_VERSION " " VEXA_BUILD_REVISION " $";
}
}
