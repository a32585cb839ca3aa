// Which back end the PKCS#11 module for KMIP uses: "kmip", a server, or "file". The module reads
// that from the key store's settings when it starts, and keeps it. Other processes change the
// settings, too.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>

namespace vexa::fs::hsm {

// By the settings in memory; `useAltBackend` tells whether that is the alternate one.
std::string getConfiguredBackend(bool* useAltBackend = nullptr);

// Start and end the module. In between, getModuleBackend tells the back end that it has, whatever
// the settings say by now. A module that the program runs already is used as it is, and left to the
// program; for that one getModuleBackend goes by the settings.
CK_RV startModule(CK_FUNCTION_LIST* p11);
void stopModule(CK_FUNCTION_LIST* p11);
std::string getModuleBackend();

// Unless the module has this back end, or the program runs it: ends it, changes the settings and
// starts it anew. It must have no sessions; after a failure it isn't running. `hsm_config_changed`
// is set when the settings were changed, and never cleared.
CK_RV changeConfiguredBackendIfNeeded(CK_FUNCTION_LIST* p11, const std::string& newBackend,
                                      bool* hsm_config_changed);

// Lets the settings name the primary back end again. False when that can't be stored.
bool returnToPrimaryBackend();

}  // namespace vexa::fs::hsm
