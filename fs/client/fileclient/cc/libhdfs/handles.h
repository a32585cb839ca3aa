// What the handles of the C file API are inside the library, and what its functions share. Their
// public side is hdfs.h. A mount uses the same handles.
#pragma once

#include <memory>
#include <string>

#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/fuse/fuse_read_pattern.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/calltrace.h"

namespace vexa::fs {

enum hdfsHandleType : int { C_CLIENT = 0, FUSE = 1 };

}  // namespace vexa::fs

// A connection. Any thread may use it; each call installs its user on the calling thread.
struct hdfs_internal {
  vexa::fs::VexClient* clnt = nullptr;  // one of its users: see ReleaseClient
  vexa::fs::IdentityRef user = {};      // whom the connection acts for; null: each client's own
  vexa::fs::hdfsHandleType type =
      vexa::fs::C_CLIENT;  // a mount installs each request's user itself
};

struct hdfsFile_internal {
  std::unique_ptr<vexa::fs::FuseReads> reads = {};  // of a mount; outlives the stream
  std::unique_ptr<vexa::fs::InodePlus> file;
};

namespace vexa::fs {

// A handle for somebody who is connected: it takes his place as a user of the client. `user` null
// and `uid` -1 stand for the client's own user. Null with errno; the caller stays connected then.
hdfsFS GetFSFromClient(VexClient* client, const char* user, uid_t uid);
void SetFSHandleType(hdfsFS fs, hdfsHandleType type);

// The client, with the handle's user installed on the calling thread. Null, with a trace and
// EINVAL, without a handle.
VexClient* GetVexClntFromFS(hdfsFS fs);
// The client alone. 0, or -1 as above.
int GetVexClntFromFs(hdfsFS fs, VexClient** client);
// For calls that tell a missing handle by an error of its own, EBADF.
VexClient* ClientOrEbadf(hdfsFS fs);

// Reads on at the stream's position, as InodePlus::read does; also what was added to the file since
// its end was last seen.
int64_t ReadOn(InodePlus& stream, void* buffer, uint32_t length);

// ---- Ends of a call, which its frame (CallTrace) tells

// Sets errno and returns -1.
int Fail(int err);
// 0, or as Fail.
inline int Result(int err) { return err ? Fail(err) : 0; }
// The number of bytes, or as Fail for a negative errno.
inline tSize Bytes(int64_t result) {
  return result < 0 ? Fail(static_cast<int>(-result)) : static_cast<tSize>(result);
}
// What the caller gave can't be right: traces the reason, then EINVAL.
int Refuse(const char* why);

// ---- Paths of callers, made absolute. 0, or -1 with a trace and errno.

int FromUri(const char* uri, std::string* path);
// For calls that take no URI.
int FromPath(const char* path, std::string* absolute);

}  // namespace vexa::fs
