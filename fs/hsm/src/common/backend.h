// Which back end the PKCS#11 module for KMIP uses: "kmip", a server, or "file". The module reads
// that from the key store's settings only when it starts. Other processes may change the settings,
// too.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>

namespace vexa::fs::hsm {

// The back end according to the settings in memory; `useAltBackend` tells whether that is the
// alternate one.
std::string getConfiguredBackend(bool* useAltBackend = nullptr);

// Start and end the module. In between, getModuleBackend tells which back end it uses, even if the
// settings have changed. If the program itself already runs the module, it is neither started nor
// ended here, and getModuleBackend relies on the settings.
CK_RV startModule(CK_FUNCTION_LIST* p11);
void stopModule(CK_FUNCTION_LIST* p11);
std::string getModuleBackend();

// If the module has another back end, and the program itself doesn't run it: ends it, changes the
// settings and starts it again. It must have no sessions; after a failure it isn't running.
// `hsm_config_changed` is set when the settings were changed, and never cleared.
CK_RV changeConfiguredBackendIfNeeded(CK_FUNCTION_LIST* p11, const std::string& newBackend,
                                      bool* hsm_config_changed);

// Changes the settings back to the primary back end. False when they can't be stored.
bool returnToPrimaryBackend();

}  // namespace vexa::fs::hsm
