/*
 * Filters, formats and appends entries to the key store's log file. Each entry opens and closes
 * the file anew, so the functions here share nothing but the level. The process that creates the
 * file also hands it to the administrator, and that step logs in turn.
 */
#include "fs/hsm/src/common/log.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "fs/common/clock.h"
#include "fs/common/util.h"
#include "fs/hsm/src/common/administrator.h"

namespace vexa::fs::hsm {

static std::atomic<int> vexaHSMLogLevel{kHsmInfo};

// A lower number is more severe. With the level at 6 (INFO), entries of 3, 4 and 6 are written and
// those of 7 are dropped.
constexpr struct {
  int level;
  const char* name;
} kLevels[] = {
    {kHsmError, "ERROR"}, {kHsmWarning, "WARNING"}, {kHsmInfo, "INFO"}, {kHsmDebug, "DEBUG"}};

bool setLogLevel(const std::string& level) {
  for (const auto& known : kLevels) {
    if (level == known.name) {
      vexaHSMLogLevel = known.level;
      return true;
    }
  }
  HSM_LOG(kHsmError, "Unknown value (%s) for log.level in configuration", level.c_str());
  return false;
}

std::string getLogLevelString(int level) {
  for (const auto& known : kLevels) {
    if (level == known.level) return known.name;
  }
  return "UNKNOWN LOG LEVEL";
}

// Gives a log file that this process has just made to the cluster's administrator.
static void GiveToAdministrator(int fd, const char* path) {
  uint32_t uid, gid;
  if (get_vexa_uid_and_gid(&uid, &gid) != 0) {
    HSM_LOG(kHsmError, "Cannot get UID and/or GID of vexa cluster administrator");
  } else if (fchown(fd, uid, gid) != 0) {
    HSM_LOG(kHsmError, "Unable to set UID and GID of object file %s to vexa user %d:%d. Status: %d",
            path, uid, gid, errno);
  } else {
    HSM_LOG(kHsmInfo, "Successfully set object file (%s) ownership to Vexa administrator (%d:%d)",
            path, uid, gid);
  }
}

static std::string Prefix(int level, const char* functionName, const char* fileName, int lineNo) {
  const time_t now = clk::WallSec();
  char time[32] = "";
  ctime_r(&now, time);
  std::string text(time);
  // ctime_r ends its text with a newline, which would split the entry.
  if (text.ends_with('\n')) text.pop_back();
  text += " " + getLogLevelString(level) + " ";
  if (!fileName) return text;
  text += std::string(fileName) + "(" + std::to_string(lineNo) + ") ";
  return functionName ? text + functionName + ": " : text;
}

}  // namespace vexa::fs::hsm

using namespace vexa::fs;

void vexaHSMLog(bool printInfo, bool newLine, int level, const char* functionName,
                const char* fileName, int lineNo, const char* format, ...) {
  if (level > hsm::vexaHSMLogLevel) return;
  // Callers may log between a failed call and their own look at errno, so it is restored at the
  // end.
  const int savedErrno = errno;
  char message[4096];
  va_list args;
  va_start(args, format);
  // Longer messages are cut to 4095 characters.
  vsnprintf(message, sizeof message, format, args);
  va_end(args);
  std::string line;
  if (printInfo) line = hsm::Prefix(level, functionName, fileName, lineNo);
  line += message;
  if (newLine) line += '\n';

  const std::string path = VexaHome() + "/logs/vexahsm.log";
  constexpr int kFlags = O_WRONLY | O_APPEND | O_CLOEXEC;
  int fd = open(path.c_str(), kFlags);
  bool made = false;
  if (fd < 0 && errno == ENOENT) {
    // O_EXCL lets just one process create the file, so `made` is true for that one alone and the
    // others leave the owner as it is.
    fd = open(path.c_str(), kFlags | O_CREAT | O_EXCL, 0666);
    made = fd >= 0;
    if (fd < 0 && errno == EEXIST) fd = open(path.c_str(), kFlags);  // another process was faster
  }
  fd = KeepOffStandardStreams(fd);
  if (fd < 0) {
    fprintf(stderr, "Unable to open log file %s for writing\n", path.c_str());
  } else {
    // One write: entries of several threads and processes don't mix.
    if (write(fd, line.data(), line.size()) < 0) {
      fprintf(stderr, "Unable to write to log file %s\n", path.c_str());
    }
    // This calls vexaHSMLog again. The file exists by now, so the inner calls find it with the
    // first open and don't come back here.
    if (made) hsm::GiveToAdministrator(fd, path.c_str());
    close(fd);
  }
  errno = savedErrno;
}
