// Which back end the PKCS#11 module for KMIP uses: "kmip", a server, or "file". The module reads
// that from the key store's settings when it starts, and keeps it. Other processes change the
// settings, too.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>

namespace vexa::fs::hsm {

// By the settings in memory; `useAltBackend` tells whether that is the alternate one.
std::string getConfiguredBackend(bool* useAltBackend = nullptr);

// Starts the module, and tells which back end it has.
CK_RV startModule(CK_FUNCTION_LIST* p11, std::string* backend);

// Ends the module, which must have no sessions, changes the settings and starts it with another
// back end. After a failure it isn't running. `hsm_config_changed` is set when the settings were
// changed, and never cleared.
CK_RV restartModule(CK_FUNCTION_LIST* p11, const std::string& newBackend, bool* hsm_config_changed);

// The same for who started the module himself; does nothing when the settings name this back end.
CK_RV changeConfiguredBackendIfNeeded(CK_FUNCTION_LIST* p11, const std::string& newBackend,
                                      bool* hsm_config_changed);

// Lets the settings name the primary back end again.
void returnToPrimaryBackend();

}  // namespace vexa::fs::hsm
