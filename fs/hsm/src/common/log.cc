#include "fs/hsm/src/common/log.h"

#include <fcntl.h>
#include <p11-kit/pkcs11.h>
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

const char* get_p11_error_string(unsigned long rv) {
#define ROW(name) {name, #name},
  static constexpr struct {
    unsigned long rv;
    const char* name;
  } kNames[] = {
      ROW(CKR_OK) ROW(CKR_CANCEL) ROW(CKR_HOST_MEMORY) ROW(CKR_SLOT_ID_INVALID) ROW(
          CKR_GENERAL_ERROR) ROW(CKR_FUNCTION_FAILED) ROW(CKR_ARGUMENTS_BAD) ROW(CKR_NO_EVENT)
          ROW(CKR_NEED_TO_CREATE_THREADS) ROW(CKR_CANT_LOCK) ROW(CKR_ATTRIBUTE_READ_ONLY) ROW(
              CKR_ATTRIBUTE_SENSITIVE) ROW(CKR_ATTRIBUTE_TYPE_INVALID)
              ROW(CKR_ATTRIBUTE_VALUE_INVALID) ROW(CKR_ACTION_PROHIBITED) ROW(CKR_DATA_INVALID) ROW(
                  CKR_DATA_LEN_RANGE) ROW(CKR_DEVICE_ERROR) ROW(CKR_DEVICE_MEMORY)
                  ROW(CKR_DEVICE_REMOVED) ROW(CKR_ENCRYPTED_DATA_INVALID) ROW(
                      CKR_ENCRYPTED_DATA_LEN_RANGE) ROW(CKR_FUNCTION_CANCELED)
                      ROW(CKR_FUNCTION_NOT_PARALLEL) ROW(CKR_FUNCTION_NOT_SUPPORTED) ROW(
                          CKR_KEY_HANDLE_INVALID) ROW(CKR_KEY_SIZE_RANGE)
                          ROW(CKR_KEY_TYPE_INCONSISTENT) ROW(CKR_KEY_NOT_NEEDED) ROW(
                              CKR_KEY_CHANGED) ROW(CKR_KEY_NEEDED) ROW(CKR_KEY_INDIGESTIBLE)
                              ROW(CKR_KEY_FUNCTION_NOT_PERMITTED) ROW(CKR_KEY_NOT_WRAPPABLE) ROW(
                                  CKR_KEY_UNEXTRACTABLE) ROW(CKR_MECHANISM_INVALID)
                                  ROW(CKR_MECHANISM_PARAM_INVALID) ROW(CKR_OBJECT_HANDLE_INVALID) ROW(
                                      CKR_OPERATION_ACTIVE) ROW(CKR_OPERATION_NOT_INITIALIZED)
                                      ROW(CKR_PIN_INCORRECT) ROW(CKR_PIN_INVALID) ROW(CKR_PIN_LEN_RANGE) ROW(CKR_PIN_EXPIRED) ROW(
                                          CKR_PIN_LOCKED) ROW(CKR_SESSION_CLOSED)
                                          ROW(CKR_SESSION_COUNT) ROW(CKR_SESSION_HANDLE_INVALID) ROW(CKR_SESSION_PARALLEL_NOT_SUPPORTED) ROW(
                                              CKR_SESSION_READ_ONLY) ROW(CKR_SESSION_EXISTS) ROW(CKR_SESSION_READ_ONLY_EXISTS) ROW(CKR_SESSION_READ_WRITE_SO_EXISTS)
                                              ROW(CKR_SIGNATURE_INVALID) ROW(CKR_SIGNATURE_LEN_RANGE) ROW(
                                                  CKR_TEMPLATE_INCOMPLETE) ROW(CKR_TEMPLATE_INCONSISTENT)
                                                  ROW(CKR_TOKEN_NOT_PRESENT) ROW(CKR_TOKEN_NOT_RECOGNIZED) ROW(
                                                      CKR_TOKEN_WRITE_PROTECTED) ROW(CKR_UNWRAPPING_KEY_HANDLE_INVALID)
                                                      ROW(CKR_UNWRAPPING_KEY_SIZE_RANGE) ROW(
                                                          CKR_UNWRAPPING_KEY_TYPE_INCONSISTENT) ROW(CKR_USER_ALREADY_LOGGED_IN)
                                                          ROW(
                                                              CKR_USER_NOT_LOGGED_IN) ROW(CKR_USER_PIN_NOT_INITIALIZED)
                                                              ROW(CKR_USER_TYPE_INVALID) ROW(CKR_USER_ANOTHER_ALREADY_LOGGED_IN) ROW(
                                                                  CKR_USER_TOO_MANY_TYPES) ROW(CKR_WRAPPED_KEY_INVALID)
                                                                  ROW(CKR_WRAPPED_KEY_LEN_RANGE) ROW(CKR_WRAPPING_KEY_HANDLE_INVALID) ROW(
                                                                      CKR_WRAPPING_KEY_SIZE_RANGE) ROW(CKR_WRAPPING_KEY_TYPE_INCONSISTENT)
                                                                      ROW(CKR_RANDOM_SEED_NOT_SUPPORTED) ROW(
                                                                          CKR_RANDOM_NO_RNG) ROW(CKR_DOMAIN_PARAMS_INVALID)
                                                                          ROW(CKR_BUFFER_TOO_SMALL) ROW(
                                                                              CKR_SAVED_STATE_INVALID) ROW(CKR_INFORMATION_SENSITIVE)
                                                                              ROW(CKR_STATE_UNSAVEABLE) ROW(
                                                                                  CKR_CRYPTOKI_NOT_INITIALIZED)
                                                                                  ROW(CKR_CRYPTOKI_ALREADY_INITIALIZED) ROW(
                                                                                      CKR_MUTEX_BAD) ROW(CKR_MUTEX_NOT_LOCKED)
                                                                                      ROW(CKR_NEW_PIN_MODE) ROW(
                                                                                          CKR_NEXT_OTP) ROW(CKR_EXCEEDED_MAX_ITERATIONS)
                                                                                          ROW(CKR_FIPS_SELF_TEST_FAILED) ROW(
                                                                                              CKR_LIBRARY_LOAD_FAILED)
                                                                                              ROW(CKR_PIN_TOO_WEAK) ROW(
                                                                                                  CKR_PUBLIC_KEY_INVALID)
                                                                                                  ROW(CKR_FUNCTION_REJECTED)
                                                                                                      ROW(CKR_VENDOR_DEFINED)};
#undef ROW
  for (const auto& known : kNames) {
    if (rv == known.rv) return known.name;
  }
  return "UNKNOWN_PKCS11_ERROR";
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
  const int savedErrno = errno;
  char message[4096];
  va_list args;
  va_start(args, format);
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
    fd = open(path.c_str(), kFlags | O_CREAT | O_EXCL, 0666);
    made = fd >= 0;
    if (fd < 0 && errno == EEXIST) fd = open(path.c_str(), kFlags);  // another was faster
  }
  fd = KeepOffStandardStreams(fd);
  if (fd < 0) {
    fprintf(stderr, "Unable to open log file %s for writing\n", path.c_str());
  } else {
    // One write: entries of several threads and processes don't mix.
    if (write(fd, line.data(), line.size()) < 0) {
      fprintf(stderr, "Unable to write to log file %s\n", path.c_str());
    }
    if (made) hsm::GiveToAdministrator(fd, path.c_str());
    close(fd);
  }
  errno = savedErrno;
}
