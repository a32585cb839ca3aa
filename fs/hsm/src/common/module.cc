/*
 * Counts the clients of the process's one PKCS#11 module and loads, starts, stops and unloads it
 * for them. The function list p11_ is set only while the module runs; Load and Unload keep it in
 * step with handle_, under the mutex.
 */
#include "fs/hsm/src/common/module.h"

#include "fs/hsm/src/common/backend.h"
#include "fs/hsm/src/common/library.h"
#include "fs/hsm/src/common/log.h"

namespace vexa::fs::hsm {

Module* Module::i() {
  // Never deleted, so it can still be used while the process exits.
  static auto* instance = new Module;
  return instance;
}

void Module::Load() {
  std::string error;
  const CK_C_GetFunctionList getFunctions = loadLibrary(nullptr, &handle_, &error);
  if (!getFunctions) {
    if (error.empty()) error = "there is neither " + searchedPlaces();
    HSM_LOG(kHsmError, "Error loading PKCS#11 library: %s", error.c_str());
    return;
  }
  CK_FUNCTION_LIST* functions = nullptr;
  const CK_RV rv = getFunctions(&functions);
  if (rv != CKR_OK || !functions) {
    HSM_LOG(kHsmError, "Error initializing PKCS#11 library: %lu (%s)", rv,
            get_p11_error_string(rv));
  } else if (startModule(functions) == CKR_OK) {
    p11_ = functions;
    return;
  }
  Unload();
}

void Module::Unload() {
  p11_ = nullptr;
  unloadLibrary(handle_);
  handle_ = nullptr;
}

void Module::Acquire() {
  MutexLock l(mtx_);
  ++users_;
  // After a failed load p11_ is still null, so each further client tries again.
  if (!p11_) Load();
}

void Module::Restart() {
  MutexLock l(mtx_);
  HSM_LOG(kHsmInfo, "Starting the PKCS#11 library anew");
  if (p11_) stopModule(p11_);
  // The function list belongs to the unloaded library: clients must call p11() again afterwards.
  Unload();
  Load();
}

void Module::Release() {
  MutexLock l(mtx_);
  if (--users_ > 0) return;
  if (p11_) stopModule(p11_);
  // When that fails, the next last user tries again.
  if (settingsChanged_) settingsChanged_ = !returnToPrimaryBackend();
  Unload();
}

bool Module::UseBackend(const std::string& backend) {
  if (!p11_) return false;
  if (changeConfiguredBackendIfNeeded(p11_, backend, &settingsChanged_) == CKR_OK) return true;
  Unload();  // the next client tries anew
  return false;
}

}  // namespace vexa::fs::hsm
