// Java's virtual threads share a few system threads, and may change theirs between two natives. So
// the user for whom a virtual thread acts stays with it, and not with the system thread.
#pragma once

#include <jni.h>

#include "fs/client/fileclient/cc/users/identity.h"

namespace vexa::fs {

// For the time of a native, its system thread acts for the virtual thread's user. Does nothing on
// other threads, nor when Java calls a native from within another.
class VirtualThreadUser {
 public:
  explicit VirtualThreadUser(JNIEnv* env);
  ~VirtualThreadUser();
  VirtualThreadUser(const VirtualThreadUser&) = delete;
  VirtualThreadUser& operator=(const VirtualThreadUser&) = delete;

 private:
  IdentityRef* const user_;  // null when there is nothing to do
};

}  // namespace vexa::fs
