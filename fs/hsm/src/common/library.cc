/*
 * Finds a PKCS#11 module on disk, loads it and hands out its entry point. Without an explicit
 * path, the search goes through the vendor directories and falls back to the default library. An
 * empty path and an empty error text together mean that nothing was found, which the caller has to
 * report itself.
 */
#include "fs/hsm/src/common/library.h"

#include <dlfcn.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <vector>

#include "fs/common/util.h"
#include "fs/hsm/src/common/log.h"

namespace vexa::fs::hsm {

namespace stdfs = std::filesystem;

static std::atomic<void*> lastModule;

// In the order of the directory; none when it can't be read.
static std::vector<stdfs::path> Entries(const stdfs::path& directory) {
  std::vector<stdfs::path> entries;
  std::error_code error;
  // A plain file in place of a directory sets the error as well, so stray files among the vendors
  // or versions give no entries.
  for (stdfs::directory_iterator it(directory, error), end; !error && it != end;
       it.increment(error)) {
    entries.push_back(it->path());
  }
  return entries;
}

static bool IsLibrary(const stdfs::path& path) {
  const std::string name = path.filename();
  std::error_code ignored;
  const size_t suffix = name.find(".so");  // a version may follow
  // At least one character must stand between "lib" and ".so": "libx.so.2" has its suffix at 4 and
  // passes, "lib.so" has it at 3 and doesn't.
  return name.starts_with("lib") && suffix != std::string::npos && suffix > 3 &&
         stdfs::is_regular_file(path, ignored);
}

static std::string VendorDirectory() { return VexaHome() + "/conf/hsm/pkcs11"; }
static std::string DefaultLibrary() { return VexaHome() + "/lib/libVexaPkcs11_kmip.so"; }

std::string searchedPlaces() {
  return VendorDirectory() + "/VENDOR/VERSION/lib*.so nor " + DefaultLibrary();
}

std::string find_pkcs11_library() {
  for (const stdfs::path& vendor : Entries(VendorDirectory())) {
    for (const stdfs::path& version : Entries(vendor)) {
      // The first match wins, and directories have no defined order, so with several libraries
      // installed the choice isn't predictable.
      for (const stdfs::path& file : Entries(version)) {
        if (!IsLibrary(file)) continue;
        HSM_LOG(kHsmDebug, "Found vendor library %s", file.c_str());
        return file;
      }
    }
  }
  const std::string byDefault = DefaultLibrary();
  const bool readable = access(byDefault.c_str(), R_OK) == 0;
  HSM_LOG(kHsmDebug, "No vendor library. The default library is %s%s", byDefault.c_str(),
          readable ? "" : ", which can't be read");
  return readable ? byDefault : "";
}

CK_C_GetFunctionList loadLibrary(const char* module, void** moduleHandle, std::string* pErrMsg) {
  pErrMsg->clear();
  const std::string path = module ? module : find_pkcs11_library();
  if (path.empty()) return nullptr;
  // With RTLD_NOW, a module with unresolved functions fails here instead of at some later call.
  void* const handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* const entry = handle ? dlsym(handle, "C_GetFunctionList") : nullptr;
  if (!entry) {
    // Must be fetched and copied before unloadLibrary, as dlclose may replace the loader's error
    // text.
    const char* const error = dlerror();
    *pErrMsg = error ? error : path + " has no C_GetFunctionList";
    unloadLibrary(handle);
    return nullptr;
  }
  *moduleHandle = lastModule = handle;
  return reinterpret_cast<CK_C_GetFunctionList>(entry);
}

void unloadLibrary(void* moduleHandle) {
  if (moduleHandle) dlclose(moduleHandle);
}

void* getP11LibraryPtr() { return lastModule; }

}  // namespace vexa::fs::hsm
