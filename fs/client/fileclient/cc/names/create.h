// New files, devices and directories. The functions wait for servers; they act for the thread's
// user and return 0 or an errno.
//
// A lost reply makes the client ask again, and find what it has just made. Requests therefore
// carry a time that no other create of this process has. Another machine's may have the same, so
// what the first try finds is never taken for one's own.
#pragma once

#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// That time, in units of 100 us; for new files of any kind.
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
  std::string path;      // remembered for the new file; may be empty
  VexClntFileAttr attr;  // in: mode, mask and, with ChunkSizeBit, the chunk size; for a device
                         // also subtype and numbers. Out: of the file
  bool isDevice = false;
  bool needContainerSize = false;
  InodeRef inode;               // the open file, also with EEXIST; never of a device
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
  // The new directory. With EEXIST what is there already: `attr` says what it is, a link perhaps.
  Fid child;
  uint64_t containerBytes = 0;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

// ----------------------------------------------------------------------------------------------

struct MkdirsOptions {
  const Fid* startFid = nullptr;  // where a relative path begins; null: the root
  // Of `name`. What is made above it can also be entered and written by its owner.
  VexClntFileAttr attr = {};
  bool createIntermediate = true;
  bool skipCache = false;    // `parent` isn't where it is remembered, if others have moved it
  bool isBucketDir = false;  // `name`
  uint64_t* containerBytes = nullptr;
};
// Finds the directory `parent` and makes what is missing of it; then makes `name` in it, unless
// that is empty. `fid` is the last directory. `trailPath` is set for ErrOtherCluster and may be
// null.
int TraverseAndCreateDirs(VexClient& client, std::string_view parent, std::string_view name,
                          const MkdirsOptions& options, Fid* fid, std::string* trailPath);

}  // namespace vexa::fs
