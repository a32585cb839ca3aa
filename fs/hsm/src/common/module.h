// The PKCS#11 module of the process, which all clients of the key store share.
#pragma once

#include <string>

#include "fs/common/mutex.h"

struct _CK_FUNCTION_LIST;

namespace vexa::fs::hsm {

// It is loaded and started for the first client, and unloaded after the last one. Only one thread
// at a time may call the module, holding mtx(), because a login, for instance, applies to the whole
// process.
class Module {
 public:
  static Module* i();

  Mutex& mtx() VEXA_RETURN_CAPABILITY(mtx_) { return mtx_; }

  // Each call needs a Release, even if the module couldn't be loaded.
  void Acquire() VEXA_EXCLUDES(mtx_);
  void Release() VEXA_EXCLUDES(mtx_);

  // Null when it isn't running.
  _CK_FUNCTION_LIST* p11() VEXA_REQUIRES(mtx_) { return p11_; }
  // Restarts the module: after a failure, some modules fail until that is done.
  void Restart() VEXA_EXCLUDES(mtx_);
  // Restarts the module if it has another back end. No sessions may be open.
  bool UseBackend(const std::string& backend) VEXA_REQUIRES(mtx_);

 private:
  void Load() VEXA_REQUIRES(mtx_);
  void Unload() VEXA_REQUIRES(mtx_);

  Mutex mtx_;
  int users_ VEXA_GUARDED_BY(mtx_) = 0;
  void* handle_ VEXA_GUARDED_BY(mtx_) = nullptr;
  _CK_FUNCTION_LIST* p11_ VEXA_GUARDED_BY(mtx_) = nullptr;
  // The settings name another back end than the primary one, and weren't changed back yet.
  bool settingsChanged_ VEXA_GUARDED_BY(mtx_) = false;
};

}  // namespace vexa::fs::hsm
