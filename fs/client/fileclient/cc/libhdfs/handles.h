// What the handles of the C file API are inside the library. Their public side is hdfs.h.
#pragma once

#include <memory>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/identity.h"
#include "fs/client/fileclient/cc/stream.h"

namespace vexa::fs {

enum hdfsHandleType : int { C_CLIENT = 0, FUSE = 1 };

// A connection. Any thread may use it; each call installs its user on the calling thread.
struct hdfsFSInternal {
  VexClient* clnt = nullptr;  // one of its users: see ReleaseClient
  IdentityRef user;
  hdfsHandleType type = C_CLIENT;  // a mount installs the user of each request itself
};

struct hdfsFileInternal {
  std::unique_ptr<InodePlus> file;
  bool directRead = false;
};

}  // namespace vexa::fs
