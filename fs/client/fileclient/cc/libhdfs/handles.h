// The handles of the C file API, and what its functions share. Their public side is hdfs.h. A mount
// uses the same handles. The code is in api-connect.cc, api-attrs.cc, api-file.cc and api-path.cc.
#pragma once

#include <atomic>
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
  vexa::fs::VexClient* clnt = nullptr;  // the handle counts as a use: see ReleaseClient
  vexa::fs::IdentityRef user = {};      // the user it acts for; null: the client's own
  vexa::fs::hdfsHandleType type =
      vexa::fs::C_CLIENT;  // a mount sets the user for each request itself
  // Asynchronous calls of a mount, until their callbacks have returned. They use the client.
  std::atomic<int> callsUnderWay{0};
};

struct hdfsFile_internal {
  std::unique_ptr<vexa::fs::FuseReads> reads = {};  // for a mount; outlives the stream
  std::unique_ptr<vexa::fs::InodePlus> file;
};

namespace vexa::fs {

// Makes a handle for a caller that is connected, and takes over its use of the client. `user` null
// and `uid` -1 mean the client's own user. Null with errno on failure; then the caller keeps its
// use.
hdfsFS GetFSFromClient(VexClient* client, const char* user, uid_t uid);
void SetFSHandleType(hdfsFS fs, hdfsHandleType type);

// Beware: the next two differ in one letter. FS SETS THE THREAD'S USER, Fs DOESN'T: after it,
// requests go out for whoever the thread acted for before.

// Returns the client, and sets the handle's user on the calling thread, unless it is a mount's.
// Without a handle: null, with a trace and EINVAL.
VexClient* GetVexClntFromFS(hdfsFS fs);
// Only finds the client. 0, or -1 as above.
int GetVexClntFromFs(hdfsFS fs, VexClient** client);

// GetVexClntFromFS, for calls with a separate error for missing handles, EBADF.
VexClient* ClientOrEbadf(hdfsFS fs);

inline bool IsOpen(hdfsFile file) { return file && file->file; }

// Reads at the stream's position, like InodePlus::read, but also finds data that was added to the
// file after its end was last seen.
int64_t ReadOn(InodePlus& stream, void* buffer, uint32_t length);

// ---- Results of a call, which are also reported to its frame (CallTrace)

// Sets errno and returns -1.
int Fail(int err);
// 0, or the same as Fail.
inline int Result(int err) { return err ? Fail(err) : 0; }
// The number of bytes, or the same as Fail for a negative errno.
inline tSize Bytes(int64_t result) {
  return result < 0 ? Fail(static_cast<int>(-result)) : static_cast<tSize>(result);
}
// For invalid arguments: traces the reason, then fails with EINVAL.
int Refuse(const char* why);

// ---- Make callers' paths absolute. 0, or -1 with a trace and errno.

int FromUri(const char* uri, std::string* path);
// For calls that don't take URIs.
int FromPath(const char* path, std::string* absolute);

}  // namespace vexa::fs
