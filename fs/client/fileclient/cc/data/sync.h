// Makes data last, and handles files without a name. The functions wait for servers, act for the
// thread's user, and return 0 or an errno.
//
// Advice and PunchHole are in advise.cc.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

class AdviseFileRequest;

struct SyncOptions {
  // For the file's first chunk:
  bool confirmCreate = false;  // keep a file that was made without a name
  uint64_t verifyBlocks = 0;   // expected size; 0: any
  const Fid* verifyParent = nullptr;
  const SetattrMsg* setattr = nullptr;
  bool rangeSync = false;
  uint64_t minOff = 0;
  uint64_t maxOff = 0;
  VexClntFileAttr* after = nullptr;
};

// Once they return 0, everything written before is on the servers' disks. They flush first, and
// report what failed there.
int SyncFile(VexClient& client, Inode* inode);
int SyncFileAndConfirm(VexClient& client, Inode* inode, const SyncOptions& options);
// For a single chunk, or for a file that isn't open here.
int SyncFileAndConfirm(VexClient& client, const Fid& fid, const SyncOptions& options);

// Creates a file without a name in a container. The server removes it after two hours unless it is
// confirmed. `parent` may be null, and so may `creds`, the owner's.
int CreateDanglingWithTimeout(VexClient& client, uint32_t cid, FileSubType subType,
                              uint64_t chunkSize, const Fid* parent, const CredentialsMsg* creds,
                              Fid* fid);
int CreateConfirm(VexClient& client, const Fid& fid);
int DeleteDangling(VexClient& client, const Fid& fid, uint64_t minSnapId);

// ---- Advice for servers, and storage that they get back --------------------------------------

enum class Advice : int { kWillNeed = 3, kDontNeed = 4 };
struct AdviseOptions {
  bool adviseFid = false;        // for the data with the file's own id, whatever its layout
  std::string accessToken = {};  // for data in a tier
  uint64_t tokenExpiryTime = 0;
};
// Length 0: to the end of the file. Failures are only traced, except missing credentials.
int AdviseFile(VexClient& client, Inode* inode, Advice advice, uint64_t start, uint64_t length,
               const AdviseOptions& options = {});
// Sends advice for several ranges, which the request names, to the server of a container.
int AdviseFidForRanges(VexClient& client, uint32_t rwCid, AdviseFileRequest* request);

// Releases the storage of clusters of 64 KiB, first and last included.
int PunchHole(VexClient& client, const Fid& fid, uint32_t first, uint32_t last,
              VexClntFileAttr* after);

}  // namespace vexa::fs
