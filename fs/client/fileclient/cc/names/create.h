// Creates files, devices and directories. The functions wait for servers, act for the thread's
// user, and return 0 or an errno.
//
// When a reply is lost, the client asks again, and may find what it has just created. So requests
// carry a time that no other create of this process has. Another machine's create may have the same
// time, so what the first try finds always counts as somebody else's.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// Returns such a time, in units of 100 us, for new files of any kind.
uint64_t NextStamp();
void SetStamp(uint64_t stamp, FileTimeMsg* time);
bool HasStamp(const FileTimeMsg& time, uint64_t stamp);

// ---- Requests, blocking and asynchronous -----------------------------------------------------

class CreateOp : public FileServerOp {
 public:
  CreateOp() = default;
  CreateOp(const Fid& dir, std::string n) : parent(dir), name(std::move(n)) {}

  Fid parent;
  std::string name;
  std::string path;  // remembered for the new file; may be empty
  // In: mode, mask and, with ChunkSizeBit, the chunk size; for a device also subtype and numbers.
  // Out: of the file.
  VexClntFileAttr attr;
  bool isDevice = false;
  bool needContainerSize = false;
  InodeRef inode;               // the open file, also with EEXIST; null for devices
  uint64_t containerBytes = 0;  // size of the container with the volume's names

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;

 private:
  template <typename ReplyMsg>
  int TakeReply(VexClient& client, const ReplyMsg& reply, uint32_t uid, int err);

  uint64_t stamp_ = 0;  // in units of 100 us
};

class MkdirOp : public FileServerOp {
 public:
  MkdirOp() = default;
  MkdirOp(const Fid& dir, std::string n) : parent(dir), name(std::move(n)) {}

  Fid parent;
  std::string name;
  VexClntFileAttr attr;  // in: mode, and what `mask` selects of compression and chunk size; out
  bool isBucketDir = false;
  bool needContainerSize = false;
  // The new directory. With EEXIST, what has the name already; `attr` tells what it is, perhaps a
  // link.
  Fid child;
  uint64_t containerBytes = 0;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// ----------------------------------------------------------------------------------------------

struct MkdirsOptions {
  const Fid* startFid = nullptr;  // where a relative path begins; null: the root
  // For `name`. Missing directories above it get these, too, but their owner can always enter them
  // and write there.
  VexClntFileAttr attr = {};
  bool createIntermediate = true;
  bool skipCache = false;    // ignore what is remembered of `parent`, in case others have moved it
  bool isBucketDir = false;  // `name`
  uint64_t* containerBytes = nullptr;
};
// Finds the directory `parent`, and creates what is missing of it. Then creates `name` in it,
// unless that is empty. `fid` is the last directory. `trailPath`, which may be null, is set for
// ErrOtherCluster.
int TraverseAndCreateDirs(VexClient& client, std::string_view parent, std::string_view name,
                          const MkdirsOptions& options, Fid* fid, std::string* trailPath);

}  // namespace vexa::fs
