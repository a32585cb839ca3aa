// The PKCS#11 module through which the key store reaches its token: a shared library that is
// loaded when it is needed.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>

namespace vexa::fs::hsm {

// That of a vendor, VEXA_HOME/conf/hsm/pkcs11/VENDOR/VERSION/lib..., else the one for KMIP servers
// in VEXA_HOME/lib. Empty when there is none.
std::string find_pkcs11_library();
// Where it looks, for messages.
std::string searchedPlaces();

// The module's way in, or null with the loader's error text, which is empty when there is no
// module. Without a path it loads what find_pkcs11_library finds.
CK_C_GetFunctionList loadLibrary(const char* module, void** moduleHandle, std::string* pErrMsg);
void unloadLibrary(void* moduleHandle);
// What loadLibrary opened last.
void* getP11LibraryPtr();

}  // namespace vexa::fs::hsm
