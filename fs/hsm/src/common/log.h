// The key store's own log, VEXA_HOME/logs/vexahsm.log.
//
//   HSM_LOG(kHsmError, "Slot %lu failed to open a session (error:%lx)", slot, rv);
//
// Callers never see an error from logging. Any thread may log. Never log keys or PINs.
#pragma once

#include <string>

namespace vexa::fs::hsm {

enum HsmLogLevel { kHsmError = 3, kHsmWarning = 4, kHsmInfo = 6, kHsmDebug = 7 };

// Sets the level: "ERROR", "WARNING", "INFO" (the default) or "DEBUG". False for any other text,
// which changes nothing.
bool setLogLevel(const std::string& level);
std::string getLogLevelString(int level);

// The name of a return value of PKCS#11. In p11_errors.cc.
const char* get_p11_error_string(unsigned long rv);

}  // namespace vexa::fs::hsm

// Writes an entry; with `printInfo`, it begins with the time, the level and the place in the
// source.
extern "C" void vexaHSMLog(bool printInfo, bool newLine, int level, const char* functionName,
                           const char* fileName, int lineNo, const char* format, ...)
    __attribute__((format(printf, 7, 8)));

#define HSM_LOG(level, ...) \
  vexaHSMLog(true, true, level, __func__, __FILE_NAME__, __LINE__, __VA_ARGS__)
