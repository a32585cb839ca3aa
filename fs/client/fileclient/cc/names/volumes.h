// Volumes in the name space, their names and snapshots. The functions wait for servers, act for the
// thread's user unless told otherwise, and return 0 or an errno.
//
// Snapshots are in snapshots.cc.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/common/fid.h"

namespace vexa::fs {

struct VolumeMount {
  Fid parent = {};        // directory that gets or loses the entry
  std::string name = {};  // of the entry
  std::string volName = {};
  std::string mountPath = {};  // as the volume records it
  uint32_t mode = 0;
  const char* username = nullptr;
};
int MountVolume(VexClient& client, const VolumeMount& mount);
int UnmountVolume(VexClient& client, const VolumeMount& mount);

int createVolLink(VexClient& client, const std::string& volName, const Fid& parent,
                  const std::string& name, bool writeable, bool hidden);
int deleteVolLink(VexClient& client, const Fid& parent, const std::string& name);

// Finds the path from the cluster's root, through all volumes on the way. With `useCache`,
// remembered files and volumes will do.
int GetMountPath(VexClient& client, const Fid& fid, const char* username, bool useCache,
                 std::string* path);
// Whether a link, which is an entry of `dir`, is where its volume is mounted, or only a user's
// link. `root` is the volume's, and `place` what the ZUVE calls its mount.
bool IsMount(const VexClntFileAttr& link, const Fid& dir, const Fid& root, const Fid& place);
// Finds the root of the volume that is mounted there. `root` stays empty for a mere link, and if
// there is no such volume. Only the ZUVE is asked, as the volume may be out of reach.
int FindMountedRoot(VexClient& client, const Fid& dir, const VexClntFileAttr& link, Fid* root);

// Empty when it is unknown.
std::string GetVolumeName(VexClient& client, uint32_t volId, bool useCache);

// Finds the root directory of the volume that a container belongs to, for writing there.
int GetVolumeRoot(VexClient& client, uint32_t cid, Fid* root);

// Size in bytes of the container that holds the names around a file.
int GetNameContainerSize(VexClient& client, const Fid& fid, uint64_t* bytes);

struct SnapshotArgs {
  std::string volName = {};  // for traces
  uint32_t volId = 0;
  uint32_t rootCid = 0;
  std::string snapshotName = {};
  bool isMirror = false;
  int64_t expirationTime = 0;  // 0: none
  const char* username = nullptr;
  const uint64_t* clusterOps = nullptr;   // rights to claim
  const CredentialsMsg* creds = nullptr;  // sent as they are
};
// EEXIST may also mean that this call has made the snapshot, but a reply was lost.
int createSnapshot(VexClient& client, const SnapshotArgs& args);

// The last step of making a bucket of the object store. `mayBeDone`: an answer was lost, so with
// EEXIST this call may have made the bucket.
int SendBucketCreateFinish(VexClient& client, const Fid& bucketDir,
                           const S3BucketCreateFinishRequest& request,
                           S3BucketCreateFinishResponse* reply, bool* mayBeDone);

}  // namespace vexa::fs
