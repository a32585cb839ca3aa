// The PKCS#11 module of the process, which all clients of the key store share.
#pragma once

#include <string>

#include "fs/common/mutex.h"

struct _CK_FUNCTION_LIST;

namespace vexa::fs::hsm {

// It is loaded and started for the first user, and goes with the last. Calls of the module are made
// by one thread at a time, which holds mtx(): a login, for one thing, counts for the whole process.
class Module {
 public:
  static Module* i();

  Mutex& mtx() VEXA_RETURN_CAPABILITY(mtx_) { return mtx_; }

  // Also when the module can't be had; Release belongs to each.
  void Acquire() VEXA_EXCLUDES(mtx_);
  void Release() VEXA_EXCLUDES(mtx_);

  // Null when it isn't running.
  _CK_FUNCTION_LIST* p11() VEXA_REQUIRES(mtx_) { return p11_; }
  // Starts it anew, as some modules fail from one failure on until then.
  void Restart() VEXA_EXCLUDES(mtx_);
  // Does that if it has another back end. No sessions may be open.
  bool UseBackend(const std::string& backend) VEXA_REQUIRES(mtx_);

 private:
  void Load() VEXA_REQUIRES(mtx_);
  void Unload() VEXA_REQUIRES(mtx_);

  Mutex mtx_;
  int users_ VEXA_GUARDED_BY(mtx_) = 0;
  void* handle_ VEXA_GUARDED_BY(mtx_) = nullptr;
  _CK_FUNCTION_LIST* p11_ VEXA_GUARDED_BY(mtx_) = nullptr;
  // For another back end than the primary one, and not yet changed back.
  bool settingsChanged_ VEXA_GUARDED_BY(mtx_) = false;
};

}  // namespace vexa::fs::hsm
