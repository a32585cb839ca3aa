// Data that has to last, and files without a name. The functions wait for servers; they act for
// the thread's user and return 0 or an errno.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

class AdviseFileRequest;

struct SyncOptions {
  // Of the file's first chunk:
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
// Of a single chunk or a file that isn't open here.
int SyncFileAndConfirm(VexClient& client, const Fid& fid, const SyncOptions& options);

// A file in a container, without a name. The server removes it after two hours unless it is
// confirmed. `parent` may be null, and `creds`, the owner's, too.
int CreateDanglingWithTimeout(VexClient& client, uint32_t cid, FileSubType subType,
                              uint64_t chunkSize, const Fid* parent, const CredentialsMsg* creds,
                              Fid* fid);
int CreateConfirm(VexClient& client, const Fid& fid);
int DeleteDangling(VexClient& client, const Fid& fid, uint64_t minSnapId);

// ---- What servers should know, or may forget -------------------------------------------------

enum class Advice : int { kWillNeed = 3, kDontNeed = 4 };
struct AdviseOptions {
  bool adviseFid = false;        // the data with the file's own id, whatever its layout
  std::string accessToken = {};  // for data in a tier
  uint64_t tokenExpiryTime = 0;
};
// A length of 0 means to the end of the file. What fails is only traced, except credentials.
int AdviseFile(VexClient& client, Inode* inode, Advice advice, uint64_t start, uint64_t length,
               const AdviseOptions& options = {});
// Sends advice for several ranges, which the request names, to the server of a container.
int AdviseFidForRanges(VexClient& client, uint32_t rwCid, AdviseFileRequest* request);

// Gives back the storage of clusters of 64 KiB, first and last included.
int PunchHole(VexClient& client, const Fid& fid, uint32_t first, uint32_t last,
              VexClntFileAttr* after);

}  // namespace vexa::fs
