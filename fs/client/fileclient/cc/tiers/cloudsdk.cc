/*
 * Loads the cloud SDK at run time and looks up its functions by name, so the client also runs
 * where the library isn't installed. InitForVcdReads does this once for the process and keeps the
 * outcome; on null, its callers have to read another way.
 */
#include "fs/client/fileclient/cc/tiers/cloudsdk.h"

#include <dlfcn.h>

#include "fs/common/gtrace.h"
#include "fs/common/libutils.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

namespace vexa::fs {

// The type is taken from the pointer to be filled, so the cast fits each field.
template <typename Function>
static bool Find(void* library, const std::string& path, const char* name, Function* function) {
  *function = reinterpret_cast<Function>(dlsym(library, name));
  if (*function) return true;
  TRACE(Client, ERROR, "symbol %s not found in library %s", name, path.c_str());
  return false;
}

bool LoadCloudSdk(const std::string& path, CloudSdk* sdk) {
  void* const library = dlopen(path.c_str(), RTLD_LAZY | utils::DeepBind());
  if (!library) {
    TRACE(Client, ERROR, "Failed to load the library %s, errno %s", path.c_str(), dlerror());
    return false;
  }
  TRACE(Client, INFO, "Loaded the library %s", path.c_str());
  void (*initECClientGTrace)(GTrace*) = nullptr;
  if (!Find(library, path, "initECClientGTrace", &initECClientGTrace)) return false;
  // The library gets the client's trace object before any of its other functions is handed out.
  initECClientGTrace(GT);
  // Stops at the first one missing, so after false the struct may be partly filled.
  return Find(library, path, "createECClient", &sdk->createECClient) &&
         Find(library, path, "deleteECClient", &sdk->deleteECClient) &&
         Find(library, path, "getECObjectLocationInfo", &sdk->getECObjectLocationInfo);
}

const CloudSdk* InitForVcdReads() {
  static CloudSdk sdk;
  // Threads that come during the first call wait until it is done, and then see the filled struct.
  static const bool isLoaded = [] {
    const bool loaded = LoadCloudSdk(VexaHome() + "/lib/libVexaCloudSdk.so", &sdk);
    TRACE(Client, INFO, "%s",
          loaded ? "Successfully loaded libVexaCloudSdk and required symbols for direct tiered read"
                 : "Falling back to read using SORNGateway for EC tiered data");
    return loaded;
  }();
  return isLoaded ? &sdk : nullptr;
}

}  // namespace vexa::fs
