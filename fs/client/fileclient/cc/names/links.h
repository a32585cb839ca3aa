// Symbolic and hard links. The functions wait for servers, act for the thread's user, and return 0
// or an errno. The classes are the requests, blocking and asynchronous.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

class ReadlinkOp : public FileServerOp {
 public:
  ReadlinkOp() = default;
  explicit ReadlinkOp(const Fid& f) : fid(f) {}

  Fid fid;
  std::string target;
  bool atimeUpdateNeeded = false;  // see ReadlinkWA

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

class SymlinkOp : public FileServerOp {
 public:
  Fid parent;
  std::string name;
  std::string target;  // stored unchanged, whether it exists or not
  Fid child;
  VexClntFileAttr attr;
  using FileServerOp::mayBeDone;  // with EEXIST: an earlier try may have made the link

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

class HardLinkOp : public FileServerOp {
 public:
  Fid source;
  Fid parent;
  std::string name;
  VexClntFileAttr attr;           // the file's, with the new link count
  using FileServerOp::mayBeDone;  // as above

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;
};

int Readlink(VexClient& client, const Fid& fid, std::string* target);
int createSymlink(VexClient& client, const Fid& parent, const std::string& target,
                  const std::string& name, Fid* child);
int Link(VexClient& client, const Fid& source, const Fid& parent, const std::string& name);

}  // namespace vexa::fs
