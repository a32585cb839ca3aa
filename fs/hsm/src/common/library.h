// Loads the PKCS#11 module through which the key store reaches its token: a shared library.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>

namespace vexa::fs::hsm {

// A vendor's module, VEXA_HOME/conf/hsm/pkcs11/VENDOR/VERSION/lib..., else the one for KMIP servers
// in VEXA_HOME/lib. Empty when there is none.
std::string find_pkcs11_library();
// The places that it searches, for messages.
std::string searchedPlaces();

// Gives the module's entry function, or null with the loader's error text, which is empty when
// there is no module. If `module` is null, it loads what find_pkcs11_library finds.
CK_C_GetFunctionList loadLibrary(const char* module, void** moduleHandle, std::string* pErrMsg);
void unloadLibrary(void* moduleHandle);
// The library that loadLibrary opened last.
void* getP11LibraryPtr();

}  // namespace vexa::fs::hsm
