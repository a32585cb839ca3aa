#include "fs/hsm/src/common/backend.h"

#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/settings.h"

namespace vexa::fs::hsm {

// So often another process may change the settings just while the module starts.
constexpr int kMaxStarts = 100;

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

CK_RV startModule(CK_FUNCTION_LIST* p11, std::string* backend) {
  for (int i = 0; i < kMaxStarts; ++i) {
    if (!ReloadSettings()) return CKR_GENERAL_ERROR;
    *backend = getConfiguredBackend();
    if (const CK_RV rv = p11->C_Initialize(nullptr)) {
      HSM_LOG(kHsmError, "Error initializing PKCS#11 library: %lu", rv);
      return rv;
    }
    // The module has read them in between.
    if (ReloadSettings() && getConfiguredBackend() == *backend) return CKR_OK;
    p11->C_Finalize(nullptr);
  }
  return CKR_GENERAL_ERROR;
}

static bool SetBackend(const std::string& newBackend, bool* changed) {
  bool alternate;
  const std::string current = getConfiguredBackend(&alternate);
  if (current == newBackend) return true;
  HSM_LOG(kHsmInfo, "Current backend store type is %s. Setting alternate backend to %s",
          current.c_str(), newBackend.c_str());
  Configuration* const settings = Configuration::i();
  if (!alternate) settings->setBool("objectstore.usealtbackend", true);
  settings->setString("objectstore.altbackend", newBackend);
  if (!settings->store(SimpleConfigLoader::i())) return false;
  *changed = true;
  return true;
}

CK_RV restartModule(CK_FUNCTION_LIST* p11, const std::string& newBackend,
                    bool* hsm_config_changed) {
  p11->C_Finalize(nullptr);
  for (int i = 0; i < kMaxStarts; ++i) {
    if (!ReloadSettings() || !SetBackend(newBackend, hsm_config_changed)) return CKR_GENERAL_ERROR;
    std::string backend;
    if (const CK_RV rv = startModule(p11, &backend)) return rv;
    if (backend == newBackend) return CKR_OK;
    p11->C_Finalize(nullptr);
  }
  return CKR_GENERAL_ERROR;
}

CK_RV changeConfiguredBackendIfNeeded(CK_FUNCTION_LIST* p11, const std::string& newBackend,
                                      bool* hsm_config_changed) {
  if (getConfiguredBackend() == newBackend) return CKR_OK;
  return restartModule(p11, newBackend, hsm_config_changed);
}

void returnToPrimaryBackend() {
  Configuration* const settings = Configuration::i();
  if (!ReloadSettings() || !settings->getBool("objectstore.usealtbackend")) return;
  settings->setBool("objectstore.usealtbackend", false);
  settings->store(SimpleConfigLoader::i());
}

}  // namespace vexa::fs::hsm
