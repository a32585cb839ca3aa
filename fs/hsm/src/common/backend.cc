/*
 * Starts, stops and switches the PKCS#11 module, and records the back end it was started with.
 * Other processes can change the settings at any moment, so startModule reloads them before and
 * after C_Initialize and makes the record only if both readings agree. The record also tells, by
 * not being empty, that the module was started here; stopping and switching depend on that.
 * backendMtx covers single accesses to the record, not a whole start or switch.
 */
#include "fs/hsm/src/common/backend.h"

#include "fs/common/mutex.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/settings.h"

namespace vexa::fs::hsm {

// How often to start the module again if another process has just changed the settings.
constexpr int kMaxStarts = 100;

static Mutex backendMtx;
// Of the module that startModule started; empty when none runs.
static std::string& ModuleBackend() VEXA_REQUIRES(backendMtx) {
  // Never destroyed, so that it can still be used while the process exits.
  static auto* backend = new std::string;
  return *backend;
}
static void SetModuleBackend(const std::string& backend) {
  MutexLock l(backendMtx);
  ModuleBackend() = backend;
}

static bool IsOurs() {
  MutexLock l(backendMtx);
  return !ModuleBackend().empty();
}

std::string getModuleBackend() {
  {
    MutexLock l(backendMtx);
    if (!ModuleBackend().empty()) return ModuleBackend();
  }
  return getConfiguredBackend();
}

static bool ReloadSettings() {
  if (Configuration::i()->reload(SimpleConfigLoader::i())) return true;
  HSM_LOG(kHsmError, "Could not load the vexahsm configuration file");
  return false;
}

std::string getConfiguredBackend(bool* useAltBackend) {
  Configuration* const settings = Configuration::i();
  const std::string primary = settings->getString("objectstore.backend", "kmip");
  const bool alternate = settings->getBool("objectstore.usealtbackend", false);
  if (useAltBackend) *useAltBackend = alternate;
  return alternate ? settings->getString("objectstore.altbackend", "kmip") : primary;
}

CK_RV startModule(CK_FUNCTION_LIST* p11) {
  for (int i = 0; i < kMaxStarts; ++i) {
    if (!ReloadSettings()) return CKR_GENERAL_ERROR;
    const std::string backend = getConfiguredBackend();
    const CK_RV rv = p11->C_Initialize(nullptr);
    // The record stays as it is. If the program itself runs the module, it is empty, and
    // stopModule then does nothing.
    if (rv == CKR_CRYPTOKI_ALREADY_INITIALIZED) return CKR_OK;
    if (rv != CKR_OK) {
      HSM_LOG(kHsmError, "Error initializing PKCS#11 library: %lu (%s)", rv,
              get_p11_error_string(rv));
      return rv;
    }
    // The module has read them in between.
    if (ReloadSettings() && getConfiguredBackend() == backend) {
      SetModuleBackend(backend);
      return CKR_OK;
    }
    // It is unclear which back end the module has read, so it must end before the next try.
    p11->C_Finalize(nullptr);
  }
  return CKR_GENERAL_ERROR;
}

void stopModule(CK_FUNCTION_LIST* p11) {
  if (!IsOurs()) return;
  p11->C_Finalize(nullptr);
  SetModuleBackend("");
}

static bool SetBackend(const std::string& newBackend, bool* changed) {
  bool alternate;
  const std::string current = getConfiguredBackend(&alternate);
  if (current == newBackend) return true;
  HSM_LOG(kHsmInfo, "Current backend store type is %s. Setting alternate backend to %s",
          current.c_str(), newBackend.c_str());
  Configuration* const settings = Configuration::i();
  // The primary setting is left alone, so returnToPrimaryBackend only has to clear this flag.
  if (!alternate) settings->setBool("objectstore.usealtbackend", true);
  settings->setString("objectstore.altbackend", newBackend);
  if (!settings->store(SimpleConfigLoader::i())) return false;
  *changed = true;
  return true;
}

CK_RV changeConfiguredBackendIfNeeded(CK_FUNCTION_LIST* p11, const std::string& newBackend,
                                      bool* hsm_config_changed) {
  if (!IsOurs() || getModuleBackend() == newBackend) return CKR_OK;
  // startModule loads the settings anew and may find that another process has changed them since
  // SetBackend stored them. The check after it notices that, and the next round stops the module
  // and tries again.
  for (int i = 0; i < kMaxStarts; ++i) {
    stopModule(p11);
    if (!ReloadSettings() || !SetBackend(newBackend, hsm_config_changed)) return CKR_GENERAL_ERROR;
    if (const CK_RV rv = startModule(p11)) return rv;
    if (getModuleBackend() == newBackend) return CKR_OK;
  }
  stopModule(p11);
  return CKR_GENERAL_ERROR;
}

bool returnToPrimaryBackend() {
  Configuration* const settings = Configuration::i();
  if (!ReloadSettings()) return false;
  if (!settings->getBool("objectstore.usealtbackend")) return true;
  settings->setBool("objectstore.usealtbackend", false);
  return settings->store(SimpleConfigLoader::i());
}

}  // namespace vexa::fs::hsm
