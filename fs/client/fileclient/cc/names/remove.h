// Removes and renames. The functions wait for servers, act for the thread's user, and return 0 or
// an errno. The classes are the requests, blocking and asynchronous.
#pragma once

#include <string>
#include <utility>

#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// Removes a file, link or empty directory. A file that is still open somewhere in this process has
// to be hidden instead.
class RemoveOp : public FileServerOp {
 public:
  RemoveOp() = default;
  RemoveOp(const Fid& dir, std::string n, bool directory)
      : parent(dir), name(std::move(n)), isDirectory(directory) {}

  Fid parent;
  std::string name;
  bool isDirectory = false;
  bool isVolumeLink = false;
  // The name existed a moment ago. So if it is gone after an answer was lost, this request has
  // removed it.
  bool isKnown = false;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

class RenameOp : public FileServerOp {
 public:
  Fid srcParent;
  Fid dstParent;
  std::string srcName;
  std::string dstName;
  bool askSource = false;  // ask the server of the source directory, not of the destination's
  using FileServerOp::mayBeDone;  // with ENOENT: the rename may have been done

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

int Unlink(VexClient& client, const Fid& parent, const std::string& name);
int Rmdir(VexClient& client, const Fid& parent, const std::string& name);

// Removes a directory with everything in it; without a name, only what is in `parent`. Links are
// removed, not followed. Entries go page by page, each directory before the entries after it.
//
// The first form stops at the first failure, and also empties volumes that are mounted in the tree.
// The second goes on with what it can remove.
int Rmdirs(VexClient& client, const Fid& parent, const char* name);
int RmdirsBatched(VexClient& client, const Fid& parent, const char* name);

int Rename(VexClient& client, const Fid& srcParent, const std::string& srcName,
           const Fid& dstParent, const std::string& dstName);

// Where a mount keeps hidden files, in the root of their volume.
constexpr char kPhantomFilesDir[] = ".vexa_phantom_files_dir";

// Removes the name of an open file. The file lives on under a hidden name until its last user has
// closed it (InodeTab::SetHiddenName).
//
// The name has a random part, as whoever could foresee it could take it first. That goes for the
// user's own directory, too: it may have been open to others before (GetPhantomFilesDirFidWA).
std::string HiddenName(const std::string& name, const Fid& file);
int MakeHidden(VexClient& client, const Fid& parent, const std::string& name, const Fid& child);
// ... and then this removes the hidden name, if it still leads to that file. It acts for the user
// who removed the file or, if that fails, for the client's own. For InodeTab, which a client makes
// with it. Failures are only traced.
struct HiddenFile;  // inodetab.h
void UnlinkHidden(VexClient& client, const HiddenFile& file);

}  // namespace vexa::fs
