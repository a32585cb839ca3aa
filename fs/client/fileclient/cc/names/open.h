// Finds attributes and opens files, by path or id. The functions wait for servers, act for the
// thread's user unless told otherwise, and return 0 or an errno.
//
// LookupFid is in lookup.cc.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// ---- Requests, blocking and asynchronous -----------------------------------------------------

// Gets attributes from the server, and refreshes the inode table.
class GetAttrOp : public FileServerOp {
 public:
  GetAttrOp() = default;
  explicit GetAttrOp(const Fid& f) : fid(f) {}

  Fid fid;  // a `uniq` of 0 is filled in from the reply
  bool forceSoftMount = false;
  VexClntFileAttr attr;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// One step of a walk.
class PathWalkOp : public FileServerOp {
 public:
  PathWalkOp() = default;
  explicit PathWalkOp(PathWalk* w) : walk(w) {}

  PathWalk* walk = nullptr;               // takes the answer, also after a failure
  const CredentialsMsg* creds = nullptr;  // sent unchanged

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// ---- Lookup ----------------------------------------------------------------------------------

struct LookupOptions {
  const Fid* startFid = nullptr;  // where a relative path begins; null: the root
  bool resolveLast = true;        // follow a symbolic link in the last component
  bool needAttrs = false;         // get attributes even if the caches know the path
  bool skipCache = false;
  bool abortAtS3Bucket = false;
  // When the path ends in a link to a volume, which may be out of reach: EXDEV, and the result is
  // the link.
  bool staysInVolume = false;
  const char* username = nullptr;
  const CredentialsMsg* creds = nullptr;  // sent unchanged
};

// Returns result->err.
int LookupFid(VexClient& client, std::string_view path, const LookupOptions& options,
              WalkResult* result);

// Options for callers that drive a walk themselves, for the user `uid` and from the client's root.
PathWalk::Options WalkOptions(VexClient& client, const Fid& root, uint32_t uid,
                              const LookupOptions& options);

// Takes them from the inode table when it has usable ones, else from the server.
int GetAttr(VexClient& client, const Fid& fid, VexClntFileAttr* attr, bool skipCacheRead = false);
// Always asks the server.
int GetFileSize(VexClient& client, const Fid& fid, uint64_t* size);

// Describes a volume link in this directory.
VolumeLink VolumeLinkOf(const VexClntFileAttr& link, const Fid& dir);
// Asks the server for the root directory of a container.
int GetRootInfo(VexClient& client, uint32_t cid, Fid* fid);

// ---- Open ------------------------------------------------------------------------------------

// Null with an errno in `err`. With `failIfNotRegular`, EINVAL for anything but a regular file or
// symbolic link.
InodeRef Open(VexClient& client, const Fid& fid, bool failIfNotRegular, int* err);
// The same for attributes that the server has just given.
InodeRef OpenWith(VexClient& client, const VexClntFileAttr& attr, bool failIfNotRegular, int* err);
// `trailPath`: see WalkResult; may be null. Callers that change the file need `skipCache`, as
// others may have moved the remembered one.
InodeRef Open(VexClient& client, std::string_view path, const Fid* startFid, bool failIfNotRegular,
              std::string* trailPath, int* err, bool skipCache = false);

// For callers that know the container's servers, so that the ZUVE needn't be asked.
struct KnownServers {
  std::vector<IpAddr> ips;
  std::vector<uint16_t> ports;
};
InodeRef OpenFid(VexClient& client, const Fid& dir, const std::string& name,
                 const KnownServers& servers, int* err);
// Opens a file without any request. If no servers are given, the known ones will be used.
InodeRef OpenFidWithParams(VexClient& client, const Fid& fid, const KnownServers& servers,
                           uint64_t chunkSize, uint64_t fileSize, int* err);

// Remembers the path of a file.
void NewFidPath(VexClient& client, const Fid& fid, std::string_view path, bool forceUpdate);

}  // namespace vexa::fs
